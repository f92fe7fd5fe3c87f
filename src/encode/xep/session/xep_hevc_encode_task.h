#pragma once

#include "encode/xep/pipeline/encode_object_array.h"
#include "encode/xep/pipeline/picture_request.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

// What an HEVC session asks of its encoder.
class XepHevcEncodeTask : public PictureRequest {
 public:
  using PictureRequest::PictureRequest;

  Result Prepare(u32 id, RequestKind requestKind) override;
  Result CloseTask(VideoDevice* device) override;
  EncodeResourceEntry** GetInputEntry() override;

  // From the session, like the other blocks.
  HevcPictureBlockA pictureA;
  HevcPictureControlBlock control;
  HevcHdrMetadataBlock hdrMetadata;

  // From the header stage: the picture's place among the others.
  InputPictureRecord place;
  u32 nalKind = 0;
  i32 longTermIndex = -1;      // that it was given
  i32 usedLongTermIndex = -1;  // of the one that it refers to, where the application chose it

 private:
  bool DescribeData(XepFeedbackRecord& record) const override;
  void DescribeReferences(XepFeedbackRecord& record) const override;
};

class XepHevcTaskCache : public PictureRequestPool {
 public:
  using PictureRequestPool::PictureRequestPool;

 private:
  std::unique_ptr<PictureRequest> CreateObject() override;
};

}  // namespace roz
