#pragma once

#include "encode/kex/interface/kex_command.h"
#include "encode/kex/interface/kex_parameter_groups.h"

namespace roz {

// Applications read a session's configuration one group at a time, and write it as a list of them.
// A list that has a mistake changes nothing.
EncodeStatus GetKexParameters(const KexCommandCall& call, KexParameterGroup group);
EncodeStatus GetKexLayerRateControl(const KexCommandCall& call);  // of any layer
EncodeStatus SetKexParameters(const KexCommandCall& call);

// The Display session has one block for all.
EncodeStatus GetKexDisplayParameters(const KexCommandCall& call);
EncodeStatus SetKexDisplayParameters(const KexCommandCall& call);

}  // namespace roz
