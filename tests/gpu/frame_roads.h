#pragma once

#include <memory>
#include <span>

#include "gpu/family/gpu_variant.h"
#include "standin/engine_queues.h"
#include "standin/gpu.h"
#include "standin/host_cost.h"

namespace roz {

// What one frame costs: the library's part of it, whatever the machine's speed.
struct FrameCost {
  u32 submissions = 0, emptyCalls = 0, words = 0;  // as in HostCost
  u32 draws = 0, dispatches = 0;
  u32 hostCalls = 0, waitingLocks = 0, allocations = 0;
  u32 bytes = 0;         // of pictures that are read or written, once for each program or copy
  f64 milliseconds = 0;  // from one frame to the next, when engines take their time
};

// How long each submission takes, and each copy of the host's own, in ms.
struct EngineTimes {
  u32 decoding = 10, drawing = 10, encoding = 10, copying = 0;
};

// An application that does the same with one frame after the other.
class FrameRoad {
 public:
  // Of the host that the road has.
  FrameRoad(HostCost&, const FakeGpu&, EngineQueues&, const EngineTimes& = {});
  virtual ~FrameRoad() = default;

  virtual bool Open() = 0;
  virtual void Close() = 0;
  f64 PlayNext();  // seconds in the library

  // Of the next frames, the most of each, and the average time; false when one fails.
  bool Measure(u32 frames, FrameCost* out);

 protected:
  u32 pictureBytes_ = 0;  // so far, for FrameCost

  // The GPU is two frames behind. What it does costs nothing.
  void FinishOldFrame();

 private:
  virtual bool Play() = 0;
  FrameCost ReadTotals() const;

  HostCost& cost_;
  const FakeGpu& gpu_;
  EngineQueues& engines_;
  const EngineTimes times_;
  u64 lastWork_[2] = {};  // of the frames under way
  u32 frameCount_ = 0;
};

struct FrameRoadEntry {
  const char* name;
  std::unique_ptr<FrameRoad> (*make)();
  u32 submissions = 1;  // wanted; one for each engine that a frame needs
  u32 bytes = 0;        // wanted, where it is known how many there must be
  f64 milliseconds = 10;
};

std::span<const FrameRoadEntry> GetFrameRoads();

}  // namespace roz
