#include "encode/kex/task/kex_work_surface.h"

#include <cstring>
#include <span>

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"

namespace roz {

namespace {

constexpr u32 kAreaBytes = 163'840;
// The firmware's areas in the order in which they lie; the compact form has the first four numbers.
constexpr u32 kAreaOrder[] = {0, 4, 1, 5, 2, 6, 3, 7};
constexpr u32 kCompactAreaOrder[] = {0, 1, 2, 3};

u32 GetPictureCount(const KexWorkSurfaceParams& params) {
  const u32 pictures = params.referenceCount + 1;
  if (params.fieldMode) return 2 * pictures;
  switch (GetKexLayerMode(params.qualityMode)) {
    case kKexTwoPictures:
      return 2 * pictures;
    case kKexKeyPictures:
      return pictures + 2;
    default:
      return pictures;
  }
}

Result CreateSurface(VideoDevice* device, u32 width, u32 height, bool protectedContent,
                     VideoResource** out) {
  ResourceCreateDesc desc{.heapType = kHeapPreferLocal,
                          .flags = kCreateHeapGiven | kCreateAccessedPhysically,
                          .value = 256};
  if (protectedContent) desc.flags |= kCreateProtected;
  return device->CreateResource(out, width, height, ResourceFormat::NV12, desc);
}

// The pitches that the host gives to pictures of this size.
Result MeasurePitches(VideoDevice* device, u32 width, u32 height, KexWorkSurface* out) {
  VideoResource* probe = nullptr;
  const Result result = CreateSurface(device, width, height, false, &probe);
  if (result != kResultOk) return result;
  const SurfacePlanes* const planes = probe->GetPlaneSet(kFrame);
  out->lumaPitch = planes->GetPlane(0)->GetPitchInFormat(SurfaceFormat::R8);
  out->chromaPitch = planes->GetPlane(1)->GetPitchInFormat(SurfaceFormat::R8);
  device->DestroyResource(probe);
  return out->lumaPitch != 0 ? kResultOk : kResultFailed;
}

Result DrawBlackPicture(VideoDevice* device, const KexWorkSurface& surface, u32 height) {
  const Result result = surface.resource->Lock(device, 0);
  if (result != kResultOk) return result;
  u8* const bytes = GetFramePlane(surface.resource, 0)->cpuAddress;
  const u32 lumaBytes = surface.lumaPitch * height;
  std::memset(bytes + surface.blackPicture[1], 0x10, lumaBytes);
  std::memset(bytes + surface.blackPicture[2], 0x80, lumaBytes / 2);
  return surface.resource->Unlock(device);
}

}  // namespace

Result CreateKexWorkSurface(VideoDevice* device, const KexWorkSurfaceParams& params,
                            bool protectedContent, KexWorkSurface* out) {
  *out = {};
  const u32 height = RoundUp(params.height, 32);
  Result result = MeasurePitches(device, RoundUp(params.width, 16), height, out);
  if (result != kResultOk) return result;

  const u32 macroblockRows = height / (params.fieldMode ? 32 : 16);
  const u32 colocatedBytes =
      GetKexColocatedBytes(params.width, macroblockRows) * (params.fieldMode ? 2 : 1);
  const u64 areaStart = colocatedBytes + u64(GetKexPictureBytes(out->lumaPitch, macroblockRows)) *
                                             GetPictureCount(params);
  const std::span<const u32> areaOrder =
      params.compact ? std::span<const u32>(kCompactAreaOrder) : std::span<const u32>(kAreaOrder);
  const u64 totalBytes = areaStart + u64(kAreaBytes) * areaOrder.size();
  const u64 rows = (DivideUp(totalBytes, out->lumaPitch) + 1) & ~u64(1);
  const u64 encoderBytes = rows * out->lumaPitch;
  if (encoderBytes * 3 > 0xFFFFFFFF) return kResultFailed;

  if (params.blackPicture) {
    out->blackPicture[0] = u32(encoderBytes);
    out->blackPicture[1] = u32(2 * encoderBytes);
    out->blackPicture[2] = u32(2 * encoderBytes) + out->lumaPitch * height;
  }
  result = CreateSurface(device, out->lumaPitch, u32(params.blackPicture ? 3 * rows : rows),
                         protectedContent, &out->resource);
  if (result != kResultOk) return result;
  if (params.blackPicture) result = DrawBlackPicture(device, *out, height);
  if (result != kResultOk) {
    device->DestroyResource(out->resource);
    out->resource = nullptr;
    return result;
  }

  u32 offset = u32(areaStart);
  for (const u32 area : areaOrder) {
    out->areas.offsets[area] = offset;
    out->areas.sizes[area] = kAreaBytes;
    offset += kAreaBytes;
  }
  return kResultOk;
}

}  // namespace roz
