#include "gpu/family/gpu_family_caps.h"
#include "gpu/family/gpu.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/settings/driver_settings.h"
#include "gpu/family/codec_bits.h"
#include "standin/adapter_presets.h"
#include "standin/machine.h"

namespace roz {
namespace {

using enum GpuVariant;

// Holds the inputs of one description. The constructor reads the settings and fills the adapter
// from the variant's preset, so registry values must be in place before a Block is made, and
// adapter fields can be changed only after that.
struct Block {
  explicit Block(GpuVariant variant) : variant(variant) {
    settings.ReadSettings("SYSTEM\\X");
    platform.adapter = DescribeAdapter(variant);
  }

  // The description as a shell sees it, with the settings and the adapter of this moment.
  GpuFamilyCaps Make() const {
    GpuFamilyCaps caps(GetGpu(variant), settings, platform);
    EXPECT_EQ(caps.Initialize(), kResultOk);
    return caps;
  }

  const GpuVariant variant;
  DriverSettings settings;
  PlatformInfo platform;
};

// Indexed by the number of the variant, so the order must be that of GpuVariant. The assertion
// below catches a missing entry but not two that are swapped.
constexpr u32 kAllCodecs[] = {0xF89F,  0xFA9F,   0xFA9F,   0xFA9F,   0xFA9F,   0xFA9F,   0xFA9F,
                              0xFEBF,  0x1FCBF,  0x3FCBF,  0x1FCBF,  0x1FCBF,  0x3FCBF,  0x3FCBF,
                              0x3FCBF, 0x33FCBF, 0x33DCAE, 0x33FCBF, 0x73DCAE, 0x33DCA2, 0x73DCA2};
static_assert(std::size(kAllCodecs) == kGpuVariantCount);

TEST(GpuFamilyCaps, EveryVariantHasItsCodecs) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    // The engines of the preset also have one for MJPEG.
    EXPECT_EQ(Block(GpuVariant(variant)).Make().codecMask, kAllCodecs[variant] | kCodecMjpegEngine)
        << "variant " << variant;
  }
}

TEST(GpuFamilyCaps, SettingsOnlyTakeCodecsAway) {
  const u32 all = Block(k143b).Make().codecMask;
  const struct {
    SettingId id;
    u32 codec;
  } cases[] = {{kSetting_VForceKDXH264, kCodecH264},
               {kSetting_VForceKDXH264MVC, kCodecH264Mvc},
               {kSetting_VForceKDXVC1, kCodecVc1},
               {kSetting_VForceKDXMJpeg, kCodecMjpeg},
               {kSetting_VForceKDXVP9TenBit, kCodecVp9TenBit},
               {kSetting_VForceKDXAV1, kCodecAv1},
               {kSetting_VForceKNV, kChannelCompute}};
  // A 0 removes exactly the bit of that codec and a 1 gives the full mask again. A new row needs a
  // codec that k143b has; for another one both expectations would hold whatever the setting does.
  for (const auto& test : cases) {
    Block block(k143b);
    block.settings.values[test.id] = 0;
    EXPECT_EQ(block.Make().codecMask, all & ~test.codec) << "setting " << test.id;
    block.settings.values[test.id] = 1;
    EXPECT_EQ(block.Make().codecMask, all) << "setting " << test.id;
  }
}

TEST(GpuFamilyCaps, WithoutADecodingEngineNothingDecodes) {
  constexpr u32 kLacksDecoder = 1, kLacksMjpeg = 4;
  const struct {
    // Entry 0 counts even when engineCount is 0: its flags decide between 0x84800 and 0x4800,
    // which differ by 0x80000 for MJPEG, while the free entry 1 is ignored in the first row. With
    // a count of 2, one entry without kLacksDecoder is enough to keep the decoding codecs. With
    // ~0u both of these entries lack the decoder and the codecs still stay.
    u32 count, flags[2], expected;
  } cases[] = {{0, {kLacksDecoder}, 0x84800},
               {0, {kLacksDecoder | kLacksMjpeg}, 0x4800},
               {1, {kLacksMjpeg}, 0x3FCBF},
               {2, {kLacksDecoder, 0}, 0xBFCBF},
               {2, {kLacksDecoder, kLacksDecoder | kLacksMjpeg}, 0x84800},
               {~0u, {kLacksDecoder, kLacksDecoder}, 0xBFCBF}};  // beyond the known entries
  for (const auto& test : cases) {
    Block block(k130c);
    block.platform.adapter.engineCount = test.count;
    for (u32 i = 0; i < 2; ++i) block.platform.adapter.engines[i].flags = test.flags[i];
    EXPECT_EQ(block.Make().codecMask, test.expected) << test.count << " engines";
  }
}

TEST(GpuFamilyCaps, RepeatedInitialisationChangesNothing) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Block block{GpuVariant(variant)};
    block.settings.values[kSetting_HWKDX_DPBMemoryRegion] = 5;
    GpuFamilyCaps caps = block.Make();
    const u32 codecs = caps.codecMask;
    EXPECT_EQ(caps.traits.regions.references, 5u);
    caps.Initialize();
    EXPECT_EQ(caps.codecMask, codecs);
  }
}

TEST(GpuFamilyCaps, MemoryRegionsFollowTheAdapter) {
  const auto regions = [](const GpuFamilyCaps& caps) {
    const DecodeRegions& r = caps.traits.regions;
    // The lists below follow this order, so in {5, 3, 3, 8, 8, 6, 3} the messages are the fourth
    // value, 8.
    return std::vector<u32>{r.bitstream, r.references, r.target,   r.messages,
                            r.feedback,  r.scratch,    r.colocated};
  };
  using Regions = std::vector<u32>;
  const Regions shared = {8, 8, 8, 8, 8, 6, 8};
  EXPECT_EQ(regions(Block(k110a).Make()), (Regions{2, 2, 2, 2, 2, 6, 2}));
  EXPECT_EQ(regions(Block(k125b).Make()), (Regions{2, 6, 2, 2, 2, 6, 6}));
  EXPECT_EQ(regions(Block(k130b).Make()), (Regions{2, 3, 3, 2, 2, 6, 3}));
  EXPECT_EQ(regions(Block(k135b).Make()), shared);
  EXPECT_EQ(regions(Block(k146).Make()), shared);

  Block newer(k141a);
  EXPECT_EQ(regions(newer.Make()), (Regions{5, 3, 3, 8, 8, 6, 3}));
  newer.platform.adapter.keepsBitstreamLocal = 1;
  EXPECT_EQ(newer.Make().traits.regions.bitstream, 2u);

  Block latest(k142b);
  EXPECT_EQ(regions(latest.Make()), (Regions{8, 6, 6, 2, 8, 6, 5}));
  latest.platform.adapter.prefersLocalMessages[1] = 1;
  EXPECT_EQ(latest.Make().traits.regions.messages, 5u);
  // The preference for local messages is still set here and gave 5 a moment ago. System memory
  // wins over it, so the messages end at 8 as in the shared list.
  latest.platform.adapter.usesSystemMemory = 1;
  EXPECT_EQ(regions(latest.Make()), shared);
}

TEST(GpuFamilyCaps, SettingsAndAdapterChangeHowTheDecoderIsDriven) {
  Block oldest(k135a);
  oldest.platform.adapter.revisionId = 1;
  EXPECT_TRUE(oldest.Make().traits.hasExtraChroma);
  oldest.platform.adapter.revisionId = 2;
  EXPECT_FALSE(oldest.Make().traits.hasExtraChroma);

  Block block(k142a);
  block.platform.adapter.directDecodeSubmission = 1;
  EXPECT_EQ(block.Make().GetEngine(kCodecMjpeg), kEngineMjpegNew);
  EXPECT_EQ(block.Make().GetEngine(kCodecH264), kEngineDecoderNew);
  block.settings.values[kSetting_MJPEGDecodeMode] = 0;
  EXPECT_EQ(block.Make().GetEngine(kCodecMjpeg), kEngineDecoderNew);

  EXPECT_TRUE(block.Make().traits.hasNewH264);
  EXPECT_FALSE(Block(k125a).Make().traits.hasNewH264);
  EXPECT_EQ(block.Make().traits.arrayMode, 2u);
  block.settings.values[kSetting_KDXTileMode] = 5;
  EXPECT_EQ(block.Make().traits.arrayMode, 5u);
}

TEST(GpuFamilyCaps, LargestPictures) {
  // Limits depend on the codec as well as the variant: 2048 x 2048 passes on k110a for VC-1 but
  // not for H.264. Rows with a small height, such as 2049 x 16, show that the width is limited by
  // itself and not just the area. The width 0xFFFFFFFF would wrap to a small number if it were
  // rounded up in 32 bits, and must be refused.
  const struct {
    GpuVariant variant;
    u32 codec, width, height;
    bool expected;
  } cases[] = {{k110a, kCodecH264, 1920, 1088, true},    {k110a, kCodecH264, 2048, 2048, false},
               {k110a, kCodecVc1, 2048, 2048, true},     {k110a, kCodecVc1, 2049, 16, false},
               {k130a, kCodecH264, 4096, 2304, true},    {k130a, kCodecH264, 4096, 4096, false},
               {k130a, kCodecMjpeg, 8096, 8096, true},   {k130a, kCodecMjpeg, 8192, 16, false},
               {k142a, kCodecVp9, 4096, 4096, true},     {k142a, kCodecVp9, 8192, 4320, false},
               {k142b, kCodecVp9, 8192, 4352, true},     {k142b, kCodecHevc, 8192, 4353, false},
               {k143b, kCodecAv1, 8192, 4352, true},     {k143b, kCodecMpeg2, 4096, 16, false},
               {k143b, kCodecH264, 0xFFFFFFFF, 1, false}};
  for (const auto& test : cases) {
    EXPECT_EQ(Block(test.variant).Make().IsSizeSupported(test.width, test.height, test.codec),
              test.expected)
        << "variant " << u32(test.variant) << " codec " << test.codec << " " << test.width;
  }
  Block unchecked(k110a);
  unchecked.settings.values[kSetting_VForceDisableVideoSizeCheck] = 1;
  EXPECT_TRUE(unchecked.Make().IsSizeSupported(9999, 9999, kCodecH264));
}

using Buffers = std::vector<std::pair<u32, u32>>;  // kind and bytes

// Returns the buffers in the order in which the description lists them. GetCodecClass tells how
// many records are in use and must be asked with the same codec. Six records suffice for the
// longest list below, MPEG-2 with both of its bits.
Buffers GetBuffers(GpuVariant variant, u32 codec) {
  const GpuFamilyCaps caps = Block(variant).Make();
  CompressedBufferRecord records[6];
  u32 count = 0;
  EXPECT_EQ(caps.GetCodecClass(codec, &count), kResultOk);
  EXPECT_EQ(caps.GetAuxBufferRequirements(codec, 1920, 1088, records), kResultOk);
  Buffers buffers;
  for (u32 i = 0; i < count; ++i) {
    // Bytes are rounded up to units of 2048: 1040 bytes are one unit, 261152 are 128, and 1843200
    // are exactly 900.
    EXPECT_EQ(records[i].count, (records[i].bytes + 2047) / 2048);
    buffers.emplace_back(records[i].kind, records[i].bytes);
  }
  return buffers;
}

TEST(GpuFamilyCaps, EachCodecAsksForItsBuffers) {
  constexpr u32 kContext = 1843200;
  // The vectors compare in order, so the sequence matters too: kind 14 comes before 15 for HEVC
  // but after it for VP9. In the Idct rows, kinds 9, 10 and 11 fit the picture size: 1080 lines
  // round up to 1088, which makes 120 x 68 = 8160 blocks of 16 x 16, and 8161 times 32, 1536 and 6
  // bytes are 261152, 12535296 and 48966.
  const struct {
    GpuVariant variant;
    u32 codec;
    Buffers expected;
  } cases[] = {
      {k110a, kCodecH264, {{12, 1040}, {13, 224}, {14, 1200}, {15, kContext}}},
      {k130b, kCodecH264, {{12, 1040}, {13, 224}, {14, 2560}, {15, 0x6C0000}}},
      {k110a, kCodecMpeg2Idct, {{12, 44}, {9, 261152}, {10, 12535296}}},
      {k110b, kCodecVc1Idct, {{12, 44}, {9, 261152}, {10, 12535296}, {11, 48966}}},
      {k110a, kCodecH264Mvc, {{12, 1040}, {13, 224}, {14, 1200}, {15, kContext}, {9, 140}}},
      {k110a, kCodecVc1, {{12, 44}, {14, 2640}, {15, kContext}}},
      {k110a,
       kCodecMpeg2 | kCodecMpeg2Idct,
       {{12, 44}, {13, 516}, {14, 16384}, {15, kContext}, {9, 261152}, {10, 12535296}}},
      {k110a, kCodecH264Stereo, {{12, 2411}, {13, 224}, {14, 1200}, {15, kContext}}},
      {k110a, kCodecMpeg4, {{12, 62}, {13, 516}, {14, 1200}, {15, kContext}}},
      {k143b, kCodecHevcMain10, {{12, 232}, {13, 1000}, {14, 10}, {15, 0x6C0000}}},
      {k143b, kCodecVp9, {{12, 208}, {15, 0x1B00000}, {14, 10}}},
      {k143b, kCodecAv1, {{12, 912}, {15, 0x1B00000}, {14, 4096}}},
      {k110a, kChannelCompute, {{12, 44}}},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(GetBuffers(test.variant, test.codec), test.expected) << "codec " << test.codec;
  }
}

TEST(GpuFamilyCaps, RefusesBuffersOfUnknownCodecsAndOfPicturesTooLargeToCount) {
  const GpuFamilyCaps caps = Block(k143b).Make();
  CompressedBufferRecord records[6];
  // Starts at 1 so that the first refusal has to write the 0 itself.
  u32 count = 1;
  for (const u32 codec : {0u, 0x20u, 0x100u, u32(kChannelShaderTest), 3u, ~0u}) {
    EXPECT_EQ(caps.GetAuxBufferRequirements(codec, 64, 64, records), kResultFailed) << codec;
    EXPECT_EQ(caps.GetCodecClass(codec, &count), kResultFailed) << codec;
    EXPECT_EQ(count, 0u);
  }
  // 65536 x 65536 is 4096 x 4096 = 16777216 blocks. At 1536 bytes each, the kind 10 buffer would
  // need about 25.8 billion bytes, more than 32 bits can hold. With ~0u, even rounding the sides
  // up to 16 would wrap.
  EXPECT_EQ(caps.GetAuxBufferRequirements(kCodecMpeg2Idct, 65536, 65536, records), kResultFailed);
  EXPECT_EQ(caps.GetAuxBufferRequirements(kCodecMpeg2Idct, ~0u, ~0u, records), kResultFailed);
  // An accepted request would have kind 12 here. The size overflows only at a later buffer, so
  // nothing may remain of the ones before it.
  EXPECT_EQ(records[0].kind, 0u);
}

TEST(GpuFamilyCaps, ProfilesAndTheirConfigurations) {
  const GpuFamilyCaps caps = Block(k143b).Make();
  // The value of first is what GetBaseProfile gives, and it can't be derived from all: for MPEG-2
  // it is bit 26 although bits 1 and 2 are lower, and for VC-1 it is bit 22, which all doesn't
  // contain. A 0 stands for a call that must fail.
  const struct {
    u32 codec;
    u64 all, first;
  } cases[] = {{kCodecH264, u64(1) << 5 | 1 << 7, 1 << 5},
               {kCodecMpeg2Idct | kCodecMpeg2, u64(1) << 26 | 6, 1 << 26},
               {kCodecVc1, u64(1) << 24, 1 << 22},
               {kCodecAv1, u64(1) << 58, u64(1) << 58},
               {kChannelPrivate, u64(1) << 31, 0},
               {kCodecNewerH264, 0, 0}};
  for (const auto& test : cases) {
    // One variable serves both calls, and both must write 0 when they fail: for kChannelPrivate it
    // still holds bit 31 when the base profile is refused.
    u64 all = ~u64(0);
    EXPECT_EQ(caps.GetCodecProfiles(test.codec, &all) == kResultOk, test.all != 0);
    EXPECT_EQ(all, test.all) << "codec " << test.codec;
    EXPECT_EQ(caps.GetBaseProfile(test.codec, &all) == kResultOk, test.first != 0);
    EXPECT_EQ(all, test.first) << "codec " << test.codec;
  }

  DecoderConfigRecord record;
  ASSERT_EQ(caps.GetProfileInfo(47, &record), kResultOk);
  const u32 expected[16] = {0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2, 2, 16};
  EXPECT_TRUE(std::equal(expected, expected + 16, record.words));
  EXPECT_EQ(caps.GetProfileInfo(57, &record), kResultFailed);
  // The refused profile 57 must leave the words of profile 47 in place.
  EXPECT_EQ(record.words[3], 4u);
}

TEST(GpuFamilyCaps, OutputFormats) {
  constexpr auto kNone = ResourceFormat::Invalid;
  const struct {
    GpuVariant variant;
    u32 codec;
    ResourceFormat second;
  } cases[] = {{k110a, kCodecMjpeg, kNone},      {k130a, kCodecMjpeg, ResourceFormat::YUY2},
               {k130b, kCodecHevcMain10, kNone}, {k130c, kCodecHevcMain10, ResourceFormat::P010},
               {k141a, kCodecVp9TenBit, kNone},  {k142a, kCodecVp9TenBit, ResourceFormat::P010},
               {k142a, kCodecAv1, kNone},        {k143b, kCodecAv1, ResourceFormat::P010},
               {k143b, kCodecH264, kNone}};
  for (const auto& test : cases) {
    Block block(test.variant);
    block.settings.values[kSetting_VForceKDXMJpeg] = 0;  // changes nothing here
    ResourceFormat formats[2] = {};
    EXPECT_EQ(block.Make().GetOutputFormats(test.codec, formats), test.second == kNone ? 1u : 2u);
    EXPECT_EQ(formats[0], ResourceFormat::NV12);
    EXPECT_EQ(formats[1], test.second) << "codec " << test.codec;
  }
}

TEST(GpuFamilyCaps, TilingFollowsSettingsAndAdapter) {
  constexpr u32 kPlane = 77, kAdapterFormat = 99;
  // k110a yields 41, 42 and mode 3 in spite of both settings, and format 41 leads k135a and k143b
  // to the same three values. Otherwise chroma is the adapter's 7 and the mode is 2. Luma is then
  // the plane setting if there is one (77), else the format setting; with neither, k135a takes the
  // adapter's 99 but k141a takes 1.
  const struct {
    GpuVariant variant;
    u32 format, planeFormat, luma, chroma, mode;
  } cases[] = {
      {k110a, 1, kPlane, 41, 42, 3},       {k120a, 0, 0, 41, 42, 3},  {k130c, 1, 0, 1, 7, 2},
      {k130c, 1, kPlane, kPlane, 7, 2},    {k141a, 0, 0, 1, 7, 2},    {k143b, 41, 0, 41, 42, 3},
      {k135a, 0, 0, kAdapterFormat, 7, 2}, {k135a, 41, 0, 41, 42, 3}, {k135a, 1, 0, 1, 7, 2},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << "variant " << u32(test.variant) << " " << test.format);
    Block block(test.variant);
    block.platform.adapter.lumaTileFormat = kAdapterFormat;
    block.platform.adapter.chromaTileFormat = 7;
    block.settings.values[kSetting_KDXTileFormat] = test.format;
    block.settings.values[kSetting_KDXYPlaneTileFormat] = test.planeFormat;
    const GpuFamilyCaps caps = block.Make();
    EXPECT_EQ(u32(caps.GetLumaTileFormat()), test.luma);
    EXPECT_EQ(u32(caps.GetChromaTileFormat()), test.chroma);
    EXPECT_EQ(caps.GetTileMode(), test.mode);
  }

  for (const GpuVariant variant : {k141a, k142a}) {
    Block block(variant);
    block.platform.adapter.overridesTiling = 1;
    // The adapter's flag counts on k142a but not on k141a, which reports the setting as unset. An
    // explicit 0 wins on both.
    EXPECT_EQ(block.Make().GetTilingOverride(), variant == k142a ? 1 : kSettingUnset);
    block.settings.values[kSetting_HWKDX_OverrideTiling] = 0;
    EXPECT_EQ(block.Make().GetTilingOverride(), 0u);
  }
}

constexpr auto kP010 = ResourceFormat::P010, kNv12 = ResourceFormat::NV12;

TEST(GpuFamilyCaps, WhatMayChangeWhileDecoding) {
  // How far a size may shrink depends on the variant: k135c takes half of 1920 x 1080 but not a
  // third, k142a even a twelfth (160 x 90). One pixel more or a width of 0 is refused. Formats
  // have rules of their own: HEVC Main10 on k142a changes from P010 to NV12 but not back, while
  // AV1 on k143b accepts NV12 to P010.
  const struct {
    GpuVariant variant;
    u32 codec;
    DecodeDescription current, wanted;
    bool expected;
  } cases[] = {
      {k110a, kCodecH264, {1920, 1080, kNv12}, {1920, 1080, kNv12}, true},
      {k110a, kCodecH264, {1920, 1080, kNv12}, {960, 540, kNv12}, false},
      {k135c, kCodecH264, {1920, 1080, kNv12}, {960, 540, kNv12}, true},
      {k135c, kCodecH264, {1920, 1080, kNv12}, {640, 360, kNv12}, false},
      {k142a, kCodecH264, {1920, 1080, kNv12}, {160, 90, kNv12}, true},
      {k142a, kCodecH264, {1920, 1080, kNv12}, {1921, 1080, kNv12}, false},
      {k142a, kCodecH264, {1920, 1080, kNv12}, {0, 1080, kNv12}, false},
      {k142a, kCodecVp9, {1920, 1080, kNv12}, {960, 540, kNv12}, false},
      {k130c, kCodecHevcMain10, {64, 64, kP010}, {64, 64, kNv12}, false},
      {k142a, kCodecHevcMain10, {64, 64, kP010}, {64, 64, kNv12}, true},
      {k142a, kCodecHevcMain10, {64, 64, kNv12}, {64, 64, kP010}, false},
      {k143b, kCodecAv1, {64, 64, kNv12}, {64, 64, kP010}, true},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(Block(test.variant).Make().CanReconfigure(test.codec, test.current, test.wanted),
              test.expected)
        << "variant " << u32(test.variant) << " codec " << test.codec << " to "
        << test.wanted.width;
  }
}

TEST(GpuFamilyCaps, ChoosesSmallerOutputsWhereItCan) {
  const auto choose = [](const Block& block, u32 codec, const DecodeDescription& requested) {
    DecodeDescription out;
    block.Make().ChooseDecodeOutput(codec, requested, &out);
    return std::tuple(out.width, out.height, out.format);
  };
  const DecodeDescription uhd = {3840, 2160, kP010}, hd = {1920, 1080, kNv12};

  // k135c halves the ten-bit picture and turns it into NV12 but leaves the H.264 one alone. On
  // k130c the output has neither size nor format, so a caller must be ready for 0 x 0.
  EXPECT_EQ(choose(Block(k135c), kCodecHevcMain10, uhd), std::tuple(1920u, 1080u, kNv12));
  EXPECT_EQ(choose(Block(k135c), kCodecH264, hd), std::tuple(1920u, 1080u, kNv12));
  EXPECT_EQ(choose(Block(k130c), kCodecHevcMain10, uhd),
            std::tuple(0u, 0u, ResourceFormat::Invalid));
  EXPECT_EQ(choose(Block(k142a), kCodecH264, hd), std::tuple(1920u, 1080u, kNv12));

  // Sides are divided and the fraction is dropped: 1920 / 7 = 274.3 gives 274 and 1080 / 7 = 154.3
  // gives 154. Infinity, text that is no number and a ratio of 13 leave the size as it was.
  const struct {
    const char* ratio;
    u32 width, height;
  } cases[] = {{"1.5", 1280, 720},  {"1.0", 1920, 1080}, {"", 1920, 1080}, {"13", 1920, 1080},
               {"inf", 1920, 1080}, {"two", 1920, 1080}, {"7", 274, 154}};
  for (const auto& test : cases) {
    const std::string ratio = test.ratio;
    // The old value has to go first, as push_back would put the new one behind it. The Block is
    // made inside the expectation below because its constructor reads the registry, which must be
    // filled by then.
    GetMachine().registry.clear();
    GetMachine().registry["SYSTEM\\X\\DXVA"].push_back(
        {"KDXDownsamplingRatio", {ratio.begin(), ratio.end()}, os::kRegistryText});
    EXPECT_EQ(choose(Block(k142a), kCodecH264, hd), std::tuple(test.width, test.height, kNv12))
        << "ratio " << test.ratio;
  }
  GetMachine().registry.clear();
}

}  // namespace
}  // namespace roz
