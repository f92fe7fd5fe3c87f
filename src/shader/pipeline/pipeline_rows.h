#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/video/color_conversion.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/pipeline/shader_pipeline.h"

namespace roz {

// A call whose surfaces and parameters are there as its row says.
struct CheckedCall : PipelineCall {
  const ColorConversionMatrix* matrix = nullptr;  // for rows that ask for one

  FloatRect GetWhole(u32 surface, u32 plane = 0) const {
    const SurfaceBase& memory = *GetPlane(surface, plane);
    return FloatRect::FromSize(memory.width, memory.height);
  }
  u32 GetWidth(u32 surface) const { return surfaces[surface]->width; }
  u32 GetHeight(u32 surface) const { return surfaces[surface]->height; }
};

// Matrices that go back to the caller, in the first twelve parameters. That also happens when the
// call is refused.
enum class PipelineMatrix : u8 {
  None,
  FromBt601,
  FromBt709Full,
  Callers,     // by parameters 12 to 17
  OnlyCallers  // without the user's settings
};

struct PipelineRow {
  u16 id = 0;
  u8 surfaceCount = 0;     // 0: it looks at none, whatever there is
  u16 parameterBytes = 0;  // at least; 0: it reads none
  Result (*run)(const CheckedCall&) = nullptr;

  struct Options {
    u16 twoPlanes = 0, threePlanes = 0;  // bits: surfaces that must have so many
    PipelineMatrix matrix = PipelineMatrix::None;
    bool samplesPoints = false;
    bool takesFields = false;  // looks for its planes itself
    u8 mostSurfaces = 0;       // 0: the exact number
  } options = {};
};

std::span<const PipelineRow> GetPipelineStages();  // dispatches with blocks of constants
std::span<const PipelineRow> GetPipelineDraws();

}  // namespace roz
