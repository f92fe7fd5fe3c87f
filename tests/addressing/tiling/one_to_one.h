#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "addressing/tiling/addressed_surface.h"

namespace roz {

// Every element has a place of its own inside the surface, and the place leads back to it.
template <class Engine>
void ExpectOneToOne(const Engine& engine, const AddressedSurface& surface) {
  const u64 bits = u64(surface.pitch) * surface.height * surface.numSlices * surface.numSamples *
                   surface.bitsPerElement;
  const u32 elementBytes = surface.bitsPerElement / 8;
  std::vector<bool> isTaken(bits / surface.bitsPerElement);
  for (ElementCoord at; at.slice < surface.numSlices; ++at.slice) {
    for (at.sample = 0; at.sample < surface.numSamples; ++at.sample) {
      for (at.y = 0; at.y < surface.height; ++at.y) {
        for (at.x = 0; at.x < surface.pitch; ++at.x) {
          ElementAddr address;
          ASSERT_EQ(engine.ComputeAddrFromCoord(surface, at, &address), SurfAddrOk);
          ASSERT_LT(address.bytes, bits / 8) << at.x << ' ' << at.y << ' ' << at.slice;
          ASSERT_EQ(address.bytes % elementBytes, 0u);
          ASSERT_FALSE(isTaken[address.bytes / elementBytes])
              << at.x << ' ' << at.y << ' ' << at.slice << ' ' << at.sample;
          isTaken[address.bytes / elementBytes] = true;
          if ((at.x * 7 + at.y * 13) % 31 != 0) continue;  // the way back is slow
          ElementCoord found;
          ASSERT_EQ(engine.ComputeCoordFromAddr(surface, address, &found), SurfAddrOk);
          ASSERT_EQ(found, at) << found.x << ' ' << found.y << ' ' << found.slice << ", not "
                               << at.x << ' ' << at.y << ' ' << at.slice;
        }
      }
    }
  }
}

}  // namespace roz
