#include "shader/tables/shader_table.h"

#include "shader/tables/family_tables.h"

namespace roz {

const ShaderTable& GetShaderTable(ShaderTableId id) {
  using namespace shader_tables;
  switch (id) {
    case ShaderTableId::k120:
      return kTable120;
    case ShaderTableId::k125:
      return kTable125;
    case ShaderTableId::k130:
      return kTable130;
    case ShaderTableId::k130c:
      return kTable130c;
    case ShaderTableId::k141:
      return kTable141;
    case ShaderTableId::k143:
      return kTable143;
    case ShaderTableId::k146:
      break;
  }
  return kTable146;
}

}  // namespace roz
