#pragma once

#include "platform/types.h"

namespace roz {

// The number of a GPU's class of capabilities: 16 to 59, or one of these.
inline constexpr u32 kNoChipClass = 0;
inline constexpr u32 kUnservedChipClass = 20;  // the record-based core can't work with it

inline constexpr u32 kLastChipClass = 0x0FFFFFFE;  // above it stand defaults

u32 GetChipCapabilityClass(u32 family, u32 revision, u32 deviceId);

// Whether the record-based core has a description of the chip. `forced`: say so for old ones too.
bool IsChipCapabilitySupported(u32 family, u32 revision, u32 deviceId, bool forced);

// Devices that have rules of their own.
inline constexpr u32 kExtendedPlatformDevices[] = {0x9601, 0x9602};
inline constexpr u32 kBoostDevice = 0xC001;
inline constexpr u32 kPelornDevices[] = {0xC501, 0xC502, 0xC503, 0xC504, 0xC505};
inline constexpr u32 kPelornLowEndDevice = kPelornDevices[0];
inline constexpr u32 kRuleFreeDevice = 0xC510;
inline constexpr u32 kQualityOffDevices[] = {0xC520, 0xC521};

}  // namespace roz
