#pragma once

#include <memory>

#include "core/device/device_context.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Writes words into the command space of a device context; base of CommandWriter only.
//
// Begin opens a batch, the first word written reserves its space, Flush gives the words to the
// host. FinishFrame returns the space, once a frame.
class CommandBatch : public RootObject {
 public:
  explicit CommandBatch(std::unique_ptr<DeviceContext> context);
  ~CommandBatch() override;

  std::unique_ptr<DeviceContext> context;
  std::unique_ptr<RecycledBufferList> buffers;  // for constants; the main engine's writer has one

  // A batch.
  void Begin(u32 words, bool preamble);
  void Flush();
  void Reset();            // drops what was written
  bool isCompute = false;  // compute work; Begin clears it
  u32 reserveWords = 0;    // of the open batch, else 0

  // Writing. Every packet begins with Reserve, which reserves the space once for each batch.
  Result Reserve(VideoDevice* device);
  // Reserve, then whether so many words fit: ask before you register their patches.
  bool MakeRoom(VideoDevice* device, u32 words);
  void WriteWords(VideoDevice* device, const u32* words, u32 count);  // all or, without room, none
  void AddIdPatch(VideoDevice* device, u32 value);

  // Constants for the next draw, in the current buffer. 0: they don't fit.
  Result AcquireBuffer(VideoDevice* device);
  Result StoreBufferEntries(VideoDevice* device, const IndexedEntry* pixel, u32 pixelCount,
                            const IndexedEntry* vertex, u32 vertexCount);

  // The end of a frame: job tags, then the space goes back. Does nothing inside a batch that has
  // reserved space.
  void FinishFrame(VideoDevice* device);
  u32 jobRecord[18] = {};      // words 4 to 11: one bit for each shader operation below 256
  void SetJobTagBit(u32 bit);  // below 50

 protected:
  virtual void WriteFramePreamble(VideoDevice* device) = 0;

 private:
  bool HasRoom(u32 words) const;
  void CloseBatch();
  void ClearJobTags();

  bool isReserved_ = false;
  Result reserveResult_ = 0;  // of this batch, once isReserved_
  bool writesPreamble_ = true;
  u32 preambleWords_[2] = {1000, 1000};  // the last one's length; [1]: of compute work
  u32 jobTagBits_[2] = {};
};

}  // namespace roz
