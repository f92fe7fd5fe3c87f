#pragma once

#include "core/settings/tweak_memory.h"

// Tuning values that several steps of the motion analysis ask for.
namespace roz {

inline constexpr char kTweakShakeZoom[] = ROZ_TWEAK("ShakeZoom");
inline constexpr char kTweakShakeStrength[] = ROZ_TWEAK("ShakeStrength");
inline constexpr char kTweakSimpleMotion[] = ROZ_TWEAK("MotionSimple");
inline constexpr char kTweakCoarseBlocks[] = ROZ_TWEAK("MotionCoarseBlocks");
inline constexpr char kTweakTopLevel[] = ROZ_TWEAK("MotionTopLevel");
inline constexpr char kTweakBottomLevel[] = ROZ_TWEAK("MotionBottomLevel");
inline constexpr char kTweakSearchParameter[] = ROZ_TWEAK("MotionSearchParameter");
inline constexpr char kTweakUseBars[] = ROZ_TWEAK("MotionUseBars");
inline constexpr char kTweakUseScene[] = ROZ_TWEAK("MotionUseScene");
inline constexpr char kTweakShowBlocks[] = ROZ_TWEAK("MotionShowBlocks");  // and how

}  // namespace roz
