#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class GpuProfiler : public RootObject {
 public:
  GpuProfiler();
  ~GpuProfiler() override;

  std::unique_ptr<GpuTimestampBuffer> timestampBuffer;
  std::unique_ptr<ThreadTraceController> traceController;
  u32 currentKernelId = 0, submissionNumber = 0;
  bool framesSeen = false;
  f64 lastSubmissionGpuSeconds = 0;
  void EnsureInitialized(VideoDevice*);
  void Shutdown(VideoDevice*);
  void BeginFrame(VideoDevice*);
  void EndFrame(VideoDevice*);  // frame: one Blt
  void BeginSubmission(VideoDevice*, bool isKernel);
  void EndSubmission(VideoDevice*);
  void AfterSubmit(VideoDevice*);
  void RecordHostTimestamp(u32 kind);  // 0 frame begins, 1 ends, 2 buffer handed over
};

}  // namespace roz
