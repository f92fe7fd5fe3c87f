#pragma once

#include "encode/kex/session/kex_config_defaults.h"

namespace roz {

// Whether a session can take the marked groups. Values that are only too large or unusual are put
// right, also when the answer is no.
bool CheckKexConfig(const KexConfigTraits& traits, KexSessionConfig* config);

// How a refresh with intra macroblocks moves over the picture.
struct KexRefreshLayout {
  u32 steps = 0, columns = 0;  // of macroblocks, for each step
};
KexRefreshLayout GetKexRefreshLayout(const KexStreamParams& stream,
                                     const KexPictureControlConfig& config);

}  // namespace roz
