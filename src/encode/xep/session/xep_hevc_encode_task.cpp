#include "encode/xep/session/xep_hevc_encode_task.h"

#include "core/make.h"

namespace roz {

Result XepHevcEncodeTask::Prepare(u32 id, RequestKind requestKind) {
  hdrMetadata = {};
  place = {};
  nalKind = 0;
  longTermIndex = usedLongTermIndex = -1;
  return PictureRequest::Prepare(id, requestKind);
}

Result XepHevcEncodeTask::CloseTask(VideoDevice* device) {
  if (kind == RequestKind::Picture) {
    const Result result = WritePicture(device, control, place);
    if (result != kResultOk) return result;
  }
  return PictureRequest::CloseTask(device);
}

EncodeResourceEntry** XepHevcEncodeTask::GetInputEntry() {
  return (blocks & kBlockPictureControl) != 0 ? &control.inputPicture : nullptr;
}

// The start and the end of a stream have no data for the application.
bool XepHevcEncodeTask::DescribeData(XepFeedbackRecord& record) const {
  constexpr u32 kLastNalKind = 5;
  record.pictureKind = codingType != 0;
  record.nalKind = nalKind <= kLastNalKind ? nalKind : 1;
  return kind == RequestKind::Picture;
}

void XepHevcEncodeTask::DescribeReferences(XepFeedbackRecord& record) const {
  record.longTermIndex = longTermIndex;
  record.longTermMask = u16(usedLongTermIndex);
}

std::unique_ptr<PictureRequest> XepHevcTaskCache::CreateObject() {
  return Make<XepHevcEncodeTask>(generation_, *this);
}

}  // namespace roz
