#pragma once

#include <initializer_list>
#include <span>

#include "core/device/job_tags.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_format.h"
#include "shader/engine/shader_constants.h"

namespace roz {

// Words of TextureView. The four-tap filter takes its weights from the GPU.
enum TextureFilter : u32 { kFilterPoint = 0, kFilterLinear = 1, kFilterFourTap = 2 };
enum TextureClass : u32 { kClassNormalised = 0, kClassInteger = 1, kClassScaled = 2 };

struct TextureInput {
  SurfaceBase* surface = nullptr;
  TextureView view = {};
};

struct ColorTarget {
  SurfaceBase* surface = nullptr;
  SurfaceFormat format = {};
  u32 numberFormat = kNumberNone;  // by the format
  u32 swap = 0;                    // 1: red and blue change places
};

// One pre-built operation of the pixel kind, with all that it reads and writes. Textures and
// targets take the slots 0, 1, 2, ... in their order.
//
//   return RunShaderDraw(device, {.operation = 45,
//                                 .pixelConstants = Registers{FilledRegister(0, 1)},
//                                 .targets = ColorTargets{{surface, surface->format}},
//                                 .positionRect = WholeSurface(*surface)});
struct ShaderDraw {
  u32 operation = 0;
  JobTag jobTags[2] = {};
  std::span<const TextureInput> textures = {};
  std::span<const IndexedEntry> pixelConstants = {};
  std::span<const ColorTarget> targets = {};

  // What is drawn: a quad, whose corners are the vertex program's registers 0 to 3. The texture's
  // rectangle is in texels of a surface of the given size.
  const FloatRect* textureRect = nullptr;
  FloatRect positionRect = {};
  u32 width = 0, height = 0, rotation = 0;

  // More registers of the vertex program, or all of them.
  std::span<const IndexedEntry> vertexEntries = {};
  bool replacesQuad = false;

  // In place of the quad: rectangles out of the caller's own vertices.
  std::span<const FetchInput> fetchInputs = {};
  const PassVertexSource* vertexSource = nullptr;
  PassPrimitiveList starts = {};

  // For the four-tap filter, from ScalingFilterState; none: it keeps what it has.
  std::span<const u32> filterWeights = {};
};

// Lists that live as long as the call in which they stand.
using TextureInputs = std::initializer_list<TextureInput>;
using ColorTargets = std::initializer_list<ColorTarget>;
using Registers = std::initializer_list<IndexedEntry>;

// In a DeviceLock of its own. Fails, and draws nothing, where the GPU lacks the operation.
Result RunShaderDraw(VideoDevice*, const ShaderDraw&);

}  // namespace roz
