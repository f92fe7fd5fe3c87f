/*
 * Runs the P010 to RGB kernel and keeps what is costly to make between calls. The rectangles and
 * the colour matrix form a request; while it stays the same, the thread layout, the filter
 * coefficients and the matrix buffer are used again. Settings are no part of the request, so they
 * are read afresh on each call and may change without a rebuild.
 */
#include "vp/hdr/p010_converter.h"

#include <algorithm>

#include "capability/debugtext/debug_text.h"
#include "core/resource/resource_create_desc.h"
#include "core/video/color_conversion.h"
#include "core/video/fast_math.h"
#include "core/video/hdr_metadata.h"
#include "vp/scale/filter_table.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {

Result P010ToRGBF16::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect,
                         const ColorConversionMatrix& matrix, const Settings& settings) {
  if (to == nullptr || from == nullptr || !HasExtent(toRect) || !HasExtent(fromRect)) {
    return kResultFailed;
  }
  if (request_.Update(ScalerRequest::Create(device, toRect, fromRect, kFilter4x4, &matrix))) {
    isReady_ = false;
  }
  // isReady_ is set only at the end of this block, so a failure on the way makes the next call
  // build everything again.
  if (!isReady_) {
    constexpr f32 kMostColumns = 1 << 20;  // more than any GPU has room for
    threads_ = HdrThreads(toRect, fromRect, 16, 4);
    // At a ratio of 1 this is 64 + 12 = 76 columns, thus 4,864 tile bytes and 5,120 local bytes;
    // at 2 it is 140 columns and 8,960 bytes. The upper limit keeps the conversion to u32 and the
    // product with 64 in range.
    const f32 columns = std::max(1.0f, threads_.ratios.x) * 64 + 12;
    threads_.tileBytes = u32(std::min(columns, kMostColumns)) * 64;
    threads_.localBytes = threads_.tileBytes + 256;
    Result result = coefficients_.Ensure(device, kCoefficientCount, 1, ResourceFormat::XRGB8888,
                                         {.heapType = kHeapPreferLocal, .accessKind = 2});
    if (result == kResultOk) {
      result = FillCoefficientTable(device, coefficients_.Get(), 4, 128, threads_.ratios.x);
    }
    if (result == kResultOk) result = matrix_.Write(device, request_.matrix);
    if (result != kResultOk) return result;
    isReady_ = true;
  }

  HdrKernelInputs inputs = {.to = to,
                            .from = from,
                            .toRect = toRect,
                            .fromRect = fromRect,
                            .threads = threads_,
                            .coefficients = coefficients_.Get(),
                            .toneTable = settings.toneTableOrNull,
                            .toRgb = matrix_.Get(),
                            .sourceTransfer = settings.transfer,
                            .outputScale = settings.outputScale,
                            .gamma = settings.transfer == 0 ? 2.4f : request_.gamma};
  const HdrMetadataRecord *const stream = settings.streamOrNull, *const display =
                                                                     settings.displayOrNull;
  // The levels mean something only as a full set, so one record alone leaves options as they are.
  // Their order is source maximum, source minimum, display maximum, display minimum.
  if (stream != nullptr && display != nullptr) {
    inputs.options = 1;
    const f32 luminances[] = {stream->maxLuminance, stream->minLuminance, display->maxLuminance,
                              display->minLuminance};
    std::ranges::transform(luminances, inputs.levels, LinearToPq);
  }
  const bool hasTones = settings.toneTableOrNull != nullptr;
  const Result result = LaunchHdrKernel(
      device, hasTones ? HdrKernel::P010ToHalfFloatWithTones : HdrKernel::P010ToHalfFloat, inputs);
  DrawDebugText(device, to, "P010ToRGBF16 HDR", 10, 10, 0xFFFFFFFF, 0x00FF0000);
  return result;
}

}  // namespace roz
