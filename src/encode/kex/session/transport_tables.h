#pragma once

#include "platform/types.h"

namespace roz {

// Audio of a transport stream, as the low bits of its configuration word have it. Others mean that
// there is none.
enum TransportAudio : u32 { kTransportLpcm = 1, kTransportAac = 2, kTransportAc3 = 3 };

// The one program of a transport stream from the encoder.
struct TransportProgram {
  u32 version = 0;             // counts changes, modulo 32
  bool isProtectable = false;  // of the kind for wireless displays, else as on discs
  bool isProtected = false;    // says so; only the first kind
  u32 profile = 0, level = 0;  // of the video
  u32 videoPid = 0, audioPid = 0;
  u32 audio = 0;  // TransportAudio
  u32 aacChannels = 0;
};

inline constexpr u32 kTransportTableBytes = 128;

// The program association table and the program map table, each in a packet whose rest is 0xFF.
void WriteProgramAssociation(u8 (&packet)[kTransportTableBytes]);
void WriteProgramMap(const TransportProgram& program, u8 (&packet)[kTransportTableBytes]);

}  // namespace roz
