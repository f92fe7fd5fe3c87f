#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A kind of command packet for the firmware of the older HEVC encoder. Packets begin with their
// size and type; an address has its high word first.
struct LegacyHevcPacket {
  u32 type = 0;
  u32 bytes = 0;
};

inline constexpr LegacyHevcPacket kPacketContext = {1, 24}, kPacketTask = {2, 20};

// The session
inline constexpr LegacyHevcPacket kPacketPictureSize = {3, 104}, kPacketLayers = {4, 16},
                                  kPacketSlices = {6, 20}, kPacketCodingTools = {7, 36},
                                  kPacketEncodeConfig = {11, 124}, kPacketLoopFilter = {15, 32};

// Rate control. What is said of a layer is for the one selected last.
inline constexpr LegacyHevcPacket kPacketSelectLayer = {5, 12}, kPacketRateMode = {8, 16},
                                  kPacketLayerRate = {9, 40}, kPacketLayerQps = {10, 36},
                                  kPacketQpOptions = {14, 20};

// The picture
inline constexpr LegacyHevcPacket kPacketSliceHeader = {12, 200}, kPacketInputPicture = {13, 132},
                                  kPacketSliceControl = {16, 20}, kPacketTargetPicture = {17, 32},
                                  kPacketDecodedPictures = {18, 16}, kPacketOutputRing = {19, 20},
                                  kPacketStatusRing = {20, 20}, kPacketEncode = {0x8000003, 8};

// A buffer that the firmware works with.
Result CreateLegacyHevcBuffer(VideoDevice* device, u64 bytes, u32 heapType, u32 accessKind,
                              VideoResource** buffer);

}  // namespace roz
