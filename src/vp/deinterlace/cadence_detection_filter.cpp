#include "vp/deinterlace/cadence_detection_filter.h"

#include <cstring>

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {

void CadenceDetectionFilter::ReleaseResources(VideoDevice*) {
  for (WorkSurface& results : results_) results.Release();
}

Result CadenceDetectionFilter::ProcessField(VideoDevice* device, const PassFieldTable& fields,
                                            bool isOdd) {
  DecideField(device, fields, isOdd);
  return kResultOk;
}

Result CadenceDetectionFilter::CreateResources(VideoDevice* device, const VideoResource&, u32,
                                               u32) {
  constexpr ResourceCreateDesc kReadBack = {.heapType = kHeapPreferLocal, .accessKind = 2};
  constexpr u32 zeros[3] = {};
  for (WorkSurface& results : results_) {
    if (results.Get() != nullptr) continue;
    Result result = results.Ensure(device, 8, 1, ResourceFormat::ARGB8888, kReadBack);
    if (result == kResultOk) result = WriteBuffer(device, results.Get(), 0, zeros, sizeof zeros);
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

Result CadenceDetectionFilter::MeasureField(VideoDevice* device, const PassFieldTable& fields,
                                            bool isOdd, u32 turn) {
  return RunPictureKernel(
      device, kCalcDiffAndWave,
      {fields.current->owner, fields.next->owner, fields.afterNext->owner, results_[turn].Get()},
      {u32(isOdd)});
}

Result CadenceDetectionFilter::ReadMeasures(VideoDevice* device, const VideoResource&, u32 turn,
                                            Measures* measures) {
  VideoResource* const results = results_[turn].Get();
  const Result result = results->Lock(device, kLockNoFlush);  // its work went out long ago
  if (result != kResultOk) return result;
  i32 words[3];
  u8* const memory = results_[turn].GetPlane()->cpuAddress;
  std::memcpy(words, memory, sizeof words);
  std::memset(memory, 0, sizeof words);  // the kernel only adds
  results->Unlock(device);
  *measures = {words[2], words[1], words[0]};
  return kResultOk;
}

}  // namespace roz
