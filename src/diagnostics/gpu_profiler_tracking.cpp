/*
 * Marks where frames, submissions and filters begin and end, with host times, GPU timestamps and
 * thread traces. A trace spans either a frame, started by BeginFrame and stopped and dumped by
 * EndFrame, or one submission, started by BeginSubmission, stopped by EndSubmission and dumped by
 * AfterSubmit. The settings, framesSeen and frameNumber_ are looked at anew in each call to decide
 * which applies. Begin and end calls must come in pairs, because the end of a submission moves the
 * timestamp ring on and clears currentKernelId. The records gathered here leave through
 * ReportPerformance, which BeginFrame calls.
 */
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/counter_log.h"
#include "diagnostics/gpu_profiler.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/thread_trace_controller.h"
#include "platform/os.h"
#include "shader/engine/shader_engine.h"

namespace roz {

namespace {

// Values of the setting that switches traces on.
constexpr u32 kTraceSubmissions = 1, kTraceFrames = 2;

u32 GetTraceMode(const VideoDevice* device) {
  return device->GetSettingValue(kSetting_EnableThreadTracing);
}

}  // namespace

// --- Traces

bool GpuProfiler::IsTracing(VideoDevice* device) const {
  // Mark uses traceController without a null test, so its callers depend on this one or on their
  // own.
  return traceController != nullptr && GetTraceMode(device) != 0;
}

// The window is half open: with start 10 and count 2, frames 10 and 11 are in it and 12 is not.
// Before the first BeginFrame there is no frame to compare, so everything counts as inside.
bool GpuProfiler::IsInWindow(VideoDevice* device) const {
  const u32 start = device->GetSettingValue(kSetting_ThreadTracingFrameStart);
  const u32 count = device->GetSettingValue(kSetting_ThreadTracingFrameCount);
  return !framesSeen || (frameNumber_ >= start && frameNumber_ < start + count);
}

// Until the first frame there are only submissions.
bool GpuProfiler::TracesFrames(VideoDevice* device) const {
  // With kTraceFrames set, work submitted before the first BeginFrame also gets false here and is
  // therefore traced one submission at a time.
  return framesSeen && GetTraceMode(device) != kTraceSubmissions;
}

// Space is asked for the whole set of engines before the first Take, so a trace has one surface
// for each engine or does not start. When the controller refuses, the same number of surfaces is
// dropped again.
void GpuProfiler::StartTrace(VideoDevice* device) {
  if (shaderEngineCount_ == 0 || !traceBuffers_.HasSpace(shaderEngineCount_)) return;
  SurfaceBase* surfaces[kMaxEngines];
  for (u32 i = 0; i < shaderEngineCount_; ++i) surfaces[i] = traceBuffers_.Take();
  if (traceController->Start(device, {surfaces, shaderEngineCount_},
                             traceBuffers_.GetBufferBytes()) != kResultOk) {
    traceBuffers_.Drop(device, shaderEngineCount_);
  }
}

void GpuProfiler::Mark(VideoDevice* device, TraceMarker marker, u32 value) {
  traceController->InsertMarker(device, MakeTraceMarker(marker, value));
}

void GpuProfiler::MarkStart(VideoDevice* device) {
  // Cleared even if the clocks cannot be read, so the marker is tried once for each time the flag
  // is set.
  startMarkerPending_ = false;
  u32 engine = 0, memory = 0;
  if (device->shell->platform->GetCachedClocks(device, &engine, &memory) == kResultOk) {
    Mark(device, TraceMarker::Start, engine);
  }
}

// --- Frames

void GpuProfiler::BeginFrame(VideoDevice* device) {
  EnsureInitialized(device);
  // Recorded before the report is built, so the start of this frame is already part of it.
  RecordHostTimestamp(kHostFrameBegins);
  ReportPerformance(device);
  framesSeen = true;
  startMarkerPending_ = true;
  if (counterLogger != nullptr) counterLogger->WriteSample(kCounterFrames);
  if (traceController == nullptr) return;
  ReapTraceDumps(device);
  if (GetTraceMode(device) == kTraceFrames && IsInWindow(device)) StartTrace(device);
}

void GpuProfiler::EndFrame(VideoDevice* device) {
  if (traceController != nullptr) {
    ReapTraceDumps(device);
    if (GetTraceMode(device) == kTraceFrames && framesSeen && IsInWindow(device)) {
      traceController->Stop(device);
      DumpTrace(device);
    }
  }
  RecordHostTimestamp(kHostFrameEnds);
  // Must stay last: the window test and the host record above need the same number that BeginFrame
  // used, or a trace started in the window's last frame would not be stopped.
  ++frameNumber_;
}

void GpuProfiler::RecordHostTimestamp(u32 kind) {
  // ReportPerformance empties the list and does nothing without a client, so without one nothing
  // is gathered. The limit bounds what can pile up between two reports.
  if (rpcClient_ == nullptr || hostRecords_.size() >= kMaxRecords) return;
  hostRecords_.push_back({frameNumber_, submissionNumber, kind, os::GetCounter()});
}

// --- Submissions

// A setting may choose shaders, unless a chosen filter is being traced whole.
bool GpuProfiler::IsChosenByShader(ReportSlot slot) const {
  return traceFilter_ != nullptr && slot < ThreadTraceFilterList::kSlotCount &&
         traceFilter_->openDepth == 0;
}

void GpuProfiler::BeginSubmission(VideoDevice* device, bool isKernel) {
  if (!isKernel && currentKernelId != 0) ROZ_LOG(kLogTimestamps);
  const ReportSlot slot = isKernel ? FindKernelSlot(currentKernelId)
                                   : FindOperationSlot(device->shaderEngine->currentOperation);
  if (timestampBuffer != nullptr) {
    if (rpcClient_ != nullptr && submissions_.size() < kMaxRecords) {
      // Taken before WriteBegin and WriteEnd, while wrapCount and writeIndex still name the slot
      // that this submission will use. The two zeros are its times, filled in by
      // TakeSubmissionTimes. When the list is full the clocks are still written, as AfterSubmit
      // reads them too.
      submissions_.push_back({frameNumber_, submissionNumber, slot, timestampBuffer->wrapCount,
                              timestampBuffer->writeIndex, 0, 0});
    }
    timestampBuffer->WriteBegin(device);
  }

  if (!IsTracing(device) || !IsInWindow(device)) return;
  // A trace for each submission needs its start marker each time. In frame mode BeginFrame has set
  // the flag, so the first traced submission of the frame writes the marker and later ones do not.
  if (!TracesFrames(device)) {
    ReapTraceDumps(device);
    StartTrace(device);
    startMarkerPending_ = true;
  }
  if (startMarkerPending_) MarkStart(device);
  if (IsChosenByShader(slot)) {
    if (traceFilter_->HasSlot(slot)) {
      traceController->Resume(device);
    } else {
      traceController->Pause(device);
    }
  }
  Mark(device, TraceMarker::SubmissionBegin, slot);
}

void GpuProfiler::EndSubmission(VideoDevice* device) {
  if (timestampBuffer != nullptr) timestampBuffer->WriteEnd(device);
  if (IsTracing(device) && IsInWindow(device)) {
    // The caller does not say again whether this was a kernel, so currentKernelId decides. It is
    // cleared below, or the next operation would end under this kernel's slot.
    const ReportSlot slot = currentKernelId != 0
                                ? FindKernelSlot(currentKernelId)
                                : FindOperationSlot(device->shaderEngine->currentOperation);
    // Goes in before the pause, just as SubmissionBegin follows the resume, so that both markers
    // lie in the stretch that is being traced.
    Mark(device, TraceMarker::SubmissionEnd, slot);
    if (IsChosenByShader(slot)) traceController->Pause(device);
    if (!TracesFrames(device)) traceController->Stop(device);
  }
  currentKernelId = 0;
}

void GpuProfiler::AfterSubmit(VideoDevice* device) {
  if (device->GetSettingValue(kSetting_SubmitOnDraw) == 1) {
    device->GetWriter(kEngineMain)->FinishFrame(device);
    if (timestampBuffer != nullptr) {
      const GpuTimestampBuffer& buffer = *timestampBuffer;
      // WriteEnd has already moved on, so the last used slot is the one before writeIndex. Right
      // after a wrap writeIndex is 0 and the slot is capacity - 1, which is 8191 for a ring of
      // 8192.
      const u32 last = (buffer.writeIndex != 0 ? buffer.writeIndex : buffer.capacity) - 1;
      buffer.WaitForValue(last);
      lastSubmissionGpuSeconds =
          GpuTicksToSeconds(device, buffer.slots[last].end - buffer.slots[last].begin);
    }
  }
  if (traceController == nullptr) return;
  ReapTraceDumps(device);
  if (IsTracing(device) && !TracesFrames(device) && IsInWindow(device)) DumpTrace(device);
}

// --- Filters

void GpuProfiler::BeginFilter(VideoDevice* device, u32 filter) {
  if (traceController == nullptr || GetTraceMode(device) != kTraceFrames || !framesSeen) return;
  if (traceFilter_ != nullptr) {
    ThreadTraceFilterList& chosen = *traceFilter_;
    if (!chosen.HasFilter(filter)) {
      if (chosen.openDepth == 0) traceController->Pause(device);
    } else if (chosen.openDepth == 0) {
      traceController->Resume(device);
      chosen.openFilter = filter;
      chosen.openDepth = 1;
    } else if (chosen.openFilter == filter) {
      ++chosen.openDepth;
    }
  }
  Mark(device, TraceMarker::FilterBegin, filter);
}

void GpuProfiler::EndFilter(VideoDevice* device, u32 filter) {
  if (filter >= ThreadTraceFilterList::kFilterCount) ROZ_LOG(kLogTimestamps);
  if (traceController == nullptr || GetTraceMode(device) != kTraceFrames || !framesSeen) return;
  Mark(device, TraceMarker::FilterEnd, filter);
  // HasFilter is asked only for numbers below kFilterCount; larger ones have left their marker and
  // end here.
  if (traceFilter_ == nullptr || filter >= ThreadTraceFilterList::kFilterCount) return;
  ThreadTraceFilterList& chosen = *traceFilter_;
  if (chosen.HasFilter(filter)) {
    // The end of another chosen filter nested in the open one must not close it.
    if (chosen.openDepth == 0 || chosen.openFilter != filter) return;
    if (--chosen.openDepth == 0) traceController->Pause(device);
  } else if (chosen.openDepth == 0) {
    traceController->Pause(device);
  }
}

void GpuProfiler::MarkBlt(VideoDevice* device, TraceMarker marker) {
  if (IsTracing(device) && IsInWindow(device)) Mark(device, marker, 0);
}

}  // namespace roz
