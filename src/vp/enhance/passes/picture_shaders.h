#pragma once

#include "core/float_rect.h"
#include "shader/operations/shader_dispatch.h"

// Shader operations that enhance pictures, for RunShaderDispatch. The comment of each row says
// which surfaces the caller hands over, in their order; the two blocks of constants come last.
namespace roz {

// --- Noise of a plane: a map by blocks of four by four

// map, picture, histogram
inline constexpr ShaderDispatchRow kMapContours = {
    .operation = 87,
    .usageBit = 39,
    .constants = {3, 4, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 4, CountRule::WidthHeight),
                {2, 1, false, 4, CountRule::Fixed, 1}},
    .threads = {16, 16}};

// output, picture, map, noise, strength
inline constexpr ShaderDispatchRow kSmoothContours = {
    .operation = 88,
    .usageBit = 39,
    .constants = {5, 6, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {ReadBuffer(2, 0, 4, CountRule::WidthHeight),
                {3, 1, false, 4, CountRule::Fixed, 256},
                {4, 2, false, 4, CountRule::Fixed, 1},
                WrittenBuffer(0, 3, 1)},
    .threads = {16, 4}};

// histogram, result, state
inline constexpr ShaderDispatchRow kAnalyseContours = {
    .operation = 89,
    .usageBit = 39,
    .constants = {3, 4, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight), WrittenBuffer(1, 1, 4),
                WrittenBuffer(2, 2, 4)},
    .threads = {256, 1},
    .groups = GroupRule::One};

// smoothed map, map
inline constexpr ShaderDispatchRow kSmoothContourMap = {
    .operation = 90,
    .usageBit = 39,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(1, 0, 4, CountRule::WidthHeight),
                SizedLike(1, WrittenBuffer(0, 1, 4, CountRule::WidthHeight))},
    .threads = {16, 16}};

// map, chroma
inline constexpr ShaderDispatchRow kMapChromaContours = {
    .operation = 91,
    .usageBit = 39,
    .constants = {2, 3, 0xFF},
    .textures = {{1, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 4, CountRule::WidthHeight)},
    .threads = {16, 16}};

// output, chroma, map, noise
inline constexpr ShaderDispatchRow kSmoothChromaContours = {
    .operation = 92,
    .usageBit = 39,
    .constants = {4, 5, 0xFF},
    .textures = {{1, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(2, 0, 4, CountRule::WidthHeight),
                {3, 1, false, 4, CountRule::Fixed, 256},
                WrittenBuffer(0, 2, 1)},
    .threads = {16, 4}};

// --- Blocks that the coding left

// luma; differences across and down, then sums across and down
inline constexpr ShaderDispatchRow kMeasureBlockEdges = {
    .operation = 93,
    .usageBit = 38,
    .constants = {5, 6, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4), SizedLike(1, WrittenBuffer(3, 1, 4)),
                SizedLike(1, WrittenBuffer(4, 2, 4)), SizedLike(1, WrittenBuffer(1, 3, 4)),
                SizedLike(1, WrittenBuffer(2, 4, 4))},
    .threads = {8, 8}};

// two maps; the two that follow from them
inline constexpr ShaderDispatchRow kMapBlockEdges = {
    .operation = 94,
    .usageBit = 38,
    .constants = {4, 5, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight),
                SizedLike(0, ReadBuffer(1, 1, 4, CountRule::WidthHeight)),
                SizedLike(0, WrittenBuffer(2, 2, 4, CountRule::WidthHeight)),
                SizedLike(0, WrittenBuffer(3, 3, 4, CountRule::WidthHeight))},
    .threads = {8, 8}};

// luma, output luma, chroma, output chroma
inline constexpr ShaderDispatchRow kCopyLumaAndChroma = {
    .operation = 95,
    .usageBit = 38,
    .constants = {4, 5, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(2, 2, 4),
                WrittenBuffer(3, 3, 4)},
    .threads = {8, 8}};

// luma, chroma, two maps; across, then down
inline constexpr ShaderDispatchRow kSmoothBlocksAcross = {
    .operation = 96,
    .usageBit = 38,
    .constants = {4, 5, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), SizedLike(2, ReadBuffer(3, 2, 4)),
                ReadBuffer(2, 3, 4)},
    .threads = {8, 8}};
inline constexpr ShaderDispatchRow kSmoothBlocksDown = {
    .operation = 97,
    .usageBit = 38,
    .constants = {4, 5, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), SizedLike(2, ReadBuffer(3, 2, 4)),
                ReadBuffer(2, 3, 4)},
    .threads = {8, 8}};

// --- Spectrum of a picture

// picture, samples
inline constexpr ShaderDispatchRow kSamplePicture = {
    .operation = 112,
    .usageBit = 33,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1), WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {16, 16}};

// samples, transformed samples, table
inline constexpr ShaderDispatchRow kTransformSamples = {
    .operation = 113,
    .usageBit = 33,
    .constants = {3, 4, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 1},
    .groups = GroupRule::Fixed,
    .fixedGroups = {128, 1, 1}};

// transformed samples, spectrum
inline constexpr ShaderDispatchRow kSumSpectrum = {
    .operation = 114,
    .usageBit = 33,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {1, 128},
    .groups = GroupRule::Fixed,
    .fixedGroups = {128, 1, 1}};

// --- Mosquito noise

// first and second output, picture
inline constexpr ShaderDispatchRow kFindMosquitoNoise = {
    .operation = 115,
    .usageBit = 37,
    .constants = {3, 4, 0xFF},
    .buffers = {ReadBuffer(2, 0, 1), WrittenBuffer(0, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// input, output
inline constexpr ShaderDispatchRow kSpreadMosquitoMap = {
    .operation = 116,
    .usageBit = 37,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {16, 16}};

// input, first and second output
inline constexpr ShaderDispatchRow kFindMosquitoEdges = {
    .operation = 117,
    .usageBit = 37,
    .constants = {3, 4, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// first and second input, first output, third input, second output
inline constexpr ShaderDispatchRow kJoinMosquitoMaps = {
    .operation = 118,
    .usageBit = 37,
    .constants = {5, 6, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 1, CountRule::WidthHeight),
                ReadBuffer(3, 3, 1, CountRule::WidthHeight),
                WrittenBuffer(4, 4, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// picture, first and second input, output
inline constexpr ShaderDispatchRow kSmoothMosquitoNoise = {
    .operation = 119,
    .usageBit = 37,
    .constants = {4, 5, 0xFF},
    .buffers = {ReadBuffer(0, 0, 1), ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight), WrittenBuffer(3, 3, 1)},
    .threads = {64, 4}};

// --- Strength of the noise

// two pictures, differences
inline constexpr ShaderDispatchRow kComparePictures = {
    .operation = 127,
    .usageBit = 36,
    .constants = {3, 4, 0xFF},
    .textures = {{0, SurfaceFormat::R8}, {1, SurfaceFormat::R8}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {256, 1}};

// two pictures, differences, sums
inline constexpr ShaderDispatchRow kSumDifferenceRows = {
    .operation = 128,
    .usageBit = 36,
    .constants = {4, 5, 0xFF},
    .textures = {{0, SurfaceFormat::R8}, {1, SurfaceFormat::R8}},
    .buffers = {WrittenBuffer(2, 0, 4), WrittenBuffer(3, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Column};

// sums, result
inline constexpr ShaderDispatchRow kSumDifferences = {
    .operation = 129,
    .usageBit = 36,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::One};

// picture, sums of its columns
inline constexpr ShaderDispatchRow kMeasureBlockiness = {
    .operation = 130,
    .usageBit = 36,
    .constants = {2, 3, 0xFF},
    .textures = {{0, SurfaceFormat::RGBA8, 6}},
    .buffers = {WrittenBuffer(1, 0, 4, CountRule::WidthHeight)},
    .threads = {1, 256}};

// --- Others

// output, input; the two passes of one filter
inline constexpr ShaderDispatchRow kSmoothSurfaceFirst = {
    .operation = 135,
    .usageBit = 43,
    .constants = {2, 3, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};
inline constexpr ShaderDispatchRow kSmoothSurfaceSecond = {
    .operation = 151,
    .usageBit = 43,
    .constants = {2, 3, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};

// picture, histograms of nine parts; the second row for samples of two bytes
inline constexpr ShaderDispatchRow kCountRegionLevels = {.operation = 158,
                                                         .usageBit = 44,
                                                         .constants = {2, 3, 0xFF},
                                                         .textures = {{0, SurfaceFormat::RGBA8, 6}},
                                                         .buffers = {WrittenBuffer(1, 0, 4)},
                                                         .threads = {32, 8},
                                                         .fixedGroups = {1, 1, 9}};
inline constexpr ShaderDispatchRow kCountWideRegionLevels = {
    .operation = 199,
    .usageBit = 44,
    .constants = {2, 3, 0xFF},
    .textures = {{0, SurfaceFormat::RGBA16, 6}},
    .buffers = {WrittenBuffer(1, 0, 4)},
    .threads = {32, 8},
    .fixedGroups = {1, 1, 9}};

// current histograms, previous ones, values, previous values, history; alternatively by another
// comparison
inline constexpr ShaderDispatchRow kCompareRegions = {
    .operation = 159,
    .alternative = 200,
    .usageBit = 44,
    .constants = {5, 6, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 4),
                ReadBuffer(3, 3, 4), ReadBuffer(4, 4, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Fixed,
    .fixedGroups = {9, 3, 1}};

// Mixes two pictures by a weight: whole, or a part at a point of the output.
Result MixPictures(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                   f32 weight);
Result MixPicturePart(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect&, FloatPoint, f32 weight);

}  // namespace roz
