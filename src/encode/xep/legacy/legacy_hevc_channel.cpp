#include "encode/xep/legacy/legacy_hevc_channel.h"

namespace roz {

Result LegacyHevcChannel::Init(VideoDevice* device, u32 instance) {
  constexpr u32 kContextBytes = 16384, kContextAlignment = 64;
  const EngineKind kind = instance == 1 ? kEngineHevcEncode1 : kEngineHevcEncode0;
  return engine_.Open(device, kind, kContextBytes, kContextAlignment);
}

Result LegacyHevcChannel::Submit(VideoDevice* device, const EngineTask& task) {
  return engine_.writer != nullptr ? submission_.SubmitTask(device, *engine_.writer, task)
                                   : kResultFailed;
}

}  // namespace roz
