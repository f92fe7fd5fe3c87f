#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

Result FillPassConstants(VideoDevice*, VideoResource* block, u32 width, u32 height, u32 blockWidth,
                         u32 blockHeight);  // the lock's result

Result WriteDispatchHeader(VideoDevice*, VideoResource* block, u32 width, u32 height);

void ClearPassSurfaceMemory(VideoResource* locked);

void WriteTexCoordEntry(VideoResource* locked, u32 firstRegister, u32 width, u32 height);

// Blocks that passes with a grid read.
class PassConstantBlocks {
 public:
  explicit PassConstantBlocks(VideoDevice*);
  ~PassConstantBlocks();
  PassConstantBlocks(const PassConstantBlocks&) = delete;
  VideoResource* blocks[4] = {};
};  // of one run

}  // namespace roz
