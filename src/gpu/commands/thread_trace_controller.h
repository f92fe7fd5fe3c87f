#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// What a trace records. Clients of the compute dispatcher pass it as eleven words.
struct ThreadTraceConfig {
  u32 targetCu = 0, targetSh = 0;  // compute unit and shader array
  u32 mode = 0;                    // not 0: events start and stop the trace, so it can pause
  u32 maskSelect = 15, reserved4 = 0, maskUpper = 65535, selectLow = 65535, selectHigh = 255,
      halfMask = 65535, counterControl = 31, reserved10 = 65535;
};
static_assert(sizeof(ThreadTraceConfig) == 44);

struct ThreadTracePerfCounter {
  u32 counterId = 0, highSelect = 0, counterMask = 15;
  bool enabled = false;
};

// Records what the shader engines run into buffers, one for each engine, with markers that tell
// which work a part of the trace belongs to. Results are 1 for done, 0 for refused.
class ThreadTraceController : public RootObject {
 public:
  explicit ThreadTraceController(const Gpu&);
  ~ThreadTraceController() override;

  // Takes what the GPU tells at the end of a trace.
  Result CreateStatusBuffer(VideoDevice* device);
  void ReleaseStatusBuffer(VideoDevice* device);

  // Before the start.
  ThreadTraceConfig config;
  Result Configure(VideoDevice* device, const ThreadTraceConfig& wanted);
  ThreadTracePerfCounter perfCounters[16];
  Result AddPerfCounter(u32 counterId, u32 index);  // tells whether the GPU has the counter

  u32 state = 0;  // 1 tracing, 2 paused
  Result Start(VideoDevice* device, std::span<SurfaceBase* const> buffers, u32 bytes);
  Result Pause(VideoDevice* device);
  Result Resume(VideoDevice* device);
  Result Stop(VideoDevice* device);
  Result InsertMarker(VideoDevice* device, u32 marker);  // kind << 28 | value

  // After it: how many bytes an engine has written.
  u32 ReadWritePointer(VideoDevice* device, u32 engine);

  u32 GetEngineCount(VideoDevice* device) const;
  u32 GetArrayCount(VideoDevice* device) const;

 private:
  struct Registers;
  class OpenBatch;

  bool IsValid(VideoDevice* device, const ThreadTraceConfig& wanted) const;
  Registers GetRegisters() const;
  void Write(VideoDevice* device, u32 reg, u32 value);
  void WriteEvent(VideoDevice* device, u32 event);
  void SelectEngine(VideoDevice* device, u32 engine);
  void SelectAllEngines(VideoDevice* device);
  void ProgramBuffers(VideoDevice* device, std::span<SurfaceBase* const> buffers, u32 bytes);
  void SelectCounters(VideoDevice* device);
  void StartRecording(VideoDevice* device);
  void StopRecording(VideoDevice* device);

  const bool is110_;
  bool hasCounters_ = false;
  VideoResource* statusBuffer_ = nullptr;  // three words for each engine

  // Of the trace in progress, whose configuration may have changed since.
  u32 controlWord_ = 0;
  bool usesEvents_ = false;
};

}  // namespace roz
