/*
 * Measures the processor's work for two shader draws, a rectangle fill and a scaled NV12 to RGB
 * conversion, beside a plain copy of words. Device is a fake video device with a writer, a shader
 * engine and two surfaces, and its CreateContext supplies a SilentContext that discards what is
 * submitted. MeasureDraw builds the device, warms up and then times the draw together with
 * FinishFrame.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/operations/scaling_draws.h"
#include "shader/operations/scaling_filter_weights.h"
#include "shader/operations/surface_draws.h"
#include "standin/fake_device.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

// Takes the words and does nothing with them, so that only the library's work counts.
class SilentContext : public FakeDeviceContext {
 public:
  using FakeDeviceContext::FakeDeviceContext;
  Result Commit() override {
    // Has to be read before the reset, which is what makes room for the next submission.
    lastWords = writeIndex;
    writeIndex = 0;
    return kResultOk;
  }
  void AddPatchLocation(const AllocationHandles*, u32, u32, u32, u32) override {}
  void AddPatchLocationPair(const AllocationHandles*, u32, u32, u32, u32, u32, u32, u32) override {}

  u32 lastWords = 0;
};

class Device : public FakeVideoDevice {
 public:
  explicit Device(GpuVariant variant) : FakeVideoDevice(variant) {
    // Done in this constructor because a virtual call made from the base constructor wouldn't
    // reach this class's CreateContext.
    AddWriter(kEngineMain);
    shaderEngine = CreateShaderEngine(GetGpu(variant));
    CreateDefaultResource(&video, 1920, 1080, ResourceFormat::NV12);
    CreateDefaultResource(&screen, 1280, 720, ResourceFormat::ARGB8888);
  }
  ~Device() override {
    // The engine lets go of its resources while the device is still whole; members and base are
    // destroyed after this body.
    shaderEngine->ReleaseResources(this);
    DestroyResource(video);
    DestroyResource(screen);
  }
  std::unique_ptr<DeviceContext> CreateContext(EngineKind kind) override {
    return std::make_unique<SilentContext>(*this, kind);
  }
  u32 GetLastWords() const {
    // The cast is unchecked and relies on CreateContext, which makes no other kind of context.
    return static_cast<const SilentContext&>(*writers[kEngineMain]->context).lastWords;
  }

  VideoResource *video = nullptr, *screen = nullptr;
};

// One operation and its submission, once all programs are there.
template <typename Draw>
void MeasureDraw(benchmark::State& state, const Draw& draw) {
  Device device(GpuVariant(state.range(0)));
  const auto run = [&] {
    const Result result = draw(device);
    // The frame is finished even after a failed draw, but the result returned is the draw's.
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    return result;
  };
  for (u32 i = 0; i < 4; ++i) {
    if (run() != kResultOk) return state.SkipWithError("the draw failed");
  }
  const u32 before = CountAllocations();
  for (auto _ : state) run();
  state.counters["allocations"] = CountAllocations() - before;
  state.counters["words"] = device.GetLastWords();
}

void FillRectangle(benchmark::State& state) {
  MeasureDraw(state, [](Device& device) {
    SurfaceBase* const screen = GetFramePlane(device.screen, 0);
    // A quarter of the 1280 x 720 surface.
    return FillRect(&device, screen, {0, 0, 640, 360}, screen->format, 0xFF336699);
  });
}
BENCHMARK(FillRectangle)->Arg(int(GpuVariant::k125a));

void ConvertToScreen(benchmark::State& state) {
  // Lives outside the draw function, so that what a draw stores in it is still there for the next
  // one.
  ScalingFilterState filter;
  MeasureDraw(state, [&](Device& device) {
    // From 1920 x 1080 down to 1280 x 720: 1.5 source pixels for a target pixel in both
    // directions.
    const SurfacePlanes& video = *device.video->GetPlaneSet(kFrame);
    return ConvertNv12ToRgbFourTaps(&device, filter, GetFramePlane(device.screen, 0),
                                    video.GetPlane(0), video.GetPlane(1), {0, 0, 1280, 720},
                                    {0, 0, 1920, 1080}, 0);
  });
}
BENCHMARK(ConvertToScreen)->Arg(int(GpuVariant::k125a));

// The same number of words as ConvertToScreen's, ready to copy: what can't be beaten.
void CopyWords(benchmark::State& state) {
  std::vector<u32> from(u32(state.range(0)), 1), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size() * sizeof(u32));
    benchmark::ClobberMemory();
  }
}
// Set by hand, so it has to follow the "words" counter of ConvertToScreen whenever that changes.
BENCHMARK(CopyWords)->Arg(390);

}  // namespace
}  // namespace roz
