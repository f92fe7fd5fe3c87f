#include <vector>

#include "core/resource/write_buffer.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/pipeline/pass_constants.h"
#include "shader/pipeline/pipeline_rows.h"
#include "vp/enhance/common/work_surface.h"
#include "vp/processor/passes/dispatch_rows.h"

// Dispatches over a grid of blocks, with one block of constants about the grid and one about the
// surfaces.
namespace roz {
namespace {

using enum SurfaceFormat;
using Planes = std::initializer_list<SurfaceBase*>;

constexpr u32 DivideUp(u32 value, u32 unit) { return (value + unit - 1) / unit; }
constexpr u32 RoundUp(u32 value, u32 unit) { return DivideUp(value, unit) * unit; }

// The second block: registers of four words.
class StageRegisters {
 public:
  StageRegisters& Add(u32 index, u32 a, u32 b = 0, u32 c = 0, u32 d = 0) {
    entries_[count_++] = {index, {.u = {a, b, c, d}}};
    return *this;
  }
  // And, in the next one, the steps from one texel to the next
  StageRegisters& AddSize(u32 index, u32 width, u32 height) {
    Add(index, width, height, 1);
    entries_[count_++] = {index + 1, {.f = {1 / f32(width), 1 / f32(height), 1, 0}}};
    return *this;
  }
  std::span<const IndexedEntry> Get() const { return {entries_, count_}; }

 private:
  IndexedEntry entries_[16];
  u32 count_ = 0;
};

// Threads, in blocks, and how many groups of them go.
struct Grid {
  u32 width, height, blockWidth, blockHeight;
  u32 groupsAcross = width / blockWidth, groupsDown = height / blockHeight;

  static Grid FromBlocks(u32 across, u32 down, u32 blockWidth, u32 blockHeight) {
    return {across * blockWidth, down * blockHeight, blockWidth, blockHeight};
  }
};

constexpr ResourceCreateDesc kBlock = {.heapType = 5};

Result Run(const CheckedCall& call, const ShaderDispatchRow& row, const Grid& grid,
           const StageRegisters& registers, Planes surfaces,
           const ResourceCreateDesc& desc = kBlock) {
  PassConstantBlocks constants(call.device);
  Result result = constants.Add(kConstantBlockWords, desc);
  if (result == kResultOk) result = constants.Add(kConstantBlockWords, desc);
  if (result == kResultOk) {
    result = FillPassConstants(call.device, constants.blocks[0], grid.width, grid.height,
                               grid.blockWidth, grid.blockHeight);
  }
  if (result == kResultOk) {
    result = WriteRegisters(call.device, constants.blocks[1], registers.Get());
  }
  if (result != kResultOk) return result;

  std::vector<SurfaceBase*> all(surfaces);
  const bool hasConstantsFirst = row.constants[0] == 0;
  all.insert(hasConstantsFirst ? all.begin() : all.end(),
             {PlaneOf(constants.blocks[0], kFrame, 0), PlaneOf(constants.blocks[1], kFrame, 0)});
  return RunShaderDispatch(call.device, row, all, grid.groupsAcross, grid.groupsDown,
                           call.operation == row.alternative);
}

// --- Copies and transforms

// A group for each 16 bytes of the output.
Result RunStage72(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(1), R8), from(c.GetPlane(1), RGBA32I), to(c.GetPlane(0), RGBA32I);
  return Run(c, kShaderOp72, {from.width, from.height, 1, 1, to.width, to.height},
             StageRegisters().AddSize(0, size.width, size.height).Add(2, 0, 0, 1).Add(3, to.pitch),
             {c.GetPlane(0), c.GetPlane(1)},
             {.heapType = 5, .flags = kCreateHeapGiven | kCreateTilingGiven, .reserved = 1});
}

// Across, then down.
Result RunStage82(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  return Run(c, kShaderOp82, {8, size.height, 8, 8},
             StageRegisters().AddSize(1, size.width, size.height).Add(3, size.width),
             {c.GetPlane(0), c.GetPlane(1)});
}

Result RunStage83(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  return Run(c, kShaderOp83, {2 * size.width, 1, 32, 1},
             StageRegisters().AddSize(1, size.width, size.height).Add(3, size.height),
             {c.GetPlane(0), c.GetPlane(1)});
}

// Four values follow their number.
Result RunStage84(const CheckedCall& c) {
  constexpr u32 kValues = 4;
  if (c.GetWord(0) != kValues) return kResultFailed;
  const u32 records = PlaneSize(c.GetPlane(1), R8).width / 8;
  StageRegisters registers;
  registers.Add(2, records);
  for (u32 i = 0; i < kValues; ++i) registers.Add(3 + i, c.GetWord(1 + i));
  // Four threads take care of sixteen records.
  return Run(c, kShaderOp84, {records / 4, 1, 4, 1}, registers, {c.GetPlane(0), c.GetPlane(1)});
}

Result RunStage104(const CheckedCall& c) {
  const PlaneSize from(c.GetPlane(1), R8), to(c.GetPlane(0), R32I);
  return Run(c, kShaderOp104,
             Grid::FromBlocks(DivideUp(from.width / 2, 32), DivideUp(from.height, 32), 4, 16),
             StageRegisters()
                 .Add(0, PlaneSize(c.GetPlane(1), RGBA32I).pitch)
                 .Add(1, to.pitch, to.pitch * to.height, from.width / 2, from.height),
             {c.GetPlane(0), c.GetPlane(1)});
}

// --- Contrast

constexpr u32 kRowsOfThreads = 128;  // whatever the height

Result RunStage106(const CheckedCall& c) {
  const u32 quads = DivideUp(c.GetWidth(1), 4);
  return Run(c, kShaderOp106, {RoundUp(quads, 32), kRowsOfThreads, 32, 8},
             StageRegisters().AddSize(1, quads, c.GetHeight(1)), {c.GetPlane(1), c.GetPlane(0)});
}

Result RunStage107(const CheckedCall& c) {
  const u32 quads = DivideUp(c.GetWidth(2), 4);
  return Run(c, kShaderOp107, {RoundUp(quads, 32), kRowsOfThreads, 32, 8},
             StageRegisters()
                 .AddSize(2, quads, c.GetHeight(2))
                 .Add(4, PlaneSize(c.GetPlane(0), R32I).pitch),
             {c.GetPlane(2), c.GetPlane(1), c.GetPlane(0), c.GetPlane(3)});
}

// Chroma, with the gain that is given and with one that the program may leave behind; then also by
// the luma.
Result RunStage108Or342(const CheckedCall& c) {
  const u32 quads = ((c.GetWidth(0) & ~1u) + 2) / 4, rows = c.GetHeight(0) / 2;
  const Grid grid = {RoundUp(quads, 32), RoundUp(rows, 8), 32, 8};
  const u32 pitch = PlaneSize(c.GetPlane(1, 1), R32I).pitch;
  WorkSurface gain;
  const Result result = gain.Ensure(c.device, 4, 1, ResourceFormat::XRGB8888, kBlock);
  if (result != kResultOk) return result;
  if (c.operation == kShaderOp108.operation) {
    return Run(c, kShaderOp108, grid,
               StageRegisters().AddSize(0, quads, rows).Add(3, pitch).Add(4, c.GetWord(0)),
               {c.GetPlane(0, 1), c.GetPlane(1, 1), gain.GetPlane()});
  }
  return Run(c, kShaderOp342, grid,
             StageRegisters()
                 .AddSize(0, quads, 2 * rows)
                 .AddSize(2, quads, rows)
                 .Add(5, pitch)
                 .Add(6, c.GetWord(0))
                 .Add(10, c.GetWord(1), c.GetWord(2), c.GetWord(3), c.GetWord(4))
                 .Add(11, c.GetWord(5), c.GetWord(6), c.GetWord(7), c.GetWord(8)),
             {c.GetPlane(0), c.GetPlane(0, 1), c.GetPlane(1, 1), gain.GetPlane()});
}

Result RunStage109(const CheckedCall& c) {
  StageRegisters registers;
  for (u32 i = 0; i < 4; ++i) registers.Add(3 + i, c.GetWord(i));
  return Run(c, kShaderOp109, {256, 1, 256, 1}, registers,
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

// --- Deinterlacing over a window of fields

Result RunStage98Or99(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(2), R32I);
  return Run(c, kShaderOp98Or99,
             Grid::FromBlocks(DivideUp(size.width, 8), DivideUp(size.height, 8), 8, 8),
             StageRegisters()
                 .AddSize(2, size.width, size.height)
                 .Add(4, PlaneSize(c.GetPlane(0), R32I).pitch)
                 .Add(5, c.GetByte(0)),
             {c.GetPlane(2), c.GetPlane(0), c.GetPlane(1)});
}

Result RunStage100Or101(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(0), R32I);
  StageRegisters registers;
  for (u32 index = 6; index <= 14; index += 2) registers.AddSize(index, size.width, size.height);
  registers.Add(16, PlaneSize(c.GetPlane(7), R32I).pitch).Add(17, c.GetWord(0));
  return Run(
      c, kShaderOp100Or101,
      Grid::FromBlocks(DivideUp(size.width, 8), DivideUp(size.height, 8), 8, 8), registers,
      {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4), c.GetPlane(5),
       c.GetPlane(6), c.GetPlane(7), c.GetPlane(8), c.GetPlane(9), c.GetPlane(10)});
}

Result RunStage102(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(2, 1), R32I);
  StageRegisters registers;
  for (u32 index = 2; index <= 6; index += 2) registers.AddSize(index, size.width, size.height);
  registers.Add(8, PlaneSize(c.GetPlane(0, 1), R32I).pitch)
      .Add(9, PlaneSize(c.GetPlane(1), R8).pitch)
      .Add(10, c.GetByte(0));
  return Run(
      c, kShaderOp102, Grid::FromBlocks(DivideUp(size.width, 8), DivideUp(size.height, 8), 8, 8),
      registers,
      {c.GetPlane(2, 1), c.GetPlane(3, 1), c.GetPlane(4, 1), c.GetPlane(1), c.GetPlane(0, 1)});
}

Result RunStage103(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(1), R32I);
  return Run(c, kShaderOp103,
             Grid::FromBlocks(DivideUp(size.width, 16), DivideUp(size.height, 32), 16, 16),
             StageRegisters()
                 .AddSize(1, size.width, size.height)
                 .AddSize(3, size.width, size.height)
                 .Add(5, c.GetByte(0)),
             {c.GetPlane(1), c.GetPlane(2), c.GetPlane(0)});
}

// --- Motion

Result RunStage120Or121(const CheckedCall& c) {
  const PlaneSize from(c.GetPlane(1), R8), to(c.GetPlane(0), R8);
  return Run(
      c, c.operation == kShaderOp120.operation ? kShaderOp120 : kShaderOp121,
      Grid::FromBlocks(DivideUp(from.width, 16), DivideUp(from.height, 4), 16, 4),
      StageRegisters().Add(2, from.width).Add(3, from.height).Add(4, from.pitch).Add(5, to.pitch),
      {c.GetPlane(0), c.GetPlane(1)});
}

Result RunStage122(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  const u32 across = DivideUp(size.width, 16), down = DivideUp(size.height, 16);
  return Run(c, kShaderOp122, Grid::FromBlocks(across, down, 4, 16),
             StageRegisters().Add(8, 0).Add(9, across).Add(10, down).Add(11, size.height),
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

// What programs read of a picture's blocks of 16 by 16 pixels.
struct BlockGridRecord {
  BlockGridRecord(u32 width, u32 height)
      : words{0,
              width,
              height,
              GetAcross(width),
              GetAcross(height),
              GetAcross(width) * GetAcross(height),
              16,
              16,
              0,
              0,
              16,
              16,
              0,
              0,
              1} {}
  static u32 GetAcross(u32 pixels) { return DivideUp(pixels, 16); }

  u32 words[17];
};

Grid GetBlockGrid(u32 width, u32 height) {
  return Grid::FromBlocks(DivideUp(BlockGridRecord::GetAcross(width), 16),
                          DivideUp(BlockGridRecord::GetAcross(height), 4), 16, 4);
}

Result MakeRecord(VideoDevice* device, u32 width, u32 height, WorkSurface* out) {
  const BlockGridRecord record(width, height);
  const Result result =
      out->Ensure(device, std::size(record.words), 1, ResourceFormat::XRGB8888, kBlock);
  if (result != kResultOk) return result;
  return WriteBuffer(device, out->Get(), 0, record.words, sizeof(record.words));
}

Result RunStage133(const CheckedCall& c) {
  WorkSurface record;
  const Result result = MakeRecord(c.device, c.GetWord(0), c.GetWord(1), &record);
  if (result != kResultOk) return result;
  return Run(c, kShaderOp133, GetBlockGrid(c.GetWord(0), c.GetWord(1)), {},
             {c.GetPlane(0), record.GetPlane()});
}

Result RunStage134(const CheckedCall& c) {
  WorkSurface first, second;
  Result result = MakeRecord(c.device, c.GetWord(0), c.GetWord(1), &first);
  if (result == kResultOk) result = MakeRecord(c.device, c.GetWord(2), c.GetWord(3), &second);
  if (result != kResultOk) return result;
  return Run(c, kShaderOp134, GetBlockGrid(c.GetWord(0), c.GetWord(1)), {},
             {c.GetPlane(0), c.GetPlane(1), first.GetPlane(), second.GetPlane()});
}

// --- Noise

constexpr ResourceCreateDesc kNoiseBlock = {.heapType = 5, .flags = 2};

Result RunStage131(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(0), R8);
  return Run(c, kShaderOp131, Grid::FromBlocks(size.width / 64, size.height / 8, 8, 8),
             StageRegisters()
                 .Add(11, size.pitch)
                 .Add(12, size.width / 8)
                 .Add(13, c.GetWord(0), c.GetWord(1), c.GetWord(2), c.GetWord(3)),
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4),
              c.GetPlane(5), c.GetPlane(6), c.GetPlane(7)},
             kNoiseBlock);
}

Result RunStage132(const CheckedCall& c) {
  return Run(c, kShaderOp132, Grid::FromBlocks(PlaneSize(c.GetPlane(0), R8).width / 64, 1, 64, 1),
             StageRegisters().Add(4, c.GetWord(0)),
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)}, kNoiseBlock);
}

constexpr PipelineRow kRows[] = {{72, 2, 0, RunStage72},
                                 {82, 2, 0, RunStage82},
                                 {83, 2, 0, RunStage83},
                                 {84, 2, 20, RunStage84},
                                 {98, 3, 1, RunStage98Or99},
                                 {99, 3, 1, RunStage98Or99},
                                 {100, 11, 4, RunStage100Or101},
                                 {101, 11, 4, RunStage100Or101},
                                 {102, 5, 1, RunStage102, {.twoPlanes = 0b11101}},
                                 {103, 3, 1, RunStage103},
                                 {104, 2, 0, RunStage104},
                                 {106, 2, 0, RunStage106},
                                 {107, 4, 0, RunStage107},
                                 {108, 2, 4, RunStage108Or342, {.twoPlanes = 0b11}},
                                 {109, 4, 16, RunStage109},
                                 {120, 2, 0, RunStage120Or121},
                                 {121, 2, 0, RunStage120Or121},
                                 {122, 5, 0, RunStage122},
                                 {131, 8, 16, RunStage131},
                                 {132, 4, 4, RunStage132},
                                 {133, 1, 8, RunStage133},
                                 {134, 2, 16, RunStage134},
                                 {342, 2, 36, RunStage108Or342, {.twoPlanes = 0b11}}};

}  // namespace

std::span<const PipelineRow> GetPipelineStages() { return kRows; }

}  // namespace roz
