#include "d3d9/decode/dx9_decode_handle.h"

#include <algorithm>
#include <iterator>

#include "capability/manager/cap_event_front_end.h"
#include "core/device/decode_caps_query.h"
#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/registry/scoped_device_guard.h"
#include "core/registry/service_registry.h"
#include "d3d9/device/dx9_video_device.h"
#include "d3d9/resource/d3d_format.h"
#include "decode/decode_records.h"
#include "decode/kdx_decoder.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"
#include "vp/picture_size.h"

namespace roz {
namespace {

DecodeCreateRequest DescribeRequest(const D3DDDIARG_CREATEDECODEDEVICE& arguments, u32 codec) {
  const D3DDDI_VIDEODESC& video = arguments.video;
  const bool isTenBit = video.format == MakeFourCc("P010");
  DecodeCreateRequest request = {
      .width = video.width,
      .height = video.height,
      .format = isTenBit ? ResourceFormat::P010 : ResourceFormat::NV12,
      .rates = {video.inputRate[0], video.inputRate[1], video.outputRate[0], video.outputRate[1]},
      .codec = codec};
  std::copy(std::begin(arguments.config->words), std::end(arguments.config->words),
            request.configuration);
  std::copy(std::begin(arguments.config->tail), std::end(arguments.config->tail), request.tail);
  return request;
}

bool SendsEvents(const VideoDevice& device) {
  return device.GetSettingValue(kSetting_EnableEventDispatcher) != 0 &&
         device.GetSettingValue(kSetting_EnableDecodeCreateDestroyEvents) != 0;
}

}  // namespace

// --- Notifications

void Dx9DecodeHandle::AttachToEvents(VideoDevice* device) {
  if (SendsEvents(*device)) AttachObject(this, device, kNotifyDecodeCreate);
}

void Dx9DecodeHandle::DetachFromEvents(VideoDevice* device) {
  DetachObject(this, device, kNotifyDecodeCreate);
}

void Dx9DecodeHandle::HandleNotification(DeviceNotification& notification) {
  if (notification.kind == kNotifyDecodeCreate && notification.target != nullptr) {
    notification.target->SetEventState(notification);
  }
}

// --- Life

HResult Dx9DecodeHandle::Create(VideoDevice* device,
                                const D3DDDIARG_CREATEDECODEDEVICE& arguments) {
  if (arguments.guid == nullptr || arguments.config == nullptr) return kHrFail;
  const u32 codec = FindDecoderCodec(*arguments.guid, VideoApi::Direct3D9);
  const GpuFamilyCaps* const caps = device->shell->familyCaps.get();
  const u32 width = arguments.video.width, height = arguments.video.height;
  if (codec == 0 || caps == nullptr || width == 0 || height == 0 ||
      !caps->IsSizeSupported(width, height, codec)) {
    return kHrFail;
  }
  if ((caps->codecMask & codec) == 0 || codec == kCodecPrivateIdct) return kHrOk;

  const Opening opening =
      Open(device, DescribeRequest(arguments, codec), *arguments.guid, kSetting_EnableDx9MTDecoder);
  if (opening == Opening::Done) return kHrOk;
  Release(device);
  const bool isRefused = opening == Opening::Refused || opening == Opening::Failed;
  return isRefused ? kHrFail : kHrOutOfMemory;
}

// --- Entries for the host

HResult CreateDecodeDevice(HostDevice host, D3DDDIARG_CREATEDECODEDEVICE* arguments) {
  if (host == 0 || arguments == nullptr) return kHrFail;
  arguments->decoder = nullptr;
  VideoDevice* const device = GetVideoDevice(host);
  std::unique_ptr<Dx9DecodeHandle> handle = Make<Dx9DecodeHandle>();
  if (device == nullptr || handle == nullptr) return kHrFail;

  handle->AttachToEvents(device);
  HResult result;
  {
    const ScopedDeviceGuard guard(device, kNotifyDecodeCreate);
    result = handle->Create(device, *arguments);
  }
  if (result == kHrOk) {
    arguments->decoder = handle.release();
  } else {
    handle->DetachFromEvents(device);
  }
  return result;
}

HResult DestroyDecodeDevice(HostDevice host, void* decoder) {
  VideoDevice* const device = host != 0 ? GetVideoDevice(host) : nullptr;
  if (device == nullptr || decoder == nullptr) return kHrFail;
  const std::unique_ptr<Dx9DecodeHandle> handle(static_cast<Dx9DecodeHandle*>(decoder));
  {
    const ScopedDeviceGuard guard(device, kNotifyDecodeCreate);
    handle->Release(device);
  }
  handle->DetachFromEvents(device);
  return kHrOk;
}

}  // namespace roz
