#pragma once

#include <span>

#include "platform/types.h"

namespace roz {

// The pictures that a picture may refer to, by their distance in output order.
struct HevcReferenceSet {
  struct Entry {
    u32 distance = 0;     // from the entry before, at first from the picture itself
    bool isUsed = false;  // else it is only kept for later pictures
  };
  u32 count = 0;
  Entry entries[2];
};

// One place in the pattern that temporal layers make.
struct HevcPosition {
  u32 temporalId = 0;
  u32 reference = 0;  // position that it refers to
  u32 pocOffset = 0;
  i32 set = -1, alternativeSet = -1;  // the latter when position 0 holds no picture; -1: none
};

// How pictures follow each other, and so what the parameter sets say of it. Position 0 is the last
// one of the pattern before.
struct HevcReferenceStructure {
  std::span<const HevcPosition> positions;
  std::span<const HevcReferenceSet> sets;
  u32 extraPictures = 0;  // kept besides the current one
  u32 pocLsbBits = 4;
  bool restartsAnywhere = false;  // a CRA picture begins a pattern, else it ends one

  // No slot to spare: a picture takes the one that was freed last, be it by the picture itself, and
  // has it until the next one. Otherwise it takes the first that was free before it came.
  bool reusesSlots = false;
};

// Of 1 to 4 temporal layers.
const HevcReferenceStructure& GetHevcReferenceStructure(u32 temporalLayerCount);
const HevcReferenceStructure& GetLegacyHevcReferenceStructure(u32 temporalLayerCount);

}  // namespace roz
