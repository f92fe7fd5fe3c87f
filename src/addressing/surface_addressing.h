#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

enum SurfAddrResult : u32 {
  SurfAddrOk = 0,
  SurfAddrError = 1,
  SurfAddrInvalidParams = 3,
  SurfAddrNotSupported = 4,
  SurfAddrNotImplemented = 5,
  SurfAddrSizeMismatch = 6,
  SurfAddrConfigRejected = 7
};

// The records are the client's: each begins with its size.
struct SurfAddrAllocRequest {
  u32 size = 0, flags = 0, byteCount = 0;
  void* clientHandle = nullptr;
};

struct SurfAddrFreeRequest {
  u32 size = 0;
  void *pointer = nullptr, *clientHandle = nullptr;
};

using SurfAddrAllocate = void* (*)(const SurfAddrAllocRequest*);

using SurfAddrFree = u32 (*)(const SurfAddrFreeRequest*);  // zero-filled memory, or null

struct SurfAddrCreateInput {
  u32 size = sizeof(SurfAddrCreateInput), engine = 0 /*6, 8, 10, 13*/, family = 0, revision = 0;
  SurfAddrAllocate allocate = nullptr;
  SurfAddrFree free = nullptr;
  u32 reserved = 0, createFlags = 0, addrConfig = 0, backendWord = 0, bankCode = 0, rankCode = 0;
  const u32* tileWords = nullptr;
  u32 tileWordCount = 0;  // 0: 32
  const u32* macroTileWords = nullptr;
  u32 macroTileWordCount = 0 /*0: 16*/, varBlockLog2 = 0 /*engine 13*/;
  void* clientHandle = nullptr;
  u32 minPitchAlign = 0;  // 0: 1
};

struct SurfAddrCreateOutput {
  u32 size = sizeof(SurfAddrCreateOutput);
  SurfAddressing* handle = nullptr;
  u32 equationCount = 0;
  const SwizzleEquation* equationTable = nullptr;
};

struct TileInfo {
  u32 banks = 0, bankWidth = 0, bankHeight = 0, macroAspect = 0, tileSplitBytes = 0, pipeConfig = 0;
  bool operator==(const TileInfo&) const = default;
};

struct SecondImageInfo {
  u32 secondImageRow = 0, secondImageOffset = 0, secondImageSwizzle = 0;
};  // two pictures, one below the other

enum SurfaceFlag : u32 {  // of SurfaceInfoInput::surfaceFlags
  kSurfaceColour = 1,
  kSurfaceDepth = 2,
  kSurfaceStencil = 4,
  kSurfaceExactSlices = 0x10,
  kSurfaceVolume = 0x20,
  kSurfaceSampleMask = 0x40,
  kSurfacePitchAlign32 = 0x200,
  kSurfaceMinimumPitchAlign = 0x800,
  kSurfaceShrinkTileMode = 0x1000,
  kSurfaceWholeBlocks64K = 0x2000,
  kSurfaceStackedPair = 0x4000,
  kSurfacePowerOfTwoSizes = 0x8000,
  kSurfaceInterleavePitch = 1u << 16,
  kSurfaceKeepMacroTiles = 1u << 17,
  kSurfaceFlag19 = 1u << 19,
  kSurfaceFlag20 = 1u << 20 /*flag 19, copied by the query*/,
  kSurfacePage4K = 1u << 21,
  kSurfaceKeepSingleRow = 1u << 23,
  kSurfaceWantEquation = 1u << 24,
  kSurfaceKeepTileIndex = 1u << 25,
  kSurfaceRotatedTiles = 1u << 26,
  kSurfaceAvoidPadding = 1u << 27,
  kSurfaceWantEquationOnly = 1u << 28,
  kSurfaceMatchDepthTiling = 1u << 29
};

inline constexpr u32 kChooseTileMode = 25, kNoTileIndex = 0xFFFFFFFF, kLinearTileIndex = 0xFFFFFFFE,
                     kNoMacroMode = 0xFFFFFFFD;

struct SurfaceInfoInput {
  u32 size = sizeof(SurfaceInfoInput), tileMode = 0, format = 0 /*0: by bitsPerPixel*/,
      bitsPerPixel = 0, numSamples = 0, width = 0, height = 0, numSlices = 0, sliceIndex = 0;
  u32 mipLevel = 0, numMipLevels = 0, surfaceFlags = 0, numFrags = 0;
  TileInfo* tileInfo = nullptr;
  u32 tileType = 0, tileIndex = 0, basePitch = 0, maxBaseAlign = 0 /*bytes; 0: any*/;
  u32 pitchAlignOverride = 0, heightAlignOverride = 0;
};

struct SurfaceInfoOutput {
  u32 size = sizeof(SurfaceInfoOutput), pitch = 0 /*elements*/, height = 0, depth = 0;
  u64a surfSize = 0;  // bytes
  u32 tileMode = 0, baseAlign = 0, pitchAlign = 0, heightAlign = 0, depthAlign = 0,
      bitsPerElement = 0, pixelPitch = 0, pixelHeight = 0, bitsPerPixel = 0, reserved15 = 0;
  u64a sliceSize = 0;
  u32 pitchTileMax = 0, heightTileMax = 0, sliceTileMax = 0, numSamples = 0;
  TileInfo* tileInfo = nullptr;
  u32 tileType = 0, tileIndex = 0, macroModeIndex = 0, resultFlags = 0;
  u32 equationIndex = 0, tileBlockWidth = 0, tileBlockHeight = 0, tileBlockSlices = 0;
  SecondImageInfo* secondImage = nullptr;
  u32 depthCompatTileIndex = 0, reserved33 = 0;
};

struct ConvertTileInfoRequest {
  u32 size = sizeof(ConvertTileInfoRequest), fromCodes = 0 /*0: into register codes*/;
  const TileInfo* tileInfo = nullptr;
  u32 tileIndex = 0, reserved[2] = {};
};

struct ConvertTileInfoAnswer {
  u32 size = sizeof(ConvertTileInfoAnswer);
  TileInfo* tileInfo = nullptr;
};

static_assert(sizeof(SurfAddrCreateInput) == 76 && sizeof(SurfaceInfoInput) == 80 &&
              sizeof(SurfaceInfoOutput) == 136);

class SurfAddressing {
 public:
  SurfAddressing(const SurfAddressing&) = delete;
  void Destroy();  // gives its memory back to the client
  u32 GetReportedChipClass() const;
  bool UsesTileIndex() const;  // 1 to 7: answers queries
  virtual u32 ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const;
  virtual u32 SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex, TileInfo*,
                                   u32* tileMode, u32* tileType) const;

 protected:
  SurfAddressing() = default;
  virtual ~SurfAddressing() = default;
};

u32 SurfAddrCreate(const SurfAddrCreateInput&, SurfAddrCreateOutput&);

u32 SurfAddrComputeSurfaceInfo(const SurfAddressing*, const SurfaceInfoInput&, SurfaceInfoOutput&);

}  // namespace roz
