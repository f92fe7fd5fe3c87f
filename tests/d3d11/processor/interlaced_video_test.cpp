#include <gtest/gtest.h>

#include <map>

#include "capability/manager/cap_manager.h"
#include "core/adapter/device_worker.h"
#include "core/device/video_device.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/resource/dx11_resource.h"
#include "gpu/commands/packets.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kNv12 = 103, kBgra8 = 87;
enum FrameFormat : u32 { kFrames, kTopFieldFirst };

// Shows a file on a screen.
class Player {
 public:
  struct File {
    FrameFormat format = kTopFieldFirst;
    u32 width = 720, height = 576;
  };

  Player(Dx11Host& host, const File& file, bool isAutomatic) : host_(host), format_(file.format) {
    const ContentDescription11 content = {.frameFormat = file.format,
                                          .inputRate = {25, 1},
                                          .inputWidth = file.width,
                                          .inputHeight = file.height,
                                          .outputRate = {50, 1},
                                          .outputWidth = 1920,
                                          .outputHeight = 1080};
    const ProcessorCreate11 create = {&enumerator_, 0};
    const InputViewCreate11 createInput = {
        .resource = host_.CreateResource(kNv12, file.width, file.height),
        .enumerator = &enumerator_};
    const OutputViewCreate11 createOutput = {.resource = host_.CreateResource(kBgra8, 1920, 1080),
                                             .enumerator = &enumerator_};
    EXPECT_EQ(host_.CallVideo(15, &content, &enumerator_), 0);
    EXPECT_EQ(host_.CallVideo(23, &create, &processor_, 0u), 0);
    EXPECT_EQ(host_.CallVideo(52, &createInput, &input_, 0u), 0);
    EXPECT_EQ(host_.CallVideo(55, &createOutput, &output_, 0u), 0);
    host_.CallVideo(33, &processor_, 0u, u32(file.format));
    host_.CallVideo(43, &processor_, 0u, u32(isAutomatic));
  }
  ~Player() {
    host_.CallVideo(53, &input_);
    host_.CallVideo(56, &output_);
    host_.CallVideo(24, &processor_);
    host_.CallVideo(16, &enumerator_);
  }
  Player(const Player&) = delete;

  // The next field or frame. Whether it was deinterlaced: each plane, before both are enlarged.
  bool Play() {
    HostObject11* const past[] = {&input_, &input_};
    const BltStream11 stream = {.isEnabled = 1,
                                .outputIndex = next_ % 2,
                                .inputFrame = next_ / 2,
                                .pastCount = format_ == kFrames ? 0u : 2u,
                                .past = past,
                                .input = &input_};
    ++next_;
    const u32 before = CountPasses();
    EXPECT_EQ(host_.CallVideo(47, &processor_, &output_, 0u, 1u, &stream), 0);
    return CountPasses() - before >= 3 &&
           host_.device->GetCapManager()->QueryCurrentFeature(FeatureId::Deinterlacing) != 0;
  }

 private:
  u32 CountPasses() {
    host_.engines.FinishAll();
    std::map<u32, u32>& counts = host_.gpu.packetCounts;
    return counts[kPacketDrawAuto] + counts[kPacketDrawIndexed] + counts[kPacketDispatch];
  }

  Dx11Host& host_;
  const FrameFormat format_;
  HostObject11 enumerator_, processor_, input_, output_;
  u32 next_ = 0;
};

// Hosts tell displays and settings soon after a device is made, but pictures may come first.
void TellEvents(VideoDevice* device) {
  const u32 displays[24] = {sizeof(displays), 1, 0, 0, 0, 0, 0, 0, 0, 1920, 1080, 60};
  const u32 settings[32] = {sizeof(settings)};
  NotifyHostEvent(device, kHostEventDisplays, &displays);
  NotifyHostEvent(device, kHostEventSettings, settings);
}

constexpr Player::File kSmall, kLarge = {.width = 1920, .height = 1080}, kProgressive = {kFrames};

class InterlacedVideo : public testing::TestWithParam<u32> {
 protected:
  // With and without automatic processing.
  template <typename Check>
  void OnEachHost(const Check& check) {
    for (const bool isTold : {false, true}) {
      for (const bool isAutomatic : {false, true}) {
        SCOPED_TRACE(testing::Message() << "told " << isTold << ", automatic " << isAutomatic);
        GetMachine().registry[kAdapterRegistryPath] = {};
        Dx11Host host(RozDxxCreateDevice, GpuVariant(GetParam()));
        host.keepsRecords = false;
        ASSERT_TRUE(host.CreateDevice());
        if (isTold) TellEvents(host.device);
        check(host, isAutomatic);
        host.DestroyDevice();
      }
    }
  }
};

TEST_P(InterlacedVideo, IsDeinterlacedFromTheFirstFieldOn) {
  OnEachHost([](Dx11Host& host, bool isAutomatic) {
    for (const Player::File& file : {kSmall, kSmall, kLarge}) {
      Player player(host, file, isAutomatic);
      for (u32 field = 0; field < 4; ++field) EXPECT_TRUE(player.Play()) << field;
    }
  });
}

TEST_P(InterlacedVideo, IsDeinterlacedBesideOthers) {
  OnEachHost([](Dx11Host& host, bool isAutomatic) {
    Player player(host, kSmall, isAutomatic);
    for (const Player::File& file : {kSmall, kLarge, kProgressive}) {
      EXPECT_TRUE(player.Play());
      Player other(host, file, isAutomatic);
      for (u32 turn = 0; turn < 4; ++turn) {
        EXPECT_TRUE(player.Play()) << turn;
        EXPECT_EQ(other.Play(), file.format != kFrames) << turn;
      }
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Families, InterlacedVideo, testing::Range(0u, kGpuVariantCount));

}  // namespace
}  // namespace roz
