#pragma once

#include "addressing/surface_addressing.h"
#include "addressing/swizzle_equation.h"
#include "addressing/swizzling/swizzle_mode.h"
#include "addressing/swizzling/swizzle_records.h"

namespace roz {

// Bits of an element in the surface that says which samples of a pixel are the same
u32 SampleMaskElementBits(u32 samples, u32 fragments);

// Rounds each extent up to whole blocks and returns the product.
u64 PadExtentsToBlock(const BlockExtents& block, const BlockExtents& surface, BlockExtents* padded);

// The smallest pieces of all blocks by the logarithm of the element's bytes: 256 bytes of a picture
// and of a volume, and 1 KiB of a volume
extern const BlockExtents kPictureMicroBlocks[5], kVolumeMicroBlocks[5], kVolumeBlocks1K[5];

// The engines that describe a surface by a swizzle mode: blocks of 256 bytes to 64 KiB and more.
class SwizzleModeAddressing : public SurfAddressing {
 public:
  // --- Modes and blocks

  virtual bool UsesVolumePattern(u32 resourceType, u32 swizzleMode) const = 0;
  virtual bool UsesPlanarPattern(u32 resourceType, u32 swizzleMode) const = 0;
  virtual bool IsLayered(u32 resourceType, u32 swizzleMode) const = 0;  // slice by slice
  virtual bool IsVolumeBlocked(u32 resourceType, u32 swizzleMode) const = 0;

  u32 SwizzleModeBlockLog2(u32 swizzleMode) const;  // bytes; 0: the mode is not offered
  u32 SwizzleModeBlockBytes(u32 swizzleMode) const {
    return 1u << SwizzleModeBlockLog2(swizzleMode);
  }
  u32 ComputeBlockDims(u32 bitsPerElement, u32 fragments, u32 resourceType, u32 swizzleMode,
                       BlockExtents*) const;
  // The part of a block that small mip levels share
  BlockExtents ComputeMipTailDims(u32 resourceType, u32 swizzleMode, BlockExtents block) const;

  // --- Equations

  u32 GetEquationTable(const SwizzleEquation** table) const override;

  // Where the equation of one-sample surfaces stands in the table; -1: there is none.
  i32 FindEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2) const;
  i32 GetEquationIndex(const E13SurfaceInfoInput&, E13SurfaceInfoOutput&) const;  // also for levels

  // --- Surfaces

  virtual u32 ComputePreferredSwizzleMode(const E13PreferredModeInput&,
                                          E13PreferredModeOutput*) const = 0;
  virtual u32 CheckSwizzleMode(const E13SurfaceInfoInput&) const = 0;
  virtual u32 ComputeTiledSurfaceInfo(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*) const = 0;
  virtual u32 ComputeTiledSurfaceAddr(const E13AddrInput&, u64* address) const = 0;

  // Surfaces that are used together start at different pipes and banks, and so do their slices.
  virtual u32 ComputePipeBankXor(const E13PipeBankXorInput&) const = 0;
  virtual u32 ComputeSlicePipeBankXor(u32 swizzleMode, u32 basePipeBankXor, u32 slice) const = 0;
  virtual u64 ComputeSubresourceOffset(const E13SubresourceInput&) const = 0;

  // --- Metadata

  virtual u32 ComputeDataMetaInfo(const E13MetaSurface&, E13MetaInfo*) const = 0;
  virtual u32 ComputeDepthMetaInfo(const E13MetaSurface&, E13MetaInfo*) const = 0;
  virtual u32 ComputeMaskMetaInfo(const E13MetaSurface&, E13MetaInfo*) const = 0;
  virtual u32 ComputeDataMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                                  E13MetaAddr*) const = 0;
  virtual u32 ComputeDepthMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                                   E13MetaAddr*) const = 0;
  virtual u32 ComputeMaskMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                                  E13MetaAddr*) const = 0;

 protected:
  static constexpr u32 kMaxEquations = 320, kElementSizes = 5;
  static constexpr u32 kMaxMipLevels = 16;

  explicit SwizzleModeAddressing(const SwizzleModeTable& modes) : modes_(modes) {}

  // False: one of the fields has an unknown code, and is 0.
  bool DecodeAddrConfig(u32 addrConfig);

  void BuildEquationTable();
  virtual bool BuildEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                             SwizzleEquation*) const = 0;  // false: there is none

  bool HasMode(u32 swizzleMode, u32 descriptorBits) const {
    return swizzleMode < kSwizzleModeCount && (modes_[swizzleMode] & descriptorBits) != 0;
  }
  // Of modes whose surfaces have an XOR value of their own
  bool HasSurfaceXor(u32 swizzleMode) const {
    return HasMode(swizzleMode, ModePipeXor) && !HasMode(swizzleMode, ModeNoSurfaceXor);
  }

  // What a mode is chosen for, in elements; a sample mask is a picture of one sample.
  struct ModeRequest {
    u32 resourceType = 0, bitsPerElement = 0;
    BlockExtents extents;
    u32 samples = 1, fragments = 1, mipLevels = 1;
  };
  ModeRequest PrepareModeRequest(const E13PreferredModeInput&) const;
  static u32 RemoveLargeBlocks(u32 blocks, u32 maxAlign);

  const SwizzleModeTable& modes_;

  u32 interleaveBytes_ = 0;
  u32 pipeCountLog2_ = 0, pipeInterleaveLog2_ = 0, bankCountLog2_ = 0, fragmentLimitLog2_ = 0;
  u32 engineCountLog2_ = 0, unitsPerEngineLog2_ = 0;
  u32 varBlockLog2_ = 0;  // bytes of a variable block

 private:
  SwizzleEquation equationTable_[kMaxEquations];
  u32 equationCount_ = 0;
  i32 equationIndexTable_[2][SwizzleModeNone][kElementSizes] = {};  // from kResource2d on
};

// A level's size, never below 1
constexpr u32 GetLevelExtent(u32 base, u32 level) {
  return level < 32 && base != 0 ? ((base - 1) >> level) + 1 : 1;
}

}  // namespace roz
