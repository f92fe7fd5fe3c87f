#include "vp/processor/field_pairing.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"

namespace roz {

Result ApplyFieldPairing(VideoDevice* device, const PassFieldTable& fields, const FloatRect& rect,
                         const FloatPoint* toOrNull, FieldPartner decision, bool weaves,
                         bool partnerFirst) {
  SurfacePlanes* const partner = decision == FieldPartner::Next       ? fields.next
                                 : decision == FieldPartner::Previous ? fields.previous
                                                                      : nullptr;
  if (decision != FieldPartner::Next && decision != FieldPartner::Previous) return kResultOk;
  if (partner == nullptr || fields.current == nullptr) return kResultFailed;
  FloatRect from = rect, to = rect;
  if (toOrNull != nullptr) {
    to = {toOrNull->x, toOrNull->y, toOrNull->x + rect.right - rect.left,
          toOrNull->y + rect.bottom - rect.top};
  }
  if (!weaves) {
    if (fields.outputField == nullptr || fields.otherOutputField == nullptr) return kResultFailed;
    const Result result =
        device->surfaceBlitter->CopyRect(device, fields.otherOutputField, partner, &to, &from);
    return result == kResultOk ? device->surfaceBlitter->CopyRect(device, fields.outputField,
                                                                  fields.current, &to, &from)
                               : result;
  }

  for (FloatRect* const frame : {&to, &from}) {
    frame->top *= 2;
    frame->bottom *= 2;
  }
  if (fields.outputFrame == nullptr) return kResultFailed;
  SurfacePlanes* const first = partnerFirst ? partner : fields.current;
  SurfacePlanes* const second = partnerFirst ? fields.current : partner;
  return device->surfaceBlitter->WeaveRects(device, fields.outputFrame, first, second, to, from);
}

}  // namespace roz
