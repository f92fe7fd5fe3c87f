#pragma once

#include <memory>

#include "capability/model/cap_model.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A shader as one class of GPUs runs it
struct CapShaderRef {
  const CapModelShader* shader = nullptr;
  f32 aluEfficiency = 1, memoryEfficiency = 1;
};

// Cycles of the engine and of the memory, and bytes that stay allocated
struct CapWork {
  f32 engine = 0, memory = 0, bytes = 0;
  CapWork& operator+=(const CapWork& other);
};

struct DisplaySnapshot {
  struct Display {
    u32 width = 0, height = 0, refreshRate = 0, bitsPerPixel = 0;
    u32 GetArea() const { return width * height; }
  };

  // Without any, pictures are worth as much as on a plain one. Fails when one can't be asked for.
  Result Fill(const PlatformInfoProvider&);

  Display displays[6];
  u32 displayCount = 0, largestDisplay = 0;
  u32 displayArea = 0, desktopSize = 0;  // pixels
  bool isSpanning = false;               // one display shows a part of the desktop
  bool hasMultiDisplaySurface = false;
};

// What shaders and memory traffic cost on the device as it is now. All times are in seconds,
// infinite when a clock is 0.
class CapEvalContext : public RootObject {
 public:
  explicit CapEvalContext(const Gpu&);

  Result Initialize(const PlatformInfoProvider&);
  void SetClockFloor(u32 engineClockMHz, u32 computeUnits);  // 0 changes nothing

  f32 ComputeShaderTime(const CapShaderRef&, CapWork*) const;
  f32 ComputeMemoryTime(const CapShaderRef&) const;
  f32 ComputeTransferTime(f32 bytes) const;
  f32 GetDecodeLoad(i32 pipelineId, i32 fpsCap) const;  // bytes per second

  // What the displays and decoders take of the memory's bandwidth
  void SetMemoryLoad(f32 displayTraffic, f32 decodeLoad);
  f32 GetDisplayTraffic() const;

  f32 GetMemoryClockFloor() const { return memoryClockFloor_; }

  DisplaySnapshot displays;

 private:
  Result ReadEngine(const PlatformInfoProvider&);
  Result ReadMemory(const PlatformInfoProvider&);
  f32 ResolveSizeSpec(f32 width, f32 height, i32 method) const;  // pixels
  f32 ComputeRectangleTime(const CapShaderRef&, f32 memoryTime, CapWork*) const;
  f32 ComputeKernelTime(const CapShaderRef&, f32 memoryTime, CapWork*) const;

  const bool isUhd_, asksEngineClock_;
  f32 engineClock_ = 0;  // Hz
  f32 computeUnits_ = 0;
  f32 memoryClock_ = 0, memoryClockFloor_ = 0, busWidth_ = 0;
  f32 memoryEfficiency_ = 0, transfersPerClock_ = 0;
  f32 displayTraffic_ = 0, decodeLoad_ = 0;
};

}  // namespace roz
