#pragma once

#include "platform/types.h"

namespace roz {

// Capability files and messages to diagnostics programs are scrambled word by word with a row of
// values that grow by a fixed step. The other side must know start and step of each type.
enum ScrambleType : u32 {
  kScrambleReport = 1,  // decisions of the capability manager
  kScrambleMonitor = 5,
  kScrambleCapabilityFile = 0x10000
};

u32 GetScrambleStartValue(u32 type);
u32 GetScrambleIncrement(u32 type);

class RollingScramble {
 public:
  explicit RollingScramble(u32 type);
  void Apply(u32* words, u32 count);  // scrambles, or undoes it
  void Skip(u32 count) { value_ += count * increment_; }

 private:
  u32 value_;
  const u32 increment_;
};

}  // namespace roz
