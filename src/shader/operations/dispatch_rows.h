#pragma once

#include "shader/operations/shader_dispatch.h"

// The dispatches of all filters, for ShaderPass. The comment of each row says which surfaces the
// caller hands over, in their order.
namespace roz {

// --- Blocks of a picture: sums, motion, vectors

// results, picture, reference, auxiliary
inline constexpr ShaderDispatchRow kSearchBlocks = {
    .operation = 74,
    .jobTag = kTagStabilisation,
    .textures = {{1, SurfaceFormat::RGBA32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(0, 2, 16, CountRule::WidthHeight)},
    .threads = {8, 32}};

// the same, in one row of groups
inline constexpr ShaderDispatchRow kSearchSmallBlocks = {
    .operation = 85,
    .jobTag = kTagSmallBlockSearch,
    .textures = {{1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(0, 2, 16, CountRule::WidthHeight)},
    .threads = {4, 16},
    .groups = GroupRule::Row};

// results, picture, blocks
inline constexpr ShaderDispatchRow kDrawBlocks = {
    .operation = 75,
    .jobTag = kTagStabilisation,
    .textures = {{1, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(2, 0, 16, CountRule::Bytes16),
                ReadBuffer(2, 1, 16, CountRule::Bytes16),
                {0, 2, true, 16, CountRule::WidthHeight}},
    .threads = {8, 32},
    .groups = GroupRule::Texture0};

// output, picture
inline constexpr ShaderDispatchRow kSumRows = {
    .operation = 82,
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {8, 8}};

inline constexpr ShaderDispatchRow kSumColumns = {
    .operation = 83,
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {32, 1}};

// output, sums
inline constexpr ShaderDispatchRow kFindFrameEdges = {
    .operation = 84,
    .buffers = {ReadBuffer(1, 1, 4, CountRule::WidthHeight),
                WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {64, 1}};

// output, input; then smoother
inline constexpr ShaderDispatchRow kFindDetails = {
    .operation = 120,
    .jobTag = kTagStabilisation,
    .buffers = {ReadBuffer(1, 1, 1), WrittenBuffer(0, 0, 1)},
    .threads = {16, 4}};

inline constexpr ShaderDispatchRow kSmoothDetails = {
    .operation = 121,
    .jobTag = kTagStabilisation,
    .buffers = {SizedLike(0, ReadBuffer(1, 1, 1)), WrittenBuffer(0, 0, 1)},
    .threads = {16, 4}};

// output, four pictures
inline constexpr ShaderDispatchRow kRefineVectors = {
    .operation = 122,
    .jobTag = kTagStabilisation,
    .textures = {{1, SurfaceFormat::R32I},
                 {2, SurfaceFormat::R32I},
                 {3, SurfaceFormat::R32I},
                 {4, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {4, 16}};

// output, a record of 68 bytes
inline constexpr ShaderDispatchRow kStartPrediction = {
    .operation = 133,
    .jobTag = kTagStabilisation,
    .buffers = {{.place = 1,
                 .valueIndex = 1,
                 .elementBytes = 68,
                 .count = CountRule::Fixed,
                 .fixedCount = 1},
                WrittenBuffer(0, 0, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};

// output, three inputs
inline constexpr ShaderDispatchRow kPredictVectors = {
    .operation = 134,
    .jobTag = kTagStabilisation,
    .buffers = {ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight),
                ReadBuffer(3, 3, 1, CountRule::WidthHeight),
                WrittenBuffer(0, 0, 16, CountRule::WidthHeight)},
    .threads = {16, 4}};

// --- Deinterlacing over a window of fields

// field, output, gradients; 99 is the alternative
inline constexpr ShaderDispatchRow kFindFieldGradients = {
    .operation = 98,
    .alternative = 99,
    .jobTag = kTagFieldWindow,
    .textures = {{0, SurfaceFormat::R32I, 6}},
    .buffers = {WrittenBuffer(1, 0, 4), WrittenBuffer(2, 1, 4)},
    .threads = {8, 8}};

// five fields, gradients, vectors, output, history to read, history to write, statistics; 101 is
// the alternative
inline constexpr ShaderDispatchRow kInterpolateFieldLuma = {
    .operation = 100,
    .alternative = 101,
    .jobTag = kTagFieldWindow,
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

// three fields, vectors, output
inline constexpr ShaderDispatchRow kInterpolateFieldChroma = {
    .operation = 102,
    .jobTag = kTagFieldWindow,
    .textures = {{0, SurfaceFormat::R32I}, {1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 1, 1), WrittenBuffer(4, 0, 4)},
    .threads = {8, 8}};

// two fields, statistics
inline constexpr ShaderDispatchRow kCompareFields = {
    .operation = 103,
    .jobTag = kTagFieldWindow,
    .textures = {{0, SurfaceFormat::R32I}, {1, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {16, 16}};

// --- Contrast

// picture, histogram
inline constexpr ShaderDispatchRow kCountPictureLuma = {.operation = 106,
                                                        .jobTag = kTagContrast,
                                                        .textures = {{0, SurfaceFormat::RGBA8}},
                                                        .buffers = {WrittenBuffer(1, 0, 4)},
                                                        .threads = {32, 8}};

// source luma, lookup, target luma, histogram; one column of groups for 32 elements
inline constexpr ShaderDispatchRow kMapAndCountLuma = {
    .operation = 107,
    .jobTag = kTagContrast,
    .textures = {{0, SurfaceFormat::RGBA8}},
    .buffers = {WrittenBuffer(2, 0, 4), ReadBuffer(1, 1, 4), WrittenBuffer(3, 2, 4)},
    .threads = {32, 8}};

// chroma, output, gain
inline constexpr ShaderDispatchRow kScaleChroma = {
    .operation = 108,
    .jobTag = kTagContrast,
    .textures = {{0, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(2, 1, 4), WrittenBuffer(1, 0, 4)},
    .threads = {32, 8}};

// luma, chroma, output, gain
inline constexpr ShaderDispatchRow kScaleChromaByLuma = {
    .operation = 342,
    .jobTag = kTagContrast,
    .textures = {{0, SurfaceFormat::RGBA8}, {1, SurfaceFormat::RGBA8}},
    .buffers = {ReadBuffer(3, 1, 4), WrittenBuffer(2, 0, 4)},
    .threads = {32, 8}};

// histogram, lookup, gain, state
inline constexpr ShaderDispatchRow kMakeContrastCurve = {
    .operation = 109,
    .jobTag = kTagContrast,
    .buffers = {{.place = 0, .valueIndex = 0, .format = SurfaceFormat::R8},
                WrittenBuffer(1, 1, 4),
                WrittenBuffer(2, 2, 4),
                {.place = 3, .valueIndex = 3, .written = true, .format = SurfaceFormat::R8}},
    .threads = {256, 1},
    .groups = GroupRule::One};

// --- Colours

// luma, chroma, statistics
inline constexpr ShaderDispatchRow kGatherColors = {
    .operation = 55,
    .jobTag = kTagColorEnhancement,
    .textures = {{1, SurfaceFormat::R32I}, {0, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {32, 8}};

// statistics, histogram
inline constexpr ShaderDispatchRow kCountColors = {
    .operation = 56,
    .jobTag = kTagColorEnhancement,
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Row};

// histogram, curves A to C, first and second peak, luma factor
inline constexpr ShaderDispatchRow kModelColors = {
    .operation = 57,
    .jobTag = kTagColorEnhancement,
    .buffers = {{0, 0, false, 2, CountRule::PitchHeight, 0, SurfaceFormat::RG8},
                WrittenBuffer(1, 1, 4),
                WrittenBuffer(2, 2, 4),
                ReadBuffer(3, 3, 4),
                WrittenBuffer(6, 4, 4),
                WrittenBuffer(4, 5, 4),
                WrittenBuffer(5, 6, 4)},
    .threads = {8, 32}};

// table, histogram, first and second peak, luma factor
inline constexpr ShaderDispatchRow kMakeColorTable = {
    .operation = 58,
    .jobTag = kTagColorEnhancement,
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4), ReadBuffer(4, 2, 4),
                ReadBuffer(2, 3, 4), ReadBuffer(3, 4, 4)},
    .threads = {32, 8}};

// target chroma and luma, source chroma and luma, flesh-tone table, region tables 16 and 32, region
// records, white record
inline constexpr ShaderDispatchRow kEnhanceColors = {
    .operation = 59,
    .jobTag = kTagColorEnhancement,
    .moreConstants = 8,
    .textures = {{2, SurfaceFormat::R32I}, {3, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(5, 2, 4),
                ReadBuffer(4, 3, 4), ReadBuffer(6, 4, 4), ReadBuffer(7, 5, 4)},
    .threads = {8, 8}};

// region tables 16 and 32, region records
inline constexpr ShaderDispatchRow kMakeRegionTables = {
    .operation = 60,
    .jobTag = kTagColorEnhancement,
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(2, 2, 4)},
    .threads = {8, 8}};

// luma, chroma, target chroma
inline constexpr ShaderDispatchRow kCorrectChroma = {
    .operation = 141,
    .textures = {{0, SurfaceFormat::RGBA8}, {1, SurfaceFormat::RGBA8}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {8, 8}};

// --- False contours: a map by blocks of four by four, for luma and for chroma

// map, picture, histogram
inline constexpr ShaderDispatchRow kMapContours = {
    .operation = 87,
    .jobTag = kTagContours,
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 4, CountRule::WidthHeight),
                {2, 1, false, 4, CountRule::Fixed, 1}},
    .threads = {16, 16}};

// smoothed map, map
inline constexpr ShaderDispatchRow kSmoothContourMap = {
    .operation = 90,
    .jobTag = kTagContours,
    .buffers = {ReadBuffer(1, 0, 4, CountRule::WidthHeight),
                SizedLike(1, WrittenBuffer(0, 1, 4, CountRule::WidthHeight))},
    .threads = {16, 16}};

// output, picture, map, noise, strength
inline constexpr ShaderDispatchRow kSmoothContours = {
    .operation = 88,
    .jobTag = kTagContours,
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {ReadBuffer(2, 0, 4, CountRule::WidthHeight),
                {3, 1, false, 4, CountRule::Fixed, 256},
                {4, 2, false, 4, CountRule::Fixed, 1},
                WrittenBuffer(0, 3, 1)},
    .threads = {16, 4}};

// histogram, result, state
inline constexpr ShaderDispatchRow kAnalyseContours = {
    .operation = 89,
    .jobTag = kTagContours,
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight), WrittenBuffer(1, 1, 4),
                WrittenBuffer(2, 2, 4)},
    .threads = {256, 1},
    .groups = GroupRule::One};

// map, chroma
inline constexpr ShaderDispatchRow kMapChromaContours = {
    .operation = 91,
    .jobTag = kTagContours,
    .textures = {{1, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 4, CountRule::WidthHeight)},
    .threads = {16, 16}};

// output, chroma, map, noise
inline constexpr ShaderDispatchRow kSmoothChromaContours = {
    .operation = 92,
    .jobTag = kTagContours,
    .textures = {{1, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(2, 0, 4, CountRule::WidthHeight),
                {3, 1, false, 4, CountRule::Fixed, 256},
                WrittenBuffer(0, 2, 1)},
    .threads = {16, 4}};

// --- Blocks that the coding left

// picture, sums of its columns
inline constexpr ShaderDispatchRow kMeasureBlockiness = {
    .operation = 130,
    .jobTag = kTagMeasureNoise,
    .textures = {{0, SurfaceFormat::RGBA8, 6}},
    .buffers = {WrittenBuffer(1, 0, 4, CountRule::WidthHeight)},
    .threads = {1, 256}};

// luma; differences across and down, then sums across and down
inline constexpr ShaderDispatchRow kMeasureBlockEdges = {
    .operation = 93,
    .jobTag = kTagDeblock,
    .buffers = {ReadBuffer(0, 0, 4), SizedLike(1, WrittenBuffer(3, 1, 4)),
                SizedLike(1, WrittenBuffer(4, 2, 4)), SizedLike(1, WrittenBuffer(1, 3, 4)),
                SizedLike(1, WrittenBuffer(2, 4, 4))},
    .threads = {8, 8}};

// two maps; the two that follow from them
inline constexpr ShaderDispatchRow kMapBlockEdges = {
    .operation = 94,
    .jobTag = kTagDeblock,
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight),
                SizedLike(0, ReadBuffer(1, 1, 4, CountRule::WidthHeight)),
                SizedLike(0, WrittenBuffer(2, 2, 4, CountRule::WidthHeight)),
                SizedLike(0, WrittenBuffer(3, 3, 4, CountRule::WidthHeight))},
    .threads = {8, 8}};

// luma, output luma, chroma, output chroma
inline constexpr ShaderDispatchRow kCopyLumaAndChroma = {
    .operation = 95,
    .jobTag = kTagDeblock,
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(2, 2, 4),
                WrittenBuffer(3, 3, 4)},
    .threads = {8, 8}};

// luma, chroma, two maps; across, then down
inline constexpr ShaderDispatchRow kSmoothBlocksAcross = {
    .operation = 96,
    .jobTag = kTagDeblock,
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), SizedLike(2, ReadBuffer(3, 2, 4)),
                ReadBuffer(2, 3, 4)},
    .threads = {8, 8}};

inline constexpr ShaderDispatchRow kSmoothBlocksDown = {
    .operation = 97,
    .jobTag = kTagDeblock,
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), SizedLike(2, ReadBuffer(3, 2, 4)),
                ReadBuffer(2, 3, 4)},
    .threads = {8, 8}};

// --- Mosquito noise

// first and second output, picture
inline constexpr ShaderDispatchRow kFindMosquitoNoise = {
    .operation = 115,
    .jobTag = kTagMosquitoNoise,
    .buffers = {ReadBuffer(2, 0, 1), WrittenBuffer(0, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// input, output
inline constexpr ShaderDispatchRow kSpreadMosquitoMap = {
    .operation = 116,
    .jobTag = kTagMosquitoNoise,
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {16, 16}};

// input, first and second output
inline constexpr ShaderDispatchRow kFindMosquitoEdges = {
    .operation = 117,
    .jobTag = kTagMosquitoNoise,
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// first and second input, first output, third input, second output
inline constexpr ShaderDispatchRow kJoinMosquitoMaps = {
    .operation = 118,
    .jobTag = kTagMosquitoNoise,
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 1, CountRule::WidthHeight),
                ReadBuffer(3, 3, 1, CountRule::WidthHeight),
                WrittenBuffer(4, 4, 1, CountRule::WidthHeight)},
    .threads = {64, 4}};

// picture, first and second input, output
inline constexpr ShaderDispatchRow kSmoothMosquitoNoise = {
    .operation = 119,
    .jobTag = kTagMosquitoNoise,
    .buffers = {ReadBuffer(0, 0, 1), ReadBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight), WrittenBuffer(3, 3, 1)},
    .threads = {64, 4}};

// --- Noise, against the picture before, and its strength

// input, previous output, previous input, motion, output, groups, previous input, auxiliary
inline constexpr ShaderDispatchRow kDenoiseAlongMotion = {
    .operation = 131,
    .jobTag = kTagDenoiseAlongMotion,
    .textures = {{0, SurfaceFormat::RGBA8}, {1, SurfaceFormat::R32I}, {2, SurfaceFormat::R32I}},
    .buffers = {ReadBuffer(3, 0, 16, CountRule::WidthHeight), WrittenBuffer(4, 1, 1),
                WrittenBuffer(5, 2, 4, CountRule::WidthHeight),
                ReadBuffer(6, 3, 4, CountRule::WidthHeight),
                WrittenBuffer(7, 4, 4, CountRule::WidthHeight)},
    .threads = {8, 8}};

// groups, motion, result, auxiliary
inline constexpr ShaderDispatchRow kReduceNoiseGroups = {
    .operation = 132,
    .jobTag = kTagDenoiseAlongMotion,
    .buffers = {ReadBuffer(0, 0, 4, CountRule::WidthHeight),
                ReadBuffer(1, 1, 16, CountRule::WidthHeight),
                WrittenBuffer(2, 2, 4, CountRule::WidthHeight),
                ReadBuffer(3, 3, 4, CountRule::WidthHeight)},
    .threads = {64, 1},
    .groups = GroupRule::Row};

// two pictures, differences
inline constexpr ShaderDispatchRow kComparePictures = {
    .operation = 127,
    .jobTag = kTagMeasureNoise,
    .textures = {{0, SurfaceFormat::R8}, {1, SurfaceFormat::R8}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {256, 1}};

// two pictures, differences, sums
inline constexpr ShaderDispatchRow kSumDifferenceRows = {
    .operation = 128,
    .jobTag = kTagMeasureNoise,
    .textures = {{0, SurfaceFormat::R8}, {1, SurfaceFormat::R8}},
    .buffers = {WrittenBuffer(2, 0, 4), WrittenBuffer(3, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Column};

// sums, result
inline constexpr ShaderDispatchRow kSumDifferences = {
    .operation = 129,
    .jobTag = kTagMeasureNoise,
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::One};

// --- Detail at several scales: words, and bytes in two buffers, from level to level

// output, words, bytes A and B, luma
inline constexpr ShaderDispatchRow kFindFirstDetailLevel = {
    .operation = 124,
    .jobTag = kTagDetail,
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 1),
                WrittenBuffer(3, 3, 1), ReadBuffer(4, 4, 1)},
    .threads = {256, 1}};

// output, words, bytes A and B, luma, words and bytes A and B of the level before
inline constexpr ShaderDispatchRow kFindNextDetailLevel = {
    .operation = 125,
    .jobTag = kTagDetail,
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 1),
                WrittenBuffer(3, 3, 1), ReadBuffer(4, 4, 1), ReadBuffer(5, 5, 4),
                ReadBuffer(6, 6, 1), ReadBuffer(7, 7, 1)},
    .threads = {256, 1}};

// output, luma, words and bytes A and B of the level before
inline constexpr ShaderDispatchRow kFindLastDetailLevel = {
    .operation = 126,
    .jobTag = kTagDetail,
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 1), ReadBuffer(2, 2, 4),
                ReadBuffer(3, 3, 1), ReadBuffer(4, 4, 1)},
    .threads = {256, 1}};

// luma, output
inline constexpr ShaderDispatchRow kApplyDetailLevels = {
    .operation = 123,
    .jobTag = kTagDetail,
    .buffers = {WrittenBuffer(0, 0, 1), ReadBuffer(1, 1, 4)},
    .threads = {256, 1}};

// --- Spectrum of a picture

// picture, samples
inline constexpr ShaderDispatchRow kSamplePicture = {
    .operation = 112,
    .jobTag = kTagSpectralDenoise,
    .buffers = {ReadBuffer(0, 0, 1), WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {16, 16}};

// samples, transformed samples, table
inline constexpr ShaderDispatchRow kTransformSamples = {
    .operation = 113,
    .jobTag = kTagSpectralDenoise,
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight),
                ReadBuffer(2, 2, 1, CountRule::WidthHeight)},
    .threads = {64, 1},
    .groups = GroupRule::Fixed,
    .fixedGroups = {128, 1, 1}};

// transformed samples, spectrum
inline constexpr ShaderDispatchRow kSumSpectrum = {
    .operation = 114,
    .jobTag = kTagSpectralDenoise,
    .buffers = {ReadBuffer(0, 0, 1, CountRule::WidthHeight),
                WrittenBuffer(1, 1, 1, CountRule::WidthHeight)},
    .threads = {1, 128},
    .groups = GroupRule::Fixed,
    .fixedGroups = {128, 1, 1}};

// --- Changes of the scene

// picture, histograms of nine parts; the second row for samples of two bytes
inline constexpr ShaderDispatchRow kCountRegionLevels = {.operation = 158,
                                                         .jobTag = kTagSceneChange,
                                                         .textures = {{0, SurfaceFormat::RGBA8, 6}},
                                                         .buffers = {WrittenBuffer(1, 0, 4)},
                                                         .threads = {32, 8},
                                                         .fixedGroups = {1, 1, 9}};

inline constexpr ShaderDispatchRow kCountWideRegionLevels = {
    .operation = 199,
    .jobTag = kTagSceneChange,
    .textures = {{0, SurfaceFormat::RGBA16, 6}},
    .buffers = {WrittenBuffer(1, 0, 4)},
    .threads = {32, 8},
    .fixedGroups = {1, 1, 9}};

// current histograms, previous ones, values, previous values, history; alternatively by another
// comparison
inline constexpr ShaderDispatchRow kCompareRegions = {
    .operation = 159,
    .alternative = 200,
    .jobTag = kTagSceneChange,
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 4),
                ReadBuffer(3, 3, 4), ReadBuffer(4, 4, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Fixed,
    .fixedGroups = {9, 3, 1}};

// --- Whole planes

// target, source; a group for each element of 16 bytes
inline constexpr ShaderDispatchRow kCopyPlane = {
    .operation = 72,
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)}};

// output, input; to NV12, whose chroma follows the luma
inline constexpr ShaderDispatchRow kConvertPackedToNv12 = {
    .operation = 104,
    .buffers = {ReadBuffer(1, 0, 16), WrittenBuffer(0, 1, 4, CountRule::PitchHeightAndHalf)},
    .threads = {4, 16}};

// output, input; the two passes of one filter
inline constexpr ShaderDispatchRow kSmoothSurfaceFirst = {
    .operation = 135,
    .jobTag = kTagSmoothSurface,
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};

inline constexpr ShaderDispatchRow kSmoothSurfaceSecond = {
    .operation = 151,
    .jobTag = kTagSmoothSurface,
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4, CountRule::WidthHeight)},
    .threads = {16, 4}};

}  // namespace roz
