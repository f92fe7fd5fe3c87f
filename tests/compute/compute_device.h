#pragma once

#include <algorithm>
#include <vector>

#include "compute/context.h"
#include "compute/kernel_library.h"
#include "compute/program.h"
#include "core/make.h"
#include "diagnostics/gpu_profiler.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "standin/fake_device.h"
#include "tests/compute/container_builder.h"

namespace roz {

// A device that can run kernels.
class ComputeDevice : public FakeVideoDevice {
 public:
  explicit ComputeDevice(GpuVariant variant = GpuVariant::k130c) : FakeVideoDevice(variant) {
    shaderEngine = CreateShaderEngine(GetGpu(variant));
    gpuProfiler = Make<GpuProfiler>();
    kernelLibrary = Make<KnvKernelLibrary>(GetKernelLibraryTables(shell->gpu->variant));
    kernelLibrary->Initialize();
  }
  ~ComputeDevice() override { ReleaseAll(); }

  void ReleaseAll() {
    kernelLibrary->ReleaseAll(this);
    shaderEngine->ReleaseResources(this);
    gpuProfiler->Shutdown(this);
  }

  KnvContext* GetContext() { return kernelLibrary->GetContext(this); }

  // The first one, or null. The program lives as long as the kernel.
  KnvKernel* MakeKernel(const std::string& container) {
    KnvProgram* const program = KnvCreateProgramWithBinary(GetContext(), AsBytes(container));
    const bool isBuilt = KnvBuildProgram(program) == kKnvSuccess && !program->kernels.empty();
    KnvKernel* const kernel = isBuilt ? KnvCreateKernel(program, *program->kernels[0]) : nullptr;
    KnvReleaseObject(program);
    return kernel;
  }
};

// The constants that the launch in a submission reads, as the GPU would: 0 those of the dispatch,
// 1 the arguments.
inline const u8* FindConstants(ComputeDevice& device, const Submission& submission, u32 buffer) {
  const SurfaceBase& ring = *device.GetContext()->uploads.GetSurface();
  for (const RecordedPatch& patch : submission.patches) {
    if (patch.allocation != ring.allocation || buffer-- != 0) continue;
    return ring.cpuAddress + (patch.value - u32(ring.GetGpuAddress()));
  }
  return nullptr;
}

// Groups of the dispatch, or zeros.
inline std::vector<u32> FindDispatch(const Submission& submission) {
  constexpr u32 kDispatch = 0xC0031502;
  const auto packet = std::ranges::find(submission.words, kDispatch);
  return packet != submission.words.end() ? std::vector<u32>(packet + 1, packet + 4)
                                          : std::vector<u32>(3);
}

}  // namespace roz
