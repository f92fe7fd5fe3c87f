#include "capability/manager/evaluation_request.h"

#include <bit>
#include <span>

#include "capability/featurestate/feature_state.h"
#include "capability/featurestate/feature_table.h"
#include "capability/manager/cap_core.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/stream_info.h"
#include "capability/platform/provider_variants.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"

namespace roz {
namespace {

// --- Parameters of the control centre

// How a parameter's value is known: from a query, or from its record
enum Source : u8 { kRecordSwitch, kRecordWord, kRecordFloat, kRecordChoice, kQuery, kScaled };

using Entry = VideoQualityParameterEntry;
using Answer = f32 (*)(const FeatureState&);

struct Parameter {
  u8 group, code, type;
  Source source;
  Answer answer = nullptr;
};

template <bool UserChoices::*choice>
f32 Ask(const FeatureState& state) {
  return state.GetChoices().*choice ? 1 : 0;
}
template <f32 (FeatureState::*query)() const>
f32 Ask(const FeatureState& state) {
  return (state.*query)();
}
template <UserChoices::AutoMode mode>
f32 IsAutomatic(const FeatureState& state) {
  return (state.GetChoices().autoModes & mode) != 0;
}
template <i32 powerSet>
f32 IsPowerSet(const FeatureState& state) {
  return state.GetChoices().powerFeatureSet == powerSet;
}
template <u32 word>
f32 GetColorPair(const FeatureState& state) {
  f32 pairs[12] = {};
  state.GetColorStretchPairs(pairs);
  return pairs[word];
}

constexpr u8 kFloat = Entry::kFloat, kChoice = Entry::kChoice, kSwitch = Entry::kSwitch;

using State = FeatureState;
constexpr Parameter kParameters[] = {  // by row of the feature table
    {29, 44, kSwitch, kQuery, Ask<&UserChoices::superResolution>},
    {29, 45, kFloat, kQuery, Ask<&State::GetSuperResolutionDetailStrength>},
    {29, 46, kSwitch, kRecordSwitch},
    {29, 47, kSwitch, kRecordSwitch},
    {29, 48, kFloat, kRecordFloat},
    {22, 0, kSwitch, kQuery, Ask<&UserChoices::imageStabilization>},
    {22, 1, kFloat, kQuery, Ask<&State::GetCameraShakeStrength>},
    {22, 2, kFloat, kQuery, Ask<&State::GetCameraShakeDelay>},
    {22, 3, kFloat, kQuery, Ask<&State::GetCameraShakeZoom>},
    {22, 4, kChoice, kRecordChoice},
    {22, 5, kSwitch, kQuery, Ask<&UserChoices::shakeSideBySide>},
    {22, 6, kSwitch, kQuery, Ask<&UserChoices::shakeLogo>},
    {23, 7, kSwitch, kQuery, Ask<&UserChoices::shakeDetection>},
    {22, 10, kSwitch, kRecordWord},
    {25, 8, kSwitch, kQuery, IsPowerSet<2>},
    {25, 9, kSwitch, kQuery, IsPowerSet<1>},
    {4, 23, kSwitch, kQuery, Ask<&UserChoices::detailEnhancement>},
    {4, 24, kFloat, kScaled, Ask<&State::GetDetailStrengthNormalized>},
    {2, 14, kSwitch, kQuery, Ask<&UserChoices::denoise>},
    {2, 15, kSwitch, kQuery, IsAutomatic<UserChoices::kAutoDenoise>},
    {2, 16, kFloat, kScaled, Ask<&State::GetDenoiseStrengthNormalized>},
    {18, 11, kSwitch, kQuery, Ask<&UserChoices::mosquitoNR>},
    {18, 12, kSwitch, kQuery, IsAutomatic<UserChoices::kAutoMosquitoNR>},
    {18, 13, kFloat, kScaled, Ask<&State::GetMosquitoNoiseStrengthNormalized>},
    {19, 17, kSwitch, kQuery, Ask<&UserChoices::deBlocking>},
    {19, 18, kSwitch, kQuery, IsAutomatic<UserChoices::kAutoDeBlocking>},
    {19, 19, kFloat, kScaled, Ask<&State::GetDeblockingStrengthNormalized>},
    {24, 41, kSwitch, kQuery, Ask<&UserChoices::falseContour>},
    {24, 42, kFloat, kQuery, Ask<&State::GetFalseContourStrength>},
    {7, 25, kSwitch, kQuery, Ask<&UserChoices::dynamicContrast>},
    {9, 43, kSwitch, kQuery, Ask<&UserChoices::comprArtifRemov>},
    {1, 20, kSwitch, kQuery, Ask<&UserChoices::deinterlaceAutoDetect>},
    {1, 21, kChoice, kRecordChoice},
    {3, 22, kSwitch, kQuery, Ask<&UserChoices::pulldown>},
    {0, 49, kSwitch, kQuery, Ask<&UserChoices::colorOverride>},
    {0, 50, kSwitch, kQuery, Ask<&UserChoices::internetVideo>},
    {0, 51, kSwitch, kQuery, Ask<&UserChoices::videoQualityOnDx11>},
    {30, 26, kSwitch, kRecordSwitch},
    {30, 27, kFloat, kQuery, GetColorPair<1>},
    {30, 28, kFloat, kQuery, GetColorPair<0>},
    {30, 29, kFloat, kQuery, GetColorPair<3>},
    {30, 30, kFloat, kQuery, GetColorPair<2>},
    {30, 31, kFloat, kQuery, GetColorPair<5>},
    {30, 32, kFloat, kQuery, GetColorPair<4>},
    {30, 33, kFloat, kQuery, GetColorPair<7>},
    {30, 34, kFloat, kQuery, GetColorPair<6>},
    {30, 35, kFloat, kQuery, GetColorPair<9>},
    {30, 36, kFloat, kQuery, GetColorPair<8>},
    {30, 37, kFloat, kQuery, GetColorPair<11>},
    {30, 38, kFloat, kQuery, GetColorPair<10>},
    {30, 39, kSwitch, kRecordSwitch},
    {30, 40, kFloat, kQuery, GetColorPair<1>},
    {5, 52, kSwitch, kQuery, Ask<&UserChoices::colorVibrance>},
    {5, 53, kFloat, kQuery, Ask<&State::GetColorVibranceStrengthNormalized>}};

u32 GetValue(const Parameter& parameter, const FeatureState& state,
             const FeatureValueRecord& record, const Entry& entry) {
  switch (parameter.source) {
    case kRecordSwitch:
      return i32(record.enabled) > 0;
    case kRecordWord:
      return record.enabled;
    case kRecordFloat:
      return std::bit_cast<u32>(record.value);
    case kRecordChoice:
      return record.choice;
    default:
      break;
  }
  f32 value = parameter.answer(state);
  if (parameter.source == kScaled) {
    const f32 minimum = std::bit_cast<f32>(entry.minimum),
              maximum = std::bit_cast<f32>(entry.maximum);
    value = minimum + (maximum - minimum) * value;
  }
  return parameter.type == kSwitch ? u32(value) : std::bit_cast<u32>(value);
}

// The range and the initial value; false: not a parameter to show.
bool DescribeRange(const FeatureDescriptor& descriptor, Entry* entry) {
  constexpr u32 kShownSwitch = 1 << 4;
  const auto bits = [](f32 value) { return std::bit_cast<u32>(value); };
  if ((descriptor.flags & FeatureDescriptor::kSupported) == 0) return false;
  switch (descriptor.flags >> 7 & 0x1F) {
    case kValueSwitch:
      *entry = {.type = Entry::kSwitch, .initial = descriptor.defaultOn, .maximum = 1};
      return (descriptor.flags & kShownSwitch) != 0;
    case kValueInteger:
      *entry = {.type = Entry::kInteger,
                .initial = u32(descriptor.intValue),
                .minimum = u32(descriptor.intMin),
                .maximum = u32(descriptor.intMax),
                .step = u32(descriptor.intStep)};
      return true;
    case kValueRange:
      *entry = {.type = Entry::kFloat,
                .initial = bits(descriptor.value),
                .minimum = bits(descriptor.min),
                .maximum = bits(descriptor.max),
                .step = bits(descriptor.step)};
      return true;
    case kValueChoice:
      *entry = {.type = Entry::kChoice,
                .initial = u32(descriptor.intValue),
                .maximum = descriptor.allowedValues};
      return true;
    default:
      return false;
  }
}

Result ListParameters(const FeatureState& state, CapabilityRequestPayload* payload) {
  const std::span<const FeatureDescriptor> descriptors = state.GetDescriptors();
  const std::span<const FeatureValueRecord> values = state.GetValues();
  payload->size = 0;
  if (payload->capacity / sizeof(Entry) < descriptors.size()) {
    payload->size = u32(descriptors.size() * sizeof(Entry));
    return kResultIncomplete;
  }
  if (payload->buffer == nullptr) return descriptors.empty() ? kResultOk : kResultFailed;
  auto* out = static_cast<Entry*>(payload->buffer);
  const u32 firstRow = state.GetFirstRow();
  for (size_t i = 0; i < descriptors.size() && firstRow + i < std::size(kParameters); ++i) {
    Entry entry;
    const Parameter& parameter = kParameters[firstRow + i];
    if (!DescribeRange(descriptors[i], &entry) || entry.type != parameter.type) continue;
    entry.group = parameter.group;
    entry.code = parameter.code;
    entry.value = GetValue(parameter, state, values[i], entry);
    *out++ = entry;
    payload->size += sizeof(entry);
  }
  return kResultOk;
}

// --- Modes

u32 ListModes(ModeSet modes, void* buffer) {
  auto* const first = static_cast<FeatureModeEntry*>(buffer);
  FeatureModeEntry* out = first;
  for (u32 id = 1; id < u32(FeatureId::Count); ++id) {
    const FeatureId feature = FeatureId(id);
    const FeatureEntry* const entry =
        feature == FeatureId::Feature29 ? &modes.superResolution : modes.GetEntry(feature);
    if (feature != FeatureId::PassState && (entry == nullptr || !entry->valid)) continue;
    const u32 bits = entry != nullptr ? entry->modes : modes.passState;
    *out++ = {id, MaskFeatureRequestBits(feature, bits)};
  }
  return u32((out - first) * sizeof(*out));
}

// The core decides once as if this stream played and the user wanted all that is supported, and
// then again for what does play. Nobody else may look at the device's provider meanwhile.
Result EvaluateStream(VideoDevice* device, CapManager& manager, bool overridesColors,
                      const CapabilityRequestPayload& payload, ModeSet* out) {
  CapEventFrontEnd* const events = device->shell->capEvents.get();
  if (events != nullptr) events->PauseEvents();
  Result result;
  {
    const ManagerLock lock(manager);
    CapCore& core = *manager.GetCore();
    const bool isInterlaced = payload.interlaced != 0;
    const StreamSnapshot playing = core.GetStreamState();
    result = core.SetStreamState({.sourceWidth = payload.width,
                                  .sourceHeight = payload.height,
                                  .formatCode = u32(ResourceFormat::NV12),
                                  .interlaced = isInterlaced,
                                  .deinterlaceBit = isInterlaced ? payload.deinterlaceBit : 0,
                                  .stereoActive = payload.stereoActive != 0,
                                  .protectedPlayback = payload.protectedPlayback != 0});
    if (result == kResultOk) {
      auto provider =
          std::make_unique<CachedPlatformInfoProvider>(*device->shell, core.GetAllSupportedModes());
      provider->Attach(device);
      provider->choices.colorOverride = overridesColors;
      provider->choices.videoQualityOnDx11 = true;
      std::unique_ptr<PlatformInfoProvider> usual = std::move(device->platformInfoProvider);
      if (usual == nullptr) ROZ_LOG(kLogDevice);
      device->platformInfoProvider = std::move(provider);
      manager.NotifyZelEvent(device);
      *out = core.GetCurrentModes();
      device->platformInfoProvider->Detach();
      device->platformInfoProvider = std::move(usual);
      core.RestoreStreamState(playing);
      if (device->platformInfoProvider != nullptr) manager.NotifyZelEvent(device);
    }
  }
  if (events != nullptr) events->ResumeEvents();
  return result;
}

}  // namespace

Result EvaluateCapabilityRequest(VideoDevice* device, u32 question,
                                 CapabilityRequestPayload* payload) {
  constexpr u32 kMostBytes = 31 * sizeof(FeatureModeEntry);
  if (question < kQuestionSupported || question > kQuestionParameters) return kResultFailed;
  if (question == kQuestionParameters) return ListParameters(*device->shell->featureState, payload);

  payload->size = 0;
  if (payload->capacity < kMostBytes) {
    payload->size = kMostBytes;
    return kResultIncomplete;
  }
  CapManager* const manager = device->shell->capManager.get();
  CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  if (payload->buffer == nullptr || core == nullptr) return kResultFailed;

  ModeSet modes;
  if (question == kQuestionSupported) {
    modes = core->GetAllSupportedModes();
  } else if (question == kQuestionChosen) {
    const ManagerLock lock(*manager);
    core->ReadZelSettings(&modes, device->platformInfoProvider->GetUserChoices());
  } else {
    if (payload->reserved != 0) return kResultFailed;
    const Result result = EvaluateStream(device, *manager, question == kQuestionForStreamOverridden,
                                         *payload, &modes);
    if (result != kResultOk) return result;
  }
  payload->size = ListModes(modes, payload->buffer);
  return kResultOk;
}

}  // namespace roz
