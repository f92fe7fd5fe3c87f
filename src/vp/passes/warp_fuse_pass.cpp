#include "vp/passes/warp_fuse_pass.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/settings/pass_tuning.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kFrames = 7;
constexpr f32 kBlackLuma = 16 / 255.0f, kNoChroma = 128 / 255.0f;

enum Operation : u32 {
  kFuseSevenLuma = 78,
  kFuseSevenChroma = 79,
  kFuseOneLuma = 194,
  kFuseOneChroma = 195
};
enum AddressMode : u32 { kMirror = 1, kClamp = 2, kBorder = 6 };

bool IsChromaOperation(u32 operation) {
  return operation == kFuseSevenChroma || operation == kFuseOneChroma;
}

// Of one plane. Rows that only fill up its last blocks don't count.
struct PlaneSize {
  PlaneSize(const SurfaceBase& plane, const FloatRect& rect)
      : width(plane.width), height(plane.height) {
    const u32 shown = TruncateTo<u32>(rect.bottom - rect.top);
    if (height - shown == 8 || height - shown == 4) height = shown;
  }
  u32 width, height;
};

// From pixels of luma to those of the plane.
FloatPoint ScaleToPlane(const SurfaceBase& plane, FloatPoint point) {
  const f32 scale = plane.format == SurfaceFormat::R8 ? 1 : 0.5f;
  return {point.x * scale, point.y * scale};
}

bool IsComplete(const WarpFusion& fusion) {
  if (fusion.frames.size() < kFrames || fusion.order.size() < kFrames) return false;
  return fusion.frames[0] != nullptr &&
         std::ranges::all_of(fusion.order.first(kFrames), [&](u32 index) {
           return index < fusion.frames.size() && index < fusion.transforms.size();
         });
}

// The part of the rectangle that the program takes from the current picture.
FloatRect GetInnerRect(const WarpFusion& fusion, bool isLuma, bool isWeighted) {
  constexpr f32 kLowest = 86;
  const bool grows = !isWeighted && fusion.rect.bottom < kLowest;
  const f32 change = (grows ? 2.0f : -8.0f) * (isLuma ? 1 : 0.5f);
  FloatRect inner = fusion.rect;
  inner.bottom += change;
  if (!fusion.isCropped) return inner;
  const FloatPoint crop = ScaleToPlane(*fusion.frames[0], fusion.crop);
  if (isWeighted || !fusion.staysLeft) inner.left += crop.x;
  inner.top += crop.y;
  inner.right -= crop.x;
  inner.bottom -= crop.y;
  return inner;
}

// The three shader operations on several frames differ in how many of them they read and in what
// they know of the weights.
Result DrawFusion(VideoDevice* device, const WarpFusion& fusion, u32 operation, u32 textureCount,
                  bool isWeighted) {
  const SurfaceBase& first = *fusion.frames[0];
  const bool isLuma = first.format == SurfaceFormat::R8;
  const bool isChromaOperation = IsChromaOperation(operation);
  const PlaneSize size(first, fusion.rect);
  const f32 width = f32(size.width), height = f32(size.height);
  const FloatRect& rect = fusion.rect;

  const f32 border[4] = {isLuma ? kBlackLuma : 0.5f, 0.5f, 0.5f, 0.5f};
  const u32 addressMode = fusion.borderMode == 3   ? kMirror
                          : fusion.borderMode == 4 ? kBorder
                                                   : kClamp;
  TextureInput textures[kFrames + 1];
  for (u32 i = 0; i < textureCount; ++i) {
    textures[i] = {fusion.frames[fusion.order[i]],
                   {.format = first.format,
                    .addressMode = addressMode,
                    .border = border,
                    .width = size.width,
                    .height = size.height}};
  }
  textures[textureCount] = {fusion.overlay, {.format = SurfaceFormat::RGBA32F, .sign = 1}};

  f32 factor = 1;
  if (isWeighted && fusion.isCropped) factor = Tune(*device, ROZ_TWEAK("FuseGain"), 0.9f);
  IndexedEntry entries[22];
  u32 count = 0;
  const auto add = [&](f32 x, f32 y = 0, f32 z = 0, f32 w = 0) {
    entries[count] = Register(count, x, y, z, w);
    ++count;
  };
  for (u32 i = 0; i < kFrames; ++i) {
    for (const f32(&row)[4] : fusion.transforms[fusion.order[i]].rows) {
      add(row[0] * factor, row[1] * factor, row[2], row[3]);
    }
  }
  add(width, height, rect.left, rect.top);
  add(width, height, rect.left, rect.top);
  const f32 black = isChromaOperation ? kNoChroma : kBlackLuma;
  add(black, black, black);
  add(1, (height - rect.bottom) * (isChromaOperation ? 0.5f : 1));
  const FloatPoint offset = ScaleToPlane(first, fusion.offset);
  const f32 leftCrop = !isWeighted && fusion.staysLeft ? fusion.crop.x : 0;
  add(rect.left + offset.x - leftCrop, rect.top + offset.y, width + offset.x - rect.right,
      height + offset.y - rect.bottom);
  const FloatRect inner = GetInnerRect(fusion, isLuma, isWeighted);
  add(inner.left, inner.top, inner.right, inner.bottom);
  if (isWeighted) {
    add(isLuma ? 0 : 1, fusion.weight);
    add(factor * fusion.weightFactor);
  }

  return RunShaderDraw(device, {.operation = operation,
                                .jobTags = {kTagFuseFrames},
                                .textures = {textures, textureCount + 1},
                                .pixelConstants = {entries, count},
                                .targets = ColorTargets{{fusion.to, first.format, kNumberUnorm}},
                                .textureRect = &rect,
                                .positionRect = rect,
                                .width = size.width,
                                .height = size.height});
}

// Kernels and the shaders of later families read one frame; callers may name them by the older
// operations.
u32 ToOneFrameOperation(u32 operation) {
  switch (operation) {
    case kFuseSevenLuma:
    case kFuseOneLuma:
      return kFuseOneLuma;
    case kFuseSevenChroma:
    case kFuseOneChroma:
      return kFuseOneChroma;
    default:
      return 0;
  }
}

Result LaunchWarpFuse(VideoDevice* device, const WarpFusion& fusion, u32 plane) {
  constexpr u32 kLumaKernel = 140;
  if (fusion.frames.empty() || fusion.frames[0] == nullptr || fusion.transforms.empty() ||
      fusion.to == nullptr || fusion.overlay == nullptr || !HasExtent(fusion.rect)) {
    return kResultFailed;
  }
  device->GetWriter(kEngineMain)->SetJobTagBit(kTagFuseFrames);

  const SurfaceBase& first = *fusion.frames[0];
  const f32(&rows)[2][4] = fusion.transforms[0].rows;
  const f32 turn[] = {rows[0][0], rows[0][1], rows[1][0], rows[1][1]};
  const f32 move[] = {rows[0][3], rows[1][3]};
  const f32 size[] = {f32(first.width), f32(first.height)};
  const f32 scale = plane == 0 ? 1 : 0.5f;
  const f32 x = fusion.offset.x * scale, y = fusion.offset.y * scale;
  const FloatRect& rect = fusion.rect;
  const FloatRect inner = {rect.left + x, rect.top + y, rect.right - x, rect.bottom - y};

  const KnvImageFormat format = plane == 0 ? kOneChannel : kTwoChannels;
  KernelLauncher launch(device, kLumaKernel + plane);
  launch.Image(first.GetResource(), plane, format);
  launch.Image(fusion.to->GetResource(), plane, format);
  AddValues(launch, turn, move, size);
  launch.Image(fusion.overlay->GetResource(), 0, {kKnvOrderRGBA, kKnvFloat});
  AddValues(launch, rect, inner, rect.left);

  const auto roundUp = [](f32 length) { return (TruncateTo<u32>(length) + 7) & ~7u; };
  const u32 global[] = {roundUp(rect.right - rect.left), roundUp(rect.bottom - rect.top), 1};
  const u32 local[] = {8, 8, 1};
  return launch.RunOver(3, global, local) ? kResultOk : kResultFailed;
}

}  // namespace

Result LaunchWarpFuseOCL_Y(VideoDevice* device, const WarpFusion& fusion) {
  return LaunchWarpFuse(device, fusion, 0);
}

Result LaunchWarpFuseOCL_UV(VideoDevice* device, const WarpFusion& fusion) {
  return LaunchWarpFuse(device, fusion, 1);
}

Result WarpFusePass::Fuse(VideoDevice* device, const WarpFusion& fusion) {
  if (kind_ == WarpFuseKind::Kernels && fusion.usesKernel) {
    return IsChromaOperation(fusion.operation) ? LaunchWarpFuseOCL_UV(device, fusion)
                                               : LaunchWarpFuseOCL_Y(device, fusion);
  }
  if (!IsComplete(fusion)) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }
  if (kind_ == WarpFuseKind::SevenFrames) {
    return DrawFusion(device, fusion, fusion.operation, kFrames, false);
  }
  const u32 operation = ToOneFrameOperation(fusion.operation);
  return operation != 0 ? DrawFusion(device, fusion, operation, 1, false) : Result(kResultFailed);
}

Result WarpFusePass::FuseWeighted(VideoDevice* device, const WarpFusion& fusion) {
  if (!IsComplete(fusion)) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }
  return DrawFusion(device, fusion, fusion.operation, kFrames, true);
}

Result WarpFusePass::WarpQuad(VideoDevice* device, const WarpDraw& draw) {
  if (draw.from == nullptr || draw.to == nullptr || draw.transform == nullptr) {
    return kResultFailed;
  }
  const FloatRect& rect = draw.rect;
  const PlaneSize size(*draw.from, rect);
  const f32 width = f32(size.width), height = f32(size.height);
  const FloatPoint offset = ScaleToPlane(*draw.from, draw.offset);
  const f32(&rows)[2][4] = draw.transform->rows;
  const f32(&border)[4] = draw.borderColor;
  const u32 addressMode = draw.borderMode == 2 ? kMirror : draw.borderMode == 0 ? kBorder : kClamp;
  const TextureInput texture = {draw.from,
                                {.format = draw.from->format,
                                 .addressMode = addressMode,
                                 .border = border,
                                 .width = size.width,
                                 .height = size.height}};
  return RunShaderDraw(
      device,
      {.operation = draw.operation,
       .jobTags = {kTagFuseFrames},
       .textures = {&texture, 1},
       .pixelConstants =
           Registers{Register(0, rows[0][0], rows[0][1], rows[0][2], rows[0][3]),
                     Register(1, rows[1][0], rows[1][1], rows[1][2], rows[1][3]),
                     Register(2, width, height), Register(3, width, height),
                     Register(4, rect.left + offset.x, rect.top + offset.y,
                              width - rect.right + offset.x, height - rect.bottom + offset.y),
                     Register(5, border[0], border[1], border[2], border[3]),
                     Register(6, draw.parameters.x, draw.parameters.y)},
       .targets = ColorTargets{{draw.to, draw.to->format, kNumberUnorm}},
       .textureRect = &rect,
       .positionRect = rect,
       .width = size.width,
       .height = size.height});
}

std::unique_ptr<WarpFusePass> CreateWarpFusePass(const Gpu& gpu) {
  if (!gpu.hasKernels) return Make<WarpFusePass>(WarpFuseKind::SevenFrames);
  return Make<WarpFusePass>(gpu.warpsOneFrame ? WarpFuseKind::OneFrame : WarpFuseKind::Kernels);
}

}  // namespace roz
