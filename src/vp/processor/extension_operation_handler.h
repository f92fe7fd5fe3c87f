#pragma once

#include <memory>

#include "vp/enhance/common/frame_history.h"

namespace roz {

class FrcBase;

// What the operation service of Direct3D 9 can do with surfaces: scale down (18), search motion
// (21) and show a film at the rate of the display (29).
class ExtensionOperationHandler : public RootObject {
 public:
  ExtensionOperationHandler();
  ~ExtensionOperationHandler() override;

  // The application's parameters are words; how many depends on the operation.
  Result Execute(VideoDevice*, u32 operation, u32 count, VideoResource* const* surfaces,
                 const u32* parameters);
  void ReleaseResources(VideoDevice*);

 private:
  Result ConvertFrameRate(VideoDevice*, VideoResource* to, VideoResource* from, u32 phase);

  std::unique_ptr<FrcBase> frameRate_;
  FrameHistory history_;
};

}  // namespace roz
