#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "core/resource/video_resource.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/resource/dx11_resource.h"
#include "d3d11/resource/dxgi_formats.h"
#include "diagnostics/gpu_profiler.h"
#include "platform/host/d3d11_video_ddi.h"
#include "shader/engine/shader_engine.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"
#include "tests/vp/observed_device.h"

namespace roz {
namespace {

constexpr u32 kWidth = 640, kHeight = 480;

// Follows protected pictures through programs into memory that isn't protected. What has fewer
// values than blocks of 4 x 4 samples shows nothing, and the CPU reads only measures.
class LeakWatch : public ProgramObserver {
 public:
  explicit LeakWatch(VideoDevice& device) : device_(device) {}

  void Begin(VideoResource& resource) override { copies_.erase(&resource); }
  void Read(SurfaceBase& surface, const u8*, u32, u32) override { Use(surface); }
  void ReadBeyond(SurfaceBase& surface, const f32*) override { Use(surface); }
  void BindTarget(SurfaceBase& surface, SurfaceFormat, bool) override { Use(surface); }
  void BindElements(SurfaceBase& surface, u32, u32) override { Use(surface); }
  void Finish(SurfaceBase& surface) override {
    isDone_ = true;
    const VideoResource* const to = surface.GetResource();
    const bool showsFilm =
        std::ranges::any_of(used_, [=](const auto& use) { return use.first != to && use.second; });
    const bool isMeasure = surface.width * surface.height < kWidth * kHeight / 16 ||
                           to->memoryCategory == MemoryCategory::Agp;
    if (!showsFilm || to->protectedContent || isMeasure) return;
    copies_.insert(to);
    leaks.insert({device_.gpuProfiler->currentKernelId, device_.shaderEngine->currentOperation});
  }

  std::set<std::pair<u32, u32>> leaks;  // by kernel, or by shader operation

 private:
  void Use(SurfaceBase& surface) {
    if (std::exchange(isDone_, false)) used_.clear();
    const VideoResource* const resource = surface.GetResource();
    used_[resource] = resource->protectedContent || copies_.contains(resource);
  }

  VideoDevice& device_;
  std::map<const VideoResource*, bool> used_;  // by the program that is made ready
  std::set<const VideoResource*> copies_;
  bool isDone_ = false;
};

// A protected film on a protected screen, perhaps with another one in a corner.
class Film {
 public:
  Film(Dx11Host& host, ObservedDevice& observed, bool isInterlaced)
      : host_(host), isInterlaced_(isInterlaced) {
    const ContentDescription11 content = {.frameFormat = isInterlaced,
                                          .inputRate = {isInterlaced ? 30u : 60u, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {60, 1},
                                          .outputWidth = kWidth,
                                          .outputHeight = kHeight};
    const ProcessorCreate11 create = {&enumerator_, 0};
    EXPECT_EQ(host.CallVideo(15, &content, &enumerator_), 0);
    EXPECT_EQ(host.CallVideo(23, &create, &processor_, 0u), 0);
    for (Dx11Resource*& picture : pictures_) {
      const bool isScreen = &picture == pictures_;
      picture = host.CreateResource(isScreen ? kDxgiBgra8 : kDxgiNv12, kWidth, kHeight,
                                    {.bind = kBindProtected11});
      observed.Observe(*picture);
      const OutputViewCreate11 output = {.resource = picture, .enumerator = &enumerator_};
      const InputViewCreate11 input = {.resource = picture, .enumerator = &enumerator_};
      HostObject11* const view = &views_[&picture - pictures_];
      EXPECT_EQ(
          isScreen ? host.CallVideo(55, &output, view, 0u) : host.CallVideo(52, &input, view, 0u),
          0);
    }
    const HostRect11 corner = {32, 32, 352, 272};
    host.CallVideo(37, &processor_, 1u, 1u, &corner);
    host.CallVideo(33, &processor_, 0u, u32(isInterlaced));
  }
  ~Film() {
    host_.CallVideo(56, &views_[0]);
    for (u32 i = 1; i < std::size(views_); ++i) host_.CallVideo(53, &views_[i]);
    host_.CallVideo(24, &processor_);
    host_.CallVideo(16, &enumerator_);
    for (Dx11Resource* const picture : pictures_) host_.DestroyResource(picture);
  }

  void Play(u32 streamCount) {
    for (u32 refresh = 0; refresh < 6; ++refresh) {
      const u32 refreshes = isInterlaced_ ? 2 : 1, frame = refresh / refreshes;
      const auto get = [&](u32 number) { return &views_[1 + number % 4]; };
      HostObject11 *const past[] = {get(frame + 3), get(frame + 2)}, *const next[] = {
                                                                         get(frame + 1)};
      const BltStream11 stream = {.isEnabled = 1,
                                  .outputIndex = refresh % refreshes,
                                  .inputFrame = frame,
                                  .pastCount = std::size(past),
                                  .futureCount = std::size(next),
                                  .past = past,
                                  .input = get(frame),
                                  .future = next};
      const BltStream11 streams[] = {stream, {.isEnabled = 1, .input = get(0)}};
      EXPECT_EQ(host_.CallVideo(47, &processor_, &views_[0], 0u, streamCount, streams), 0);
    }
  }

 private:
  Dx11Host& host_;
  const bool isInterlaced_;
  HostObject11 enumerator_, processor_, views_[5];
  Dx11Resource* pictures_[5] = {};
};

TEST(ProtectedFilms, AreSeenNowhereInOpenMemory) {
  for (const GpuVariant variant : {GpuVariant::k110b, GpuVariant::k130c, GpuVariant::k146}) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    Dx11Host host(RozDxxCreateDevice, variant);
    host.keepsRecords = false;
    ASSERT_TRUE(host.CreateDevice());
    std::optional<LeakWatch> watch(*host.device);
    std::optional<ObservedDevice> observed;
    observed.emplace(*host.device, *watch);
    for (u32 i = 1; i < u32(FeatureId::Count); ++i) {
      const FeatureId feature = FeatureId(i);
      if (ModeSet().GetEntry(feature) == nullptr) continue;
      const bool isDeinterlacing = feature == FeatureId::Deinterlacing;
      for (u32 mode = 1; mode <= (isDeinterlacing ? 0x100 : 4); mode *= 2) {
        SCOPED_TRACE(testing::Message() << u32(variant) << ": feature " << i << ", " << mode);
        observed->features.Grant(feature, mode);
        {
          Film film(host, *observed, isDeinterlacing);
          film.Play(1);
          film.Play(2);
        }
        observed->features.Grant(feature, 0);
        for (const auto& [kernel, operation] : std::exchange(watch->leaks, {})) {
          ADD_FAILURE() << "kernel " << kernel << ", operation " << operation;
        }
      }
    }
    observed.reset();
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }
}

}  // namespace
}  // namespace roz
