#pragma once

#include <memory>
#include <vector>

#include "core/os/os_mutex.h"
#include "encode/xep/pipeline/black_picture.h"
#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/pipeline/picture_request.h"

namespace roz {

class CompletionWorker;
class EncodeCommandSubmitter;
class XepFirmwareInterface;
class XepGenerationFactory;

// The last stage: submits requests in their order, each as soon as the buffers that the firmware
// writes have room for it, and hands out their output in the same order.
class EncodeSubmitQueue : public EncodeStage {
 public:
  // `worker`, if there is one, hears of every picture.
  EncodeSubmitQueue(XepGenerationFactory& generation, EncodeCommandSubmitter& submitter,
                    CompletionWorker* worker);
  ~EncodeSubmitQueue() override;

  Result Initialize();

  // The request is the queue's unless this fails.
  Result Process(VideoDevice* device, PictureRequest* request) override;
  // For what is submitted, as long as that takes a sensible time. All output is lost.
  void WaitIdle(VideoDevice* device) override;
  void Release(VideoDevice* device) override;

  // The next piece of output. kResultBusy: there is none yet.
  Result PollFeedback(VideoDevice* device, XepFeedbackRecord& record);

  // Whether the firmware is done with a picture that the worker heard of. For any thread.
  bool IsFinished(u32 taskId);

 private:
  using Requests = std::vector<PictureRequest*>;

  Result Dispatch(VideoDevice* device);
  Result ReplaceLost(VideoDevice* device, PictureRequest& request);
  bool HasRoomFor(const PictureRequest& request);
  Result Submit(VideoDevice* device, const PictureRequest& request);
  void AnnounceCompletion(const PictureRequest& request);

  PictureRequest::Output ReadOldest(VideoDevice* device, XepFeedbackRecord& record);
  void RecycleOldest(VideoDevice* device);

  XepGenerationFactory& generation_;
  EncodeCommandSubmitter& submitter_;
  CompletionWorker* const worker_;
  std::unique_ptr<XepFirmwareInterface> submission_;

  BlackPicture black_;

  Requests pending_, inFlight_;  // oldest first
  OsMutex mutex_;                // for inFlight_ and the output of its requests
};

}  // namespace roz
