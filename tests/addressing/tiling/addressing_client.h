#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "addressing/surface_addressing.h"

namespace roz {

struct AddressingDeleter {
  void operator()(SurfAddressing* addressing) const { addressing->Destroy(); }
};

// An object for one GPU. `Engine` is the class that it must turn out to be.
template <class Engine>
std::unique_ptr<Engine, AddressingDeleter> CreateAddressing(SurfAddrCreateInput input) {
  input.allocate = [](const SurfAddrAllocRequest* request) {
    return std::calloc(1, request->byteCount);
  };
  input.free = [](const SurfAddrFreeRequest* request) {
    std::free(request->pointer);
    return u32{0};
  };
  SurfAddrCreateOutput output;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrOk);
  return std::unique_ptr<Engine, AddressingDeleter>(static_cast<Engine*>(output.handle));
}

// Tile tables of a GPU with 4 pipes and 8 banks. Entry 0 is for depth, 8 linear, 10 and 11 for
// pictures.
struct TileWords {
  u32 tiles[32] = {}, macroTiles[16] = {};

  static TileWords OfFamily130() {
    TileWords words;
    words.tiles[0] = 0x00800110;
    words.tiles[8] = 0x00000104;
    words.tiles[10] = 0x00000110;
    words.macroTiles[0] = 0x98;
    words.macroTiles[1] = 0x94;
    return words;
  }
  static TileWords OfFamily110() {
    TileWords words;
    words.tiles[0] = 0x00261112;
    words.tiles[8] = 0x00000104;
    words.tiles[10] = 0x00261110;
    words.tiles[11] = 0x00251110;
    return words;
  }
};

}  // namespace roz
