#include "compute/image_formats.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace roz {

namespace {

// Data types as bits, in the order of their numbers.
constexpr u32 Bits(std::initializer_list<u32> dataTypes) {
  u32 bits = 0;
  for (const u32 type : dataTypes) bits |= 1u << (type - kKnvSnorm8);
  return bits;
}

struct ChannelType {
  u8 bytes;
  u8 numberFormat;
};

constexpr ChannelType kChannelTypes[] = {
    // from kKnvSnorm8 on
    {1, kNumberSnorm}, {2, kNumberSnorm}, {1, kNumberUnorm}, {2, kNumberUnorm}, {2, kNumberUnorm},
    {2, kNumberUnorm}, {4, kNumberUnorm}, {1, kNumberSint},  {2, kNumberSint},  {4, kNumberSint},
    {1, kNumberUint},  {2, kNumberUint},  {4, kNumberUint},  {2, kNumberFloat}, {4, kNumberFloat},
};

// --- Images to pictures

struct SupportedFormat {
  KnvImageFormat format;
  ResourceFormat resourceFormat;
};

struct FormatGroup {
  u32 order;
  ResourceFormat resourceFormat;
  u32 dataTypes[5];  // 0: no more
};

// clang-format off
#define KNV_ONE_CHANNEL(order)                                                             \
  {order, ResourceFormat::X8, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},             \
  {order, ResourceFormat::XX88, {kKnvUnorm16, kKnvSnorm16, kKnvSint16, kKnvUint16}},       \
  {order, ResourceFormat::XRGB8888, {kKnvSint32, kKnvUint32, kKnvFloat}}
#define KNV_GREY(order)                                      \
  {order, ResourceFormat::X8, {kKnvUnorm8, kKnvSnorm8}},     \
  {order, ResourceFormat::XX88, {kKnvUnorm16, kKnvSnorm16}}, \
  {order, ResourceFormat::XRGB8888, {kKnvFloat}}
#define KNV_TWO_CHANNELS(order)                                                            \
  {order, ResourceFormat::XX88, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},           \
  {order, ResourceFormat::XRGB8888, {kKnvUnorm16, kKnvSnorm16, kKnvSint16, kKnvUint16}},   \
  {order, ResourceFormat::R32G32, {kKnvSint32, kKnvUint32, kKnvFloat}}

constexpr FormatGroup kFormatGroups[] = {
    {kKnvOrderNv12, ResourceFormat::NV12, {kKnvUint8, kKnvUnorm8}},
    {kKnvOrderP010, ResourceFormat::P010, {kKnvUint16, kKnvUnorm16}},
    {kKnvOrderYuy2, ResourceFormat::YUY2, {kKnvUint8, kKnvUnorm8}},
    KNV_ONE_CHANNEL(kKnvOrderR),
    KNV_ONE_CHANNEL(kKnvOrderRx),
    KNV_ONE_CHANNEL(kKnvOrderA),
    KNV_GREY(kKnvOrderIntensity),
    KNV_GREY(kKnvOrderLuminance),
    KNV_TWO_CHANNELS(kKnvOrderRG),
    KNV_TWO_CHANNELS(kKnvOrderRGx),
    KNV_TWO_CHANNELS(kKnvOrderRA),
    {kKnvOrderRGB, ResourceFormat::RGB2101010, {kKnvUnorm101010}},
    {kKnvOrderRGBx, ResourceFormat::RGB2101010, {kKnvUnorm101010}},
    {kKnvOrderRGBA, ResourceFormat::ABGR8888, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
    {kKnvOrderRGBA, ResourceFormat::X32B32G32R32F, {kKnvSint32, kKnvUint32, kKnvFloat}},
    {kKnvOrderRGBA, ResourceFormat::R16G16B16A16F,
     {kKnvUnorm16, kKnvSint16, kKnvUint16, kKnvSint16, kKnvHalf}},  // twice kKnvSint16
    {kKnvOrderBGRA, ResourceFormat::ARGB8888, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
    {kKnvOrderARGB, ResourceFormat::ARGB8888, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
};
// clang-format on

constexpr u32 kSupportedCount = 104;

constexpr auto kSupportedFormats = [] {
  std::array<SupportedFormat, kSupportedCount> formats = {};
  u32 count = 0;
  for (const FormatGroup& group : kFormatGroups) {
    for (const u32 type : group.dataTypes) {
      if (type != 0) formats[count++] = {{group.order, type}, group.resourceFormat};
    }
  }
  return formats;
}();
static_assert(kSupportedFormats.back().resourceFormat != ResourceFormat::Invalid);

// --- Pictures to images

constexpr SupportedFormat kImageFormats[] = {
    {{kKnvOrderNv12, kKnvUnorm8}, ResourceFormat::NV12},
    {{kKnvOrderNv12, kKnvUnorm8}, ResourceFormat::NV12Tiled},
    {{kKnvOrderP010, kKnvUnorm16}, ResourceFormat::P010},
    {{kKnvOrderYuy2, kKnvUnorm8}, ResourceFormat::YUY2},
    {{kKnvOrderRGBA, kKnvUnorm8}, ResourceFormat::ABGR8888},
    {{kKnvOrderRGBA, kKnvUnorm8}, ResourceFormat::ABGR8888_SRGB},
    {{kKnvOrderRGBA, kKnvFloat}, ResourceFormat::X32B32G32R32F},
    {{kKnvOrderRGBA, kKnvHalf}, ResourceFormat::R16G16B16A16F},
    {{kKnvOrderBGRA, kKnvUnorm8}, ResourceFormat::XRGB8888},
    {{kKnvOrderBGRA, kKnvUnorm8}, ResourceFormat::ARGB8888},
    {{kKnvOrderRG, kKnvUint32}, ResourceFormat::R32G32},
    {{kKnvOrderRG, kKnvUnorm8}, ResourceFormat::XX88},
    {{kKnvOrderR, kKnvUnorm8}, ResourceFormat::X8},
};

// --- Images to surfaces

constexpr u32 kTypes8 = Bits({kKnvUnorm8, kKnvSnorm8, kKnvUint8, kKnvSint8});
constexpr u32 kTypes16 = Bits({kKnvUnorm16, kKnvSnorm16, kKnvUint16, kKnvSint16});
constexpr u32 kTypes32 = Bits({kKnvUint32, kKnvSint32});

// Which images a surface can be. Where several fit, the first one in this list is taken.
struct SurfaceUse {
  SurfaceFormat format;
  u32 dataTypes;  // none: can only be recognised
  u32 orders[5];
};

// clang-format off
#define KNV_ONE kKnvOrderR, kKnvOrderRx, kKnvOrderA, kKnvOrderIntensity, kKnvOrderLuminance
constexpr SurfaceUse kSurfaceUses[] = {
    {SurfaceFormat::R8, kTypes8, {KNV_ONE}},
    {SurfaceFormat::RG8, kTypes8, {kKnvOrderRG, kKnvOrderRGx, kKnvOrderRA}},
    {SurfaceFormat::RGB565, 0, {kKnvOrderRGB, kKnvOrderRGBx}},
    {SurfaceFormat::ARGB1555, 0, {kKnvOrderRGBx, kKnvOrderRGB}},
    {SurfaceFormat::R32I, kTypes32, {KNV_ONE}},
    {SurfaceFormat::R32F, Bits({kKnvFloat}), {KNV_ONE}},
    {SurfaceFormat::RGB10A2, Bits({kKnvUnorm101010}), {kKnvOrderRGBx, kKnvOrderRGB, kKnvOrderRGBA}},
    {SurfaceFormat::RGBA8, kTypes8, {kKnvOrderRGBA, kKnvOrderARGB, kKnvOrderBGRA, kKnvOrderYuy2}},
    {SurfaceFormat::RGBA16F, kTypes16 | Bits({kKnvHalf}), {kKnvOrderRGBA, kKnvOrderBGRA}},
    {SurfaceFormat::RGBA32I, kTypes32, {kKnvOrderRGBA}},
    {SurfaceFormat::RGBA32F, Bits({kKnvFloat}), {kKnvOrderRGBA}},
    {SurfaceFormat::R16, kTypes16, {KNV_ONE}},
    {SurfaceFormat::R16F, Bits({kKnvHalf}), {kKnvOrderR}},
    {SurfaceFormat::RG16, kTypes16, {kKnvOrderRG, kKnvOrderRA, kKnvOrderRGx}},
    {SurfaceFormat::RG16F, Bits({kKnvHalf}), {kKnvOrderRG}},
    {SurfaceFormat::RG32I, kTypes32, {kKnvOrderRG, kKnvOrderRA, kKnvOrderRGx}},
};
// clang-format on

bool HasOrder(const SurfaceUse& use, u32 order) {
  return order != 0 && std::ranges::find(use.orders, order) != std::end(use.orders);
}

const ChannelType* FindChannelType(u32 dataType) {
  const u32 index = dataType - kKnvSnorm8;
  return index < std::size(kChannelTypes) ? &kChannelTypes[index] : nullptr;
}

}  // namespace

u32 KnvChannelTypeSize(u32 dataType) {
  const ChannelType* const type = FindChannelType(dataType);
  return type != nullptr ? type->bytes : 0;
}

u32 KnvImageElementSize(KnvImageFormat format) {
  const u32 bytes = KnvChannelTypeSize(format.dataType);
  switch (format.order) {
    case kKnvOrderRGBA:
    case kKnvOrderBGRA:
    case kKnvOrderARGB:
    case kKnvOrderYuy2:
      return 4 * bytes;
    case kKnvOrderRG:
    case kKnvOrderRA:
    case kKnvOrderRGx:
      return 2 * bytes;
    default:
      return bytes;
  }
}

ResourceFormat KnvGetResourceFormat(KnvImageFormat format) {
  const auto found = std::ranges::find(kSupportedFormats, format, &SupportedFormat::format);
  return found != kSupportedFormats.end() ? found->resourceFormat : ResourceFormat::Invalid;
}

KnvImageFormat KnvGetImageFormat(ResourceFormat format) {
  const auto found = std::ranges::find(kImageFormats, format, &SupportedFormat::resourceFormat);
  return found != std::end(kImageFormats) ? found->format : KnvImageFormat();
}

bool KnvLookupImageFormat(KnvImageFormat format, SurfaceFormat* surfaceFormat, u32* numberFormat) {
  const ChannelType* const type = FindChannelType(format.dataType);
  if (type == nullptr) return false;
  const u32 typeBit = Bits({format.dataType});
  for (const SurfaceUse& use : kSurfaceUses) {
    if ((use.dataTypes & typeBit) == 0 || !HasOrder(use, format.order)) continue;
    if (surfaceFormat != nullptr) *surfaceFormat = use.format;
    if (numberFormat != nullptr) *numberFormat = type->numberFormat;
    return true;
  }
  return false;
}

u32 KnvChooseChannelOrder(SurfaceFormat surfaceFormat, u32 wantedOrder) {
  const auto use = std::ranges::find(kSurfaceUses, surfaceFormat, &SurfaceUse::format);
  if (use == std::end(kSurfaceUses)) return 0;
  return HasOrder(*use, wantedOrder) ? wantedOrder : use->orders[0];
}

i32 KnvGetSupportedImageFormats(KnvContext* context, u32 capacity, KnvImageFormat* formats,
                                u32* count) {
  if (context == nullptr) return kKnvInvalidContext;
  if (formats != nullptr) {
    if (capacity == 0) return kKnvInvalidValue;
    for (u32 i = 0; i < std::min(capacity, kSupportedCount); ++i) {
      formats[i] = kSupportedFormats[i].format;
    }
  }
  if (count != nullptr) *count = kSupportedCount;
  return kKnvSuccess;
}

}  // namespace roz
