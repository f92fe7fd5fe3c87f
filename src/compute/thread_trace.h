#pragma once

#include <array>
#include <memory>

#include "compute/command_queue.h"
#include "compute/knv_object.h"
#include "compute/memory_object.h"
#include "core/forward.h"
#include "gpu/commands/thread_trace_controller.h"

namespace roz {

enum KnvTraceOperation : u32 { kTraceBegin = 0, kTraceEnd = 1, kTracePause = 2, kTraceResume = 3 };

// Lets an application see how its kernels run on the shader engines: it binds a buffer for each of
// them and puts the operations into a queue, between its kernels.
class KnvThreadTrace : public KnvObject {
 public:
  static constexpr KnvKind kKind = KnvKind::ThreadTrace;
  static constexpr u32 kMaxEngines = 16;
  using Buffers = std::array<KnvRef<KnvMemObject>, kMaxEngines>;  // one for each engine

  KnvThreadTrace(KnvDevice* owner, std::unique_ptr<ThreadTraceController> traceController);
  void LeaveDevice() override;

  KnvDevice* const device;
  const std::unique_ptr<ThreadTraceController> controller;
  const u32 engineCount;
  ThreadTraceConfig config = {.mode = 1};  // can be paused

  i32 SetParameter(u32 parameter, u32 value);
  i32 GetInfo(const KnvQuery& query);
  Result Stop();
  i32 BindBuffers(u32 count, KnvMemObject* const* newBuffers, u32 bytes);

  Buffers buffers;  // of the next trace
  u32 bufferBytes = 0;
  Buffers writtenBuffers;  // of the one that the GPU runs

  // As of the last operation that was enqueued.
  bool isStarted = false, isPaused = false;
};

KnvThreadTrace* KnvCreateThreadTrace(KnvDevice* device, i32* error = nullptr);

i32 KnvEnqueueThreadTraceCommand(KnvCommandQueue* queue, KnvThreadTrace* trace, u32 operation,
                                 const KnvEventList& events = {});

}  // namespace roz
