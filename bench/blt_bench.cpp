/*
 * Times one Direct3D 11 video blit from a 1280 x 720 picture to a 1920 x 1080 one, with the
 * driver's video calls made by number. The enumerator comes first, because the processor and both
 * views are created from it, and the stream then carries the input view. Untimed blits come before
 * the measured loop, whose time is what LibraryTime reports and not the wall clock.
 */
#include <benchmark/benchmark.h>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "d3d11/device/device_creation.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

constexpr u32 kNv12 = 103, kBgra8 = 87;

// A video picture, scaled and converted to the screen's colours by a Direct3D 11 processor.
void BltPicture11(benchmark::State& state) {
  // Empties the adapter's key, so that values set there earlier in this process don't carry over.
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx11Host host(RozDxxCreateDevice, GpuVariant(state.range(0)));
  host.keepsRecords = false;
  host.memory.reusesStorage = true;
  if (!host.CreateDevice()) return state.SkipWithError("no device");
  const ContentDescription11 content = {.inputRate = {60, 1},
                                        .inputWidth = 1280,
                                        .inputHeight = 720,
                                        .outputRate = {60, 1},
                                        .outputWidth = 1920,
                                        .outputHeight = 1080};
  HostObject11 enumerator, processor, input, output;
  const ProcessorCreate11 create = {&enumerator, 0};
  const InputViewCreate11 createInput = {.resource = host.CreateResource(kNv12, 1280, 720),
                                         .enumerator = &enumerator};
  const OutputViewCreate11 createOutput = {.resource = host.CreateResource(kBgra8, 1920, 1080),
                                           .enumerator = &enumerator};
  const BltStream11 stream = {.isEnabled = 1, .input = &input};
  const auto blt = [&] { return host.CallVideo(47, &processor, &output, 0u, 1u, &stream) == 0; };
  // The chain stops at the first failure, so no later call gets an object that was never created.
  bool isOk = host.CallVideo(15, &content, &enumerator) == 0 &&
              host.CallVideo(23, &create, &processor, 0u) == 0 &&
              host.CallVideo(52, &createInput, &input, 0u) == 0 &&
              host.CallVideo(55, &createOutput, &output, 0u) == 0;
  // Warm-up: what the first blits allocate stays out of the counter below.
  for (u32 i = 0; i < 16; ++i) isOk = isOk && blt();
  if (!isOk) return state.SkipWithError("the picture failed");

  const u32 allocations = CountAllocations();
  for (auto _ : state) {
    const LibraryTime time;
    blt();
    state.SetIterationTime(time.GetSeconds());
  }
  // An average: 32 allocations in 16 iterations give 2.
  state.counters["allocations"] = f64(CountAllocations() - allocations) / f64(state.iterations());
  // The views go before the processor, and the enumerator they were made from goes last.
  host.CallVideo(53, &input);
  host.CallVideo(56, &output);
  host.CallVideo(24, &processor);
  host.CallVideo(16, &enumerator);
  host.DestroyDevice();
}
BENCHMARK(BltPicture11)->Arg(int(GpuVariant::k130c))->Arg(int(GpuVariant::k143b))->UseManualTime();

}  // namespace
}  // namespace roz
