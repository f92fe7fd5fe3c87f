#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "compute/context.h"
#include "compute/kernel_launcher.h"
#include "compute/kernel_library.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/driver_settings.h"
#include "diagnostics/gpu_profiler.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/dx9_host.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {

namespace {

constexpr u32 kCopyImage = 1;
constexpr u32 kArgb8 = 21;  // the host's number of the format
constexpr u32 kWidth = 64, kHeight = 32;

bool LaunchCopy(VideoDevice* device, VideoResource* from, VideoResource* to) {
  if (from->SetupPlanes(device) != kResultOk || to->SetupPlanes(device) != kResultOk) return false;
  constexpr KnvImageFormat kPixels = {kKnvOrderRGBA, kKnvUnorm8};
  const i32 source[2] = {3, 4}, target[2] = {5, 6};
  const u32 size[2] = {kWidth, kHeight}, local[2] = {8, 8};
  KernelLauncher launch(device, kCopyImage);
  launch.Image(from, 0, kPixels);
  launch.Image(to, 0, kPixels);
  launch.Value(source, sizeof(source));
  launch.Value(target, sizeof(target));
  launch.Value(size, sizeof(size));
  return launch.Run(2, size, local);
}

// Where the command words point to in the ring of constants: sizes first, then arguments.
std::vector<const u8*> FindConstants(Dx9Host& host, const std::vector<u32>& words) {
  const KnvUploadRing& ring = host.device->kernelLibrary->GetContext(host.device)->uploads;
  const u64 start = ring.GetSurface()->GetGpuAddress();
  constexpr u32 kRingBytes = KnvUploadRing::kSlotBytes * KnvUploadRing::kSlotCount;
  std::vector<const u8*> found;
  for (u32 i = 0; i + 1 < words.size(); ++i) {
    const u64 address = u64(words[i + 1] & 0xFFFF) << 32 | words[i];
    if (address >= start && address - start < kRingBytes) {
      found.push_back(host.memory.At(address, KnvUploadRing::kSlotBytes));
    }
  }
  return found;
}

bool Holds(const u8* constants, u32 offset, std::initializer_list<u32> words) {
  return std::memcmp(constants + offset, words.begin(), words.size() * sizeof(u32)) == 0;
}

bool CopyPicture(Dx9Host& host, u32 from, u32 to) {
  VideoDevice* const device = host.device;
  host.submissions.clear();
  if (!LaunchCopy(device, host.GetWrapper(from), host.GetWrapper(to))) return false;

  constexpr u32 kDispatch[] = {0xC0031502, kWidth / 8, kHeight / 8, 1};
  u32 dispatches = 0;
  std::vector<const u8*> constants;
  for (const Dx9Host::Submission& submission : host.submissions) {
    if (std::ranges::search(submission.words, kDispatch).empty()) continue;
    ++dispatches;
    constants = FindConstants(host, submission.words);
  }
  const f64 seconds = device->gpuProfiler->lastSubmissionGpuSeconds;
  std::printf("  %u dispatch of %u x %u groups, %.9f s on the GPU\n", dispatches, kDispatch[1],
              kDispatch[2], seconds);
  return dispatches == 1 && constants.size() == 2 && seconds > 0 &&
         Holds(constants[0], 0, {kWidth, kHeight, 1, 2, 8, 8, 1}) &&
         Holds(constants[1], 0, {kWidth, kHeight, 1, kKnvUnorm8}) &&
         Holds(constants[1], 64, {3, 4}) && Holds(constants[1], 80, {5, 6}) &&
         Holds(constants[1], 96, {kWidth, kHeight});
}

}  // namespace

bool RunKernelLaunchRoad(void* library) {
  WriteSettings(GpuVariant::k130c);
  Dx9Host host(FindInitFunctions(library), GpuVariant::k130c);
  if (!host.CreateDevice()) return false;
  host.device->shell->settings->values[kSetting_SubmitOnDraw] = 1;  // measures each pass
  const u32 from = host.CreateResource(kArgb8, kWidth, kHeight, 0);
  const u32 to = host.CreateResource(kArgb8, kWidth, kHeight, 0);
  const bool isCopied =
      from != 0 && to != 0 && CopyPicture(host, from, to) && host.gpu.badAddressCount == 0;
  host.DestroyResource(from);
  host.DestroyResource(to);
  host.DestroyDevice();
  return isCopied && host.CountObjects() == 0;
}

}  // namespace roz
