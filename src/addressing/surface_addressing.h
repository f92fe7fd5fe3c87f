#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct SwizzleEquation;

enum SurfAddrResult : u32 {
  SurfAddrOk = 0,
  SurfAddrError = 1,  // no object: an engine or family that we don't know, or no memory
  SurfAddrInvalidParams = 3,
  SurfAddrNotSupported = 4,
  SurfAddrNotImplemented = 5,
  SurfAddrSizeMismatch = 6,
  SurfAddrConfigRejected = 7
};

// --- Creation. All records are the client's, and each begins with its size.

struct SurfAddrAllocRequest {
  u32 size = 0, flags = 0, byteCount = 0;
  void* clientHandle = nullptr;
};

struct SurfAddrFreeRequest {
  u32 size = 0;
  void *pointer = nullptr, *clientHandle = nullptr;
};

// Gives zero-filled memory, or null.
using SurfAddrAllocate = void* (*)(const SurfAddrAllocRequest*);

using SurfAddrFree = u32 (*)(const SurfAddrFreeRequest*);

enum SurfAddrCreateFlag : u32 {
  kCreateExactSlices = 1,
  kCreateCheckRecordSizes = 2,
  kCreateUseTileIndex = 4,
  kCreateCombinedSwizzle = 8,
  kCreateCheckMipTail = 0x10,
  kCreateAlignMetaSlices = 0x20,
  kCreateKeepThickModes = 0x40
};

struct SurfAddrCreateInput {
  u32 size = sizeof(SurfAddrCreateInput);
  u32 engine = 0;  // 6, 8, 10 or 13
  u32 family = 0, revision = 0;
  SurfAddrAllocate allocate = nullptr;
  SurfAddrFree free = nullptr;
  u32 reserved = 0, createFlags = 0;
  u32 addrConfig = 0, backendWord = 0, bankCode = 0, rankCode = 0;  // hardware words
  const u32* tileWords = nullptr;
  u32 tileWordCount = 0;  // 0: 32
  const u32* macroTileWords = nullptr;
  u32 macroTileWordCount = 0;  // 0: 16
  u32 varBlockLog2 = 0;        // engine 13
  void* clientHandle = nullptr;
  u32 minPitchAlign = 0;  // 0: 1
};

struct SurfAddrCreateOutput {
  u32 size = sizeof(SurfAddrCreateOutput);
  SurfAddressing* handle = nullptr;
  u32 equationCount = 0;
  const SwizzleEquation* equationTable = nullptr;
};

static_assert(sizeof(SurfAddrAllocRequest) == 16 && sizeof(SurfAddrFreeRequest) == 12 &&
              sizeof(SurfAddrCreateInput) == 76 && sizeof(SurfAddrCreateOutput) == 16);

// --- Layout of a surface

// How a macro tile, the rectangle that covers every pipe and bank once, is put together.
struct TileInfo {
  u32 banks = 0, bankWidth = 0, bankHeight = 0, macroAspect = 0, tileSplitBytes = 0, pipeConfig = 0;
  bool operator==(const TileInfo&) const = default;
};

// The lower of two pictures that share a surface
struct SecondImageInfo {
  u32 secondImageRow = 0, secondImageOffset = 0, secondImageSwizzle = 0;
};

enum SurfaceFlag : u32 {  // of SurfaceInfoInput::surfaceFlags
  kSurfaceColour = 1,
  kSurfaceDepth = 2,
  kSurfaceStencil = 4,
  kSurfaceTexture = 8,
  kSurfaceExactSlices = 0x10,
  kSurfaceVolume = 0x20,
  kSurfaceSampleMask = 0x40,
  kSurfaceRoundSlices = 0x80,    // in spite of kLibraryExactSlices
  kSurfaceSplitSamples = 0x100,  // depth tiles are split by their samples
  kSurfacePitchAlign32 = 0x200,
  kSurfaceNoStencil = 0x400,  // a depth surface that no stencil surface shares its layout with
  kSurfaceMinimumPitchAlign = 0x800,
  kSurfaceShrinkTileMode = 0x1000,
  kSurfaceWholeBlocks64K = 0x2000,
  kSurfaceStackedPair = 0x4000,
  kSurfacePowerOfTwoSizes = 0x8000,
  kSurfaceInterleavePitch = 1u << 16,
  kSurfaceKeepMacroTiles = 1u << 17,
  kSurfaceDisplayOrder = 1u << 18,
  kSurfaceDataMetadata = 1u << 19,
  kSurfaceDataMetadataFits = 1u << 20,  // the query copies the flag before here
  kSurfacePage4K = 1u << 21,
  kSurfaceSplitTiles = 1u << 22,  // depth tiles are split by their bytes
  kSurfaceKeepSingleRow = 1u << 23,
  kSurfaceWantEquation = 1u << 24,
  kSurfaceKeepTileIndex = 1u << 25,
  kSurfaceRotatedTiles = 1u << 26,
  kSurfaceAvoidPadding = 1u << 27,
  kSurfaceWantEquationOnly = 1u << 28,
  kSurfaceMatchDepthTiling = 1u << 29
};

inline constexpr u32 kChooseTileMode = 25;
inline constexpr u32 kNoTileIndex = 0xFFFFFFFF, kLinearTileIndex = 0xFFFFFFFE,
                     kNoMacroMode = 0xFFFFFFFD;

struct SurfaceInfoInput {
  u32 size = sizeof(SurfaceInfoInput);
  u32 tileMode = 0;
  u32 format = 0;        // 0: none, an element has `bitsPerPixel` bits
  u32 bitsPerPixel = 0;  // bits per element once the query has read the format
  u32 numSamples = 0;    // 0: 1
  u32 width = 0, height = 0, numSlices = 0;
  u32 sliceIndex = 0;  // the slice whose size is wanted
  u32 mipLevel = 0, numMipLevels = 0, surfaceFlags = 0;
  u32 numFrags = 0;  // 0: as many as samples
  TileInfo* tileInfo = nullptr;
  u32 tileType = 0, tileIndex = 0, basePitch = 0;
  u32 maxBaseAlign = 0;                                 // bytes; 0: any
  u32 pitchAlignOverride = 0, heightAlignOverride = 0;  // of linear surfaces
};

enum SurfaceResultFlag : u32 {
  kResultNextLevelIsMicroTiled = 1,
  kResultKeepsTiles = 2,  // kSurfaceKeepMacroTiles could be granted
  kResultOtherPipes = 4,  // tiled for other pipes than the GPU's
  kResultWholeBlocks64K = 8
};

struct SurfaceInfoOutput {
  u32 size = sizeof(SurfaceInfoOutput);
  u32 pitch = 0, height = 0, depth = 0;  // elements
  u64a surfSize = 0;                     // bytes
  u32 tileMode = 0, baseAlign = 0, pitchAlign = 0, heightAlign = 0, depthAlign = 0;
  u32 bitsPerElement = 0;
  u32 pixelPitch = 0, pixelHeight = 0, bitsPerPixel = 0;
  u32 reserved15 = 0;
  u64a sliceSize = 0;
  u32 pitchTileMax = 0, heightTileMax = 0, sliceTileMax = 0;  // 8 x 8 tiles, less one
  u32 numSamples = 0;
  TileInfo* tileInfo = nullptr;  // to be filled
  u32 tileType = 0, tileIndex = 0, macroModeIndex = 0, resultFlags = 0;
  u32 equationIndex = 0, tileBlockWidth = 0, tileBlockHeight = 0, tileBlockSlices = 0;
  SecondImageInfo* secondImage = nullptr;  // to be filled
  u32 depthCompatTileIndex = 0, reserved33 = 0;
};

static_assert(sizeof(SurfaceInfoInput) == 80 && sizeof(SurfaceInfoOutput) == 136 &&
              sizeof(TileInfo) == 24);

struct ConvertTileInfoRequest {
  u32 size = sizeof(ConvertTileInfoRequest);
  u32 fromCodes = 0;  // 0: into register codes
  const TileInfo* tileInfo = nullptr;
  u32 tileIndex = 0, reserved[2] = {};
};

struct ConvertTileInfoAnswer {
  u32 size = sizeof(ConvertTileInfoAnswer);
  TileInfo* tileInfo = nullptr;
};

// --- The library object

enum LibraryFlag : u32 {
  kLibraryExtraBankBit = 1,  // engine 6
  kLibraryExactSlices = 2,   // slices of mip levels are not rounded to a power of two
  kLibraryCheckRecordSizes = 4,
  kLibraryUseCallerTileInfo = 8,   // the query works on the caller's TileInfo
  kLibraryUseTileIndex = 0x10,     // a surface may name its tile setting
  kLibraryCombinedSwizzle = 0x20,  // a swizzle holds a pipe and a bank part
  kLibraryCheckMipTail = 0x40,     // result flag 0 is wanted for the last slice only
  kLibraryAlignMetaSlices = 0x80,
  kLibraryKeepThickModes = 0x100,
  kLibraryKeepSingleRows = 0x200  // a single row doesn't become linear
};

// What the hardware of one GPU makes of a surface: padding, alignment, tiling, addresses. An object
// lives in its client's memory and never changes after its creation, so any thread may use it.
class SurfAddressing {
 public:
  SurfAddressing(const SurfAddressing&) = delete;
  SurfAddressing& operator=(const SurfAddressing&) = delete;
  void Destroy();  // gives its memory back to the client

  // 1 to 7: answers SurfAddrComputeSurfaceInfo
  u32 GetReportedChipClass() const { return chipClass_; }
  bool UsesTileIndex() const { return HasFlag(kLibraryUseTileIndex); }

  virtual u32 ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const;
  virtual u32 SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex, TileInfo*,
                                   u32* tileMode, u32* tileType) const;

  virtual u64 ComputeMaxAlignment() const = 0;                        // bytes, over all surfaces
  virtual u32 GetEquationTable(const SwizzleEquation** table) const;  // returns their number

 protected:
  SurfAddressing() = default;
  virtual ~SurfAddressing() = default;

  // Creation asks for the chip class first. It also notes what sets the family and revision apart.
  virtual u32 GetChipClass(u32 family, u32 revision) = 0;
  virtual bool InitFromConfig(const SurfAddrCreateInput&) = 0;  // false: refused

  bool HasFlag(LibraryFlag flag) const { return (libFlags_ & flag) != 0; }

  u32 chipClass_ = 0, libFlags_ = 0;
  u32 minPitchAlign_ = 1;  // of surfaces with kSurfaceMinimumPitchAlign

 private:
  friend u32 SurfAddrCreate(const SurfAddrCreateInput&, SurfAddrCreateOutput&);

  bool Configure(const SurfAddrCreateInput&);

  SurfAddrFree free_ = nullptr;
  void* clientHandle_ = nullptr;
};

u32 SurfAddrCreate(const SurfAddrCreateInput&, SurfAddrCreateOutput&);

u32 SurfAddrComputeSurfaceInfo(const SurfAddressing*, const SurfaceInfoInput&, SurfaceInfoOutput&);

}  // namespace roz
