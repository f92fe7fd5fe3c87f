#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Mixes each picture with the one shown before it, where the panel wants that. It keeps what it
// has shown.
class TemporalMixPass : public RootObject {
 public:
  ~TemporalMixPass() override;

  void ReleaseResources(VideoDevice*);
  Result Run(VideoDevice*, VideoResource* picture);
  void Reset() { isValid_ = false; }  // the next picture stays as it is

  // Where a display stands. Flags: 2 asks for the second one.
  static u32 ReadDisplayStatusRegister(VideoDevice*, u32 flags);

 private:
  Result EnsureHistory(VideoDevice*, const VideoResource& picture);

  VideoResource* history_ = nullptr;
  bool isValid_ = false;
};

}  // namespace roz
