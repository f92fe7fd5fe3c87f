#include "vp/enhance/common/noise_table.h"

#include <algorithm>

namespace roz {
namespace {

constexpr i16 kFirst[] = {-499, 64,  -307, 309, 85,  -20, -150, 396,
                          323,  247, -326, 359, 211, 14,  -196, -485};
constexpr i16 kLast[] = {241, 112, 120, 191};

// Between the given ones: thousandths from end to end, in an order without a pattern to the eye.
constexpr std::array<f32, 256> MakeTable() {
  constexpr u32 kBetween = 256 - std::size(kFirst) - std::size(kLast), kStep = 89;
  std::array<f32, 256> table = {};
  f32* next = table.data();
  for (const i16 value : kFirst) *next++ = f32(value) / 1000;
  for (u32 i = 0; i < kBetween; ++i) {
    const i32 rank = i32(i * kStep % kBetween);
    *next++ = f32(rank * 999 / i32(kBetween - 1) - 499) / 1000;
  }
  for (const i16 value : kLast) *next++ = f32(value) / 1000;
  return table;
}

}  // namespace

constinit const std::array<f32, 256> kNoiseTable = MakeTable();

}  // namespace roz
