#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "platform/types.h"

// Machine code that stands in for the programs of the shader tables. It does nothing but export
// colours; what counts are its size, its last word and where the exports stand, since the engine
// patches those. Programs that end alike are tails of one image.
namespace roz::shader_tables {

inline constexpr u32 kExportFormatCount = 10, kMaxTargets = 8, kMaxLongTargets = 3;
inline constexpr u32 kShortExport = 4, kLongExport = 6;  // words of one colour export
inline constexpr u32 kLargestProgram = 47328, kLargestPixelProgram = 11264;
inline constexpr u32 kLargestLongPixelProgram = 4608;

// How the exports stand at the end of a pixel program: target 0 last, `gap` words of other work
// between it and target 1, at most one between the others.
struct ExportForm {
  u32 targets = 1, gap = 2;
  bool operator==(const ExportForm&) const = default;
};

inline constexpr ExportForm kExportForms[] = {{1, 2}, {2, 2}, {3, 2}, {3, 1},
                                              {3, 0}, {6, 2}, {8, 2}};
inline constexpr u32 kExportFormCount = std::size(kExportForms);
inline constexpr u32 kLongExportFormCount = 5;  // the first five: no more than three targets

template <u32 kBytes, u32 kForms>
using PixelImages = std::array<std::array<u8, kBytes>, kForms>;

extern const std::array<u8, kLargestProgram> kPlainImage;
extern const PixelImages<kLargestPixelProgram, kExportFormCount> kPixelImages;
extern const PixelImages<kLargestLongPixelProgram, kLongExportFormCount> kLongPixelImages;

// For each target ten sequences, one for each export format.
template <u32 kWords, u32 kTargets>
using ExportVariants = std::array<u32, kTargets * kExportFormatCount * kWords>;

extern const ExportVariants<kShortExport, kMaxTargets> kExportVariants;
extern const ExportVariants<kLongExport, kMaxLongTargets> kLongExportVariants;

constexpr u32 GetExportSite(u32 programWords, u32 exportWords, u32 gap, u32 target) {
  u32 fromEnd = 1 + exportWords * (target + 1);
  if (target > 0) fromEnd += gap + (target - 1) * std::min(gap, 1u);
  return programWords - fromEnd;
}

// Code of a vertex or compute program.
constexpr std::span<const u8> GetPlainCode(u32 bytes) {
  return {kPlainImage.data() + (kLargestProgram - bytes), bytes};
}

constexpr std::span<const u8> GetPixelCode(u32 bytes, u32 exportWords, ExportForm form) {
  u32 i = 0;
  while (kExportForms[i] != form) ++i;
  if (exportWords == kShortExport)
    return {kPixelImages[i].data() + (kLargestPixelProgram - bytes), bytes};
  return {kLongPixelImages[i].data() + (kLargestLongPixelProgram - bytes), bytes};
}

constexpr std::span<const u32> GetExportVariants(u32 exportWords, u32 targets) {
  const u32* words =
      exportWords == kShortExport ? kExportVariants.data() : kLongExportVariants.data();
  return {words, targets * kExportFormatCount * exportWords};
}

}  // namespace roz::shader_tables
