#pragma once

#include "encode/xep/pipeline/encode_object_array.h"
#include "encode/xep/pipeline/picture_request.h"
#include "encode/xep/session/h264_parameters.h"

namespace roz {

// What an H.264 session asks of its encoder.
class XepH264PictureRequest : public PictureRequest {
 public:
  using PictureRequest::PictureRequest;

  Result Prepare(u32 id, RequestKind requestKind) override;
  Result CloseTask(VideoDevice* device) override;
  EncodeResourceEntry** GetInputEntry() override;

  // From the session, like the other blocks.
  H264PictureBlockA pictureA;
  H264PictureControlBlock control;

  // From the header stage: the picture's place among the others.
  InputPictureRecord place;
  bool isIdr = false;
  i32 longTermIndex = -1;  // that it was given
  u32 longTermMask = 0;    // of the one that it refers to

 private:
  bool DescribeData(XepFeedbackRecord& record) const override;
  void DescribeReferences(XepFeedbackRecord& record) const override;
};

class XepH264RequestPool : public PictureRequestPool {
 public:
  using PictureRequestPool::PictureRequestPool;

 private:
  std::unique_ptr<PictureRequest> CreateObject() override;
};

}  // namespace roz
