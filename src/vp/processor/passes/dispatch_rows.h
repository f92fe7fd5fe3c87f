#pragma once

#include "shader/operations/shader_dispatch.h"

// Dispatches of the picture filters, for RunShaderDispatch. The comment of each row says which
// surfaces the caller hands over, in their order; the two blocks of constants come last.
namespace roz {

// --- Contrast

// picture, histogram
inline constexpr ShaderDispatchRow kShaderOp106 = {.operation = 106,
                                                   .usageBit = 40,
                                                   .constants = {2, 3, 0xFF},
                                                   .textures = {{0, SurfaceFormat::RGBA8}},
                                                   .buffers = {WrittenBuffer(1, 0, 4)},
                                                   .threads = {32, 8}};

// source luma, lookup, target luma, histogram; one column of groups for 32 elements
inline constexpr ShaderDispatchRow kShaderOp107 = {
    .operation = 107,
    .usageBit = 40,
    .constants = {4, 5, 0xFF},
    .textures = {{0, SurfaceFormat::RGBA8}},
    .buffers = {WrittenBuffer(2, 0, 4), ReadBuffer(1, 1, 4), WrittenBuffer(3, 2, 4)},
    .threads = {32, 8}};

// --- Colours

// luma, chroma, statistics
inline constexpr ShaderDispatchRow kShaderOp55 = {
    .operation = 55,
    .usageBit = 42,
    .constants = {3, 4, 0xFF},
    .textures = {{1, SurfaceFormat::R32I}, {0, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {32, 8}};

// statistics, histogram
inline constexpr ShaderDispatchRow kShaderOp56 = {
    .operation = 56,
    .usageBit = 42,
    .constants = {2, 3, 0xFF},
    .buffers = {ReadBuffer(0, 0, 4), WrittenBuffer(1, 1, 4)},
    .threads = {256, 1},
    .groups = GroupRule::Row};

// histogram, curves A to C, first and second peak, luma factor
inline constexpr ShaderDispatchRow kShaderOp57 = {
    .operation = 57,
    .usageBit = 42,
    .constants = {7, 8, 0xFF},
    .buffers = {{0, 0, false, 2, CountRule::PitchHeight, 0, SurfaceFormat::RG8},
                WrittenBuffer(1, 1, 4),
                WrittenBuffer(2, 2, 4),
                ReadBuffer(3, 3, 4),
                WrittenBuffer(6, 4, 4),
                WrittenBuffer(4, 5, 4),
                WrittenBuffer(5, 6, 4)},
    .threads = {8, 32}};

// table, histogram, first and second peak, luma factor
inline constexpr ShaderDispatchRow kShaderOp58 = {
    .operation = 58,
    .usageBit = 42,
    .constants = {5, 6, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 4), ReadBuffer(4, 2, 4),
                ReadBuffer(2, 3, 4), ReadBuffer(3, 4, 4)},
    .threads = {32, 8}};

// target chroma and luma, source chroma and luma, flesh-tone table, region tables 16 and 32,
// region records, white record
inline constexpr ShaderDispatchRow kShaderOp59 = {
    .operation = 59,
    .usageBit = 42,
    .constants = {9, 10, 8},
    .textures = {{2, SurfaceFormat::R32I}, {3, SurfaceFormat::R32I}},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(5, 2, 4),
                ReadBuffer(4, 3, 4), ReadBuffer(6, 4, 4), ReadBuffer(7, 5, 4)},
    .threads = {8, 8}};

// region tables 16 and 32, region records
inline constexpr ShaderDispatchRow kShaderOp60 = {
    .operation = 60,
    .usageBit = 42,
    .constants = {3, 4, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), ReadBuffer(2, 2, 4)},
    .threads = {8, 8}};

// luma, chroma, target chroma
inline constexpr ShaderDispatchRow kShaderOp141 = {
    .operation = 141,
    .constants = {3, 4, 0xFF},
    .textures = {{0, SurfaceFormat::RGBA8}, {1, SurfaceFormat::RGBA8}},
    .buffers = {WrittenBuffer(2, 0, 4)},
    .threads = {8, 8}};

// --- Detail at several scales: words, and bytes in two buffers, from level to level

// luma, output
inline constexpr ShaderDispatchRow kShaderOp123 = {
    .operation = 123,
    .usageBit = 35,
    .constants = {2, 3, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 1), ReadBuffer(1, 1, 4)},
    .threads = {256, 1}};

// output, words, bytes A and B, luma
inline constexpr ShaderDispatchRow kShaderOp124 = {
    .operation = 124,
    .usageBit = 35,
    .constants = {5, 6, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 1),
                WrittenBuffer(3, 3, 1), ReadBuffer(4, 4, 1)},
    .threads = {256, 1}};

// output, words, bytes A and B, luma, words and bytes A and B of the level before
inline constexpr ShaderDispatchRow kShaderOp125 = {
    .operation = 125,
    .usageBit = 35,
    .constants = {8, 9, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), WrittenBuffer(1, 1, 4), WrittenBuffer(2, 2, 1),
                WrittenBuffer(3, 3, 1), ReadBuffer(4, 4, 1), ReadBuffer(5, 5, 4),
                ReadBuffer(6, 6, 1), ReadBuffer(7, 7, 1)},
    .threads = {256, 1}};

// output, luma, words and bytes A and B of the level before
inline constexpr ShaderDispatchRow kShaderOp126 = {
    .operation = 126,
    .usageBit = 35,
    .constants = {5, 6, 0xFF},
    .buffers = {WrittenBuffer(0, 0, 4), ReadBuffer(1, 1, 1), ReadBuffer(2, 2, 4),
                ReadBuffer(3, 3, 1), ReadBuffer(4, 4, 1)},
    .threads = {256, 1}};

// --- Others

// target, source; a group for each element of 16 bytes
inline constexpr ShaderDispatchRow kShaderOp72 = {
    .operation = 72,
    .constants = {2, 3, 0xFF},
    .textures = {{1, SurfaceFormat::RGBA32I}},
    .buffers = {WrittenBuffer(0, 0, 16, CountRule::WidthHeight)}};

}  // namespace roz
