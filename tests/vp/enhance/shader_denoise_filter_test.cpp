#include "vp/enhance/shader_denoise_filter.h"

#include <gtest/gtest.h>

#include "gpu/commands/command_writer.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/deinterlace/deinterlace_pass.h"
#include "vp/enhance/denoise_estimator_holder.h"

namespace roz {
namespace {

using enum ResourceFormat;

// Pictures that the filter makes are called a and b, c and d, ...
class DenoiseFilter : public testing::Test {
 protected:
  DenoiseFilter() {
    granted.Grant(FeatureId::Denoise, 1);
    SetStrength(1);
  }
  ~DenoiseFilter() override {
    filter.ReleaseResources(&scene.device);
    estimators.Release(&scene.device);
  }

  void SetStrength(f32 share) { granted.choices->denoise = 1 + 99 * share; }

  // The difference that the frame's first draw has in its constants.
  f32 GetDifference() { return 1.5f + 0.9f * 255 / scene.GetPixelConstants(1)[0]; }

  // One field after the other, all of the same picture.
  std::string AddField(Result expected = kResultOk) {
    const u32 index = ++fieldCount;
    table = {
        .previous = GetField(index - 1), .current = GetField(index), .next = GetField(index + 1)};
    scene.log.clear();
    EXPECT_EQ(filter.DenoiseFields(&scene.device, estimators, &table), expected);
    return scene.TakeLog();
  }
  SurfacePlanes* GetField(u32 index) {
    return pictures[index / 2 % 4]->GetPlaneSet(index % 2 == 0 ? kTopField : kBottomField);
  }

  std::string AddFrame(VideoResource* from, VideoResource** output, Result expected,
                       bool toOutput = false, const FloatRect& toRect = kWhole) {
    scene.log.clear();
    EXPECT_EQ(
        filter.DenoiseFrame(&scene.device, estimators, output, from, toRect, kWhole, toOutput),
        expected);
    return scene.TakeLog();
  }

  static constexpr FloatRect kWhole = {0, 0, 320, 240};

  PassScene scene;
  GrantedFeatures granted{*scene.device.shell};
  DenoiseEstimatorHolder estimators;
  ShaderDenoiseFilter filter;
  PassFieldTable table;
  u32 fieldCount = 0;
  VideoResource* pictures[4] = {
      scene.AddPicture(NV12, 320, 240, "Xx"), scene.AddPicture(NV12, 320, 240, "Xx"),
      scene.AddPicture(NV12, 320, 240, "Xx"), scene.AddPicture(NV12, 320, 240, "Xx")};
};

TEST_F(DenoiseFilter, MixesFieldsOfOneParity) {
  AddField();  // is only remembered
  EXPECT_EQ(scene.resources->nextName, 'a');
  AddField();  // fills the history
  EXPECT_EQ(scene.resources->nextName, 'g');
  const std::string from[] = {"0X.26 1e.26 >0c.26.0 ~c 0x.26 1f.26 >0d.26.0 ~d",
                              "0X.26 1a.26 >0e.26.0 ~e 0x.26 1b.26 >0f.26.0 ~f",
                              "0X.26 1c.26 >0a.26.0 ~a 0x.26 1d.26 >0b.26.0 ~b"};
  EXPECT_EQ(AddField(), from[0]);
  EXPECT_EQ(AddField(), from[1]);
  EXPECT_EQ(table.next, GetField(fieldCount + 1)) << "too early for other references";
  EXPECT_EQ(AddField(), from[2]);

  const auto& created = scene.resources->created;
  EXPECT_EQ(table.previous->owner, created[5].get());
  EXPECT_EQ(table.current->owner, created[6].get());
  EXPECT_EQ(table.next->owner, created[4].get());
  EXPECT_EQ(table.next->owner->height, 120u);
  EXPECT_EQ(AddField(), from[0]);
}

TEST_F(DenoiseFilter, StartsAnewAfterABreak) {
  for (u32 i = 0; i < 4; ++i) AddField();
  ++fieldCount;  // one is left out
  EXPECT_EQ(AddField(), "");
  AddField();
  EXPECT_NE(AddField(), "");
  EXPECT_EQ(table.next, GetField(fieldCount + 1));

  granted.Grant(FeatureId::Denoise, 3);  // done elsewhere
  EXPECT_EQ(AddField(), "");
  granted.Grant(FeatureId::Denoise, 1);
  AddField();
  EXPECT_NE(AddField(), "");

  // Another size: the new history has no pictures yet.
  for (VideoResource*& picture : pictures) picture = scene.AddPicture(NV12, 640, 480, "Yy");
  AddField();
  AddField();
  EXPECT_NE(AddField(), "");
}

TEST_F(DenoiseFilter, FreesTheHistoryWhenAPictureIsMissing) {
  AddField();
  scene.device.failCreation = 3;
  AddField(kResultOutOfMemory);
  EXPECT_EQ(scene.resources->created.size(), 4u);
  AddField();
  EXPECT_NE(AddField(), "");
}

TEST_F(DenoiseFilter, HasItsEffectBySettingAndSize) {
  const struct {
    u32 width, height;  // of the frame
    f32 strength, difference;
  } kCases[] = {{720, 480, 0, 2},        {720, 480, 0.64f, 15},  {720, 480, 1, 32},
                {1920, 1080, 0.32f, 6},  {768, 1152, 0.64f, 15}, {770, 1152, 0.64f, 10},
                {1920, 2176, 0.64f, 10}, {1920, 2178, 0.64f, 15}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", " << test.strength);
    for (VideoResource*& picture : pictures) {
      picture = scene.AddPicture(NV12, test.width, test.height, "Xx");
    }
    SetStrength(test.strength);
    for (u32 i = 0; i < 2; ++i) AddField();
    scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
    AddField();
    EXPECT_NEAR(GetDifference(), test.difference, 0.001f);
  }
}

TEST_F(DenoiseFilter, MixesFrames) {
  VideoResource *const from = pictures[0], *output = nullptr;
  AddFrame(from, &output, kResultFailed);  // fills the history
  EXPECT_EQ(output, nullptr);
  EXPECT_EQ(AddFrame(from, &output, kResultOk), "0X.26 1a.26 >0a.26.0 ~a 0x.26 1b.26 >0b.26.0 ~b");
  EXPECT_EQ(output, scene.resources->created.back().get());

  VideoResource* const target = scene.AddPicture(NV12, 320, 240, "Zz");
  output = target;
  EXPECT_EQ(AddFrame(from, &output, kResultOk, true),
            "0X.26 1a.26 >0Z.26.0 >1a.26.0 ~Z ~a 0x.26 1b.26 >0z.26.0 >1b.26.0 ~z ~b");

  // Another place in the output takes a copy.
  EXPECT_EQ(AddFrame(from, &output, kResultOk, true, {1, 0, 320, 240}),
            "0X.26 1a.26 >0a.26.0 ~a 0x.26 1b.26 >0b.26.0 ~b");
  scene.device.failBlit = 1;
  AddFrame(from, &output, kResultFailed, true, {1, 0, 320, 240});
  EXPECT_EQ(output, target);
}

TEST_F(DenoiseFilter, LeavesOtherFramesAlone) {
  VideoResource *const from = pictures[0], *output = nullptr;
  AddFrame(from, &output, kResultFailed);
  AddFrame(scene.AddPicture(YUY2, 320, 240, "Y"), &output, kResultFailed);
  EXPECT_EQ(AddFrame(from, &output, kResultFailed), "") << "the history begins anew";
  AddFrame(from, &output, kResultOk);

  AddField();  // so it does after a field
  EXPECT_EQ(AddFrame(from, &output, kResultFailed), "");
  EXPECT_EQ(AddFrame(scene.AddPicture(NV12Stacked, 320, 240, "Yy"), &output, kResultFailed), "");
  EXPECT_EQ(AddFrame(from, &output, kResultFailed, true), "") << "there is no output";
}

}  // namespace
}  // namespace roz
