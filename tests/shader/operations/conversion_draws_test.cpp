/*
 * Checks what the color conversion, field difference, block reduction and blending draws hand to
 * the GPU, through a table with one row per call. A row pairs a call with the operation, surface
 * bindings, target rectangle, texture corners, shader constants and job tags that must result from
 * it. The parameterized test at the end gives each row to ExpectDraw, which runs the call on a new
 * scene and compares the outcome. Expected coordinates follow from the rectangles below and the
 * surface sizes of the scene, so changing either means working the numbers out again.
 */
#include <gtest/gtest.h>

#include "core/video/color_conversion.h"
#include "shader/operations/color_conversion_draws.h"
#include "shader/operations/field_difference_draws.h"
#include "shader/operations/surface_draws.h"
#include "tests/shader/operations/expected_draw.h"

namespace roz {
namespace {

// kPart is 640 x 360 and starts away from the origin, so a mixed-up offset and size shows. Its
// left and right edges divide by 4, which LumaInWords needs for whole word positions.
constexpr FloatRect kPicture = {0, 0, 1920, 1080}, kScreen = {0, 0, 1280, 720},
                    kPart = {96, 64, 736, 424};

// Gives the first twelve pixel constants of the five draws that take it: three rows of Y, U and V
// factors plus an offset. The first offset is -(16 * 1.16438 + 128 * 1.59603) / 255 = -0.874204.
ColorConversionMatrix Matrix(DrawScene& scene) {
  return {&scene.device, kMatrixFromBt601, nullptr, false, false};
}
// V comes before U, which is why Yv12ToRgb expects V in slot 1 and U in slot 2. The array is
// static so that the returned pointer outlives the call; the next call overwrites it with the
// planes of another scene.
SurfaceBase* const* Planes(DrawScene& scene) {
  static SurfaceBase* planes[3];
  planes[0] = &scene.luma;
  planes[1] = &scene.v;
  planes[2] = &scene.u;
  return planes;
}

// The reductions write one target pixel for 4 x 4 source texels: 720 x 240 gives a 180 x 60
// target, and the far texture corner is 720 / 1920 = 0.375 and 240 / 1080 = 0.222222.
const DrawExpectation kDraws[] = {
    {"Nv12ToRgb",
     39,
     [](DrawScene& s) {
       // Both corners move by half a luma texel, 0.5 / 1920 = 0.000260417 across and 0.5 / 1080 =
       // 0.000462963 down. The last argument, 2, comes back as the first float after the matrix.
       return ConversionDraws::FromNv12(&s.device, &s.rgb, &s.luma, &s.chroma, {kScreen, kPicture},
                                        Matrix(s), 2);
     },
     "0Y.1:0544/f1/1920x1080 1C.7:0144/f1/1920x1080 >0R.26.0s ~R",
     {0, 0, 1280, 720},
     {0.000260417f, 0.000462963f, 1.00026f, 1080.5f / 1080},
     {1.16438f, 0, 1.59603f, -0.874204f, 1.16438f, -0.391762f, -0.812968f, 0.531668f, 1.16438f,
      2.01723f, 0, -1.08563f, 2, 0, 0, 0},
     {0.000260417f, 0, 0, 0},
     {25}},
    {"Nv12ToRgbFiltered",
     39,
     [](DrawScene& s) {
       // Here the corners are exactly 0 and 1, without the half texel that FromNv12 adds.
       return ConversionDraws::FromNv12FourTaps(&s.device, &s.rgb, &s.luma, &s.chroma,
                                                {kScreen, kPicture}, Matrix(s));
     },
     "0Y.1:0544/f2 1C.7:0144/f1 >0R.26.0s ~R",
     {0, 0, 1280, 720},
     {0, 0, 1, 1},
     {1.16438f, 0, 1.59603f, -0.874204f, 1.16438f, -0.391762f, -0.812968f, 0.531668f, 1.16438f,
      2.01723f, 0, -1.08563f},
     {0, 0, 0, 0},
     {21}},
    {"Yuy2ToRgb",
     39,
     [](DrawScene& s) {
       // A turn by 180 degrees swaps the corners, so corner 0 reads (1, 1) and corner 2 reads (0,
       // 0). The one packed surface fills both slots.
       return ConversionDraws::FromYuy2(&s.device, &s.rgb, &s.packed, {kScreen, kPicture, 180},
                                        Matrix(s), 1);
     },
     "0P.7:0544/f1 1P.26:1344/f1 >0R.26.0s ~R",
     {0, 0, 1280, 720},
     {1, 1, 0, 0},
     {1.16438f, 0, 1.59603f, -0.874204f, 1.16438f, -0.391762f, -0.812968f, 0.531668f, 1.16438f,
      2.01723f, 0, -1.08563f, 1, 0, 0, 0},
     {0, 0, 0, 0}},
    {"UyvyToRgb",
     39,
     [](DrawScene& s) {
       // The source rectangle is divided by the 1920 x 1080 surface: 96 / 1920 = 0.05 and 64 /
       // 1080 = 0.0592593.
       return ConversionDraws::FromUyvy(&s.device, &s.rgb, &s.packed, {kPart, kPart}, Matrix(s), 1);
     },
     "0P.7:1544 1P.26:0244/f1 >0R.26.0s ~R",
     {96, 64, 736, 424},
     {0.05f, 0.0592593f, 0.383333f, 0.392593f},
     {1.16438f, 0, 1.59603f, -0.874204f, 1.16438f, -0.391762f, -0.812968f, 0.531668f, 1.16438f,
      2.01723f, 0, -1.08563f, 1, 0, 0, 0},
     {0, 0, 0, 0}},
    {"Yv12ToRgb",
     61,
     [](DrawScene& s) {
       return ConversionDraws::FromThreePlanes(&s.device, &s.rgb, Planes(s), {kScreen, kPicture},
                                               Matrix(s), 1);
     },
     "0Y.1:0544/f1 1V.1:0544/f1 2U.1:0544/f1 >0R.26.0s ~R",
     {0, 0, 1280, 720},
     {0, 0, 1, 1},
     {1.16438f, 0, 1.59603f, -0.874204f, 1.16438f, -0.391762f, -0.812968f, 0.531668f, 1.16438f,
      2.01723f, 0, -1.08563f, 1, 0, 0, 0}},
    {"TurnedRgb",
     21,
     [](DrawScene& s) {
       // At 90 degrees the top left target corner reads the bottom left of the source, so the
       // vertical coordinate runs from 720.5 / 720 down to 0.5 / 720.
       return ConversionDraws::RenderRgb(&s.device, &s.rgb, &s.rgb, {kScreen, kScreen, 90},
                                         SurfaceFormat::RGBA8, SurfaceFormat::RGBA8);
     },
     "0R.26/f1/0x720 >0R.26.auto ~R",
     {0, 0, 1280, 720},
     {0.000390625f, 720.5f / 720, 1.00039f, 0.000694444f}},
    {"LumaInWords",
     21,
     [](DrawScene& s) {
       // Luma has one byte per pixel but is drawn as four-byte pixels, so horizontal positions
       // shrink by four: 96 becomes 24 and 736 becomes 184. Vertical coordinates are measured
       // against 424, the bottom of the source, hence 64 / 424 = 0.150943.
       return ConversionDraws::RenderRgb(&s.device, &s.luma, &s.luma, {kPart, kPart},
                                         SurfaceFormat::RGBA8, SurfaceFormat::RGBA8);
     },
     "0Y.26/0x424 >0Y.26.auto ~Y",
     {24, 64, 184, 424},
     {0.05f, 0.150943f, 0.383333f, 1}},
    {"FilteredRgb",
     21,
     [](DrawScene& s) {
       // The half texel is added to a partial source too: (96 + 0.5) / 1280 = 0.0753906.
       return ConversionDraws::RenderRgbBicubic(&s.device, &s.rgb, &s.rgb, kScreen, kPart,
                                                SurfaceFormat::RGBA8);
     },
     "0R.26/f2/a6 >0R.26.0 ~R",
     {0, 0, 1280, 720},
     {0.0753906f, 0.0895833f, 0.575391f, 0.589583f},
     {},
     {},
     {21}},
    {"Yuy2ToChroma",
     21,
     [](DrawScene& s) {
       // Two draws, luma first and chroma second. The rectangle and corners are those of the
       // chroma draw, where a texel spans two pixels: 0.5 / 960 = 0.000520833.
       return ConversionDraws::ConvertYuy2ToNv12(&s.device, &s.luma, &s.chroma, &s.packed,
                                                 {kPicture, kPicture});
     },
     "0P.7:0444/0x1080 >0Y.1.auto ~Y 0P.26:1344/f1/0x1080 >0C.7.auto ~C",
     {0, 0, 960, 540},
     {0.000520833f, 0.000462963f, 1.00052f, 1080.5f / 1080}},
    {"Differences",
     9,
     [](DrawScene& s) {
       // The expected rectangle reaches down to row 1078, far beyond the 270 rows these surfaces
       // have at first.
       s.first.height = s.second.height = 1080;
       return MapFieldDifferences(&s.device, &s.first, &s.second, &s.luma, &s.luma, &s.luma,
                                  {true, false});
     },
     "0Y.26/scaled 1Y.26/scaled 2Y.26/scaled >0A.26.0 >1B.26.0 ~A ~B",
     {1, 0, 479, 1078},
     {0.00208333f, 0, 0.997917f, 0.998148f},
     {60, 60, 60, 60, 0.00208333f, 0.000925926f, 0, 0, 0.0784314f, 0.0784314f, 0.0784314f,
      0.0784314f},
     {0.00208333f, 0.000925926f, 0, 0},
     {12}},
    {"ReducedToNumbers",
     6,
     [](DrawScene& s) { return SumBlocks(&s.device, &s.first, &s.luma, 720, 240, true); },
     "0Y.26/scaled >0A.14.7 ~A",
     {0, 0, 180, 60},
     {0, 0, 0.375f, 0.222222f},
     {},
     {0, 0.000925926f, 0, 0},
     {12}},
    {"ReducedToBytes",
     7,
     [](DrawScene& s) { return FindGreatestOfBlocks(&s.device, &s.first, &s.luma, 720, 240); },
     "0Y.26 >0A.1.0 ~A",
     {0, 0, 180, 60},
     {0, 0, 0.375f, 0.222222f},
     {},
     {0, 0.000925926f, 0, 0},
     {12}},
    {"ReducedAboveLevel",
     8,
     [](DrawScene& s) { return MarkBlocksAboveLevel(&s.device, &s.first, &s.luma, 1, 1); },
     "0Y.26 >0A.1.0 ~A",
     {0, 0, 1, 1},
     {0, 0, 0.00208333f, 0.0037037f},
     {0.0784314f, 0.0784314f, 0.0784314f, 0.0784314f},
     {0, 0.000925926f, 0, 0},
     {12}},
    {"TwoPictures",
     68,
     [](DrawScene& s) {
       // The first picture is read from its origin, 640 / 1280 = 0.5 of its width. The second
       // one's offset goes to vertex register 4 as 128 / 1280 and 72 / 720, both 0.1.
       return BlendByWeights(&s.device, &s.rgb, &s.rgb, &s.rgb, kPart, {0, 0}, {128, 72},
                             {0.7f, 0.7f, 0.3f, 0.3f});
     },
     "0R.26 1R.26 >0R.26.auto ~R",
     {96, 64, 736, 424},
     {0, 0, 0.5f, 0.5f},
     {0.7f, 0.7f, 0.3f, 0.3f},
     {0.1f, 0.1f, 0, 0}},
};

class EveryConversion : public testing::TestWithParam<DrawExpectation> {};
// The row name becomes part of the test name, so it must be unique and hold just letters, digits
// or underscores.
INSTANTIATE_TEST_SUITE_P(Conversions, EveryConversion, testing::ValuesIn(kDraws),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(EveryConversion, BindsWhatItsProgramExpects) { ExpectDraw(GetParam()); }

}  // namespace
}  // namespace roz
