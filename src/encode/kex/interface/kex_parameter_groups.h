#pragma once

#include "encode/kex/session/kex_session_config.h"

namespace roz {

// The blocks in which applications read and write the configuration of a KEX session, group by
// group. Their second word is a mask of the optional fields; the level is that of the interface.

enum KexParameterGroup : u32 {
  kKexGroupPicture = 1,
  kKexGroupRate = 2,  // of layer 0
  kKexGroupMotion = 3,
  kKexGroupDistortion = 4,
  kKexGroupVui = 5,
  kKexGroupBuffering = 6,
  kKexGroupTiming = 7,
  kKexGroupPanScan = 8,
  kKexGroupSeventeen = 9,
  kKexGroupLayers = 10,
  kKexGroupLayerRate = 11,  // only written, through a block that names the layer
  kKexGroupNineteen = 12    // only written
};

// What the picture's group also needs to know of a session.
struct KexGroupContext {
  u32 level = 0;
  u32 macroblockCount = 0;
};

// `layer`: GetKexLayerIndex, for rate control.
void ReadKexGroup(KexParameterGroup, const KexGroupContext&, const KexSessionConfig&, u32 layer,
                  u32* block);
// Marks what it changes. False: a value that nobody understands.
bool WriteKexGroup(KexParameterGroup, const KexGroupContext&, const u32* block, u32 layer,
                   KexSessionConfig*);

// The Display session's block, and the further words that may come with it.
void ReadKexDisplayGroup(u32 level, const KexSessionConfig&, u32* block);
void WriteKexDisplayGroup(u32 level, const u32* block, KexSessionConfig*);
void ReadKexDisplayWords(const KexSessionConfig&, u32* block);
bool WriteKexDisplayWords(const u32* block, KexSessionConfig*);

}  // namespace roz
