#include "capability/manager/mode_choices.h"

#include <iterator>

#include "core/settings/driver_settings.h"

namespace roz {
namespace {

#define ROW(feature, name) \
  { &ModeSet::feature, kSetting_CmSupp_##name, kSetting_CmMode_##name, false }
#define ROW_FOR_RECORDS(feature, name) \
  { &ModeSet::feature, kSetting_CmSupp_##name, kSetting_CmMode_##name, true }

constexpr FeatureSettings kFeatureSettings[] = {
    ROW(decode1stStream, Decode1stStream),
    ROW(decode2ndStream, Decode2ndStream),
    ROW(deinterlacing, Deinterlace),
    ROW(colorVibrance, ColorVibrance),
    ROW(comprArtifRemov, ComprArtifRemov),
    ROW(denoise, Denoise),
    ROW(detailEnhancement, DetailEnhance),
    ROW(dynamicContrast, DynamicContrast),
    ROW(yuy2ToNv12, YUY2ToNV12),
    ROW(fleshtoneEnhancement, FleshtoneEnhance),
    ROW(frameRateConv, FrameRateConv),
    ROW(lcdOverdrive, LCDOverdrive),
    ROW(pulldown, Pulldown),
    ROW(scaling, Scaling),
    ROW(trueWhite, TrueWhite),
    ROW(mcom, MCOM),
    ROW(yuvOverlay, YuvPcomShaders),
    ROW(blueStretch, BlueStretch),
    ROW(staticGamma, StaticGamma),
    ROW(colorRange, ColorRange),
    ROW_FOR_RECORDS(thirdPartyFilters, Smrhd),
    ROW(demoMode, DemoMode),
    ROW(mosquitoNR, MosquitoNR),
    ROW(deBlocking, DeBlock),
    ROW(imageStabilization, CameraShake),
    {&ModeSet::shakeDetection, kNoSupportSetting, kSetting_CmMode_ShakeDetection, true},
    ROW(falseContour, FalseContour),
    ROW_FOR_RECORDS(superResolution, SuperRes),
    ROW(colorStretch, ColorStretch),
    ROW_FOR_RECORDS(holisticAdaptivity, HolisticAdapt),
};

#undef ROW
#undef ROW_FOR_RECORDS

struct Switch {
  FeatureEntry ModeSet::*feature;
  bool UserChoices::*isOn;
  u32 modes;  // when on
};

constexpr Switch kSwitches[] = {
    {&ModeSet::colorVibrance, &UserChoices::colorVibrance, 1},
    {&ModeSet::fleshtoneEnhancement, &UserChoices::fleshtoneEnhancement, 1},
    {&ModeSet::blueStretch, &UserChoices::blueStretch, 1},
    {&ModeSet::colorStretch, &UserChoices::colorStretch, 1},
    {&ModeSet::staticGamma, &UserChoices::staticGamma, 1},
    {&ModeSet::dynamicContrast, &UserChoices::dynamicContrast, 7},
    {&ModeSet::detailEnhancement, &UserChoices::detailEnhancement, 0x17},
    {&ModeSet::denoise, &UserChoices::denoise, 7},
    {&ModeSet::mosquitoNR, &UserChoices::mosquitoNR, 3},
    {&ModeSet::falseContour, &UserChoices::falseContour, 3},
    {&ModeSet::deBlocking, &UserChoices::deBlocking, 1},
    {&ModeSet::comprArtifRemov, &UserChoices::comprArtifRemov, 1},
    {&ModeSet::shakeDetection, &UserChoices::shakeDetection, 1},
    {&ModeSet::lcdOverdrive, &UserChoices::lcdOverdrive, 1},
};

}  // namespace

std::span<const FeatureSettings> GetFeatureSettings() { return kFeatureSettings; }

void ApplyCompositionLimits(const DriverSettings& settings, ModeSet* modes) {
  const struct {
    SettingId setting;
    u32* limit;
  } rows[] = {
      {kSetting_CmMode_MaximumPCOMResolutionWidth, &modes->maxPcomWidth},
      {kSetting_CmMode_MaximumPCOMResolutionHeight, &modes->maxPcomHeight},
      {kSetting_CmMode_MaximumPCOMResolutionDepth, &modes->maxPcomDepth},
      {kSetting_CmMode_MaximumPCOMFrameRate, &modes->maxPcomFrameRate},
  };
  for (const auto& row : rows) {
    const u32 value = settings.GetValue(row.setting);
    if (value != 0) *row.limit = value;
  }
}

void ReadUserChoices(const UserChoices& choices, ModeSet* modes) {
  constexpr u32 kDeinterlacing[] = {0, 1, 2, 4, 8, 0x40};  // by the user's choice
  constexpr i32 kFirstAdvanced = 3;
  constexpr i32 kDeinterlacingCount = std::size(kDeinterlacing);
  bool isAdvanced = true;
  if (!choices.deinterlaceAutoDetect) {
    const i32 choice = choices.deinterlacing;
    const bool isKnown = choice >= 0 && choice < kDeinterlacingCount;
    if (isKnown) modes->deinterlacing = {kDeinterlacing[choice], true};
    isAdvanced = isKnown && choice >= kFirstAdvanced;
  }
  modes->pulldown = {choices.pulldown && isAdvanced, true};

  for (const Switch& row : kSwitches) {
    modes->*row.feature = {choices.*row.isOn ? row.modes : 0, true};
  }
  modes->colorRange = {choices.colorRange != 0, true};
  modes->frameRateConv.valid = true;
  if (choices.frameRateConv) modes->frameRateConv.modes = 2;

  constexpr u32 kDemoModes[] = {0, 2, 0, 1};  // full screen is 1, split screen 2
  const u32 demoMode = u32(choices.demoMode);
  modes->demoMode.valid = demoMode < std::size(kDemoModes);
  if (modes->demoMode.valid) modes->demoMode.modes = kDemoModes[demoMode];
}

}  // namespace roz
