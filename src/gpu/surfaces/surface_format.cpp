#include "gpu/surfaces/surface_format.h"

#include <array>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

namespace {

enum class Numbers : u8 { None, Any, NormalisedOnly, IntegerOnly, Float };

struct FormatInfo {
  SurfaceFormat format = SurfaceFormat::None;
  u8 bytesPerElement = 0, bitsPerChannel = 0;
  Numbers numbers = Numbers::None;
  u8 dataFormat = 0, colorFormat = 0;
};

constexpr FormatInfo kFormats[] = {
    {SurfaceFormat::R8, 1, 8, Numbers::Any, 1, 1},
    {SurfaceFormat::R16, 2, 16, Numbers::Any, 2, 2},
    {SurfaceFormat::RG8, 2, 8, Numbers::Any, 3, 3},
    {SurfaceFormat::RGB565, 2, 6, Numbers::NormalisedOnly, 16, 16},
    {SurfaceFormat::ARGB1555, 2, 5, Numbers::NormalisedOnly, 17, 17},
    {SurfaceFormat::R32I, 4, 32, Numbers::IntegerOnly, 4, 4},
    {SurfaceFormat::R32F, 4, 32, Numbers::Float, 4, 4},
    {SurfaceFormat::RGB10A2, 4, 10, Numbers::Any, 9, 9},
    {SurfaceFormat::RGBA8, 4, 8, Numbers::Any, 10, 10},
    {SurfaceFormat::RGBA16, 8, 16, Numbers::Any, 12, 12},
    {SurfaceFormat::RGBA16F, 8, 16, Numbers::Float, 12, 12},
    {SurfaceFormat::RGBA32I, 16, 32, Numbers::IntegerOnly, 14, 14},
    {SurfaceFormat::RGBA32F, 16, 32, Numbers::Float, 14, 14},
    {SurfaceFormat::TiledLuma, 1, 8, Numbers::Any, 61, 0},
    {SurfaceFormat::TiledChroma, 2, 8, Numbers::Any, 62, 0},
    {SurfaceFormat::RG16, 4, 16, Numbers::Any, 5, 5},
    {SurfaceFormat::RG32I, 8, 32, Numbers::IntegerOnly, 11, 0},
    {SurfaceFormat::R16F, 2, 16, Numbers::Float, 2, 2},
    {SurfaceFormat::RG16F, 4, 16, Numbers::Float, 5, 5},
};

constexpr u32 kFormatCount = u32(SurfaceFormat::RG16F) + 1;

constexpr auto kFormatsByNumber = [] {
  std::array<FormatInfo, kFormatCount> byNumber = {};
  for (const FormatInfo& info : kFormats) byNumber[u32(info.format)] = info;
  return byNumber;
}();

constexpr FormatInfo kNoFormat;

const FormatInfo& GetInfo(SurfaceFormat format) {
  return u32(format) < kFormatCount ? kFormatsByNumber[u32(format)] : kNoFormat;
}

struct ImageFormatRow {
  SurfaceFormat format;
  u8 codes[kNumberFloat + 1];
};

constexpr ImageFormatRow kImageFormatsB[] = {
    {SurfaceFormat::R8, {1, 2, 3, 4, 5, 6, 128, 0}},
    {SurfaceFormat::R16, {7, 8, 9, 10, 11, 12, 0, 13}},
    {SurfaceFormat::RG8, {14, 15, 16, 17, 18, 19, 129, 0}},
    {SurfaceFormat::RGB565, {133}},
    {SurfaceFormat::ARGB1555, {134}},
    {SurfaceFormat::R32I, {0, 0, 0, 0, 20, 21, 0, 22}},
    {SurfaceFormat::R32F, {0, 0, 0, 0, 0, 0, 0, 22}},
    {SurfaceFormat::RGB10A2, {50, 51, 52, 53, 54, 55, 0, 0}},
    {SurfaceFormat::RGBA8, {56, 57, 58, 59, 60, 60, 60, 0}},
    {SurfaceFormat::RGBA16, {65, 66, 67, 68, 69, 70, 0, 71}},
    {SurfaceFormat::RGBA16F, {0, 0, 0, 0, 0, 0, 0, 71}},
    {SurfaceFormat::RGBA32I, {0, 0, 0, 0, 75, 76, 0, 77}},
    {SurfaceFormat::RG16, {23, 24, 25, 26, 27, 28, 0, 29}},
    {SurfaceFormat::RG32I, {0, 0, 0, 0, 62, 63, 0, 64}},
};

}  // namespace

u32 BytesPerElementOfFormat(SurfaceFormat format) {
  const u32 bytes = GetInfo(format).bytesPerElement;
  if (bytes == 0) ROZ_LOG(kLogResource);
  return bytes;
}

u32 BitsPerChannelOfFormat(SurfaceFormat format) { return GetInfo(format).bitsPerChannel; }

u32 DataFormatOfFormat(SurfaceFormat format) { return GetInfo(format).dataFormat; }

u32 ColorFormatOfFormat(SurfaceFormat format) { return GetInfo(format).colorFormat; }

bool IsFloatFormat(SurfaceFormat format) { return GetInfo(format).numbers == Numbers::Float; }

u32 ConvertElementCount(u32 count, SurfaceFormat from, SurfaceFormat to) {
  const u64 fromBytes = BytesPerElementOfFormat(from);
  const u64 toBytes = BytesPerElementOfFormat(to);
  return fromBytes != 0 && toBytes != 0 ? u32((fromBytes * count + toBytes - 1) / toBytes) : 0;
}

u32 SelectNumberFormat(SurfaceFormat format, u32 numericClass, u32 sign) {
  constexpr u32 kNormalised = 0, kInteger = 1, kSigned = 1;
  constexpr u32 kByClassAndSign[3][3] = {{kNumberUnorm, kNumberSnorm, 8},
                                         {kNumberUint, kNumberSint, 9},
                                         {kNumberUscaled, kNumberSscaled, 10}};
  const Numbers numbers = GetInfo(format).numbers;
  if (numbers == Numbers::Float) return kNumberFloat;

  const bool isPlain = sign <= kSigned;
  const bool isAllowed =
      (numbers == Numbers::Any && numericClass < 3 && sign < 3) ||
      (numbers == Numbers::NormalisedOnly && numericClass == kNormalised && isPlain) ||
      (numbers == Numbers::IntegerOnly && numericClass == kInteger && isPlain);
  if (isAllowed) return kByClassAndSign[numericClass][sign];
  ROZ_LOG(kLogResource);
  return kNumberNone;
}

u32 SelectExportFormat(SurfaceFormat format, u32 numberFormat, u32 swap) {
  enum : u32 {
    kNone = 0,
    kOneChannel32 = 1,
    kFloat16 = 4,
    kUnorm16 = 5,
    kSnorm16 = 6,
    kUint16 = 7,
    kSint16 = 8,
    kAll32 = 9
  };
  const u32 bits = BitsPerChannelOfFormat(format);
  const u32 color = ColorFormatOfFormat(format);
  const bool hasOneChannel = color == 1 || color == 2 || color == 4;
  if (hasOneChannel && swap == 0 && numberFormat != kNumberSrgb) return kOneChannel32;

  switch (numberFormat) {
    case kNumberUnorm:
    case kNumberSnorm:
      if (bits < 11) return kFloat16;
      if (bits == 16) return numberFormat == kNumberUnorm ? kUnorm16 : kSnorm16;
      break;
    case kNumberUint:
      return bits < 17 ? kUint16 : kAll32;
    case kNumberSint:
      return bits < 17 ? kSint16 : kAll32;
    case kNumberFloat:
      return bits < 17 ? kFloat16 : kAll32;
    case kNumberSrgb:
      if (bits == 8) return kFloat16;
      break;
  }
  ROZ_LOG(kLogResource);
  return kNone;
}

u32 HardwareSwizzleCode(u32 channel) {
  constexpr u8 kCodes[] = {4, 5, 6, 7, 0, 1};
  return channel < std::size(kCodes) ? kCodes[channel] : 0;
}

u32 HardwareNumberFormat(u32 numberFormat) {
  constexpr u8 kCodes[] = {0, 1, 2, 3, 4, 5, 9, 7, 10, 12, 13};
  return numberFormat < std::size(kCodes) ? kCodes[numberFormat] : 0;
}

u32 ImageFormatCodeGenB(SurfaceFormat format, u32 numberFormat) {
  if (format == SurfaceFormat::None || numberFormat > kNumberFloat) return 0xFFFFFFFF;
  for (const ImageFormatRow& row : kImageFormatsB) {
    if (row.format == format) return row.codes[numberFormat];
  }
  return 0;
}

}  // namespace roz
