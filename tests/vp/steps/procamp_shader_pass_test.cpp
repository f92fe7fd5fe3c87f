#include "vp/steps/procamp_shader_pass.h"

#include <gtest/gtest.h>

#include "tests/shader/operations/expected_draw.h"

namespace roz {
namespace {

constexpr FloatRect kPart = {96, 64, 736, 424};
constexpr f32 kAdjusted[4] = {10, 2, 180, 1};

const DrawExpectation kDraws[] = {
    {"AdjustedLuma",
     36,
     [](DrawScene& s) {
       return ProcAmpShaderPass::RenderLuma(&s.device, kAdjusted, &s.luma, &s.luma, kPart, kPart);
     },
     "0Y.26 >0Y.26.0 ~Y",
     {24, 64, 184, 424},
     {0.05f, 0.0592593f, 0.383333f, 0.392593f},
     {2, 2, 2, 2, -0.0235294f, -0.0235294f, -0.0235294f, -0.0235294f, 0, 0, 0, 0}},
    {"AdjustedChroma",
     37,
     [](DrawScene& s) {
       return ProcAmpShaderPass::RenderChroma(&s.device, kAdjusted, &s.chroma, &s.chroma,
                                              {0, 0, 960, 540}, {0, 0, 480, 270});
     },
     "0C.7/f1 1C.7/f1 >0C.7.0 ~C",
     {0, 0, 960, 540},
     {0.000520833f, 0.000925926f, 0.500521f, 0.500926f},
     {-2, -2, -2, -2, 1.50588f, 1.50588f, 1.50588f, 1.50588f, -1.74846e-07f, 1.74846e-07f,
      -1.74846e-07f, 1.74846e-07f}},
    {"AdjustedChromaAtAnOddPlace",
     37,
     [](DrawScene& s) {
       return ProcAmpShaderPass::RenderChroma(&s.device, kAdjusted, &s.chroma, &s.chroma,
                                              {1, 0, 17, 16}, {0, 0, 16, 16});
     },
     "0C.7 1C.7 >0C.7.0 ~C",
     {1, 0, 17, 16},
     {0, 0, 16 / 960.f, 16 / 540.f}},
    {"AdjustedYuy2",
     38,
     [](DrawScene& s) {
       return ProcAmpShaderPass::RenderYuy2(&s.device, kAdjusted, &s.packed, &s.packed, kPart,
                                            kPart);
     },
     "0P.26 >0P.26.0 ~P",
     {48, 64, 368, 424},
     {0.05f, 0.0592593f, 0.383333f, 0.392593f},
     {2, -2, 2, -2, -0.0235294f, 1.50588f, -0.0235294f, 1.50588f, 0, -1.74846e-07f, 0,
      1.74846e-07f}},
    {"AdjustedUyvy",
     38,
     [](DrawScene& s) {
       return ProcAmpShaderPass::RenderYuy2(&s.device, kAdjusted, &s.packed, &s.packed, kPart,
                                            kPart, true);
     },
     "0P.26:1032 >0P.26.0 ~P",
     {48, 64, 368, 424},
     {0.05f, 0.0592593f, 0.383333f, 0.392593f},
     {2, -2, 2, -2, -0.0235294f, 1.50588f, -0.0235294f, 1.50588f, 0, -1.74846e-07f, 0,
      1.74846e-07f}},
};

class EveryAdjustment : public testing::TestWithParam<DrawExpectation> {};
INSTANTIATE_TEST_SUITE_P(ProcAmp, EveryAdjustment, testing::ValuesIn(kDraws),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(EveryAdjustment, BindsWhatItsProgramExpects) { ExpectDraw(GetParam()); }

}  // namespace
}  // namespace roz
