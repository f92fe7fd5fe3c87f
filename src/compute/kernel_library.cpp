#include "compute/kernel_library.h"

#include "compute/command_queue.h"
#include "compute/context.h"
#include "compute/program.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

KnvKernelLibrary::KnvKernelLibrary(const KernelLibraryTables&) { ROZ_FIRST_FORM(); }

Result KnvKernelLibrary::Initialize() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void KnvKernelLibrary::ReleaseAll(VideoDevice*) { ROZ_FIRST_FORM(); }

bool KnvKernelLibrary::HasContext() const {
  ROZ_FIRST_FORM();
  return {};
}

KnvContext* KnvKernelLibrary::GetContext(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

KnvCommandQueue* KnvKernelLibrary::GetCommandQueue(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

KnvKernel* KnvKernelLibrary::GetKernel(VideoDevice*, u32 kernelId) {
  ROZ_FIRST_FORM();
  return {};
}

KnvProgram* KnvKernelLibrary::GetProgram(VideoDevice*, u32 index) {
  ROZ_FIRST_FORM();
  return {};
}

const char* KnvKernelLibrary::GetKernelName(u32 kernelId) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 KnvKernelLibrary::FindKernelId(const char* name) const {
  ROZ_FIRST_FORM();
  return {};
}

std::span<const u8> KnvKernelLibrary::GetProgramBinary(u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 KnvKernelLibrary::GetKernelProgramIndex(u32 kernelId) const {
  ROZ_FIRST_FORM();
  return {};
}

const KernelLibraryTables& GetKernelLibraryTables(GpuVariant) {
  ROZ_FIRST_FORM();
  static KernelLibraryTables value;
  return value;
}

}  // namespace roz
