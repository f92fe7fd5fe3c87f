#pragma once

#include <span>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

class KnvCommandQueue;
class KnvKernel;
class KnvProgram;

// Where a kernel lies: `program` is an index into the list of programs. Without a name there is no
// such kernel.
struct KernelEntry {
  u16 id = 0, program = 0;
  const char* name = nullptr;
};

// The kernels of a GPU, by id, and its programs. Written by the build.
struct KernelLibraryTables {
  std::span<const KernelEntry> kernels = {};
  std::span<const std::span<const u8>> programs = {};
};

const KernelLibraryTables& GetKernelLibraryTables(GpuVariant variant);

// The compute kernels of a device, each by an id that means the same on every GPU. Context, queue,
// programs and kernels are made when they are first asked for and stay until ReleaseAll; callers
// borrow them. A failure is logged, answers null and is tried again the next time.
class KnvKernelLibrary : public RootObject {
 public:
  explicit KnvKernelLibrary(const KernelLibraryTables& tables) : tables_(tables) {}
  ~KnvKernelLibrary() override;

  Result Initialize();
  void ReleaseAll(VideoDevice* device);

  bool HasContext() const { return context_ != nullptr; }
  KnvContext* GetContext(VideoDevice* device);
  KnvCommandQueue* GetCommandQueue(VideoDevice* device);
  KnvKernel* GetKernel(VideoDevice* device, u32 kernelId);
  KnvProgram* GetProgram(VideoDevice* device, u32 index);

  // What there is; nothing is made.
  std::span<const KernelEntry> GetKernelList() const { return tables_.kernels; }
  const char* GetKernelName(u32 kernelId) const;
  u32 GetKernelProgramIndex(u32 kernelId) const;
  u32 FindKernelId(const char* name) const;  // the lowest, or 0
  std::span<const u8> GetProgramBinary(u32 index) const;

 private:
  const KernelLibraryTables& tables_;
  KnvContext* context_ = nullptr;
  KnvCommandQueue* queue_ = nullptr;
  std::vector<KnvProgram*> programs_;
  std::vector<KnvKernel*> kernels_;
};

}  // namespace roz
