/*
 * Measures the processor's work for launching one compute kernel that converts a 1920 x 1080 NV12
 * picture, beside a plain copy of as many words. Conversion owns the device and both surfaces, and
 * replaces the main engine's context with a SilentContext. Launch binds the arguments, runs the
 * kernel and finishes the frame; the context's Commit then notes the number of words and empties
 * the buffer.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "compute/kernel_launcher.h"
#include "core/resource/video_resource.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "gpu/commands/command_writer.h"
#include "tests/compute/compute_device.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

// A GPU that is done at once and costs nothing, so that only the library's work counts.
class SilentContext : public FakeDeviceContext {
 public:
  explicit SilentContext(ComputeDevice& device)
      : FakeDeviceContext(device, kEngineMain), device_(device) {}

  Result Commit() override {
    GpuTimestampBuffer& times = *device_.gpuProfiler->timestampBuffer;
    // The newest slot is the one before writeIndex, with a wrap: of 64 slots, index 5 means slot 4
    // and index 0 means slot 63. Its end is written here because no GPU will do it.
    times.slots[(times.writeIndex != 0 ? times.writeIndex : times.capacity) - 1].end = 1;
    lastWords = writeIndex;
    // Without this the words of successive launches would pile up, and lastWords would count more
    // than one launch.
    writeIndex = 0;
    return kResultOk;
  }
  void AddPatchLocation(const AllocationHandles*, u32, u32, u32, u32) override {}
  void AddPatchLocationPair(const AllocationHandles*, u32, u32, u32, u32, u32, u32, u32) override {}

  u32 lastWords = 0;

 private:
  ComputeDevice& device_;
};

// Converts a picture for the screen: three images and thirteen values.
class Conversion {
 public:
  Conversion() {
    auto context = std::make_unique<SilentContext>(device_);
    // The writer takes ownership in the next line, so this plain pointer is valid only while the
    // writer keeps this context.
    context_ = context.get();
    device_.writers[kEngineMain]->context = std::move(context);
    device_.CreateDefaultResource(&video_, 1920, 1080, ResourceFormat::NV12);
    device_.CreateDefaultResource(&screen_, 1920, 1080, ResourceFormat::ARGB8888);
  }
  ~Conversion() {
    // The destructor's body runs before the members go, so device_ is still there to take its
    // resources back.
    device_.DestroyResource(video_);
    device_.DestroyResource(screen_);
  }

  bool Launch() {
    constexpr u32 kNv12ToRgb = 154;
    constexpr KnvImageFormat kLuma = {kKnvOrderR, kKnvUnorm8}, kChroma = {kKnvOrderRG, kKnvUnorm8},
                             kPixels = {kKnvOrderRGBA, kKnvUnorm8};
    const f32 row[4] = {1, 0, 0, 0};
    const u32 size[] = {1920, 1080}, local[] = {8, 8};
    KernelLauncher launch(&device_, kNv12ToRgb);
    launch.Image(video_, 0, kLuma);
    launch.Image(video_, 1, kChroma);
    launch.Image(screen_, 0, kPixels);
    // The order and sizes have to fit the kernel's parameters: 2 x 4, 3 x 16 and 8 x 4 bytes, 88
    // in all.
    for (u32 i = 0; i < 2; ++i) launch.Value(row, 4);
    for (u32 i = 0; i < 3; ++i) launch.Value(row, sizeof(row));
    for (u32 i = 0; i < 8; ++i) launch.Value(row, 4);
    const bool isLaunched = launch.Run(2, size, local);
    device_.GetWriter(kEngineMain)->FinishFrame(&device_);
    return isLaunched;
  }

  u32 GetLastWords() const { return context_->lastWords; }

 private:
  ComputeDevice device_{GpuVariant::k143b};
  SilentContext* context_ = nullptr;
  VideoResource *video_ = nullptr, *screen_ = nullptr;
};

void LaunchKernel(benchmark::State& state) {
  Conversion conversion;
  // Two launches first, so that one-time work stays out of the measurement.
  if (!conversion.Launch() || !conversion.Launch()) return state.SkipWithError("refused");
  const u32 before = CountAllocations();
  for (auto _ : state) conversion.Launch();
  // A sum over the whole loop, so anything but 0 shows that launches still allocate after the
  // warm-up.
  state.counters["allocations"] = CountAllocations() - before;
  state.counters["words"] = conversion.GetLastWords();
}
BENCHMARK(LaunchKernel);

// As many words as a launch has, ready to copy: what can't be beaten.
void CopyWordsOfLaunch(benchmark::State& state) {
  Conversion conversion;
  conversion.Launch();
  conversion.Launch();
  std::vector<u32> from(conversion.GetLastWords(), 1), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size() * sizeof(u32));
    benchmark::ClobberMemory();
  }
  state.counters["words"] = from.size();
}
BENCHMARK(CopyWordsOfLaunch);

}  // namespace
}  // namespace roz
