#include "shader/engine/runtime_program.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "gpu/byte_buffer.h"
#include "gpu/commands/register_programmer.h"
#include "shader/engine/shader_registers.h"

namespace roz {

Result ShaderProgram::Build(VideoDevice* device, const KernelDescription& kernel) {
  const auto isSound = [](const UserElement& element) {
    const bool hasSize = element.size == 2 || element.size == 4 || element.size == 8;
    return hasSize && element.start <= kUserRegisters - element.size &&
           element.index < RegisterProgrammer::kCapacity;
  };
  if (kernel.code.empty() || kernel.userElements.size() > std::size(userElements_) ||
      !std::ranges::all_of(kernel.userElements, isSound)) {
    return kResultFailed;
  }

  constexpr u32 kRegisters[] = {kRegComputeResources, kRegComputeControl, kRegThreadsX,
                                kRegThreadsY, kRegThreadsZ};
  for (u32 i = 0; i < std::size(kRegisters); ++i) {
    registers_[i] = {kRegisters[i], kernel.registers[i]};
  }
  std::ranges::copy(kernel.userElements, userElements_);
  stage.registers = registers_;
  stage.userElements = {userElements_, kernel.userElements.size()};
  stage.scratchWords = kernel.scratchWords;

  const Result result = CreateByteBuffer(device, &slot.buffer, kernel.code.size(), kHeapPreferAgp);
  if (result != kResultOk) return result;
  return WriteByteBuffer(device, slot.buffer, 0, kernel.code);
}

void ShaderProgram::Release(VideoDevice* device) {
  if (slot.buffer != nullptr) device->DestroyResource(slot.buffer);
  slot = {};
}

}  // namespace roz
