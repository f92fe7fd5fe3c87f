#include "shader/engine/shader_engine_family.h"

#include <new>

#include "gpu/family/gpu.h"
#include "shader/engine/shader_engine.h"

namespace roz {

bool HasShaderOperation(const Gpu& gpu, u32 operation) {
  if (operation >= kShaderOperationCount) return false;
  const ShaderRecord& record = GetShaderTable(gpu.shaders->table).records[operation];
  return record.vertex != nullptr || record.compute != nullptr;
}

std::unique_ptr<ShaderEngine> CreateShaderEngine(const Gpu& gpu) {
  return std::unique_ptr<ShaderEngine>(new (std::nothrow) ShaderEngine(*gpu.shaders));
}

}  // namespace roz
