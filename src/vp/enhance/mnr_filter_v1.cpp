#include "vp/enhance/mnr_filter_v1.h"

#include <array>
#include <cmath>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "platform/rounding.h"
#include "vp/enhance/common/noise_table.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {
namespace {

constexpr u32 kTableEntries = 256;

std::array<f32, kTableEntries> MakeSigmoid() {
  std::array<f32, kTableEntries> table;
  for (u32 i = 0; i < kTableEntries; ++i) {
    const f64 value = 1 / (1 + std::exp(-0.162 * (f64(i) - 10)));
    table[i] = f32(std::round(value * 10000) / 10000);
  }
  return table;
}

Result MakeTable(VideoDevice* device, WorkSurface* surface,
                 const std::array<f32, kTableEntries>& table) {
  const Result result = surface->Ensure(device, kTableEntries, 1, ResourceFormat::XRGB8888,
                                        {.heapType = kHeapPreferLocal, .accessKind = 2});
  return result == kResultOk
             ? WriteBuffer(device, surface->Get(), kLockRewrite, table.data(), sizeof table)
             : result;
}

bool IsGranted(const VideoDevice& device, FeatureId feature) {
  constexpr u32 kForEnlarged = 2;
  const CapManager* const manager = device.GetCapManager();
  return manager != nullptr && (manager->QueryCurrentFeature(feature) & kForEnlarged) != 0;
}

}  // namespace

void MnrFilterV1::ReleaseResources(VideoDevice*) {
  for (WorkSurface* const surface : {&found_[0], &found_[1], &state_, &blurred_[0], &blurred_[1],
                                     &blocks_, &smoothedBlocks_, &noise_, &sigmoid_}) {
    surface->Release();
  }
  isReady_ = false;
}

Result MnrFilterV1::Prepare(VideoDevice* device, const VideoResource& to) {
  const u32 across = DivideUp(to.width, 4), down = DivideUp(to.height, 4);
  if (isReady_ && across == blocksAcross_ && down == blocksDown_ &&
      blocks_.Get()->protectedContent == to.protectedContent) {
    return kResultOk;
  }
  ReleaseResources(device);
  blocksAcross_ = across;
  blocksDown_ = down;

  Result result = kResultOk;
  const auto make = [&](WorkSurface* surface, u32 width, u32 height, ResourceFormat format) {
    if (result == kResultOk) {
      result =
          surface->EnsureFor(device, to, width, height, format, {.heapType = kHeapPreferLocal});
    }
  };
  for (WorkSurface* const map : {&found_[0], &found_[1], &state_, &blurred_[0], &blurred_[1]}) {
    make(map, across * down, 1, ResourceFormat::XRGB8888);
  }
  make(&blocks_, across, down, ResourceFormat::XX88);
  make(&smoothedBlocks_, across, down, ResourceFormat::XRGB8888);
  if (result == kResultOk) result = device->surfaceBlitter->ColorFill(device, state_.Get(), 0);
  if (result == kResultOk) result = MakeTable(device, &noise_, kNoiseTable);
  if (result == kResultOk) result = MakeTable(device, &sigmoid_, MakeSigmoid());
  isReady_ = result == kResultOk;
  return result;
}

Result MnrFilterV1::Process(VideoDevice* device, VideoResource* to, VideoResource* from) {
  constexpr u32 kFilter = 57;
  const FilterProfileScope scope(device, kFilter);
  Result result = Prepare(device, *to);
  if (result != kResultOk) {
    ROZ_LOG(kLogUpscaleNoise);
    return result;
  }
  const FeatureState* const user = device->shell->featureState.get();
  const u32 level = user != nullptr && IsGranted(*device, FeatureId::FalseContour)
                        ? TruncateTo<u32>(user->GetFalseContourStrength())
                        : 0;
  const u32 blurLevel = user != nullptr && IsGranted(*device, FeatureId::MosquitoNR)
                            ? TruncateTo<u32>(user->GetMosquitoNoiseStrengthNormalized() * 100)
                            : 0;
  const u32 stride = blocksAcross_;
  VideoResource *const first = found_[0].Get(), *const second = found_[1].Get(),
                       *const blurred = blurred_[0].Get(), *const blurredToo = blurred_[1].Get();
  result = RunPictureKernel(device, kDetect, {from, first, second, blocks_.Get()}, {stride, level});
  if (result == kResultOk) {
    result = RunPictureKernel(device, kMapBlur,
                              {first, second, blurred, state_.Get(), blurredToo, sigmoid_.Get()},
                              {blocksAcross_, blocksDown_, stride, blurLevel});
  }
  if (result == kResultOk) {
    result = RunPictureKernel(device, kBLPF, {blocks_.Get(), smoothedBlocks_.Get(), blurred},
                              {blocksAcross_, blocksDown_, stride});
  }
  if (result == kResultOk) {
    result = RunPictureKernel(
        device, kUpscaleAndMNR,
        {from, smoothedBlocks_.Get(), to, noise_.Get(), blurred, state_.Get(), blurredToo},
        {stride, f32(level) / 100});
  }
  return result;
}

}  // namespace roz
