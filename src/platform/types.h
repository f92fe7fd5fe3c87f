#pragma once

#include <cstdint>

namespace roz {

using u8 = std::uint8_t;

using u16 = std::uint16_t;

using u32 = std::uint32_t;

using u64 = std::uint64_t;

using i8 = std::int8_t;

using i32 = std::int32_t;

using i64 = std::int64_t;

using f32 = float;

using f64 = double;

using u64a [[gnu::aligned(8)]] = u64;

using i64a [[gnu::aligned(8)]] = i64;

using f64a [[gnu::aligned(8)]] = f64;  // for border records

using HResult = i32;

}  // namespace roz
