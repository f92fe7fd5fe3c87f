#include "d3d11/processor/views.h"

#include <new>

#include "d3d11/processor/processor_enumerator.h"
#include "d3d11/resource/dx11_resource.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

template <typename View>
HResult StoreView(const View& view, HostObject11* handle) {
  handle->object = new (std::nothrow) View(view);
  return handle->object != nullptr ? kHrOk : kHrOutOfMemory;
}

Dx11Resource* GetSlice(VideoResource* texture, u32 number) {
  return texture != nullptr ? static_cast<Dx11Resource*>(texture)->GetSubresource(number) : nullptr;
}

}  // namespace

Dx11Resource* ProcessorOutputView::GetSurface(u32 next) const {
  return GetSlice(resource, firstSlice + next);
}

Dx11Resource* DecoderOutputView::GetSurface() const { return GetSlice(resource, arraySlice); }

void StampViewTime(ProcessorInputView& view, u32 frame, bool isInterlaced) {
  constexpr u64 kSecond = 10'000'000;
  view.start = view.end = 0;
  const HostRational11 rate = view.outputRate;
  if (rate.numerator == 0 || rate.denominator == 0) return;
  u64 duration = rate.denominator * kSecond / rate.numerator;
  if (isInterlaced) duration /= 2;
  view.start = frame * duration;
  view.end = view.start + duration;
}

HResult CreateVideoProcessorInputView(VideoDevice*, const InputViewCreate11* in,
                                      HostObject11* handle, u32) {
  if (in == nullptr || handle == nullptr) return kHrInvalidArgument;
  ProcessorInputView view;
  view.resource = in->resource;
  view.firstSlice = in->firstSlice;
  view.sliceCount = in->sliceCount;
  const auto* const enumerator =
      in->enumerator != nullptr ? in->enumerator->Get<Dx11VideoProcessorEnum>() : nullptr;
  if (enumerator != nullptr) view.outputRate = enumerator->content.outputRate;
  return StoreView(view, handle);
}

HResult CreateVideoProcessorOutputView(VideoDevice*, const OutputViewCreate11* in,
                                       HostObject11* handle, u32) {
  if (in == nullptr || handle == nullptr) return kHrInvalidArgument;
  return StoreView(ProcessorOutputView{in->resource, in->firstSlice, in->sliceCount}, handle);
}

HResult CreateVideoDecoderOutputView(VideoDevice*, const DecoderViewCreate11* in,
                                     HostObject11* handle, u32) {
  if (in == nullptr || handle == nullptr) return kHrInvalidArgument;
  return StoreView(DecoderOutputView{in->resource, in->arraySlice, in->accessSlice, in->profile},
                   handle);
}

}  // namespace roz
