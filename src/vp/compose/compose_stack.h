#pragma once

#include <optional>

#include "core/resource/resource_format.h"
#include "gpu/surfaces/surface_format.h"
#include "platform/types.h"

namespace roz {

// What draws the steps of a composition: compute kernels or shaders.
enum class ComposeVariant { Kernels, Passes };

// How a step writes its output, which decides between programs.
enum class OutputKind : u8 { Rgb, Nv12, Yuv10 };

struct OutputFormat {
  OutputKind kind = OutputKind::Rgb;
  SurfaceFormat element = SurfaceFormat::None;
  u32 componentOrder = 0;  // 1: red and blue exchanged
};

// None: nothing can be composed into such a picture.
std::optional<OutputFormat> FindOutputFormat(ResourceFormat, ComposeVariant);

// Layers that one step draws, the bottom one first. A fill is a solid colour; it has no surface and
// so is no input.
struct ComposeStack {
  enum Base : u8 { kVideo, kMainAndSub, kRgbAndSub, kFillAndSub, kFill, kRgb };
  static constexpr u32 kNoInput = 0xFFFFFFFF;

  Base base = kFill;
  u32 rgbCount = 0;  // RGB layers above the base; all of them when the base is one itself

  u32 GetInputCount() const;
  bool IsVideo(u32 input) const;
  bool HasVideo() const { return IsVideo(0) || IsVideo(1); }
  bool HasFill() const { return base == kFill || base == kFillAndSub; }
  u32 GetKeyedInput() const;  // the video that lies above something else, or kNoInput

  bool operator==(const ComposeStack&) const = default;
};

// Passes have the numbers of the shader operations that draw them: 204 to 263.
inline constexpr u32 kNoPass = 203;

u32 FindPassId(const ComposeStack&, OutputKind);  // or kNoPass
// For one more layer over the output as it is.
u32 FindReadBackPassId(bool isVideo, OutputKind);

struct PassStack {
  ComposeStack stack;
  OutputKind output;
  bool readsOutput = false;  // with a program of its own for the output as the bottom layer
};
std::optional<PassStack> GetStackOfPass(u32 passId);

}  // namespace roz
