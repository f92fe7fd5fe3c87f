/*
 * Converts planes between 8-bit and 16-bit layouts, by compute shader where the GPU and both
 * formats allow it and by the surface blitter otherwise. The base class StreamCopies looks after
 * the copies, while NeedsCopy and ConvertPicture are the overrides that supply the decision and
 * the conversion. Whole pictures are converted plane by plane, luma first, and a failure there
 * leaves chroma undone. The shader path keeps its dispatch constants in threads_ until
 * ReleaseResources.
 */
#include "vp/passes/plane_layout_converter.h"

#include <algorithm>

#include "compute/surface_views.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/plane_shaders.h"

namespace roz {
namespace {

// Values of the StreamConversion setting; a number not listed here ends up as Planes.
enum class PictureConversion : i32 { Planes = 1, Blit = 2, HalfHeight = 3 };

bool IsOneOf(SurfaceFormat format, std::initializer_list<SurfaceFormat> formats) {
  return std::ranges::find(formats, format) != formats.end();
}

// For planes of samples; the blitter knows tiles, too.
bool HasPrograms(const VideoDevice& device) {
  // Having kernels isn't enough: a GPU that has nothing but kernels is sent to the blitter too.
  const Gpu& gpu = *device.shell->gpu;
  return gpu.hasKernels && !gpu.hasOnlyKernels;
}

}  // namespace

void PlaneLayoutConverter::ReleaseResources(VideoDevice*) {
  threads_.Release();
  ReleaseCopies();
}

bool PlaneLayoutConverter::NeedsCopy(const VideoDevice& device, const VideoResource& picture,
                                     ResourceFormat format) const {
  const bool isTiled = picture.format == ResourceFormat::NV12Tiled;
  // The expression is just the default, and the setting can override it. Untiled NV12 that is
  // wanted as NV12 needs no copy.
  return Tune(device, ROZ_TWEAK("ConvertStream"), isTiled || format != ResourceFormat::NV12);
}

Result PlaneLayoutConverter::ConvertPicture(VideoDevice* device, VideoResource* to,
                                            VideoResource* from) {
  const auto conversion = PictureConversion(
      Tune(*device, ROZ_TWEAK("StreamConversion"), i32(PictureConversion::Planes)));
  if (conversion == PictureConversion::Blit) {
    // The blitter takes the whole picture in one call, so the plane functions aren't involved.
    return device->surfaceBlitter->BltWithFormats(device, to, from);
  }
  if (conversion != PictureConversion::HalfHeight) return ConvertPlanes(device, to, from);
  const Result result =
      RunHalfHeightPlaneShader(device, GetFramePlane(to, 0), GetFramePlane(from, 0));
  return result == kResultOk ? ConvertPlane(device, GetFramePlane(to, 1), GetFramePlane(from, 1))
                             : result;
}

Result PlaneLayoutConverter::ConvertPlanes(VideoDevice* device, VideoResource* to,
                                           VideoResource* from) {
  const Result result = ConvertPlane(device, GetFramePlane(to, 0), GetFramePlane(from, 0));
  return result == kResultOk ? ConvertPlane(device, GetFramePlane(to, 1), GetFramePlane(from, 1))
                             : result;
}

Result PlaneLayoutConverter::ConvertPlane(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  using enum SurfaceFormat;
  constexpr u32 kOneComponent = 190, kTwoComponents = 191;
  // Has to come first, as the next test reads both formats.
  if (to == nullptr || from == nullptr) return kResultFailed;
  if (!HasPrograms(*device) || !IsOneOf(to->format, {R8, RG8, R16, RG16}) ||
      !IsOneOf(from->format, {R8, RG8, R16, RG16})) {
    // One rectangle serves both sides, so nothing is scaled. With planes of 1920x1088 and
    // 1920x1080 it is 1920x1080, and the rows beyond it are left alone.
    const FloatRect common =
        FloatRect::FromSize(std::min(to->width, from->width), std::min(to->height, from->height));
    return device->surfaceBlitter->ConvertSurfaceRect(device, to, from, &common, &common);
  }
  if (threads_.GetPlane() == nullptr) {
    const Result result =
        threads_.WriteThreads(device, {.width = from->width, .height = from->height});
    if (result != kResultOk) {
      // A plane in threads_ means that the constants are written. Without the release, the next
      // call would run the shader with unfinished ones.
      threads_.Release();
      return result;
    }
  }
  // The program follows the components of the source, the view of the target its bit depth: 8-bit
  // planes are written as RGBA8, 16-bit planes as RGBA16.
  return RunPlaneShader(device, IsOneOf(from->format, {RG8, RG16}) ? kTwoComponents : kOneComponent,
                        to, IsOneOf(to->format, {R8, RG8}) ? RGBA8 : RGBA16, from, from->format,
                        threads_.GetPlane());
}

}  // namespace roz
