/*
 * Measures what the calls for one decoded picture cost, through Direct3D 9 and through Direct3D
 * 11, with a plain memory copy for comparison. Both decoding benchmarks create a device, open a
 * player and play once, then give MeasurePictures a function that submits the same buffers again.
 * MeasurePictures warms up, times the function with LibraryTime and reports allocations and locks
 * per picture.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "d3d11/device/device_creation.h"
#include "d3d9/device/host_boundary.h"
#include "standin/dx11_player.h"
#include "standin/dx9_player.h"
#include "standin/machine.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

// All calls of an application for one small picture.
template <typename Play>
void MeasurePictures(benchmark::State& state, const Play& play) {
  for (u32 i = 0; i < 16; ++i) {
    if (!play()) return state.SkipWithError("a picture failed");
  }
  // Read after the warm-up, so that what the first sixteen pictures allocate or lock isn't spread
  // over the result.
  const u32 allocations = CountAllocations(), locks = CountLocks();
  for (auto _ : state) {
    const LibraryTime time;
    play();
    state.SetIterationTime(time.GetSeconds());
  }
  const f64 count = f64(state.iterations());
  state.counters["allocations"] = f64(CountAllocations() - allocations) / count;
  state.counters["locks"] = f64(CountLocks() - locks) / count;
}

void DecodePicture9(benchmark::State& state) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx9Host host(mmdllInitUMDFuncs, GpuVariant::k130c);
  host.keepsSubmissions = false;
  host.memory.reusesStorage = true;
  if (!host.CreateDevice()) return state.SkipWithError("no device");
  Dx9Player player(host);
  if (!player.Open() || !player.Play(1)) return state.SkipWithError("no decoder");
  // A refused step ends the picture: after a failed Begin, neither Execute nor End is called.
  MeasurePictures(state, [&] {
    return player.Begin() == 0 && player.Execute(player.buffers) == 0 && player.End() == 0;
  });
  player.Close();
  host.DestroyDevice();
}
BENCHMARK(DecodePicture9)->UseManualTime();

void DecodePicture11(benchmark::State& state) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
  DecoderBlock block(host.memory, GpuVariant::k130c);
  if (!host.CreateDevice()) return state.SkipWithError("no device");
  host.keepsRecords = false;
  host.memory.reusesStorage = true;
  block.AttachTo(host.gpu);
  Dx11Player player(host);
  if (!player.Open() || !player.Play(1)) return state.SkipWithError("no decoder");
  // Sends the player's existing buffers again, so that preparing them isn't part of the measured
  // time.
  MeasurePictures(state, [&] {
    const DecoderBeginFrame11 begin = {.view = &player.view};
    const bool isOk =
        host.CallVideo(11, &player.decoder, &begin) == 0 &&
        host.CallVideo(13, &player.decoder, u32(player.buffers.size()), player.buffers.data()) == 0;
    // Runs even if one of the two calls before it failed, and its own result doesn't count.
    host.CallVideo(12, &player.decoder);
    return isOk;
  });
  player.Close();
  host.DestroyDevice();
}
BENCHMARK(DecodePicture11)->UseManualTime();

// The bytes of a picture's messages, tables and bitstream, ready to copy: what can't be beaten.
void CopyPictureBytes(benchmark::State& state) {
  // Both vectors are filled on construction, so their memory has been touched before the loop
  // starts.
  std::vector<u8> from(u32(state.range(0)), 1), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size());
    // A barrier for the compiler, which has to complete pending writes to memory here.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CopyPictureBytes)->Arg(6144);

}  // namespace
}  // namespace roz
