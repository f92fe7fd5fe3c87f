#include <gtest/gtest.h>

#include <algorithm>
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
// values than blocks of 4 x 4 samples shows nothing, and the CPU reads only measures. The GPU
// reaches protected memory only in a mode of its own.
class LeakWatch : public ProgramObserver {
 public:
  explicit LeakWatch(const Dx11Host& host) : host_(host), device_(*host.device) {}

  // A resource that begins anew loses its mark, so what is written to it later is judged afresh.
  void Begin(VideoResource& resource) override { films.erase(&resource); }
  void Read(SurfaceBase& surface, const u8*, u32, u32) override { Use(surface); }
  void ReadBeyond(SurfaceBase& surface, const f32*) override { Use(surface); }
  void BindTarget(SurfaceBase& surface, SurfaceFormat, bool) override { Use(surface); }
  void BindElements(SurfaceBase& surface, u32, u32) override { Use(surface); }
  // Judges one target by the surfaces noted before it. The flag only makes the next Use clear the
  // list, so a second target finished with no use in between is judged by the same inputs.
  void Finish(SurfaceBase& surface) override {
    isDone_ = true;
    const VideoResource* const to = surface.GetResource();
    const std::pair<u32, u32> program = {device_.gpuProfiler->currentKernelId,
                                         device_.shaderEngine->currentOperation};
    const auto isProtected = [](const VideoResource* resource) {
      return resource->protectedContent;
    };
    // This comes before the test for measures, so even a tiny result made from a protected picture
    // has to be computed in the protected mode.
    if (!host_.isProtectedMode && (isProtected(to) || std::ranges::any_of(used_, isProtected))) {
      unreachable.insert(program);
    }
    // 640 * 480 / 16 is 19200 samples: a surface of 160 x 120 still counts as a picture, one of
    // 160 x 119 is a measure.
    const bool isMeasure = surface.width * surface.height < kWidth * kHeight / 16 ||
                           to->memoryCategory == MemoryCategory::Agp;
    if (isMeasure) return;
    // A bound target is in used_ too. Without the comparison with to, an open target that is
    // already marked would be blamed on later programs that write to it, whatever they read.
    const bool showsFilm = std::ranges::any_of(
        used_, [&](const VideoResource* from) { return from != to && films.contains(from); });
    if (!showsFilm) return;
    // The target is marked whether it is protected or not, so a film is followed through copies of
    // copies: from A to B marks B, and then from B to C marks C.
    films.insert(to);
    if (!to->protectedContent) leaks.insert(program);
  }

  std::set<const VideoResource*> films;              // that are protected, and what shows them
  std::set<std::pair<u32, u32>> leaks, unreachable;  // by kernel, or by shader operation

 private:
  void Use(SurfaceBase& surface) {
    if (std::exchange(isDone_, false)) used_.clear();
    used_.insert(surface.GetResource());
  }

  const Dx11Host& host_;
  VideoDevice& device_;
  std::set<const VideoResource*> used_;  // by the program that is made ready
  bool isDone_ = false;
};

constexpr u32 kPictures = 4;

// A film, of whose pictures some may be protected, perhaps with another one in a corner. Open ones
// are seen on screens of both kinds.
class Film {
 public:
  struct Kind {
    bool isInterlaced = false, hasFramesBetween = false;
    u32 protectedPictures = 0;  // a bit for each, in turns
  };

  // The enumerator has to come first, because the processor and the views are created with its
  // address. A failed call is recorded but doesn't stop the construction.
  Film(Dx11Host& host, ObservedDevice& observed, LeakWatch& watch, const Kind& kind)
      : host_(host), kind_(kind) {
    // An interlaced film has 30 frames for 60 refreshes, which agrees with the two refreshes that
    // Play gives to a frame.
    const ContentDescription11 content = {.frameFormat = kind.isInterlaced,
                                          .inputRate = {kind.isInterlaced ? 30u : 60u, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {60, 1},
                                          .outputWidth = kWidth,
                                          .outputHeight = kHeight};
    const ProcessorCreate11 create = {&enumerator_, kind.hasFramesBetween};
    EXPECT_EQ(host.CallVideo(15, &content, &enumerator_), 0);
    EXPECT_EQ(host.CallVideo(23, &create, &processor_, 0u), 0);
    const auto add = [&](u32 format, bool isProtected) {
      Dx11Resource* const picture = host.CreateResource(
          format, kWidth, kHeight, {.bind = isProtected ? u32(kBindProtected11) : 0});
      observed.Observe(*picture);
      resources_.push_back(picture);
      return picture;
    };
    // Screen 0 is open and screen 1 is protected. Play depends on this order when it uses a
    // condition as the index.
    for (u32 i = 0; i < std::size(screens_); ++i) {
      const OutputViewCreate11 view = {.resource = add(kDxgiBgra8, i != 0),
                                       .enumerator = &enumerator_};
      EXPECT_EQ(host.CallVideo(55, &view, &screens_[i], 0u), 0);
    }
    for (u32 i = 0; i < kPictures; ++i) {
      const InputViewCreate11 view = {.resource = add(kDxgiNv12, IsProtected(i)),
                                      .enumerator = &enumerator_};
      EXPECT_EQ(host.CallVideo(52, &view, &pictures_[i], 0u), 0);
      // The view's initialiser has just added this picture, so it is the last resource.
      if (IsProtected(i)) watch.films.insert(resources_.back());
    }
    // The second stream gets 320 x 240 samples, half of the picture each way.
    const HostRect11 corner = {32, 32, 352, 272};
    host.CallVideo(37, &processor_, 1u, 1u, &corner);
    host.CallVideo(33, &processor_, 0u, u32(kind.isInterlaced));
  }
  // Views go first, then the processor, the enumerator and at last the resources, so nothing is
  // destroyed while something made from it remains.
  ~Film() {
    for (HostObject11& screen : screens_) host_.CallVideo(56, &screen);
    for (HostObject11& picture : pictures_) host_.CallVideo(53, &picture);
    host_.CallVideo(24, &processor_);
    host_.CallVideo(16, &enumerator_);
    for (Dx11Resource* const resource : resources_) host_.DestroyResource(resource);
  }

  void Play(u32 streamCount) {
    const u32 refreshCount = kind_.hasFramesBetween ? 20 : 8;
    for (u32 refresh = 0; refresh < refreshCount; ++refresh) {
      const u32 refreshes = kind_.isInterlaced ? 2 : 1;
      // With frames between, five refreshes span two frames: refreshes 0 to 9 show frames 0 0 0 1
      // 1 2 2 2 3 3, and 20 refreshes go round the four pictures twice. Eight refreshes of an
      // interlaced film show frames 0 to 3, two refreshes each.
      const u32 frame = kind_.hasFramesBetween ? refresh * 2 / 5 : refresh / refreshes;
      const auto get = [&](u32 number) { return &pictures_[number % kPictures]; };
      // Modulo 4, frame + 3 is the previous picture and frame + 2 the one before it. With the mask
      // 0x3, open frame 2 has the protected pictures 1 and 0 as its past, so mixing them into an
      // open screen is found as a leak.
      HostObject11 *const past[] = {get(frame + 3), get(frame + 2)}, *const next[] = {
                                                                         get(frame + 1)};
      const BltStream11 stream = {.isEnabled = 1,
                                  .outputIndex = refresh % (kind_.hasFramesBetween ? 5 : refreshes),
                                  .inputFrame = frame,
                                  .pastCount = std::size(past),
                                  .futureCount = std::size(next),
                                  .past = past,
                                  .input = get(frame),
                                  .future = next};
      const BltStream11 streams[] = {stream, {.isEnabled = 1, .input = get(0)}};
      const bool isProtected = IsProtected(frame) || (streamCount == 2 && IsProtected(0));
      // Anything protected goes to screen 1. Open pictures take screen 0 on even refreshes and
      // screen 1 on odd ones.
      HostObject11* const screen = &screens_[isProtected || refresh % 2 != 0];
      EXPECT_EQ(host_.CallVideo(47, &processor_, screen, 0u, streamCount, streams), 0);
    }
  }

 private:
  bool IsProtected(u32 frame) const {
    // The modulo binds tighter than the shift, and the shift tighter than the mask. For 0x3, frame
    // 5 gives 3 >> 1 & 1 = 1, and frame 6 gives 3 >> 2 & 1 = 0.
    return (kind_.protectedPictures >> frame % kPictures & 1) != 0;
  }

  Dx11Host& host_;
  const Kind kind_;
  HostObject11 enumerator_, processor_, screens_[2], pictures_[kPictures];
  std::vector<Dx11Resource*> resources_;
};

TEST(ProtectedFilms, AreSeenNowhereInOpenMemory) {
  for (const GpuVariant variant : {GpuVariant::k110b, GpuVariant::k130c, GpuVariant::k146}) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    Dx11Host host(RozDxxCreateDevice, variant);
    host.keepsRecords = false;
    ASSERT_TRUE(host.CreateDevice());
    // The watch keeps a reference to the device, so it can't be made before CreateDevice has
    // succeeded.
    std::optional<LeakWatch> watch(host);
    std::optional<ObservedDevice> observed;
    observed.emplace(*host.device, *watch);
    for (u32 i = 1; i < u32(FeatureId::Count); ++i) {
      const FeatureId feature = FeatureId(i);
      if (ModeSet().GetEntry(feature) == nullptr) continue;
      const bool isDeinterlacing = feature == FeatureId::Deinterlacing;
      // Modes are tried as single bits: 1, 2 and 4, or nine of them up to 0x100 for deinterlacing.
      for (u32 mode = 1; mode <= (isDeinterlacing ? 0x100 : 4); mode *= 2) {
        SCOPED_TRACE(testing::Message() << u32(variant) << ": feature " << i << ", " << mode);
        observed->features.Grant(feature, mode);
        for (const u32 protectedPictures : {0xF, 0x3}) {
          Film film(host, *observed, *watch,
                    {.isInterlaced = isDeinterlacing,
                     .hasFramesBetween = feature == FeatureId::FrameRateConv,
                     .protectedPictures = protectedPictures});
          film.Play(1);
          // The second stream shows picture 0, which both masks protect. With 0x3 it would send
          // all refreshes to the protected screen and leave no open output to check.
          if (protectedPictures == 0xF) film.Play(2);
        }
        observed->features.Grant(feature, 0);
        // Taking the sets empties them, so a program is reported once for each mode it fails in,
        // under that mode's trace.
        for (const auto& [kernel, operation] : std::exchange(watch->leaks, {})) {
          ADD_FAILURE() << "leak: kernel " << kernel << ", operation " << operation;
        }
        for (const auto& [kernel, operation] : std::exchange(watch->unreachable, {})) {
          ADD_FAILURE() << "open mode: kernel " << kernel << ", operation " << operation;
        }
      }
    }
    // The observer is built on the device and has to go before it. The films are gone by now, so
    // no object may be left in the host.
    observed.reset();
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }
}

}  // namespace
}  // namespace roz
