#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <thread>

#include "core/resource/video_resource.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"
#include "vp/convert/chroma_lut_filter.h"
#include "vp/processor/color/legacy_color_enhance.h"

namespace roz {
namespace {

// --- The table over all chroma pairs

struct ChromaCase {
  u8 cb, cr;
  f32 newCb, newCr;
};

void ExpectPairs(const ChromaTableSettings& settings, std::span<const ChromaCase> cases) {
  const auto table = std::make_unique<ChromaTable>();
  ASSERT_TRUE(ComputeChromaTable(settings, nullptr, table.get()));
  for (const ChromaCase& c : cases) {
    SCOPED_TRACE(testing::Message() << u32(c.cb) << ", " << u32(c.cr));
    const u8* const pair = table->pairs[c.cb][c.cr];
    EXPECT_NEAR(pair[0], c.newCb, 1.1f);
    EXPECT_NEAR(pair[1], c.newCr, 1.1f);
  }
}

TEST(ChromaTables, MakeMiddlingColorsVivid) {
  constexpr f32 kLevel = 39 / 99.0f;
  ExpectPairs({.isVivid = true,
               .redGain = kLevel,
               .blueGain = kLevel,
               .greenGain = kLevel,
               .yellowGain = kLevel,
               .outerRadius = kLevel},
              std::vector<ChromaCase>{{128, 128, 128, 128},
                                      {255, 255, 255, 255},
                                      {140, 120, 143.5f, 117.9f},
                                      {150, 128, 156.8f, 128.2f},
                                      {100, 100, 96.7f, 96.7f},
                                      {128, 200, 128, 201}});
}

TEST(ChromaTables, DrawSkinToItsHue) {
  ExpectPairs({.changesSkin = true, .skinStrength = 49 / 99.0f},
              std::vector<ChromaCase>{{112, 154, 112, 154},
                                      {104, 154, 108.1f, 159.3f},
                                      {112, 148, 114.6f, 151},
                                      {118, 158, 113.1f, 154.3f},
                                      {200, 100, 200, 100}});
  ExpectPairs({}, std::vector<ChromaCase>{{0, 255, 0, 255}, {7, 9, 7, 9}});
}

struct TableFilter : testing::Test {
  ~TableFilter() override { filter.ReleaseResources(device); }

  std::string Run() {
    scene.log.clear();
    EXPECT_EQ(filter.Execute(device, to, from, from, {0, 0, 64, 32}, {}), kResultOk);
    return scene.TakeLog();
  }
  // What the GPU would make of a colour now.
  u8 Map(u8 cb, u8 cr) {
    for (VideoResource* const resource : created.all) {
      if (resource->width == 256 && resource->height == 256) {
        const u32 pitch = GetFramePlane(resource, 0)->GetPitchInFormat(SurfaceFormat::R8);
        return created.Read<u8>(resource, cb * pitch + 2 * cr, 1)[0];
      }
    }
    ADD_FAILURE() << "no table";
    return 0;
  }

  PassScene scene;
  GrantedFeatures granted{*scene.device.shell};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  ChromaLutFilter filter;
  VideoResource *from = scene.AddPicture(ResourceFormat::NV12, 64, 32, "Yy"),
                *to = scene.AddPicture(ResourceFormat::NV12, 64, 32, "Zz");
};

TEST_F(TableFilter, ChoosesItsProgram) {
  EXPECT_EQ(Run(), "");
  granted.Grant(FeatureId::BlueStretch, 1);
  const std::string blue = Run();
  granted.Grant(FeatureId::ColorVibrance, 1);
  const std::string both = Run();
  granted.Grant(FeatureId::BlueStretch, 0);
  EXPECT_EQ(both, Run());
  EXPECT_NE(both, blue) << "the order of luma and table";
  const auto other = scene.AddPicture(ResourceFormat::YUY2, 64, 32, "P");
  EXPECT_EQ(filter.Execute(device, to, other, other, {0, 0, 64, 32}, {}), kResultFailed);
}

TEST_F(TableFilter, EndsWithTheNewestSettings) {
  granted.Grant(FeatureId::ColorVibrance, 1);
  for (const f32 strength : {80, 10, 90, 40}) {  // faster than the tables come
    granted.choices->vibrance = strength;
    Run();
  }
  for (u32 i = 0; i < 10'000 && Map(150, 128) == 150; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    Run();
  }
  EXPECT_EQ(Map(150, 128), 156);

  filter.ReleaseResources(device);
  filter.isAsynchronous = false;
  Run();
  EXPECT_EQ(Map(150, 128), 156) << "also in a table that is made anew";
}

// --- Where skin lies

f32 GetBell(f32 distance, f32 variance) { return std::exp(-distance * distance / (2 * variance)); }

TEST(SkinTones, AreFoundInACurve) {
  SkinToneCurve curve = {};
  for (u32 i = 0; i < kSkinToneBins; ++i) curve[i] = 1000 * GetBell(f32(i) - 124, 30);
  const SkinTonePeak peak = FitGaussian(curve, 126, 3, 11, 52);
  EXPECT_EQ(peak.centre, 124);
  EXPECT_NEAR(peak.amplitude, 1000, 15);
  EXPECT_NEAR(peak.variance, 30, 3);
  EXPECT_LT(peak.error, 0.2f);
  EXPECT_GT(GaussianFitError(curve, 100, 1000, 30), 1);
  EXPECT_GT(GaussianFitError(curve, 124, 0, 30), 1e38f);
  EXPECT_TRUE(std::isfinite(GaussianFitError(curve, 124, 1000, 0)));
}

TEST(SkinTones, FollowThePictures) {
  SkinToneModel model;
  u16 first[kSkinToneBins] = {}, second[kSkinToneBins] = {};
  model.Update(first, second, 0, 0);
  EXPECT_EQ(model.peaks[0].error, 1) << "no skin";

  const auto show = [&](f32 hue) {
    for (u32 i = 0; i < kSkinToneBins; ++i) {
      first[i] = u16(1000 * GetBell(f32(i) - hue, 30));
      second[i] = u16(500 * GetBell(f32(i) - 40, 30));
    }
    model.Update(first, second, 8, 128);
  };
  show(120);
  EXPECT_NEAR(model.peaks[0].centre, 120, 1);
  EXPECT_NEAR(model.peaks[0].amplitude, 7500, 600);
  EXPECT_LT(model.peaks[0].error, 0.5f);
  EXPECT_NEAR(model.peaks[1].centre, 40, 2);
  EXPECT_FLOAT_EQ(model.lumaFactor, 1);
  const f32 centre = model.peaks[0].centre;
  show(121);
  EXPECT_NEAR(model.peaks[0].centre, centre, 0.1f) << "little has changed";
  show(140);
  EXPECT_NEAR(model.peaks[0].centre, 140, 2) << "another scene";
}

// --- The filter

struct ColorFilter : testing::Test {
  ~ColorFilter() override { filter.ReleaseResources(device); }

  std::string Run() {
    scene.log.clear();
    EXPECT_EQ(filter.Run(device, to, from, from, rect, {}), kResultOk);
    return scene.TakeLog();
  }
  // The records of the regions on the GPU
  std::vector<f32> ReadRegion(u32 index) {
    return created.Read<f32>(created.GetBuffers(6 * 96)[0], index * 96, 24);
  }

  PassScene scene;
  GrantedFeatures granted{*scene.device.shell};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  LegacyColorEnhance filter;
  VideoResource *from = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Yy"),
                *to = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Zz");
  FloatRect rect = {0, 0, 1920, 1080};
};

TEST_F(ColorFilter, BuildsTablesOnlyWhenTheyChange) {
  granted.Grant(FeatureId::ColorVibrance, 1);
  granted.choices->vibrance = 100;
  const std::string first = Run(), second = Run();
  const std::string build = "b12a.4x32768 b13b.4x65536 ~a ~b ";
  EXPECT_NE(first.find(build + second), std::string::npos);
  EXPECT_FLOAT_EQ(ReadRegion(5)[16], 1.25f);
  EXPECT_FLOAT_EQ(ReadRegion(5)[15], 7.041531f);
  EXPECT_FLOAT_EQ(ReadRegion(0)[8], 0.34906587f);

  rect.right = 960;
  EXPECT_EQ(Run(), second);
  granted.Grant(FeatureId::ColorStretch, 1);  // comes before the other
  EXPECT_EQ(Run(), build + second);
  EXPECT_FLOAT_EQ(ReadRegion(5)[6], -0.44879895f);
  granted.Grant(FeatureId::ColorStretch, 0);
  EXPECT_EQ(Run(), build + second);
  EXPECT_FLOAT_EQ(ReadRegion(5)[16], 1.25f);

  filter.ReleaseResources(device);
  Run();
  EXPECT_FLOAT_EQ(ReadRegion(5)[16], 1.25f) << "the user's choice outlives the surfaces";
}

TEST_F(ColorFilter, LearnsSkinOnTheCpuToo) {
  granted.Grant(FeatureId::FleshtoneEnhancement, 1);
  scene.device.failBlit = 1;  // hosts needn't fill such small surfaces
  const std::string onGpu = Run();
  PublishedTweaks tweaks(*scene.device.shell);
  tweaks.Publish("FleshToneModelOnGpu", 0);
  const std::string onCpu = Run();
  EXPECT_LT(onCpu.size(), onGpu.size()) << "a program less";

  // The picture before showed skin.
  u16 bins[512] = {};
  for (u32 i = 0; i < 256; ++i) bins[i] = u16(1000 * GetBell(f32(i) - 120, 30));
  for (VideoResource* const histogram : created.GetBuffers(512)) {
    std::memcpy(scene.device.GetPixels(histogram), bins, sizeof(bins));
  }
  Run();
  const std::vector<VideoResource*> peaks = created.GetBuffers(4);
  ASSERT_EQ(peaks.size(), 2u);
  const std::vector<f32> peak = created.Read<f32>(peaks[0], 0, 4);
  EXPECT_NEAR(peak[0], 120, 1);
  EXPECT_NEAR(peak[2], 30, 6);
}

TEST_F(ColorFilter, FailsWithoutMemoryAndTriesAgain) {
  granted.Grant(FeatureId::ColorVibrance, 1);
  Run();  // now the GPU's programs are there
  for (u32 i = 1; i <= 5; ++i) {
    filter.ReleaseResources(device);
    scene.device.failCreation = i;
    EXPECT_NE(filter.Run(device, to, from, from, rect, {}), kResultOk) << i;
    scene.device.failCreation = 0;
  }
  Run();
}

}  // namespace
}  // namespace roz
