#include "vp/deinterlace/shader_deinterlace_pass.h"

#include <gtest/gtest.h>

#include "tests/shader/operations/expected_draw.h"

namespace roz {
namespace {

using enum DeinterlaceShader;

// 720 samples across; fields of 300 rows, of which 240 are drawn that lie below four others, to a
// frame with two bytes for each pixel. Entry i has the i-th letter.
Result RunPass(DrawScene& scene, DeinterlaceShader shader, bool secondField) {
  constexpr char kNames[] = "CP_N_L_lU_uoOMmF";
  std::vector<std::unique_ptr<RecordingSurface>> surfaces;
  PassSurfaceSet set;
  const bool writesFrame = shader == Ma2LumaFrame || shader == Ma2ChromaFrame ||
                           shader == Caf7yFrame || shader == MotionMapFrame;
  for (u32 entry = 0; entry < kPassSurfaceCount; ++entry) {
    const bool isMap = kNames[entry] == 'M' || kNames[entry] == 'm';
    const bool isFrame = entry == kPassOutputFrame || (isMap && writesFrame);
    surfaces.push_back(
        std::make_unique<RecordingSurface>(scene.log, kNames[entry], 720, isFrame ? 600 : 300,
                                           isFrame ? SurfaceFormat::RG8 : SurfaceFormat::R8));
    set.surfaces[entry] = surfaces.back().get();
  }
  return ShaderDeinterlacePass(shader).Render(&scene.device, set, {8, 4, 648, 244.75f}, {16, 2},
                                              secondField);
}

template <DeinterlaceShader shader, bool secondField>
Result Run(DrawScene& scene) {
  return RunPass(scene, shader, secondField);
}

constexpr FloatRect kField = {4, 2, 164, 242}, kFrame = {8, 2, 328, 483};
const std::vector<f32> kTexels = {2 / 180.f, 4 / 244.f, 162 / 180.f, 244.75f / 244};
constexpr f32 kX = 1 / 180.f, kY = 1 / 244.f;

std::vector<f32> Fill(std::initializer_list<f32> levels, std::initializer_list<f32> others = {},
                      std::initializer_list<f32> before = {}) {
  std::vector<f32> all = before;
  for (const f32 level : levels) all.insert(all.end(), 4, level);
  all.insert(all.end(), others);
  return all;
}

const std::initializer_list<f32> kPacked = {0.5f, 0.0392157f, 0.156863f, 6.12745e-5f};
const std::initializer_list<f32> kSingle = {144 / 255.f, 16 / 255.f, 32 / 255.f};
constexpr f32 kStep = 1 / 16320.f;

const DrawExpectation kDraws[] = {
    {"Bob",
     5,
     Run<Bob, false>,
     "0C.26/0x244 >0o.26.0 >1O.26.0 ~o ~O",
     kField,
     kTexels,
     {},
     {0, kY, 0, 0},
     {14}},
    {"Ma1",
     28,
     Run<Ma1, true>,
     "0P.26/0x244 1C.26/0x244 >0o.26.0 >1O.26.0 ~o ~O",
     kField,
     kTexels,
     {},
     {0, -kY, 0, 0},
     {15}},
    {"Ma2Luma",
     1,
     Run<Ma2Luma, true>,
     "0L.26/0x244 1l.26/0x244 2C.26/0x244 3P.26/0x244 4N.26/0x244 "
     ">0o.26.0s >1O.26.0s >2L.26.0s ~o ~O ~L",
     kField,
     kTexels,
     Fill(kSingle, {kStep, kStep, kStep, 2 * kStep}),
     {0, -kY, 0, 0},
     {16}},
    {"Ma2Chroma",
     3,
     Run<Ma2Chroma, true>,
     "0U.26:2103/0x244 1u.26:2103/0x244 2C.26:2103/0x244 3P.26:2103/0x244 4N.26:2103/0x244 "
     ">0o.26.0s >1O.26.0s >2U.26.0s ~o ~O ~U",
     kField,
     kTexels,
     Fill(kPacked),
     {-kX, -kY, kY, 2 * kY},
     {16}},
    {"Caf7y",
     22,
     Run<Caf7y, true>,
     "0L.26:2103/0x244 1l.26:2103/0x244 2C.26:2103/0x244 3P.26:2103/0x244 4N.26:2103/0x244 "
     ">0o.26.0s >1O.26.0s >2L.26.0s ~o ~O ~L",
     kField,
     kTexels,
     Fill(kPacked, {}, {kX, 0, 0, 0}),
     {-kX, -kY, kY, -2 * kY},
     {17}},
    {"MotionMap",
     70,
     Run<MotionMap, false>,
     "0L.26:2103/0x244 1P.26:2103/0x244 2N.26:2103/0x244 >0L.26.0s ~L",
     kField,
     kTexels,
     Fill(kPacked),
     {-kX, kY, -kY, 2 * kY},
     {29}},

    {"BobFrame",
     21,
     Run<BobFrame, false>,
     "0C.26/f1/0x244 >0F.26.0 ~F",
     kFrame,
     {2.5f / 180, 4.5f / 244, 162.5f / 180, 245.25f / 244},
     {},
     {},
     {14}},
    {"BobFrameOfSecondField",
     21,
     Run<BobFrame, true>,
     "0C.26/f1/0x244 >0F.26.0 ~F",
     kFrame,
     {2.5f / 180, 4 / 244.f, 162.5f / 180, 244.75f / 244},
     {},
     {},
     {14}},
    {"Ma1Frame",
     29,
     Run<Ma1Frame, true>,
     "0P.26/0x244 1C.26/0x244 >0F.26.0 ~F",
     kFrame,
     kTexels,
     {-kY, 1, 0, 0},
     {},
     {15}},
    {"Ma2LumaFrame",
     2,
     Run<Ma2LumaFrame, false>,
     "0M.26/0x488 1C.26/0x244 2P.26/0x244 3N.26/0x244 >0F.26.0 >1M.26.0 ~F ~M",
     kFrame,
     kTexels,
     Fill(kSingle, {kStep, kStep, kStep, 2 * kStep, kY / 2, 0, 0, 0}),
     {},
     {16}},
    {"Ma2ChromaFrame",
     4,
     Run<Ma2ChromaFrame, true>,
     "0m.26:2103/0x488 1C.26:2103/0x244 2P.26:2103/0x244 3N.26:2103/0x244 "
     ">0F.26.0s >1m.26.0s ~F ~m",
     kFrame,
     kTexels,
     Fill(kPacked, {-kY / 2, 1, 0, 0}),
     {},
     {16}},
    {"Caf7yFrame",
     23,
     Run<Caf7yFrame, true>,
     "0M.26:2103/0x488 1C.26:2103/0x244 2P.26:2103/0x244 3N.26:2103/0x244 "
     ">0F.26.0s >1M.26.0s ~F ~M",
     {4, 2, 164, 483},
     kTexels,
     Fill(kPacked, {-kY / 2, 1, 0, 0}, {kX, -kY, kY, -2 * kY}),
     {},
     {17}},
    {"MotionMapFrame",
     71,
     Run<MotionMapFrame, false>,
     "0M.26:2103/0x488 1P.26:2103/0x244 2N.26:2103/0x244 >0M.26.0s ~M",
     {4, 2, 164, 483},
     kTexels,
     Fill(kPacked, {kY / 2, 0, 0, 0}),
     {},
     {29}}};

class ShaderDeinterlacePasses : public testing::TestWithParam<DrawExpectation> {};

TEST_P(ShaderDeinterlacePasses, Draw) { ExpectDraw(GetParam()); }

INSTANTIATE_TEST_SUITE_P(All, ShaderDeinterlacePasses, testing::ValuesIn(kDraws),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(ShaderDeinterlacePass, DrawsNothingWithoutOperationOrSurfaces) {
  DrawScene later(GpuVariant::k130c);
  EXPECT_EQ(RunPass(later, Caf7yFrame, false), kResultFailed);
  EXPECT_EQ(later.log, "");

  DrawScene scene;
  PassSurfaceSet set;
  set.surfaces[kPassCurrent] = set.surfaces[kPassOutputField] = &scene.luma;
  ShaderDeinterlacePass pass(Bob);
  EXPECT_EQ(pass.Render(&scene.device, set, {0, 0, 720, 240}, {}, false), kResultFailed);
  set.surfaces[kPassOtherOutputField] = &scene.luma;
  EXPECT_EQ(pass.Render(&scene.device, set, {0, 0, 720, 0.5f}, {}, false), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

}  // namespace
}  // namespace roz
