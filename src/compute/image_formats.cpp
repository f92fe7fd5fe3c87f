#include "compute/image_formats.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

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

// The data types that images in such a resource can have.
struct ResourceTypes {
  ResourceFormat resourceFormat;
  u32 dataTypes[5];  // 0: no more
};

constexpr ResourceTypes kOneChannel[] = {
    {ResourceFormat::X8, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
    {ResourceFormat::XX88, {kKnvUnorm16, kKnvSnorm16, kKnvSint16, kKnvUint16}},
    {ResourceFormat::XRGB8888, {kKnvSint32, kKnvUint32, kKnvFloat}}};
constexpr ResourceTypes kGrey[] = {{ResourceFormat::X8, {kKnvUnorm8, kKnvSnorm8}},
                                   {ResourceFormat::XX88, {kKnvUnorm16, kKnvSnorm16}},
                                   {ResourceFormat::XRGB8888, {kKnvFloat}}};
constexpr ResourceTypes kTwoChannels[] = {
    {ResourceFormat::XX88, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
    {ResourceFormat::XRGB8888, {kKnvUnorm16, kKnvSnorm16, kKnvSint16, kKnvUint16}},
    {ResourceFormat::R32G32, {kKnvSint32, kKnvUint32, kKnvFloat}}};
constexpr ResourceTypes kThreeChannels[] = {{ResourceFormat::RGB2101010, {kKnvUnorm101010}}};
constexpr ResourceTypes kFourChannels[] = {
    {ResourceFormat::ABGR8888, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}},
    {ResourceFormat::X32B32G32R32F, {kKnvSint32, kKnvUint32, kKnvFloat}},
    // Applications have always seen kKnvSint16 twice here.
    {ResourceFormat::R16G16B16A16F, {kKnvUnorm16, kKnvSint16, kKnvUint16, kKnvSint16, kKnvHalf}}};
constexpr ResourceTypes kDisplayColors[] = {
    {ResourceFormat::ARGB8888, {kKnvUnorm8, kKnvSnorm8, kKnvSint8, kKnvUint8}}};
constexpr ResourceTypes kNv12[] = {{ResourceFormat::NV12, {kKnvUint8, kKnvUnorm8}}};
constexpr ResourceTypes kP010[] = {{ResourceFormat::P010, {kKnvUint16, kKnvUnorm16}}};
constexpr ResourceTypes kYuy2[] = {{ResourceFormat::YUY2, {kKnvUint8, kKnvUnorm8}}};

// In the order in which applications see them.
struct OrderTypes {
  u32 order;
  std::span<const ResourceTypes> resources;
};

constexpr OrderTypes kOrders[] = {{kKnvOrderNv12, kNv12},          {kKnvOrderP010, kP010},
                                  {kKnvOrderYuy2, kYuy2},          {kKnvOrderR, kOneChannel},
                                  {kKnvOrderRx, kOneChannel},      {kKnvOrderA, kOneChannel},
                                  {kKnvOrderIntensity, kGrey},     {kKnvOrderLuminance, kGrey},
                                  {kKnvOrderRG, kTwoChannels},     {kKnvOrderRGx, kTwoChannels},
                                  {kKnvOrderRA, kTwoChannels},     {kKnvOrderRGB, kThreeChannels},
                                  {kKnvOrderRGBx, kThreeChannels}, {kKnvOrderRGBA, kFourChannels},
                                  {kKnvOrderBGRA, kDisplayColors}, {kKnvOrderARGB, kDisplayColors}};

constexpr u32 kSupportedCount = 104;

constexpr auto kSupportedFormats = [] {
  std::array<SupportedFormat, kSupportedCount> formats = {};
  u32 count = 0;
  for (const OrderTypes& order : kOrders) {
    for (const ResourceTypes& resource : order.resources) {
      for (const u32 type : resource.dataTypes) {
        if (type != 0) formats[count++] = {{order.order, type}, resource.resourceFormat};
      }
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
using Orders = std::array<u32, 5>;
struct SurfaceUse {
  SurfaceFormat format;
  u32 dataTypes;  // none: can only be recognised
  Orders orders;
};

constexpr Orders kOneChannelOrders = {kKnvOrderR, kKnvOrderRx, kKnvOrderA, kKnvOrderIntensity,
                                      kKnvOrderLuminance};

// clang-format off
constexpr SurfaceUse kSurfaceUses[] = {
    {SurfaceFormat::R8, kTypes8, kOneChannelOrders},
    {SurfaceFormat::RG8, kTypes8, {kKnvOrderRG, kKnvOrderRGx, kKnvOrderRA}},
    {SurfaceFormat::TiledLuma, 0, {kKnvOrderR}},
    {SurfaceFormat::TiledChroma, 0, {kKnvOrderRG}},
    {SurfaceFormat::RGB565, 0, {kKnvOrderRGB, kKnvOrderRGBx}},
    {SurfaceFormat::ARGB1555, 0, {kKnvOrderRGBx, kKnvOrderRGB}},
    {SurfaceFormat::R32I, kTypes32, kOneChannelOrders},
    {SurfaceFormat::R32F, Bits({kKnvFloat}), kOneChannelOrders},
    {SurfaceFormat::RGB10A2, Bits({kKnvUnorm101010}), {kKnvOrderRGBx, kKnvOrderRGB, kKnvOrderRGBA, kKnvOrderBGRA}},
    {SurfaceFormat::RGBA8, kTypes8, {kKnvOrderRGBA, kKnvOrderARGB, kKnvOrderBGRA, kKnvOrderYuy2}},
    {SurfaceFormat::RGBA16F, kTypes16 | Bits({kKnvHalf}), {kKnvOrderRGBA, kKnvOrderBGRA}},
    {SurfaceFormat::RGBA32I, kTypes32, {kKnvOrderRGBA}},
    {SurfaceFormat::RGBA32F, Bits({kKnvFloat}), {kKnvOrderRGBA}},
    {SurfaceFormat::R16, kTypes16, kOneChannelOrders},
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
