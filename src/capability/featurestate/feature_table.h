#pragma once

#include "core/settings/setting_ids.h"
#include "platform/types.h"

// What the control centre can offer: a row for each switch, strength and choice, as the kernel
// driver knows them, and what a preset makes of them.
namespace roz {

enum FeatureRow : u32 {
  kRowSuperResolution,
  kRowSRDEStrength,
  kRowSRDeNoise,
  kRowSRAutomaticDN,
  kRowSRDNStrength,
  kRowCameraShake,
  kRowCSStrength,
  kRowCSDelay,
  kRowCSZoom,
  kRowCS2Simple,
  kRowCS2SideBySide,
  kRowCS2DispLogo,
  kRowCS2MvDect,
  kRowCS2MVStatus,
  kRowBSAllFeatures,
  kRowBSCalmerVidOnly,
  kRowEdgeEnhancement,
  kRowEEStrength,
  kRowDeNoise,
  kRowAutomaticDN,
  kRowDNStrength,
  kRowMosquitoNoise,
  kRowAutomaticMNR,
  kRowMNRStrength,
  kRowDeBlocking,
  kRowAutomaticDB,
  kRowDBStrength,
  kRowFalseContour,
  kRowFCStrength,
  kRowDynamicContrast,
  kRowUpscaleArtifact,
  kRowDeintAutoDetect,
  kRowDeintMethod,
  kRowDeintPullDown,
  kRowEnforceSmooth,
  kRowInternetVideo,
  kRowVQOnDX11,
  kRowColorStretchAdv,
  kRowColStretchGain1,
  kRowColStretchAngl1,
  kRowColStretchGain2,
  kRowColStretchAngl2,
  kRowColStretchGain3,
  kRowColStretchAngl3,
  kRowColStretchGain4,
  kRowColStretchAngl4,
  kRowColStretchGain5,
  kRowColStretchAngl5,
  kRowColStretchGain6,
  kRowColStretchAngl6,
  kRowColorStretchStd,
  kRowColStretchGain,
  kRowColorVibrance,
  kRowCVStrength,
  kRowChromaCorrector,
  kRowCCStrength,
  kRowFrameRateConv,
  kRowFRCStrength,
  kRowOPAllFeatures,
  kRowOPCalmerVidOnly,
  kRowQXSupport,
  kRowQXUpdate,
  kRowQXProcess0,
  kRowQXProcess1,
  kRowQXProcess2,
  kRowQXProcess3,
  kRowQXProcess4,
  kRowQXProfile0,
  kRowQXProfile1,
  kRowQXProfile2,
  kRowQXProfile3,
  kRowQXProfile4,
  kRowDemoMode,
  kRowCalmera,
  kRowGlidara,
  kRowSharpness,
  kRowColor,
  kRowBrightness,
  kRowPreset,
  kRowVideoProbe,
  kRowBatteryAllVQ,
  kFeatureRowCount  // also: no row
};
constexpr u32 kClassicRowCount = 72;                              // the first ones
constexpr u32 kFirstNextRow = kRowQXSupport, kNextRowCount = 21;  // the last ones

enum FeatureValueType : u32 { kValueSwitch, kValueInteger, kValueRange, kValueChoice };

struct FeatureParam {
  char name[16];
  u32 group, section, scope, mask, valueType, options[4];
  SettingId naSetting;  // not 0: the feature does not exist
};

struct FeatureParamExtra {
  f32 minimum, maximum, step;
  u32 choices;
  SettingId enableSetting, valueSetting;
};

// A row that does not exist is logged; the last one answers for it.
const FeatureParam& GetFeatureParam(u32 row);
const FeatureParamExtra& GetFeatureParamExtra(u32 row);

// --- Presets

struct SharpnessLevel {
  enum : u32 { kDenoise = 1, kMosquitoNoise = 2, kFalseContour = 4, kDetail = 8, kPulldown = 32 };
  u32 flags;
  f32 denoise, mosquitoNoise, falseContour, detail;
  u32 deinterlaceMethod;
};

struct ColorLevel {
  enum : u32 { kDynamicContrast = 1, kColorStretch = 2 };  // the latter also: colour vibrance
  u32 flags;
  f32 gain, strength;
};

struct VideoPreset {
  enum : u32 { kFrameRateConversion = 1, kStabilisation = 2 };
  u32 sharpness, color;  // levels
  u32 switches;
  f32 brightness, contrast, saturation, hue;
};

constexpr u32 kPresetLevelCount = 4, kPresetCount = 8;
extern const SharpnessLevel kSharpnessLevels[];
extern const ColorLevel kColorLevels[];
extern const VideoPreset kVideoPresets[];

}  // namespace roz
