#pragma once

#include <memory>

#include "core/device/device_context.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Command space of a frame; base of CommandWriter only.
class ProcessingNode : public RootObject {
 public:
  ~ProcessingNode() override;

  explicit ProcessingNode(std::unique_ptr<DeviceContext>);
  std::unique_ptr<DeviceContext> context;
  std::unique_ptr<RecycledBufferList> buffers;
  bool skipTrailer = false;  // compute work
  u32 jobRecord[18] = {},
      reserveWords = 0;  // words 4 to 11: one bit for each shader operation below 256
  void Initialize(u32 words, bool preamble);  // opens a batch
  void Flush();
  void Reset();                            // commits, drops it
  void FinishFrame(VideoDevice*);          // hands over; nothing inside a batch
  Result ProcessTree(VideoDevice*);        // reserves space; in every packet operation
  bool MakeRoom(VideoDevice*, u32 words);  // ProcessTree, then whether a packet of so many words
                                           // fits; ask before you register its patches
  void WriteWords(VideoDevice*, const u32* words, u32 count);
  void AddIdPatch(VideoDevice*, u32 value);
  Result AcquireBuffer(VideoDevice*);
  Result StoreBufferEntries(VideoDevice*, const IndexedEntry* pixel, u32 pixelCount,
                            const IndexedEntry* vertex, u32 vertexCount);
  void SetJobTagBit(u32 bit);  // below 50
 protected:
  virtual void WriteFramePreamble(VideoDevice*) = 0;
};

}  // namespace roz
