#pragma once

#include "encode/kex/interface/kex_command.h"

namespace roz {

// What an application can ask before it has a session.
EncodeStatus GetKexModeCount(const KexCommandCall& call);
EncodeStatus ListKexModes(const KexCommandCall& call);
EncodeStatus GetKexModeCapabilities(const KexCommandCall& call);
EncodeStatus QueryKexCapability(const KexCommandCall& call);
EncodeStatus ListKexDisplayModes(const KexCommandCall& call);

}  // namespace roz
