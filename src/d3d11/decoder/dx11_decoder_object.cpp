#include "d3d11/decoder/dx11_decoder_object.h"

#include "core/device/video_device.h"
#include "core/make.h"
#include "core/registry/service_registry.h"
#include "d3d11/decoder/channel_objects.h"
#include "d3d11/decoder/dx11_decode_object.h"
#include "frontend/video_guids.h"

namespace roz {
namespace {

struct EventRow {
  NotificationKind kind;
  SettingId setting;
};
constexpr EventRow kEvents[] = {
    {kNotifyDecodeEndFrame, kSetting_EnableDecodeEvents},
    {kNotifyDecodeCreate, kSetting_EnableDecodeCreateDestroyEvents},
    {kNotifyBlt, kSetting_EnableVPEvents},
};

template <typename Operation>
void ForEachEvent(const VideoDevice& device, const Operation& operation) {
  if (device.GetSettingValue(kSetting_EnableEventDispatcher) == 0) return;
  for (const EventRow& row : kEvents) {
    if (device.GetSettingValue(row.setting) != 0) operation(row.kind);
  }
}

}  // namespace

void Dx11DecoderObject::AttachToEvents(VideoDevice* device) {
  ForEachEvent(*device, [&](NotificationKind kind) { AttachObject(this, device, kind); });
}

void Dx11DecoderObject::DetachFromEvents(VideoDevice* device) {
  ForEachEvent(*device, [&](NotificationKind kind) { DetachObject(this, device, kind); });
}

void Dx11DecoderObject::HandleNotification(DeviceNotification& notification) {
  const bool isDecoding =
      notification.kind == kNotifyDecodeEndFrame || notification.kind == kNotifyDecodeCreate;
  if (isDecoding && notification.target != nullptr) {
    notification.target->SetEventState(notification);
  }
}

std::unique_ptr<Dx11DecoderObject> CreateDecoderObject(const Guid& profile) {
  if (profile == kEncodeGuid || profile == kEncodeLibraryGuid) return Make<Dx11EncodeObject>();
  if (profile == kComputeGuid) return Make<Dx11ComputeObject>();
  if (profile == kShaderTestGuid) return Make<Dx11ShaderTestObject>();
  return Make<Dx11DecodeObject>();
}

}  // namespace roz
