#pragma once

#include <span>
#include <vector>

#include "compute/command_queue.h"
#include "compute/program.h"
#include "core/forward.h"

namespace roz {

// One launch of a kernel: its sizes, and the arguments as they are in the kernel or in a command.
struct KnvLaunch {
  explicit KnvLaunch(KnvKernel* launched);

  KnvKernel* kernel;
  u32 dimensions = 1;
  u32 offset[3] = {};
  u32 groups[3] = {1, 1, 1}, threads[3] = {1, 1, 1};  // `threads` in each group
  u32 localBytes;

  std::span<const KnvImageBinding> images;
  std::span<const KnvBufferBinding> buffers;
  std::span<const KnvSamplerBinding> samplers;
  std::span<const u8> constants;

  bool IsLost() const;  // an object of the arguments is
};

// Writes the launch into the command stream of its device.
Result KnvRunNDRange(const KnvLaunch& launch);

// Afterwards: what is shared with the host goes back to it.
void KnvCompleteNDRange(const KnvLaunch& launch);

// What every kernel finds in constant buffer 0.
struct KnvDispatchConstants {
  u32 globalSize[3] = {}, dimensions = 0;
  u32 localSize[4] = {};
  u32 groups[4] = {};
  u32 reserved1 = 0, privateBytes = 0, reserved2[3] = {}, localBytes = 0, reserved3[3] = {};
  f32 half = 0.5f, one = 1, two = 2;
  u32 offset[4] = {}, reserved4[8] = {}, offsetAgain[4] = {};
  u32 defaultSize[4] = {};
  u32 defaultGroups[4] = {};    // of the default size in the global one
  u32 defaultPerLocal[4] = {};  // local sizes in the default one
  u32 reserved5[12] = {};
};
static_assert(sizeof(KnvDispatchConstants) == 256);

KnvDispatchConstants KnvBuildDispatchConstants(const KnvLaunch& launch);

// Between an object and the host's surface that it is a copy of.
Result KnvUploadHostCopy(KnvMemObject* object);
Result KnvDownloadHostCopy(KnvMemObject* object);

// A launch that waits in a queue. It has copies of the arguments, with their objects.
class KnvNDRangeCommand : public KnvCommand {
 public:
  explicit KnvNDRangeCommand(const KnvLaunch& launch);

  bool IsLost() const override { return launch_.IsLost(); }
  Result Execute() override { return KnvRunNDRange(launch_); }
  void Complete() override { KnvCompleteNDRange(launch_); }

 private:
  KnvLaunch launch_;
  std::vector<KnvImageBinding> images_;
  std::vector<KnvBufferBinding> buffers_;
  std::vector<KnvSamplerBinding> samplers_;
  std::vector<u8> constants_;
};

}  // namespace roz
