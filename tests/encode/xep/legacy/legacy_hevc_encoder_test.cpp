#include "encode/xep/legacy/legacy_hevc_encoder.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

#include "core/device/encoder_options.h"
#include "core/resource/video_resource.h"
#include "encode/xep/legacy/legacy_hevc_channel.h"
#include "encode/xep/legacy/legacy_hevc_config_writer.h"
#include "encode/xep/legacy/legacy_hevc_header_writer.h"
#include "encode/xep/legacy/legacy_hevc_session.h"
#include "encode/xep/property/legacy_hevc_properties.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"
#include "standin/xep_encoder_block.h"

namespace roz {
namespace {

using Id = LegacyHevcProperty;
using Ids = std::vector<u32>;

// A session with its stages, as whoever runs it has them.
struct LegacyHevcEncoderTest : testing::Test {
  LegacyHevcEncoderTest() {
    device.hevcEncodeOptions = std::make_unique<LegacyHevcEncodeOptions>();
    device.AddWriter(kEngineHevcEncode0);
    block.isLegacy = true;
    device.gpu.SetHandler(kEngineHevcEncode0, std::ref(block));
    device.CreateDefaultResource(&picture, 256, 144, ResourceFormat::NV12);
    EXPECT_EQ(CreateLegacyHevcBuffer(&device, 0x20000, 2, 0, &context), kResultOk);
    EXPECT_EQ(channel.Init(&device, 0), kResultOk);
    EXPECT_EQ(session.Initialize(), kResultOk);
    Set(Id::PictureWidth, 256);
    Set(Id::PictureHeight, 128);
  }
  ~LegacyHevcEncoderTest() override {
    Stop();
    channel.Uninit();
    device.DestroyResource(context);
    device.DestroyResource(picture);
    EXPECT_EQ(device.liveResources, 0u);
    EXPECT_EQ(block.mistakeCount, 0u);
  }

  void Start() {
    HevcHeaderParameters parameters;
    session.GetConfigSnapshot(&parameters);
    session.CloseConfiguration();
    headers = std::make_unique<LegacyHevcHeaderWriter>();
    rateControl = std::make_unique<LegacyHevcConfigWriter>(parameters);
    encoder = std::make_unique<LegacyHevcEncoder>(channel);
    const HevcSequenceBlock& sequence = parameters.sequence;
    ASSERT_EQ(headers->WriteParameterSets(&device, parameters), kResultOk);
    ASSERT_EQ(encoder->AllocateBuffer(&device, sequence.codedWidth, sequence.codedHeight, 1),
              kResultOk);
    pool = std::make_unique<LegacyHevcTaskPool>(channel, *encoder, context);
  }
  void Stop() {
    if (encoder == nullptr) return;
    while (answered < block.tasks.size()) Answer();
    session.Release();
    encoder->Release(&device);
    headers->Release(&device);
    encoder.reset();
  }

  void Set(XepPropertyId id, u32 word) {
    const XepTypedValue value{.type = session.FindProperty(0, id)->row.type, .word = word};
    EXPECT_EQ(session.SetPropertyValue(id, &value), kEncodeOk) << id;
  }

  Result Encode() {
    Set(Id::InputPicture, u32(reinterpret_cast<uintptr_t>(picture)));
    LegacyHevcTask* const task = pool->AcquireTask();
    Result result = session.Process(&device, *task);
    if (result == kResultOk) result = headers->Process(&device, *task);
    if (result == kResultOk) result = rateControl->Process(&device, *task);
    if (result == kResultOk) result = encoder->Process(&device, task, *pool);
    if (result != kResultOk) pool->Put(task);
    return result;
  }

  void Answer() {
    if (!block.answersAtOnce) block.AnswerOldest();
    ++answered;
  }

  FakeVideoDevice device{GpuVariant::k141a};
  XepEncoderBlock block{device.memory};
  VideoResource *picture = nullptr, *context = nullptr;
  LegacyHevcChannel channel;
  LegacyHevcSession session;
  std::unique_ptr<LegacyHevcHeaderWriter> headers;
  std::unique_ptr<LegacyHevcConfigWriter> rateControl;
  std::unique_ptr<LegacyHevcEncoder> encoder;
  std::unique_ptr<LegacyHevcTaskPool> pool;
  LegacyHevcOutputPiece piece;
  size_t answered = 0;
};

const Ids kHeaders = {12, 16, 18}, kQps = {5, 10}, kEnd = {0x14, 0x13, 0x11, 0xD, 0x8000003};

Ids Join(std::initializer_list<Ids> parts) {
  Ids all;
  for (const Ids& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

const Ids kSettings = {3, 4, 6, 7, 11, 15};
const Ids kRates = {8, 5, 9, 5, 9, 5, 9, 5, 9, 5, 14};
const Ids kFirstPicture = Join({kSettings, kHeaders, kRates, kQps, kEnd});

TEST_F(LegacyHevcEncoderTest, PicturesCarryWhatChanged) {
  Start();
  ASSERT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks[0].GetIds(), kFirstPicture);
  ASSERT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks[1].GetIds(), Join({kHeaders, kQps, kEnd}));

  Set(Id::LayerIndex, 2);
  Set(Id::TargetBitrate, 3000);
  Set(Id::LayerQp2, 30);
  Set(Id::LayerIndex, 0);
  Set(Id::SliceSizeInCtbs, 7);
  ASSERT_EQ(Encode(), kResultOk);
  const XepEncoderBlock::Task& task = block.tasks[2];
  EXPECT_EQ(task.GetIds(), Join({{6}, kHeaders, {5, 9}, kQps, kQps, kEnd}));
  EXPECT_EQ(task.Find(5)->payload[0], 2u);
  EXPECT_EQ(task.Find(9)->payload[5], 100u);  // of 30 pictures, where no rate was set
  EXPECT_EQ(task.Find(10)->payload[0], 30u);

  Stop();
  Start();
  ASSERT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks[3].GetIds(), kFirstPicture);
}

TEST_F(LegacyHevcEncoderTest, DescribesThePicture) {
  Set(Id::PictureHeight, 130);
  Set(Id::PictureFormatCode, 1);
  Start();
  Encode();
  Encode();
  const u32 pitch = GetFramePlane(picture, 0)->GetPitchInFormat(SurfaceFormat::R8);
  constexpr u32 kNone = ~0u, kLuma = 256 * 144, kChroma = (kLuma / 2 + 255) & ~255u;
  constexpr u32 kPicture = kLuma + kChroma;  // each has a second one

  EXPECT_EQ(Ids(block.tasks[0].packages[0].payload.begin(),
                block.tasks[0].packages[0].payload.begin() + 10),
            (Ids{1, 256, 144, 0, 14, 0, 0, 256, 256, 1}));
  const Ids first = block.tasks[0].Find(0xD)->payload, second = block.tasks[1].Find(0xD)->payload;
  EXPECT_EQ(first[0], 27648u);  // room for the output
  EXPECT_EQ(
      Ids(first.begin() + 7, first.begin() + 23),
      (Ids{pitch, pitch, 0, 0, 2, kNone, kNone, 2 * kPicture, 0, 2 * kPicture + kLuma, 4 * kPicture,
           4 * kPicture + kLuma, 3 * kPicture, 3 * kPicture + kLuma, kNone, kNone}));
  EXPECT_EQ(Ids(second.begin() + 11, second.begin() + 17),
            (Ids{1, 2 * kPicture, 2 * kPicture + kLuma, 0, 0, kLuma}));
}

TEST_F(LegacyHevcEncoderTest, GivesOutHeadersThenData) {
  Start();
  block.answersAtOnce = false;
  Encode();
  EXPECT_EQ(encoder->QueryOutput(&device, piece), kResultBusy);
  Answer();
  ASSERT_EQ(encoder->QueryOutput(&device, piece), kResultOk);
  const std::vector<u8> start(piece.data, piece.data + 13);
  EXPECT_EQ(start, (std::vector<u8>{0, 0, 0, 1, 0x46, 1, 0x10, 0, 0, 0, 1, 0x40, 1}));
  EXPECT_TRUE(piece.isFirst && !piece.isLast);

  ASSERT_EQ(encoder->QueryOutput(&device, piece), kResultOk);
  EXPECT_EQ(piece.taskId, 1u);
  EXPECT_EQ(piece.size, 4u);
  EXPECT_EQ(piece.data[0], 1);
  EXPECT_TRUE(!piece.isFirst && piece.isLast);
  EXPECT_EQ(piece.longTermUsed, 0xFFFFu);
  EXPECT_EQ(encoder->QueryOutput(&device, piece), kResultBusy);
}

TEST_F(LegacyHevcEncoderTest, PicturesWaitForRoom) {
  Start();
  block.answersAtOnce = false;
  for (u32 i = 0; i < 10; ++i) ASSERT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks.size(), 7u);  // one of the eight records stays free

  Answer();
  for (u32 i = 0; i < 2; ++i) EXPECT_EQ(encoder->QueryOutput(&device, piece), kResultOk);
  EXPECT_EQ(encoder->QueryOutput(&device, piece), kResultBusy);
  EXPECT_EQ(block.tasks.size(), 8u);
}

TEST_F(LegacyHevcEncoderTest, OnePictureAlwaysHasRoom) {
  device.hevcEncodeOptions->worstCaseNumOutputs = 1;
  Start();
  EXPECT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks.size(), 1u);
}

TEST_F(LegacyHevcEncoderTest, WhatIsLostWithAPictureComesAgain) {
  Start();
  GetFramePlane(picture, 0)->swizzleMode = 5;
  device.hevcEncodeOptions->tilingForm = true;
  EXPECT_EQ(Encode(), kResultInvalid);
  GetFramePlane(picture, 0)->swizzleMode = 6;
  ASSERT_EQ(Encode(), kResultOk);
  EXPECT_EQ(block.tasks[0].Find(0xD)->payload[10], 6u);
  EXPECT_EQ(block.tasks[0].Find(0xD)->payload[11], 2u);  // the stream begins only now

  const Ids ids = block.tasks[0].GetIds();
  EXPECT_EQ(Ids(ids.begin(), ids.begin() + 20),
            Ids(kFirstPicture.begin(), kFirstPicture.begin() + 20));
}

TEST_F(LegacyHevcEncoderTest, StopsWithPicturesOnTheirWay) {
  Start();
  block.answersAtOnce = false;
  for (u32 i = 0; i < 9; ++i) Encode();
  Stop();
  EXPECT_EQ(block.tasks.size(), 7u);
  Start();
  EXPECT_EQ(Encode(), kResultOk);
}

}  // namespace
}  // namespace roz
