#pragma once

#include "core/settings/tweak_memory.h"

// Tuning values that switch a stage of the enhancement on or off. Several filters ask for the same.
namespace roz {

inline constexpr char kTweakDenoise[] = ROZ_TWEAK("EnhanceDenoise");
inline constexpr char kTweakDetail[] = ROZ_TWEAK("EnhanceDetail");
inline constexpr char kTweakDetailV2[] = ROZ_TWEAK("EnhanceDetailV2");
inline constexpr char kTweakVibrance[] = ROZ_TWEAK("EnhanceVibrance");
inline constexpr char kTweakColorStretch[] = ROZ_TWEAK("EnhanceColorStretch");
inline constexpr char kTweakBlueStretch[] = ROZ_TWEAK("EnhanceBlueStretch");
inline constexpr char kTweakFleshTone[] = ROZ_TWEAK("EnhanceFleshTone");
inline constexpr char kTweakContrast[] = ROZ_TWEAK("EnhanceContrast");
inline constexpr char kTweakStaticGamma[] = ROZ_TWEAK("EnhanceStaticGamma");
inline constexpr char kTweakChromaCorrector[] = ROZ_TWEAK("EnhanceChromaCorrector");
inline constexpr char kTweakFalseContour[] = ROZ_TWEAK("EnhanceFalseContour");
inline constexpr char kTweakMosquitoV1[] = ROZ_TWEAK("EnhanceMosquitoV1");

// Blocks and mosquito noise, by the adaptive stage or by the detail stage
inline constexpr char kTweakAdaptivity[] = ROZ_TWEAK("EnhanceAdaptivity");
inline constexpr char kTweakAdaptiveBlocks[] = ROZ_TWEAK("EnhanceAdaptiveBlocks");
inline constexpr char kTweakPlainBlocks[] = ROZ_TWEAK("EnhancePlainBlocks");
inline constexpr char kTweakAdaptiveMosquito[] = ROZ_TWEAK("EnhanceAdaptiveMosquito");
inline constexpr char kTweakPlainMosquito[] = ROZ_TWEAK("EnhancePlainMosquito");
inline constexpr char kTweakArtefacts[] = ROZ_TWEAK("EnhanceArtefacts");

inline constexpr char kTweakShake[] = ROZ_TWEAK("EnhanceShake");
inline constexpr char kTweakShakeModes[] = ROZ_TWEAK("EnhanceShakeModes");
inline constexpr char kTweakShakeLast[] = ROZ_TWEAK("EnhanceShakeLast");
inline constexpr char kTweakCombinedMode[] = ROZ_TWEAK("EnhanceCombinedMode");
inline constexpr char kTweakModernColor[] = ROZ_TWEAK("EnhanceModernColor");

}  // namespace roz
