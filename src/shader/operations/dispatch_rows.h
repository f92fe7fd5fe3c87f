#pragma once

#include "shader/operations/shader_dispatch.h"

// Dispatches that several filters share, for RunShaderDispatch. The comment of each row says which
// surfaces the caller hands over, in their order.
namespace roz {

// --- Blocks of a picture: sums, motion, vectors

// results, picture, reference, auxiliary, first and second constants
inline constexpr ShaderDispatchRow kSearchBlocks = {
    .operation = 74,
    .usageBit = 30,
    .constants = {4, 5, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(0, 2, 16, CountRule::WidthHeight)},
    .threads = {8, 32}};

// the same, in one row of groups
inline constexpr ShaderDispatchRow kSearchSmallBlocks = {
    .operation = 85,
    .usageBit = 22,
    .constants = {4, 5, 0xFF},
    .textures = {{1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(0, 2, 16, CountRule::WidthHeight)},
    .threads = {4, 16},
    .groups = GroupRule::Row};

// results, picture, blocks, first and second constants
inline constexpr ShaderDispatchRow kDrawBlocks = {
    .operation = 75,
    .usageBit = 30,
    .constants = {3, 4, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(2, 0, 16, CountRule::Bytes16),
                ReadBuffer(2, 1, 16, CountRule::Bytes16),
                {0, 2, true, 16, CountRule::WidthHeight}},
    .threads = {8, 32},
    .groups = GroupRule::Texture0};

// output, input, first and second constants
inline constexpr ShaderDispatchRow kSumRows = {
    .operation = 82,
    .constants = {2, 3, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {8, 8}};

inline constexpr ShaderDispatchRow kSumColumns = {
    .operation = 83,
    .constants = {2, 3, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {32, 1}};

inline constexpr ShaderDispatchRow kFindFrameEdges = {
    .operation = 84,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(1, 1, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {64, 1}};

inline constexpr ShaderDispatchRow kFindDetails = {
    .operation = 120,
    .usageBit = 30,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(1, 1, 1), WrittenBuffer(0, 0, 1)},
    .threads = {16, 4}};

inline constexpr ShaderDispatchRow kSmoothDetails = {
    .operation = 121,
    .usageBit = 30,
    .constants = {2, 3, 0xFF},
    .buffers = {SizedLike(0, ReadBuffer(1, 1, 1)), WrittenBuffer(0, 0, 1)},
    .threads = {16, 4}};

// output, four pictures, first and second constants
inline constexpr ShaderDispatchRow kRefineVectors = {
    .operation = 122,
    .usageBit = 30,
    .constants = {5, 6, 0xFF},
    .textures = {{1, SurfaceFormat::R32I},
                 {2, SurfaceFormat::R32I},
                 {3, SurfaceFormat::R32I},
                 {4, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {4, 16}};

// output, a record of 68 bytes, first and second constants
inline constexpr ShaderDispatchRow kStartPrediction = {
    .operation = 133,
    .usageBit = 30,
    .constants = {2, 3, 0xFF},
    .buffers = {{.place = 1,
                 .valueIndex = 1,
                 .elementBytes = 68,
                 .count = CountRule::Fixed,
                 .fixedCount = 1},
                WrittenBuffer(0, 0, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};

// output, three inputs, first and second constants
inline constexpr ShaderDispatchRow kPredictVectors = {
    .operation = 134,
    .usageBit = 30,
    .constants = {4, 5, 0xFF},
    .buffers = {ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight),
                ReadBuffer(3, 3, 1, CountRule::WidthHeight),
                WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {16, 4}};

// --- Deinterlacing over a window of fields

// field, output, gradients, first and second constants; 99 is the alternative
inline constexpr ShaderDispatchRow kFindFieldGradients = {
    .operation = 98,
    .alternative = 99,
    .usageBit = 41,
    .constants = {3, 4, 0xFF},
    .textures = {{0, SurfaceFormat::R32I, 6}},
    .buffers = {WrittenBuffer(1, 0, 4), WrittenBuffer(2, 1, 4)},
    .threads = {8, 8}};

// five fields, gradients, vectors, output, history to read, history to write, statistics, first and
// second constants; 101 is the alternative
inline constexpr ShaderDispatchRow kInterpolateFieldLuma = {
    .operation = 100,
    .alternative = 101,
    .usageBit = 41,
    .constants = {11, 12, 0xFF},
    .textures = {{0, SurfaceFormat::R32I, 6},
                 {1, SurfaceFormat::R32I, 6},
                 {2, SurfaceFormat::R32I, 6},
                 {3, SurfaceFormat::R32I, 6},
                 {4, SurfaceFormat::R32I, 6}},
    .buffers = {ReadBuffer(5, 1, 4),
                ReadBuffer(8, 3, 4),
                WrittenBuffer(7, 0, 4),
                {.place = 6, .valueIndex = 2, .written = true, .elementBytes = 16},
                WrittenBuffer(9, 4, 4),
                WrittenBuffer(10, 5, 4)},
    .threads = {8, 8}};

// three fields, vectors, output, first and second constants
inline constexpr ShaderDispatchRow kInterpolateFieldChroma = {
    .operation = 102,
    .usageBit = 41,
    .constants = {5, 6, 0xFF},
    .textures = {{0, SurfaceFormat::R32I}, {1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 1, 1), WrittenBuffer(4, 0, 4)},
    .threads = {8, 8}};

// two fields, statistics, first and second constants
inline constexpr ShaderDispatchRow kCompareFields = {
    .operation = 103,
    .usageBit = 41,
    .constants = {3, 4, 0xFF},
    .textures = {{0, SurfaceFormat::R32I}, {1, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {16, 16}};

// --- Packed pictures to NV12, whose chroma follows the luma: output, input, first and second
// constants
inline constexpr ShaderDispatchRow kConvertPackedToNv12 = {
    .operation = 104,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(1, 0, 16), WrittenBuffer(0, 1, 4, CountRule::PitchHeightAndHalf)},
    .threads = {4, 16}};

// --- Contrast

// first and second constants, chroma, output, gain
inline constexpr ShaderDispatchRow kScaleChroma = {
    .operation = 108,
    .usageBit = 40,
    .textures = {{2, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(4, 1, 4), WrittenBuffer(3, 0, 4)},
    .threads = {32, 8}};

// first and second constants, luma, chroma, output, gain
inline constexpr ShaderDispatchRow kScaleChromaByLuma = {
    .operation = 342,
    .usageBit = 40,
    .textures = {{2, SurfaceFormat::RGBA8}, {3, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(5, 1, 4), WrittenBuffer(4, 0, 4)},
    .threads = {32, 8}};

// first and second constants, histogram, lookup, gain, state
inline constexpr ShaderDispatchRow kMakeContrastCurve = {
    .operation = 109,
    .usageBit = 40,
    .buffers = {{.place = 2, .valueIndex = 0, .format = SurfaceFormat::R8},
                WrittenBuffer(3, 1, 4),
                WrittenBuffer(4, 2, 4),
                {.place = 5, .valueIndex = 3, .written = true, .format = SurfaceFormat::R8}},
    .threads = {256, 1},
    .groups = GroupRule::One};

// --- Noise, against the picture before

// input, previous output, previous input, motion, output, groups, previous input, auxiliary, first
// and second constants
inline constexpr ShaderDispatchRow kDenoiseAlongMotion = {
    .operation = 131,
    .usageBit = 34,
    .constants = {8, 9, 0xFF},
    .textures = {{0, SurfaceFormat::RGBA8}, {1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 16, CountRule::WidthHeight), WrittenBuffer(4, 1, 1),
                WrittenBuffer(5, 2, 4, CountRule::WidthHeight),
                ReadBuffer(6, 3, 4, CountRule::WidthHeight),
                WrittenBuffer(7, 4, 4, CountRule::WidthHeight)},
    .threads = {8, 8}};

// groups, motion, result, auxiliary, first and second constants
inline constexpr ShaderDispatchRow kReduceNoiseGroups = {
    .operation = 132,
    .usageBit = 34,
    .constants = {4, 5, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight),
                ReadBuffer(1, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 4, CountRule::WidthHeight),
                ReadBuffer(3, 3, 4, CountRule::WidthHeight)},
    .threads = {64, 1},
    .groups = GroupRule::Row};

}  // namespace roz
