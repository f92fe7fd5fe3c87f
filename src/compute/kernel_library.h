#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

// Written by the build step, one for each family; empty until then.
class KnvKernelLibrary : public RootObject {
 public:
  explicit KnvKernelLibrary(const KernelLibraryTables&);
  Result Initialize();
  void ReleaseAll(VideoDevice*);
  bool HasContext() const;
  KnvContext* GetContext(VideoDevice*);
  KnvCommandQueue* GetCommandQueue(VideoDevice*);
  KnvKernel* GetKernel(VideoDevice*, u32 kernelId);  // or null
  KnvProgram* GetProgram(VideoDevice*, u32 index);
  const char* GetKernelName(u32 kernelId) const;
  u32 FindKernelId(const char* name) const;
  std::span<const u8> GetProgramBinary(u32 index) const;
  u32 GetKernelProgramIndex(u32 kernelId) const;
};

struct KernelEntry {
  u16 id = 0, program = 0;
  const char* name = nullptr;
};

struct KernelLibraryTables {
  std::span<const KernelEntry> kernels = {};
  std::span<const std::span<const u8>> programs = {};
};

const KernelLibraryTables& GetKernelLibraryTables(GpuVariant);

}  // namespace roz
