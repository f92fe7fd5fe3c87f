#include "addressing/tiling/engine10b_addressing.h"
#include "tests/addressing/tiling/addressing_client.h"

namespace roz {
namespace {

class TiledLayout : public testing::TestWithParam<u32> {
 protected:
  const u32 family = GetParam();
  const TileWords words = family == 110 ? TileWords::OfFamily110() : TileWords::OfFamily130();
  const std::unique_ptr<AddressingEngine10, AddressingDeleter> engine =
      CreateAddressing<AddressingEngine10>({.engine = 10,
                                            .family = family,
                                            .revision = 45,
                                            .createFlags = kCreateCheckRecordSizes,
                                            .bankCode = 1,
                                            .tileWords = words.tiles,
                                            .macroTileWords = words.macroTiles});
};

INSTANTIATE_TEST_SUITE_P(Families, TiledLayout, testing::Values(110, 130));

// Both planes of a tiled NV12 picture, as the layout of resources asks for them
TEST_P(TiledLayout, PlanesOfAPicture) {
  struct {
    u32 format, width, height, pitch, paddedHeight;
    TileInfo tiles, codes;
  } planes[] = {{1, 1920, 1088, 1920, 1152, {8, 1, 4, 2, 256, 5}, {2, 0, 2, 1, 2, 4}},
                {7, 960, 544, 960, 576, {8, 1, 2, 2, 256, 5}, {2, 0, 1, 1, 2, 4}}};
  for (const auto& plane : planes) {
    SCOPED_TRACE(plane.format);
    TileInfo wanted, tiles, codes;
    SurfaceInfoOutput info = {.tileInfo = &tiles};
    ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(),
                                         {.tileMode = kTileModeMacro,
                                          .format = plane.format,
                                          .numSamples = 1,
                                          .width = plane.width,
                                          .height = plane.height,
                                          .numSlices = 1,
                                          .tileInfo = &wanted},
                                         info),
              SurfAddrOk);
    EXPECT_EQ(info.pitch, plane.pitch);
    EXPECT_EQ(info.height, plane.paddedHeight);
    EXPECT_EQ(info.surfSize, u64(plane.pitch) * plane.paddedHeight * info.bitsPerElement / 8);
    EXPECT_EQ(info.baseAlign, 8192u);
    EXPECT_EQ(info.pitchAlign, 64u);
    EXPECT_EQ(info.tileMode, u32(kTileModeMacro));
    EXPECT_EQ(info.tileIndex, family == 110 && plane.format == 7 ? 11u : 10u);
    EXPECT_EQ(tiles, plane.tiles);
    ConvertTileInfoAnswer answer = {.tileInfo = &codes};
    ASSERT_EQ(engine->ConvertTileInfo({.tileInfo = &tiles}, answer), SurfAddrOk);
    EXPECT_EQ(codes, plane.codes);
  }
}

// Whatever is asked for: sizes are whole multiples of their alignments, hold the request, and
// asking for the padded size again changes nothing.
TEST_P(TiledLayout, PaddedSizesStay) {
  constexpr u32 kModes[] = {kTileModeLinear, kTileModeLinearAligned, kTileModeMicro,
                            kTileModeMicroThick, kTileModeMacro};
  constexpr u32 kSizes[][2] = {{1, 1}, {33, 7}, {100, 100}, {720, 576}, {1921, 1081}};
  for (const u32 mode : kModes) {
    for (const u32 bits : {8u, 16u, 32u, 64u, 128u}) {
      for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(testing::Message() << mode << ' ' << bits << ' ' << width);
        SurfaceInfoInput surface = {.tileMode = mode,
                                    .bitsPerPixel = bits,
                                    .width = width,
                                    .height = height,
                                    .numSlices = 3};
        SurfaceInfoOutput info, again;
        const u32 result = SurfAddrComputeSurfaceInfo(engine.get(), surface, info);
        if (result != SurfAddrOk) {  // the tile table has no entry for it
          EXPECT_EQ(mode, u32(kTileModeMacro));
          continue;
        }
        EXPECT_GE(info.pitch, width);
        EXPECT_GE(info.height, height);
        EXPECT_GE(info.depth, 3u);
        EXPECT_EQ(info.pitch % info.pitchAlign, 0u);
        EXPECT_EQ(info.depth % info.depthAlign, 0u);
        EXPECT_EQ(info.surfSize, u64(info.pitch) * info.height * info.depth * bits / 8);
        EXPECT_EQ(info.surfSize % info.baseAlign, 0u);

        surface.width = info.pitch;
        surface.height = info.height;
        surface.numSlices = info.depth;
        ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, again), SurfAddrOk);
        EXPECT_EQ(again.pitch, info.pitch);
        EXPECT_EQ(again.surfSize, info.surfSize);
      }
    }
  }
}

TEST_P(TiledLayout, BadRequestsAreRefused) {
  struct {
    const char* name;
    SurfaceInfoInput surface;
    TileInfo tiles;
  } cases[] = {
      {"more fragments than samples", {.tileMode = kTileModeMacro, .numSamples = 2, .numFrags = 4}},
      {"made for older GPUs", {.tileMode = kTileModeMacroAspect2}},
      {"banks swapped", {.tileMode = kTileModeSwapped}},
      {"row groups", {.tileMode = kTileModeRowGroups}},
      {"aspect above the banks", {.tileMode = kTileModeMacro}, {4, 1, 1, 8, 256, 5}},
      {"three banks", {.tileMode = kTileModeMacro}, {3, 1, 1, 1, 256, 5}},
      {"no split", {.tileMode = kTileModeMacro}, {4, 1, 1, 1, 0, 5}}};
  for (auto& [name, surface, tiles] : cases) {
    surface.bitsPerPixel = 32;
    surface.width = surface.height = 256;
    surface.numSlices = 1;
    surface.tileInfo = &tiles;
    SurfaceInfoOutput info;
    EXPECT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, info), SurfAddrInvalidParams)
        << name;
  }
}

TEST_P(TiledLayout, SmallMipLevelsAreMicroTiled) {
  SurfaceInfoInput surface = {.tileMode = kTileModeMacro,
                              .bitsPerPixel = 8,
                              .width = 512,
                              .height = 512,
                              .numSlices = 1,
                              .mipLevel = 1};
  SurfaceInfoOutput info;
  ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMacro));
  surface.width = 32;
  ASSERT_EQ(SurfAddrComputeSurfaceInfo(engine.get(), surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMicro));
  EXPECT_EQ(info.pitch, 32u);
}

TEST_P(TiledLayout, UnknownTileIndexIsRefused) {
  const auto indexed = CreateAddressing<AddressingEngine10>({.engine = 10,
                                                             .family = family,
                                                             .revision = 45,
                                                             .createFlags = kCreateUseTileIndex,
                                                             .tileWords = words.tiles,
                                                             .tileWordCount = 11,
                                                             .macroTileWords = words.macroTiles});
  SurfaceInfoInput surface = {.bitsPerPixel = 8, .width = 256, .height = 256, .numSlices = 1};
  SurfaceInfoOutput info;
  surface.tileIndex = 10;
  EXPECT_EQ(SurfAddrComputeSurfaceInfo(indexed.get(), surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMacro));
  for (const u32 index : {11u, 32u, 1000u}) {
    surface.tileIndex = index;
    EXPECT_EQ(SurfAddrComputeSurfaceInfo(indexed.get(), surface, info), SurfAddrInvalidParams);
  }
}

}  // namespace
}  // namespace roz
