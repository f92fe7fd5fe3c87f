#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <string>

#include "tests/vp/compose/compose_scene.h"
#include "vp/compose/compose_rects.h"
#include "vp/compose/kernels/kernel_step_renderer.h"
#include "vp/compose/passes/pass_step_renderer.h"

namespace roz {
namespace {

using Format = ResourceFormat;

constexpr PcomRect kWhole = {0, 0, 640, 480}, kInside = {100, 100, 300, 200},
                   kEverything = {-2'000'000'000, -2'000'000'000, 2'000'000'000, 2'000'000'000};

// "208:0+1@100,100,300,200": pass, layers, place. o is the output, f a solid colour.
std::string Describe(const ComposeStep& step) {
  std::string text = std::to_string(step.passId) + ':';
  if (step.fillLayer != kNoLayer) text += 'f';
  for (u32 i = 0; i < step.inputCount; ++i) {
    if (i != 0) text += '+';
    const u32 layer = step.inputs[i].layer;
    text += layer == kOutputLayer ? "o" : std::to_string(layer);
  }
  const PcomRect to = TruncateRect(step.to);
  return text + '@' + std::to_string(to.left) + ',' + std::to_string(to.top) + ',' +
         std::to_string(to.right) + ',' + std::to_string(to.bottom);
}

struct PlanCase {
  const char* name;
  std::function<void(ComposeScene&)> addLayers;
  std::vector<std::string> steps;
  Format output = Format::XRGB8888;
  ComposeVariant variant = ComposeVariant::Passes;
  u32 rotation = 0;
};

void PrintTo(const PlanCase& plan, std::ostream* out) { *out << plan.name; }

class CompositionPlan : public testing::TestWithParam<PlanCase> {};

TEST_P(CompositionPlan, CutsThePictureAndFindsPasses) {
  const PlanCase& plan = GetParam();
  ComposeScene scene;
  plan.addLayers(scene);
  const ComposeTarget target = {scene.Make(plan.output),
                                FindOutputFormat(plan.output, plan.variant)->kind,
                                {kEverything, plan.rotation}};
  std::vector<PcomRegion> regions;
  ASSERT_TRUE(BuildRegions(scene.layers, target.frame, &regions));
  const PassStepRenderer passes;
  const KernelStepRenderer kernels;
  const bool usesKernels = plan.variant == ComposeVariant::Kernels;
  const auto& renderer = usesKernels ? static_cast<const StepRenderer&>(kernels) : passes;
  std::vector<std::string> steps;
  for (const ComposeStep& step : BuildRegionSteps(regions, scene.layers, target, renderer)) {
    steps.push_back(Describe(step));
  }
  EXPECT_EQ(steps, plan.steps);
}

void AddMain(ComposeScene& scene) { scene.Add(kPcomMainVideo, scene.Make(Format::NV12), kWhole); }
PcomStreamEntry& AddSub(ComposeScene& scene, const PcomRect& place = kInside) {
  return scene.Add(kPcomSubVideo, scene.Make(Format::YUY2), place);
}
void AddRgb(ComposeScene& scene) { scene.Add(kPcomRgb, scene.Make(Format::ARGB8888), kWhole); }

const PlanCase kPlans[] = {{"OpaqueSubVideo",
                            [](ComposeScene& scene) {
                              AddMain(scene);
                              AddSub(scene);
                            },
                            {"204:0@0,0,640,100", "204:0@0,100,100,200", "204:1@100,100,300,200",
                             "204:0@300,100,640,200", "204:0@0,200,640,480"}},
                           {"KeyedSubVideo",
                            [](ComposeScene& scene) {
                              AddMain(scene);
                              AddSub(scene, kWhole).flags = kPcomHasLumaKey;
                            },
                            {"208:0+1@0,0,640,480"}},
                           {"GapBesideAnEmptyLayer",
                            [](ComposeScene& scene) {
                              AddSub(scene, {0, 0, 100, 50});
                              AddSub(scene, {200, 0, 300, 50});
                              AddSub(scene, {50, 20, 50, 40});
                            },
                            {"204:0@0,0,100,50", "220:@100,0,200,50", "204:1@200,0,300,50"}},
                           {"OpaqueColorHidesTheVideo",
                            [](ComposeScene& scene) {
                              AddMain(scene);
                              scene.AddFill(0xFF102030, kWhole);
                              AddRgb(scene);
                            },
                            {"221:f2@0,0,640,480"}},
                           {"BlendedColorOverAVideoHasNoPass",
                            [](ComposeScene& scene) {
                              AddMain(scene);
                              PcomStreamEntry& fill = scene.AddFill(0x80102030, kWhole);
                              fill.flags |= kPcomHasAlpha;
                              fill.alpha = 128;
                            },
                            {"203:@0,0,640,480"}},
                           {"ThreeLayersOnNv12AreAChain",
                            [](ComposeScene& scene) {
                              AddMain(scene);
                              AddSub(scene, kWhole).flags = kPcomHasLumaKey;
                              AddRgb(scene);
                            },
                            {"257:0+1@0,0,640,480", "256:o+2@0,0,640,480"},
                            Format::NV12},
                           {"SixLayersOnTenBitYuv",
                            [](ComposeScene& scene) {
                              for (u32 i = 0; i < 5; ++i) AddRgb(scene);
                              AddSub(scene, kWhole).flags = kPcomHasLumaKey;
                            },
                            {"252:0+1@0,0,640,480", "229:o+2@0,0,640,480", "229:o+3@0,0,640,480",
                             "229:o+4@0,0,640,480", "228:o+5@0,0,640,480"},
                            Format::AYUV2101010},
                           {"KernelsTakeFewerRgbLayers",
                            [](ComposeScene& scene) {
                              for (u32 i = 0; i < 3; ++i) AddRgb(scene);
                            },
                            {"225:0+1@0,0,640,480", "225:o+2@0,0,640,480"},
                            Format::XRGB8888,
                            ComposeVariant::Kernels},
                           {"TurnedOutput",
                            [](ComposeScene& scene) {
                              AddSub(scene, {0, 0, 100, 50});
                            },
                            {"204:0@590,0,640,100"},
                            Format::XRGB8888,
                            ComposeVariant::Passes,
                            90}};
INSTANTIATE_TEST_SUITE_P(, CompositionPlan, testing::ValuesIn(kPlans),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(CompositionPlanLimits, KeepsRowsOutsideThePictureAndRefusesTooManyPieces) {
  ComposeScene scene;
  std::vector<PcomRegion> regions;
  AddSub(scene, {-100, -2'000'000'000, 100, 2'000'000'000});
  ASSERT_TRUE(BuildRegions(scene.layers, {kEverything}, &regions));
  ASSERT_EQ(regions.size(), 1u);
  EXPECT_FLOAT_EQ(regions[0].layers[0].source.bottom, 480);

  VideoResource* const picture = scene.Make(Format::ARGB8888);
  for (i32 i = 0; i < 100; ++i) scene.Add(kPcomRgb, picture, {i, i, 400 - i, 400 - i});
  EXPECT_FALSE(BuildRegions(scene.layers, {kEverything}, &regions));
  BuildLayerRegions(scene.layers, {kEverything}, &regions);
  EXPECT_EQ(regions.size(), 101u);
}

TEST(CompositionRects, TurnClampAndCrop) {
  ComposeScene scene;
  const VideoResource& surface = *scene.Make(Format::XRGB8888, 1920, 1080);
  const auto rotate = [&](u32 rotation) {
    return TruncateRect(RotateRect({0, 0, 100, 50}, surface, rotation));
  };
  EXPECT_EQ(rotate(90), (PcomRect{1870, 0, 1920, 100}));
  EXPECT_EQ(rotate(180), (PcomRect{1820, 1030, 1920, 1080}));
  EXPECT_EQ(rotate(270), (PcomRect{0, 980, 50, 1080}));
  EXPECT_EQ(rotate(45), (PcomRect{0, 0, 100, 50}));

  const FloatRect large = {-10, 5, 2000, 1200};
  EXPECT_EQ(TruncateRect(ClampRectToSurface(large, surface)), (PcomRect{0, 5, 1920, 1080}));
  EXPECT_EQ(TruncateRect(ClampRectToRotatedSurface(large, surface, 90)),
            (PcomRect{0, 5, 1080, 1200}));
}

// The top left eighth of the destination shows another part of the picture each quarter turn.
TEST(PicturePlaces, ShowTheSamePartHoweverTheyAreTurned) {
  const FloatRect source = {100, 0, 740, 320};
  const struct {
    u32 rotation;
    FloatRect to, part, shown;
  } rows[] = {{0, {0, 0, 640, 320}, {0, 0, 160, 160}, {100, 0, 260, 160}},
              {90, {0, 0, 320, 640}, {0, 0, 160, 160}, {100, 160, 260, 320}},
              {180, {0, 0, 640, 320}, {0, 0, 160, 160}, {580, 160, 740, 320}},
              {270, {0, 0, 320, 640}, {0, 0, 160, 160}, {580, 0, 740, 160}},
              {90, {80, 0, 240, 320}, {80, 0, 240, 80}, {100, 0, 260, 320}}};
  for (const auto& row : rows) {
    const PicturePlace place = {source, row.to, row.rotation};
    EXPECT_EQ(place.GetSource(row.part), row.shown) << row.rotation;
    EXPECT_EQ(place.GetSource(row.to), source) << row.rotation;
  }
  PicturePlace empty = {source, {5, 5, 5, 9}};
  EXPECT_EQ(empty.GetSource({0, 0, 1, 1}), source);
  EXPECT_FALSE(empty.ClipTo({0, 0, 640, 480}));
}

// A picture of 640 x 320 on a target of 400 x 400.
TEST(PicturePlaces, EndWithTheirPictures) {
  constexpr f32 kFar = 0x7FFFFFFF, kNone = std::numeric_limits<f32>::quiet_NaN();
  constexpr FloatRect kPicture = {0, 0, 640, 320}, kTarget = {0, 0, 400, 400};
  const struct {
    PicturePlace place;
    bool isSeen;
    PicturePlace seen = {};
  } rows[] = {
      {{kPicture, {0, 0, 320, 160}}, true, {kPicture, {0, 0, 320, 160}}},
      {{kPicture, {80, -80, 720, 240}}, true, {{0, 80, 320, 320}, {80, 0, 400, 240}}},
      {{{0, 0, 640, 640}, {0, 0, 320, 320}}, true, {kPicture, {0, 0, 320, 160}}},
      {{{0, 0, 640, 640}, {0, 0, 320, 320}, 90}, true, {kPicture, {160, 0, 320, 320}, 90}},
      {{{0, 0, 640, 640}, {0, 0, 320, 320}, 180}, true, {kPicture, {0, 160, 320, 320}, 180}},
      {{{0, 0, 640, 640}, {0, 0, 320, 320}, 270}, true, {kPicture, {0, 0, 160, 320}, 270}},
      {{kPicture, {400, 0, 720, 160}}, false},
      {{{640, 0, 1280, 320}, {0, 0, 320, 160}}, false},
      {{{0, 0, kFar, kFar}, {0, 0, 320, 160}}, false},
      {{kPicture, {kNone, 0, 320, 160}}, false},
      {{{0, 0, kNone, 320}, {0, 0, 320, 160}}, false},
      {{kPicture, {}}, false}};
  for (const auto& row : rows) {
    SCOPED_TRACE(&row - rows);
    PicturePlace place = row.place;
    ASSERT_EQ(place.ClipToPictures(kPicture, kTarget), row.isSeen);
    if (!row.isSeen) continue;
    EXPECT_EQ(place.from, row.seen.from);
    EXPECT_EQ(place.to, row.seen.to);
  }
}

TEST(CompositionRequests, ChooseTheirColorsBySizeOrEntry) {
  ComposeScene scene;
  struct Row {
    u32 width, height, flags, matrix, range, mode;
  } const rows[] = {{768, 576, 0, 0, 0, 0},
                    {769, 576, 0, 0, 0, 2},
                    {769, 576, kPcomHasColorMatrix, 1, 1, kMatrixFromBt601Full},
                    {768, 576, kPcomHasColorMatrix, 2, 1, kMatrixFromBt709Full},
                    {769, 576, kPcomHasColorMatrix, 2, 7, 2}};
  for (const Row& row : rows) {
    PcomStreamEntry entry;
    entry.flags = row.flags;
    entry.colorMatrix = row.matrix;
    entry.colorRange = row.range;
    VideoResource* const surface = scene.Make(Format::NV12, row.width, row.height);
    scene.layers.CreatePcomBltRequest(&scene.device, surface, entry, {});
    const PcomBltRequest& request = *scene.layers.GetRequest(scene.layers.GetCount() - 1);
    EXPECT_EQ(request.conversion->matrixId, row.mode) << row.width << ' ' << row.matrix;
  }
}

}  // namespace
}  // namespace roz
