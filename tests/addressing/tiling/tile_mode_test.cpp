#include "addressing/tiling/tile_mode.h"

#include <gtest/gtest.h>

#include "tests/addressing/tiling/fake_tile_mode_engine.h"

namespace roz {
namespace {

TEST(TileMode, CheaperModesReplaceWastefulOnes) {
  constexpr u32 kShrink = kSurfaceShrinkTileMode, kAvoid = kSurfaceAvoidPadding;
  struct {
    const char* name;
    u32 mode, width, height, flags, maxBaseAlign, expected;
  } cases[] = {
      {"nothing asked for", kTileModeMacro, 100, 100, 0, 0, kTileModeMacro},
      {"single row", kTileModeMacro, 2048, 1, kShrink, 0, kTileModeLinearAligned},
      {"single row of a depth surface", kTileModeMacro, 2048, 1, kShrink | kSurfaceDepth, 0,
       kTileModeMicro},
      {"padded pitch", kTileModeMacro, 2048, 1, kShrink | kSurfaceMinimumPitchAlign, 0,
       kTileModeMacro},
      {"below a macro tile", kTileModeMacro, 100, 100, kShrink, 0, kTileModeMicro},
      {"thick, below a macro tile", kTileModeMacroThick, 100, 100, kShrink, 0, kTileModeMicroThick},
      {"whole macro tiles", kTileModeMacro, 2048, 2048, kShrink, 0, kTileModeMacro},
      {"half as large again", kTileModeMacro, 171, 32, kShrink, 0, kTileModeMacro},
      {"more than half as large again", kTileModeMacro, 170, 32, kShrink, 0, kTileModeMicro},
      {"kept macro tiles", kTileModeMacro, 100, 100, kShrink | kSurfaceKeepMacroTiles, 0,
       kTileModeMacro},
      {"any padding", kTileModeMacro, 2048 + 8, 2048, kAvoid, 0, kTileModeMicro},
      {"no padding", kTileModeMacro, 2048, 2048, kAvoid, 0, kTileModeMacro},
      {"fixed mode", kTileModeBlock, 100, 100, kShrink, 0, kTileModeBlock},
      {"whole blocks", kTileModeMacro, 100, 100, kShrink | kSurfaceWholeBlocks64K, 0,
       kTileModeMacro},
      {"base alignment fits", kTileModeMacro, 2048, 2048, 0, 8192, kTileModeMacro},
      {"base alignment too large", kTileModeMacro, 2048, 2048, 0, 4096, kTileModeMicro}};
  const FakeTileModeEngine engine;
  for (const auto& [name, mode, width, height, flags, maxBaseAlign, expected] : cases) {
    SurfaceInfoInput surface = {.tileMode = mode,
                                .bitsPerPixel = 32,
                                .numSamples = 1,
                                .width = width,
                                .height = height,
                                .numSlices = 1,
                                .surfaceFlags = flags,
                                .maxBaseAlign = maxBaseAlign};
    engine.OptimizeTileMode(&surface);
    EXPECT_EQ(surface.tileMode, expected) << name;

    surface.tileMode = mode;
    surface.mipLevel = 1;
    engine.OptimizeTileMode(&surface);
    EXPECT_EQ(surface.tileMode, mode) << name << ", a mip level";
  }
}

TEST(TileMode, ClassReducesTheBaseAlignmentOfBlocks) {
  FakeTileModeEngine engine;
  engine.macro.bytes = 0x20000;
  SurfaceInfoInput surface = {.tileMode = kTileModeMacro,
                              .bitsPerPixel = 32,
                              .numSamples = 1,
                              .width = 2048,
                              .height = 2048,
                              .numSlices = 1,
                              .maxBaseAlign = 0x10000};
  engine.OptimizeTileMode(&surface);
  EXPECT_EQ(surface.tileMode, u32(kTileModeMacro));
  EXPECT_EQ(engine.reductions, 1u);

  surface.surfaceFlags = kSurfaceMatchDepthTiling;
  engine.OptimizeTileMode(&surface);
  EXPECT_EQ(surface.tileMode, u32(kTileModeMicro));
  EXPECT_EQ(engine.reductions, 1u);
}

TEST(TileMode, ThickTilesFitAMemoryRow) {
  struct {
    u32 mode, bits, rowBytes, expected;
  } cases[] = {{kTileModeMacroThick8, 64, 4096, kTileModeMacroThick8},
               {kTileModeMacroThick8, 64, 2048, kTileModeMacroThick},
               {kTileModeMacroThick8, 64, 1024, kTileModeMacro},
               {kTileModeRotatedThick8, 64, 1024, kTileModeRotated},
               {kTileModeMacroThick, 128, 2048, kTileModeMacro},
               {kTileModeBlockThick, 128, 2048, kTileModeBlock},
               {kTileModeMicroThick, 128, 1024, kTileModeMicroThick},
               {kTileModeMacro, 128, 512, kTileModeMacro}};
  FakeTileModeEngine engine;
  for (const auto& [mode, bits, rowBytes, expected] : cases) {
    engine.rowBytes_ = rowBytes;
    engine.libFlags_ = 0;
    EXPECT_EQ(engine.DowngradeThickTileMode(mode, bits), expected) << mode << ' ' << rowBytes;
    engine.libFlags_ = kLibraryKeepThickModes;
    EXPECT_EQ(engine.DowngradeThickTileMode(mode, bits), mode) << mode << ' ' << rowBytes;
  }
}

}  // namespace
}  // namespace roz
