#include "vp/enhance/cadence_detection_filter.h"

#include <algorithm>
#include <cstring>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/enhance/passes/picture_kernels.h"
#include "vp/processor/field_pairing.h"

namespace roz {

void CadenceDetectionFilter::ReleaseResources(VideoDevice*) {
  for (WorkSurface& results : results_) results.Release();
}

Result CadenceDetectionFilter::CreateResults(VideoDevice* device) {
  constexpr u32 zeros[3] = {};
  for (WorkSurface& results : results_) {
    if (results.Get() != nullptr) continue;
    constexpr ResourceCreateDesc kReadBack = {.heapType = kHeapPreferLocal, .accessKind = 2};
    Result result = results.Ensure(device, 8, 1, ResourceFormat::ARGB8888, kReadBack);
    if (result == kResultOk) result = WriteBuffer(device, results.Get(), 0, zeros, sizeof zeros);
    if (result != kResultOk) {
      ROZ_LOG(kLogCadence);
      ReleaseResources(device);
      return result;
    }
  }
  return kResultOk;
}

Result CadenceDetectionFilter::ProcessField(VideoDevice* device, const PassFieldTable& fields,
                                            bool isOdd) {
  constexpr u32 kFilter = 59, kLeastWidth = 1024, kLeastHeight = 512, kLargest = 1024;
  const FilterProfileScope scope(device, kFilter);
  if (!fields.previous || !fields.current || !fields.next || !fields.afterNext) {
    decision_ = 0;
    return kResultOk;
  }

  const VideoResource& picture = *fields.current->owner;
  const u32 fieldHeight = picture.height / 2;
  const u32 width = (std::max(picture.width, kLeastWidth) + 63) & ~63u;
  const u32 height = (std::max(fieldHeight, kLeastHeight) + 63) & ~63u;
  if (width != width_ || height != height_) {
    ReleaseResources(device);
    isLarge_ = picture.width > kLargest || fieldHeight > kLargest;
    width_ = width;
    height_ = height;
  }

  Result result = CreateResults(device);
  if (result == kResultOk) {
    result = RunPictureKernel(
        device, kCalcDiffAndWave,
        {fields.current->owner, fields.next->owner, fields.afterNext->owner, results_[next_].Get()},
        {u32(isOdd)});
  }
  next_ ^= 1;  // now the one that the last field's kernel wrote
  VideoResource* const last = results_[next_].Get();
  if (result != kResultOk || last->Lock(device, kLockNoFlush) != kResultOk) {
    return kResultOk;  // its work went out with the last field
  }

  u32 words[3];
  u8* const memory = results_[next_].GetPlane()->cpuAddress;
  std::memcpy(words, memory, sizeof words);
  std::memset(memory, 0, sizeof words);  // the kernel only adds
  last->Unlock(device);
  decision_ = ClassifyField({i32(words[2]), i32(words[1]), i32(words[0])});
  return kResultOk;
}

Result CadenceDetectionFilter::ApplyFieldPairing(VideoDevice* device, const PassFieldTable& fields,
                                                 const FloatRect& rect, const FloatPoint* to,
                                                 bool secondField) const {
  return roz::ApplyFieldPairing(device, fields, rect, to, FieldPartner(decision_), weavesOutput_,
                                secondField);
}

}  // namespace roz
