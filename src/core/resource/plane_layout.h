#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// Where and how an allocation holds a picture, as its host tells: what VideoResource lays out the
// planes from.
struct AllocationLayout {
  u32 pitch = 0;             // bytes
  u32 rows = 0;              // 0: the picture's height
  u32 chromaPitch = 0;       // 0: the first plane's
  u32 chromaRows = 0;        // 0: half the first plane's
  u64 chromaOffset = 0;      // 0: behind the last row of the first plane
  bool isTiledNv12 = false;  // NV12Tiled lies as told here; else SurfaceLayout says how

  u32 tileModeIndex = 0, swizzleMode = 0;
  u32 tilingConfigWord = 0, chromaTilingConfigWord = 0;
  u32 tileIndex = 0, swizzleValue = 0;

  const AllocationHandles* allocation = nullptr;
  u64 gpuAddress = 0;
};

}  // namespace roz
