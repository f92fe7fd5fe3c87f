#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_format.h"
#include "shader/engine/shader_constants.h"

namespace roz {

struct TextureInput {
  SurfaceBase* surface = nullptr;
  TextureView view = {};
};

struct ColorTarget {
  SurfaceBase* surface = nullptr;
  SurfaceFormat format = {};
  u32 numberFormat = 0xFFFFFFFF /*by format*/, swap = 0;
};

struct ShaderDraw {
  u32 operation = 0;
  i32 usageBits[2] = {-1, -1};
  std::span<const TextureInput> textures = {};
  std::span<const IndexedEntry> pixelConstants = {};
  std::span<const ColorTarget> targets = {};
  const FloatRect* textureRect = nullptr;
  FloatRect positionRect = {};
  u32 width = 0, height = 0, rotation = 0;  // a quad
  std::span<const IndexedEntry> vertexEntries = {};
  bool replacesQuad = false;  // with more entries, or only these
  std::span<const FetchInput> fetchInputs = {};
  const PassVertexSource* vertexSource = nullptr;
  PassPrimitiveList starts = {};  // or rectangles
};

Result RunShaderDraw(VideoDevice*, const ShaderDraw&);

}  // namespace roz
