#include <algorithm>
#include <cmath>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "compute/surface_views.h"
#include "core/device/job_tags.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/processor/contrast/dynamic_contrast_filter.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kBins = 256;
constexpr u32 kGenerateDcLut = 103;  // kernel

// A buffer that the CPU sees, for as long as this lives; one that is locked already stays so.
class MappedBuffer {
 public:
  MappedBuffer(VideoDevice* device, VideoResource* buffer, u32 lockFlags)
      : device_(device), buffer_(buffer), isLockedHere_(!buffer->locked) {
    if (isLockedHere_) result_ = buffer->Lock(device, lockFlags);
    if (result_ != kResultOk) ROZ_LOG(kLogContrast);
  }
  ~MappedBuffer() {
    if (isLockedHere_ && result_ == kResultOk) buffer_->Unlock(device_);
  }
  MappedBuffer(const MappedBuffer&) = delete;

  Result GetResult() const { return result_; }
  template <typename T>
  T* Get() const {
    return reinterpret_cast<T*>(GetFramePlane(buffer_, 0)->cpuAddress);
  }

 private:
  VideoDevice* const device_;
  VideoResource* const buffer_;
  const bool isLockedHere_;
  Result result_ = kResultOk;
};

}  // namespace

Result DynamicContrastFilter::AnalyzeHistogram(VideoDevice* device, VideoResource* histogram,
                                               VideoResource* lut, f32& gain, SurfaceBase* gainOut,
                                               f32 amount, u32 left, u32 top, bool forceCpu) {
  constexpr u32 kOnCpu = 2;
  if (histogram == nullptr || lut == nullptr) return kResultFailed;
  const CapManager* const manager = device->GetCapManager();
  const u32 modes =
      manager != nullptr ? manager->QueryCurrentFeature(FeatureId::DynamicContrast) : 0;
  const bool usesCpu = Tune(*device, ROZ_TWEAK("ContrastOnCpu"), (modes & kOnCpu) != 0);
  const bool mayUseShader = Tune(*device, ROZ_TWEAK("ContrastOnGpu"), true);
  const u32 pixelCount = left < width && top < height ? (width - left) * (height - top) : 0;

  if (mayUseShader && !forceCpu && !usesCpu) {
    gain = 0;
    return RunCurveShader(device, histogram, lut, gainOut, amount, pixelCount);
  }
  if (device->GetSettingValue(kSetting_EnableOCLShaders) == 1 &&
      KernelLauncher(device, kGenerateDcLut).HasKernel()) {
    gain = 1;
    return RunLutKernel(device, histogram, lut);
  }
  return MakeCurve(device, histogram, lut, gain, amount, pixelCount, !usesCpu && !forceCpu);
}

bool DynamicContrastFilter::UpdateCurveSettings(const VideoDevice& device) {
  const ContrastCurveTracker::Settings old = curveSettings_;
  curveSettings_.strength = Tune(device, ROZ_TWEAK("ContrastBlendStrength"), 0.5f);
  curveSettings_.fadesHighlights = Tune(device, ROZ_TWEAK("ContrastHighlightFade"), true);
  return curveSettings_.strength != old.strength ||
         curveSettings_.fadesHighlights != old.fadesHighlights;
}

// --- On the GPU

Result DynamicContrastFilter::RunCurveShader(VideoDevice* device, VideoResource* histogram,
                                             VideoResource* lut, SurfaceBase* gainOut, f32 amount,
                                             u32 pixelCount) {
  constexpr u32 kStateWords = 2052;
  const bool isNew = UpdateCurveSettings(*device) || frameCount == 0;
  Result result = curveState_.Ensure(device, kStateWords, 1, ResourceFormat::XRGB8888,
                                     {.heapType = kHeapPreferLocal});
  if (result == kResultOk && isNew) {
    result = device->surfaceBlitter->ColorFill(device, curveState_.Get(), 0);
  }
  if (result == kResultOk) result = curvePass_.SetThreads(device, kBins, 1);
  if (result == kResultOk) {
    result = curvePass_.SetConstants(device, {{48, pixelCount},
                                              {64, amount},
                                              {80, curveSettings_.strength},
                                              {96, u32(curveSettings_.fadesHighlights)}});
  }
  if (result != kResultOk) return result;
  return curvePass_.Run(device, {GetFramePlane(histogram, 0), GetFramePlane(lut, 0), gainOut,
                                 curveState_.GetPlane()});
}

Result DynamicContrastFilter::RunLutKernel(VideoDevice* device, VideoResource* histogram,
                                           VideoResource* lut) {
  const u32 pixelCount = width * height;
  Result result =
      kernelGain_.Ensure(device, 16, 1, ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = kernelState_.Ensure(device, 1024, 1, ResourceFormat::XRGB8888,
                                 {.heapType = kHeapPreferLocal});
  }
  if (result != kResultOk) return result;
  result = LaunchGenerateDCLUT(
      device, histogram, lut, kernelState_.Get(), kernelGain_.Get(), pixelCount,
      TruncateTo<u32>(f32(pixelCount) * parameters_.clipFraction), i32(parameters_.regionLowBin),
      i32(parameters_.regionHighBin), isFirstKernelRun_);
  isFirstKernelRun_ = false;
  return result;
}

Result LaunchGenerateDCLUT(VideoDevice* device, VideoResource* histogram, VideoResource* lut,
                           VideoResource* state, VideoResource* gain, u32 pixelCount, u32 threshold,
                           i32 blackLevel, i32 whiteLevel, bool isFirst) {
  device->GetWriter(kEngineMain)->SetJobTagBit(kTagContrast);
  KernelLauncher launch(device, kGenerateDcLut);
  for (VideoResource* const buffer : {histogram, lut, state, gain}) launch.Buffer(buffer, 0);
  AddValues(launch, pixelCount, threshold, blackLevel, whiteLevel, u32(isFirst));
  const u32 threads[] = {kBins, 1, 1};
  return launch.Run(3, threads, threads) ? kResultOk : kResultFailed;
}

// --- On the CPU

Result DynamicContrastFilter::MakeCurve(VideoDevice* device, VideoResource* histogram,
                                        VideoResource* lut, f32& gain, f32 amount, u32 pixelCount,
                                        bool tracks) {
  // The work on the histogram went out with the frame before; the curve is written anew, so nobody
  // waits until the GPU has read the last one.
  const MappedBuffer input(device, histogram, kLockNoFlush);
  if (input.GetResult() != kResultOk) return input.GetResult();
  const MappedBuffer output(device, lut, kLockDiscard | kLockRewrite | kLockNoFlush);
  if (output.GetResult() != kResultOk) return output.GetResult();
  const u32* const counts = input.Get<u32>();
  f32* const curve = output.Get<f32>();
  if (frameCount == 0) {
    for (u32 i = 0; i < kBins; ++i) curve[i] = f32(i);
    gain = 1;
    return kResultOk;
  }

  if (UpdateCurveSettings(*device)) tracker_.Reset();
  f32 found = 0;
  if (tracks) {
    curveSettings_.amount = amount;
    tracker_.Update(counts, pixelCount, curveSettings_);
    std::copy_n(tracker_.GetLut(), kBins, curve);
    found = tracker_.GetGain();
  } else {
    found = BuildBaseCurve(*device, counts, curve);
  }
  constexpr f32 kLowest = 0.8f, kHighest = 1.2f;
  const f32 scaled = Tune(*device, ROZ_TWEAK("ContrastGainStrength"), 1.0f) * (found - 1) + 1;
  gain = scaled >= kLowest ? std::min(scaled, kHighest) : kLowest;
  return kResultOk;
}

f32 DynamicContrastFilter::BuildBaseCurve(const VideoDevice& device, const u32* histogram,
                                          f32* lut) {
  const auto getLevel = [&](const char* name, i32 level) {
    return u32(std::clamp(Tune(device, name, level), 0, i32(kBins) - 1));
  };
  const FeatureState* const user = device.shell->featureState.get();
  parameters_.identityBlend = Tune(device, ROZ_TWEAK("ContrastCurveShape"),
                                   user != nullptr ? user->GetColorVibranceGain() : 0.35f);
  parameters_.regionLowBin = getLevel(ROZ_TWEAK("ContrastBlackLevel"), 16);
  parameters_.regionHighBin = getLevel(ROZ_TWEAK("ContrastWhiteLevel"), 240);

  const u32 pixelCount = width * height;
  std::copy_n(histogram, kBins, state.inputHistogram);
  ComputeHistogramCurve(parameters_, state.inputHistogram, pixelCount, &state);
  f32 distances[kBins];
  for (u32 i = 0; i < kBins; ++i) {
    const u32* const levels = state.curve + 4 * i;
    lut[i] = (f32(levels[0]) + 3 * f32(levels[1]) + 3 * f32(levels[2]) + f32(levels[3])) / 32;
    distances[i] = std::fabs(lut[i] - f32(i));
  }
  constexpr f32 kWellUsed = 0.00625f;  // share of the pixels
  return RateCurve(distances, {histogram, kBins}, TruncateTo<u32>(f32(pixelCount) * kWellUsed));
}

}  // namespace roz
