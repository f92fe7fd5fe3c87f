/*
 * Starts one shader dispatch for a scaling from NV12. A table row, found by the operation's
 * number, says how the inputs are bound, how many weight tables go along and how much shared
 * memory is asked for; the rest comes from the caller's surfaces and thread counts. Nothing is
 * kept between calls. A row has to agree with the shader it describes, because it settles which
 * slot each input and buffer lands in.
 */
#include "vp/scale/scaler_shaders.h"

#include <algorithm>

#include "shader/operations/shader_dispatch.h"
#include "shader/operations/shader_draw.h"

namespace roz {
namespace {

enum class View : u8 { None, Part, OwnWidth };  // as far as the rectangle goes, or only its rows
enum class Shared : u8 { None, Tile, TileAndMore };

struct ScalerShaderRow {
  u16 operation;
  bool isRgb, chromaFirst;
  View view;
  bool filtersLuma;
  u8 tapTables;  // of weights: across, down, and for four taps
  Shared shared;
};

constexpr ScalerShaderRow kRows[] = {
    {168, false, true, View::Part, false, 2, Shared::Tile},
    {169, false, false, View::Part, false, 3, Shared::TileAndMore},
    {170, false, false, View::Part, false, 3, Shared::TileAndMore},
    {171, false, false, View::OwnWidth, false, 1, Shared::Tile},
    {172, false, false, View::Part, true, 0, Shared::None},
    {173, true, true, View::Part, false, 2, Shared::TileAndMore},
    {174, true, false, View::Part, false, 3, Shared::TileAndMore},
    {175, true, false, View::Part, false, 3, Shared::TileAndMore},
    {176, true, false, View::OwnWidth, false, 1, Shared::Tile},
    {177, true, false, View::Part, true, 0, Shared::None},
    {188, false, false, View::Part, false, 0, Shared::None}};  // luma only

}  // namespace

Result RunScalerShader(VideoDevice* device, u32 operation, const ScalerSurfaces& surfaces,
                       const FloatRect& fromRect, const ScalerThreads& threads) {
  constexpr u32 kHalving = 188, kMatrixFloats = 16;
  const auto* const row = std::ranges::find(kRows, operation, &ScalerShaderRow::operation);
  if (row == std::end(kRows)) return kResultFailed;
  const bool hasChroma = operation != kHalving;

  const auto getInput = [&](SurfaceBase* plane, f32 scale, u32 filter) -> TextureInput {
    // With OwnWidth the width goes out as 0 and only the rows follow the rectangle. Right and
    // bottom are edges, not sizes, so a rectangle that lies further inside the plane is still
    // covered.
    const u32 width = row->view == View::Part ? CountSamples(fromRect.right * scale) : 0;
    return {plane,
            {.filter = filter, .width = width, .height = CountSamples(fromRect.bottom * scale)}};
  };
  TextureInput inputs[] = {
      getInput(surfaces.luma, 1, row->filtersLuma ? kFilterLinear : kFilterPoint),
      getInput(surfaces.chroma, 0.5f, kFilterLinear)};
  // 168 and 173 read chroma from the first slot and luma from the second; each plane's filter and
  // size move along with it.
  if (row->chromaFirst) std::swap(inputs[0], inputs[1]);

  SurfaceBase* const tables[] = {surfaces.horizontalTable, surfaces.verticalTable,
                                 surfaces.fourTapTable};
  // Three tables and the matrix, as 174 and 175 need them, fill all four.
  BufferBinding buffers[4];
  u32 bufferCount = 0;
  // Tables take the slots from 0 in a fixed order and the matrix takes the next free one: slot 2
  // for 173, slot 1 for 176, slot 0 for 177.
  for (; bufferCount < row->tapTables; ++bufferCount) {
    buffers[bufferCount] = {tables[bufferCount], bufferCount, false, 4,
                            row->tapTables == 1 ? 512u : 256u};
  }
  if (row->isRgb) {
    buffers[bufferCount] = {surfaces.matrix, bufferCount, false, 4, kMatrixFloats};
    ++bufferCount;
  }

  // A missing plane becomes a target without a format, so toChroma may be null where one target is
  // used.
  const auto getTarget = [](SurfaceBase* plane, u32 swap) -> ColorTarget {
    return {plane, plane != nullptr ? plane->format : SurfaceFormat::None, kNumberUnorm, swap};
  };
  const ColorTarget targets[] = {getTarget(surfaces.to, row->isRgb),
                                 getTarget(surfaces.toChroma, 0)};
  SurfaceBase* const constants[] = {surfaces.threadBlock, surfaces.parameterBlock};

  // Neighbouring groups of the halving operation share a column.
  const u32 groupWidth = threads.local[0] - (operation == kHalving ? 1 : 0);
  // The row decides how much is asked for, even if the caller's thread layout names more.
  const u32 localBytes = row->shared == Shared::None ? 0
                         : row->shared == Shared::Tile
                             ? threads.sharedBytes
                             : threads.sharedBytes + threads.extraSharedBytes;
  // The divisions truncate, so threads beyond the last full group get none. For 188 with groups 16
  // wide, 1920 threads across make 1920 / 15 = 128 groups.
  return RunShaderDispatch(
      device, {.operation = operation,
               .jobTag = kTagScaler,
               .constants = constants,
               .textures = {inputs, hasChroma ? 2u : 1u},
               .buffers = {buffers, bufferCount},
               .targets = {targets, hasChroma && !row->isRgb ? 2u : 1u},
               .groups = {threads.global[0] / groupWidth, threads.global[1] / threads.local[1], 1},
               .threads = {threads.local[0], threads.local[1]},
               .localBytes = localBytes});
}

}  // namespace roz
