#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "core/resource/video_resource.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/enhance/adaptivity/ha_blockiness_analyser.h"
#include "vp/enhance/adaptivity/ha_container.h"
#include "vp/enhance/adaptivity/ha_noise_filter.h"
#include "vp/enhance/adaptivity/histogram_strength.h"
#include "vp/enhance/adaptivity/mnr_filter.h"
#include "vp/enhance/adaptivity/mnr_parameters.h"
#include "vp/enhance/adaptivity/spectral_decision.h"

namespace roz {
namespace {

// --- Decisions

TEST(MnrParameters, FollowStrengthAndSize) {
  struct {
    u32 width, height;
    f32 strength;
    std::vector<i32> expected;  // thresholds, range, gain, second run
  } const cases[] = {{1920, 1080, 0.5f, {30, 45, 7, 5, 30, 0}},
                     {1920, 1080, 1, {55, 30, 6, 10, 66, 1}},
                     {1920, 1080, 0.618034f, {36, 41, 7, 6, 38, 0}},
                     {1920, 1080, 0.75f, {43, 38, 7, 8, 48, 1}},
                     {720, 480, 0.25f, {25, 45, 6, 4, 15, 0}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.strength);
    MnrParameters p;
    ComputeMnrParameters(c.width, c.height, c.strength, p);
    EXPECT_EQ((std::vector<i32>{p.thresholds[0], p.thresholds[1], p.thresholds[2], p.range, p.gain,
                                p.hasSecondRun}),
              c.expected);
    ComputeMnrParameters(c.width, c.height, NAN, p);
    EXPECT_EQ(p.range, 0);
    EXPECT_EQ(p.gain, c.expected[4]);
  }

  f32 table[64];
  FillMnrConstants(table, {}, 0.05f);
  EXPECT_FLOAT_EQ(table[0], 1);
  EXPECT_NEAR(table[1], 0.9173f, 1e-4f);
  EXPECT_EQ(table[31], 0);
  FillMnrConstants(table, {}, 0.01f);
  EXPECT_EQ(table[0], 0);
}

// Much energy up to one frequency, then little.
std::vector<f32> MakeSpectrum(u32 edge, f32 rest) {
  std::vector<f32> spectrum(128, rest);
  std::fill_n(spectrum.begin(), edge, 100.0f);
  return spectrum;
}

TEST(SpectralDecision, HasAHysteresis) {
  const std::vector<f32> noisy = MakeSpectrum(50, 0.01f), doubtful = MakeSpectrum(50, 14.5f),
                         plain = MakeSpectrum(128, 0);
  SpectralDecision decision;
  const auto add = [&](const std::vector<f32>& spectrum, u32 count) {
    for (u32 i = 0; i < count; ++i) {
      decision.Add(spectrum.data(), 64, 1280);
      decision.NextPicture();
    }
    return decision.IsNoisy();
  };
  EXPECT_FALSE(add(noisy, 1)) << "there is none before the first picture";
  EXPECT_TRUE(add(noisy, 5));
  EXPECT_TRUE(add(doubtful, 15)) << "enough to stay";
  EXPECT_FALSE(add(plain, 30));
  EXPECT_FALSE(add(plain, 30));
  EXPECT_TRUE(add(noisy, 30)) << "another scene";

  SpectralDecision late;
  const auto play = [&](const std::vector<f32>& spectrum, u32 count) {
    for (u32 i = 0; i < count; ++i, late.NextPicture()) late.Add(spectrum.data(), 64, 1280);
    return late.IsNoisy();
  };
  EXPECT_FALSE(play(doubtful, 40)) << "not enough to begin";
  EXPECT_FALSE(play(MakeSpectrum(50, 9), 40)) << "nothing has changed lately";
  std::vector<f32> broken(128, NAN);
  play(broken, 1);
  EXPECT_TRUE(play(noisy, 20)) << "what is not a number does not stay";
}

TEST(HistogramStrength, SeesGaps) {
  struct {
    const char* name;
    std::vector<u32> bins;  // that are full
    u32 width;
    f32 factor;
  } const cases[] = {{"none", {}, 0, 2},
                     {"single bins", {40, 60, 80, 100}, 1, 0},
                     {"pairs", {40, 60, 80, 100}, 2, 1},
                     {"one peak", {90}, 1, 2},
                     {"too near", {40, 44, 48, 52}, 1, 2},
                     {"wide ones", {40, 80}, 6, 2}};
  for (const auto& c : cases) {
    u32 histogram[256] = {};
    for (const u32 bin : c.bins) std::fill_n(histogram + bin, c.width, 5000);
    EXPECT_FLOAT_EQ(MeasureHistogramGaps(histogram), c.factor) << c.name;
  }
}

// --- Stages

// The log marks what a pass wrote.
std::string GetWrittenLumas(const std::string& log) {
  std::string lumas;
  for (size_t i = log.find('~'); i != std::string::npos; i = log.find('~', i + 1)) {
    const char name = log[i + 1];
    if (name != 'y' && (lumas.empty() || lumas.back() != name)) lumas += name;
  }
  return lumas;
}

struct Adaptivity : testing::Test {
  ~Adaptivity() override { container.ReleaseResources(device); }

  PassScene scene{GpuVariant::k130c};
  GrantedFeatures granted{*scene.device.shell};
  VideoDevice* const device = &scene.device;
  HaContainer container;
};

TEST_F(Adaptivity, StagesFollowEachOther) {
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Yy");
  granted.Grant(FeatureId::MosquitoNR, 1);
  const FloatRect rect = {0, 0, 640, 480};
  struct {
    bool blocks, noise, contours;
    const char* lumas;  // written ones in their order; a: the filter's own
  } const cases[] = {{true, false, false, "Y"},
                     {false, true, false, "Y"},
                     {true, true, false, "aY"},
                     {false, true, true, "aY"},
                     {true, true, true, "YaY"}};
  for (const auto& c : cases) {
    for (u32 frame = 0; frame < 2; ++frame) {
      ASSERT_EQ(container.Analyze(device, from, rect, {}, c.blocks, c.noise, c.contours),
                kResultOk);
      scene.TakeLog();
      ASSERT_EQ(container.Render(device, to, to, from, from, rect, {}), kResultOk);
      EXPECT_EQ(GetWrittenLumas(scene.TakeLog()), c.lumas);
    }
  }
  EXPECT_EQ(container.Render(device, to, to, from, from, rect, {}), kResultFailed);

  VideoResource* const lent = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Ll");
  for (const char* const lumas : {"LY", "aY"}) {
    if (*lumas == 'L') container.SetIntermediate(lent);
    ASSERT_EQ(container.Analyze(device, from, rect, {}, true, true, false), kResultOk);
    scene.TakeLog();
    ASSERT_EQ(container.Render(device, to, to, from, from, rect, {}), kResultOk);
    EXPECT_EQ(GetWrittenLumas(scene.TakeLog()), lumas);
  }

  // Only fields can be seen there.
  VideoResource* const stacked = scene.AddPicture(ResourceFormat::NV12Stacked, 640, 480, "Zz");
  ASSERT_EQ(container.Analyze(device, from, rect, {}, true, false, false), kResultOk);
  EXPECT_EQ(container.Render(device, stacked, stacked, from, from, rect, {}), kResultFailed);
  ASSERT_EQ(container.Analyze(device, from, rect, {}, true, false, false), kResultOk);
  EXPECT_EQ(container.Analyze(device, stacked, rect, {}, true, false, false), kResultFailed);
  EXPECT_EQ(container.Render(device, to, to, from, from, rect, {}), kResultFailed);
}

TEST_F(Adaptivity, APictureMayMove) {
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 1280, 720, "Yy");
  const FloatRect rect = {2, 0, 638, 480};
  ASSERT_EQ(container.Analyze(device, from, rect, {100, 50}, true, false, true), kResultOk);
  scene.TakeLog();
  EXPECT_EQ(container.Render(device, to, to, from, from, rect, {100, 50}), kResultOk);
  const std::string log = scene.TakeLog();
  EXPECT_NE(log.find(">0Y"), std::string::npos) << log;
  EXPECT_EQ(log.find("~Y"), log.rfind("~Y")) << "only the copy goes there";
}

TEST_F(Adaptivity, FindsMosquitoNoiseForAPictureOfAnotherPitch) {
  VideoResource* const analysed = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Zz");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Yy");
  GetFramePlane(from, 0)->pitch = 1024;
  MnrFilter filter;
  ASSERT_EQ(filter.Analyze(device, analysed, 1, false), kResultOk);
  ASSERT_EQ(filter.Render(device, to, from, {0, 0, 640, 480}), kResultOk);
  scene.device.failCreation = 1;
  EXPECT_EQ(filter.Analyze(device, analysed, 1, false), kResultOk);
  EXPECT_EQ(filter.Render(device, to, from, {0, 0, 640, 480}), kResultOk)
      << "what was found is still there";
  EXPECT_EQ(scene.device.failCreation, 1u);
  filter.Release();
}

TEST_F(Adaptivity, AddsNoiseToChromaToo) {
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Xx");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Yy");
  CreatedResources& created = CreatedResources::Watch(scene.device);
  HaNoiseFilter filter;
  const FloatRect rect = {0, 0, 1920, 1080};
  EXPECT_EQ(filter.Process(device, to, from, rect, to, nullptr), kResultFailed);
  EXPECT_TRUE(created.all.empty());
  ASSERT_EQ(filter.Process(device, to, from, rect, to, from), kResultOk);
  const std::string log = scene.TakeLog();
  EXPECT_LT(log.find("~Y"), log.find("~y")) << log;

  const std::vector<VideoResource*> blocks = created.GetBuffers(1024);
  const auto hasGroups = [&](u32 across, u32 down) {
    return std::ranges::any_of(blocks, [&](VideoResource* block) {
      return created.Read<u32>(block, 32, 2) == std::vector<u32>{across, down};
    });
  };
  EXPECT_TRUE(hasGroups(8, 9));
  EXPECT_TRUE(hasGroups(15, 34));
  filter.Release();
}

TEST_F(Adaptivity, MeasuresBlocks) {
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  granted.Grant(FeatureId::HolisticAdaptivity, 1);
  granted.SetHolisticOptions(4);
  CreatedResources& created = CreatedResources::Watch(scene.device);
  HaBlockinessAnalyser analyser;
  const FloatRect rect = {0, 0, 640, 480};
  const auto measure = [&](f32 blockiness) {
    for (VideoResource* const total : created.GetBuffers(2 * 640 + 1)) {
      const i32 sum = i32(blockiness * 80 * 480);
      std::memcpy(scene.device.GetPixels(total), &sum, sizeof(sum));
    }
    EXPECT_EQ(analyser.Analyse(device, from, rect), kResultOk);
    return analyser.GetLevel();
  };
  EXPECT_EQ(measure(1), -1) << "the first picture has none before it";
  EXPECT_EQ(measure(1), 42);
  EXPECT_EQ(measure(2), 49) << "slowly";
  EXPECT_EQ(measure(2), 55);
  for (u32 i = 0; i < 40; ++i) measure(0);
  EXPECT_EQ(measure(0), -1);
  granted.SetHolisticOptions(0);
  EXPECT_EQ(measure(2), 0) << "as the user wants it";
  granted.SetHolisticOptions(4);
  EXPECT_EQ(measure(2), -1);
  for (VideoResource* const total : created.GetBuffers(2 * 640 + 1)) {
    EXPECT_EQ(created.Read<i32>(total, 0, 1)[0], 0) << "what was left does not count";
  }
  analyser.Release(device);
}

}  // namespace
}  // namespace roz
