#include "decode/compressed_buffer.h"

#include "core/resource/video_resource.h"
#include "decode/buffers/decode_buffer_view.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

Result ReadCompressedBuffer(const DecodeBufferView* view, CompressedBuffer* out) {
  *out = {};
  if (view == nullptr || view->resource == nullptr) return kResultFailed;
  const SurfacePlanes* const planes = view->resource->GetPlaneSet(kFrame);
  const SurfaceBase* const plane = planes != nullptr ? planes->GetPlane(0) : nullptr;
  const u8* const data = view->GetData();
  if (plane == nullptr || data == nullptr) return kResultFailed;

  const u32 whole = plane->GetSize();
  if (view->offset > whole || view->size > whole - view->offset) return kResultFailed;
  *out = {view->GetFormat(), data + view->offset, view->size};
  return kResultOk;
}

}  // namespace roz
