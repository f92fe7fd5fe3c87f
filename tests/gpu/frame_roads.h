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
  u32 bytes = 0;  // of pictures that are read or written, once for each program or copy
};

// An application that does the same with one frame after the other.
class FrameRoad {
 public:
  FrameRoad(HostCost&, const FakeGpu&);  // of the host that the road has
  virtual ~FrameRoad() = default;

  virtual bool Open() = 0;
  virtual void Close() = 0;
  bool PlayNext();

  // Of the next frames, the most of each; false when one fails.
  bool Measure(u32 frames, FrameCost* out);

 protected:
  u32 pictureBytes_ = 0;           // so far, for FrameCost
  void FinishWork(EngineQueues&);  // what the GPU allocates doesn't count

 private:
  virtual bool Play() = 0;
  FrameCost ReadTotals() const;

  HostCost& cost_;
  const FakeGpu& gpu_;
};

struct FrameRoadEntry {
  const char* name;
  std::unique_ptr<FrameRoad> (*make)();
  u32 submissions = 1;  // wanted; one for each engine that a frame needs
  u32 bytes = 0;        // wanted, where it is known how many there must be
};

std::span<const FrameRoadEntry> GetFrameRoads();

}  // namespace roz
