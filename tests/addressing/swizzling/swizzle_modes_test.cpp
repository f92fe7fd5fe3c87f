/*
 * Checks the swizzle modes of engine 13 in two ways: against fixed values, and by walking whole
 * surfaces to see that no two elements share an address. `MakeInput` describes a chip and
 * `CreateAddressing` makes its engine. Equations are compared with the patterns they come from and
 * with the address operation, so the three must agree. `ExpectOneToOne` does the walking for plain
 * surfaces, samples and mip chains, while metadata has similar walks of its own. The last test
 * needs no engine and works on address equations directly.
 */
#include <random>
#include <set>

#include "addressing/swizzling/engine13_addressing.h"
#include "addressing/swizzling/engine13b_addressing.h"
#include "tests/addressing/tiling/addressing_client.h"

namespace roz {
namespace {

using Later = Engine13Addressing;
using Earlier = Engine13AddressingB;

// Packs the chip's layout into one word. Pipes are a power of two in the low three bits, and the
// interleave counts up from 256 bytes in the next three, so 3 means 2 KiB. For 2 pipes bits,
// interleave 0 and the usual banks the word is 2 | 2 << 6 | 2 << 12 = 0x2082.
SurfAddrCreateInput MakeInput(u32 family, u32 pipes, u32 interleave, u32 banks = 2) {
  return {.engine = 13,
          .family = family,
          .revision = 200,
          .addrConfig = pipes | interleave << 3 | 2 << 6 | banks << 12};
}

TEST(SwizzleModes, EquationsGiveTheValueOfTheirPattern) {
  // A fixed seed, so that a failure comes back with the same coordinates.
  std::mt19937 random(1);
  for (const u32 interleave : {0, 1, 2}) {
    for (const u32 pipes : {0, 2, 5}) {
      const auto engine = CreateAddressing<Later>(MakeInput(143, pipes, interleave));
      const SwizzleEquation* equations;
      ASSERT_GT(engine->GetEquationTable(&equations), 80u);
      for (u32 mode = 0; mode < SwizzleModeNone; ++mode) {
        for (const u32 type : {kResource2d, kResource3d}) {
          for (u32 size = 0; size < 5; ++size) {
            const i32 index = engine->FindEquation(type, mode, size);
            const SwizzlePattern row = engine->SelectPatternRow(type, mode, size, 1);
            // An equation must exist exactly where the pattern table has a row.
            ASSERT_EQ(index < 0, row.empty()) << mode;
            // The test of `index` in the loop's condition skips combinations without an equation,
            // which would otherwise index the table with -1.
            for (u32 i = 0; index >= 0 && i < 50; ++i) {
              const u32 x = random() % 4096, y = random() % 4096, z = random() % 64;
              // The equation takes x in bytes, the pattern in elements: x = 5 with elements of 4
              // bytes (size 2) goes in as 20 on one side and as 5 on the other.
              ASSERT_EQ(EvaluateEquation(equations[index], x << size, y, z),
                        EvaluatePatternRow(row, u32(row.size()), x, y, z, 0))
                  << "mode " << mode << " type " << type << " size " << size;
            }
          }
        }
      }
    }
  }
  // No pattern knows pipes that share 2 KiB.
  const auto wide = CreateAddressing<Later>(MakeInput(143, 2, 3));
  // With this interleave the mode with X loses its equation, while the plain one keeps it for 2D
  // but not for 3D.
  EXPECT_EQ(wide->FindEquation(kResource2d, SwizzleMode64kDX, 2), -1);
  EXPECT_NE(wide->FindEquation(kResource2d, SwizzleMode64kD, 2), -1);
  EXPECT_EQ(wide->FindEquation(kResource3d, SwizzleMode64kD, 2), -1);
}

TEST(SwizzleModes, EquationTermsOfAnEarlyFamily) {
  const auto engine = CreateAddressing<Earlier>(MakeInput(141, 2, 0));
  const SwizzleEquation* equations;
  engine->GetEquationTable(&equations);
  EXPECT_EQ(engine->FindEquation(kResource2d, SwizzleMode64kZ, 4), -1);
  const SwizzleEquation& thin = equations[engine->FindEquation(kResource2d, SwizzleMode64kZX, 0)];
  // Builds the expected term; the leading 1 marks it as valid.
  const auto term = [](EquationTerm::Channel channel, u32 bit) {
    return EquationTerm{1, u8(channel), u8(bit)};
  };
  // 16 bits address the 65536 bytes of a 64 KiB block.
  EXPECT_EQ(thin.numBits, 16u);
  // Low bits are XORed with higher ones of the same block: bits 8 and 9 take those of 11 and 10,
  // in reverse order.
  EXPECT_EQ(thin.xor1[8], thin.addr[11]);
  EXPECT_EQ(thin.xor1[9], thin.addr[10]);
  EXPECT_EQ(thin.xor1[10], thin.addr[13]);
  // The second XOR brings in bits of the slice, so neighbouring slices start differently.
  EXPECT_EQ(thin.xor2[8], term(EquationTerm::kZ, 1));
  EXPECT_EQ(thin.xor2[11], term(EquationTerm::kZ, 2));
  const i32 fixed = engine->FindEquation(kResource2d, SwizzleMode64kZT, 0);
  // This mode keeps the first XOR at bit 8 but has no slice term there, unlike the mode above.
  EXPECT_TRUE(equations[fixed].xor1[8].isValid);
  EXPECT_FALSE(equations[fixed].xor2[8].isValid);
}

// All elements of all levels have places of their own inside the surface.
void ExpectOneToOne(const SwizzleModeAddressing& engine, const E13SurfaceInfoInput& surface,
                    u32 pipeBankXor = 0) {
  // The ASSERTs below leave this helper only; the calling test goes on with its next surface.
  E13SurfaceInfoOutput info;
  ASSERT_EQ(engine.ComputeTiledSurfaceInfo(surface, &info), SurfAddrOk);
  // A lower bound from level 0 alone; padding and further levels can make the surface larger.
  EXPECT_GE(info.surfaceSize, u64(surface.width) * surface.height * surface.numSlices *
                                  surface.numFrags * surface.bitsPerElement / 8);
  const u32 bytes = surface.bitsPerElement / 8;
  // One flag for each place an element could have. Bits save memory, as surfaces are walked in
  // full.
  std::vector<bool> isTaken(info.surfaceSize / bytes);
  E13AddrInput at = {.surface = surface, .pipeBankXor = pipeBankXor};
  for (at.mipLevel = 0; at.mipLevel < surface.numMipLevels; ++at.mipLevel) {
    // Captures `at` by reference, so the same lambda gives the extents of whichever level the loop
    // has reached.
    const auto shrink = [&](u32 extent) { return GetLevelExtent(extent, at.mipLevel); };
    const bool isVolume = surface.resourceType == kResource3d;
    // A volume gets thinner with each level, while an array keeps its slices.
    const u32 slices = isVolume ? shrink(surface.numSlices) : surface.numSlices;
    for (at.slice = 0; at.slice < slices; ++at.slice) {
      for (at.sample = 0; at.sample < surface.numFrags; ++at.sample) {
        for (at.y = 0; at.y < shrink(surface.height); ++at.y) {
          for (at.x = 0; at.x < shrink(surface.width); ++at.x) {
            u64 address;
            ASSERT_EQ(engine.ComputeTiledSurfaceAddr(at, &address), SurfAddrOk);
            // Must come before the flag is read: an address beyond the surface would index past
            // `isTaken`.
            ASSERT_LT(address, info.surfaceSize)
                << "level " << at.mipLevel << " slice " << at.slice;
            // An address inside an element would round down to a neighbour's flag and be reported
            // as an overlap, so alignment is checked first.
            ASSERT_EQ(address % bytes, 0u);
            ASSERT_FALSE(isTaken[address / bytes]) << at.x << ' ' << at.y << ' ' << at.slice << ' '
                                                   << at.sample << " level " << at.mipLevel;
            isTaken[address / bytes] = true;
          }
        }
      }
    }
  }
}

TEST(SwizzleModes, ElementsAreOneToOne) {
  for (const u32 family : {141, 143}) {
    const auto engine = CreateAddressing<SwizzleModeAddressing>(MakeInput(family, 2, 0));
    for (u32 mode = 1; mode < SwizzleModeNone; ++mode) {
      for (const u32 bits : {8, 32, 128}) {
        // The power of two of the element's bytes: 8 bits are 1 byte and give 0, 32 are 4 and give
        // 2, 128 are 16 and give 4.
        const u32 size = bits == 8 ? 0 : bits == 32 ? 2 : 4;
        // Modes 12 to 15 and 28 to 31. They are walked with one level here, in 2D as well as in
        // 3D.
        const bool isVariable = mode / 4 == 3 || mode / 4 == 7;
        SCOPED_TRACE(testing::Message() << family << " mode " << mode << " bits " << bits);
        // A mode without an equation for this element size isn't supported by the engine in
        // question, so it is passed over.
        if (engine->FindEquation(kResource2d, mode, size) >= 0) {
          ExpectOneToOne(*engine, {.swizzleMode = mode,
                                   .bitsPerElement = bits,
                                   .width = 100,
                                   .height = 70,
                                   .numSlices = 3});
          // Mip chains are walked just for modes numbered above the 256-byte ones.
          if (!isVariable && mode > SwizzleMode256bR) {
            ExpectOneToOne(*engine, {.swizzleMode = mode,
                                     .bitsPerElement = bits,
                                     .width = 100,
                                     .height = 70,
                                     .numSlices = 2,
                                     .numMipLevels = 8});
          }
        }
        if (engine->FindEquation(kResource3d, mode, size) >= 0) {
          ExpectOneToOne(*engine, {.swizzleMode = mode,
                                   .resourceType = kResource3d,
                                   .bitsPerElement = bits,
                                   .width = 40,
                                   .height = 30,
                                   .numSlices = 20,
                                   .numMipLevels = isVariable ? 1u : 6u});
        }
      }
    }
  }
}

TEST(SwizzleModes, SamplesAreOneToOne) {
  for (const u32 family : {141, 143}) {
    const auto engine = CreateAddressing<SwizzleModeAddressing>(MakeInput(family, 2, 0));
    for (const u32 mode : {SwizzleMode64kZX, SwizzleMode64kRX}) {
      for (const u32 fragments : {2, 4, 8}) {
        SCOPED_TRACE(testing::Message() << family << ' ' << mode << ' ' << fragments);
        // The last argument is a pipe and bank XOR of 3. It may move elements within the surface
        // but must not make two of them meet.
        ExpectOneToOne(*engine,
                       {.swizzleMode = mode,
                        .bitsPerElement = 32,
                        .width = 100,
                        .height = 70,
                        .numSamples = fragments,
                        .numFrags = fragments},
                       3);
      }
    }
  }
}

TEST(SwizzleModes, RandomMipChainsNeverOverlap) {
  std::mt19937 random(7);
  for (const u32 family : {141, 143}) {
    const auto engine = CreateAddressing<SwizzleModeAddressing>(MakeInput(family, 3, 1));
    for (u32 i = 0; i < 24; ++i) {
      const u32 width = 1 + random() % 300, height = 1 + random() % 300;
      SCOPED_TRACE(testing::Message() << family << ' ' << width << " x " << height);
      // Even rounds use 64 KiB blocks and odd ones 4 KiB. As the XOR is i % 8, the former get 0,
      // 2, 4 and 6 and the latter 1, 3, 5 and 7.
      ExpectOneToOne(*engine,
                     {.swizzleMode = i % 2 != 0 ? SwizzleMode4kSX : SwizzleMode64kDX,
                      .bitsPerElement = 32,
                      .width = width,
                      .height = height,
                      .numMipLevels = u32(std::bit_width(std::max(width, height)))},
                     i % 8);
    }
  }
}

// The client gets the equations; they must say what the address operation says.
TEST(SwizzleModes, EquationsGiveTheAddressInABlock) {
  const auto engine = CreateAddressing<Earlier>(MakeInput(142, 2, 0));
  const SwizzleEquation* equations;
  engine->GetEquationTable(&equations);
  for (const u32 type : {kResource2d, kResource3d}) {
    for (u32 mode = 1; mode < SwizzleModeNone; ++mode) {
      for (u32 size = 0; size < 5; ++size) {
        const i32 index = engine->FindEquation(type, mode, size);
        // No equation for this combination, so there is nothing to compare.
        if (index < 0) continue;
        E13AddrInput at = {.surface = {.swizzleMode = mode,
                                       .resourceType = type,
                                       .bitsPerElement = 8u << size,
                                       .width = 2048,
                                       .height = 2048,
                                       .numSlices = 64}};
        E13SurfaceInfoOutput info;
        ASSERT_EQ(engine->ComputeTiledSurfaceInfo(at.surface, &info), SurfAddrOk);
        for (u32 i = 0; i < 64; ++i) {
          // Steps of 37 and 23 share no factor with the powers of two of the block sizes, so low
          // and high bits of the coordinates both change.
          at.x = i * 37;
          at.y = i * 23;
          at.slice = i;
          u64 address;
          ASSERT_EQ(engine->ComputeTiledSurfaceAddr(at, &address), SurfAddrOk);
          // An equation knows just the offset within a block, so the block's own address is taken
          // off by the modulo.
          ASSERT_EQ(EvaluateEquation(equations[index], at.x << size, at.y, at.slice),
                    address % engine->SwizzleModeBlockBytes(mode))
              << "mode " << mode << " type " << type << " size " << size << " element " << i;
        }
      }
    }
  }
}

TEST(SwizzleModes, BlocksAndSampleMasks) {
  EXPECT_EQ(SampleMaskElementBits(8, 0), 32u);
  EXPECT_EQ(SampleMaskElementBits(8, 2), 16u);
  // One sample still takes a whole byte.
  EXPECT_EQ(SampleMaskElementBits(1, 0), 8u);
  EXPECT_EQ(SampleMaskElementBits(4, 2), 8u);
  const auto engine = CreateAddressing<Later>(MakeInput(146, 2, 0));
  BlockExtents block;
  // 65536 bytes hold 16384 elements of 4 bytes, which is 128 x 128. With four samples there is
  // room for a quarter of that, 64 x 64.
  ASSERT_EQ(engine->ComputeBlockDims(32, 1, kResource2d, SwizzleMode64kDX, &block), SurfAddrOk);
  EXPECT_EQ(block, (BlockExtents{128, 128, 1}));
  ASSERT_EQ(engine->ComputeBlockDims(32, 4, kResource2d, SwizzleMode64kRX, &block), SurfAddrOk);
  EXPECT_EQ(block, (BlockExtents{64, 64, 1}));
  // Refused in turn: an element size that isn't a power of two, a mode this family doesn't have
  // for the query, and a number that is no mode.
  EXPECT_EQ(engine->ComputeBlockDims(24, 1, kResource2d, SwizzleMode64kDX, &block),
            SurfAddrInvalidParams);
  EXPECT_EQ(engine->ComputeBlockDims(32, 1, kResource2d, SwizzleMode256bR, &block),
            SurfAddrInvalidParams);
  EXPECT_EQ(engine->ComputeBlockDims(32, 1, kResource2d, 77, &block), SurfAddrInvalidParams);
}

TEST(SwizzleModes, PreferredModes) {
  struct {
    const char* name;
    u32 family;
    // What is asked for; `mode` is the expected answer. The same picture appears for families 143
    // and 141, since they prefer different modes.
    E13PreferredModeInput in;
    u32 mode;
  } cases[] = {
      {"small picture", 143, {.bitsPerElement = 32, .width = 8, .height = 8}, SwizzleMode256bD},
      {"picture", 143, {.bitsPerElement = 32, .width = 1920, .height = 1088}, SwizzleMode64kDX},
      {"without XOR",
       143,
       {.noXor = true, .bitsPerElement = 32, .width = 1920, .height = 1088},
       SwizzleMode64kD},
      {"one row",
       143,
       {.resourceType = kResource1d, .bitsPerElement = 32, .width = 99, .height = 1},
       SwizzleModeLinear},
      {"samples",
       143,
       {.bitsPerElement = 32, .width = 512, .height = 512, .numSamples = 4},
       SwizzleMode64kRX},
      {"depth",
       143,
       {.flags = kE13Depth, .bitsPerElement = 32, .width = 512, .height = 512},
       SwizzleMode64kZX},
      {"depth below 64 KiB",
       143,
       {.flags = kE13Depth, .bitsPerElement = 32, .width = 512, .height = 512, .maxAlign = 4096},
       SwizzleModeLinear},
      {"picture", 141, {.bitsPerElement = 32, .width = 1920, .height = 1088}, SwizzleMode64kSX},
      {"small picture", 141, {.bitsPerElement = 32, .width = 8, .height = 8}, SwizzleMode256bS},
      {"volume",
       141,
       {.resourceType = kResource3d,
        .bitsPerElement = 32,
        .width = 256,
        .height = 256,
        .numSlices = 64},
       SwizzleMode64kZX}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.name << ' ' << c.family);
    const auto engine = CreateAddressing<SwizzleModeAddressing>(MakeInput(c.family, 2, 0));
    E13PreferredModeOutput out;
    ASSERT_EQ(engine->ComputePreferredSwizzleMode(c.in, &out), SurfAddrOk);
    EXPECT_EQ(out.swizzleMode, c.mode);
    // Takes over the depth and stencil flags alone, so that the mode just chosen can be checked as
    // an input for the same surface.
    E13SurfaceInfoInput surface = {.flags = c.in.flags & (kE13Depth | kE13Stencil),
                                   .swizzleMode = out.swizzleMode,
                                   .resourceType = c.in.resourceType,
                                   .bitsPerElement = 32,
                                   .width = c.in.width,
                                   .height = c.in.height,
                                   .numSlices = c.in.numSlices,
                                   .numSamples = c.in.numSamples,
                                   .numFrags = c.in.numSamples};
    // Leaves out the row where the alignment limit of 4096 rules out 64 KiB blocks and depth ends
    // up linear.
    if ((surface.flags & kE13Depth) == 0 || out.swizzleMode != SwizzleModeLinear) {
      EXPECT_EQ(engine->CheckSwizzleMode(surface), SurfAddrOk);
    }
  }
  // A screen of a later revision reads 256-byte blocks only.
  const auto engine = CreateAddressing<Earlier>(MakeInput(142, 2, 0));
  E13PreferredModeOutput out;
  // The caller forbids the one block size that would do, so there is no mode left to give.
  EXPECT_EQ(engine->ComputePreferredSwizzleMode({.flags = kE13Display,
                                                 .forbiddenBlocks = kBlock256B,
                                                 .bitsPerElement = 32,
                                                 .width = 1920,
                                                 .height = 1088},
                                                &out),
            SurfAddrNotSupported);
}

TEST(SwizzleModes, MipLevelsOfABlockedSurface) {
  const auto engine = CreateAddressing<Later>(MakeInput(143, 2, 0));
  E13MipInfo levels[6];
  E13SurfaceInfoOutput info;
  // The array belongs to the test and needs room for all 6 levels, as the engine fills it through
  // this pointer.
  info.mipInfo = levels;
  ASSERT_EQ(engine->ComputeTiledSurfaceInfo({.swizzleMode = SwizzleMode64kD,
                                             .bitsPerElement = 32,
                                             .width = 512,
                                             .height = 512,
                                             .numMipLevels = 6},
                                            &info),
            SurfAddrOk);
  // A block holds 128 x 128 elements. Levels 0 to 2 measure 512, 256 and 128 and fill blocks of
  // their own; from 64 on, levels share one block, the tail.
  EXPECT_EQ(info.firstMipInTail, 3u);
  // Inside the tail the offset halves from level to level.
  EXPECT_EQ(levels[3].mipTailOffset, 0x8000u);
  EXPECT_EQ(levels[4].mipTailOffset, 0x4000u);
  EXPECT_EQ(levels[5].mipTailOffset, 0x2000u);
  // Levels lie in reverse order with the tail at 0. Level 2 has 1 block and starts at 0x10000,
  // level 1 has 4 and starts at 0x20000, so level 0 starts at 0x20000 + 4 * 0x10000 = 0x60000.
  EXPECT_EQ(levels[2].sliceBlockOffset, 0x10000u);
  EXPECT_EQ(levels[1].sliceBlockOffset, 0x20000u);
  EXPECT_EQ(levels[0].sliceBlockOffset, 0x60000u);
  EXPECT_EQ(engine->ComputeSlicePipeBankXor(SwizzleMode64kD, 5, 1), 0u);
  EXPECT_EQ(CreateAddressing<Earlier>(MakeInput(141, 2, 0))
                ->ComputeSlicePipeBankXor(SwizzleMode64kSX, 0, 1),
            2u);
}

TEST(SwizzleModes, MetadataOfDepth) {
  const auto engine = CreateAddressing<Later>(MakeInput(143, 2, 0));
  E13MetaInfo info;
  E13MetaSurface surface = {
      .flags = kMetaPipeAligned, .swizzleMode = SwizzleMode64kZX, .width = 1024, .height = 1024};
  ASSERT_EQ(engine->ComputeDepthMetaInfo(surface, &info), SurfAddrOk);
  EXPECT_EQ(info.block, (BlockExtents{512, 256}));
  // One entry of 4 bytes covers 8 x 8 pixels, so a block of 512 x 256 has 64 * 32 entries, or 8192
  // bytes.
  EXPECT_EQ(info.baseAlign, 8192u);
  ASSERT_EQ(engine->ComputeMaskMetaInfo(surface, &info), SurfAddrOk);
  EXPECT_EQ(info.block, (BlockExtents{1024, 512}));
  // Mask entries are half a byte: 1024 x 512 pixels give 128 * 64 of them, which take 4096 bytes.
  EXPECT_EQ(info.metaBlockBytes, 4096u);

  E13MetaMipInfo levels[4];
  info.mipInfo = levels;
  surface.numMipLevels = 4;
  // The caller says where the tail begins, so levels 2 and 3 share one metadata block.
  surface.firstMipInTail = 2;
  ASSERT_EQ(engine->ComputeDepthMetaInfo(surface, &info), SurfAddrOk);
  // The shared block comes first and takes 8192 bytes; level 1 follows it, and level 0 lies behind
  // level 1.
  EXPECT_EQ(levels[1].offset, 8192u);
  EXPECT_GT(levels[0].offset, levels[1].offset);
  EXPECT_TRUE(levels[2].inMipTail && levels[3].inMipTail);
  EXPECT_EQ(levels[2].size, 8192u);

  // Depth metadata that isn't pipe aligned is refused.
  surface.flags = 0;
  EXPECT_EQ(engine->ComputeDepthMetaInfo(surface, &info), SurfAddrInvalidParams);
}

// Levels that share a block have their own parts of it.
TEST(SwizzleModes, MetadataOfEachLevelHasAPlaceOfItsOwn) {
  constexpr u32 kLevels = 9;
  const auto engine = CreateAddressing<Earlier>(MakeInput(141, 2, 0));
  for (u32 i = 0; i < 40 * 40; ++i) {
    // Walks a grid of 40 x 40 sizes, from 100 to 100 + 39 * 331 = 13009 on each side. Round 41,
    // for example, is 431 x 431.
    const u32 width = 100 + i % 40 * 331, height = 100 + i / 40 * 331;
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    E13MetaMipInfo levels[kLevels];
    E13MetaInfo info;
    info.mipInfo = levels;
    ASSERT_EQ(engine->ComputeDepthMetaInfo({.flags = kMetaPipeAligned,
                                            .swizzleMode = SwizzleMode64kZX,
                                            .width = width,
                                            .height = height,
                                            .numMipLevels = kLevels},
                                           &info),
              SurfAddrOk);
    // The whole metadata surface in blocks; each level's rectangle has to lie inside it.
    const u32 columns = info.pitch / info.block.width, rows = info.height / info.block.height;
    std::set<std::tuple<u32, u32, u32>> taken;  // blocks, or places within them
    for (const E13MetaMipInfo& level : levels) {
      for (u32 y = level.y; y < level.y + level.height; ++y) {
        for (u32 x = level.x; x < level.x + level.width; ++x) {
          ASSERT_TRUE(x < columns && y < rows) << x << ' ' << y;
          // Two levels may name the same block if their offsets in it differ, which is why the
          // offset is part of the key.
          ASSERT_TRUE(taken.emplace(x, y, level.offset).second) << x << ' ' << y;
        }
      }
    }
  }
}

// Entries have places of their own; those of colour lead back to their pixels.
TEST(SwizzleModes, MetadataEntriesAreOneToOne) {
  for (const u32 family : {141, 143}) {
    for (const u32 pipes : {0, 2, 5}) {
      const auto engine = CreateAddressing<SwizzleModeAddressing>(MakeInput(family, pipes, 0));
      const E13MetaSurface depth = {.flags = kMetaPipeAligned,
                                    .swizzleMode = SwizzleMode64kZX,
                                    .bitsPerElement = 32,
                                    .width = 700,
                                    .height = 600,
                                    .numSlices = 2};
      // The same surface in another mode, so both kinds of metadata are walked with the same
      // positions.
      E13MetaSurface colour = depth;
      colour.swizzleMode = SwizzleMode64kRX;
      std::set<u64> depthAddresses, colourAddresses;
      // Mask entries are smaller than a byte: two of them can share an address and differ in the
      // bit position.
      std::set<std::pair<u64, u32>> maskAddresses;
      E13MetaInfo info;
      ASSERT_EQ(engine->ComputeDataMetaInfo(colour, &info), SurfAddrOk);
      SCOPED_TRACE(testing::Message() << family << " pipes " << pipes);
      E13MetaPosition at;
      for (at.slice = 0; at.slice < 2; ++at.slice) {
        // Steps of 8 pixels visit one position for each entry: 88 x 75 on each of the two slices,
        // 13200 in all.
        for (at.y = 0; at.y < 600; at.y += 8) {
          for (at.x = 0; at.x < 700; at.x += 8) {
            E13MetaAddr address;
            ASSERT_EQ(engine->ComputeDepthMetaAddr(depth, at, 1, &address), SurfAddrOk);
            ASSERT_TRUE(depthAddresses.insert(address.address).second) << at.x << ' ' << at.y;
            ASSERT_EQ(engine->ComputeMaskMetaAddr(depth, at, 1, &address), SurfAddrOk);
            ASSERT_TRUE(maskAddresses.emplace(address.address, address.bitPosition).second)
                << at.x << ' ' << at.y;
            ASSERT_EQ(engine->ComputeDataMetaAddr(colour, at, 1, &address), SurfAddrOk);
            ASSERT_TRUE(colourAddresses.insert(address.address).second) << at.x << ' ' << at.y;
            // `info` was filled for the colour surface, so its size is a bound for the colour
            // address alone.
            ASSERT_LT(address.address, info.metaSize);
            // The way back is checked for family 141 alone, whose engine is an `Earlier`; the cast
            // below relies on that.
            if (family != 141) continue;
            E13MetaPosition found;
            ASSERT_EQ(static_cast<const Earlier&>(*engine).ComputeDataMetaCoord(
                          colour, address.address, 1, &found),
                      SurfAddrOk);
            // Compares the full position, slice included, which works because the loops visit just
            // the first pixel of each entry.
            ASSERT_EQ(found, at) << found.x << ' ' << found.y << ", not " << at.x << ' ' << at.y;
          }
        }
      }
      // Addresses are given for surfaces of one level; with two the call must fail.
      colour.numMipLevels = 2;
      E13MetaAddr address;
      EXPECT_NE(engine->ComputeDataMetaAddr(colour, {}, 0, &address), SurfAddrOk);
    }
  }
}

TEST(AddrEquations, SolveWhatTheyEvaluate) {
  AddrEquation equation;
  equation.SetNumBits(6);
  AddrTerm x = {'x', 0}, y = {'y', 0};
  // Deals out the bits in turn as x0 y0 x1 y1 x2 y2 and moves both terms on, so x ends at bit 3.
  equation.InterleaveTwo(&x, &y, 0);
  EXPECT_EQ(x.bit, 3);
  // Bit 5 is now y2 ^ x0 and bit 4 is x2 ^ y2. The solver gets x0 from bit 0, then y2 from bit 5,
  // and x2 last.
  equation.GetBit(5).Insert({'x', 0});
  equation.GetBit(4).Insert({'y', 2});  // known only through another bit
  for (u32 value = 0; value < 64; ++value) {
    const AddrEquation::Coordinates found = equation.Solve(value, 0);
    // Six bits with six unknowns: each of the 64 values must lead to coordinates that give it
    // back.
    EXPECT_EQ(equation.Evaluate(found.x, found.y, 0, 0, 0), value);
  }
  // Bits 0 and 5 now both hold x0 ^ y2. The value 5 has bit 0 set and bit 5 clear, which no
  // coordinates can satisfy.
  equation.GetBit(0).Insert({'y', 2});
  equation.GetBit(4).Insert({'x', 0});
  equation.Solve(5, 0);  // can't be solved, and ends

  AddrTermList list;
  for (const AddrTerm term : {AddrTerm{'m', 0}, AddrTerm{'y', 1}, AddrTerm{'x', 0},
                              AddrTerm{'s', 3}, AddrTerm{'y', 0}, AddrTerm{'x', 0}}) {
    list.Insert(term);
  }
  // Terms are kept sorted by channel whatever the order of insertion, and the second x0 is
  // dropped, so six insertions leave five terms.
  const char* const order = "sxyym";
  ASSERT_EQ(list.count, 5u);
  for (u32 i = 0; i < 5; ++i) EXPECT_EQ(list.terms[i].channel, order[i]);

  AddrEquation linear;
  linear.SetNumBits(4);
  // Bit i is x bit i, so the equation gives x itself and a shift of the bits shows up as a shift
  // of the value: 3 becomes 12, and 6 becomes 3.
  for (u32 i = 0; i < 4; ++i) linear.GetBit(i).Insert({'x', i8(i)});
  AddrEquation shifted = linear;
  shifted.ShiftBits(2, 0);
  EXPECT_EQ(shifted.Evaluate(3, 0, 0, 0, 0), 12u);
  shifted = linear;
  shifted.ShiftBits(-1, 0);
  EXPECT_EQ(shifted.Evaluate(6, 0, 0, 0, 0), 3u);
  // After the shift down x1, x2 and x3 are left; of these x3 alone lies above x2 and is taken out.
  EXPECT_EQ(shifted.RemoveTerms('>', {'x', 2}, 'x'), 2u);
}

}  // namespace
}  // namespace roz
