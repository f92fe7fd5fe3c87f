/*
 * Turns surface and metadata descriptions into swizzle modes, layouts and byte addresses through
 * the overrides of SwizzleModeAddressing. For a preferred mode, ChooseBlock picks the block size
 * first and ChooseKind then picks a kind to suit that block; CheckSwizzleMode tests a mode that
 * the caller names. Each metadata address method runs the info method of its own kind again, so
 * callers need not keep a layout, and then evaluates a pattern row through ComputeMetaAddr. The
 * metadata methods read pipe and interleave sizes held in the object, so the configuration must be
 * in place before the first query.
 */
#pragma once

#include "addressing/swizzling/swizzle_mode_addressing.h"
#include "addressing/tables/swizzle_pattern_table.h"

namespace roz {

// GPU families 143 and 146, whose blocks follow the swizzle pattern tables.
class Engine13Addressing final : public SwizzleModeAddressing {
 public:
  Engine13Addressing() : SwizzleModeAddressing(kSwizzleModes143) {}

  u64 ComputeMaxAlignment() const override;

  bool UsesVolumePattern(u32 resourceType, u32 swizzleMode) const override;
  bool UsesPlanarPattern(u32 resourceType, u32 swizzleMode) const override;
  bool IsLayered(u32 resourceType, u32 swizzleMode) const override;
  bool IsVolumeBlocked(u32 resourceType, u32 swizzleMode) const override;

  // How the elements of a block are ordered; empty for combinations that don't exist.
  SwizzlePattern SelectPatternRow(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                                  u32 samples) const;

  u32 ComputePreferredSwizzleMode(const E13PreferredModeInput&,
                                  E13PreferredModeOutput*) const override;
  u32 CheckSwizzleMode(const E13SurfaceInfoInput&) const override;
  u32 ComputeTiledSurfaceInfo(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*) const override;
  u32 ComputeTiledSurfaceAddr(const E13AddrInput&, u64* address) const override;
  u32 ComputePipeBankXor(const E13PipeBankXorInput&) const override;
  u32 ComputeSlicePipeBankXor(u32 swizzleMode, u32 basePipeBankXor, u32 slice) const override;
  u64 ComputeSubresourceOffset(const E13SubresourceInput&) const override;

  enum class MetaKind { Data, Depth, Mask };
  // Writes the extents that one metadata block covers and returns the size of the block itself;
  // the info methods multiply that size by the number of blocks.
  u32 ComputeMetaBlockDims(MetaKind, u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                           u32 sampleLog2, bool isPipeAligned, BlockExtents*) const;  // its bytes
  u32 ComputeDataMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeDepthMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeMaskMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeDataMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                          E13MetaAddr*) const override;
  u32 ComputeDepthMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                           E13MetaAddr*) const override;
  u32 ComputeMaskMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                          E13MetaAddr*) const override;

 private:
  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;

  // Null means that the combination has no table, and CheckSwizzleMode refuses a mode on that
  // ground.
  const SwizzlePatternTable* SelectPatternTable(u32 resourceType, u32 swizzleMode,
                                                u32 samples) const;
  bool BuildEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                     SwizzleEquation*) const override;
  void ConvertPatternToEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                                SwizzlePattern, SwizzleEquation*) const;

  // The set must not be empty; a set of one block comes back unchanged.
  u32 ChooseBlock(const ModeRequest&, const E13PreferredModeInput&, u32 blocks) const;
  // Writes the set of usable kinds to the last argument and returns one member of that set.
  u32 ChooseKind(const ModeRequest&, const E13PreferredModeInput&, u32 block, u32* allowed) const;

  u32 ComputeRowLayout(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*, E13MipInfo*) const;
  u32 ComputeBlockLayout(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*, E13MipInfo*) const;
  bool PlaceTailLevels(const E13SurfaceInfoInput&, const E13SurfaceInfoOutput&, BlockExtents tail,
                       E13MipInfo*) const;
  u32 ComputeSecondImage(const E13SurfaceInfoInput&, u32 blockHeight, u32* heightFactor,
                         u32* swizzle) const;
  u32 GetPipeXorBits(u32 swizzleMode) const;

  // Reads block and metaBlockBytes from the output, so both must be filled in before the call.
  void LayOutMetaLevels(const E13MetaSurface&, E13MetaInfo*) const;
  E13MetaAddr ComputeMetaAddr(SwizzlePattern, const E13MetaInfo&, const E13MetaPosition&,
                              u32 pipeXor) const;
};

}  // namespace roz
