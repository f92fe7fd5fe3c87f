#include <set>

#include "addressing/tiling/engine10b_addressing.h"
#include "addressing/tiling/older/engine8_addressing.h"
#include "addressing/tiling/tile_info.h"
#include "tests/addressing/tiling/addressing_client.h"
#include "tests/addressing/tiling/one_to_one.h"

namespace roz {
namespace {

AddressedSurface MakeMacroSurface(u32 mode, u32 type, u32 bits, const TileInfo& tiles, u32 pipes) {
  return {.tileMode = mode,
          .tileType = type,
          .bitsPerElement = bits,
          .pitch = GetMacroWidth(tiles, pipes),
          .height = GetMacroHeight(tiles),
          .numSlices = 2u * GetTileModeProperties(mode).thickness,
          .tileInfo = &tiles,
          .bankSwizzle = 1,
          .pipeSwizzle = 1};
}

class TiledAddresses : public testing::Test {
 protected:
  const TileWords words = TileWords::OfFamily110();
  const SurfAddrCreateInput input = {
      .engine = 10, .family = 110, .bankCode = 1, .tileWords = words.tiles};
  const std::unique_ptr<AddressingEngine10, AddressingDeleter> engine =
      CreateAddressing<AddressingEngine10>(input);
};

TEST_F(TiledAddresses, EveryPipeConfigurationIsOneToOne) {
  for (const u32 config : {1, 5, 6, 7, 9, 10, 11, 12, 13, 14, 17, 18}) {
    SCOPED_TRACE(testing::Message() << "configuration " << config);
    const TileInfo tiles = {4, 1, 2, 2, 1024, config};
    ExpectOneToOne(*engine, MakeMacroSurface(kTileModeMacro, kTileTypeThin, 32, tiles,
                                             PipesOfConfig(config, 0)));
  }
}

TEST_F(TiledAddresses, EveryTileModeIsOneToOne) {
  const TileInfo tiles = {8, 2, 1, 2, 4096, 5};
  for (const u32 mode :
       {kTileModeMacro, kTileModeMacroThick, kTileModeRotated, kTileModeRotatedThick,
        kTileModeMacroThick8, kTileModeBlock, kTileModeBlockMacro, kTileModeBlockRotatedThick}) {
    SCOPED_TRACE(testing::Message() << "mode " << mode);
    ExpectOneToOne(*engine, MakeMacroSurface(mode, kTileTypeThin, 16, tiles, 4));
  }
  for (const u32 type : {kTileTypeDisplay, kTileTypeRotated}) {
    SCOPED_TRACE(testing::Message() << "type " << type);
    ExpectOneToOne(*engine, MakeMacroSurface(kTileModeMacro, type, 64, tiles, 4));
  }
  ExpectOneToOne(*engine, MakeMacroSurface(kTileModeMacroThick, kTileTypeThick, 32, tiles, 4));
  for (const u32 mode : {kTileModeLinearAligned, kTileModeMicro, kTileModeMicroThick}) {
    SCOPED_TRACE(testing::Message() << "mode " << mode);
    ExpectOneToOne(
        *engine,
        {.tileMode = mode, .bitsPerElement = 32, .pitch = 64, .height = 24, .numSlices = 8});
  }
}

TEST_F(TiledAddresses, SamplesBeyondTheSplitAreOneToOne) {
  const TileInfo tiles = {8, 1, 1, 1, 512, 5};
  for (const u32 type : {kTileTypeThin, kTileTypeDepthOrder}) {
    AddressedSurface surface = MakeMacroSurface(kTileModeMacro, type, 32, tiles, 4);
    surface.numSamples = 8;
    ExpectOneToOne(*engine, surface);
  }
}

// The bank of a tile on the printed example: 4 banks, 2 pipes
TEST_F(TiledAddresses, NeighboursLieInOtherBanks) {
  const TileInfo tiles = {4, 1, 1, 1, 256, 1};
  const AddressedSurface surface = {.tileMode = kTileModeMacro,
                                    .tileType = kTileTypeThin,
                                    .bitsPerElement = 32,
                                    .pitch = 64,
                                    .height = 32,
                                    .tileInfo = &tiles};
  const auto getBank = [&](u32 x, u32 y) {
    ElementAddr address;
    EXPECT_EQ(engine->ComputeAddrFromCoord(surface, {x, y}, &address), SurfAddrOk);
    return address.bytes / 512 % 4;
  };
  EXPECT_EQ(getBank(0, 0), 0u);
  EXPECT_EQ(getBank(16, 0), 1u);
  EXPECT_EQ(getBank(0, 8), 2u);
}

TEST_F(TiledAddresses, UnusableSurfacesAreRefused) {
  const TileInfo tiles = {4, 1, 1, 1, 256, 1}, none;
  const AddressedSurface good = {.tileMode = kTileModeMacro,
                                 .bitsPerElement = 32,
                                 .pitch = 64,
                                 .height = 32,
                                 .tileInfo = &tiles};
  const auto compute = [&](auto change, const ElementCoord& at = {}) {
    AddressedSurface surface = good;
    change(surface);
    ElementAddr address;
    ElementCoord found;
    const u32 result = engine->ComputeAddrFromCoord(surface, at, &address);
    if (at == ElementCoord{}) {
      EXPECT_EQ(engine->ComputeCoordFromAddr(surface, {}, &found), result);
    }
    return result;
  };
  EXPECT_EQ(compute([](AddressedSurface&) {}), SurfAddrOk);
  EXPECT_EQ(compute([](AddressedSurface&) {}, {.x = 64, .y = 32}), SurfAddrOk);
  EXPECT_EQ(compute([](AddressedSurface&) {}, {.x = 65}), SurfAddrInvalidParams);
  EXPECT_EQ(compute([](AddressedSurface& it) { it.pitch = 8; }), SurfAddrInvalidParams);
  EXPECT_EQ(compute([](AddressedSurface& it) { it.height = 0; }), SurfAddrInvalidParams);
  EXPECT_EQ(compute([](AddressedSurface& it) { it.numSamples = 17; }), SurfAddrInvalidParams);
  EXPECT_EQ(compute([](AddressedSurface& it) { it.bitsPerElement = 0; }), SurfAddrInvalidParams);
  EXPECT_EQ(compute([](AddressedSurface& it) { it.tileMode = 99; }), SurfAddrInvalidParams);
  EXPECT_EQ(compute([&](AddressedSurface& it) { it.tileInfo = &none; }), SurfAddrInvalidParams);
}

TEST_F(TiledAddresses, SwizzlesSplitAndCombine) {
  const TileInfo tiles = {8, 1, 1, 1, 256, 5};
  for (u32 bank = 0; bank < 8; ++bank) {
    for (u32 pipe = 0; pipe < 4; ++pipe) {
      const u32 swizzle = engine->CombineBankPipeSwizzle({bank, pipe}, tiles, 0);
      EXPECT_EQ(engine->SplitTileSwizzle(swizzle, tiles).bank, bank);
      EXPECT_EQ(engine->SplitTileSwizzle(swizzle, tiles).pipe, pipe);
      EXPECT_EQ(engine->CombineBankPipeSwizzle({bank, pipe}, tiles, 0x100000), swizzle ^ 0x1000);
    }
  }
  const auto getBank = [&](u32 options, u32 index, u32 banks) {
    const TileInfo changed = {banks, 1, 1, 1, 256, 5};
    return engine
        ->SplitTileSwizzle(engine->ComputeBaseSwizzle(options, index, kTileModeMacro, &changed),
                           changed)
        .bank;
  };
  EXPECT_EQ(getBank(0, 3, 8), 1u);
  EXPECT_EQ(getBank(TiledAddressing::kSwizzleInOrder, 3, 8), 3u);
  EXPECT_EQ(getBank(0, 1, 16), 7u);
  EXPECT_EQ(getBank(TiledAddressing::kSwizzleHalfTheBanks, 1, 16), 3u);

  // A slice's swizzle is what its address adds.
  u32 swizzle;
  ASSERT_EQ(engine->ComputeSliceSwizzle(kTileModeMacro, 0, 2, 0, tiles, &swizzle), SurfAddrOk);
  EXPECT_EQ(engine->SplitTileSwizzle(swizzle, tiles).bank, 6u);
}

// Clients compute addresses by these equations.
TEST_F(TiledAddresses, EquationsGiveTheAddressInABlock) {
  TileWords table;
  table.tiles[4] = 0x00265112;   // depth, wide banks
  table.tiles[9] = 0x00000108;   // micro tiles
  table.tiles[10] = 0x00261110;  // macro tiles
  table.tiles[13] = 0x00000109;
  table.tiles[14] = 0x002A1111;
  table.tiles[16] = 0x00251B11;
  table.tiles[17] = 0x00251C51;  // another pipe configuration
  table.tiles[23] = 0x00261111;  // whole blocks
  for (const u32 family : {110, 130}) {
    SurfAddrCreateInput creation = input;
    TileWords other = TileWords::OfFamily130();
    other.tiles[9] = 0x00000108;
    other.tiles[11] = 0x00000114;  // whole blocks
    std::ranges::fill(other.macroTiles, 0x98);
    creation.family = family;
    creation.revision = 45;
    creation.tileWords = family == 110 ? table.tiles : other.tiles;
    creation.macroTileWords = other.macroTiles;
    const auto object = CreateAddressing<AddressingEngine10>(creation);
    const SwizzleEquation* equations;
    ASSERT_GT(object->GetEquationTable(&equations), 3u);

    std::set<u32> seen;
    for (const u32 mode : {kTileModeMicro, kTileModeMacro, kTileModeBlock}) {
      for (const u32 type : {kTileTypeDisplay, kTileTypeThin}) {
        for (u32 i = 0; i < 10; ++i) {
          const u32 size = i % 5, flags = i < 5 ? 0 : u32(kSurfaceWholeBlocks64K);
          SCOPED_TRACE(testing::Message() << family << ' ' << mode << ' ' << type << ' ' << i);
          TileInfo tiles;
          SurfaceInfoOutput info = {.tileInfo = &tiles};
          const SurfaceInfoInput wanted = {.tileMode = mode,
                                           .bitsPerPixel = 8u << size,
                                           .numSamples = 1,
                                           .width = 1024,
                                           .height = 512,
                                           .numSlices = 1,
                                           .surfaceFlags = kSurfaceWantEquationOnly | flags,
                                           .tileType = type};
          if (SurfAddrComputeSurfaceInfo(object.get(), wanted, info) != SurfAddrOk ||
              info.equationIndex == ~0u) {
            continue;
          }
          seen.insert(info.equationIndex);
          const AddressedSurface surface = {.tileMode = info.tileMode,
                                            .tileType = info.tileType,
                                            .bitsPerElement = 8u << size,
                                            .pitch = info.pitch,
                                            .height = info.height,
                                            .tileInfo = &tiles};
          for (u32 y = 0; y < info.tileBlockHeight; y += 3) {
            for (u32 x = 0; x < std::min(info.tileBlockWidth, 256u); x += 5) {
              ElementAddr address;
              ASSERT_EQ(object->ComputeAddrFromCoord(surface, {x, y}, &address), SurfAddrOk);
              ASSERT_EQ(EvaluateEquation(equations[info.equationIndex], x << size, y, 0),
                        address.bytes)
                  << x << ' ' << y;
            }
          }
        }
      }
    }

    EXPECT_GT(seen.size(), 5u);
  }
}

// --- Engine 8

class RowGroups : public testing::TestWithParam<u32> {};

INSTANTIATE_TEST_SUITE_P(AddressWords, RowGroups,
                         testing::Values(0x10001003, 0x10000002, 0x50001003, 0x40000011));

TEST_P(RowGroups, AreOneToOne) {
  const auto engine = CreateAddressing<AddressingEngine8>(
      {.engine = 8, .family = 105, .addrConfig = GetParam(), .bankCode = 1});
  for (const u32 bits : {8u, 16u, 32u, 64u}) {
    SCOPED_TRACE(bits);
    SurfaceInfoInput wanted = {.tileMode = kTileModeRowGroups,
                               .bitsPerPixel = bits,
                               .width = 200,
                               .height = 64,
                               .numSlices = 1};
    SurfaceInfoOutput info;
    ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), wanted, info), SurfAddrOk);
    EXPECT_EQ(info.surfSize % info.baseAlign, 0u);
    ExpectOneToOne(*engine, {.tileMode = kTileModeRowGroups,
                             .bitsPerElement = bits,
                             .pitch = info.pitch,
                             .height = info.height});
    wanted.numSamples = 2;
    EXPECT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), wanted, info), SurfAddrInvalidParams);
  }
}

}  // namespace
}  // namespace roz
