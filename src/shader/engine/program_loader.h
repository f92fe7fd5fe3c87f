#pragma once

#include <memory>
#include <span>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "shader/engine/shader_records.h"

namespace roz {

// Puts the code of programs into GPU memory, where it stays until Release. Where the CPU doesn't
// reach that memory, code is staged in a buffer from which the GPU copies it.
class ProgramLoader {
 public:
  explicit ProgramLoader(bool stagesCode);
  ~ProgramLoader();

  Result Initialize(VideoDevice* device);
  void Release(VideoDevice* device);

  // Fills the slot, or leaves it as it is. A deferred copy waits for the next one that is not, so
  // that the programs of an operation travel together.
  Result LoadProgramCode(VideoDevice* device, std::span<const u8> code, bool defersCopy,
                         ProgramSlot* slot);
  // The program, its export variants and the two words that GetPixelTableOffset tells of.
  Result LoadPixelProgram(VideoDevice* device, const PixelStage& stage, ProgramSlot* slot);

 private:
  // Staged code that has a place in one piece; the runs lie one behind the other in the buffer.
  struct Run {
    VideoResource* block;
    u32 offset, bytes;
  };

  Result Stage(VideoDevice* device, std::span<const u8> code, const ProgramSlot& target,
               bool defersCopy);
  Result GrowStaging(VideoDevice* device, u32 bytes);
  void CopyStaged(VideoDevice* device);

  const bool stagesCode_;
  std::unique_ptr<GpuAddressHeap> heap_;
  VideoResource* staging_ = nullptr;
  u32 stagedBytes_ = 0;
  std::vector<Run> runs_;
};

// Index of the first of two words behind an uploaded pixel program and its variants: the export
// formats that the program has now, then a flag that is set while they are being changed.
u32 GetPixelTableOffset(const PixelStage& stage);

}  // namespace roz
