#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class FrameHistory;

// What a film's frames are shown as: types are 1 (3:2 pulldown, phases 1 to 5) and 2 (2:2, phases 1
// and 2).
struct CadencePhase {
  u32 type = 0, phase = 0;

  bool IsValid() const {
    return (type == 1 && phase >= 1 && phase <= 5) || (type == 2 && phase >= 1 && phase <= 2);
  }
  bool IsNewFrame() const {
    return !(type == 1 && (phase == 2 || phase == 3 || phase == 5)) && !(type == 2 && phase == 2);
  }
};

// Shows a film at the rate of the display: where its frames would be repeated, it makes pictures in
// between. The caller keeps the frames, and puts each new one there first.
class FrcBase : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*) = 0;
  virtual void Reset() = 0;  // forgets all earlier frames
  virtual u32 GetFrameDelay(u32 cadence) const = 0;
  virtual u32 GetVersion() const = 0;  // 1 or 2

  // While disabled it only copies `from`, and afterwards it begins anew. A strength of 0 is the
  // standard one.
  Result Render(VideoDevice*, FrameHistory*, VideoResource* to, VideoResource* from,
                const FloatRect&, u32 cadence, u32 phase, f32 strength);
  void SetEnabled(bool on);
  bool IsEnabled() const { return isEnabled_; }
  static bool IsNewFramePhase(u32 cadence, u32 phase) {
    return CadencePhase{cadence, phase}.IsNewFrame();
  }

 protected:
  struct Frame {
    VideoDevice* device;
    const FrameHistory& history;
    VideoResource *to, *from;
    const FloatRect& region;
    CadencePhase cadence;
    f32 strength;

    Result Copy(VideoResource* picture) const;  // to its place in the output; null fails
  };
  virtual Result Interpolate(const Frame&) = 0;

  // How far vectors may reach and how much may be hidden before a picture is given up.
  struct Thresholds {
    i32 longVector = 0, occlusion = 0;
  };
  static Thresholds GetThresholds(u32 width, u32 fallbackStrength);

 private:
  bool isEnabled_ = true;
};

}  // namespace roz
