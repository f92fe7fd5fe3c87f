#include <gtest/gtest.h>

#include <cstring>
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
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "standin/dx11_player.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"
#include "vp/compose/protocol.h"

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

// --- The composer of Direct3D 9

class ComposingPlayer {
 public:
  explicit ComposingPlayer(GpuVariant variant) : host_(mmdllInitUMDFuncs, variant) {
    EXPECT_TRUE(host_.CreateDevice());
    TellEvents(host_.device);
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kCompositionGuid,
        .video = {0, 0, 2, MakeFourCc("NV12"), {30, 1}, {30, 1}},
        .targetFormat = kD3dX8R8G8B8};
    EXPECT_EQ(host_.Call(76, &create), 0);
    processor_ = create.processor;
    const struct {
      PcomOpenRequest request = {.flags = kPcomOpenCallerOutput};
      PcomOpenAnswer answer;
    } opening;
    Ask(1, opening, 0);
  }
  ~ComposingPlayer() {
    host_.Call(77, processor_);
    host_.DestroyDevice();
  }

  std::vector<u32> Play(i32 width, i32 height) {
    const u32 film = host_.CreateResource(MakeFourCc("NV12"), u32(width), u32(height), 0);
    const u32 screen = host_.CreateResource(kD3dX8R8G8B8, 1920, 1080, kResourceProcessorTarget);
    PcomStreamSet streams;
    streams.count = 1;
    streams.entries[0][0].surface = 1;
    streams.entries[0][0].source = {0, 0, width, height};
    streams.entries[0][0].destination = {0, 0, 1920, 1080};
    Ask(2, PcomOutputRequest{.rect = {0, 0, 1920, 1080}, .hasTarget = 1}, screen);
    Ask(3, streams, film);
    Ask(4, PcomRenderRequest(), 0);
    return GetDecisions(*host_.device);
  }

 private:
  template <typename Block>
  void Ask(u32 command, const Block& block, u32 picture) {
    words_[1] = command;
    std::memcpy(&words_[4], &block, sizeof(block));
    const DxvaVideoSample sample = {.hostResource = picture};
    const D3DDDIARG_VIDEOPROCESSBLT blt = {.processor = processor_,
                                           .streamingFlags = command,
                                           .filters = {i32(reinterpret_cast<u32>(words_.data()))},
                                           .samples = &sample,
                                           .sampleCount = picture != 0};
    EXPECT_EQ(host_.Call(81, &blt), 0);
    EXPECT_EQ(words_[2], kPcomOk);
  }

  static constexpr u32 kRequestBytes = 0x6218;

  Dx9Host host_;
  void* processor_ = nullptr;
  std::vector<u32> words_ = [] {
    std::vector<u32> words(kRequestBytes / sizeof(u32));
    words[0] = kRequestBytes;
    return words;
  }();
};

TEST(FilmFeatures, ReachComposedFilmsAlsoAfterOneThatIsTooLarge) {
  for (const GpuVariant variant :
       {GpuVariant::k120a, GpuVariant::k130b, GpuVariant::k130c, GpuVariant::k135a}) {
    SCOPED_TRACE(u32(variant));
    GetMachine().registry[kAdapterRegistryPath] = {};
    ComposingPlayer player(variant);
    for (u32 i = 0; i < 2; ++i) {
      EXPECT_NE(player.Play(1920, 1080)[0], 0u);
      player.Play(3840, 2160);
    }
  }
}

}  // namespace
}  // namespace roz
