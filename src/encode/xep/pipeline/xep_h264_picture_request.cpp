/*
 * Holds the H.264 state of one picture request: preparing clears it, closing passes the control
 * block and field placement to WritePicture before the base class closes the task, and the
 * describe methods copy results into a feedback record.
 */
#include "encode/xep/pipeline/xep_h264_picture_request.h"

#include "core/make.h"
#include "core/resource/video_resource.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/encode_resource_list.h"
#include "encode/xep/stats/encode_stats_logger.h"

namespace roz {

Result XepH264PictureRequest::Prepare(u32 id, RequestKind requestKind) {
  place = {};
  isIdr = false;
  longTermIndex = -1;
  longTermMask = 0;
  return PictureRequest::Prepare(id, requestKind);
}

Result XepH264PictureRequest::CloseTask(VideoDevice* device) {
  if (kind == RequestKind::Picture) {
    EncodeResourceEntry** const input = GetInputEntry();
    // A picture cannot close without an input: either the control block's bit is missing from
    // blocks, or its entry is null.
    if (input == nullptr || *input == nullptr) return kResultInvalid;

    place.field = control.field;
    if (control.field != 0) {
      // Frames keep the fieldStorage they had; fields get 1 for stacked NV12 and 2 otherwise.
      const bool areFieldsStacked = (*input)->resource->format == ResourceFormat::NV12Stacked;
      place.fieldStorage = areFieldsStacked ? 1 : 2;
    }
    const Result result = WritePicture(device, control, place);
    if (result != kResultOk) return result;
  }
  return PictureRequest::CloseTask(device);
}

EncodeResourceEntry** XepH264PictureRequest::GetInputEntry() {
  return (blocks & kBlockPictureControl) != 0 ? &control.inputPicture : nullptr;
}

bool XepH264PictureRequest::DescribeData(XepFeedbackRecord& record) const {
  // A nonzero codingType outranks isIdr, giving 2; with codingType 0, an IDR gives 0 and others 1.
  record.pictureKind = codingType != 0 ? 2 : isIdr ? 0 : 1;
  return kind == RequestKind::Picture;
}

void XepH264PictureRequest::DescribeReferences(XepFeedbackRecord& record) const {
  record.longTermIndex = longTermIndex;
  record.longTermMask = longTermMask;
}

std::unique_ptr<PictureRequest> XepH264RequestPool::CreateObject() {
  return Make<XepH264PictureRequest>(generation_, *this);
}

}  // namespace roz
