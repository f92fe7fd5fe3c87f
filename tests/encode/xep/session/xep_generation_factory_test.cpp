#include "encode/xep/session/xep_generation_factory.h"

#include <gtest/gtest.h>

#include "core/adapter/platform_info.h"
#include "core/device/encoder_options.h"
#include "core/resource/resource_create_desc.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/stats/encode_stats_logger.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum XepSessionType;

struct XepGenerationFactoryTest : testing::Test {
  XepGenerationFactoryTest() {
    device.xepEncodeOptions = std::make_unique<XepEncodeOptions>();
    options = device.xepEncodeOptions.get();
  }
  ~XepGenerationFactoryTest() override { EXPECT_EQ(device.liveResources, 0u); }

  static const ResourceCreateDesc& GetDesc(VideoResource* resource) {
    return static_cast<FakeResource*>(resource)->desc;
  }

  FakeVideoDevice device;
  XepEncodeOptions* options = nullptr;
};

TEST_F(XepGenerationFactoryTest, TheFlagsChooseTheGeneration) {
  struct Case {
    XepSessionType type;
    u32 flags;        // Qmc, Qmc2, Qmc3
    u32 versionWord;  // of the first package; 0: no generation
  };
  for (const Case& c :
       {Case{H264, 0b000, 0}, Case{H264, 0b111, 0x1000C}, Case{H264, 0b110, 0x1000E},
        Case{H264, 0b100, 0x1000D}, Case{Hevc, 0b000, 0x10003}, Case{Hevc, 0b001, 0x1000C},
        Case{Hevc, 0b110, 0x1000E}, Case{Hevc, 0b100, 0x1000D}, Case{AnalysisH264, 0b001, 0},
        Case{AnalysisH264, 0b111, 0x1000E}, Case{AnalysisHevc, 0b101, 0x1000D}}) {
    options->qmcFlag = (c.flags & 1) != 0;
    options->qmc2Flag = (c.flags & 2) != 0;
    options->qmc3Flag = (c.flags & 4) != 0;
    const auto factory = ChooseGeneration(*options, c.type);
    ASSERT_EQ(factory != nullptr, c.versionWord != 0) << c.flags;
    if (factory == nullptr) continue;

    const auto packages = factory->CreateFirmwareInterface();
    EXPECT_EQ(packages->GetCodec(),
              c.type == H264 || c.type == AnalysisH264 ? XepCodec::H264 : XepCodec::Hevc);
    ASSERT_EQ(packages->WriteInterfaceInfo(nullptr), kResultOk);
    EXPECT_EQ(packages->GetWords()[c.versionWord == 0x10003 ? 3 : 2], c.versionWord);
  }
}

TEST_F(XepGenerationFactoryTest, AllocatesWhatDriverAndFirmwareShare) {
  options->qmc2Flag = options->logDump = true;
  const auto factory = ChooseGeneration(*options, H264);
  factory->outputSlotSize = ComputeOutputSlotSize(*options, 1920, 1088);
  EXPECT_EQ(factory->outputSlotSize, 3'133'440u);
  ASSERT_EQ(factory->AllocateBuffers(&device), kResultOk);

  EXPECT_EQ(factory->GetWorkBuffer().size, 131'072u);
  EXPECT_EQ(GetDesc(factory->GetWorkBuffer().resource).heapType, 3u);
  EXPECT_EQ(factory->GetFeedbackBuffer().size, 6'792u);
  EXPECT_EQ(factory->GetFeedbackBuffer().resource->height, 27u);
  EXPECT_EQ(factory->GetOutputBuffer().size, 3 * 3'133'440u);
  EXPECT_NE(factory->GetOutputBuffer().address, nullptr);

  const auto logger = factory->CreateStatsLogger(true);
  EXPECT_EQ(logger->GetBytesPerPicture(), 3'133'440u);
  EXPECT_FALSE(logger->HasOutput());
  EXPECT_EQ(factory->CreateStatsLogger(false)->GetBytesPerPicture(), 0u);
  factory->ReleaseBuffers(&device);
}

TEST_F(XepGenerationFactoryTest, TheRingHasRoomForTheSlicesOfAllPictures) {
  struct Case {
    bool qmc, qmc2;
    u32 slices, ringSize, entries;
  };
  for (const Case& c :
       {Case{false, true, 64, 16, 193}, Case{false, true, 1, 16, 16}, Case{true, false, 64, 16, 16},
        Case{false, false, 2, 0, 16}, Case{false, true, 1, 2, 4}}) {
    options->qmcFlag = c.qmc;
    options->qmc2Flag = c.qmc2;
    options->feedbackRingSize = c.ringSize;
    const auto factory = ChooseGeneration(*options, Hevc);
    factory->outputSlotSize = 256;
    factory->recordsPerPicture = c.slices;
    ASSERT_EQ(factory->AllocateBuffers(&device), kResultOk);
    EXPECT_EQ(factory->GetFeedbackEntryCount(), c.entries);
    EXPECT_TRUE(factory->CreateStatsLogger(true)->CanAccept(0, 0));
    factory->ReleaseBuffers(&device);
  }
}

TEST_F(XepGenerationFactoryTest, SettingsMoveTheBuffers) {
  options->qmc2Flag = true;
  device.SetSetting(kSetting_XepDisableLocalBuffer, 1);
  const auto qmc2 = ChooseGeneration(*options, Hevc);
  qmc2->outputSlotSize = 256;
  ASSERT_EQ(qmc2->AllocateBuffers(&device), kResultOk);
  EXPECT_EQ(GetDesc(qmc2->GetWorkBuffer().resource).heapType, 7u);
  EXPECT_EQ(GetDesc(qmc2->GetWorkBuffer().resource).accessKind, 2u);
  qmc2->ReleaseBuffers(&device);

  options->qmc2Flag = false;
  options->qmc3Flag = options->localMemory = true;
  VideoResource* buffer = nullptr;
  ASSERT_EQ(ChooseGeneration(*options, Hevc)->CreateBuffer(&device, 1000, &buffer), kResultOk);
  EXPECT_EQ(GetDesc(buffer).heapType, 5u);
  EXPECT_EQ(buffer->height, 4u);
  device.DestroyResource(buffer);

  // The oldest generation reaches its buffers past the address translation on some GPUs.
  options->qmc3Flag = false;
  auto& engines = device.shell->platform->adapter.engineAvailable;
  for (const bool hasBoth : {true, false}) {
    engines[12] = 1;
    engines[13] = hasBoth;
    const auto oldest = ChooseGeneration(*options, Hevc);
    oldest->outputSlotSize = 256;
    ASSERT_EQ(oldest->AllocateBuffers(&device), kResultOk);
    EXPECT_EQ(GetDesc(oldest->GetWorkBuffer().resource).flags, hasBoth ? 0x11u : 0x2011u);
    EXPECT_EQ(GetDesc(oldest->GetFeedbackBuffer().resource).flags, hasBoth ? 1u : 0x2001u);
    EXPECT_EQ(oldest->CreateAuxBuffer(&device, 1000, &buffer), kResultFailed);
    oldest->ReleaseBuffers(&device);
  }
}

TEST_F(XepGenerationFactoryTest, AFailureLeavesNothingBehind) {
  options->qmcFlag = true;
  for (u32 step = 0; step < 5; ++step) {
    device.failCreation = step < 3 ? step + 1 : 0;
    device.failLock = step >= 3 ? step - 2 : 0;
    const auto factory = ChooseGeneration(*options, Hevc);
    factory->outputSlotSize = 256;
    EXPECT_NE(factory->AllocateBuffers(&device), kResultOk) << step;
    factory->ReleaseBuffers(&device);
  }
  device.failLock = 0;

  options->worstCaseOutputs = 1'000'000;  // no slot has room for anything
  const auto factory = ChooseGeneration(*options, Hevc);
  factory->outputSlotSize = ComputeOutputSlotSize(*options, 64, 16);
  EXPECT_EQ(factory->AllocateBuffers(&device), kResultInvalid);
  factory->ReleaseBuffers(&device);
}

}  // namespace
}  // namespace roz
