#pragma once

#include "addressing/surface_addressing.h"

// What goes into and comes out of the surface operations of engine 13. Sizes are in elements.
namespace roz {

enum ResourceType : u32 { kResource1d = 0, kResource2d, kResource3d };

enum E13SurfaceFlag : u32 {
  kE13PreferAltKind = 1,  // the volume kind for pictures, the planar one for volumes
  kE13Depth = 2,
  kE13Stencil = 4,
  kE13SampleMask = 8,  // the element size follows from the samples
  kE13PreferPlanar = 0x10,
  kE13PlanarOnly = 0x20,
  kE13FixedXor = 0x40,     // no surface has an XOR value of its own
  kE13SecondImage = 0x80,  // another picture follows below
  kE13ReadAsTexture = 0x200,
  kE13Display = 0x800,  // the pitch is a multiple of 32
  kE13LowSizeBias = 0x2000,
  kE13SmallestBlock = 0x4000
};

struct BlockExtents {
  u32 width = 1, height = 1, depth = 1;
  bool operator==(const BlockExtents&) const = default;
};

struct E13SurfaceInfoInput {
  u32 flags = 0, swizzleMode = 0, resourceType = kResource2d;
  u32 bitsPerElement = 0, width = 0, height = 0;
  u32 numSlices = 1;  // or the depth of a volume
  u32 numMipLevels = 1, numSamples = 1, numFrags = 1;
  u32 pitchInElements = 0;  // 0: the least one; families 141 and 142
};

struct E13MipInfo {
  u32 pitch = 0, height = 0, numSlices = 0;
  i32 equationIndex = -1;
  u64 levelOffset = 0;       // when each level holds all its slices
  u64 sliceBlockOffset = 0;  // inside a slice of all levels

  // Small levels share a block: where this one starts, in bytes and in elements.
  u32 mipTailOffset = 0;
  u32 mipTailX = 0, mipTailY = 0, mipTailZ = 0;
};

struct E13SurfaceInfoOutput {
  u32 pitch = 0, height = 0, numSlices = 0;
  u32 mipChainPitch = 0, mipChainHeight = 0, mipChainSlices = 0;
  bool mipChainDown = false;  // the chain stands below the base level
  u64 sliceSize = 0, surfaceSize = 0;
  u32 baseAlign = 0;
  BlockExtents block;
  u32 firstMipInTail = 0;
  bool allInMipTail = false;
  SecondImageInfo* secondImage = nullptr;  // to be filled
  E13MipInfo* mipInfo = nullptr;           // to be filled, one for each level
};

struct E13AddrInput {
  E13SurfaceInfoInput surface;
  u32 x = 0, y = 0, slice = 0, sample = 0, mipLevel = 0;
  u32 pipeBankXor = 0;
};

// --- Choice of a mode

struct E13PreferredModeInput {
  u32 flags = 0, resourceType = kResource2d, format = 0;  // the format may be 0
  u32 forbiddenBlocks = 0, allowedKinds = 0;              // no kind: all
  bool noXor = false;
  u32 bitsPerElement = 0, width = 0, height = 0, numSlices = 1;
  u32 numMipLevels = 1, numSamples = 1, numFrags = 0;
  u32 maxAlign = 0;  // bytes; 0: any
  u32 minSize = 0;   // bytes of a useful surface; above 0 also: the smallest surface wins
};

enum SwizzleBlock : u32 {
  kBlock256B = 1,
  kBlock4K = 2,
  kBlock64K = 4,
  kBlockVar = 0x10,
  kBlockLinear = 0x10  // alone
};

enum SwizzleKind : u32 {  // ModeKindDepth and so on, in this order
  kKindDepth = 1,
  kKindVolume = 2,
  kKindPlanar = 4,
  kKindMultisample = 8
};

struct E13PreferredModeOutput {
  u32 swizzleMode = 0, resourceType = kResource2d;
  u32 allowedBlocks = 0, allowedKinds = 0;
  bool pipeXorHint = false;
};

struct E13PipeBankXorInput {
  u32 surfaceIndex = 0, flags = 0, swizzleMode = 0, format = 0, numSamples = 1, numFrags = 1;
};

struct E13SubresourceInput {
  u32 basePipeBankXor = 0, swizzleMode = 0, slice = 0;
  u64 sliceSize = 0, sliceOffset = 0;
  u32 tailOffset = 0;
};

// --- Metadata: of colour surfaces a byte for 256 bytes ("data"), of depth surfaces 32 bits and of
// sample masks 4 bits for 8 x 8 pixels

enum E13MetaFlag : u32 {
  kMetaPipeAligned = 1,
  kMetaUnitAligned = 2,  // families 141 and 142
  kMetaOneLine = 4
};

struct E13MetaSurface {
  u32 flags = 0, resourceType = kResource2d, swizzleMode = 0;
  u32 bitsPerElement = 0;  // colour surfaces
  u32 width = 0, height = 0, numSlices = 1;
  u32 numSamples = 1, numFrags = 1;
  u32 numMipLevels = 1, firstMipInTail = 0;
  u32 dataSize = 0;  // bytes of the colour surface, for kMetaOneLine
};

struct E13MetaMipInfo {
  bool inMipTail = false;
  u32 offset = 0;                                             // bytes; in the block of the tail
  u32 size = 0;                                               // bytes; families 143 and 146
  u32 x = 0, y = 0, z = 0, width = 0, height = 0, depth = 0;  // blocks; families 141 and 142
};

struct E13MetaInfo {
  u32 metaBlockBytes = 0, baseAlign = 0;
  u32 pitch = 0, height = 0, numSlices = 0;
  BlockExtents block;  // pixels that a block of metadata describes
  u32 blocksPerSlice = 0;
  u64 sliceSize = 0, metaSize = 0;
  E13MetaMipInfo* mipInfo = nullptr;  // to be filled, one for each level
};

struct E13MetaPosition {
  u32 x = 0, y = 0, slice = 0, sample = 0, mipLevel = 0;
  bool operator==(const E13MetaPosition&) const = default;
};

struct E13MetaAddr {
  u64 address = 0;
  u32 bitPosition = 0;  // sample masks: 0 or 4
};

}  // namespace roz
