#pragma once

#include "shader/engine/shader_records.h"

namespace roz {

// Named after the first GPU family that uses the table; k130c is k130 with two operations more.
enum class ShaderTableId : u8 { k120, k125, k130, k130c, k141, k143, k146 };

// The operations that a GPU family runs. Constant data, shared by all engines of the process.
struct ShaderTable {
  ShaderRecord records[kShaderOperationCount] = {};
  bool reportsComputeAsGraphics = false;  // in the list of operations that a host can ask for
};

const ShaderTable& GetShaderTable(ShaderTableId);

}  // namespace roz
