#include "gpu/family/gpu_family_caps_values.h"

#include <iterator>

#include "gpu/family/codec_bits.h"
#include "gpu/family/number_set.h"

namespace roz {

constexpr DecodeRegions kSharedMemoryRegions = {8, 8, 8, 8, 8, 8};

namespace {

constexpr PictureSize k4K = {4096, 4096}, k8K = {8192, 4352};

constexpr DecodeSizes k110Sizes = {};
constexpr DecodeSizes k130aSizes = {.h264 = k4K,
                                    .h264Macroblocks = 65535,
                                    .h264RowWidth = 4096,
                                    .h264ContextBytes = 0x6C0000,
                                    .mjpeg = {8096, 8096},
                                    .hevc = k4K};

constexpr DecodeSizes With(DecodeSizes sizes, u32 contextBytes, PictureSize mjpeg, PictureSize hevc,
                           PictureSize vp9, PictureSize av1) {
  sizes.contextBytes = contextBytes;
  sizes.mjpeg = mjpeg;
  sizes.hevc = hevc;
  sizes.vp9 = vp9;
  sizes.av1 = av1;
  return sizes;
}

// clang-format off
//                                                  context   MJPEG         HEVC VP9  AV1
constexpr DecodeSizes k130bSizes = With(k130aSizes, 0x6C0000, {8192, 8192}, k4K, {},  {});
constexpr DecodeSizes k135Sizes  = With(k130aSizes, 0x6C0000, {8096, 8096}, k4K, {},  {});
constexpr DecodeSizes k142aSizes = With(k130aSizes, 0x6C0000, {8192, 8192}, k4K, k4K, {});
constexpr DecodeSizes k142bSizes = With(k130aSizes, 0x6C0000, {8192, 8192}, k8K, k8K, {});
constexpr DecodeSizes k143bSizes = With(k130aSizes, 0x1B00000, {8192, 8192}, k8K, k8K, k8K);

//                                   bits  refs  target  message  status  co-located
constexpr DecodeRegions k110Regions = {2,    2,    2,      2,       2,      2};
constexpr DecodeRegions k120Regions = {2,    3,    2,      2,       2,      3};
constexpr DecodeRegions k125Regions = {2,    6,    2,      2,       2,      6};
constexpr DecodeRegions k130Regions = {2,    3,    3,      2,       2,      3};
constexpr DecodeRegions k141Regions = {5,    3,    3,      8,       8,      3};
constexpr DecodeRegions k142Regions = {8,    6,    6,      2,       8,      5};
// clang-format on

constexpr u32 kTenBitVp9 = kCodecHevcMain10 | kCodecVp9TenBit, kTenBitAv1 = kTenBitVp9 | kCodecAv1;
constexpr DownscaleRange kHalf = {2, 2}, kAnyScale = {1, 12};

constexpr DecodeAbilities k110 = {};
constexpr DecodeAbilities k120 = {.tiling = TilingRule::UnlessLinearAsked};
constexpr DecodeAbilities k130a = {.tiling = TilingRule::UnlessLinearAsked,
                                   .synchronousFrames = 600};
constexpr DecodeAbilities k130c = {.tiling = TilingRule::UnlessLinearAsked,
                                   .tenBitCodecs = kCodecHevcMain10};
constexpr DecodeAbilities k135a = {.tiling = TilingRule::ByAdapter, .followsAdapter = true};
constexpr DecodeAbilities k135c = {.tiling = TilingRule::ByAdapter,
                                   .tenBitCodecs = kCodecHevcMain10,
                                   .downscale = kHalf,
                                   .followsAdapter = true};
constexpr DecodeAbilities k141 = {.tiling = TilingRule::IfTiledAsked,
                                  .tenBitCodecs = kCodecHevcMain10};
constexpr DecodeAbilities k142a = {.tiling = TilingRule::IfTiledAsked,
                                   .tenBitCodecs = kTenBitVp9,
                                   .downscale = kAnyScale,
                                   .followsAdapter = true};
constexpr DecodeAbilities k142b = {.tiling = TilingRule::IfTiledAsked,
                                   .tenBitCodecs = kTenBitVp9,
                                   .downscale = kAnyScale,
                                   .followsAdapter = true,
                                   .commandAlignment = 64};
constexpr DecodeAbilities k143b = {.tiling = TilingRule::IfTiledAsked,
                                   .tenBitCodecs = kTenBitAv1,
                                   .downscale = kAnyScale,
                                   .followsAdapter = true,
                                   .isLatest = true,
                                   .commandAlignment = 64};

constexpr u32 kFirstCodecs = kCodecMpeg2Idct | kCodecH264 | kCodecVc1 | kCodecMpeg2 |
                             kCodecMpeg4Private | kCodecH264Mvc | kChannelEncode |
                             kCodecH264Stereo | kCodecMpeg4 | kChannelPrivate | kChannelCompute;
constexpr u32 kIdctCodecs = kFirstCodecs | kCodecVc1Idct;
constexpr u32 kMjpegCodecs = kFirstCodecs | kCodecNewerH264 | kCodecMjpeg;
constexpr u32 kHevcCodecs = kMjpegCodecs | kCodecHevc;
constexpr u32 kMain10Codecs = kHevcCodecs | kCodecHevcMain10;
constexpr u32 kVp9Codecs = kMain10Codecs | kCodecVp9 | kCodecVp9TenBit;
constexpr u32 kNewCodecs = kVp9Codecs & ~(kCodecMpeg2Idct | kCodecMpeg4Private | kCodecMpeg4);
constexpr u32 kOldStreams = kCodecVc1 | kCodecMpeg2;  // the last GPUs leave them to the processor

constexpr u64 k110Flags = NumberSet({2, 4, 5, 6, 7, 8, 12, 14});
constexpr u64 k130Flags = NumberSet({2, 4, 5, 6, 7, 14, 15, 28});
constexpr u64 k135Flags = k130Flags | NumberSet({10});
constexpr u64 k141Flags = k130Flags | NumberSet({16, 27, 29, 30});
constexpr u64 k142Flags = k130Flags | NumberSet({10, 17, 18, 19, 27, 29, 30, 31, 36});
constexpr u64 k143Flags = k142Flags | NumberSet({33, 37, 40, 42});

// clang-format off
constexpr DecoderBlock kBlocks[] = {  // by GpuVariant
    {kFirstCodecs,             k110,  k110Sizes,  k110Regions, k110Flags},
    {kIdctCodecs,              k110,  k110Sizes,  k110Regions, k110Flags},
    {kIdctCodecs,              k110,  k110Sizes,  k110Regions, k110Flags},
    {kIdctCodecs,              k120,  k110Sizes,  k120Regions, k110Flags | NumberSet({16})},
    {kIdctCodecs,              k120,  k110Sizes,  k120Regions, k110Flags | NumberSet({16})},
    {kIdctCodecs,              k110,  k110Sizes,  k125Regions, k110Flags},
    {kIdctCodecs,              k110,  k110Sizes,  k125Regions, k110Flags},
    {kMjpegCodecs | kCodecVc1Idct,
                               k130a, k130aSizes, k130Regions, k130Flags | NumberSet({11, 16})},
    {kHevcCodecs,              k120,  k130bSizes, k130Regions, k130Flags | NumberSet({16})},
    {kMain10Codecs,            k130c, k130bSizes, k141Regions, k130Flags | NumberSet({16, 27})},
    {kHevcCodecs,              k135a, k135Sizes,  kSharedMemoryRegions, k135Flags},
    {kHevcCodecs,              k135a, k135Sizes,  kSharedMemoryRegions, k130Flags},
    {kMain10Codecs,            k135c, k135Sizes,  kSharedMemoryRegions, k135Flags},
    {kMain10Codecs,            k141,  k130bSizes, k141Regions, k141Flags},
    {kMain10Codecs,            k141,  k130bSizes, k141Regions, k141Flags},
    {kVp9Codecs,               k142a, k142aSizes, k142Regions, k142Flags | NumberSet({32, 34})},
    {kNewCodecs,               k142b, k142bSizes, k142Regions, k142Flags | NumberSet({32, 34, 37})},
    {kVp9Codecs,               k142b, k142bSizes, k142Regions, k142Flags | NumberSet({32, 34, 37})},
    {kNewCodecs | kCodecAv1,   k143b, k143bSizes, k142Regions, k143Flags | NumberSet({34})},
    {kNewCodecs & ~kOldStreams,
                               k143b, k143bSizes, k142Regions, k143Flags},
    {(kNewCodecs | kCodecAv1) & ~kOldStreams,
                               k143b, k143bSizes, kSharedMemoryRegions, k143Flags}};
// clang-format on
static_assert(std::size(kBlocks) == kGpuVariantCount);

}  // namespace

const DecoderBlock& GetDecoderBlock(GpuVariant variant) { return kBlocks[u32(variant)]; }

}  // namespace roz
