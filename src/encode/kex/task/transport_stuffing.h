#pragma once

#include "platform/types.h"

namespace roz {

// Bytes that carry nothing, to keep a bit rate. Up to this many are not worth a unit.
inline constexpr u32 kMostUnfilledBytes = 16;

// Overwrites the last bytes before `end` with a filler unit of H.264.
void WriteFillerUnit(u8* end, u32 bytes);

// Appends packets that hold so many stuffing bytes to an MPEG-2 transport stream, whose video has
// packet identifier 0x1000 + pidLow. Gives the new size; the old one when less than a packet is
// asked for, or when the packets don't fit into the capacity.
u32 AppendTransportStuffing(u8* stream, u32 size, u32 capacity, u32 stuffingBytes, u8 pidLow);

}  // namespace roz
