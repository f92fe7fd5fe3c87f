#pragma once

#include <bit>
#include <span>

#include "core/forward.h"
#include "core/resource/video_resource.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

// A plane of one of the resource's views; null if there is none.
inline SurfaceBase* PlaneOf(VideoResource* resource, PlaneSetKind kind, u32 index) {
  const SurfacePlanes* const view = resource != nullptr ? resource->GetPlaneSet(kind) : nullptr;
  return view != nullptr && index < view->Count() ? view->GetPlane(index) : nullptr;
}

// A plane measured in elements of a format; zeros if there is none.
struct PlaneSize {
  PlaneSize(const SurfaceBase* plane, SurfaceFormat format)
      : width(plane != nullptr ? plane->GetWidthInFormat(format) : 0),
        height(plane != nullptr ? plane->height : 0),
        pitch(plane != nullptr ? plane->GetPitchInFormat(format) : 0) {}

  u32 width, height, pitch;
};

// A numbered operation with what its caller gave. Whoever runs it has checked that there are as
// many surfaces and parameters as it reads.
struct PipelineCall {
  VideoDevice* device = nullptr;
  u32 operation = 0;
  std::span<VideoResource* const> surfaces;
  u32* parameters = nullptr;  // some operations also write into them
  u32 parameterBytes = 0;

  SurfaceBase* GetPlane(u32 surface, u32 plane = 0) const {
    return PlaneOf(surfaces[surface], kFrame, plane);
  }
  u8 GetByte(u32 index) const { return reinterpret_cast<const u8*>(parameters)[index]; }
  u32 GetWord(u32 index) const { return parameters[index]; }
  f32 GetFloat(u32 index) const { return std::bit_cast<f32>(parameters[index]); }
};

// Numbered operations that the pre-built shader programs do by themselves.
struct ShaderPipeline {
  static Result Run(const PipelineCall&);
};

}  // namespace roz
