#pragma once

#include <span>

#include "shader/pipeline/shader_pipeline.h"

namespace roz {

// When the operation runs here. Otherwise the shader pipeline has a form of it.
enum class OperationCondition : u8 { Always, PrefersKernels, PrefersKernelsFrom143 };

// One numbered operation. Surfaces stand for their frames, except where it works on fields.
struct OperationRow {
  u16 id = 0;
  u8 surfaceCount = 0;
  u16 parameterBytes = 0;  // at least; 0: it reads none
  Result (*run)(const PipelineCall&) = nullptr;
  OperationCondition condition = OperationCondition::Always;
  bool takesMoreSurfaces = false, takesFields = false;
};

std::span<const OperationRow> GetKernelOperations();
std::span<const OperationRow> GetPictureOperations();
std::span<const OperationRow> GetConstantOperations();
std::span<const OperationRow> GetScalingOperations();
std::span<const OperationRow> GetPlaneOperations();  // where the GPU has kernels
std::span<const OperationRow> GetHdrOperations();    // where they do HDR
std::span<const OperationRow> GetCompositionOperations();

}  // namespace roz
