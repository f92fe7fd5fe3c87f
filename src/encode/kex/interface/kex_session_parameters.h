#pragma once

#include "encode/kex/interface/kex_command.h"
#include "encode/kex/session/kex_display_session.h"
#include "encode/kex/session/kex_full_session.h"
#include "encode/kex/session/kex_svc_session.h"

namespace roz {

// What applications say of a stream when they create a session or change its stream. Each reads a
// block of theirs at a level of the interface, and is false when the block makes no sense.

struct KexFullRequest {
  KexFullParams params;
  bool hasLayers = false;
  bool saysFieldMode = false;
};
bool ReadKexFullRequest(const u32* block, u32 level, KexFullRequest* out);
bool ReadKexSvcRequest(const u32* block, u32 level, KexSvcParams* out);
bool ReadKexDisplayRequest(const u32* block, u32 level, KexDisplayParams* out);

// Applications from before there were layered sessions get one that divides its pictures as usual.
KexSvcParams GetHiddenLayers(const KexFullParams& params);

bool ReadKexReInitialization(u32 engineCode, const u32* block, const KexCommandCall& call,
                             KexReInitParams* out);

}  // namespace roz
