#include "shader/tables/shader_table.h"

#include "core/first_form.h"

namespace roz {

const ShaderTable& GetShaderTable(ShaderTableId) {
  ROZ_FIRST_FORM();
  static ShaderTable value;
  return value;
}

}  // namespace roz
