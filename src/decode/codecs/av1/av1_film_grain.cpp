/*
 * Makes the grain templates and scaling tables of one picture from its parameters. Each plane
 * starts as seeded noise, which a filter turns into grain and Pack cuts to the part that is kept.
 * Luma must be finished before chroma, whose filter reads it too.
 */
#include "decode/codecs/av1/av1_film_grain.h"

#include <algorithm>

#include "decode/codecs/av1/av1_gaussian_sequence.h"

namespace roz {
namespace {

constexpr u32 kBorder = 3;  // of samples that the filter only reads
constexpr u32 kLumaRows = 73, kLumaColumns = 82, kChromaRows = 38, kChromaColumns = 44;
using LumaGrain = i16[kLumaRows][kLumaColumns];
using ChromaGrain = i16[kChromaRows][kChromaColumns];

// Halves go up: 3 shifted by one gives 2, and -3 gives -1. A shift of 0 keeps the value.
i32 Round2(i32 value, u32 shift) { return (value + ((1 << shift) >> 1)) >> shift; }

i32 GetLumaAverage(const LumaGrain& luma, u32 chromaRow, u32 chromaColumn) {
  // The border is equally wide in both planes, so only the distance from it doubles: chroma row 4,
  // column 5 starts at luma row 5, column 7.
  const u32 y = (chromaRow - kBorder) * 2 + kBorder, x = (chromaColumn - kBorder) * 2 + kBorder;
  return Round2(luma[y][x] + luma[y][x + 1] + luma[y + 1][x] + luma[y + 1][x + 1], 2);
}

// Every sample takes something from those before it and, in chroma, from luma.
template <u32 kRows, u32 kColumns>
void Filter(i16 (&grain)[kRows][kColumns], const Av1GrainParameters& in, const i8* coefficients,
            const LumaGrain* luma) {
  const i32 lag = in.arCoeffLag, limit = 128 << in.bitDepthMinus8;
  for (u32 y = kBorder; y < kRows; ++y) {
    for (u32 x = kBorder; x < kColumns - kBorder; ++x) {
      const i8* coefficient = coefficients;
      i32 sum = 0;
      // Takes whole rows above, but only samples to the left in its own row, so the results feed
      // later ones. A lag of 3 uses 3 * 7 + 3 = 24 coefficients and just fits the border; in
      // chroma the next one weighs luma.
      for (i32 dy = -lag; dy <= 0; ++dy) {
        const i32 end = dy < 0 ? lag + 1 : 0;
        for (i32 dx = -lag; dx < end; ++dx) sum += *coefficient++ * grain[y + dy][x + dx];
      }
      if (luma != nullptr) sum += *coefficient * GetLumaAverage(*luma, y, x);
      const i32 value = grain[y][x] + Round2(sum, in.arCoeffShift);
      grain[y][x] = i16(std::clamp(value, -limit, limit - 1));
    }
  }
}

// The part of a template that pictures use.
template <u32 kGroups, u32 kOutColumns, u32 kRows, u32 kColumns>
void Pack(const i16 (&grain)[kRows][kColumns], u32 start,
          Av1PictureData::Grain<kOutColumns> (&out)[kGroups]) {
  constexpr u32 kGroupRows = Av1PictureData::Grain<kOutColumns>::kRows;
  // Luma keeps 64 rows of 73 samples, chroma 32 rows of 38. The ends of the 80 or 40 wide output
  // rows are not written.
  for (u32 y = 0; y < kGroups * kGroupRows; ++y) {
    std::copy(&grain[start + y][start], std::end(grain[start + y]),
              out[y / kGroupRows].samples[y % kGroupRows]);
  }
}

}  // namespace

u32 Av1FilmGrain::NextGrainRandom(u32 bits) {
  // Four old bits make the new top bit. From 1 the register goes to 32768, and 11 bits of that are
  // 1024.
  const u32 next = (random_ ^ random_ >> 1 ^ random_ >> 3 ^ random_ >> 12) & 1;
  random_ = random_ >> 1 | next << 15;
  return random_ >> (16 - bits);
}

template <u32 kRows, u32 kColumns>
void Av1FilmGrain::MakeNoise(i16 (&grain)[kRows][kColumns], u32 seed, u32 shift) {
  random_ = seed;
  for (auto& row : grain) {
    for (i16& sample : row) sample = i16(Round2(kAv1GaussianSequence[NextGrainRandom(11)], shift));
  }
}

void Av1FilmGrain::GenerateGrain(const Av1GrainParameters& in, Av1PictureData* out) {
  constexpr u32 kCbSeed = 0xB524, kCrSeed = 0x49D8;
  constexpr u32 kLumaStart = 9, kChromaStart = 6;
  // Eight bits shift the noise by 4, ten by 2, before grainScaleShift is added.
  const u32 shift = 12 - (8 + in.bitDepthMinus8) + in.grainScaleShift;
  const bool hasLuma = in.numYPoints != 0;

  LumaGrain luma = {};
  if (hasLuma) {
    MakeNoise(luma, in.grainSeed, shift);
    Filter(luma, in, in.arCoeffsY, nullptr);
  }
  Pack(luma, kLumaStart, out->luma);

  const auto makeChroma = [&](u32 seed, u32 points, const i8* coefficients, auto& to) {
    ChromaGrain chroma = {};
    // Even without noise the filter runs, since luma can still add to chroma.
    if (points != 0 || in.chromaScalingFromLuma) MakeNoise(chroma, in.grainSeed ^ seed, shift);
    Filter(chroma, in, coefficients, hasLuma ? &luma : nullptr);
    Pack(chroma, kChromaStart, to);
  };
  makeChroma(kCbSeed, in.numCbPoints, in.arCoeffsCb, out->cb);
  makeChroma(kCrSeed, in.numCrPoints, in.arCoeffsCr, out->cr);
}

void Av1FilmGrain::BuildScalingTable(std::span<const u8[2]> points, u16 (&table)[256]) {
  if (points.empty()) return;
  std::fill_n(table, points.front()[0], points.front()[1]);
  for (size_t i = 1; i < points.size(); ++i) {
    const auto& [fromX, fromY] = points[i - 1];
    const i32 dx = points[i][0] - fromX, dy = points[i][1] - fromY;
    // In 16 fractional bits: from {0, 20} to {128, 84} it is 64 * 512 = 32768, so x = 64 gives 52.
    const i32 step = dy * ((65536 + dx / 2) / dx);
    for (i32 k = 0; k < dx; ++k) table[fromX + k] = u16(fromY + ((k * step + 32768) >> 16));
  }
  std::fill(table + points.back()[0], std::end(table), points.back()[1]);
}

void Av1FilmGrain::Generate(const Av1GrainParameters& in, Av1PictureData* out) {
  GenerateGrain(in, out);

  const auto build = [](const auto& points, u32 count, u16(&table)[256]) {
    // Without points BuildScalingTable writes nothing, and the values of an earlier picture would
    // stay.
    std::ranges::fill(table, 0);
    BuildScalingTable({points, count}, table);
  };
  build(in.scalingPointsY, in.numYPoints, out->lumaScaling);
  if (in.chromaScalingFromLuma) {
    std::ranges::copy(out->lumaScaling, out->cbScaling);
    std::ranges::copy(out->lumaScaling, out->crScaling);
  } else {
    build(in.scalingPointsCb, in.numCbPoints, out->cbScaling);
    build(in.scalingPointsCr, in.numCrPoints, out->crScaling);
  }
}

}  // namespace roz
