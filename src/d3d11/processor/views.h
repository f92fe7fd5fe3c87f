#pragma once

#include "core/resource/kept_resource.h"
#include "platform/host/d3d11_video_ddi.h"

namespace roz {

class VideoDevice;

// How the host names the surfaces of a Blt and of a decoder.
struct ProcessorOutputView {
  Dx11Resource* GetSurface(u32 next = 0) const;  // null when there is no such one

  KeptResource resource;
  u32 firstSlice = 0, sliceCount = 0;  // of a texture array; 0 counts as 1
};

struct ProcessorInputView : ProcessorOutputView {
  HostRational11 outputRate = {};  // the enumerator's, which the application may release first
  u64 start = 0, end = 0;          // of its presentation, in 100 ns
};

struct DecoderOutputView {
  Dx11Resource* GetSurface() const;  // or null

  KeptResource resource;
  u32 arraySlice = 0, accessSlice = 0;
  Guid profile;
};

// When the picture is shown, by the output rate.
void StampViewTime(ProcessorInputView&, u32 frame, bool isInterlaced);

HResult CreateVideoProcessorInputView(VideoDevice*, const InputViewCreate11*, HostObject11* view,
                                      u32 runtimeHandle);
HResult CreateVideoProcessorOutputView(VideoDevice*, const OutputViewCreate11*, HostObject11* view,
                                       u32 runtimeHandle);
HResult CreateVideoDecoderOutputView(VideoDevice*, const DecoderViewCreate11*, HostObject11* view,
                                     u32 runtimeHandle);

template <typename View>
void DestroyView(VideoDevice*, HostObject11* view) {
  if (view == nullptr) return;
  delete view->Get<View>();
  view->object = nullptr;
}

}  // namespace roz
