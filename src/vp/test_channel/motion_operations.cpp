#include <algorithm>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/write_buffer.h"
#include "gpu/family/gpu.h"
#include "vp/passes/warp_fuse_pass.h"
#include "vp/processor/stabilisation/histogram_pass.h"
#include "vp/processor/stabilisation/motion_statistics_filter.h"
#include "vp/processor/stabilisation/stabilization_params.h"
#include "vp/test_channel/filter_pass.h"

// What moves between pictures, pictures that are moved, and changes of the scene. The first surface
// is the output.
namespace roz {
namespace {

using enum SurfaceFormat;

// --- Blocks

Result SearchMotion(const OperationCall& c) {
  const std::span pictures = c.surfaces.subspan<1, 2>();
  const i32 level = i32(c.GetWord(0));
  const bool predicts = c.GetWord(1) != 0;
  return c.operation == 74 ? SearchPictures<StatisticsPass>(c.device, c.surfaces[0], pictures,
                                                            level, predicts, false)
                           : SearchPictures<MotionStatisticsFilter>(
                                 c.device, c.surfaces[0], pictures, level, predicts, true);
}

Result ShowBlocks(const OperationCall& c) {
  constexpr u32 kBlock = 32;
  const auto count = [](u32 pixels) {
    return pixels > 2 * kBlock ? (pixels - kBlock) / kBlock : 1;  // the edges have none
  };
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  const u32 across = count(width), down = count(height);
  HistogramPass pass;
  return pass.Render(c.device, c.surfaces[0], c.surfaces[1], nullptr,
                     {0, width, height, across, down, across * down, kBlock, kBlock});
}

// --- Rows and columns. The constants count threads that don't make whole groups

Result SumRows(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  const ThreadGrid counted = {8, size.height, 8, 8};
  return RunFilterPass(c, kSumRows, {1, size.height / 8},
                       ConstantWords().AddSize(16, size.width, size.height).Add(48, size.width),
                       {c.GetPlane(0), c.GetPlane(1)}, &counted);
}

Result SumColumns(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  const ThreadGrid counted = {2 * size.width, 1, 32, 1};
  return RunFilterPass(c, kSumColumns, {size.width / 16},
                       ConstantWords().AddSize(16, size.width, size.height).Add(48, size.height),
                       {c.GetPlane(0), c.GetPlane(1)}, &counted);
}

// Four values follow their number. Four threads take care of sixteen records.
Result FindFrameEdges(const OperationCall& c) {
  constexpr u32 kValues = 4;
  if (c.GetWord(0) != kValues) return kResultFailed;
  const u32 records = PlaneSize(c.GetPlane(1), R8).width / 8;
  const ThreadGrid counted = {records / 4, 1, 4, 1};
  return RunFilterPass(c, kFindFrameEdges, {records / 16},
                       {{32, records},
                        {48, c.GetWord(1)},
                        {64, c.GetWord(2)},
                        {80, c.GetWord(3)},
                        {96, c.GetWord(4)}},
                       {c.GetPlane(0), c.GetPlane(1)}, &counted);
}

// --- Vectors

Result FindDetails(const OperationCall& c) {
  const PlaneSize from(c.GetPlane(1), R8), to(c.GetPlane(0), R8);
  return RunFilterPass(c, c.operation == kFindDetails.operation ? kFindDetails : kSmoothDetails,
                       {DivideUp(from.width, 16), DivideUp(from.height, 4)},
                       {{32, from.width}, {48, from.height}, {64, from.pitch}, {80, to.pitch}},
                       {c.GetPlane(0), c.GetPlane(1)});
}

Result RefineVectors(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  const u32 across = DivideUp(size.width, 16), down = DivideUp(size.height, 16);
  return RunFilterPass(c, kRefineVectors, {across, down},
                       {{144, across}, {160, down}, {176, size.height}},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

// What programs read of a picture's blocks of 16 by 16 pixels.
Result MakeRecord(VideoDevice* device, u32 width, u32 height, WorkSurface* out) {
  const u32 across = DivideUp(width, 16), down = DivideUp(height, 16);
  const u32 words[17] = {0,  width, height, across, down, across * down, 16, 16, 0, 0,
                         16, 16,    0,      0,      1};
  const Result result = out->Ensure(device, std::size(words), 1, ResourceFormat::XRGB8888,
                                    {.heapType = kHeapPreferLocal});
  if (result != kResultOk) return result;
  return WriteBuffer(device, out->Get(), 0, words, sizeof(words));
}

PassGroups GetBlockGroups(const OperationCall& c) {
  return {DivideUp(DivideUp(c.GetWord(0), 16), 16), DivideUp(DivideUp(c.GetWord(1), 16), 4)};
}

Result StartPrediction(const OperationCall& c) {
  WorkSurface record;
  const Result result = MakeRecord(c.device, c.GetWord(0), c.GetWord(1), &record);
  if (result != kResultOk) return result;
  return RunFilterPass(c, kStartPrediction, GetBlockGroups(c), {},
                       {c.GetPlane(0), record.GetPlane()});
}

Result PredictVectors(const OperationCall& c) {
  WorkSurface first, second;
  Result result = MakeRecord(c.device, c.GetWord(0), c.GetWord(1), &first);
  if (result == kResultOk) result = MakeRecord(c.device, c.GetWord(2), c.GetWord(3), &second);
  if (result != kResultOk) return result;
  return RunFilterPass(c, kPredictVectors, GetBlockGroups(c), {},
                       {c.GetPlane(0), c.GetPlane(1), first.GetPlane(), second.GetPlane()});
}

// --- Pictures that are moved

constexpr WarpTransform kStandstill = {.rows = {{1, 0, 0, 0}, {0, 1, 0, 0}}};

FloatRect GetPictureRect(const OperationCall& c, u32 plane) {
  const f32 scale = plane == 0 ? 1 : 0.5f;
  return {0, 0, f32(c.GetWidth(1)) * scale, f32(c.GetHeight(1)) * scale};
}

// 79 goes with several pictures, of which it takes the first.
Result Warp(const OperationCall& c) {
  constexpr u32 kLuma = 76, kChroma = 77;
  const u32 plane = c.operation == kLuma ? 0 : 1;
  const auto pass = CreateWarpFusePass(*c.device->shell->gpu);
  if (pass == nullptr) return kResultFailed;
  return pass->WarpQuad(c.device,
                        {.operation = plane == 0 ? kLuma : kChroma,
                         .to = c.GetPlane(0, plane),
                         .from = c.GetPlane(1, plane),
                         .transform = &kStandstill,
                         .rect = GetPictureRect(c, plane),
                         .borderColor = {plane == 0 ? 16 / 255.0f : 0.5f, 0.5f, 0.5f, 0.5f}});
}

// The last surface holds the weights. Missing pictures repeat the last one.
Result Fuse(const OperationCall& c) {
  constexpr u32 kPictures = 7, kOrder[kPictures] = {0, 1, 2, 3, 4, 5, 6};
  const u32 plane = c.operation == 81 || c.operation == 195 ? 1 : 0;
  const u32 last = u32(c.surfaces.size()) - 1;
  SurfaceBase* pictures[kPictures];
  WarpTransform transforms[kPictures];
  for (u32 i = 0; i < kPictures; ++i) {
    pictures[i] = c.GetPlane(std::min(i + 1, last - 1), plane);
    transforms[i] = kStandstill;
  }
  const bool isWeighted = c.operation == 80 || c.operation == 81;
  const WarpFusion fusion = {.operation = c.operation,
                             .to = c.GetPlane(0, plane),
                             .frames = pictures,
                             .transforms = transforms,
                             .order = kOrder,
                             .rect = GetPictureRect(c, plane),
                             .overlay = c.GetPlane(last, plane),
                             .offset = {8, 8},
                             .usesKernel = !isWeighted,
                             .weight = isWeighted ? 1.0f : 0.0f,
                             .weightFactor = isWeighted ? 1.0f : 0.0f};
  const auto pass = CreateWarpFusePass(*c.device->shell->gpu);
  if (pass == nullptr) return kResultFailed;
  return isWeighted ? pass->FuseWeighted(c.device, fusion) : pass->Fuse(c.device, fusion);
}

// --- Changes of the scene

Result MeasureRegions(const OperationCall& c) {
  constexpr u32 kSide = 3;
  const u32 quads = c.GetWidth(1) / 4, height = c.GetHeight(1);
  const bool isWide = c.GetPlane(1)->format == R16;
  return RunFilterPass(c, isWide ? kCountWideRegionLevels : kCountRegionLevels,
                       {DivideUp(quads / kSide, 32), 16, 3},
                       ConstantWords()
                           .AddSize(16, quads, height)
                           .Add(48, quads / kSide)
                           .Add(64, height / kSide)
                           .Add(80, kSide),
                       {c.GetPlane(1), c.GetPlane(0)});
}

Result CompareRegions(const OperationCall& c) {
  return RunFilterPass(c, kCompareRegions, {9, 3}, {},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

constexpr OperationRow kRows[] = {{74, 3, 8, SearchMotion},
                                  {75, 2, 0, ShowBlocks},
                                  {76, 2, 0, Warp},
                                  {77, 2, 0, Warp, {.twoPlanes = 0b11}},
                                  {78, 3, 0, Fuse, {.mostSurfaces = 9}},
                                  {79, 3, 0, Warp, {.twoPlanes = 0b11, .mostSurfaces = 9}},
                                  {80, 3, 0, Fuse, {.mostSurfaces = 9}},
                                  {81, 3, 0, Fuse, {.twoPlanes = 0x1FF, .mostSurfaces = 9}},
                                  {82, 2, 0, SumRows},
                                  {83, 2, 0, SumColumns},
                                  {84, 2, 20, FindFrameEdges},
                                  {85, 3, 8, SearchMotion},
                                  {120, 2, 0, FindDetails},
                                  {121, 2, 0, FindDetails},
                                  {122, 5, 0, RefineVectors},
                                  {133, 1, 8, StartPrediction},
                                  {134, 2, 16, PredictVectors},
                                  {158, 2, 0, MeasureRegions},
                                  {159, 5, 0, CompareRegions},
                                  {194, 3, 0, Fuse, {.mostSurfaces = 9}},
                                  {195, 3, 0, Fuse, {.twoPlanes = 0x1FF, .mostSurfaces = 9}}};

}  // namespace

std::span<const OperationRow> GetMotionOperations() { return kRows; }

}  // namespace roz
