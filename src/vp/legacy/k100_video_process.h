#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class K100VideoProcess : public RootObject {
 public:
  Result Create(VideoDevice*, const PlaneResourceDescBase&);
  void Release(VideoDevice*);
  Result SetRenderTarget(VideoResource*);
  Result Blt(VideoDevice*, StreamDesc&);
  u32 GetCreationWord() const;
  VideoProcessorCaps* GetProcessorCaps(VideoDevice*);
  VideoResource* GetRenderTarget() const;
  u32* GetRegistration();
  void SetFrameRateSuspended(bool on);  // its key in device->streamValues
};

}  // namespace roz
