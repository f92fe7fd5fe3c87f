#include "capability/featurestate/recorded_feature_state.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>

#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/platform_info.h"
#include "core/device/app_profile.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "core/registry/service_registry.h"

namespace roz {
namespace {

constexpr u32 kEscapeNames = 0x06003203;
constexpr u32 kEscapeDescriptors = 0x06003503;
constexpr u32 kEscapeWriteValues = 0x06003703;
constexpr u32 kEscapeReadValues = 0x06003803;

// Each block begins with a header: twice the size of what follows the first word, then how many
// records there are, in a place that depends on their kind.
constexpr u32 kHeaderBytes = 68;
constexpr u32 kRecordCountWord = 2, kDescriptorCountWord = 3;

class RecordBlock {
 public:
  RecordBlock(u32 count, u32 recordBytes, u32 countWord)
      : size_(kHeaderBytes + count * recordBytes), bytes_(new (std::nothrow) u8[size_]()) {
    if (bytes_ == nullptr) return;
    u32 header[kHeaderBytes / sizeof(u32)] = {size_ - u32(sizeof(u32)), size_ - u32(sizeof(u32))};
    header[countWord] = count;
    std::memcpy(bytes_.get(), header, sizeof(header));
  }

  bool IsThere() const { return bytes_ != nullptr; }
  u32 size() const { return size_; }
  u8* data() { return bytes_.get(); }
  u8* records() { return bytes_.get() + kHeaderBytes; }

 private:
  u32 size_;
  std::unique_ptr<u8[]> bytes_;
};

Result Send(VideoDevice& device, u32 code, RecordBlock& block) {
  u32 reply[kHeaderBytes / sizeof(u32)] = {kHeaderBytes - sizeof(u32)};
  const u32 status = device.SendEscape(code, block.size(), block.data(), sizeof(reply), reply, 0);
  return status == 0 ? kResultOk : kResultFailed;
}

}  // namespace

// --- Records

u32 RecordedFeatureState::ReadSetting(SettingId chosen, SettingId fallback) const {
  const u32 value = settings_.GetValue(chosen);
  return value != kSettingUnset ? value : settings_.GetValue(fallback);
}

bool RecordedFeatureState::CreateRecords() {
  if (HasRecords()) return false;
  std::unique_ptr<FeatureDescriptor[]> descriptors(new (std::nothrow) FeatureDescriptor[rowCount_]);
  std::unique_ptr<FeatureValueRecord[]> values(new (std::nothrow) FeatureValueRecord[rowCount_]);
  if (descriptors == nullptr || values == nullptr) return false;

  for (u32 i = 0; i < rowCount_; ++i) {
    const FeatureParam& param = GetFeatureParam(firstRow_ + i);
    const FeatureParamExtra& extra = GetFeatureParamExtra(firstRow_ + i);
    FeatureDescriptor& descriptor = descriptors[i];
    std::copy_n(param.name, sizeof(param.name), descriptor.name);
    descriptor.group = param.group;
    descriptor.section = param.section;
    descriptor.scope = param.scope;
    const bool exists = settings_.GetValue(param.naSetting) == 0;
    descriptor.flags =
        u32(exists) | (param.mask & 0xF) << 2 | param.valueType << 7 | (param.mask >> 4 & 1) << 12;
    std::copy_n(param.options, std::size(param.options), descriptor.options);
    descriptor.defaultOn = settings_.GetValue(extra.enableSetting) != 0;

    const i32 value = i32(settings_.GetValue(extra.valueSetting));
    if (param.valueType == kValueChoice) {
      descriptor.allowedValues = extra.choices;
      descriptor.intValue = value;
    } else {
      descriptor.min = extra.minimum;
      descriptor.max = extra.maximum;
      descriptor.step = extra.step;
      descriptor.value = f32(value);
    }
    BuildDescriptor(firstRow_ + i, &descriptor);

    FeatureValueRecord& record = values[i];
    std::copy_n(param.name, sizeof(param.name), record.name);
    record.enabled = descriptor.defaultOn;
    if (param.valueType == kValueChoice) {
      record.choice = u32(descriptor.intValue);
    } else {
      record.intValue = descriptor.intValue;
      record.value = descriptor.value;
    }
  }
  descriptors_ = std::move(descriptors);
  values_ = std::move(values);
  return true;
}

void RecordedFeatureState::ReleaseRecords() {
  values_.reset();
  descriptors_.reset();
}

std::span<const FeatureDescriptor> RecordedFeatureState::GetDescriptors() const {
  return {descriptors_.get(), HasRecords() ? rowCount_ : 0};
}

std::span<const FeatureValueRecord> RecordedFeatureState::GetValues() const {
  return {values_.get(), HasRecords() ? rowCount_ : 0};
}

void RecordedFeatureState::SetFlag(u32 row, u32 flag, bool on) {
  u32& flags = Descriptor(row).flags;
  flags = on ? flags | flag : flags & ~flag;
}

bool RecordedFeatureState::IsOn(u32 row) const { return HasRecords() && Value(row).enabled == 1; }

bool RecordedFeatureState::IsUsable(u32 row) const {
  return HasRecords() && HasFlag(row, FeatureDescriptor::kSupported) &&
         HasFlag(row, FeatureDescriptor::kAvailable);
}

// --- Exchange with the kernel driver

Result RecordedFeatureState::RefreshFromKernel(VideoDevice* device) {
  if (!HasRecords()) return kResultFailed;
  RecordBlock reply(rowCount_, sizeof(FeatureValueRecord), kRecordCountWord);
  if (!reply.IsThere()) return kResultOutOfMemory;
  const u32 request[kHeaderBytes / sizeof(u32)] = {kHeaderBytes - sizeof(u32)};
  if (device->SendEscape(kEscapeReadValues, sizeof(request), request, reply.size(), reply.data(),
                         0) != 0) {
    return kResultFailed;
  }
  std::memcpy(values_.get(), reply.records(), rowCount_ * sizeof(FeatureValueRecord));
  return kResultOk;
}

void RecordedFeatureState::WriteValue(VideoDevice& device, u32 row) {
  RecordBlock block(1, sizeof(FeatureValueRecord), kRecordCountWord);
  if (!block.IsThere()) return;
  std::memcpy(block.records(), &Value(row), sizeof(FeatureValueRecord));
  Send(device, kEscapeWriteValues, block);
}

Result RecordedFeatureState::RegisterNames(VideoDevice& device) const {
  constexpr u32 kNameBytes = sizeof(FeatureDescriptor::name);
  RecordBlock block(rowCount_, kNameBytes, kRecordCountWord);
  if (!block.IsThere()) return kResultOutOfMemory;
  for (u32 i = 0; i < rowCount_; ++i) {
    std::memcpy(block.records() + i * kNameBytes, descriptors_[i].name, kNameBytes);
  }
  return Send(device, kEscapeNames, block);
}

Result RecordedFeatureState::PublishDescriptors(VideoDevice& device) {
  RecordBlock block(rowCount_, sizeof(FeatureDescriptor), kDescriptorCountWord);
  if (!block.IsThere()) return kResultOutOfMemory;
  {
    const ScopedLock lock(publicationMutex_);
    std::memcpy(block.records(), descriptors_.get(), rowCount_ * sizeof(FeatureDescriptor));
  }
  return Send(device, kEscapeDescriptors, block);
}

Result RecordedFeatureState::PublishRecords(VideoDevice* device) {
  return Publish(*device, IsPublicationPaused());
}

Result RecordedFeatureState::Publish(VideoDevice& device, bool isPaused) {
  if (!HasRecords()) return isPaused ? kResultOk : kResultFailed;
  if (!isPaused) {
    const Result result = RegisterNames(device);
    if (result != kResultOk) return result;
  }
  const FeatureAnswers supported(device, FeatureAnswers::kSupported);
  const FeatureAnswers available(device, FeatureAnswers::kAvailable);
  {
    const ScopedLock lock(publicationMutex_);
    UpdateSupported(device, supported);
    UpdateAvailable(device, available);
  }
  return isPaused ? kResultOk : PublishDescriptors(device);
}

Result RecordedFeatureState::ApplyApplicationProfile(VideoDevice* device) {
  if (!IsOn(kRowQXSupport)) return kResultOk;
  if (device->appProfile == nullptr) return kResultFailed;
  bool isOn = false;
  const Result result = LoadProfile(*device, *device->appProfile, &isOn);
  if (result == kResultOk) isProfileActive_ = isOn;
  return result;
}

Result RecordedFeatureState::ApplyChanges(VideoDevice* device) {
  if (!IsOn(kRowQXSupport)) return kResultOk;
  Result result = ApplyApplicationProfile(device);
  if (result == kResultOk) result = PublishRecords(device);
  if (result != kResultOk) return result;
  if (device->shell->capEvents != nullptr) device->shell->capEvents->NotifyZelEvent(device);
  device->appProfile->ReportIdentity(device);
  return kResultOk;
}

void RecordedFeatureState::RefreshUnderlayState(VideoDevice* device) {
  const DeviceShell& shell = *device->shell;
  CapManager* const manager = shell.capManager.get();
  if (manager == nullptr || !shell.platform->GetUnderlaySupport(device)) return;
  DeviceNotification notification;
  notification.kind = kNotifyUnderlayState;
  notification.target = device;
  {
    const ManagerLock lock(*manager);
    CapCore* const core = manager->GetCore();
    if (core == nullptr) return;
    notification.value = core->GetStreamUnderlayRequest(device) != 0 ? 1 : 2;
  }
  PostDeviceRequest(notification);
}

// --- Questions

FeatureAnswers::FeatureAnswers(const VideoDevice& device, Kind kind) {
  constexpr u8 kAsked[] = {1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 14, 15, 16, 17, 18, 19, 22, 24, 30, 31};
  const CapManager* const manager = device.shell->capManager.get();
  if (manager == nullptr) return;
  for (const u8 feature : kAsked) {
    bits_[feature] = kind == kSupported ? manager->QuerySupportedFeature(FeatureId(feature))
                                        : manager->QueryAvailableFeature(FeatureId(feature));
  }
}

bool AskPlatform(const VideoDevice& device, bool (PlatformInfoProvider::*question)() const) {
  std::optional<ManagerLock> lock;
  if (device.shell->capManager != nullptr) lock.emplace(*device.shell->capManager);
  return (*device.platformInfoProvider.*question)();
}

}  // namespace roz
