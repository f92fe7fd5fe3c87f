#pragma once

#include "core/forward.h"
#include "platform/guid.h"
#include "platform/types.h"

// GUIDs by which applications choose decoders, processors and services.
namespace roz {

consteval Guid MakeGuid(const char (&text)[37]) {
  const auto read = [&](u32 first, u32 digits) {
    u32 value = 0;
    for (u32 i = first; i < first + digits; ++i) {
      value = value << 4 | u32(text[i] <= '9' ? text[i] - '0' : (text[i] & ~0x20) - 'A' + 10);
    }
    return value;
  };
  Guid guid = {read(0, 8), u16(read(9, 4)), u16(read(14, 4)), {}};
  for (u32 i = 0; i < 8; ++i) guid.data4[i] = u8(read((i < 2 ? 19 : 20) + 2 * i, 2));
  return guid;
}

// --- Decoders

inline constexpr Guid kDecodeHevcMain = MakeGuid("5B11D51B-2F4C-4452-BCC3-09F2A1160CC0");
inline constexpr Guid kDecodeHevcMain10 = MakeGuid("107AF0E0-EF1A-4D19-ABA8-67A163073D13");
inline constexpr Guid kDecodePrivateH264 = MakeGuid("4245F676-2BBC-4166-A0BB-54E7B849C380");
inline constexpr Guid kNoEncryption = MakeGuid("1B81BED0-A0C7-11D3-B984-00C04F2E73C5");

inline bool IsPrivateDecodeGuid(const Guid& guid) { return guid == kDecodePrivateH264; }

// Whether the settings allow a decoder for HEVC, of 8 or of 10 bits.
bool IsHevcDecodeGuidEnabled(const DeviceShell&, const Guid&);

enum class VideoApi : u8 { Direct3D9, Direct3D11 };

// The codec behind a decoder, one CodecBit; 0: there is no such decoder.
u32 FindDecoderCodec(const Guid&, VideoApi);

// Decoders that the shell's adapter offers, in the order in which applications see them. How many.
inline constexpr u32 kMaxDecoderGuids = 64;
u32 ListDecoderGuids(const DeviceShell&, VideoApi, Guid out[kMaxDecoderGuids]);

// --- Processors, by their mode: progressive, bob, and four that deinterlace adaptively

inline constexpr Guid kProcessorGuids[] = {
    MakeGuid("5A54A0C9-C7EC-4BD9-8EDE-F3C75DC4393B"),
    MakeGuid("335AA36E-7884-43A4-9C91-7F87FAF3E37E"),
    MakeGuid("6E8329FF-B642-418B-BCF0-BCB6591E255F"),
    MakeGuid("552C0DAD-CCBC-420B-83C8-74943CF9F1A6"),
    MakeGuid("3C5323C1-6FB7-44F5-9081-056BF2EE449D"),
    MakeGuid("A491560E-FFE4-4202-9B1D-2DCD004EB9E3"),
};
inline constexpr u32 kProcessorGuidCount = 6;

bool ProcessorGuidKind(const Guid&, u32* kind);  // false: no processor

// --- Services that applications open like a processor (Direct3D 9) or a decoder (Direct3D 11)

inline constexpr Guid kShaderTestGuid = MakeGuid("603A4756-A864-4F91-BB62-2C935B7A1391");
inline constexpr Guid kCapabilitySimulationGuid = MakeGuid("4CADC0E6-ED7B-44B8-AE66-79EF0CD99EC8");
inline constexpr Guid kCompositionGuid = MakeGuid("6CC2F32E-64BC-472A-B127-18ECACE94284");
inline constexpr Guid kFeatureStateGuid = MakeGuid("0D71BD16-85AD-4240-9214-6D7639122C0C");
inline constexpr Guid kEncodeGuid = MakeGuid("84AD67F6-4C21-419A-9F0B-24F0578906C1");
inline constexpr Guid kEncodeLibraryGuid = MakeGuid("725AD240-786C-471E-AD3C-38F739936517");
inline constexpr Guid kVideoOperationGuid = MakeGuid("D9F7A56C-32DD-4314-AC5A-7900B5515B8E");
inline constexpr Guid kFeatureCallbackGuid = MakeGuid("EF00F9AC-1C38-4A82-B5F9-AC2079B12C6F");
inline constexpr Guid kComputeGuid = MakeGuid("95664FF5-9E03-4C74-BB4F-9178D6035E58");

}  // namespace roz
