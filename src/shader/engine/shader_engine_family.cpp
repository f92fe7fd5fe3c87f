#include "shader/engine/shader_engine_family.h"

#include <new>

#include "shader/engine/shader_engine.h"

namespace roz {

namespace {

using Table = ShaderTableId;

constexpr ShaderEngineFamily k110{.table = Table::k120,
                                  .generationCode = 1,
                                  .targetWords = 6,
                                  .localUnit = 256,
                                  .unusedRegister = 0x2E0B};
constexpr ShaderEngineFamily k120{.table = Table::k120, .generationCode = 4};
constexpr ShaderEngineFamily k125{.table = Table::k125, .generationCode = 2};
constexpr ShaderEngineFamily k130{
    .table = Table::k130, .generationCode = 3, .instructions = InstructionSet::k130};

constexpr ShaderEngineFamily WritesDirectly(ShaderEngineFamily family, Table table) {
  family.table = table;
  family.copiesCode = false;
  family.targetWords = 4;
  return family;
}

constexpr ShaderEngineFamily k130c = WritesDirectly(k130, Table::k130c);
constexpr ShaderEngineFamily k135c = WritesDirectly(k130, Table::k130);
constexpr ShaderEngineFamily k141{.table = Table::k141,
                                  .generationCode = 5,
                                  .instructions = InstructionSet::k130,
                                  .copiesCode = false,
                                  .patchWords = 18,
                                  .targetWords = 4,
                                  .patchCoherency = 0x2000000,
                                  .patchedProgramHigh = 0xA382};

constexpr ShaderEngineFamily Get143(Table table, u32 generationCode) {
  return {.table = table,
          .generationCode = generationCode,
          .instructions = InstructionSet::k143,
          .copiesCode = false,
          .patchWords = 19,
          .targetWords = 4,
          .patchCoherency = 0x2000000,
          .patchedProgramHigh = 0xA397};
}

constexpr ShaderEngineFamily k143a = Get143(Table::k143, 6);
constexpr ShaderEngineFamily k146 = Get143(Table::k146, 7);

}  // namespace

const ShaderEngineFamily& GetShaderEngineFamily(GpuVariant variant) {
  switch (variant) {
    case GpuVariant::k110a:
    case GpuVariant::k110b:
    case GpuVariant::k110c:
      return k110;
    case GpuVariant::k120a:
    case GpuVariant::k120b:
      return k120;
    case GpuVariant::k125a:
    case GpuVariant::k125b:
      return k125;
    case GpuVariant::k130a:
    case GpuVariant::k130b:
    case GpuVariant::k135a:
    case GpuVariant::k135b:
      return k130;
    case GpuVariant::k130c:
      return k130c;
    case GpuVariant::k135c:
      return k135c;
    case GpuVariant::k141a:
    case GpuVariant::k141b:
    case GpuVariant::k142a:
    case GpuVariant::k142b:
      return k141;
    case GpuVariant::k143a:
      return k143a;
    case GpuVariant::k143b:
    case GpuVariant::k143c:
    case GpuVariant::k146:
      break;
  }
  return k146;
}

bool HasShaderOperation(GpuVariant variant, u32 operation) {
  if (operation >= kShaderOperationCount) return false;
  const ShaderRecord& record =
      GetShaderTable(GetShaderEngineFamily(variant).table).records[operation];
  return record.vertex != nullptr || record.compute != nullptr;
}

std::unique_ptr<ShaderEngine> CreateShaderEngine(GpuVariant variant) {
  return std::unique_ptr<ShaderEngine>(new (std::nothrow)
                                           ShaderEngine(GetShaderEngineFamily(variant)));
}

}  // namespace roz
