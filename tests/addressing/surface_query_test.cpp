/*
 * Checks the part of a surface query that lies around an engine's own tiling: input checks, the
 * turning of pixels into elements and back, slice sizes, and tile indices. A fake engine stands in
 * for the tiling and keeps in `seen` the surface it was handed, so tests can look at both sides of
 * the conversion. Nearly all tests start from `kPicture` and change a field or two.
 */
#include <gtest/gtest.h>

#include "addressing/element_format.h"
#include "tests/addressing/tiling/fake_tile_mode_engine.h"

namespace roz {
namespace {

const SurfaceInfoInput kPicture = {
    .tileMode = kTileModeMicro, .bitsPerPixel = 32, .width = 100, .height = 50, .numSlices = 1};

// Works on a copy, so `kPicture` stays valid for the other cases. The lambdas have no captures,
// which lets them turn into this plain function pointer.
SurfaceInfoInput Change(void (*change)(SurfaceInfoInput&)) {
  SurfaceInfoInput surface = kPicture;
  change(surface);
  return surface;
}

TEST(SurfaceQuery, BadInputIsRefused) {
  // Each entry breaks `kPicture` in one respect. The last two need a pair of fields, as neither a
  // mip level of 1 nor two samples is refused for itself here.
  const SurfaceInfoInput bad[] = {
      Change([](SurfaceInfoInput& in) { in.bitsPerPixel = 129; }),
      Change([](SurfaceInfoInput& in) { in.bitsPerPixel = 0; }),
      Change([](SurfaceInfoInput& in) { in.tileMode = 26; }),
      Change([](SurfaceInfoInput& in) { in.numSlices = 0; }),
      Change([](SurfaceInfoInput& in) { in.format = 56; }),  // there is no such format
      Change([](SurfaceInfoInput& in) { in.tileMode = kChooseTileMode, in.mipLevel = 1; }),
      Change([](SurfaceInfoInput& in) { in.tileMode = kTileModeMicroThick, in.numSamples = 2; })};
  const FakeTileModeEngine engine;
  for (const SurfaceInfoInput& surface : bad) {
    SurfaceInfoOutput info;
    // The difference of the pointers is the index of the failing case.
    EXPECT_EQ(engine.QuerySurface(surface, info), SurfAddrInvalidParams) << &surface - bad;
  }
}

TEST(SurfaceQuery, RecordSizesAreCheckedOnDemand) {
  FakeTileModeEngine engine;
  // The wrong size goes unnoticed until the library flag is set.
  SurfaceInfoOutput info = {.size = 4};
  EXPECT_EQ(engine.QuerySurface(kPicture, info), SurfAddrOk);
  engine.libFlags_ = kLibraryCheckRecordSizes;
  EXPECT_EQ(engine.QuerySurface(kPicture, info), SurfAddrSizeMismatch);
}

TEST(SurfaceQuery, FormatsTurnPixelsIntoElementsAndBack) {
  struct {
    const char* name;
    // Width and height are in pixels, the element sizes are what the engine must see, and the
    // pitch is back in pixels. 50 compressed pixels are 13 blocks of 4 at full size; the row here
    // has 30, which give 8 blocks, and 8 x 4 = 32. Three elements a pixel turn 10 into 30, padded
    // to 32, and 32 / 3 rounds down to 10.
    u32 format, width, height, bits, elementWidth, elementHeight, pixelPitch;
  } cases[] = {{"one element for each pixel", 7, 100, 50, 16, 100, 50, 104},
               {"three elements for each pixel", 44, 10, 8, 8, 30, 8, 32 / 3},
               {"one-bit pixels", 37, 9, 8, 8, 2, 8, 64},
               {"compressed", 50, 30, 30, 128, 8, 8, 32},
               {"blocks of 5 x 5", 66, 12, 12, 128, 3, 3, 40}};
  const FakeTileModeEngine engine;
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    SurfaceInfoInput surface = kPicture;
    surface.format = row.format;
    surface.width = row.width;
    surface.height = row.height;
    SurfaceInfoOutput info;
    ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
    EXPECT_EQ(engine.seen.width, row.elementWidth);
    EXPECT_EQ(engine.seen.height, row.elementHeight);
    EXPECT_EQ(info.bitsPerElement, row.bits);
    EXPECT_EQ(info.pixelPitch, row.pixelPitch);
  }
}

TEST(SurfaceQuery, SomeChipsDropCutBlocks) {
  const FormatInfo format = GetFormatInfo(49);
  // With 3 as the second argument a block cut by the right edge is dropped, so 6 pixels give one
  // element; with 4 it counts and they give two. A height of 3 is less than a block and still
  // gives one.
  EXPECT_EQ(ConvertToElements(format, 3, {.width = 6, .height = 3}).width, 1u);
  EXPECT_EQ(ConvertToElements(format, 3, {.width = 6, .height = 3}).height, 1u);
  EXPECT_EQ(ConvertToElements(format, 4, {.width = 6, .height = 3}).width, 2u);
}

TEST(SurfaceQuery, LastSliceCoversThePadding) {
  FakeTileModeEngine engine;
  engine.sliceAlign = 4;
  SurfaceInfoInput surface = kPicture;
  surface.numSlices = 3;
  SurfaceInfoOutput info;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  // Three slices are padded to four, so an ordinary slice is a quarter of the surface.
  EXPECT_EQ(info.sliceSize, info.surfSize / 4);
  surface.sliceIndex = 2;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  // Slice 2 is the last and takes the padding slice with it: two quarters.
  EXPECT_EQ(info.sliceSize, info.surfSize / 2);
  surface.surfaceFlags = kSurfaceVolume;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  // For a volume the size covers all slices together.
  EXPECT_EQ(info.sliceSize, info.surfSize);
}

TEST(SurfaceQuery, OnlyTheLastSliceTellsOfTheNextLevel) {
  FakeTileModeEngine engine;
  engine.libFlags_ = kLibraryCheckMipTail;
  engine.resultFlags = kResultNextLevelIsMicroTiled;
  SurfaceInfoInput surface = kPicture;
  SurfaceInfoOutput info;
  // A lone slice is also the last one; of two slices, index 0 must not show the flag.
  for (const auto& [slices, index, isLast] :
       {std::tuple{1u, 0u, true}, {2, 0, false}, {2, 1, true}}) {
    surface.numSlices = slices;
    surface.sliceIndex = index;
    ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
    EXPECT_EQ(info.resultFlags != 0, isLast) << slices << ' ' << index;
  }
}

TEST(SurfaceQuery, StackedPairHasASecondPictureBelow) {
  const FakeTileModeEngine engine;
  SurfaceInfoInput surface = kPicture;
  SurfaceInfoOutput single, pair;
  ASSERT_EQ(engine.QuerySurface(surface, single), SurfAddrOk);
  SecondImageInfo second;
  // The caller supplies the record for the second picture; `single` is queried without one.
  pair.secondImage = &second;
  surface.surfaceFlags = kSurfaceStackedPair;
  ASSERT_EQ(engine.QuerySurface(surface, pair), SurfAddrOk);
  // The second picture starts at the row and byte where the first one ends, so the pair is twice
  // as high and twice as large.
  EXPECT_EQ(second.secondImageRow, single.height);
  EXPECT_EQ(second.secondImageOffset, single.surfSize);
  EXPECT_EQ(second.secondImageSwizzle, 5u);
  EXPECT_EQ(pair.height, 2 * single.height);
  EXPECT_EQ(pair.sliceSize, 2 * single.surfSize);
}

TEST(SurfaceQuery, TileIndexDecidesTheTileMode) {
  FakeTileModeEngine engine;
  engine.libFlags_ = kLibraryUseTileIndex;
  SurfaceInfoInput surface = kPicture;
  SurfaceInfoOutput info;
  // `kPicture` asks for micro tiles, so a macro mode in the result can come only from the index.
  surface.tileIndex = FakeTileModeEngine::kMacroTileIndex;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMacro));
  EXPECT_EQ(info.macroModeIndex, 2u);
  surface.tileIndex = 31;
  EXPECT_EQ(engine.QuerySurface(surface, info), SurfAddrNotSupported);
  // Without an index the mode of the input counts again.
  surface.tileIndex = kNoTileIndex;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  EXPECT_EQ(info.tileMode, u32(kTileModeMicro));
}

TEST(SurfaceQuery, MipLevelsHavePowerOfTwoSizes) {
  const FakeTileModeEngine engine;
  SurfaceInfoInput surface = kPicture;
  surface.numSlices = 3;
  surface.mipLevel = 1;
  SurfaceInfoOutput info;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  // 100 x 50 x 3 grows to 128 x 64 x 4 for a level other than 0. The exact-slices flag below keeps
  // the 3.
  EXPECT_EQ(engine.seen.width, 128u);
  EXPECT_EQ(engine.seen.height, 64u);
  EXPECT_EQ(engine.seen.numSlices, 4u);
  surface.surfaceFlags = kSurfaceExactSlices;
  ASSERT_EQ(engine.QuerySurface(surface, info), SurfAddrOk);
  EXPECT_EQ(engine.seen.numSlices, 3u);
}

}  // namespace
}  // namespace roz
