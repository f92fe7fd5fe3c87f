#pragma once

#include "platform/types.h"

namespace roz {

enum class YuvMatrix : u8 { Unknown, None /*RGB*/, Bt601, Bt709, Bt2020 };
enum class ColorRange : u8 { Unknown, Studio /*black is 16, white 235*/, Full };
enum class ColorTransfer : u8 { Gamma, Pq, Linear, Hlg };  // as the kernels count them
enum class ColorPrimaries : u8 { Unknown, Bt709, Bt2020 };

// In which colours a picture is. Each front end makes it of what its host says, once; whoever
// converts a picture asks FindColorMatrix for the way from one to another.
struct ColorSpace {
  YuvMatrix matrix = YuvMatrix::Unknown;
  ColorRange range = ColorRange::Unknown;
  ColorTransfer transfer = ColorTransfer::Gamma;
  ColorPrimaries primaries = ColorPrimaries::Unknown;

  // Whether the host has described the picture in full, so that tones and primaries can be mapped.
  bool IsDescribed() const { return primaries != ColorPrimaries::Unknown; }
  bool IsYuv() const { return matrix >= YuvMatrix::Bt601; }
  bool IsHdr() const { return transfer == ColorTransfer::Pq || transfer == ColorTransfer::Hlg; }

  bool operator==(const ColorSpace&) const = default;
};

inline constexpr ColorSpace kUsualRgb = {
    .matrix = YuvMatrix::None, .range = ColorRange::Full, .primaries = ColorPrimaries::Bt709};

}  // namespace roz
