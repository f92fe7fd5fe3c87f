#include "compute/kernel_library.h"

#include <cstring>

#include "compute/command_queue.h"
#include "compute/compute_device.h"
#include "compute/context.h"
#include "compute/program.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

KnvKernelLibrary::~KnvKernelLibrary() {
  if (context_ != nullptr || queue_ != nullptr) ROZ_LOG(kLogCompute);
}

Result KnvKernelLibrary::Initialize() {
  programs_.resize(tables_.programs.size());
  kernels_.resize(tables_.kernels.size());
  return kResultOk;
}

void KnvKernelLibrary::ReleaseAll(VideoDevice*) {
  const auto release = [](auto& object) {
    KnvReleaseObject(object);
    object = nullptr;
  };
  for (KnvKernel*& kernel : kernels_) release(kernel);
  for (KnvProgram*& program : programs_) release(program);
  release(queue_);
  release(context_);
}

KnvContext* KnvKernelLibrary::GetContext(VideoDevice* device) {
  if (context_ != nullptr) return context_;
  KnvDevice* const computeDevice = KnvCreateDevice(device);
  if (computeDevice != nullptr) {
    context_ = KnvCreateContext(computeDevice);
    KnvReleaseObject(computeDevice);  // the context holds it
  }
  if (context_ == nullptr) ROZ_LOG(kLogCompute);
  return context_;
}

KnvCommandQueue* KnvKernelLibrary::GetCommandQueue(VideoDevice* device) {
  if (queue_ != nullptr) return queue_;
  KnvContext* const context = GetContext(device);
  if (context != nullptr) queue_ = KnvCreateCommandQueue(context, kQueueImmediate);
  if (queue_ == nullptr) ROZ_LOG(kLogCompute);
  return queue_;
}

KnvProgram* KnvKernelLibrary::GetProgram(VideoDevice* device, u32 index) {
  if (index >= programs_.size()) {
    ROZ_LOG(kLogCompute);
    return nullptr;
  }
  if (programs_[index] != nullptr || tables_.programs[index].empty()) return programs_[index];

  KnvProgram* const program =
      KnvCreateProgramWithBinary(GetContext(device), tables_.programs[index]);
  if (program == nullptr || KnvBuildProgram(program) != kKnvSuccess) {
    ROZ_LOG(kLogCompute);
    KnvReleaseObject(program);
    return nullptr;
  }
  return programs_[index] = program;
}

KnvKernel* KnvKernelLibrary::GetKernel(VideoDevice* device, u32 kernelId) {
  if (kernelId >= kernels_.size()) {
    ROZ_LOG(kLogCompute);
    return nullptr;
  }
  const KernelEntry& entry = tables_.kernels[kernelId];
  if (kernels_[kernelId] != nullptr || entry.name == nullptr) return kernels_[kernelId];

  KnvProgram* const program = GetProgram(device, entry.program);
  const KnvKernelDesc* const kernel =
      program != nullptr ? program->FindKernel(entry.name) : nullptr;
  if (kernel != nullptr) kernels_[kernelId] = KnvCreateKernel(program, *kernel);
  if (kernels_[kernelId] == nullptr) ROZ_LOG(kLogCompute);
  return kernels_[kernelId];
}

const char* KnvKernelLibrary::GetKernelName(u32 kernelId) const {
  return kernelId < tables_.kernels.size() ? tables_.kernels[kernelId].name : nullptr;
}

u32 KnvKernelLibrary::GetKernelProgramIndex(u32 kernelId) const {
  return kernelId < tables_.kernels.size() ? tables_.kernels[kernelId].program : 0;
}

u32 KnvKernelLibrary::FindKernelId(const char* name) const {
  if (name == nullptr) return 0;
  for (const KernelEntry& entry : tables_.kernels) {
    if (entry.name != nullptr && std::strcmp(entry.name, name) == 0) return entry.id;
  }
  return 0;
}

std::span<const u8> KnvKernelLibrary::GetProgramBinary(u32 index) const {
  return index < tables_.programs.size() ? tables_.programs[index] : std::span<const u8>();
}

}  // namespace roz
