#include "encode/xep/pipeline/encode_stage.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

void EncodeStage::SetNext(EncodeStage* next) {
  if (next_ != nullptr && next != nullptr) ROZ_LOG(kLogXepEncode);
  next_ = next;
}

Result EncodeStage::Process(VideoDevice* device, PictureRequest* request) {
  if (next_ != nullptr) return next_->Process(device, request);
  ROZ_LOG(kLogXepEncode);
  return kResultFailed;
}

void EncodeStage::WaitIdle(VideoDevice* device) {
  if (next_ != nullptr) {
    next_->WaitIdle(device);
  } else {
    ROZ_LOG(kLogXepEncode);
  }
}

void EncodeStage::Release(VideoDevice*) { next_ = nullptr; }

}  // namespace roz
