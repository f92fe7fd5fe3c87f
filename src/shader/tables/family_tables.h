#pragma once

#include "shader/tables/shader_table.h"

namespace roz::shader_tables {

extern const ShaderTable &kTable120, &kTable125, &kTable130, &kTable130c, &kTable141, &kTable143,
    &kTable146;

}  // namespace roz::shader_tables
