#include "vp/enhance/adaptivity/spectral_analysis.h"

#include <cmath>
#include <numbers>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kWindow = 256;
constexpr u32 kSampleBytes = kWindow * kWindow * sizeof(f32);
constexpr u32 kSpectrumBytes = 256 * sizeof(f32);
constexpr u32 kFactors = 255;

// What a transform of 256 values multiplies with, in four steps of radix 4.
struct Factor {
  f32 real, imaginary;
};
void FillTable(Factor table[kFactors]) {
  for (u32 length = 4; length <= kWindow; length *= 4) {
    for (u32 k = 0; k < length / 4; ++k) {
      for (u32 j = 1; j <= 3; ++j) {
        const f64 angle = 2 * std::numbers::pi * j * k / length;
        *table++ = {f32(std::cos(angle)), f32(-std::sin(angle))};
      }
    }
  }
}

}  // namespace

SpectralAnalysis::SpectralAnalysis()
    : samplePass_(kSamplePicture), transformPass_(kTransformSamples), sumPass_(kSumSpectrum) {}

void SpectralAnalysis::Release(VideoDevice* device) {
  for (WorkSurface& spectrum : spectra_) {
    if (spectrum.Get() != nullptr && spectrum.Get()->locked) spectrum.Get()->Unlock(device);
    spectrum.Release();
  }
  for (WorkSurface* const surface : {&table_, &samples_, &transformed_}) surface->Release();
  for (ShaderPass* const pass : {&samplePass_, &transformPass_, &sumPass_}) pass->Release();
  isReady_ = hasPrevious_ = false;
}

Result SpectralAnalysis::Prepare(VideoDevice* device) {
  if (isReady_) return kResultOk;
  const struct {
    WorkSurface& surface;
    u32 bytes;
  } surfaces[] = {{table_, kFactors * sizeof(Factor)},
                  {spectra_[0], kSpectrumBytes},
                  {spectra_[1], kSpectrumBytes}};
  Result result = kResultOk;
  for (const auto& row : surfaces) {
    if (result != kResultOk) break;
    result = row.surface.Ensure(device, row.bytes, 1, ResourceFormat::X8,
                                {.heapType = kHeapPreferLocal});
  }
  Factor table[kFactors];
  FillTable(table);
  if (result == kResultOk) {
    result = WriteBuffer<Factor>(device, table_.Get(), kLockWriteOnly, table);
  }
  for (WorkSurface& spectrum : spectra_) {
    if (result == kResultOk) result = spectrum.Get()->Lock(device, 0);
    if (result == kResultOk) ClearLockedBuffer(spectrum.Get());
  }
  if (result == kResultOk) result = samplePass_.SetGroups(device, 4, 16, 16, 16);
  if (result == kResultOk) result = transformPass_.SetGroups(device, 128, 1, 64, 1, 1);
  if (result == kResultOk) result = transformPass_.SetConstants(device, {});
  if (result == kResultOk) result = sumPass_.SetGroups(device, 128, 1, 1, 128);
  if (result == kResultOk) result = sumPass_.SetConstants(device, {});
  isReady_ = result == kResultOk;
  if (!isReady_) Release(device);
  return result;
}

Result SpectralAnalysis::Measure(VideoDevice* device, SurfaceBase* luma, const FloatRect& rect,
                                 const f32** previous) {
  *previous = nullptr;
  Result result = Prepare(device);
  for (WorkSurface* const surface : {&samples_, &transformed_}) {
    if (result != kResultOk) break;
    result = surface->EnsureFor(device, *luma->GetResource(), kSampleBytes, 1, ResourceFormat::X8,
                                {.heapType = kHeapPreferLocal});
  }
  if (result == kResultOk) {
    result = samplePass_.SetConstants(device, {{16, luma->GetPitchInFormat(SurfaceFormat::R8)},
                                               {32, TruncateTo<u32>(rect.right - rect.left)},
                                               {48, TruncateTo<u32>(rect.bottom - rect.top)},
                                               {64, kWindow}});
  }
  SurfaceBase *const samples = samples_.GetPlane(), *const transformed = transformed_.GetPlane();
  if (result == kResultOk) result = samplePass_.Run(device, {luma, samples});
  if (result == kResultOk) {
    result = transformPass_.Run(device, {samples, transformed, table_.GetPlane()});
  }
  if (result == kResultOk) result = sumPass_.Run(device, {transformed, spectra_[next_].GetPlane()});
  if (result != kResultOk) {
    ROZ_LOG(kLogHaMnr);
    hasPrevious_ = false;
    return result;
  }
  next_ ^= 1;
  if (hasPrevious_) {
    *previous = reinterpret_cast<const f32*>(spectra_[next_].GetPlane()->cpuAddress);
  }
  hasPrevious_ = true;
  return kResultOk;
}

}  // namespace roz
