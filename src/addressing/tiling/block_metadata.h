#pragma once

#include "addressing/tiling/addressed_surface.h"
#include "addressing/tiling/pipe_table.h"

namespace roz {

// Metadata surfaces hold an entry for each 8 x 8 tile of another surface. They are padded to blocks
// that fill `bytes` in every pipe.
struct MetaBlock {
  u32 width = 0, height = 0;  // elements of the other surface
};

MetaBlock ComputeMetaAlignDefault(u32 bitsPerTile, u32 bytes, u32 pipes);

struct MetaExtents {
  u32 pitch = 0, height = 0;  // elements of the other surface
  u64 sliceBytes = 0;
};

// Of 4-bit entries: as many rows of blocks as fill `baseAlign` bytes, a power of two
MetaExtents ComputeNibbleMetaInfo(u32 pitch, u32 height, const MetaBlock&, u32 baseAlign);

struct BlockMetaSurface {
  u32 bitsPerTile = 4;         // 4: a mask, whose entries come in pairs
  bool hasClassAlign = false;  // padded as the GPU wants it for its texture units; masks never are
  u32 pitch = 0, height = 0;   // elements of the other surface
};

// Where the entries lie on engines 6 and 8: block after block, each spread over the pipes
class BlockMetadata {
 public:
  BlockMetadata(const PipeBits& pipeBits, u32 pipes, u32 interleaveBytes, u32 maxSliceTiles,
                bool alignsSlices)
      : pipeBits_(pipeBits),
        pipes_(pipes),
        interleaveBytes_(interleaveBytes),
        maxSliceTiles_(maxSliceTiles),
        alignsSlices_(alignsSlices) {}

  // The size of a mask; too small and too large ones are refused.
  u32 ComputeMaskInfo(u32 pitch, u32 height, bool hasClassAlign, u32 banks, MetaBlock*,
                      MetaExtents*) const;

  // False: there can't be such a surface.
  bool ComputeAddrFromCoord(const BlockMetaSurface&, const ElementCoord&, ElementAddr*) const;
  bool ComputeCoordFromAddr(const BlockMetaSurface&, const ElementAddr&, ElementCoord*) const;

 private:
  struct Layout;

  MetaBlock GetClassBlock(u32 bitsPerTile) const { return {4096 / bitsPerTile, pipes_ * 8}; }
  bool Describe(const BlockMetaSurface&, Layout*) const;

  PipeBits pipeBits_;
  u32 pipes_, interleaveBytes_, maxSliceTiles_;
  bool alignsSlices_;
};

}  // namespace roz
