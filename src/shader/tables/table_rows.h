#pragma once

#include <initializer_list>

#include "platform/types.h"

// Rows that describe the programs of the shader tables; TableData makes the records from them.
namespace roz::shader_tables {

// The vertex programs, the same in every table: the digit is the number of outputs. All but the
// last work out texture positions from the vertex number and constants; the last passes on the
// texture positions that its eight inputs bring.
// clang-format off
enum VertexProgram : u8 {
  kVs1A, kVs1B, kVs1C, kVs1D, kVs1E, kVs2A, kVs2B, kVs2C, kVs2D, kVs3A, kVs3B, kVs3C, kVs4A,
  kVsPassThrough, kVertexProgramCount
};
// clang-format on

// What a pixel program reads besides its inputs.
enum PixelLayout : u8 {
  kStandard,         // textures, one sampler, constants
  kOneTexture,       // one texture, one sampler
  kNoConstants,      // textures, one sampler
  kSamplerTable,     // textures, any number of samplers, constants
  kTwoSamplersOnly,  // textures, two samplers
  kTwoSamplers,      // textures, two samplers, constants
  kConstantsOnly,
  kTwoTextures,  // two textures, two samplers, constants
  kPixelLayoutCount
};

// What a compute program reads and writes.
enum ComputeLayout : u8 {
  kSampled,           // textures, one sampler, writable surfaces, constants
  kSampledToOne,      // the same with one writable buffer
  kSampledScratch,    // the same as kSampled, and scratch memory
  kSampledConverted,  // as kSampled, but only one block of constants
  kSampledPlain,      // as kSampled without constants
  kBuffers,           // writable buffers, two blocks of constants
  kBuffersCb1,        // writable buffers, only the second block of constants
  kTwoConstants,      // textures, samplers, writable surfaces, two blocks of constants
  kComputeLayoutCount
};

struct VertexRow {
  u16 bytes = 0;  // 0: not in this table
  u32 resources = 0;
};

// A graphics operation, as every table has it.
struct GraphicsRow {
  u16 operation = 0;
  VertexProgram vertex = kVs1A;
  u8 inputs = 0, targets = 0;
  PixelLayout layout = kStandard;
  u16 inputControl = 0x2;
  u8 exportGap = 2;  // words between the exports of the first two targets
};

// The pixel program of an operation in one table.
struct PixelRow {
  u16 operation = 0, bytes = 0;
  u32 resources = 0;
  u16 statistics[4] = {};
  bool takesTexturesInline = false;
};

struct SlotList {
  u8 count = 0;
  u8 slots[8] = {};

  constexpr SlotList(std::initializer_list<u8> list) {
    for (u8 slot : list) slots[count++] = slot;
  }
};

// A compute operation in one table. Dispatches bring thread counts of their own.
struct ComputeRow {
  u16 operation = 0, bytes = 0;
  u32 resources = 0;
  u16 threadsX = 0, threadsY = 0;
  u16 localBytes = 0;
  ComputeLayout layout = kSampled;
  SlotList bufferSlots;
  u16 statistics[4] = {};
  u32 control = 0x980;  // without what follows from the other members
  u16 scratchWords = 0;
};

}  // namespace roz::shader_tables
