/*
 * Runs compute shaders on whole planes for operations 189 to 193 and 198. GetPlaneOperations hands
 * out the table that ties an operation number to its handler, and a handler takes its surfaces and
 * parameters from the PipelineCall. ConvertPlanes and FilterLuma first write a dispatch header
 * into a constant block and start a shader only if that went well, while FillHalf just forwards
 * two planes. The first failure ends the work and is returned.
 */
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/pipeline/pass_constants.h"
#include "vp/enhance/common/shader_pass.h"
#include "vp/operations/operation_row.h"
#include "vp/passes/plane_shaders.h"

// Passes on whole planes. The first surface is the output.
namespace roz {
namespace {

// Luma, then chroma: into planes of their own, or both into packed pixels.
Result ConvertPlanes(const PipelineCall& call) {
  // 189 is the program for both planes. 190 and 191 lead to the same pair of passes, 190 for luma
  // and then 191 for chroma, whichever of the two was called.
  constexpr u32 kPlanes = 189, kPackedLuma = 190, kPackedChroma = 191;
  using enum SurfaceFormat;
  const bool isPacked = call.operation != kPlanes;
  const VideoResource& from = *call.surfaces[1];
  SurfaceBase* const toLuma = call.GetPlane(0);
  // A packed target without a second plane takes both passes in its first one.
  SurfaceBase* const toChroma =
      isPacked && call.GetPlane(0, 1) == nullptr ? toLuma : call.GetPlane(0, 1);
  PassConstantBlocks grid(call.device);
  Result result = grid.Add();
  if (result == kResultOk) {
    // The grid follows the size of the input picture, and both passes share it.
    result = WriteDispatchHeader(call.device, grid.blocks[0], from.width, from.height);
  }
  SurfaceBase* const threads = PlaneOf(grid.blocks[0], kFrame, 0);
  if (result == kResultOk) {
    result = RunPlaneShader(call.device, isPacked ? kPackedLuma : kPlanes, toLuma,
                            isPacked ? RGBA8 : R8, call.GetPlane(1), R8, threads);
  }
  if (result == kResultOk) {
    result = RunPlaneShader(call.device, isPacked ? kPackedChroma : kPlanes, toChroma,
                            isPacked ? RGBA8 : RG8, call.GetPlane(1, 1), RG8, threads);
  }
  return result;
}

Result FillHalf(const PipelineCall& call) {
  return RunHalfHeightPlaneShader(call.device, call.GetPlane(0), call.GetPlane(1));
}

// The parameters: modes, strength of the detail, and the difference that counts as noise.
Result FilterLuma(const PipelineCall& call) {
  constexpr u32 kGroupWidth = 32, kGroupHeight = 8, kRows = 128;
  // An element is four samples wide. A width of 1900 gives 475 elements, rounded up to 480 so that
  // groups of 32 cover the row; the constants still carry the exact 475.
  const u32 elements = call.surfaces[1]->width / 4;
  const u32 width = RoundUp(elements, kGroupWidth);
  // Words 192 and 196 are slope and offset of a line that is 0.1 at a difference of 1.5 and 1.0 at
  // parameter 2. With 10.5 the step is 0.9 / 9 = 0.1, so the slope is 25.5 and the offset -0.05.
  // The factor 255 fits differences given on a scale of 0 to 1.
  const f32 perStep = 0.9f / (call.GetFloat(2) - 1.5f);
  const ConstantWord words[] = {{184, elements},
                                {188, call.surfaces[1]->height},
                                {192, perStep * 255},
                                {196, 0.1f - perStep * 1.5f},
                                {200, 0.1f},
                                {208, call.GetFloat(1)},
                                {212, 40.0f / 255},
                                {216, 50.0f / 255},
                                {220, 1.0f},
                                {224, 0.12f},
                                {228, 0.15f},
                                {232, 0.15f},
                                {240, call.GetWord(0)},
                                {244, 2u},
                                {248, 1u}};
  PassConstantBlocks grid(call.device);
  ConstantBlock constants;
  Result result = grid.Add();
  if (result == kResultOk) {
    result = WriteDispatchHeader(call.device, grid.blocks[0], width, kRows,
                                 {.groupWidth = kGroupWidth, .groupHeight = kGroupHeight});
  }
  if (result == kResultOk) result = constants.Write(call.device, words);
  if (result != kResultOk) return result;
  // 193 and 198 share this setup; the operation number passed on here is what tells them apart.
  return RunDualPlaneShader(call.device, call.operation,
                            {.to = call.GetPlane(0),
                             .toHistory = call.GetPlane(6),
                             .from = call.GetPlane(1),
                             .fromHistory = call.GetPlane(2),
                             .curve = call.GetPlane(3),
                             .previousHistogram = call.GetPlane(5),
                             .histogram = call.GetPlane(4),
                             .threads = PlaneOf(grid.blocks[0], kFrame, 0),
                             .constants = constants.GetPlane()});
}

// The numbers must cover what the handler reads: FilterLuma uses surfaces 0 to 6, which makes 7,
// and parameter words 0 to 2, which makes 12 bytes.
constexpr OperationRow kRows[] = {{189, 2, 0, ConvertPlanes}, {190, 2, 0, ConvertPlanes},
                                  {191, 2, 0, ConvertPlanes}, {192, 2, 0, FillHalf},
                                  {193, 7, 12, FilterLuma},   {198, 7, 12, FilterLuma}};

}  // namespace

std::span<const OperationRow> GetPlaneOperations() { return kRows; }

}  // namespace roz
