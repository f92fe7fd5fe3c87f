#pragma once

#include "addressing/tiling/tile_mode.h"

namespace roz {

// A surface as its element addresses depend on it
struct AddressedSurface {
  u32 tileMode = 0, tileType = 0;
  u32 bitsPerElement = 0, pitch = 0, height = 0, numSlices = 1;
  u32 numSamples = 1, numFrags = 0;  // 0 fragments: as many as samples
  bool hasDepthOrder = false;        // the samples of an element stand together
  bool hasOnePipeGroup = false;
  const TileInfo* tileInfo = nullptr;      // of macro tiles
  u32 bankSwizzle = 0, pipeSwizzle = 0;    // with kLibraryCombinedSwizzle both in the first
  u32 componentOffset = 0, component = 0;  // bits of one part of a depth element; 0: all
};

struct ElementCoord {
  u32 x = 0, y = 0, slice = 0, sample = 0;
  bool operator==(const ElementCoord&) const = default;
};

struct ElementAddr {
  u64 bytes = 0;
  u32 bitPosition = 0;  // below 8
};

// Starts a surface at another bank and pipe, so that surfaces used together don't compete for them.
struct BankPipeSwizzle {
  u32 bank = 0, pipe = 0;
};

// --- Parts of an address that all engines compute alike, in bits. Each has its inverse.

u32 GetThickness(const AddressedSurface&);  // slices of a micro tile
u32 GetTileBits(const AddressedSurface&);   // of a micro tile with all its samples

// The place inside a micro tile
u64 GetElementBits(const AddressedSurface&, const ElementCoord&);
void AddElement(const AddressedSurface&, u64 elementBits, ElementCoord* tileOrigin);

u64 GetLinearBits(const AddressedSurface&, const ElementCoord&);
ElementCoord FindLinearElement(const AddressedSurface&, u64 bits);

u64 GetMicroBits(const AddressedSurface&, const ElementCoord&);
ElementCoord FindMicroElement(const AddressedSurface&, u64 bits);

}  // namespace roz
