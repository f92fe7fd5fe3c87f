#pragma once

#include <memory>

#include "compute/command_queue.h"
#include "compute/knv_object.h"
#include "core/forward.h"
#include "gpu/commands/thread_trace_controller.h"

namespace roz {

enum KnvTraceOperation : u32 { kTraceBegin = 0, kTraceEnd = 1, kTracePause = 2, kTraceResume = 3 };

// Lets an application see how its kernels run on the shader engines: it binds a buffer for each of
// them and puts the operations into a queue, between its kernels.
class KnvThreadTrace : public KnvObject {
 public:
  static constexpr u32 kMaxEngines = 16;

  KnvThreadTrace(KnvDevice* owner, std::unique_ptr<ThreadTraceController> traceController);
  ~KnvThreadTrace() override;

  KnvDevice* const device;
  const std::unique_ptr<ThreadTraceController> controller;
  const u32 engineCount;
  ThreadTraceConfig config = {.mode = 1};  // can be paused

  i32 SetParameter(u32 parameter, u32 value);
  i32 GetInfo(const KnvQuery& query);
  i32 BindBuffers(u32 count, KnvMemObject* const* newBuffers, u32 bytes);

  KnvMemObject* buffers[kMaxEngines] = {};  // held
  u32 bufferBytes = 0;

  // As of the last operation that was enqueued.
  bool isStarted = false, isPaused = false;
};

KnvThreadTrace* KnvCreateThreadTrace(KnvDevice* device, i32* error = nullptr);

i32 KnvEnqueueThreadTraceCommand(KnvCommandQueue* queue, KnvThreadTrace* trace, u32 operation,
                                 const KnvEventList& events = {});

}  // namespace roz
