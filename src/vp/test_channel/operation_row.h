#pragma once

#include <bit>
#include <span>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

// A numbered operation with what its caller gave. Whoever runs it may rely on all that its row asks
// for: surfaces with their planes, and parameters.
struct OperationCall {
  VideoDevice* device = nullptr;
  u32 operation = 0;
  std::span<VideoResource* const> surfaces;
  u32* parameters = nullptr;  // some operations also write into them
  u32 parameterBytes = 0;
  const ColorConversionMatrix* matrix = nullptr;  // for rows that ask for one

  SurfaceBase* GetPlane(u32 surface, u32 plane = 0) const {
    return GetFramePlane(surfaces[surface], plane);
  }
  FloatRect GetWhole(u32 surface, u32 plane = 0) const {
    const SurfaceBase& memory = *GetPlane(surface, plane);
    return FloatRect::FromSize(memory.width, memory.height);
  }
  u32 GetWidth(u32 surface) const { return surfaces[surface]->width; }
  u32 GetHeight(u32 surface) const { return surfaces[surface]->height; }
  FloatRect GetPicture(u32 surface) const {
    return FloatRect::FromSize(GetWidth(surface), GetHeight(surface));
  }

  u8 GetByte(u32 index) const { return reinterpret_cast<const u8*>(parameters)[index]; }
  u32 GetWord(u32 index) const { return parameters[index]; }
  f32 GetFloat(u32 index) const { return std::bit_cast<f32>(parameters[index]); }
};

// A plane measured in elements of a format.
struct PlaneSize {
  PlaneSize(const SurfaceBase* plane, SurfaceFormat format)
      : width(plane->GetWidthInFormat(format)),
        height(plane->height),
        pitch(plane->GetPitchInFormat(format)) {}

  u32 width, height, pitch;
};

// What a scaling reads and writes. In the parameters the source comes first, both as top, bottom,
// left and right.
struct OperationRects {
  static OperationRects FromFloats(const OperationCall& call) {
    const auto get = [&](u32 index) { return call.GetFloat(index); };
    return {{get(7), get(5), get(8), get(6)}, {get(2), get(0), get(3), get(1)}};
  }
  // A word follows the source there, but not here.
  static OperationRects FromIntegers(const OperationCall& call) {
    const auto get = [&](u32 index) { return f32(i32(call.GetWord(index))); };
    return {{get(6), get(4), get(7), get(5)}, {get(2), get(0), get(3), get(1)}};
  }

  FloatRect to, from;
};

// When a row holds. Another one of the same number may follow it.
enum class OperationCondition : u8 { Always, PrefersKernels, PrefersKernelsFrom143 };

// Matrices that go back to the caller, in the first twelve parameters. That also happens when the
// call is refused for its surfaces.
enum class OperationMatrix : u8 {
  None,
  FromBt601,
  FromBt709Full,
  Callers,     // by parameters 12 to 17
  OnlyCallers  // without the user's settings
};

struct OperationRow {
  static constexpr u8 kAnyNumber = 0xFF;

  u16 id = 0;
  u8 surfaceCount = 0;     // 0: it looks at none, whatever there is
  u16 parameterBytes = 0;  // at least; 0: it reads none
  Result (*run)(const OperationCall&) = nullptr;

  struct Options {
    u16 twoPlanes = 0, threePlanes = 0;  // bits: surfaces that must have so many
    u8 mostSurfaces = 0;                 // 0: the exact number
    bool takesFields = false;            // looks for its planes itself
    bool samplesPoints = false;          // its program filters by itself
    OperationMatrix matrix = OperationMatrix::None;
    OperationCondition condition = OperationCondition::Always;
    bool Gpu::*needed = nullptr;  // what the GPU must have, as &Gpu::hasKernels
  } options = {};
};

std::span<const OperationRow> GetColorOperations();
std::span<const OperationRow> GetNoiseOperations();
std::span<const OperationRow> GetFieldOperations();
std::span<const OperationRow> GetMotionOperations();
std::span<const OperationRow> GetScalingOperations();
std::span<const OperationRow> GetConversionOperations();
std::span<const OperationRow> GetCompositionOperations();
std::span<const OperationRow> GetHdrOperations();
std::span<const OperationRow> GetKernelOperations();

}  // namespace roz
