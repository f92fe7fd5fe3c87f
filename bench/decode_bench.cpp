#include <benchmark/benchmark.h>

#include "d3d9/device/host_boundary.h"
#include "platform/os_machine.h"
#include "standin/dx9_player.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

// All calls of a Direct3D 9 application for one small picture, with what the stand-ins do for it.
void DecodePicture(benchmark::State& state) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx9Host host(mmdllInitUMDFuncs, GpuVariant::k130c);
  host.keepsSubmissions = false;
  if (!host.CreateDevice()) return state.SkipWithError("no device");
  Dx9Player player(host);
  if (!player.Open() || !player.Play(1)) return state.SkipWithError("no decoder");

  const unsigned locks = CountLocks();
  for (auto _ : state) {
    player.Begin();
    player.Execute(player.buffers);
    if (player.End() != 0) return state.SkipWithError("a picture failed");
  }
  state.counters["locks"] = f64(CountLocks() - locks) / f64(state.iterations());
  player.Close();
  host.DestroyDevice();
}
BENCHMARK(DecodePicture);

}  // namespace
}  // namespace roz
