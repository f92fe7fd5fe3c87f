/*
 * Compares the fields of interlaced video and builds full frames from them. The table leads from
 * an operation number to a function, which either draws, runs a filter pass or fills a
 * PassSurfaceSet for a deinterlacing kernel. Flags arrive as single bytes, among them which field
 * is meant. Deinterlace is the one function that also writes to the parameters, to tell the caller
 * about kernels.
 */
#include "core/device/video_device.h"
#include "shader/operations/field_difference_draws.h"
#include "shader/operations/surface_draws.h"
#include "vp/deinterlace/deinterlace_kernels.h"
#include "vp/test_channel/field_pass.h"
#include "vp/test_channel/filter_pass.h"

// Fields: how they differ, and frames out of them. The first surface is the output.
namespace roz {
namespace {

using enum SurfaceFormat;

// --- Differences

Result CompareFields(const OperationCall& c) {
  // Any byte other than zero counts as true, for both flags.
  return MapFieldDifferences(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                             c.GetPlane(4), {c.GetByte(0) != 0, c.GetByte(1) != 0});
}

Result ReduceDifferences(const OperationCall& c) {
  // The size is that of the source, since the output holds a reduced result.
  const u32 width = c.GetWidth(1), height = c.GetHeight(1);
  if (c.operation == 7) {
    return FindGreatestOfBlocks(c.device, c.GetPlane(0), c.GetPlane(1), width, height);
  }
  if (c.operation == 8) {
    return MarkBlocksAboveLevel(c.device, c.GetPlane(0), c.GetPlane(1), width, height);
  }
  // Operation 6 chooses its kind of result by the format of the output: XRGB8888 gets numbers and
  // NV12 the other form. Any other format fails before anything is drawn.
  const ResourceFormat format = c.surfaces[0]->format;
  const bool toNumbers = format == ResourceFormat::XRGB8888;
  if (!toNumbers && format != ResourceFormat::NV12) return kResultFailed;
  return SumBlocks(c.device, c.GetPlane(0), c.GetPlane(1), width, height, toNumbers);
}

// --- Two fields, or one

Result Weave(const OperationCall& c) {
  Result result = kResultOk;
  for (u32 plane = 0; plane < 2 && result == kResultOk; ++plane) {
    // Taken anew for each plane, because chroma has a size of its own. The row demands two planes
    // of all three surfaces, so both rounds find theirs.
    const FloatRect rect = c.GetWhole(0, plane);
    result = WeaveFields(c.device, c.GetPlane(0, plane), c.GetPlane(1, plane), c.GetPlane(2, plane),
                         rect, rect);
  }
  return result;
}

Result DoubleLines(const OperationCall& c) {
  const bool isOdd = c.GetByte(0) != 0;
  PassSurfaceSet set;
  // There is no field before or after, so those places get null and the frame comes from one field
  // alone.
  FillFieldSurfaces(&set, c.surfaces[0], nullptr, c.surfaces[1], nullptr, 0, isOdd);
  // Must come before the reference below, which would otherwise be made from a null pointer.
  if (set.surfaces[0] == nullptr) return kResultFailed;
  const SurfaceBase& first = *set.surfaces[0];
  return DeinterlaceOclPass(DeinterlaceKernel::Bob)
      .Render(c.device, set, FloatRect::FromSize(first.width, first.height), {}, isOdd);
}

// --- By what moves

// The way that videos go.
Result Deinterlace(const OperationCall& c) {
  constexpr u32 kUsesKernels = 2;
  // These three have rows with 3 parameter bytes, so the byte at index 2 exists. Operations 5, 28
  // and 70 have rows that promise only 2 bytes, and writing there could pass their end.
  const bool reports = c.operation == 1 || c.operation == 3 || c.operation == 22;
  if (reports && c.device->GetSettingValue(kSetting_EnableOCLShaders) == 1) {
    // Written into the caller's own parameters before the pass starts, so it stays set even if the
    // pass fails. With another setting the byte keeps its value.
    reinterpret_cast<u8*>(c.parameters)[kUsesKernels] = 1;
  }
  return RunFieldPass(c.device, c.operation, c.surfaces, c.GetByte(0) != 0, c.GetByte(1) != 0);
}

// One kernel: the output, the previous field, this and the next one, the motion map and the new
// one.
Result DeinterlaceWithKernel(const OperationCall& c) {
  constexpr u32 kChromaOperation = 344, kMapOperation = 345;
  const bool isOdd = c.GetByte(0) != 0, isChroma = c.operation == kChromaOperation;
  const std::span<VideoResource* const> s = c.surfaces;
  PassSurfaceSet set;
  // The flag becomes the index: 1 for chroma and 0 for the two operations on luma.
  set.planeIndex = isChroma;
  FillFieldSurfaces(&set, s[0], s[1], s[2], s[3], isChroma, isOdd);
  // The maps follow the field surfaces, of which chroma has more places. They take slots 8 to 10
  // for chroma and 5 to 7 otherwise.
  SurfaceBase** const maps = set.surfaces + (isChroma ? 8 : 5);
  // The existing motion map fills the first and third of these slots, with the new one between
  // them. This comes after FillFieldSurfaces, so the maps are what the kernel finds there.
  maps[0] = maps[2] = c.GetPlane(4);
  maps[1] = c.GetPlane(5);
  if (set.surfaces[0] == nullptr) return kResultFailed;
  // Operation 344 is chroma, 345 the motion map, and 346 is what remains.
  const DeinterlaceKernel kernel = isChroma                       ? DeinterlaceKernel::Ma2Chroma
                                   : c.operation == kMapOperation ? DeinterlaceKernel::MotionMap
                                                                  : DeinterlaceKernel::Caf7y;
  const SurfaceBase& first = *set.surfaces[0];
  return DeinterlaceOclPass(kernel).Render(
      c.device, set, FloatRect::FromSize(first.width, first.height), {}, isOdd);
}

// --- Over a window of fields

Result FindGradients(const OperationCall& c) {
  // Measured as R32I, one element is four bytes. For 1920 bytes by 540 lines that is 480 by 540,
  // or 60 by 68 groups of 8 by 8.
  const PlaneSize size(c.GetPlane(2), R32I);
  return RunFilterPass(c, kFindFieldGradients, {DivideUp(size.width, 8), DivideUp(size.height, 8)},
                       ConstantWords()
                           .AddSize(32, size.width, size.height)
                           .Add(64, PlaneSize(c.GetPlane(0), R32I).pitch)
                           .Add(80, u32(c.GetByte(0))),
                       {c.GetPlane(2), c.GetPlane(0), c.GetPlane(1)});
}

Result InterpolateLuma(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(0), R32I);
  ConstantWords words;
  // Writes the same size five times, at 96, 128, 160, 192 and 224. The words after it start at
  // 256, so another round would overwrite them.
  for (u32 offset = 96; offset <= 224; offset += 32) words.AddSize(offset, size.width, size.height);
  words.Add(256, PlaneSize(c.GetPlane(7), R32I).pitch).Add(272, c.GetWord(0));
  return RunFilterPass(
      c, kInterpolateFieldLuma, {DivideUp(size.width, 8), DivideUp(size.height, 8)}, words,
      {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4), c.GetPlane(5),
       c.GetPlane(6), c.GetPlane(7), c.GetPlane(8), c.GetPlane(9), c.GetPlane(10)});
}

Result InterpolateChroma(const OperationCall& c) {
  // Chroma of surface 2 sets the size for the whole pass, so the planes beside it have to match.
  const PlaneSize size(c.GetPlane(2, 1), R32I);
  ConstantWords words;
  // Three equal sizes, at 32, 64 and 96, with the next word at 128.
  for (u32 offset = 32; offset <= 96; offset += 32) words.AddSize(offset, size.width, size.height);
  // The two pitches use different units: four bytes for the chroma of surface 0 and single bytes
  // for surface 1.
  words.Add(128, PlaneSize(c.GetPlane(0, 1), R32I).pitch)
      .Add(144, PlaneSize(c.GetPlane(1), R8).pitch)
      .Add(160, u32(c.GetByte(0)));
  return RunFilterPass(
      c, kInterpolateFieldChroma, {DivideUp(size.width, 8), DivideUp(size.height, 8)}, words,
      {c.GetPlane(2, 1), c.GetPlane(3, 1), c.GetPlane(4, 1), c.GetPlane(1), c.GetPlane(0, 1)});
}

Result CompareWindow(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R32I);
  // A group covers 16 by 32 elements here, not 8 by 8 as in the passes above: 480 by 540 elements
  // need 30 by 17 groups. Surfaces 1 and 2 are described by the same size, taken from surface 1.
  return RunFilterPass(c, kCompareFields, {DivideUp(size.width, 16), DivideUp(size.height, 32)},
                       ConstantWords()
                           .AddSize(16, size.width, size.height)
                           .AddSize(48, size.width, size.height)
                           .Add(80, u32(c.GetByte(0))),
                       {c.GetPlane(1), c.GetPlane(2), c.GetPlane(0)});
}

// The third number counts bytes, not words, so 3 leaves room for two flags and the byte that
// Deinterlace writes. In 0b11101 for operation 102 the clear bit is surface 1, the only one there
// used without chroma. Pairs such as 98 and 99 share a function and a program.
constexpr OperationRow kRows[] = {{1, 6, 3, Deinterlace, {.takesFields = true}},
                                  {3, 6, 3, Deinterlace, {.takesFields = true}},
                                  {5, 2, 2, Deinterlace, {.takesFields = true}},
                                  {6, 2, 0, ReduceDifferences},
                                  {7, 2, 0, ReduceDifferences},
                                  {8, 2, 0, ReduceDifferences},
                                  {9, 5, 2, CompareFields},
                                  {22, 6, 3, Deinterlace, {.takesFields = true}},
                                  {28, 3, 2, Deinterlace, {.takesFields = true}},
                                  {44, 3, 0, Weave, {.twoPlanes = 0b111}},
                                  {70, 5, 2, Deinterlace, {.takesFields = true}},
                                  {98, 3, 1, FindGradients},
                                  {99, 3, 1, FindGradients},
                                  {100, 11, 4, InterpolateLuma},
                                  {101, 11, 4, InterpolateLuma},
                                  {102, 5, 1, InterpolateChroma, {.twoPlanes = 0b11101}},
                                  {103, 3, 1, CompareWindow},
                                  {343, 2, 1, DoubleLines, {.takesFields = true}},
                                  {344, 6, 1, DeinterlaceWithKernel, {.takesFields = true}},
                                  {345, 6, 1, DeinterlaceWithKernel, {.takesFields = true}},
                                  {346, 6, 1, DeinterlaceWithKernel, {.takesFields = true}}};

}  // namespace

// Refers to a table with static storage, so callers may keep the span.
std::span<const OperationRow> GetFieldOperations() { return kRows; }

}  // namespace roz
