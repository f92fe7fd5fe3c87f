#pragma once

#include <vector>

#include "core/adapter/adapter_description.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

// An adapter of the given kind: all its facts that may not be 0 are set, all engines are there.
AdapterDescription DescribeAdapter(GpuVariant);

// The same adapter as a host describes it to the library.
struct HostAdapterBlocks {
  explicit HostAdapterBlocks(GpuVariant);

  void SetArgument(u32 offset, u32 value);
  void SetInformation(u32 offset, u32 value);

  std::vector<u8> creationArguments;
  std::vector<u8> adapterInformation;
};

// Where the library looks for its settings on such an adapter.
inline constexpr char kAdapterRegistryPath[] = "SYSTEM\\CurrentControlSet\\Video\\0000";

// Changes one of these settings, or takes it away (null), on the machine that the library runs on:
// the invented one of the tests, or the real one of the sample session.
void SetAdapterSetting(const char* name, const char* text);

}  // namespace roz
