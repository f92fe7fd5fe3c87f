/*
 * Applies a gamma to a picture of two planes, luma and chroma, by taking it to RGB and back in one
 * kernel. Apply builds the two colour matrices, Update puts each into a small buffer of its own
 * and skips the write while the values stay the same, and LaunchGamma hands planes and buffers to
 * the kernel. The buffers stay with the GammaPass from their first Update until ReleaseResources,
 * which needs the device to destroy them.
 */
#include "vp/steps/gamma_pass.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/write_buffer.h"
#include "core/video/color_conversion.h"
#include "core/video/stream_desc.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kGamma = 27;

SurfaceBase* GetPlane(PlaneRef ref) {
  SurfacePlanes* const frame =
      ref.resource != nullptr ? ref.resource->GetPlaneSet(kFrame) : nullptr;
  return frame != nullptr ? frame->GetPlane(ref.plane) : nullptr;
}

}  // namespace

Result LaunchGamma(VideoDevice* device, PlaneRef fromLuma, PlaneRef fromChroma,
                   VideoResource* toRgb, VideoResource* fromRgb, f32 gamma, PlaneRef toLuma,
                   PlaneRef toChroma) {
  constexpr KnvImageFormat kWords = {kKnvOrderR, kKnvUint32};
  // The target's luma gives the size of the dispatch, so it has to exist before anything is bound.
  const SurfaceBase* const luma = GetPlane(toLuma);
  if (luma == nullptr) return kResultFailed;
  KernelLauncher launch(device, kGamma);
  launch.Image(fromLuma.resource, fromLuma.plane, kWords);
  launch.Image(fromChroma.resource, fromChroma.plane, kWords);
  launch.Buffer(toRgb, 0);
  launch.Buffer(fromRgb, 0);
  AddValues(launch, gamma);
  launch.Image(toLuma.resource, toLuma.plane, kWords);
  launch.Image(toChroma.resource, toChroma.plane, kWords);

  const auto roundUp = [](u32 value) { return RoundUp(value, 8); };
  // An item takes one word across, four bytes of luma, and two lines down, which share one line of
  // chroma. 1920 x 1080 gives 480 x 540 items, rounded up to 480 x 544 for the groups of 8 x 8.
  const u32 global[] = {roundUp(luma->GetWidthInFormat(SurfaceFormat::R32I)),
                        roundUp(luma->height / 2)};
  const u32 local[] = {8, 8};
  if (launch.Run(2, global, local)) return kResultOk;
  ROZ_LOG(kLogGamma);
  return kResultFailed;
}

void GammaPass::ReleaseResources(VideoDevice* device) {
  // The reset also clears isWritten, so a buffer created later is written even when the rows are
  // the same.
  for (Matrix* const matrix : {&toRgb_, &fromRgb_}) {
    if (matrix->buffer != nullptr) device->DestroyResource(matrix->buffer);
    *matrix = {};
  }
}

Result GammaPass::Update(VideoDevice* device, Matrix* matrix, const f32 rows[12]) {
  if (matrix->buffer == nullptr) {
    // Twelve pixels of four bytes make the 48 bytes that twelve floats need.
    const Result result = device->CreateResource(&matrix->buffer, 12, 1, ResourceFormat::XRGB8888,
                                                 {.heapType = kHeapPreferSecondAgp});
    if (result != kResultOk) return result;
  }
  if (matrix->isWritten && std::equal(rows, rows + 12, matrix->rows)) return kResultOk;
  const Result result =
      WriteBuffer(device, matrix->buffer, kLockWriteOnly, rows, sizeof(matrix->rows));
  // After a failed write isWritten is false, so the next call writes again although the rows are
  // already noted.
  matrix->isWritten = result == kResultOk;
  std::copy_n(rows, 12, matrix->rows);
  return result;
}

Result GammaPass::Apply(VideoDevice* device, VideoResource* from, f32 gamma,
                        const StreamDesc& stream, VideoResource* to) {
  const SampleDesc* const sample = stream.GetStream(stream.mainIndex);
  if (sample == nullptr || sample->surface == nullptr) return kResultFailed;
  // What users adjust comes later, when the picture is composed.
  const ColorSpace colors = CompleteColors(sample->format.color, *sample->surface);
  const ColorConversionMatrix forward(device, FindColorMatrix(colors, kUsualRgb), nullptr, false,
                                      false);
  // The inverse is chosen by the matrix that forward really uses, so the way back matches the way
  // there.
  const ColorConversionMatrix reverse(device, InverseColorMatrixId(forward.matrixId), nullptr,
                                      false, false);
  f32 rows[12];
  forward.GetWithScaledOffsets(rows);
  Result result = Update(device, &toRgb_, rows);
  if (result == kResultOk) {
    const f32* const m = reverse.m;  // offsets, then what blue, green and red add
    // Each row becomes red, green, blue, offset; the second, for example, is m[10], m[7], m[4],
    // m[1].
    const f32 reverseRows[] = {m[9], m[6], m[3],  m[0], m[10], m[7],
                               m[4], m[1], m[11], m[8], m[5],  m[2]};
    result = Update(device, &fromRgb_, reverseRows);
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogGamma);
    return result;
  }
  return LaunchGamma(device, {from, 0}, {from, 1}, toRgb_.buffer, fromRgb_.buffer, gamma, {to, 0},
                     {to, 1});
}

}  // namespace roz
