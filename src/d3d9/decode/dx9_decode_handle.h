#pragma once

#include "core/registry/notification_receiver.h"
#include "frontend/decoder_session.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// What the Direct3D 9 host gets as a decoder. Where the adapter lacks the codec it is empty: hosts
// are used to that, and its frames fail.
class Dx9DecodeHandle : public NotificationReceiver, public DecoderSession {
 public:
  // This and Release under the guard for kNotifyDecodeCreate, which the handle must be attached
  // for: other decoders of the device wait meanwhile.
  HResult Create(VideoDevice* device, const D3DDDIARG_CREATEDECODEDEVICE& arguments);
  void AttachToEvents(VideoDevice* device);
  void DetachFromEvents(VideoDevice* device);
  void HandleNotification(DeviceNotification& notification) override;

  HResult SetRenderTarget(VideoDevice* device, u32 hostResource, u32 subResource);
  HResult BeginFrame(VideoDevice* device);
  HResult Execute(VideoDevice* device, u32 count, const D3DDDI_DECODEBUFFERDESC* buffers);
  HResult EndFrame(VideoDevice* device);
  HResult Extension(VideoDevice* device, const D3DDDIARG_DECODEEXTENSIONEXECUTE& call);

 private:
  HResult FillNewTarget(VideoDevice* device, VideoResource* target);
  HResult FinishOutput(VideoDevice* device);
  HResult GetStatus(VideoDevice* device, const DxvaPrivateBuffer& out);
  HResult CreateOutputSurface(VideoDevice* device, const DxvaPrivateBuffer& in,
                              const DxvaPrivateBuffer& out);
};

HResult CreateDecodeDevice(HostDevice host, D3DDDIARG_CREATEDECODEDEVICE* arguments);
HResult DestroyDecodeDevice(HostDevice host, void* decoder);

}  // namespace roz
