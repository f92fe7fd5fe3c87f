#include "core/device/app_profile.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <string_view>

#include "capability/featurestate/classic_feature_state.h"
#include "capability/featurestate/feature_state.h"
#include "capability/featurestate/next_feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/settings/driver_settings.h"
#include "platform/os.h"
#include "platform/plain_names.h"

namespace roz {
namespace {

constexpr u32 kEscapeProfileSize = 0x03002903;
constexpr u32 kEscapeProfile = 0x03002A03;
constexpr u32 kQueryIdentity = 0x0022000D;
constexpr u32 kFirstRequestFull = 2, kFirstRequestBasic = 62;  // records with the ten words

// --- Blocks of the kernel driver; texts are of 16-bit characters

struct ProfileSizeRequest {
  u32 sizes[2] = {1152, 1152};
  char16_t identity[512] = {};
  u32 kind = 9, words1036[30] = {};
};
struct ProfileReply {
  u32 sizes[2] = {64, 64};
  u32 status = 0, profileBytes = 0, tokens[2] = {}, words24[11] = {};
};
struct ProfileRequest {
  u32 size = 64, profileBytes = 0, tokens[2] = {};
  void* buffer = nullptr;
  u32 words20[12] = {};
};
struct IdentityReport {
  u32 size = 212, headerBytes = 16, code = kQueryIdentity, words12[2] = {};
  char16_t identity[64] = {};
  u32 flags = 1 << 6, words152[2] = {36, 36}, words160[14] = {};
};
static_assert(sizeof(ProfileSizeRequest) == 1156 && sizeof(ProfileReply) == 68 &&
              sizeof(ProfileRequest) == 68 && sizeof(IdentityReport) == 216);

template <u32 capacity>
void CopyIdentity(std::string_view identity, char16_t (&out)[capacity]) {
  if (identity.size() >= capacity) ROZ_LOG(kLogAppProfile);
  const size_t length = std::min<size_t>(identity.size(), capacity - 1);
  std::transform(identity.begin(), identity.begin() + length, out, [](char c) { return u8(c); });
}

void SendIdentity(VideoDevice* device, std::string_view identity) {
  IdentityReport report;
  CopyIdentity(identity, report.identity);
  u32 answer[10] = {sizeof(answer) - sizeof(u32)};
  device->SendGenericEscape(sizeof(report), &report, sizeof(answer), answer);
}

std::string GetProgramName() {
  const std::string path = os::GetProcessImagePath();
  return path.substr(path.find_last_of("/\\") + 1);  // the whole when there is none
}

// --- Records of a profile

struct ProfileSetting {
  std::string_view name;
  u32 word = 0;  // the first four bytes of the value
  u8 byte = 0;   // the first one
};

class ProfileReader {
 public:
  explicit ProfileReader(std::span<const u8> profile) : rest_(profile) {
    constexpr u32 kHeaderBytes = 8;
    if (rest_.size() < kHeaderBytes) return;
    std::memcpy(&recordsLeft_, &rest_[4], sizeof(recordsLeft_));
    rest_ = rest_.subspan(kHeaderBytes);
  }

  bool Next(ProfileSetting* out) {
    constexpr u32 kNameBytes = 16, kValue = 20;
    if (recordsLeft_ == 0 || rest_.size() < kValue) return false;
    u32 valueBytes;
    std::memcpy(&valueBytes, &rest_[kNameBytes], sizeof(valueBytes));
    if (valueBytes > rest_.size() - kValue) return false;

    const char* const name = reinterpret_cast<const char*>(rest_.data());
    *out = {.name = {name, strnlen(name, kNameBytes)}};
    std::memcpy(&out->word, &rest_[kValue], std::min<u32>(valueBytes, sizeof(out->word)));
    out->byte = u8(out->word);
    --recordsLeft_;
    const size_t step = (size_t(valueBytes) + 27) & ~size_t(7);
    rest_ = rest_.subspan(std::min(step, rest_.size()));
    return true;
  }

 private:
  std::span<const u8> rest_;
  u32 recordsLeft_ = 0;
};

// The first record switches all the others on.
bool IsSwitchedOn(std::span<const u8> profile) {
  ProfileReader reader(profile);
  ProfileSetting first;
  return reader.Next(&first) && first.name == "MstrEnbl" && first.byte != 0;
}

// --- Where the settings go

enum class ValueForm : u8 { Byte, Word, Float, Flag };

struct SettingRow {
  const char* name;  // "Name#": with a digit from 1 to 6 behind it
  u16 offset;
  ValueForm form = ValueForm::Word;
  u8 flagBit = 0;
};

#define AT(field) u16(offsetof(NextSettingsBlock, field))
constexpr SettingRow kFullRows[] = {
    {"BasicBrightness", AT(brightness), ValueForm::Float},
    {"BasicSaturation", AT(saturation), ValueForm::Float},
    {"BasicContrast", AT(contrast), ValueForm::Float},
    {"BasicTint", AT(hue), ValueForm::Float},
    {"ColorStretchStd", AT(colorStretchOn), ValueForm::Byte},
    {"ColorStretchAdv", AT(colorStretchOn), ValueForm::Byte},
    {"ColStretchGain", AT(colorStretchGain)},
    {"ColStretchGain#", AT(colorStretchGain)},
    {"ColStretchAngl#", AT(colorStretchAngle)},
    {"FTnCrctEnbl", AT(fleshtoneOn), ValueForm::Byte},
    {"FTnCrct", AT(fleshtoneStrength)},
    {"EdgeEnhancement", AT(detailOn), ValueForm::Byte},
    {"EEStrength", AT(detailStrength)},
    {"DeNoise", AT(denoiseOn), ValueForm::Byte},
    {"DNStrength", AT(denoiseStrength)},
    {"DynamicContrast", AT(dynamicContrastOn), ValueForm::Byte},
    {"DeintAutoDetect", AT(deinterlaceAutoDetect), ValueForm::Byte},
    {"DeintMethod", AT(deinterlaceMethod)},
    {"DeintPullDown", AT(pulldownOn), ValueForm::Byte},
    {"MosquitoNoise", AT(mosquitoNoiseOn), ValueForm::Byte},
    {"MNRStrength", AT(mosquitoNoiseStrength)},
    {"FalseContour", AT(falseContourOn), ValueForm::Byte},
    {"FCStrength", AT(falseContourStrength)},
    {"VQOnDX11", AT(videoQualityOnDx11), ValueForm::Byte},
    {"BSAllFeatures", AT(allFeaturesOnBattery), ValueForm::Byte},
    {"InternetVideo", AT(internetVideo), ValueForm::Byte},
    {"ColorVibrance", AT(colorVibranceOn), ValueForm::Byte},
    {"CVStrength", AT(colorVibranceStrength)},
    {"DynamicRange", AT(dynamicRangeOn), ValueForm::Byte},
    {"DRValue", AT(dynamicRange)},
    {"StaticGamma", AT(staticGammaOn), ValueForm::Byte},
    {"SGStrength", AT(staticGamma)},
    {"DeBlocking", AT(deblockingOn), ValueForm::Byte},
    {"DBStrength", AT(deblockingStrength)},
};
#undef AT

#define AT(field) u16(offsetof(ClassicSettingsBlock, field))
constexpr SettingRow kBasicRows[] = {
    {"CVStrength", AT(colorVibranceStrength)},
    {"FTnCrct", AT(fleshtoneStrength)},
    {"BasicBrightness", AT(brightness)},
    {"BasicContrast", AT(contrast)},
    {"BasicTint", AT(hue)},
    {"BasicSaturation", AT(saturation)},
    {"ColorVibrance", AT(enableBits), ValueForm::Flag, 2},
    {"FTnCrctEnbl", AT(enableBits), ValueForm::Flag, 3},
    {"StaticGamma", AT(enableBits), ValueForm::Flag, 10},
    {"DynamicRange", AT(enableBits), ValueForm::Flag, 11},
    {"DeBlocking", AT(enableBits), ValueForm::Flag, 14},
    {"SGStrength", AT(staticGamma)},
    {"DRValue", AT(dynamicRange)},
    {"DBStrength", AT(deblockingStrength)},
};
#undef AT

// Feature records that a basic profile changes in place.
enum class RecordField : u8 { Enabled, Value, Choice, InternetVideo };
struct RecordRow {
  u8 record;
  RecordField field;
};
constexpr RecordRow kRecordRows[] = {
    {50, RecordField::Enabled}, {51, RecordField::Value},   {16, RecordField::Enabled},
    {17, RecordField::Value},   {18, RecordField::Enabled}, {20, RecordField::Value},
    {29, RecordField::Enabled}, {31, RecordField::Enabled}, {32, RecordField::Choice},
    {33, RecordField::Enabled}, {21, RecordField::Enabled}, {23, RecordField::Value},
    {22, RecordField::Enabled}, {27, RecordField::Enabled}, {28, RecordField::Value},
    {36, RecordField::Enabled}, {14, RecordField::Enabled}, {35, RecordField::InternetVideo},
    {37, RecordField::Enabled}, {38, RecordField::Value},   {39, RecordField::Value},
    {40, RecordField::Value},   {41, RecordField::Value},   {42, RecordField::Value},
    {43, RecordField::Value},   {44, RecordField::Value},   {45, RecordField::Value},
    {46, RecordField::Value},   {47, RecordField::Value},   {48, RecordField::Value},
    {49, RecordField::Value},
};

bool Matches(std::string_view pattern, std::string_view name) {
  if (pattern.back() != '#') return pattern == name;
  pattern.remove_suffix(1);
  return name.size() == pattern.size() + 1 && name.starts_with(pattern) && name.back() >= '1' &&
         name.back() <= '6';
}

void StoreValue(const SettingRow& row, const ProfileSetting& setting, u8* at) {
  switch (row.form) {
    case ValueForm::Byte:
      *at = setting.byte;
      break;
    case ValueForm::Word:
      std::memcpy(at, &setting.word, sizeof(setting.word));
      break;
    case ValueForm::Float: {
      const f32 value = f32(i32(setting.word));
      std::memcpy(at, &value, sizeof(value));
      break;
    }
    case ValueForm::Flag: {
      u32 flags;
      std::memcpy(&flags, at, sizeof(flags));
      if (setting.byte != 0) flags |= 1u << row.flagBit;
      std::memcpy(at, &flags, sizeof(flags));
      break;
    }
  }
}

// Whether the block has a field for the setting.
template <typename Block>
bool StoreSetting(std::span<const SettingRow> rows, const ProfileSetting& setting, Block* block) {
  for (const SettingRow& row : rows) {
    if (!Matches(row.name, setting.name)) continue;
    StoreValue(row, setting, reinterpret_cast<u8*>(block) + row.offset);
    if (setting.name.starts_with("Basic")) block->isDefaultColor = 0;
    return true;
  }
  return false;
}

void StoreRecord(const ProfileSetting& setting, std::span<FeatureValueRecord> values,
                 ClassicSettingsBlock* block) {
  constexpr u32 kInternetVideoBit = 1 << 16;
  for (const RecordRow& row : kRecordRows) {
    FeatureValueRecord& record = values[row.record];
    if (setting.name != std::string_view(record.name, strnlen(record.name, sizeof(record.name)))) {
      continue;
    }
    if (row.field == RecordField::Enabled) record.enabled = setting.byte;
    if (row.field == RecordField::Value) record.value = f32(setting.word);
    if (row.field == RecordField::Choice) record.choice = setting.word;
    if (row.field == RecordField::InternetVideo && setting.byte != 0) {
      block->enableBits |= kInternetVideoBit;
    }
    return;
  }
}

}  // namespace

struct AppProfile::Profile {
  std::unique_ptr<u8[]> bytes;
  u32 size = 0;

  std::span<const u8> Get() const { return {bytes.get(), size}; }
};

// --- Who plays

bool AppProfile::DetectIdentity(VideoDevice* device) {
  const std::string program = GetProgramName();
  if (program.empty()) return false;
  isBrowser_ = IsSameName(program, "iexplore.exe");
  if (IsSameName(program, "mfpmp.exe")) return NameMediaProcess(device);

  std::string identity = program;
  if (IsSameName(program, "wwahost.exe")) identity = os::GetPackageName();
  if (isBrowser_) {
    const char* const page = std::getenv("CrispixUrl");
    identity = page != nullptr ? page : "";
  }
  if (identity.empty()) return false;
  identity_ = identity;
  isMessenger_ = IsSameName(identity_, "LyncMX.exe");
  return true;
}

// Protected video plays in a process of its own; what counts is who started that.
bool AppProfile::NameMediaProcess(VideoDevice* device) {
  u32 parentId;
  std::string parent;
  if (!os::GetParentProcess(&parentId, &parent)) return false;
  isMessenger_ = false;
  if (IsSameName(parent, "iexplore.exe")) {
    identity_ = parent;
    return true;
  }
  const u32* const found = std::find(request_, request_ + 5, os::GetProcessId());
  if (found != request_ + 5) {
    identity_ = std::to_string(i32(found[5]));
    return true;
  }
  identity_.clear();
  ReportMediaProcessIdentity(device, parentId);
  return true;
}

Result AppProfile::ReportMediaProcessIdentity(VideoDevice* device, u32 processId) {
  SendIdentity(device, "mfpmp.exe:" + std::to_string(i32(processId)));
  return kResultOk;
}

Result AppProfile::ReportIdentity(VideoDevice* device) {
  const ScopedLock lock(mutex_);
  if (!isLoaded_) return kResultOk;
  const char* const tab = isBrowser_ ? std::getenv("CrispixTab") : nullptr;
  SendIdentity(device, tab != nullptr ? identity_ + ":" + tab : identity_);
  return kResultOk;
}

bool AppProfile::HasWebSiteList(VideoDevice* device) const {
  return device->shell->settings->GetText(kText_url0) != nullptr;
}

bool AppProfile::IsMessengerHost(VideoDevice* device) {
  if (!HasWebSiteList(device)) return false;
  const ScopedLock lock(mutex_);
  if (identity_.empty()) DetectIdentity(device);
  return isMessenger_;
}

void AppProfile::Release() {
  const ScopedLock lock(mutex_);
  identity_.clear();
}

// --- The profile

Result AppProfile::Load(VideoDevice* device, const FeatureValueRecord* firstRequest, Profile* out) {
  for (u32 i = 0; i < std::size(request_); ++i) request_[i] = u32(firstRequest[i].intValue);
  if (!DetectIdentity(device)) return kResultFailed;
  if (identity_.empty()) return kResultOk;

  ProfileSizeRequest sizeRequest;
  CopyIdentity(identity_, sizeRequest.identity);
  ProfileReply size;
  if (device->SendEscape(kEscapeProfileSize, sizeof(sizeRequest), &sizeRequest, sizeof(size), &size,
                         0) != 0) {
    return kResultFailed;
  }
  if (size.profileBytes == 0) return kResultOk;

  std::unique_ptr<u8[]> bytes(new (std::nothrow) u8[size.profileBytes]());
  if (bytes == nullptr) return kResultOutOfMemory;
  const ProfileRequest request = {.profileBytes = size.profileBytes,
                                  .tokens = {size.tokens[0], size.tokens[1]},
                                  .buffer = bytes.get()};
  ProfileReply reply;
  const u32 status =
      device->SendEscape(kEscapeProfile, sizeof(request), &request, sizeof(reply), &reply, 0);
  if (status == 0 && reply.status == 0 && reply.profileBytes == size.profileBytes) {
    isLoaded_ = true;
    *out = {std::move(bytes), size.profileBytes};
  }
  return kResultOk;
}

Result AppProfile::LoadProfileFull(VideoDevice* device, const FeatureValueRecord* values, u32 count,
                                   Published<NextSettingsBlock>* block, bool* on) {
  const ScopedLock lock(mutex_);
  *on = isLoaded_ = isOn_ = false;
  if (count != 21) return kResultFailed;
  Profile profile;
  const Result result = Load(device, values + kFirstRequestFull, &profile);
  if (result != kResultOk || !IsSwitchedOn(profile.Get())) return result;

  block->Change([&](NextSettingsBlock& changed) {
    ProfileReader reader(profile.Get());
    for (ProfileSetting setting; reader.Next(&setting);) StoreSetting(kFullRows, setting, &changed);
  });
  *on = isOn_ = true;
  return kResultOk;
}

Result AppProfile::LoadProfileBasic(VideoDevice* device, FeatureValueRecord* values, u32 count,
                                    Published<ClassicSettingsBlock>* block, bool* on) {
  const ScopedLock lock(mutex_);
  *on = isLoaded_ = isOn_ = false;
  if (count != 72) return kResultFailed;
  Profile profile;
  const Result result = Load(device, values + kFirstRequestBasic, &profile);
  if (result != kResultOk || !IsSwitchedOn(profile.Get())) return result;

  block->Change([&](ClassicSettingsBlock& changed) {
    ProfileReader reader(profile.Get());
    for (ProfileSetting setting; reader.Next(&setting);) {
      if (!StoreSetting(kBasicRows, setting, &changed)) {
        StoreRecord(setting, {values, count}, &changed);
      }
    }
  });
  *on = isOn_ = true;
  return kResultOk;
}

}  // namespace roz
