#pragma once

#include <memory>
#include <span>

#include "core/forward.h"
#include "encode/interface/encode_interface_factory.h"
#include "encode/kex/session/kex_h264_session_root.h"

namespace roz {

// A session of an application, with what its creation left open.
struct KexOpenSession {
  std::unique_ptr<KexH264SessionRoot> session;
  bool hasHiddenLayers = false;  // the application asked for a Full session, with layers
  bool mayTurnToFields = false;  // its first field shows that all pictures are fields
};

// The blocks beside a command. What the values are depends on it.
struct KexCommandInput {
  u32 unused = 0;
  u32 flags = 0;
  u32 values[4] = {};
};
struct KexCommandOutput {
  u32 unused = 0;
  u32 mask = 0;         // of optional fields; no command has any
  u32 values[65] = {};  // most commands have one or two
};

// A command with all that came along. It has the session and the blocks that it needs.
struct KexCommandCall {
  VideoDevice* device = nullptr;
  u32 level = 0;  // of the interface: newer fields exist from some level on
  KexOpenSession* open = nullptr;
  const KexCommandInput* input = nullptr;
  KexCommandOutput* output = nullptr;
  std::span<VideoResource* const> resources;

  KexH264SessionRoot& GetSession() const { return *open->session; }
};

// Applications pass addresses as words. Every block of theirs begins with its size, where that
// matters, and the mask of its optional fields.
template <class T = u32>
T* GetKexBlock(u32 address) {
  return reinterpret_cast<T*>(address);
}
enum KexBlockWord : u32 { kKexBlockBytes = 0, kKexBlockMask = 1, kKexBlockFields = 2 };

// What an application calls the modes; 0: it is none of them.
constexpr u32 MapKexEngineCode(u32 code) {
  constexpr u32 kModes[] = {0, kKexFull, kKexEntropy, kKexSvc};
  return code < std::size(kModes) ? kModes[code] : 0;
}

inline constexpr u32 kKexSvcLevel = 4;  // applications before it don't know layered sessions

constexpr EncodeStatus KexResultToStatus(Result result) {
  return result == kResultOk          ? kEncodeOk
         : result == kKexResultNoTask ? kEncodeNotReady
                                      : kEncodeFailed;
}

}  // namespace roz
