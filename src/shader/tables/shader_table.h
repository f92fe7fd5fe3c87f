#pragma once

#include "shader/engine/shader_records.h"

namespace roz {

enum class ShaderTableId : u8 { k120, k125, k130, k130c, k141, k143, k146 };

struct ShaderTable {
  ShaderRecord records[kShaderOperationCount] = {};
  bool reportsComputeAsGraphics = false;
};

const ShaderTable& GetShaderTable(ShaderTableId);

}  // namespace roz
