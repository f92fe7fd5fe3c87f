#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// Shows what the processing of video is good for: one half of the picture, or all of it, goes
// through a second processor, for which the capability manager takes the enhancement away. Every
// Blt passes through here.
class DemoModeRenderer : public RootObject {
 public:
  explicit DemoModeRenderer(VideoDevice* device) : device_(device) {}
  ~DemoModeRenderer() override;

  // Whether a Blt of this processor takes part. It then needs a second one with the same target.
  bool IsActive(const VideoProcessor&, const StreamDesc&) const;

  // The whole Blt. Afterwards the request is as it was, but for the marks of a new history.
  Result ProcessSplitScreen(VideoProcessor* main, VideoProcessor* comparison, StreamDesc&);

  // For a request whose streams are to be cut to one half.
  void SplitRect(const FloatRect& target, FloatRect* kept) const;
  void ClipRects(const FloatRect& from, const FloatRect& to, const FloatRect& kept,
                 FloatRect* clippedFrom, FloatRect* clippedTo) const;

  Result DrawDivider(VideoResource* to, const FloatRect& target);  // and the label beside it

  u32 side = 1;                          // that is kept: 0 the left half, which is the second one's
  VideoResource* labelSurfaces[4] = {};  // for XRGB, NV12, YUY2 and AYUV; the device releases them

 private:
  enum class Form : u8 { Off, FullScreen, SplitScreen };

  Result RunBoth(VideoProcessor* main, VideoProcessor* comparison, StreamDesc&, Form);
  Result RunComparison(VideoProcessor* main, VideoProcessor* comparison, StreamDesc&);
  void NoteTime();

  void DrawLabel(VideoResource* to, const FloatRect& target);
  VideoResource* FindLabel(ResourceFormat) const;
  void LoadLabels();

  VideoDevice* const device_;
  Form lastForm_ = Form::Off;
  u64 firstBltMs_ = 0;  // 0: there was none
  bool hasLabel_ = true;
};

}  // namespace roz
