#include <gtest/gtest.h>

#include "core/video/surface_blitter.h"
#include "decode/factory_object_holder.h"
#include "tests/shader/passes/granted_features.h"
#include "tests/shader/passes/pass_scene.h"
#include "tests/vp/legacy/stabilisation/published_tweaks.h"
#include "tests/vp/passes/created_resources.h"
#include "vp/legacy/enhance/chroma_corrector_filter.h"
#include "vp/legacy/enhance/field_window_filter.h"
#include "vp/legacy/enhance/legacy_detail_enhance.h"
#include "vp/legacy/enhance/multi_scale_detail_filter.h"
#include "vp/legacy/enhance/temporal_denoise_filter.h"
#include "vp/legacy/stabilisation/stabilization_params.h"

namespace roz {
namespace {

using enum ResourceFormat;

template <typename Filter>
struct FilterTest : testing::Test {
  explicit FilterTest(GpuVariant variant = GpuVariant::k120a) : scene(variant) {}
  ~FilterTest() override { filter.ReleaseResources(device); }

  // Words of the nth block of constants; each pass has one for its threads and one of its own.
  template <typename T = u32>
  std::vector<T> ReadConstants(u32 block, u32 firstByte, u32 count) {
    return created.Read<T>(created.GetBuffers(1024).at(block), firstByte, count);
  }

  PassScene scene;
  GrantedFeatures granted{*scene.device.shell};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  Filter filter;
};
using Words = std::vector<u32>;
using Floats = std::vector<f32>;

// --- Chroma

struct ChromaCorrector : FilterTest<ChromaCorrectorFilter> {};

TEST_F(ChromaCorrector, CoversThePicture) {
  VideoResource* const from = scene.AddPicture(NV12, 720, 480, "Yy");
  VideoResource* const to = scene.AddPicture(NV12, 720, 480, "Zz");
  granted.choices->chromaCorrector = 55;
  EXPECT_EQ(filter.Execute(device, to, from, {0, 0, 640, 480}), kResultOk);
  EXPECT_EQ(scene.TakeLog(), "0Y.26/int 1y.26/int b10z.4x46080 ~z");
  EXPECT_EQ(ReadConstants(0, 0, 10), (Words{184, 240, 1, 2, 8, 8, 1, 0, 23, 30}));
  EXPECT_EQ(ReadConstants(1, 80, 1)[0], 768u) << "with its padding";
  EXPECT_EQ(ReadConstants(1, 96, 1)[0], 160u);
  EXPECT_EQ(ReadConstants(1, 112, 1)[0], 240u);
  EXPECT_EQ(ReadConstants(1, 128, 1)[0], 5u);
  EXPECT_EQ(filter.Execute(device, scene.AddPicture(XRGB8888, 720, 480, "X"), from, {}),
            kResultFailed);
}

// --- Noise

struct TemporalDenoise : FilterTest<TemporalDenoiseFilter> {
  TemporalDenoise() {
    granted.Grant(FeatureId::Denoise, 2);
    granted.choices->denoise = 100;
  }
  ~TemporalDenoise() override { estimators.Release(device); }

  std::string Run() {
    scene.log.clear();
    EXPECT_EQ(filter.Run(device, estimators, to, from, params), kResultOk);
    return scene.TakeLog();
  }

  FactoryObjectHolder estimators;
  VideoResource *from = scene.AddPicture(NV12, 1920, 1080, "Yy"),
                *to = scene.AddPicture(NV12, 1920, 1080, "Zz"),
                *motion = scene.AddPicture(XRGB8888, 64, 32, "M");
  PyramidLevel levels[1] = {};
  StabilizationParams params;
};

TEST_F(TemporalDenoise, MixesWithTheLastPicture) {
  EXPECT_EQ(Run(), "") << "only a copy while no motion is known";
  EXPECT_TRUE(created.all.empty());

  levels[0].blocksAcross = 120;
  params.levels = levels;
  params.levelResults = &motion;
  const std::string first = Run();
  EXPECT_TRUE(first.starts_with("0Y.26/int 1Y.13/int 2Y.13/int ")) << first;
  EXPECT_EQ(created.GetBuffers(16384).size(), 1u);
  EXPECT_EQ(ReadConstants(0, 0, 2), (Words{240, 1080}));
  EXPECT_EQ(ReadConstants(1, 192, 1)[0], 240u);
  EXPECT_EQ(ReadConstants<f32>(1, 208, 4), (Floats{5, 4, 5, 0.001f}));

  const std::string second = Run();
  EXPECT_TRUE(second.starts_with("0Y.26/int 1c.13/int 2a.13/int ")) << second;
  filter.UpdateEnable(device);
  EXPECT_EQ(Run(), second);
  granted.Grant(FeatureId::Denoise, 0);
  filter.UpdateEnable(device);
  EXPECT_EQ(Run(), first) << "the last picture is too old";
}

// --- Details

// Notes which parts of planes are copied.
struct CopyLog : SurfaceBlitter {
  Result ConvertSurfaceRect(VideoDevice*, SurfaceBase*, SurfaceBase*, const FloatRect* to,
                            const FloatRect* from, const BlitParams&) override {
    copies.push_back({*to, *from});
    return kResultOk;
  }
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultFailed;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultFailed;
  }

  std::vector<std::array<FloatRect, 2>> copies;
};

struct LegacyDetail : FilterTest<LegacyDetailEnhance> {
  LegacyDetail() {
    auto log = std::make_unique<CopyLog>();
    blitter = log.get();
    scene.device.surfaceBlitter = std::move(log);
  }

  std::string Run(const FloatRect& rect, FloatPoint point = {}) {
    scene.log.clear();
    blitter->copies.clear();
    EXPECT_EQ(filter.Run(device, to, from, rect, point), kResultOk);
    return scene.TakeLog();
  }

  CopyLog* blitter;
  VideoResource *from = scene.AddPicture(NV12, 64, 32, "Yy"),
                *to = scene.AddPicture(NV12, 64, 32, "Zz");
};
using Copies = std::vector<std::array<FloatRect, 2>>;

TEST_F(LegacyDetail, SharpensAndCopiesTheRest) {
  EXPECT_EQ(Run({0, 0, 32, 32}, {4, 0}), "");
  EXPECT_EQ(blitter->copies, (Copies{{{{4, 0, 36, 32}, {0, 0, 32, 32}}}}));

  granted.Grant(FeatureId::DetailEnhancement, 1);
  const std::string sharpened = Run({0, 0, 64, 32});
  EXPECT_TRUE(sharpened.ends_with("~Z"));
  EXPECT_TRUE(blitter->copies.empty());
  EXPECT_EQ(Run({0, 0, 54, 32}, {8, 0}), sharpened);
  EXPECT_EQ(blitter->copies, (Copies{{{{60, 0, 62, 32}, {52, 0, 54, 32}}}}));
}

TEST_F(LegacyDetail, TakesOutArtefactsBefore) {
  granted.Grant(FeatureId::DetailEnhancement, 1);
  granted.Grant(FeatureId::MosquitoNR, 1);
  granted.Grant(FeatureId::DeBlocking, 1);
  const std::string sharpen = Run({0, 0, 64, 32});
  EXPECT_TRUE(sharpen.starts_with("0Y")) << "others do it here";

  PublishedTweaks tweaks(*scene.device.shell);
  tweaks.Publish("EnhancePlainMosquito", 1);
  const std::string noise = "0Y.1 >0a.1.0 ~a 0a.1 >0a.1.0 ~a ",
                    blocks = "0Y.1 >0e.14.7 ~e 0e.14 >0f.1.0 ~f ",
                    merge = "0Y.1 1a.1 2f.1 >0c.1.0 ~c ";
  std::string sharpenClean = sharpen;
  sharpenClean[1] = 'c';
  EXPECT_EQ(Run({0, 0, 64, 32}), noise + merge + sharpenClean);
  tweaks.Publish("EnhancePlainBlocks", 1);
  EXPECT_EQ(Run({0, 0, 64, 32}), noise + blocks + merge + sharpenClean);
}

struct MultiScaleDetail : FilterTest<MultiScaleDetailFilter> {
  std::string Run(VideoResource* picture, f32 scale, u32 range = 0) {
    scene.log.clear();
    EXPECT_EQ(filter.Run(device, picture, scale, range), kResultOk);
    return scene.TakeLog();
  }
};

TEST_F(MultiScaleDetail, FollowsLevelAndSize) {
  struct Row {
    const char* what;
    u32 width;
    f32 level, scale;
    u32 range;
    Floats first, second;  // strength, factor and limit
    u32 passes;
    Floats limits;
  } const rows[] = {
      {"off", 1920, 0, 1, 0, {0, 0, 0}, {0, 0, 0}, 3, {16, 235}},
      {"least of small", 720, 0, 2.5f, 1, {4, 0.25f, 12}, {3, 0.25f, 12}, 3, {0, 255}},
      {"small", 720, 5, 2.5f, 3, {2, 0.25f, 64}, {6, 0.25f, 64}, 4, {48, 208}},
      {"hardly enlarged", 720, 5, 2, 2, {2.5f, 0.25f, 12}, {1.5f, 0.25f, 12}, 3, {16, 235}},
      {"too high", 720, 90, 2.5f, 0, {8, 0.25f, 64}, {12, 0.25f, 64}, 4, {16, 235}}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.what);
    filter.ReleaseResources(device);
    granted.choices->superResolution = row.level;
    const std::string log = Run(scene.AddPicture(NV12, row.width, 480, "Yy"), row.scale, row.range);
    EXPECT_EQ(created.GetBuffers(1024).size(), 2 * row.passes);
    EXPECT_EQ(ReadConstants<f32>(1, 96, 3), row.first);
    EXPECT_EQ(ReadConstants<f32>(3, 144, 3), row.second);
    EXPECT_EQ(ReadConstants<f32>(2 * row.passes - 1, 48, 2), row.limits);
    EXPECT_TRUE(log.ends_with("~Y")) << log;
  }
}

TEST_F(MultiScaleDetail, KeepsBuffersThatAreLargeEnough) {
  VideoResource* const large = scene.AddPicture(NV12, 1920, 1080, "Yy");
  Run(large, 3);
  EXPECT_EQ(ReadConstants(0, 0, 2), (Words{512, 540}));
  EXPECT_EQ(ReadConstants(4, 32, 2), (Words{2025, 1}));
  EXPECT_EQ(created.GetBuffers(1920 * 1080).size(), 7u);
  const size_t count = created.all.size();
  Run(scene.AddPicture(NV12, 1280, 720, "Yy"), 3);
  EXPECT_EQ(created.all.size(), count);
}

TEST_F(MultiScaleDetail, ShowsTheDifference) {
  VideoResource* const picture = scene.AddPicture(NV12, 1920, 1080, "Yy");
  PublishedTweaks tweaks(*scene.device.shell);
  const std::string levels = "b10Y.1x2211840 b10Y.1x2211840";
  const std::string toOther = " b10a.1x2211840 ~a", lumaBack = " 0a.1/0x1080 >0Y.1.auto ~Y",
                    keepLuma = " 0Y.1/0x1080 >0a.1.auto ~a", chroma = " 0y.7/0x540 >0y.7.auto ~y",
                    keepChroma = " 0y.7/0x540 >0b.7.auto ~b",
                    chromaBack = " 0b.7/0x540 >0y.7.auto ~y";
  const std::string logs[] = {
      " b10Y.1x2211840 ~Y",
      toOther + lumaBack,
      toOther + lumaBack + chroma,
      keepLuma + " b10Y.1x2211840 ~Y" + lumaBack + chroma,
      keepLuma + lumaBack + keepChroma + chromaBack + chromaBack + toOther + lumaBack,
      ""};
  Run(picture, 3);
  for (u32 i = 0; i < std::size(logs); ++i) {
    tweaks.Clear();
    tweaks.Publish("ScaleComparison", f32(i));
    EXPECT_EQ(Run(picture, 3), levels + logs[i]) << i;
  }
  tweaks.Clear();
  tweaks.Publish("ScaleCount", 0);
  EXPECT_EQ(Run(picture, 3), "");
}

// --- Fields

struct FieldWindow : FilterTest<FieldWindowFilter> {
  std::string Run(bool secondField) {
    scene.log.clear();
    EXPECT_EQ(filter.Execute(device, fields, {}, nullptr, secondField), kResultOk);
    return scene.TakeLog();
  }
  SurfacePlanes* AddField(const char* names) {
    return scene.AddPicture(NV12, 720, 480, names)->GetPlaneSet(kTopField);
  }

  PassFieldTable fields = {
      .previous = AddField("xxPp"),
      .current = AddField("xxCc"),
      .next = AddField("xxNn"),
      .outputFrame = scene.AddPicture(NV12, 720, 480, "Zz")->GetPlaneSet(kFrame)};
};

TEST_F(FieldWindow, LooksBackOnceThereIsHistory) {
  std::vector<std::string> logs;
  for (u32 i = 0; i < 8; ++i) logs.push_back(Run(i % 2 != 0));
  EXPECT_TRUE(logs[0].ends_with(logs[4]));
  EXPECT_NE(logs[2], logs[4]) << "the histories change places";
  EXPECT_EQ(logs[6], "0C.13/int 1N.13/int " + logs[2]);
  EXPECT_NE(logs[3], logs[2]) << "each parity has its own";
  fields.current = nullptr;
  EXPECT_EQ(filter.Execute(device, fields, {}, nullptr, false), kResultFailed);
}

}  // namespace
}  // namespace roz
