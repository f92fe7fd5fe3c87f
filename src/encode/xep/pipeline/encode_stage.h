#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class PictureRequest;

// A step that requests pass on their way to the encoder: each adds its part and hands the request
// on. Whoever builds the chain owns the stages.
class EncodeStage : public RootObject {
 public:
  virtual void SetNext(EncodeStage* next);
  virtual Result Process(VideoDevice* device, PictureRequest* request);
  virtual void WaitIdle(VideoDevice* device);  // until all that was submitted is done
  virtual void Release(VideoDevice* device);   // leaves the chain; before it is deleted

 protected:
  EncodeStage* next_ = nullptr;
};

}  // namespace roz
