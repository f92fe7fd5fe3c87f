#include "vp/deinterlace/cadence_detector.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace roz {
namespace {

struct Pattern {
  u32 id;
  std::string_view symbols;  // of phase 1; each later one begins a symbol later
  u32 phases;
};

constexpr Pattern kPatterns[] = {
    {5, "pnpnopnpnpnopnpnopnpnpno", 12}, {7, "pnoooopnoopnoooopnoo", 10},
    {2, "pnopnpnopnpnopn", 5},           {1, "pnpnpnpnpnpnpnpn", 2},
    {8, "pnoooooopnooooo", 15},          {3, "pnpnpnpnoopnpnpnpnoo", 10},
    {4, "pnpnopnopnpnpnopnopn", 10},     {6, "pnooopnooopnooopnooo", 5}};

// What has to come before a symbol that shall count.
constexpr const char* kBeforeRepeat[] = {
    "npnpnpnpnp",      "pnpnpnpnpn",      "opnpnpnpno",      "oopnpnpnpn",      "opnopnpnpn",
    "opnpnpnopn",      "npnpnopnpn",      "npnopnpnpn",      "opnooopnoo",      "oopnooopno",
    "ooopnooopn",      "opnpnopnpn",      "ooopnoopnoooopn", "oopnoopnoooopno", "noopnoooopnoopn",
    "oopnoooopnoopno", "opnoooopnoopnoo", "pnoooopnoopnooo", "ooooopnoooooopn", "oooopnoooooopno",
    "ooopnoooooopnoo", "oopnoooooopnooo", "opnoooooopnoooo", "oooooopnooooopn", "ooooopnooooopno",
    "oooopnooooopnoo", "ooopnooooopnooo", "oopnooooopnoooo", "opnooooopnooooo", nullptr};
constexpr const char* kBeforeN[] = {"npnpnpnpnp", "npnoopnpnp", "noopnpnpnp", "pnpnopnpnp",
                                    "nopnopnpnp", "npnopnopnp", "nopnpnopnp", "pnpnpnopnp",
                                    "nopnpnpnop", "npnopnpnop", "npnpnopnop", "npnpnoopnp",
                                    "npnpnpnoop", "nooopnooop", "noooopnoop", "noopnoooop",
                                    "oopnooooop", "opnoooooop", nullptr};
constexpr const char* kBeforeP[] = {"pnpnpnpnpn", "pnoopnpnpn", "pnpnopnpno", "pnopnpnpno",
                                    "pnpnopnopn", "pnopnpnopn", "opnpnpnopn", "pnpnpnoopn",
                                    "pnpnoopnpn", "pnopnopnpn", "opnpnopnpn", "pnpnpnopno",
                                    "pnpnpnpnoo", "pnooopnooo", "pnoooopnoo", "pnoopnoooo",
                                    "ooopnooooo", "oopnoooooo", nullptr};

struct Thresholds {
  f32 ratio;
  i32 low, lower;                                     // of the combs
  i32 repeatCombs, repeatMoving, repeatMovingAtMost;  // of a repeated field
};
constexpr Thresholds kNormal = {1.5f, 4000, 1500, 200, 20, 2000};
constexpr Thresholds kLarge = {3.5f, 24000, 9000, 1200, 120, 12000};

}  // namespace

CadenceDetector::CadenceDetector() { std::memset(history_, 'x', kSymbols); }

u32 CadenceDetector::ClassifyField(const Measures& field) {
  constexpr i32 kBand = 100000, kGreatest = 100;
  constexpr f32 kSteadiness = 100000, kNearlyEqual = 1.02f;
  constexpr u32 kRepeatWindow = 15;
  const Thresholds& limits = isLarge_ ? kLarge : kNormal;
  const i32 high = std::max(field.combs, last_.combs), low = std::min(field.combs, last_.combs);
  const bool falls = field.combs < last_.combs;

  const auto [least, most] = std::minmax_element(lows_, lows_ + kLows);
  const bool isInBand = low < i64(*least) + kBand && low >= i64(*most) - kBand;
  const bool isLow = isInBand && std::max(low, *most) < limits.low;
  const bool isLower = isInBand && std::max(low, *most) < limits.lower;

  const std::string_view newest(history_ + kSymbols - kRepeatWindow, kRepeatWindow);
  const bool hasLoneRepeat = newest.find('o') != newest.npos && newest.find("oo") == newest.npos;

  char symbol = 'x';
  u32 neighbour = 0;
  if (isLow && field.greatest < kGreatest &&
      (field.moving < limits.repeatMoving ||
       (field.moving < limits.repeatMovingAtMost && field.combs < limits.repeatCombs))) {
    symbol = newest.back() == 'p' ? 'n' : 'o';
    expected_ = 'p';
    if (ConfirmRepeat(symbol)) neighbour = falls ? 1 : 2;
  } else {
    const bool isClear = isLower || (isLow && hasLoneRepeat);
    if ((isInBand && f32(high) >= f32(low) * limits.ratio) || hasLoneRepeat) {
      if (f32(high) <= f32(low) * kNearlyEqual) {
        symbol = expected_;
      } else if (!falls) {
        symbol = isClear ? 'p' : 'x';
      } else {
        const f32 change = std::fabs(f32(field.moving) - f32(last_.moving));
        symbol = isClear && f32(field.moving) * kSteadiness > change ? 'n' : 'x';
      }
    }
    const bool wasExpected = symbol == expected_;
    if (symbol == 'p' && EndsWithAny(kBeforeP)) {
      neighbour = wasExpected ? 2 : 0;
      expected_ = 'n';
    } else if (symbol == 'n' && EndsWithAny(kBeforeN)) {
      neighbour = wasExpected ? 1 : 0;
      expected_ = 'p';
    } else {
      expected_ = 'x';
    }
  }

  match_ = MatchPattern();
  last_ = field;
  std::memmove(history_, history_ + 1, kSymbols - 1);
  history_[kSymbols - 1] = symbol;
  if (symbol != 'o') {
    std::copy(lows_ + 1, lows_ + kLows, lows_);
    lows_[kLows - 1] = low;
  }
  return neighbour;
}

CadenceMatch CadenceDetector::MatchPattern() const {
  constexpr u32 kLongestRun = 100;
  for (const Pattern& pattern : kPatterns) {
    const u32 length = u32(pattern.symbols.size());
    for (u32 phase = 1; phase <= pattern.phases; ++phase) {
      // The newest symbol is the one before the first of this phase.
      u32 run = 0;
      while (run < kLongestRun &&
             history_[kSymbols - 1 - run] ==
                 pattern.symbols[(phase - 2 - run + (kLongestRun + 1) * length) % length]) {
        ++run;
      }
      if (run >= length) return {pattern.id, phase, run};
    }
  }
  return {};
}

bool CadenceDetector::EndsWithAny(const char* const* contexts) const {
  const std::string_view history(history_, kSymbols);
  while (*contexts != nullptr && !history.ends_with(*contexts)) ++contexts;
  return *contexts != nullptr;
}

bool CadenceDetector::ConfirmRepeat(char symbol) const {
  return EndsWithAny(symbol == 'o' ? kBeforeRepeat : kBeforeN);
}

}  // namespace roz
