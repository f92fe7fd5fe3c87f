#include "vp/compose/composer.h"

#include <gtest/gtest.h>

#include "tests/vp/compose/compose_scene.h"

namespace roz {
namespace {

using Format = ResourceFormat;

constexpr PcomRect kWhole = {0, 0, 640, 480}, kInside = {100, 100, 300, 200};

// Without a gamma curve, programs have numbers of their own.
constexpr u32 kVideo = 264, kMainAndSub = 268;

struct Composition : ComposeScene {
  explicit Composition(GpuVariant variant = GpuVariant::k125a,
                       ComposeVariant composeVariant = ComposeVariant::Passes)
      : ComposeScene(variant), composer(composeVariant) {}
  ~Composition() { composer.Close(&device); }

  u32 Compose() { return composer.ComposeFrame(&device, output, {0, 0, 640, 480}, &layers); }

  PcomComposer composer;
  VideoResource* output = Make(Format::XRGB8888);
};

TEST(Composer, DrawsAnRgbLayer) {
  Composition scene;
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole);
  EXPECT_EQ(scene.Compose(), kPcomOk);
  EXPECT_EQ(scene.TakeOperation(), 224u);
  EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{1}));
}

TEST(Composer, DrawsAllRegionsOfAVideoAtOnce) {
  Composition scene;
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole);
  scene.Add(kPcomSubVideo, scene.Make(Format::NV12), kInside);
  for (u32 frame = 0; frame < 2; ++frame) {
    EXPECT_EQ(scene.Compose(), kPcomOk);
    EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{4, 1}));
  }
}

TEST(Composer, NoticesWhatChangesBetweenFrames) {
  Composition scene;
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole);
  PcomStreamEntry& sub = scene.Add(kPcomSubVideo, scene.Make(Format::NV12), kWhole);
  const auto compose = [&] {
    EXPECT_EQ(scene.Compose(), kPcomOk);
    return scene.TakeOperation();
  };
  EXPECT_EQ(compose(), kVideo);
  sub.flags = kPcomHasLumaKey;
  EXPECT_EQ(compose(), kMainAndSub);
  sub.flags = kPcomHasAlpha;
  sub.alpha = 255;
  EXPECT_EQ(compose(), kVideo);
  sub.alpha = 128;
  EXPECT_EQ(compose(), kMainAndSub);

  // Layer by layer and back.
  scene.device.SetSetting(kSetting_VForcePCOMMultipass, 1);
  EXPECT_EQ(compose(), 272u) << "the sub-video over the output";
  EXPECT_EQ(scene.TakeDraws().size(), 6u);
  scene.device.SetSetting(kSetting_VForcePCOMMultipass, 0);
  EXPECT_EQ(compose(), kMainAndSub);
  EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{1}));

  // The vertices are lost with the buffer.
  scene.composer.Close(&scene.device);
  EXPECT_EQ(compose(), kMainAndSub);
}

TEST(Composer, PlansAgainAfterAFailure) {
  Composition scene;
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole);
  scene.device.failCreation = 1;
  EXPECT_EQ(scene.Compose(), kPcomFailed);
  scene.device.failLock = 1;
  EXPECT_EQ(scene.Compose(), kPcomFailed);
  EXPECT_EQ(scene.TakeDraws().size(), 0u);
  EXPECT_EQ(scene.Compose(), kPcomOk);
  EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{1}));
}

TEST(Composer, ReportsWhatItCannotDrawAndDrawsTheRest) {
  Composition scene;
  scene.Add(kPcomSubVideo, scene.Make(Format::UYVY), kInside);
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12), {300, 100, 400, 200});
  EXPECT_EQ(scene.Compose(), kPcomFailed);
  EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{1}));

  scene.composer.SetOutputFormat(u32(Format::YUY2));
  EXPECT_EQ(scene.Compose(), kPcomFailed);
  EXPECT_EQ(scene.TakeDraws().size(), 0u);
}

TEST(Composer, WritesThePlanesOfNv12) {
  Composition scene;
  scene.output = scene.Make(Format::NV12);
  scene.composer.SetOutputFormat(u32(Format::NV12));
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12, 1280, 720), kWhole);
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kInside);
  EXPECT_EQ(scene.Compose(), kPcomOk);
  EXPECT_EQ(scene.TakeDraws(), (std::vector<u32>{4, 1}));
}

TEST(Composer, RunsKernelsInPlaceOfShaders) {
  Composition scene(GpuVariant::k130c, ComposeVariant::Kernels);
  const auto compose = [&] {
    const u32 result = scene.Compose();
    scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
    u32 dispatches = 0;
    for (const Submission& submission : scene.device.submissions) {
      dispatches += FindDispatch(submission)[0] != 0;
    }
    scene.device.submissions.clear();
    EXPECT_EQ(result == kPcomOk, dispatches != 0);
    return dispatches;
  };
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole);
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole);
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole);
  EXPECT_EQ(compose(), 1u);
  scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole);
  EXPECT_EQ(compose(), 3u) << "a chain";

  // A kernel that reads the output back couldn't turn the video.
  scene.layers.Clear();
  scene.AddFill(0xFF102030, kWhole);
  PcomStreamEntry& turned = scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole, 90);
  turned.flags = kPcomHasAlpha;
  turned.alpha = 128;
  EXPECT_EQ(compose(), 1u);

  scene.layers.Clear();
  scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole);
  scene.output = scene.Make(Format::P010);
  scene.composer.SetOutputFormat(u32(Format::P010));
  EXPECT_EQ(compose(), 1u);
  scene.layers.Clear();
  scene.AddFill(0xFF102030, kWhole);
  EXPECT_EQ(compose(), 2u) << "one for each plane";
}

// Layers over video meet in RGB. What none of them covers stays as it was.
TEST(Composer, ConvertsOnlyWhatLayersCover) {
  Composition scene(GpuVariant::k143b, ComposeVariant::Kernels);
  scene.output = scene.Make(Format::NV12);
  scene.composer.SetOutputFormat(u32(Format::NV12));
  const auto countLastGroups = [&](const PcomRect& place) {
    scene.layers.Clear();
    scene.Add(kPcomMainVideo, scene.Make(Format::NV12), place);
    scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), place);
    EXPECT_EQ(scene.Compose(), kPcomOk);
    scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
    const std::vector<u32> groups = FindDispatch(scene.device.submissions.back());
    return groups[0] * groups[1];
  };
  const u32 all = countLastGroups(kWhole);
  EXPECT_GT(countLastGroups(kInside), 0u);
  EXPECT_LT(countLastGroups(kInside), all);
}

}  // namespace
}  // namespace roz
