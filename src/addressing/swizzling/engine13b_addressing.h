#pragma once

#include <string_view>

#include "addressing/swizzling/address_bit_equation.h"
#include "addressing/swizzling/swizzle_mode_addressing.h"

namespace roz {

// GPU families 141 and 142, whose blocks follow rules of interleaved and folded coordinate bits.
class Engine13AddressingB final : public SwizzleModeAddressing {
 public:
  Engine13AddressingB() : SwizzleModeAddressing(kSwizzleModes141) {}

  u64 ComputeMaxAlignment() const override;
  u32 GetModeBaseAlignment(u32 swizzleMode) const;

  bool UsesVolumePattern(u32 resourceType, u32 swizzleMode) const override;
  bool UsesPlanarPattern(u32 resourceType, u32 swizzleMode) const override;
  bool IsLayered(u32 resourceType, u32 swizzleMode) const override;
  bool IsVolumeBlocked(u32 resourceType, u32 swizzleMode) const override;

  bool IsEquationSupported(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2) const;

  u32 ComputePreferredSwizzleMode(const E13PreferredModeInput&,
                                  E13PreferredModeOutput*) const override;
  u32 CheckSwizzleMode(const E13SurfaceInfoInput&) const override;
  u32 ComputeTiledSurfaceInfo(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*) const override;
  u32 ComputeTiledSurfaceAddr(const E13AddrInput&, u64* address) const override;
  u32 ComputePipeBankXor(const E13PipeBankXorInput&) const override;
  u32 ComputeSlicePipeBankXor(u32 swizzleMode, u32 basePipeBankXor, u32 slice) const override;
  u64 ComputeSubresourceOffset(const E13SubresourceInput&) const override;

  u32 ComputeDataMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeDepthMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeMaskMetaInfo(const E13MetaSurface&, E13MetaInfo*) const override;
  u32 ComputeDataMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                          E13MetaAddr*) const override;
  u32 ComputeDepthMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                           E13MetaAddr*) const override;
  u32 ComputeMaskMetaAddr(const E13MetaSurface&, const E13MetaPosition&, u32 pipeXor,
                          E13MetaAddr*) const override;
  u32 ComputeDataMetaCoord(const E13MetaSurface&, u64 address, u32 pipeXor, E13MetaPosition*) const;

 private:
  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;

  // The offset bits of a block that carry pipe and bank, above the bytes of a pipe's share
  struct XorFields {
    u32 pipeBits = 0, bankBits = 0;
  };
  XorFields GetXorFields(u32 swizzleMode) const;

  // --- Equations
  bool BuildEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                     SwizzleEquation*) const override;
  // The first bits of a block, in the notation "X0X1Y0": 256 bytes of a picture, 1 KiB of a volume
  std::string_view GetPictureOrder(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2) const;
  std::string_view GetVolumeOrder(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2) const;
  u32 ComputeBlock256Equation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                              SwizzleEquation*) const;
  u32 ComputeThinEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                          SwizzleEquation*) const;
  u32 ComputeThickEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                           SwizzleEquation*) const;

  // --- Mip levels
  enum class ChainDirection { Down, Right, Deeper };
  struct MipOrigin {
    u32 x = 0, y = 0, z = 0;  // blocks
    u32 tailOffset = 0;       // bytes
    bool isInvalid = false;   // no place in the tail
  };
  ChainDirection GetMipChainDirection(u32 resourceType, u32 swizzleMode,
                                      const BlockExtents& blocks) const;
  // Blocks from the place of the level before to this one's: the first and the third go on along
  // the chain, the others beside their predecessors.
  static BlockExtents GetMipChainStep(ChainDirection, u32 level, const BlockExtents& previous);
  u32 ComputeMipLevels(const E13SurfaceInfoInput&, const E13SurfaceInfoOutput&,
                       E13MipInfo* levels) const;
  MipOrigin GetMipOrigin(const E13SurfaceInfoInput&, const BlockExtents& block, u32 level) const;
  u32 ComputeSecondImage(const E13SurfaceInfoInput&, E13SurfaceInfoOutput*, u32* heightAlign) const;

  // --- Elements in a block
  u64 GetPictureOffset(const E13AddrInput&) const;
  u64 GetVolumeOffset(const E13AddrInput&) const;
  bool FoldPipesAndBanks(const E13AddrInput&, u64* offset) const;
  u32 GetSliceXor(u32 slice, const XorFields&) const;

  // --- Choice of a mode
  struct ModeChoice;
  bool IsDisplayable(u32 swizzleMode, u32 bitsPerElement) const;
  u32 DescribeChoice(const ModeRequest&, const E13PreferredModeInput&, ModeChoice*) const;
  u32 DropWastefulBlocks(const ModeRequest&, const E13PreferredModeInput&, u32 blocks) const;

  // --- Metadata
  u32 MetaXorBits(u32 flags, u32 swizzleMode) const;
  u32 CountMetaUnits(u32 flags) const;
  void LayOutMetaLevels(const E13MetaSurface&, E13MetaInfo*) const;
  // Entries of 4 x 2^entryLog2 bits for each `tile` of the surface
  AddrEquation BuildMetaEquation(const E13MetaSurface&, const E13MetaInfo&,
                                 const BlockExtents& tile, u32 entryLog2) const;
  AddrEquation BuildDataMetaEquation(const E13MetaSurface&, const E13MetaInfo&) const;
  E13MetaAddr ComputeMetaAddr(const E13MetaSurface&, const E13MetaInfo&, const AddrEquation&,
                              const E13MetaPosition&, u32 pipeXor) const;

  // Early revisions align to whole blocks and display other modes.
  bool isEarly141_ = false, isEarly142_ = false;
};

}  // namespace roz
