/*
 * Tests the tile tables and metadata addressing of AddressingEngine10B against a small, hand-built
 * set of tile words. The fixture fills the words first and then creates an engine from them, so
 * the entry numbers expected in the tests refer to its constructor. The first tests follow the
 * choice of a tile entry and macro mode, directly and through whole surface queries. The later
 * ones compute metadata addresses for many tiles, collect them in sets to detect collisions, and
 * convert a sample back to coordinates.
 */
#include "addressing/tiling/engine10b_addressing.h"

#include <set>

#include "tests/addressing/tiling/addressing_client.h"

namespace roz {
namespace {

// The tile word stores the pipe configuration minus one, from bit 6 upwards.
constexpr u32 kPipeConfig = 5, kCode = (kPipeConfig - 1) << 6;

// Depth entries keep their split code at bit 11 and the others at bit 25. The code also means
// different things: for depth it gives 64 << code bytes, while for the others it scales the bytes
// of one sample's micro tile, with 256 bytes as the least.
constexpr u32 MakeTileWord(u32 modeCode, u32 type, u32 splitCode) {
  const u32 split = type == kTileTypeDepthOrder ? splitCode << 11 : splitCode << 25;
  return modeCode << 2 | kCode | type << 22 | split;
}

class Engine10B : public testing::Test {
 protected:
  Engine10B() {
    // Entries 1 to 4 split at 128, 256, 512 and 1024 bytes. Entry 0 is overwritten on the next
    // line and splits at 256 bytes like entry 2.
    for (u32 i = 0; i < 5; ++i) words.tiles[i] = MakeTileWord(4, kTileTypeDepthOrder, i);
    words.tiles[0] = MakeTileWord(4, kTileTypeDepthOrder, 2);
    words.tiles[5] = MakeTileWord(2, kTileTypeDepthOrder, 0);
    words.tiles[8] = MakeTileWord(1, kTileTypeDisplay, 0);
    words.tiles[10] = MakeTileWord(4, kTileTypeDisplay, 1);
    words.tiles[13] = MakeTileWord(2, kTileTypeThin, 0);
    words.tiles[14] = MakeTileWord(4, kTileTypeThin, 1);
    words.tiles[16] = MakeTileWord(5, kTileTypeThin, 1);
    // Each size of a micro tile has other banks: 16 of them first, then ever fewer.
    for (u32 i = 0; i < 16; ++i) words.macroTiles[i] = (3 - i % 8 / 2) << 6 | i % 2 << 2 | 2;
    // Has to stay last, since the engine is created from the words filled in above.
    engine = Create(130);
  }

  // The family is a parameter because support for data metadata depends on it: the tests expect it
  // for 130 and not for 120.
  std::unique_ptr<AddressingEngine10B, AddressingDeleter> Create(u32 family) {
    return CreateAddressing<AddressingEngine10B>({.engine = 10,
                                                  .family = family,
                                                  .revision = 45,
                                                  .addrConfig = 1u << 28,  // rows of 2 KiB
                                                  .tileWords = words.tiles,
                                                  .macroTileWords = words.macroTiles});
  }

  // Declared before the engine so that it is destroyed after it, and the arrays handed over at
  // creation outlive the engine.
  TileWords words;
  std::unique_ptr<AddressingEngine10B, AddressingDeleter> engine;
};

// The index is the log2 of the micro tile's bytes over 64, after limiting them to the split, plus
// 8 for whole 64K blocks. At 32 bits, 8 x 8 pixels take 256 bytes, which gives 2, or 10 with whole
// blocks. Four samples take 1024 bytes, are cut to 512 and give 3. With the sample mask flag the
// sample count is left out, so 8 bits stay at 64 bytes and index 0.
TEST_F(Engine10B, BytesOfAMicroTileChooseTheMacroTile) {
  struct {
    const char* name;
    u32 entry, flags, bits, samples, index, splitBytes;
  } cases[] = {{"smallest", 14, 0, 8, 1, 0, 256},
               {"32 bits", 14, 0, 32, 1, 2, 512},
               {"whole blocks", 14, kSurfaceWholeBlocks64K, 32, 1, 10, 512},
               {"block mode", 16, 0, 32, 1, 10, 512},
               {"samples", 14, 0, 32, 4, 3, 512},
               {"samples of a mask", 14, kSurfaceSampleMask, 8, 4, 0, 256},
               {"depth, split by bytes", 1, 0, 32, 8, 1, 128},
               {"row of memory", 4, 0, 32, 16, 4, 1024},
               {"micro tiles", 13, 0, 32, 1, kNoMacroMode, 64},
               {"no such entry", 32, 0, 32, 1, kNoMacroMode, 0}};
  for (const auto& row : cases) {
    TileInfo tiles;
    EXPECT_EQ(engine->GetMacroModeIndex(row.entry, row.flags, row.bits, row.samples, &tiles,
                                        nullptr, nullptr),
              row.index)
        << row.name;
    EXPECT_EQ(tiles.tileSplitBytes, row.splitBytes) << row.name;
  }
}

// Without a current entry, the search finds entry 3, whose split is 512 bytes. Entry 1 is kept
// although it splits at 128 bytes, because its mode and type agree. Entry 5 has the wrong mode, so
// the search runs again.
TEST_F(Engine10B, ASurfaceKeepsItsEntryWhateverTheSplit) {
  const TileInfo tiles = {.tileSplitBytes = 512, .pipeConfig = kPipeConfig};
  const auto find = [&](u32 current) {
    return engine->LookupTileIndex(tiles, kTileModeMacro, kTileTypeDepthOrder, current);
  };
  EXPECT_EQ(find(kNoTileIndex), 3u);
  EXPECT_EQ(find(1), 1u);
  EXPECT_EQ(find(5), 3u) << "that one is micro-tiled";
}

// One fragment but four samples: 256 * 4 bytes, cut to the 512-byte split, give macro mode 3.
// Counting fragments instead would give 2.
TEST_F(Engine10B, MacroModeOfGivenTilesCountsAllSamples) {
  TileInfo tiles = {4, 1, 1, 1, 512, kPipeConfig};
  SurfaceInfoOutput info;
  ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(),
                                       {.tileMode = kTileModeMacro,
                                        .bitsPerPixel = 32,
                                        .numSamples = 4,
                                        .width = 512,
                                        .height = 512,
                                        .numSlices = 1,
                                        .numFrags = 1,
                                        .tileInfo = &tiles,
                                        .tileType = kTileTypeThin,
                                        .tileIndex = kNoTileIndex},
                                       info),
            SurfAddrOk);
  EXPECT_EQ(info.tileIndex, 14u);
  EXPECT_EQ(info.macroModeIndex, 3u);
}

// Texture units read depth surfaces by the entry that serves the stencil too.
TEST_F(Engine10B, DepthSurfacesMatchAStencilEntryOrAreMicroTiled) {
  SurfaceInfoInput surface = {.tileMode = kTileModeMacro,
                              .bitsPerPixel = 8,
                              .numSamples = 1,
                              .width = 512,
                              .height = 512,
                              .numSlices = 1,
                              .surfaceFlags = kSurfaceDepth | kSurfaceMatchDepthTiling};
  SurfaceInfoOutput info;
  ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMacro));
  EXPECT_EQ(info.depthCompatTileIndex, 0u);

  // A micro tile now has 256 bytes and uses macro mode 2, whose bank code is 2. An 8-bit surface
  // with one sample has 64 bytes and mode 0 with bank code 3, so no shared entry exists and the
  // surface falls back to micro-tiled entry 5.
  surface.bitsPerPixel = 32;  // no 8-bit surface has these banks
  ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMicro));
  EXPECT_EQ(info.tileIndex, 5u);
  EXPECT_EQ(info.depthCompatTileIndex, 5u);
}

TEST_F(Engine10B, MaskOfFourSamples) {
  BriefSurfaceOutput mask;
  ASSERT_EQ(engine->ComputeSurfaceInfoBrief({.tileMode = kTileModeMacro,
                                             .width = 500,
                                             .height = 500,
                                             .numSlices = 2,
                                             .numSamples = 4},
                                            mask),
            SurfAddrOk);
  EXPECT_EQ(mask.bitsPerElement, 2u);
  EXPECT_EQ(mask.numSamples, 4u);
  EXPECT_EQ(mask.tileIndex, 14u);
  EXPECT_GE(mask.pitch, 500u);
  // Four samples of 2 bits make one byte per pixel, so the slice size in bytes equals the padded
  // pitch times the height.
  EXPECT_EQ(mask.sliceSize, u64(mask.pitch) * mask.height);
  EXPECT_EQ(mask.surfSize, 2 * mask.sliceSize);
  // Without a width, height or tile mode the request is refused.
  EXPECT_EQ(engine->ComputeSurfaceInfoBrief({.numSlices = 1, .numSamples = 1}, mask),
            SurfAddrInvalidParams);
}

// Each 8 x 8 tile of a surface has entries of its own, in the tile's pipe and bank.
TEST_F(Engine10B, MetadataAddressesAreOneToOne) {
  // 8 x 8 pixels of 32 bits take 256 bytes, so each step of the loop below moves to the next tile.
  constexpr u32 kBits = 32, kTileBytes = 256;
  const TileInfo tiles = {8, 1, 1, 1, 2048, kPipeConfig};
  std::set<u64> masks, depths;
  for (u64 byte = 0; byte < 4096 * kTileBytes; byte += kTileBytes) {
    ElementAddr mask, depth;
    ASSERT_EQ(engine->ComputeMaskMetaAddr(byte, kBits, tiles, &mask), SurfAddrOk);
    ASSERT_EQ(engine->ComputeDepthMetaAddr(byte, kBits, tiles, &depth), SurfAddrOk);
    // Pipes change every 256 bytes and there are 4 of them, so both sides are pipe numbers.
    EXPECT_EQ(mask.bytes / 256 % 4, byte / 256 % 4);
    // Mask entries can share a byte, so the bit position is part of the key. Depth entries are
    // told apart by their byte alone.
    masks.insert(mask.bytes * 8 + mask.bitPosition);
    depths.insert(depth.bytes);
  }
  EXPECT_EQ(masks.size(), 4096u);
  EXPECT_EQ(depths.size(), 4096u);

  DataMetaInfo info;
  EXPECT_EQ(engine->ComputeDataMetaInfo(32, 1, 0x200000, kTileModeMacro, tiles, &info), SurfAddrOk);
  // One byte of metadata serves 256 bytes of data, so 0x200000 gives 0x2000. For 0x210000 the
  // quotient 0x2100 is rounded up to a multiple of 0x400, which is 256 bytes in each of the 4
  // pipes.
  EXPECT_EQ(info.bytes, 0x2000u);
  EXPECT_TRUE(info.hasWholeBanks);
  EXPECT_EQ(engine->ComputeDataMetaInfo(32, 1, 0x210000, kTileModeMacro, tiles, &info), SurfAddrOk);
  EXPECT_EQ(info.bytes, 0x2400u);
  EXPECT_FALSE(info.hasWholeBanks || info.hasWholePipes);
  EXPECT_EQ(engine->ComputeDataMetaInfo(32, 1, 0x200000, kTileModeMicro, tiles, &info),
            SurfAddrNotSupported);
  EXPECT_EQ(Create(120)->ComputeDataMetaInfo(32, 1, 0x200000, kTileModeMacro, tiles, &info),
            SurfAddrNotSupported);
}

TEST_F(Engine10B, MetadataSurfacesLeadBackToTheirTiles) {
  for (const u32 config : {1, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 17, 18}) {
    for (const bool isMask : {false, true}) {
      // A failed ASSERT ends the whole test, so the trace has to name the configuration and the
      // kind of metadata.
      SCOPED_TRACE(testing::Message() << config << ' ' << isMask);
      const MetaSurface surface = {
          .isMask = isMask, .pitch = 900, .height = 600, .tileInfo = {8, 1, 1, 1, 256, config}};
      std::set<u64> taken;
      u32 tiles = 0;
      for (u32 slice = 0; slice < 2; ++slice) {
        for (u32 y = 0; y < 600; y += 8) {
          // The count advances in the loop header so that the continue below cannot skip it. A
          // width of 900 gives 113 columns, the last one partial, and 2 slices of 75 rows make
          // 16950 tiles.
          for (u32 x = 0; x < 900; x += 8, ++tiles) {
            const ElementCoord at = {x, y, slice};
            ElementAddr address;
            ElementCoord found;
            ASSERT_TRUE(engine->ComputeMetaAddrFromCoord(surface, at, &address));
            taken.insert(address.bytes * 8 + address.bitPosition);
            // Only the way back is sampled; the address of each tile has already been recorded. As
            // 113 is 16 * 7 + 1, the sampled columns shift from row to row.
            if (tiles % 7 != 0) continue;
            ASSERT_TRUE(engine->ComputeMetaCoordFromAddr(surface, address, &found));
            ASSERT_EQ(found, at) << x << ' ' << y << ": " << found.x << ' ' << found.y;
          }
        }
      }
      EXPECT_EQ(taken.size(), tiles);
    }
  }
  ElementAddr address;
  // A surface without tile info is refused.
  EXPECT_FALSE(engine->ComputeMetaAddrFromCoord({.pitch = 64, .height = 64}, {}, &address));
}

}  // namespace
}  // namespace roz
