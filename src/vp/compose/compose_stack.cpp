#include "vp/compose/compose_stack.h"

#include <iterator>

#include "vp/component_order.h"

namespace roz {
namespace {

// By ComposeStack::Base. Passes follow each other by the number of RGB layers.
struct StackRow {
  u32 inputs;  // of the base
  u32 videos;  // bits
  u32 keyedInput;
  u32 leastRgb;
  u32 rgbPass, rgbPassCount;
  u32 nv12Pass, nv12PassCount;
};

constexpr u32 kNone = ComposeStack::kNoInput;
constexpr StackRow kStacks[] = {{1, 1, kNone, 0, 204, 4, 255, 2}, {2, 3, 1, 0, 208, 4, 257, 1},
                                {2, 2, 1, 0, 212, 4, 258, 1},     {1, 1, 0, 0, 216, 4, 259, 1},
                                {0, 0, kNone, 0, 220, 4, 260, 2}, {0, 0, kNone, 1, 224, 4, 262, 2}};

// Between the passes of RGB and of 10-bit YUV outputs.
constexpr u32 kYuv10Distance = 27;

// On 10-bit YUV outputs there are programs of their own for the output as the bottom layer.
constexpr u32 kVideoOnYuv10 = 228, kRgbOnYuv10 = 229;

const StackRow& GetRow(const ComposeStack& stack) { return kStacks[stack.base]; }

}  // namespace

std::optional<OutputFormat> FindOutputFormat(ResourceFormat format, ComposeVariant variant) {
  const bool usesKernels = variant == ComposeVariant::Kernels;
  const u32 order = HasRedFirst(format);
  switch (format) {
    case ResourceFormat::XRGB8888:
    case ResourceFormat::ARGB8888:
    case ResourceFormat::ARGB8888_SRGB:
    case ResourceFormat::ABGR8888:
    case ResourceFormat::ABGR8888_SRGB:
      return OutputFormat{OutputKind::Rgb, SurfaceFormat::RGBA8, order};
    case ResourceFormat::RGB2101010:
    case ResourceFormat::RGB2101010_XR_BIAS:
      return OutputFormat{OutputKind::Rgb, SurfaceFormat::RGB10A2, order};
    case ResourceFormat::R16G16B16A16F:
      return OutputFormat{OutputKind::Rgb, SurfaceFormat::RGBA16F, order};
    case ResourceFormat::NV12:
      return OutputFormat{OutputKind::Nv12, SurfaceFormat::RG8, 0};
    case ResourceFormat::P010:
      if (!usesKernels) return {};
      return OutputFormat{OutputKind::Nv12, SurfaceFormat::RG16, 0};
    case ResourceFormat::AYUV2101010:
      return OutputFormat{OutputKind::Yuv10, SurfaceFormat::RGB10A2, 0};
    default:
      return {};
  }
}

u32 ComposeStack::GetInputCount() const { return GetRow(*this).inputs + rgbCount; }
bool ComposeStack::IsVideo(u32 input) const {
  return input < 2 && (GetRow(*this).videos >> input & 1) != 0;
}
u32 ComposeStack::GetKeyedInput() const { return GetRow(*this).keyedInput; }

u32 FindPassId(const ComposeStack& stack, OutputKind output) {
  const StackRow& row = GetRow(stack);
  if (stack.rgbCount < row.leastRgb) return kNoPass;
  const u32 index = stack.rgbCount - row.leastRgb;
  if (output == OutputKind::Nv12) {
    return index < row.nv12PassCount ? row.nv12Pass + index : kNoPass;
  }
  if (index >= row.rgbPassCount) return kNoPass;
  return row.rgbPass + index + (output == OutputKind::Yuv10 ? kYuv10Distance : 0);
}

u32 FindReadBackPassId(bool isVideo, OutputKind output) {
  if (output == OutputKind::Yuv10) return isVideo ? kVideoOnYuv10 : kRgbOnYuv10;
  if (output == OutputKind::Nv12) {
    return FindPassId(
        isVideo ? ComposeStack{ComposeStack::kMainAndSub} : ComposeStack{ComposeStack::kVideo, 1},
        output);
  }
  return FindPassId(
      isVideo ? ComposeStack{ComposeStack::kRgbAndSub} : ComposeStack{ComposeStack::kRgb, 2},
      output);
}

std::optional<PassStack> GetStackOfPass(u32 passId) {
  if (passId == kVideoOnYuv10)
    return PassStack{{ComposeStack::kRgbAndSub}, OutputKind::Yuv10, true};
  if (passId == kRgbOnYuv10) return PassStack{{ComposeStack::kRgb, 2}, OutputKind::Yuv10, true};
  for (u32 base = 0; base < std::size(kStacks); ++base) {
    const StackRow& row = kStacks[base];
    const auto find = [&](u32 first, u32 count, OutputKind output) -> std::optional<PassStack> {
      if (passId < first || passId >= first + count) return {};
      return PassStack{{ComposeStack::Base(base), row.leastRgb + passId - first}, output};
    };
    if (const auto found = find(row.rgbPass, row.rgbPassCount, OutputKind::Rgb)) return found;
    if (const auto found =
            find(row.rgbPass + kYuv10Distance, row.rgbPassCount, OutputKind::Yuv10)) {
      return found;
    }
    if (const auto found = find(row.nv12Pass, row.nv12PassCount, OutputKind::Nv12)) return found;
  }
  return {};
}

}  // namespace roz
