#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// One user's hold on an encoder engine: its command writer, and the context that the host keeps
// for the user until Close.
class EngineBinding {
 public:
  EngineBinding() = default;
  EngineBinding(const EngineBinding&) = delete;
  ~EngineBinding();

  // The sizes are the host's: bytes of the context and their alignment.
  Result Open(VideoDevice* device, EngineKind kind, u32 bytes, u32 alignment);
  void Close();

  CommandWriter* writer = nullptr;  // while it is open
  u32 contextId = 0;                // by which commands name the context

  // The load in macroblocks per second, for the engine's clocks.
  Result ReportWorkload(u32 load);
  Result ClearWorkload();

 private:
  u32 hostReference_ = 0;
};

}  // namespace roz
