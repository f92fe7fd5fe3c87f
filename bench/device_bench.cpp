/*
 * Times the creation and destruction of a Direct3D 9 device together, on three GPU variants, with
 * one host that outlives the loop.
 */
#include <benchmark/benchmark.h>

#include "d3d9/device/host_boundary.h"
#include "standin/dx9_host.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

void CreateDx9Device(benchmark::State& state) {
  Dx9Host host(mmdllInitUMDFuncs, GpuVariant(state.range(0)));
  u32 allocations = 0;
  for (auto _ : state) {
    const u32 before = CountAllocations();
    const LibraryTime time;
    host.CreateDevice();
    host.DestroyDevice();
    state.SetIterationTime(time.GetSeconds());
    // Overwritten each time, so the counter shows the last round alone, without what only a first
    // round allocates.
    allocations = CountAllocations() - before;
  }
  state.counters["allocations"] = double(allocations);
}
BENCHMARK(CreateDx9Device)
    ->Arg(int(GpuVariant::k110a))
    ->Arg(int(GpuVariant::k130c))
    ->Arg(int(GpuVariant::k143b))
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime();

}  // namespace
}  // namespace roz
