/*
 * Fills lookup tables of 1,024 entries in double precision and narrows them to floats at the end.
 * BuildTransferTable samples one of the curve functions through Compute, while BuildToneCurveTable
 * builds its curve from PQ values of the four luminances. Nothing is kept between calls.
 */
#include "vp/hdr/transfer_tables.h"

#include <algorithm>
#include <cmath>

namespace roz {
namespace {

// SMPTE ST 2084
constexpr f64 kM1 = 0.1593017578125, kM2 = 78.84375;
constexpr f64 kC1 = 0.8359375, kC2 = 18.8515625, kC3 = 18.6875;

f64 EncodePq(f64 light) {
  const f64 power = std::pow(light, kM1);
  return std::pow((kC1 + kC2 * power) / (1 + kC3 * power), kM2);
}

// The maximum with 0 matters near black: for a signal of 0 the difference is -kC1, and a negative
// base has no real root.
f64 DecodePq(f64 signal) {
  const f64 power = std::pow(signal, 1 / kM2);
  return std::pow(std::max(power - kC1, 0.0) / (kC2 - kC3 * power), 1 / kM1);
}

// BT.709, without a step where the line meets the curve
constexpr f64 kAlpha = 1.09929682680944, kBeta = 0.018053968510807;

f64 EncodeBt709(f64 light) {
  return light < kBeta ? 4.5 * light : kAlpha * std::pow(light, 0.45) - (kAlpha - 1);
}

f64 DecodeBt709(f64 signal) {
  return signal < 4.5 * kBeta ? signal / 4.5 : std::pow((signal + (kAlpha - 1)) / kAlpha, 1 / 0.45);
}

// Hybrid log-gamma of BT.2100
constexpr f64 kA = 0.17883277, kB = 1 - 4 * kA, kC = 0.55991073;

// Both branches give 0.5 at a light of 1/12, which is why DecodeHlg splits at 0.5.
f64 EncodeHlg(f64 light) {
  return light <= 1.0 / 12 ? std::sqrt(3 * light) : kA * std::log(12 * light - kB) + kC;
}

f64 DecodeHlg(f64 signal) {
  return signal <= 0.5 ? signal * signal / 3 : (std::exp((signal - kC) / kA) + kB) / 12;
}

f64 Compute(TransferCurve curve, f64 x) {
  switch (curve) {
    case TransferCurve::PqToLight:
      return DecodePq(x);
    case TransferCurve::LightToPq:
      // The entry's position is the tenth root of the light, so a lookup must take that root
      // first. Entry 512 stands for about 0.001, or 10 cd/m2.
      return EncodePq(std::pow(x, 10));
    case TransferCurve::LightToBt709:
      return EncodeBt709(x);
    case TransferCurve::Bt709ToLight:
      return DecodeBt709(x);
    case TransferCurve::LightToHlg:
      return EncodeHlg(x);
    case TransferCurve::HlgToLight:
      return DecodeHlg(x);
  }
  return x;
}

}  // namespace

void BuildTransferTable(TransferCurve curve, f32 table[kTransferEntries]) {
  for (u32 i = 0; i < kTransferEntries; ++i) {
    // Dividing by 1023 puts exactly 0 in the first entry and exactly 1 in the last.
    table[i] = f32(Compute(curve, f64(i) / (kTransferEntries - 1)));
  }
}

// The EETF of BT.2390: a line up to the knee, then a spline that ends at the target's maximum.
void BuildToneCurveTable(const ToneRange& range, f32 table[kTransferEntries]) {
  constexpr f64 kLeast = 1e-10;
  const auto encode = [](f32 luminance) { return EncodePq(std::max(luminance, 0.0f) / 10000.0); };
  const f64 black = encode(range.sourceMin);
  const f64 width = encode(range.sourceMax) - black;
  // Keeps the divisions below defined when source minimum and maximum are equal.
  const f64 divisor = std::max(width, kLeast);
  const f64 maximum = (encode(range.targetMax) - black) / divisor;
  const f64 minimum = (encode(range.targetMin) - black) / divisor;
  // A maximum of 0.8 puts the knee at 0.7. From a maximum of 1 on, the knee is at 1 or above and
  // no highlight is compressed.
  const f64 knee = 1.5 * maximum - 0.5;
  const f64 aboveKnee = std::max(1 - knee, kLeast);

  for (u32 i = 0; i < kTransferEntries; ++i) {
    const f64 signal = f64(i) / (kTransferEntries - 1);
    f64 value = std::clamp((signal - black) / divisor, 0.0, 1.0);
    if (value >= knee) {
      // At the knee t is 0 and the spline gives the knee with the slope of the line; at a value of
      // 1 t is 1 and it gives the maximum.
      const f64 t = (value - knee) / aboveKnee, t2 = t * t, t3 = t2 * t;
      value = (2 * t3 - 3 * t2 + 1) * knee + (t3 - 2 * t2 + t) * (1 - knee) +
              (3 * t2 - 2 * t3) * maximum;
    }
    // Shifts black by the full minimum and fades out quickly: at a value of 0.5 only a sixteenth
    // is left.
    value += minimum * std::pow(1 - value, 4);
    table[i] = f32(value * width + black);
  }
}

}  // namespace roz
