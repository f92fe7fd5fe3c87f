#pragma once

#include "encode/pipeline/encode_object_array.h"

namespace roz {

class LegacyHevcChannel;
class LegacyHevcEncoder;

// A piece of what the older encoder gives the application. The bytes stay until the next piece is
// asked for.
struct LegacyHevcOutputPiece {
  u32 taskId = 0;
  const u8* data = nullptr;
  u32 size = 0;
  bool isFirst = false, isLast = false;
  u32 isValid = 0;

  i32 longTermIndex = -1;  // that the picture was given
  u32 longTermUsed = 0;    // 16 bits: the one that it refers to
  u32 encodingTime = 0;    // microseconds
  u32 frameFlag = 0;
};

// One picture on its way through the older encoder.
class LegacyHevcTask : public RootObject {
 public:
  u32 id = 0;
};

// Where they come from, and where they go when they are done.
class LegacyHevcTaskPool {
 public:
  // The context buffer is the session's, for the firmware.
  LegacyHevcTaskPool(const LegacyHevcChannel& channel, const LegacyHevcEncoder& encoder,
                     VideoResource* contextBuffer);

  LegacyHevcTask* AcquireTask();  // null: out of memory
  void Put(LegacyHevcTask* task);

 private:
  EncodeObjectArray<LegacyHevcTask> idle_;
  u32 nextId_ = 1;
};

}  // namespace roz
