#include <random>

#include "addressing/tiling/tile_mode_addressing.h"
#include "tests/addressing/tiling/addressing_client.h"

namespace roz {
namespace {

// Whatever the host's tables and the caller's request hold: the answer is an error, or a layout
// that holds the surface.
TEST(RandomRequests, GetAnErrorOrALayout) {
  std::mt19937 random(1);
  const auto pick = [&](std::initializer_list<u32> values) {
    return values.begin()[random() % values.size()];
  };
  u32 answered = 0;
  for (u32 round = 0; round < 200; ++round) {
    TileWords words;
    for (u32& word : words.tiles) word = random();
    for (u32& word : words.macroTiles) word = random();
    constexpr u32 kGpus[][2] = {{6, 70},   {6, 81},   {8, 95},  {8, 105},
                                {10, 110}, {10, 120}, {10, 130}};
    const auto& [engine, family] = kGpus[round % std::size(kGpus)];
    const auto addressing = CreateAddressing<SurfAddressing>(
        {.engine = engine,
         .family = family,
         .revision = random() % 128,
         .createFlags = random() & ~u32(kCreateCheckRecordSizes) & 0x7F,
         .addrConfig = random() & (engine == 6 ? 0xDF56 : 0x50011313),
         .bankCode = random() % 3,
         .rankCode = random() % 2,
         .tileWords = words.tiles,
         .macroTileWords = words.macroTiles,
         .minPitchAlign = pick({0, 1, 64, 100})});
    for (u32 i = 0; i < 200; ++i) {
      TileInfo wanted, tiles;
      if (random() % 4 == 0) {
        wanted = {pick({0, 2, 8, 16, 7}),      pick({0, 1, 4, 8, 1u << 30}),
                  pick({0, 1, 2, 8}),          pick({0, 1, 2, 8}),
                  pick({0, 1, 64, 512, 4096}), pick({0, 5, 8, 12, 17, 99})};
      }
      const SurfaceInfoInput surface = {.tileMode = random() % 27,
                                        .format = random() % 2 * (random() % 81),
                                        .bitsPerPixel = pick({1, 8, 16, 24, 32, 64, 96, 128}),
                                        .numSamples = pick({0, 1, 1, 2, 4, 8, 16}),
                                        .width = pick({0, 1, 7, 64, 1920, 4096, 1u << 24, ~0u}),
                                        .height = pick({0, 1, 9, 64, 1088, 16384}),
                                        .numSlices = pick({0, 1, 1, 1, 3, 8, 100}),
                                        .mipLevel = pick({0, 0, 0, 1, 5, 40}),
                                        .numMipLevels = pick({0, 1, 12, ~0u}),
                                        .surfaceFlags = random() & random() & random(),
                                        .numFrags = pick({0, 0, 1, 2, 8}),
                                        .tileInfo = &wanted,
                                        .tileType = random() % 5,
                                        .tileIndex = pick({~0u, ~1u, 0, 10, 31, 32, 999}),
                                        .basePitch = pick({0, 0, 1920}),
                                        .maxBaseAlign = pick({0, 0, 256, 0x10000})};
      SurfaceInfoOutput info = {.tileInfo = random() % 2 != 0 ? &tiles : nullptr};
      if (SurfAddrComputeSurfaceInfo(addressing.get(), surface, info) != SurfAddrOk) continue;
      ++answered;
      if (surface.format == 0 && surface.mipLevel == 0) {
        EXPECT_GE(info.pitch, surface.width);
        EXPECT_GE(info.height, surface.height);
        EXPECT_GE(info.depth, surface.numSlices);
      }
    }
  }
  EXPECT_GT(answered, 1000u);
}

}  // namespace
}  // namespace roz
