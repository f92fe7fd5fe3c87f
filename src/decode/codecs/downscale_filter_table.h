#pragma once

#include <array>
#include <span>

#include "core/root_object.h"

namespace roz {

// Eight taps for each of nine positions between two samples, the k-th for k/16 of the way.
using ScalerPhases = std::array<std::array<f32, 8>, 9>;

// How much of the spectrum a picture keeps that shrinks to `ratio` of its size (0 < ratio < 1).
f32 LookupScalerSharpness(f32 ratio);
// The filter that does it. The taps of each phase add up to 1.
ScalerPhases DesignScalerPhases(f32 cutoff);

// The filters with which the decoder block scales a picture down, as the block reads them.
class DownscaleFilterTable {
 public:
  u32 sourceWidth = 0, sourceHeight = 0;

  // kResultNotHandled: the output is not smaller than the source; the table stays.
  Result Update(u32 outputWidth, u32 outputHeight);

  std::span<const u8> GetBytes() const {
    return {reinterpret_cast<const u8*>(phases_), sizeof(phases_)};
  }

 private:
  // Fixed point of 12 bits: 1024 is 1.
  struct Taps {
    u16 vertical[8] = {}, horizontal[8] = {};
    u16 unused[112] = {};
  };
  struct Phase {
    Taps taps, copy;
  };
  static_assert(sizeof(Phase) == 512);

  Phase phases_[9];
};

}  // namespace roz
