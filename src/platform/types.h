#pragma once

#include <cstdint>

namespace roz {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;
using f32 = float;
using f64 = double;

// For records that cross the library's border: the other side aligns them to 8 bytes, while 32-bit
// Linux aligns the plain types to 4.
using u64a [[gnu::aligned(8)]] = u64;
using f64a [[gnu::aligned(8)]] = f64;

using HResult = i32;

// Formats and tags that are named by four characters.
constexpr u32 MakeFourCc(const char (&text)[5]) {
  return u32(u8(text[0])) | u32(u8(text[1])) << 8 | u32(u8(text[2])) << 16 | u32(u8(text[3])) << 24;
}

}  // namespace roz
