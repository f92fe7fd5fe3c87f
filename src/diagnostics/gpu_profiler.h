#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "diagnostics/report_slots.h"
#include "diagnostics/thread_trace.h"

namespace roz {

class CounterCsvLogger;
class JsonRpcClient;
class JsonWriter;

enum HostTimestampKind : u32 {
  kHostFrameBegins = 0,
  kHostFrameEnds = 1,
  kHostCommandsHandedOver = 2
};

// Diagnostics of one device: times of all GPU work and, if the settings ask for them, counters,
// reports to a monitor program and traces of the shader engines. The settings switch all of it; by
// default only the times are taken. No locks: the calls come from whoever drives the device.
class GpuProfiler : public RootObject {
 public:
  GpuProfiler();
  ~GpuProfiler() override;

  void EnsureInitialized(VideoDevice* device);  // cheap once all is set up
  void Shutdown(VideoDevice* device);

  // A frame is one Blt.
  void BeginFrame(VideoDevice* device);
  void EndFrame(VideoDevice* device);
  bool framesSeen = false;

  // A submission is one pass. Begin and End stand around its commands, AfterSubmit behind the
  // release of the device.
  void BeginSubmission(VideoDevice* device, bool isKernel);
  void EndSubmission(VideoDevice* device);
  void AfterSubmit(VideoDevice* device);
  u32 currentKernelId = 0;           // of the kernel that comes next; 0: a shader operation
  u32 submissionNumber = 0;          // command buffers handed over
  f64 lastSubmissionGpuSeconds = 0;  // while each pass is submitted by itself

  // Through FilterProfileScope and BltProfileScope.
  void BeginFilter(VideoDevice* device, u32 filter);
  void EndFilter(VideoDevice* device, u32 filter);
  void MarkBlt(VideoDevice* device, TraceMarker marker);

  void RecordHostTimestamp(u32 kind);

  std::unique_ptr<GpuTimestampBuffer> timestampBuffer;
  std::unique_ptr<ThreadTraceController> traceController;
  std::unique_ptr<CounterCsvLogger> counterLogger;

 private:
  static constexpr u32 kMaxRecords = 1024, kMaxEngines = 4;

  struct SubmissionRecord {
    u32 frame, submission;
    ReportSlot slot;
    u32 wrap, index;  // in the timestamp buffer
    f64 begin, end;   // seconds, once the report has them
  };
  struct HostRecord {
    u32 frame, submission, kind;
    u64 ticks;
  };
  struct DumpJob;

  Result Initialize(VideoDevice* device);
  Result CreateCounterLogger(VideoDevice* device);
  void ConnectMonitor(VideoDevice* device);
  Result CreateTimestampBuffer(VideoDevice* device);

  // Traces.
  Result SetUpTraces(VideoDevice* device);
  Result ConfigureTraces(VideoDevice* device);
  Result ConnectTraceHost(VideoDevice* device);
  Result CreateTraceBuffers(VideoDevice* device);
  void ReleaseTraces(VideoDevice* device);
  bool IsTracing(VideoDevice* device) const;
  bool IsInWindow(VideoDevice* device) const;
  bool TracesFrames(VideoDevice* device) const;  // else each submission by itself
  void StartTrace(VideoDevice* device);
  void Mark(VideoDevice* device, TraceMarker marker, u32 value);
  void MarkStart(VideoDevice* device);
  bool IsChosenByShader(ReportSlot slot) const;

  // In thread_trace_dump.cpp.
  Result DumpTrace(VideoDevice* device);
  Result BorrowSections(VideoDevice* device, DumpJob& job);
  void ReapTraceDumps(VideoDevice* device);
  static RozQueues* GetDumpQueues(VideoDevice* device);

  // In performance_report.cpp.
  void ReportPerformance(VideoDevice* device);
  u32 TakeSubmissionTimes(VideoDevice* device);
  void WriteMemoryUsage(VideoDevice* device, JsonWriter& writer);
  void WriteHostRecords(JsonWriter& writer);
  void WriteSubmissions(JsonWriter& writer, u32 count);
  void WriteClocks(VideoDevice* device, JsonWriter& writer);
  f64 GetGpuTime(VideoDevice* device, u64 ticks);

  u32 frameNumber_ = 0;

  // For the report; without a client nothing is recorded.
  std::unique_ptr<DebugMonitorConnection> monitor_;
  std::unique_ptr<JsonRpcClient> rpcClient_;
  std::vector<SubmissionRecord> submissions_;
  std::vector<HostRecord> hostRecords_;
  u64 gpuTimeOrigin_ = 0, hostTimeOrigin_ = 0;  // 0 until the first report
  bool countsClocks_ = false;

  bool startMarkerPending_ = true;
  u32 shaderEngineCount_ = 0;
  ThreadTraceBufferRing traceBuffers_;
  std::unique_ptr<ThreadTraceFilterList> traceFilter_;
  std::unique_ptr<Socket> traceHost_;
  const char* traceFolder_ = nullptr;
  u64 traceTimeMs_ = 0;                            // of the last one
  std::deque<std::shared_ptr<DumpJob>> dumpJobs_;  // oldest first
};

}  // namespace roz
