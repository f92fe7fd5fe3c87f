#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "core/video/color_space.h"

namespace roz {

// Rows of the built-in matrices, between video of studio range and RGB of full range unless the
// name says otherwise.
enum ColorMatrixId : u32 {
  kMatrixFromBt601 = 0,
  kMatrixFromBt601ToStudio = 1,  // keeps the range
  kMatrixFromBt709 = 2,
  kMatrixFromBt709ToStudio = 3,
  kMatrixFromBt2020TenBit = 4,
  kMatrixFromBt2020Full = 5,
  kMatrixFromBt601Full = 9,
  kMatrixToBt709 = 11,
  kMatrixToBt601 = 12,
  kMatrixToBt709Unscaled = 13,  // for kernels that narrow the range themselves
  kMatrixToBt601Unscaled = 14,
  kMatrixToBt2020TenBit = 15,
  kMatrixToBt2020Full = 16,
  kMatrixToBt601Full = 17,
  kMatrixFromBt709Full = 19,
  kMatrixFromBt601FullToStudio = 20,
  kMatrixFromBt709FullToStudio = 21,
  kMatrixFromBt2020 = 22,
  kMatrixToBt709Full = 23,
  kMatrixToBt2020 = 24,
  kColorMatrixCount = 25
};

// The matrix from one colour space to another; one of them is RGB.
u32 FindColorMatrix(const ColorSpace& from, const ColorSpace& to);
bool IsMatrixToYuv(u32 matrixId);

bool IsVideoFormat(const VideoResource&);  // whether it holds YUV

// What the host has not said about a picture follows from its format and size.
ColorSpace CompleteColors(ColorSpace, const VideoResource& picture);

// In which colours a host gives YCbCr for the background: those of a video, and for RGB studio
// range. The pictures on it have no say.
ColorSpace GetBackgroundColors(const ColorSpace& output, const VideoResource& target);

// A matrix between YUV and RGB with brightness, contrast, hue and saturation folded in.
class ColorConversionMatrix {
 public:
  // For a video that is shown in RGB; the user may have chosen the range of that.
  ColorConversionMatrix(VideoDevice*, const VideoResource* video, const f32* procAmp,
                        const ColorSpace& from, const ColorSpace& to, bool useSettings);
  // useSettings: the user's adjustments where the caller has none; useCaller: only the caller's.
  ColorConversionMatrix(VideoDevice*, u32 matrixId, const f32* procAmp, bool useSettings,
                        bool useCaller);

  // Three rows of four, for colours of 0 to 1.
  void GetWithScaledOffsets(f32 out[12]) const;
  u32 TransformColor(u32 color) const;  // packed; the top byte stays

  f32 m[12] = {};  // three offsets, then the coefficients
  u32 matrixId = 0, transferType = 0;

 private:
  void Build(VideoDevice*, u32 id, const f32* procAmp, bool useSettings, bool useCaller);
};

void ConvertToRgb(VideoDevice*, const ColorSpace& from, f32 color[3]);  // to the usual one
u32 WidenRange(u32 color);  // packed YCbCr, from studio to full range

u32 InverseColorMatrixId(u32 matrixId);

void ConvertColor8(u8 r, u8 g, u8 b, u8* y, u8* u, u8* v, u32 matrixId);

}  // namespace roz
