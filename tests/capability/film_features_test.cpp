#include <gtest/gtest.h>

#include <vector>

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/os/power_services.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/resource/dx11_resource.h"
#include "standin/dx11_player.h"
#include "standin/machine.h"

// What the user chose is done to a film wherever it comes from, and whatever comes with it.
namespace roz {
namespace {

// What hosts tell soon after a device is made.
void TellEvents(VideoDevice* device) {
  const u32 displays[24] = {sizeof(displays), 1, 0, 0, 0, 0, 0, 0, 0, 1920, 1080, 60};
  const u32 settings[32] = {sizeof(settings)};
  constexpr i32 kQuality = 3;
  PowerStateRecord power;
  power.videoPlaybackMode = kQuality;
  NotifyHostEvent(device, kHostEventDisplays, displays);
  NotifyHostEvent(device, kHostEventPowerPolicy, &power);
  NotifyHostEvent(device, kHostEventSettings, settings);
}

// The modes of its enhancements, and the clocks.
std::vector<u32> GetDecisions(const VideoDevice& device) {
  const CapManager& manager = *device.GetCapManager();
  std::vector<u32> decisions;
  for (const FeatureId feature : {FeatureId::Denoise, FeatureId::DetailEnhancement,
                                  FeatureId::DynamicContrast, FeatureId::FalseContour}) {
    decisions.push_back(manager.QueryCurrentFeature(feature));
  }
  decisions.push_back(manager.GetCore()->GetEngineClockRequest());
  decisions.push_back(manager.GetCore()->GetMemoryClockRequest());
  return decisions;
}

// --- Direct3D 11

enum Source { kPlain, kDecodedByGpu, kColorsByOlderCall, kUnderSubtitles };

std::vector<u32> PlayFilm(GpuVariant variant, Source source) {
  constexpr u32 kNv12 = 103, kBgra8 = 87, kSdOfStudioRange = 0x10;
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx11Host host(RozDxxCreateDevice, variant);
  EXPECT_TRUE(host.CreateDevice());
  TellEvents(host.device);

  Dx11Player player(host);
  const bool isDecoded = source == kDecodedByGpu;
  EXPECT_TRUE(!isDecoded || (player.Open() && player.Play(1)));
  Dx11Resource* const pictures[] = {
      isDecoded ? player.target
                : host.CreateResource(kNv12, Dx11Player::kWidth, Dx11Player::kHeight),
      host.CreateResource(kBgra8, 1920, 1080)};

  const ContentDescription11 content = {.inputRate = {30, 1},
                                        .inputWidth = Dx11Player::kWidth,
                                        .inputHeight = Dx11Player::kHeight,
                                        .outputRate = {60, 1},
                                        .outputWidth = 1920,
                                        .outputHeight = 1080};
  HostObject11 enumerator, processor, output, inputs[2];
  EXPECT_EQ(host.CallVideo(15, &content, &enumerator), 0);
  const ProcessorCreate11 create = {&enumerator, 0};
  EXPECT_EQ(host.CallVideo(23, &create, &processor, 0u), 0);
  const OutputViewCreate11 createOutput = {.resource = host.CreateResource(kBgra8, 1920, 1080),
                                           .enumerator = &enumerator};
  EXPECT_EQ(host.CallVideo(55, &createOutput, &output, 0u), 0);
  BltStream11 streams[2] = {};
  for (u32 i = 0; i < 2; ++i) {
    const InputViewCreate11 input = {.resource = pictures[i], .enumerator = &enumerator};
    EXPECT_EQ(host.CallVideo(52, &input, &inputs[i], 0u), 0);
    streams[i] = {.isEnabled = 1, .input = &inputs[i]};
  }
  const HostRect11 withBars = {0, 140, 1920, 940};
  host.CallVideo(37, &processor, 0u, 1u, &withBars);
  if (source == kColorsByOlderCall) host.CallVideo(34, &processor, 0u, kSdOfStudioRange);
  const u32 streamCount = source == kUnderSubtitles ? 2 : 1;
  EXPECT_EQ(host.CallVideo(47, &processor, &output, 0u, streamCount, streams), 0);

  const u32 film = host.device->GetCapManager()->GetCore()->GetMainStreamIndex();
  EXPECT_EQ(film, 0u);
  host.device->shell->capEvents->SelectStreamModes(host.device, film);
  const std::vector<u32> decisions = GetDecisions(*host.device);
  for (HostObject11& input : inputs) host.CallVideo(53, &input);
  host.CallVideo(56, &output);
  host.CallVideo(24, &processor);
  host.CallVideo(16, &enumerator);
  if (isDecoded) player.Close();
  host.DestroyDevice();
  return decisions;
}

TEST(FilmFeatures, AreTheSameForFilmsOfEverySource) {
  for (const GpuVariant variant :
       {GpuVariant::k120a, GpuVariant::k130c, GpuVariant::k141a, GpuVariant::k141b}) {
    const std::vector<u32> plain = PlayFilm(variant, kPlain);
    EXPECT_NE(plain[0], 0u);
    for (const Source source : {kDecodedByGpu, kColorsByOlderCall, kUnderSubtitles}) {
      EXPECT_EQ(PlayFilm(variant, source), plain) << "GPU " << u32(variant) << ", " << source;
    }
  }
}

}  // namespace
}  // namespace roz
