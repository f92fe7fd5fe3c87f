/*
 * Checks the bindings, rectangles and constants of fills, field weaving and sharpening, one table
 * row per draw, by way of ExpectDraw. Rectangles shrink to a quarter of their width when a draw
 * works in elements of four pixels.
 */
#include "shader/operations/surface_draws.h"

#include <gtest/gtest.h>

#include "tests/shader/operations/expected_draw.h"

namespace roz {
namespace {

constexpr FloatRect kPicture = {0, 0, 1920, 1080}, kPart = {96, 64, 736, 424};
constexpr FloatPoint kPoint = {32, 16};

const DrawExpectation kDraws[] = {
    {"Fill",
     45,
     [](DrawScene& s) {
       // The colour bytes become fractions: 0x33 / 255 is 0.2 and the top byte 0xFF gives alpha 1.
       return FillRect(&s.device, &s.luma, kPart, SurfaceFormat::RGBA8, 0xFF003300);
     },
     ">0Y.26.auto ~Y",
     {24, 64, 184, 424},
     {0, 0, 0, 0},
     {0, 0.2f, 0, 1}},
    {"Weave",
     44,
     [](DrawScene& s) {
       return WeaveFields(&s.device, &s.luma, &s.u, &s.v, kPicture, {0, 0, 960, 1080});
     },
     "0U.26 1V.26 >0Y.26.0 ~Y",
     {0, 0, 480, 1080},
     {0, 0, 1, 1}},
    {"WeaveFromAnOddPlace",  // samples, not words
     44,
     [](DrawScene& s) {
       // Neither 2 nor 6 is a multiple of four, so the draw can't use four-pixel elements. Sixteen
       // output rows take eight from each field, hence 8 / 540.
       return WeaveFields(&s.device, &s.luma, &s.u, &s.v, {2, 0, 34, 16}, {6, 0, 38, 16});
     },
     "0U.1 1V.1 >0Y.1.0 ~Y",
     {2, 0, 34, 16},
     {6 / 960.f, 0, 38 / 960.f, 8 / 540.f}},
    {"SinglePass",
     24,
     [](DrawScene& s) {
       return SharpenByNeighbours(&s.device, &s.luma, &s.luma, kPart, kPoint, 4);
     },
     "0Y.26:2103 >0Y.26.0s ~Y",
     {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f},
     {10 / 255.f, 10 / 255.f, 10 / 255.f, 10 / 255.f, 1, 0, 0, 0, 25 / 255.f, 25 / 255.f,
      25 / 255.f, 25 / 255.f},
     {-1 / 480.f, 1 / 480.f, -1 / 1080.f, 1 / 1080.f},
     {20}},
};

class EverySurfaceDraw : public testing::TestWithParam<DrawExpectation> {};
INSTANTIATE_TEST_SUITE_P(SurfaceDraws, EverySurfaceDraw, testing::ValuesIn(kDraws),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(EverySurfaceDraw, BindsWhatItsProgramExpects) { ExpectDraw(GetParam()); }

}  // namespace
}  // namespace roz
