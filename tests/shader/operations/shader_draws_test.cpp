/*
 * Runs the draws on a fake scene and checks what reaches the device. Each row of kDraws pairs one
 * call with the operation, bindings, rectangles and constants it should give, and EveryDraw hands
 * that row to ExpectDraw. The same rows run again on a GPU variant where they must fail and bind
 * nothing. The tests after the table cover what a row can't show, such as missing arguments or
 * constants, a caller's own vertices and the loading of filter weights, mostly by looking through
 * the words of the last submission. The expected fractions rest on the sizes of the scene's
 * surfaces, so the two have to change together.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "core/video/color_conversion.h"
#include "gpu/commands/command_writer.h"
#include "shader/engine/shader_engine.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/picture_draws.h"
#include "shader/operations/scaling_draws.h"
#include "shader/operations/scaling_filter_weights.h"
#include "shader/operations/shader_draw.h"
#include "standin/draw_scene.h"
#include "tests/shader/operations/expected_draw.h"

namespace roz {
namespace {

constexpr FloatRect kPicture = {0, 0, 1920, 1080}, kScreen = {0, 0, 1280, 720};
constexpr FloatRect kPart = {96, 64, 736, 424};  // 640 x 360
// The x values of kPart and kPoint are multiples of four, so they stay whole when a draw counts in
// elements of four luma pixels: 32 becomes 8, 96 becomes 24 and 736 becomes 184. Other values
// would bring rounding into rows that aren't about rounding.
constexpr FloatPoint kPoint = {32, 16};

// Gives each coefficient its own value, so that a swapped row or column shows in the expected
// constants. The fourth number of a row is the row times the offsets divided by 255: with offsets
// 1, 2, 3 the rows 1 2 3, 4 5 6 and 7 8 9 give 14, 32 and 50.
ColorConversionMatrix MakeMatrix(VideoDevice* device) {
  ColorConversionMatrix matrix(device, kMatrixFromBt601, nullptr, false, false);
  // The factor 255 cancels where the offsets are scaled, as in the rows ending in 14, 32 and 50.
  // The second matrix of DrawLogo keeps them unscaled, and there 255, 510 and 765 appear as they
  // are.
  for (u32 i = 0; i < 3; ++i) matrix.m[i] = f32(i + 1) * 255;
  for (u32 i = 0; i < 9; ++i) matrix.m[3 + i] = f32(i + 1);
  return matrix;
}

// To the size of the luma.
void Enlarge(SurfaceBase& surface) {
  // Only the recorded size changes and no memory is allocated. Draws that need a target or a
  // history as large as the luma call this first, since these surfaces start out smaller.
  surface.width = 1920;
  surface.height = 1080;
}

// Half a luma pixel in texture coordinates. The conversions without a cubic filter shift both
// edges by it, so their range runs from kHalfX to 1 + kHalfX.
constexpr f32 kHalfX = 0.5f / 1920, kHalfY = 0.5f / 1080;

// In the binding text a digit is the slot, the letter the surface and the number after the dot the
// format. Y is the luma, C the chroma, R rgb, T the table, W the weights, P the packed surface, A
// first and B second. A target starts with > and has its own ~ entry at the end, in the same
// order. Digits after a colon say which channel each component reads. The two rectangles are the
// target area and the texture coordinates, and the lists of constants follow.
const DrawExpectation kDraws[] = {
    // --- Statistics and histograms
    {"MeasureLumaRange", 10,
     [](DrawScene& s) { return MeasureLumaRange(&s.device, &s.u, &s.v, &s.luma, 1917, 1077); },
     "0Y.26 >0U.1.0 >1V.1.0 ~U ~V", {0, 0, 480, 270}, {0, 0, 1, 1}, {}, {0, 1 / 1080.f}, {18}},
    {"MergeLumaRanges", 11,
     [](DrawScene& s) { return MergeLumaRanges(&s.device, &s.u, &s.v, &s.luma, &s.rgb, 5, 4); },
     "0Y.26 1R.26 >0U.1.0 >1V.1.0 ~U ~V", {0, 0, 2, 1}, {0, 0, 2 / 480.f, 1 / 270.f}, {},
     {0, 1 / 1080.f}, {18}},
    {"MergeLumaRangesOfOneRow", 11,
     [](DrawScene& s) { return MergeLumaRanges(&s.device, &s.u, &s.v, &s.table, &s.table, 4, 1); },
     "0T.26 1T.26 >0U.1.0 >1V.1.0 ~U ~V", {0, 0, 1, 1}, {0, 0, 1 / 256.f, 1}, {}, {0, 1}, {18}},
    {"SumLuma", 12,
     [](DrawScene& s) {
       SurfaceBase* const sums[] = {&s.first, &s.second};
       // One target pixel stands for 4 x 4 luma pixels, so 1920 x 1080 gives 480 x 270. The
       // division rounds up: MeasureLumaRange gets 1917 x 1077 and still covers 480 x 270, and
       // MergeLumaRanges turns 5 x 4 into 2 x 1.
       return SumLuma(&s.device, sums, &s.luma, 1920, 1080);
     },
     "0Y.26 >0A.14.7 >1B.14.7 ~A ~B", {0, 0, 480, 270}, {0, 0, 1, 1}, {}, {0, 1 / 1080.f}, {18}},
    {"MergeLumaSums", 13,
     [](DrawScene& s) {
       SurfaceBase *const sums[] = {&s.u, &s.v}, *const from[] = {&s.first, &s.second};
       return MergeLumaSums(&s.device, sums, from, 480, 268);
     },
     "0A.35 1B.35 >0U.14.7 >1V.14.7 ~U ~V", {0, 0, 120, 67}, {0, 0, 0.25f, 1}, {},
     {0, 1 / 270.f}, {18}},
    {"CountLumaLevels", 14,
     [](DrawScene& s) {
       SurfaceBase* const to[] = {&s.first, &s.second};
       // The fractional width is deliberate input: the target takes three whole columns, while the
       // texture coordinate keeps the fraction as 33.9 / 1920.
       return CountLumaLevels(&s.device, to, &s.luma, {0, 0, 33.9f, 16});
     },
     "0Y.1/int >0A.34.4 >1B.34.4 ~A ~B", {0, 0, 3, 2}, {0, 0, 33.9f / 1920, 16 / 1080.f},
     {2 / 1920.f, 2 / 1080.f}, {}, {18}},
    {"MergeHistograms4x8", 15,
     [](DrawScene& s) {
       // Seven equal targets and a different last one show that slot 7 takes the last entry of the
       // array. MergeHistograms4x4 does the same with its eight inputs.
       SurfaceBase *const to[] = {&s.u, &s.u, &s.u, &s.u, &s.u, &s.u, &s.u, &s.v},
                          *const from[] = {&s.first, &s.second};
       // The target rounds up and the source rounds down. 100 x 60 in blocks of 4 x 8 gives 25 x 8
       // target pixels, since 60 / 8 is 7.5, while the 270 source rows hold only 33 whole blocks
       // of eight, hence 8 / 33. With 4 x 4 blocks the same sizes give 25 x 15 and 15 / 67.
       return MergeHistograms4x8(&s.device, to, from, 100, 60);
     },
     "0A.13/int 1B.13/int >0U.34.4 >1U.34.4 >2U.34.4 >3U.34.4 >4U.34.4 >5U.34.4 >6U.34.4 >7V.34.4 "
     "~U ~U ~U ~U ~U ~U ~U ~V",
     {0, 0, 25, 8}, {0, 0, 25 / 120.f, 8 / 33.f}, {2 / 1920.f, 2 / 270.f}, {}, {18}},
    {"MergeHistograms4x4", 16,
     [](DrawScene& s) {
       SurfaceBase* const all[] = {&s.first, &s.first, &s.first, &s.first,
                                   &s.first, &s.first, &s.first, &s.second};
       return MergeHistograms4x4(&s.device, all, all, 100, 60);
     },
     "0A.13/int 1A.13/int 2A.13/int 3A.13/int 4A.13/int 5A.13/int 6A.13/int 7B.13/int "
     ">0A.34.4 >1A.34.4 >2A.34.4 >3A.34.4 >4A.34.4 >5A.34.4 >6A.34.4 >7B.34.4 "
     "~A ~A ~A ~A ~A ~A ~A ~B",
     {0, 0, 25, 15}, {0, 0, 25 / 120.f, 15 / 67.f}, {2 / 1920.f, 2 / 270.f}, {}, {18}},

    // --- Contrast: luma in elements of four pixels
    {"ApplyLumaCurve", 17,
     [](DrawScene& s) {
       // kPart is the place read and kPoint the place written. The target starts at 32 / 4 = 8 and
       // is 640 / 4 = 160 elements wide, so it ends at 168; rows are not divided, so 16 + 360 =
       // 376. Without a noise surface the constants carry the size 480 x 1080 and the 7.
       return ApplyLumaCurve(&s.device, &s.luma, &s.luma, &s.table, nullptr, kPart, kPoint, 7);
     },
     "0Y.26 1T.14/scaled >0Y.26.0 ~Y", {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f}, {480, 1080, 7, 0}, {}, {18}},
    {"ApplyLumaCurveWithNoise", 17,
     [](DrawScene& s) {
       // A noise surface adds a third binding and replaces the first three constants, so neither
       // the luma size nor the 7 is passed on.
       return ApplyLumaCurve(&s.device, &s.luma, &s.luma, &s.table, &s.weights, kPart, kPoint, 7);
     },
     "0Y.26 1T.14/scaled 2W.35/scaled >0Y.26.0 ~Y", {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f}, {128, 2, 1, 0}, {}, {18}},
    {"ApplyChromaGain", 18,
     [](DrawScene& s) {
       // Chroma rectangles count pairs, two to an element: 96 becomes 48, and the target runs from
       // 16 to 16 + 320 = 336. Rows stay whole, now out of 540. The gain 4095 arrives as 2, and
       // 128 / 255 is the neutral chroma value.
       return ApplyChromaGain(&s.device, &s.chroma, &s.chroma, 4095, kPart, kPoint);
     },
     "0C.26 >0C.26.0 ~C", {16, 16, 336, 376}, {48 / 480.f, 64 / 540.f, 368 / 480.f, 424 / 540.f},
     {2, 2, 2, 2, 128 / 255.f, 128 / 255.f, 128 / 255.f, 128 / 255.f}, {}, {18}},
    {"ApplyRgbCurveToLuma", 19,
     [](DrawScene& s) {
       return ApplyRgbCurveToLuma(&s.device, &s.luma, &s.luma, &s.chroma, &s.table, kPart, kPoint,
                            MakeMatrix(&s.device), 3);
     },
     "0Y.26 1C.26 2T.14/f1/scaled >0Y.26.0 ~Y", {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f},
     {1, 2, 3, 14, 4, 5, 6, 32, 7, 8, 9, 50, 1, 0, 0, 0, 480, 1080, 3, 0}, {}, {18}},
    {"ApplyRgbCurveToLumaWithoutNoise", 19,
     [](DrawScene& s) {
       // With 0 as the last argument the whole last group of constants is zero, the size 480 x
       // 1080 included, while the bindings stay the same as with 3.
       return ApplyRgbCurveToLuma(&s.device, &s.luma, &s.luma, &s.chroma, &s.table, kPart, kPoint,
                            MakeMatrix(&s.device), 0);
     },
     "0Y.26 1C.26 2T.14/f1/scaled >0Y.26.0 ~Y", {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f},
     {1, 2, 3, 14, 4, 5, 6, 32, 7, 8, 9, 50, 1, 0, 0, 0, 0, 0, 0, 0}, {}, {18}},
    {"ApplyRgbCurveToChroma", 20,
     [](DrawScene& s) {
       return ApplyRgbCurveToChroma(&s.device, &s.chroma, &s.luma, &s.chroma, &s.table, kPart, kPoint,
                            MakeMatrix(&s.device));
     },
     "0Y.26 1C.26 2T.14/f1/scaled >0C.26.0 ~C", {16, 16, 336, 376},
     {48 / 480.f, 64 / 540.f, 368 / 480.f, 424 / 540.f},
     {1, 2, 3, 14, 4, 5, 6, 32, 7, 8, 9, 50, 1, 0, 0, 0}, {}, {18}},

    // --- Detail and artefacts
    {"RemoveArtefacts", 33,
     [](DrawScene& s) {
       Enlarge(s.rgb);
       // The different values show that the constants don't follow the order of the fields:
       // blocking 0.5 and blockingLimit 4 come before reserved 3, and mosquitoLimit 2 stands in
       // the group before them.
       return RemoveArtefacts(&s.device, &s.rgb, &s.luma, &s.chroma, &s.table,
                            {.threshold = 0, .decay = 1, .mosquitoLimit = 2, .reserved = 3,
                             .blocking = 0.5f, .blockingLimit = 4});
     },
     "0Y.1 1C.7 2T.14 >0R.26.0 ~R", kPicture, {0, 0, 1, 1},
     {1 / 1920.f, 1 / 1080.f, 0, 0, 0, 2, 1, 0, 0.5f, 4, 3, 0, 1, 0, 0, 0, 0.9658085f}, {}, {28}},
    {"StartMosquitoMap", 34,
     [](DrawScene& s) { return StartMosquitoMap(&s.device, &s.rgb, &s.luma, 0.25f, 0.75f); },
     "0Y.1 >0R.26.0 ~R", kScreen, {0, 0, 1, 1}, {1 / 1920.f, 1 / 1080.f, 0, 0, 0.25f, 0.75f}, {},
     {27}},
    {"FinishMosquitoMap", 35,
     [](DrawScene& s) {
       Enlarge(s.rgb);
       return FinishMosquitoMap(&s.device, &s.rgb, &s.luma, 0.25f, 0.75f);
     },
     "0Y.1 >0R.26.0 ~R", kPicture, {0, 0, 1, 1}, {1 / 1920.f, 1 / 1080.f, 0, 0, 0.25f, 0.75f}, {},
     {27}},
    {"StartBlockMap", 66, [](DrawScene& s) { return StartBlockMap(&s.device, &s.table, &s.luma); },
     "0Y.1 >0T.14.7 ~T", {0, 0, 256, 1}, {0, 0, 1, 1}, {1 / 1920.f, 1 / 1080.f}, {}, {28}},
    {"FinishBlockMap", 67, [](DrawScene& s) { return FinishBlockMap(&s.device, &s.rgb, &s.table, 0.5f); },
     "0T.14 >0R.26.0 ~R", kScreen, {0, 0, 1, 1}, {1 / 256.f, 1, 0, 0, 0.5f}, {}, {28}},
    {"MakeAnaglyph", 69,
     [](DrawScene& s) {
       // Here kPart is the target and kPoint the place read, the reverse of the contrast draws.
       // The constants hold the distance from the first picture's place to the second's: (224 -
       // 32) / 1920 and (124 - 16) / 1080 are both 0.1.
       return MakeAnaglyph(&s.device, &s.rgb, &s.luma, &s.u, kPart, kPoint, {224, 124});
     },
     "0Y.1 1U.1 >0R.26.0 ~R", kPart, {32 / 1920.f, 16 / 1080.f, 672 / 1920.f, 376 / 1080.f}, {},
     {0.1f, 0.1f}},
    {"SharpenPlane", 52,
     [](DrawScene& s) {
       // The four offsets in the last list of constants reach one element to the left and right
       // and one row up and down, in the 480 x 1080 elements of the luma.
       return SharpenPlane(&s.device, &s.luma, &s.luma, kPart, kPoint, 4);
     },
     "0Y.26:2103 >0Y.26.0s ~Y", {8, 16, 168, 376},
     {24 / 480.f, 64 / 1080.f, 184 / 480.f, 424 / 1080.f},
     {10 / 255.f, 10 / 255.f, 10 / 255.f, 10 / 255.f, 1, 1, 1, 1, 25 / 255.f, 25 / 255.f,
      25 / 255.f, 25 / 255.f, 1 / 480.f, 1 / 1080.f},
     {-1 / 480.f, 1 / 480.f, -1 / 1080.f, 1 / 1080.f}, {20}},

    // --- YUV to RGB
    {"ConvertNv12ToRgbFourTaps", 42,
     [](DrawScene& s) {
       ScalingFilterState filter;
       return ConvertNv12ToRgbFourTaps(&s.device, filter, &s.rgb, &s.luma, &s.chroma, kScreen, kPicture, 0);
     },
     "0Y.1:0444/f2 1C.7:0144/f1 >0R.26.0s ~R", kScreen, {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}},
    {"ConvertNv12ToRgbTurned", 42,
     [](DrawScene& s) {
       // A turn shows only in the texture coordinates. At 90 degrees the top and bottom values
       // change places, and at 180, as in ConvertNv12ToRgbCubic, both pairs do.
       return ConvertNv12ToRgb(&s.device, &s.rgb, &s.luma, &s.chroma, kScreen, kPicture, 90);
     },
     "0Y.1:0444/f1 1C.7:0144/f1 >0R.26.0s ~R", kScreen, {kHalfX, 1 + kHalfY, 1 + kHalfX, kHalfY}},
    {"ConvertYuy2ToRgb", 42,
     [](DrawScene& s) {
       // The packed surface is bound twice, once in two-byte and once in four-byte elements. YUY2
       // stores Y U Y V, so luma is channel 0 of the first and chroma channels 1 and 3 of the
       // second. UYVY moves them to 1 and to 0 and 2, with the same program.
       return ConvertYuy2ToRgb(&s.device, &s.rgb, &s.packed, kScreen, kPicture, 0);
     },
     "0P.7:0144/f1 1P.26:1344/f1 >0R.26.0s ~R", kScreen, {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}},
    {"ConvertUyvyToRgb", 42,
     [](DrawScene& s) {
       return ConvertUyvyToRgb(&s.device, &s.rgb, &s.packed, kScreen, kPicture, 0);
     },
     "0P.7:1044/f1 1P.26:0244/f1 >0R.26.0s ~R", kScreen, {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}},
    {"ConvertYv12ToRgbFourTaps", 43,
     [](DrawScene& s) {
       ScalingFilterState filter;
       return ConvertYv12ToRgbFourTaps(&s.device, filter, &s.rgb, &s.luma, &s.v, &s.u, kScreen, kPicture, 0);
     },
     "0Y.1:0444/f2 1U.1:0444/f1 2V.1:0444/f1 >0R.26.0s ~R", kScreen,
     {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}},
    {"ConvertYv12ToRgb", 43,
     [](DrawScene& s) {
       // The V plane is passed before the U plane, but U is bound to slot 1 and V to slot 2.
       // Swapping the arguments would exchange the two colour planes.
       return ConvertYv12ToRgb(&s.device, &s.rgb, &s.luma, &s.v, &s.u, kScreen, kPicture, 0);
     },
     "0Y.1:0444/f1 1U.1:0444/f1 2V.1:0444/f1 >0R.26.0s ~R", kScreen,
     {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}},
    {"ScaleYuvPlaneCubic", 41,
     [](DrawScene& s) {
       return ScaleYuvPlaneCubic(&s.device, &s.u, &s.luma, &s.weights, {0, 0, 960, 540}, kPicture);
     },
     "0Y.1 1W.35/signed >0U.1.0 ~U", {0, 0, 960, 540}, {0, 0, 1, 1},
     {1920, 1080, 0, 0, 1 / 1920.f, 1 / 1080.f}, {}, {21}},
    {"ScaleRgbCubic", 47,
     [](DrawScene& s) {
       return ScaleRgbCubic(&s.device, &s.rgb, &s.rgb, &s.weights, kPart, kScreen);
     },
     "0R.26 1W.35/signed >0R.26.0 ~R", kPart, {0, 0, 1, 1}, {1280, 720, 0, 0, 1 / 1280.f, 1 / 720.f},
     {}, {21}},
    {"ConvertNv12ToRgbCubic", 49,
     [](DrawScene& s) {
       return ConvertNv12ToRgbCubic(&s.device, &s.rgb, &s.luma, &s.chroma, &s.weights, kScreen, kPicture,
                            180);
     },
     "0Y.1 1W.35/signed 2C.7:0144/f1 >0R.26.0s ~R", kScreen, {1, 1, 0, 0},
     {1920, 1080, 0, 0, 1 / 1920.f, 1 / 1080.f}, {1 / 1920.f, 1 / 1080.f}},
    {"ConvertNv12ByMatrixCubic", 40,
     [](DrawScene& s) {
       // The source rectangle reaches past the 1920 pixels of the luma. The bound size and the
       // size constants stop at 1920 x 540, but the texture coordinate still runs to 2000 / 1920,
       // so the scale of the picture is kept.
       return ConvertNv12ByMatrixCubic(&s.device, &s.rgb, &s.luma, &s.chroma, &s.weights, SurfaceFormat::R8,
                            SurfaceFormat::RG8, kScreen, {0, 0, 2000, 540}, MakeMatrix(&s.device),
                            0, 0.5f);
     },
     "0Y.1/1920x540 1W.35/signed 2C.7:0144/f1/1920x540 >0R.26.0s ~R", kScreen,
     {0, 0, 2000 / 1920.f, 1},
     {1, 2, 3, 14, 4, 5, 6, 32, 7, 8, 9, 50, 1920, 540, 0, 0, 1 / 1920.f, 1 / 540.f, 0, 0, 0.5f},
     {1 / 1920.f, 1 / 540.f}, {21, 25}},

    // --- Other layouts, and strong reduction
    {"SplitChroma", 50,
     [](DrawScene& s) {
       // One target element packs four samples, so 960 columns become 240. The last constant is
       // the distance between neighbouring output samples in the source: 1 / 960 here, 2 / 1920
       // where ConvertNv12ToYuy2 halves the width and 4 / 1920 where FinishReductionToYuy2
       // quarters it.
       return SplitChroma(&s.device, &s.v, &s.u, &s.chroma, {0, 0, 960, 540}, {0, 0, 960, 540},
                            0);
     },
     "0C.7:0144/f1 >0V.26.0 >1U.26.0 ~V ~U", {0, 0, 240, 540},
     {0.5f / 960, 0.5f / 540, 960.5f / 960, 540.5f / 540}, {}, {1 / 960.f, 0}},
    {"ConvertNv12ToYuy2", 51,
     [](DrawScene& s) {
       return ConvertNv12ToYuy2(&s.device, &s.packed, &s.luma, &s.chroma, {0, 0, 960, 540}, kPicture,
                            0);
     },
     "0Y.1:0444/f1 1C.7:0144/f1 >0P.26.0 ~P", {0, 0, 480, 540},
     {kHalfX, kHalfY, 1 + kHalfX, 1 + kHalfY}, {}, {2 / 1920.f, 0}},
    {"ReduceLuma", 62,
     [](DrawScene& s) {
       return ReduceLuma(&s.device, &s.rgb, &s.luma, &s.weights, kPart, kPicture, 0);
     },
     "0Y.1 1W.35 >0R.1.0 ~R", kPart, {0, 0, 1, 1}, {1920, 1080, 0, 0, 1 / 1920.f, 1 / 1080.f}},
    {"ReduceChroma", 65,
     [](DrawScene& s) {
       // The target's x values double, 96 to 192 and 736 to 1472, while its rows stay. The chroma
       // is read in single bytes, so the step is 1 / 1920 although the size constant says 960.
       return ReduceChroma(&s.device, &s.rgb, &s.chroma, &s.weights, kPart, {0, 0, 960, 540}, 0);
     },
     "0C.1 1W.35 >0R.7.0 ~R", {192, 64, 1472, 424}, {0, 0, 1, 1},
     {960, 540, 0, 0, 1 / 1920.f, 1 / 540.f}},
    {"FinishReduction", 63,
     [](DrawScene& s) {
       return FinishReduction(&s.device, &s.chroma, &s.luma, kPart, kPicture, 0, {0.25f, 0.5f});
     },
     "0Y.1 >0C.1.0 ~C", {192, 64, 1472, 424}, {0, 0, 1, 1},
     {1 / 1920.f, 1 / 1080.f, 0, 0, 0.25f, 0.5f}},
    {"FinishReductionToYuy2", 64,
     [](DrawScene& s) {
       return FinishReductionToYuy2(&s.device, &s.packed, &s.luma, &s.chroma, {0, 0, 480, 270}, kPicture, 0,
                            {0.25f, 0.5f});
     },
     "0Y.1 1C.7/f1 >0P.26.0 ~P", {0, 0, 240, 270}, {0, 0, 1, 1},
     {1 / 1920.f, 1 / 1080.f, 0, 0, 0.25f, 0.5f}, {4 / 1920.f, 0}},

    // --- Blending
    {"OverlayBlendLuma", 26,
     [](DrawScene& s) {
       return BlendAyuvOverLuma(&s.device, &s.luma, &s.rgb, {kPicture, kScreen, kPart}, 26);
     },
     "0Y.1:0444 1R.26:2103/f1 >0Y.1.0 ~Y", kPart,
     {0.5f / 1280, 0.5f / 720, 1280.5f / 1280, 720.5f / 720}, {}, {1920, 1080, 0, 0}},
    {"OverlayBlendChroma", 25,
     [](DrawScene& s) {
       // The picture's chroma has half the size in both directions, so kPart halves to 48, 32, 368
       // and 212. The texture coordinates depend on the overlay alone and equal those of the luma
       // row.
       return BlendAyuvOverChroma(&s.device, &s.chroma, &s.rgb, {kPicture, kScreen, kPart}, 25);
     },
     "0C.7:0144 1R.26:1023/f1 >0C.7.0 ~C", {48, 32, 368, 212},
     {0.5f / 1280, 0.5f / 720, 1280.5f / 1280, 720.5f / 720}, {}, {960, 540, 0, 0}},
    {"BlendAyuvOverYuy2", 27,
     [](DrawScene& s) { return BlendAyuvOverYuy2(&s.device, &s.packed, &s.rgb, kPart, kScreen); },
     "0P.26 1R.26:2130/f1 >0P.26.0 ~P", kPart,
     {0.5f / 1280, 0.5f / 720, 1280.5f / 1280, 720.5f / 720}, {}, {1920, 1080, 1 / 1280.f, 0}},
    {"UpdateDifference", 31,
     [](DrawScene& s) {
       Enlarge(s.u), Enlarge(s.v);
       // The history surface V is both an input and the second target. MeasureDifference takes the
       // same arguments but has U as its only target, so it leaves the history as it was.
       return UpdateDifference(&s.device, &s.u, &s.luma, &s.v, 2);
     },
     "0Y.26 1V.26 >0U.26.0 >1V.26.0 ~U ~V", {0, 0, 480, 1080}, {0, 0, 1, 1},
     {459, 459, 459, 459, -2.6f, -2.6f, -2.6f, -2.6f, 0.1f, 0.1f, 0.1f, 0.1f},
     {-2 / 1080.f, 2 / 1080.f, -1 / 1080.f, 1 / 1080.f}, {13}},
    {"MeasureDifference", 32,
     [](DrawScene& s) {
       Enlarge(s.u), Enlarge(s.v);
       return MeasureDifference(&s.device, &s.u, &s.luma, &s.v, 2);
     },
     "0Y.26 1V.26 >0U.26.0 ~U", {0, 0, 480, 1080}, {0, 0, 1, 1}, {459, 459, 459, 459},
     {-2 / 1080.f, 2 / 1080.f, -1 / 1080.f, 1 / 1080.f}, {13}},
    {"MixWithHistory", 48,
     [](DrawScene& s) {
       Enlarge(s.u), Enlarge(s.v);
       return MixWithHistory(&s.device, &s.u, &s.luma, &s.v, 0.25f);
     },
     "0V.26 1Y.26 >0U.26.0 >1V.26.0 ~U ~V", {0, 0, 480, 1080}, {0, 0, 1, 1}, {0.25f, 0, 0, 0}},
    {"DrawLogo", 86,
     [](DrawScene& s) {
       const ColorConversionMatrix matrix = MakeMatrix(&s.device);
       // The three targets have half the luma's size, so 192 x 108 becomes 96 x 54, and 192 / 1920
       // gives the coordinate 0.1. The first matrix goes in by rows with scaled offsets, the
       // second by columns from the last row up, so its first line reads 7, 4, 1, 255.
       return DrawLogo(&s.device, {&s.u, &s.v, &s.chroma}, &s.luma, &s.chroma, &s.rgb, 0.5f,
                            matrix, matrix, {0, 0, 192, 108});
     },
     "0Y.1:0444 1C.7:1044 2R.26 >0U.7.0 >1V.7.0 >2C.7.0 ~U ~V ~C", {0, 0, 96, 54},
     {0, 0, 0.1f, 0.1f},
     {1, 0.5f, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 14, 4, 5, 6, 32, 7, 8, 9, 50, 0, 0, 0, 0,
      0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 7, 4, 1, 255, 8, 5, 2, 510, 9, 6, 3, 765, 1 / 1920.f,
      1 / 1080.f, 0, 0, 1 / 1280.f, 1 / 720.f, 0, 0}},
    {"ChromaLookup", 30,
     [](DrawScene& s) {
       return RunChromaLookup(&s.device, &s.chroma, &s.chroma, &s.table, &s.luma, kPart, kPoint, 30,
                              {1, 2, 3, 4, 5});
     },
     "0C.26 1T.7:0101 2Y.26 >0C.26.0 ~C", {16, 16, 336, 376},
     {48 / 480.f, 64 / 540.f, 368 / 480.f, 424 / 540.f}, {1, 2, 3, 4, 5, 0, 0, 0}},
    {"ChromaLookupOtherOrder", 53,
     [](DrawScene& s) {
       // Operation 53 differs from 30 in its slots: the luma comes second and the table third. The
       // constants and rectangles are the same.
       return RunChromaLookup(&s.device, &s.chroma, &s.chroma, &s.table, &s.luma, kPart, kPoint, 53,
                              {1, 2, 3, 4, 5});
     },
     "0C.26 1Y.26 2T.7:0101 >0C.26.0 ~C", {16, 16, 336, 376},
     {48 / 480.f, 64 / 540.f, 368 / 480.f, 424 / 540.f}, {1, 2, 3, 4, 5, 0, 0, 0}},
};

class EveryDraw : public testing::TestWithParam<DrawExpectation> {};
// The row's name becomes part of the test's name, so it has to be unique within kDraws and made of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(ShaderDraws, EveryDraw, testing::ValuesIn(kDraws),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(EveryDraw, BindsWhatItsProgramExpects) { ExpectDraw(GetParam()); }

TEST_P(EveryDraw, DoesNothingWhereTheGpuLacksIt) {
  // This variant has to refuse every operation in the table. The empty log shows that a refused
  // draw has bound no surface.
  DrawScene scene(GpuVariant::k146);
  EXPECT_EQ(GetParam().run(scene), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

// The corners of an earlier draw must not be drawn again.
TEST(RunShaderDraw, DrawsNothingWithoutItsConstants) {
  DrawScene scene;
  // A submission still goes out, because the failure comes after some commands are written. The
  // test therefore looks for the absence of the draw's word and not for an empty list.
  const std::vector<IndexedEntry> far = {{0x1000, {}}};
  EXPECT_EQ(
      RunShaderDraw(&scene.device, {.operation = 45,
                                    .pixelConstants = far,
                                    .targets = ColorTargets{{&scene.rgb, SurfaceFormat::RGBA8}},
                                    .positionRect = {0, 0, 64, 32}}),
      kResultFailed);
  const std::vector<u32>& words = scene.device.submissions.back().words;
  EXPECT_EQ(std::ranges::find(words, 0xC0012D00), words.end());
}

TEST(RunShaderDraw, RefusesWhatIsMissing) {
  DrawScene scene;
  EXPECT_EQ(RunShaderDraw(nullptr, {.operation = 45}), kResultFailed);
  EXPECT_EQ(RunShaderDraw(&scene.device, {.operation = 45, .targets = ColorTargets{{}}}),
            kResultFailed);
  // Eight null entries stand where the SumLuma row of the table passes two surfaces.
  SurfaceBase* const tooMany[8] = {};
  EXPECT_EQ(SumLuma(&scene.device, tooMany, &scene.luma, 4, 4), kResultFailed);
  EXPECT_EQ(MeasureLumaRange(&scene.device, &scene.u, &scene.v, nullptr, 4, 4), kResultFailed);
  EXPECT_TRUE(scene.device.submissions.empty());
}

TEST(RunShaderDraw, DrawsRectanglesOutOfTheCallersVertices) {
  DrawScene scene;
  VideoResource* vertices = nullptr;
  ASSERT_EQ(scene.device.CreateDefaultResource(&vertices, 64, 1, ResourceFormat::X8), kResultOk);
  const PassVertexSource source = {vertices, 6, 2};
  const u32 starts[] = {0, 3};
  EXPECT_EQ(RunShaderDraw(&scene.device, {.operation = 45,
                                          .targets = ColorTargets{{&scene.rgb}},
                                          .vertexSource = &source,
                                          .starts = starts}),
            kResultOk);
  const std::vector<u32>& words = scene.device.submissions.back().words;
  EXPECT_NE(std::ranges::find(words, 0xC0042700), words.end());
  // The test made this resource itself, so it also destroys it, after the draw has been submitted.
  scene.device.DestroyResource(vertices);
}

TEST(OverlayBlend, LeavesTheChromaWhenTheLumaFails) {
  DrawScene scene(GpuVariant::k130a);  // lacks operation 25
  EXPECT_EQ(BlendAyuvOverNv12(&scene.device, &scene.luma, &scene.chroma, &scene.rgb,
                              {kPicture, kPart, kPart}, 25),
            kResultFailed);
  // An empty log means neither plane was bound, so a failure can't leave the luma blended and the
  // chroma not.
  EXPECT_EQ(scene.log, "");
}

// Weights reach the filter before the draw, whether they are new or not.
TEST(ScalingFilter, IsLoadedWithEveryDraw) {
  DrawScene scene;
  ScalingFilterState filter;
  // The second round uses the same filter and rectangles, so its weights are not new. They must be
  // in the second submission as well.
  for (u32 i = 0; i < 2; ++i) {
    ASSERT_EQ(ConvertNv12ToRgbFourTaps(&scene.device, filter, &scene.rgb, &scene.luma,
                                       &scene.chroma, kScreen, kPicture, 0),
              kResultOk);
    const std::span<const u32> weights = filter.GetWords(kScreen, kPicture);
    const std::vector<u32>& words = scene.device.submissions.back().words;
    std::vector<u32> written;
    // A weight is the third word of a write, after the two words compared here, so the search
    // starts at index 2. Collecting the words in sequence checks their order and number along with
    // their values.
    for (u32 word = 2; word < words.size(); ++word) {
      const bool isFilter = words[word - 2] == 0xC0016800 && words[word - 1] == 0x500;
      if (isFilter) written.push_back(words[word]);
    }
    EXPECT_EQ(written, std::vector<u32>(weights.begin(), weights.end()));
  }
}

}  // namespace
}  // namespace roz
