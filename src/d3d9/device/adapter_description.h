#pragma once

#include <optional>

#include "core/adapter/adapter_description.h"
#include "core/device/engine_kind.h"

namespace roz {

// The host's code of the engine that serves a kind. The table is the process's: each new shell
// corrects it by the engines that its adapter has.
u32 GetEngineCode(u32 kind);

// Describes the adapter from the 608 bytes of the host's creation arguments and the 14,848 of its
// adapter information; nothing when one is missing or lists more than four engine entries.
std::optional<AdapterDescription> BuildAdapterDescription(const u8* creationArguments,
                                                          const u8* adapterInformation);

}  // namespace roz
