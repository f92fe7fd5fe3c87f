/*
 * Registers a benchmark for each entry of GetFrameRoads and times its frames by the seconds that
 * PlayNext returns. The cost counters are measured before the loop, so they don't describe the
 * timed frames themselves.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "standin/engine_queues.h"
#include "standin/machine.h"
#include "tests/gpu/frame_roads.h"

namespace roz {
namespace {

constexpr u32 kFirstFrames = 90;  // make what the others keep

void PlayFrames(benchmark::State& state, const FrameRoadEntry& entry) {
  GetMachine().whileAsleep = EngineQueues::LetAllGoOn;
  const std::unique_ptr<FrameRoad> road = entry.make();
  FrameCost cost;
  // The second measurement starts with 90 frames already played.
  if (road->Open() && road->Measure(kFirstFrames, &cost) && road->Measure(kFirstFrames, &cost)) {
    for (auto _ : state) state.SetIterationTime(road->PlayNext());
  } else {
    state.SkipWithError("a frame failed");
  }
  // Reached after a failure too, since SkipWithError doesn't leave the function.
  road->Close();
  state.counters["ms of engines"] = cost.milliseconds;
  state.counters["submissions"] = cost.submissions;
  state.counters["empty calls"] = cost.emptyCalls;
  state.counters["words"] = cost.words;
  state.counters["draws"] = cost.draws;
  state.counters["dispatches"] = cost.dispatches;
  state.counters["host calls"] = cost.hostCalls;
  state.counters["waits"] = cost.waitingLocks;
  state.counters["allocations"] = cost.allocations;
  state.counters["bytes"] = cost.bytes;
}

// Runs during static initialisation, before main, so GetFrameRoads can't rely on another file's
// dynamically initialised globals.
const bool kAreRegistered = [] {
  for (const FrameRoadEntry& road : GetFrameRoads()) {
    benchmark::RegisterBenchmark((std::string("frame/") + road.name).c_str(), PlayFrames, road)
        ->UseManualTime();
  }
  return true;
}();

}  // namespace
}  // namespace roz
