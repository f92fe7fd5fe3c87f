#pragma once

#include "core/adapter/adapter_description.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

// An adapter of the given kind: all its facts that may not be 0 are set, all engines are there.
AdapterDescription DescribeAdapter(GpuVariant);

}  // namespace roz
