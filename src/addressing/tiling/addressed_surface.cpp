/*
 * Turns the coordinates of an element into a bit offset and back, for linear and micro-tiled
 * surfaces. GetMicroBits adds up slab, tile and place inside the tile; the last part comes from
 * GetElementBits, which AddElement undoes for FindMicroElement. Each pair must change together,
 * since the inverse divides by the very sizes that the other multiplied by. Nothing checks ranges
 * here: pitch, height and bits of an element must not be 0.
 */
#include "addressing/tiling/addressed_surface.h"

#include "addressing/tiling/micro_tile.h"

namespace roz {

u32 GetThickness(const AddressedSurface& surface) {
  return GetTileModeProperties(surface.tileMode).thickness;
}

// 8 x 8 elements in each slice: 32 bits and 4 samples in a thin tile make 8192 bits.
u32 GetTileBits(const AddressedSurface& surface) {
  return GetThickness(surface) * surface.bitsPerElement * surface.numSamples * 64;
}

u64 GetElementBits(const AddressedSurface& surface, const ElementCoord& at) {
  const u64 index =
      GetElementIndex(GetMicroTileOrder(surface.bitsPerElement, surface.tileMode, surface.tileType),
                      at.x, at.y, at.slice);
  const u32 bits = surface.bitsPerElement;
  // With depth order the samples of an element are neighbours, otherwise each sample has its own
  // part of the tile. For index 5, sample 2 of 4 and 32 bits: (5 * 4 + 2) * 32 = 704, or 5 * 32 +
  // 2 * 2048 = 4256.
  return surface.hasDepthOrder
             ? (index * surface.numSamples + at.sample) * bits
             : index * bits + u64(at.sample) * (GetTileBits(surface) / surface.numSamples);
}

// The inverse: adds the place inside a micro tile.
void AddElement(const AddressedSurface& surface, u64 elementBits, ElementCoord* at) {
  u64 bits = surface.bitsPerElement, index;
  if (surface.hasDepthOrder) {
    // A part of the depth elements starts at its own offset and is packed by its own width. An
    // elementBits below that offset would wrap around.
    if (surface.component != 0 && surface.component != bits) {
      elementBits -= surface.componentOffset;
      bits = surface.component;
    }
    // 704 / 128 gives index 5 back, and 704 / 32 % 4 sample 2.
    index = elementBits / (bits * surface.numSamples);
    at->sample = u32(elementBits / bits % surface.numSamples);
  } else {
    const u64 sampleBits = GetTileBits(surface) / surface.numSamples;
    at->sample = u32(elementBits / sampleBits);
    index = elementBits % sampleBits / bits;
  }
  const MicroTilePosition position = FindElement(
      GetMicroTileOrder(surface.bitsPerElement, surface.tileMode, surface.tileType), u32(index));
  // Added, not set: the caller must pass the first element of the tile. The sample was overwritten
  // above.
  at->x += position.x;
  at->y += position.y;
  at->slice += position.slice;
}

// --- Linear and micro-tiled surfaces, in bits

u64 GetLinearBits(const AddressedSurface& surface, const ElementCoord& at) {
  // Samples are outermost: all slices of sample 0 come before those of sample 1. The cast keeps
  // the products in 64 bits.
  const u64 row = (u64(at.sample) * surface.numSlices + at.slice) * surface.height + at.y;
  return (row * surface.pitch + at.x) * surface.bitsPerElement;
}

ElementCoord FindLinearElement(const AddressedSurface& surface, u64 bits) {
  const u64 index = bits / surface.bitsPerElement, row = index / surface.pitch,
            slice = row / surface.height;
  return {u32(index % surface.pitch), u32(row % surface.height), u32(slice % surface.numSlices),
          u32(slice / surface.numSlices)};
}

u64 GetMicroBits(const AddressedSurface& surface, const ElementCoord& at) {
  const u64 tile = u64(at.y / 8) * (surface.pitch / 8) + at.x / 8;
  // A slab is one layer of tiles, as many slices as a tile is thick.
  const u64 slabBits = u64(GetTileBits(surface)) * surface.pitch * surface.height / 64;
  return at.slice / GetThickness(surface) * slabBits + tile * GetTileBits(surface) +
         GetElementBits(surface, at);
}

ElementCoord FindMicroElement(const AddressedSurface& surface, u64 bits) {
  const u32 tileBits = GetTileBits(surface);
  const u64 slabBits = u64(tileBits) * surface.pitch * surface.height / 64;
  const u64 tile = bits % slabBits / tileBits;
  // The tile's origin; the pitch must be a multiple of 8, or tiles would be counted into the wrong
  // row.
  ElementCoord at = {.x = u32(tile % (surface.pitch / 8)) * 8,
                     .y = u32(tile / (surface.pitch / 8)) * 8,
                     .slice = u32(bits / slabBits) * GetThickness(surface)};
  AddElement(surface, bits % slabBits % tileBits, &at);
  return at;
}

}  // namespace roz
