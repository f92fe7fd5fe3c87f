#include "encode/xep/interface/property_commands.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <vector>

#include "encode/xep/interface/legacy_hevc_factory.h"
#include "encode/xep/legacy/legacy_hevc_session.h"
#include "encode/xep/property/analysis_properties.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/property/legacy_hevc_properties.h"
#include "platform/rounding.h"
#include "tests/encode/xep/interface/property_application.h"

namespace roz {
namespace {

class AllInterfaces : public testing::TestWithParam<u32> {};
INSTANTIATE_TEST_SUITE_P(Types, AllInterfaces, testing::Values(kHevc, kH264, kLegacyHevc, kThird));

TEST_P(AllInterfaces, StatesOfASession) {
  Encoder encoder(GetParam());
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  const u32 idleResources = encoder.device.liveResources;
  struct Step {
    u32 state, status;
  };
  for (const auto& [state, status] : {Step{0, kEncodeOk},
                                      {2, kEncodeWrongState},
                                      {1, kEncodeOk},
                                      {1, kEncodeOk},
                                      {7, kEncodeBadArgument},
                                      {2, kEncodeOk},
                                      {1, kEncodeOk},
                                      {2, kEncodeOk},
                                      {0, kEncodeOk}}) {
    EXPECT_EQ(encoder.SetState(state), status) << state;
  }
  EXPECT_EQ(encoder.device.liveResources, idleResources);
  EXPECT_EQ(encoder.SetState(1), kEncodeOk);

  const u32 handle = encoder.session;
  EXPECT_EQ(encoder.Run(GetNumbers(GetParam()).destroy), kEncodeOk);
  EXPECT_EQ(encoder.session, handle);
  EXPECT_EQ(encoder.Run(GetNumbers(GetParam()).destroy), kEncodeBadArgument);
  EXPECT_EQ(encoder.SetState(1), kEncodeBadArgument);
}

TEST_P(AllInterfaces, AStartThatFailsLeavesNothingBehind) {
  Encoder encoder(GetParam());
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  const u32 idleResources = encoder.device.liveResources;
  u32 failures = 0;
  for (encoder.device.failCreation = 1; encoder.SetState(1) != kEncodeOk;) {
    EXPECT_EQ(encoder.device.liveResources, idleResources);
    EXPECT_EQ(encoder.words[2], kEncodeFailed);
    encoder.device.failCreation = ++failures + 1;
    ASSERT_LT(failures, 10u);
  }
  encoder.device.failCreation = 0;
  EXPECT_EQ(encoder.SetState(0), kEncodeOk);

  encoder.device.commandSpaceIsFull = true;
  EXPECT_EQ(encoder.SetState(1), kEncodeFailed);
  EXPECT_EQ(encoder.device.liveResources, idleResources);
  encoder.device.commandSpaceIsFull = false;
  const u32 widthId = GetParam() == kH264 ? 2 : GetParam() == kThird ? 0 : 1;
  EXPECT_EQ(encoder.Set(widthId, ValueType::Unsigned, 1280), kEncodeOk);  // static, so it is idle
}

TEST_P(AllInterfaces, VersionsAndInstances) {
  struct Case {
    u32 type, newest, other;
    std::vector<u32> instances;  // accepted codes
  };
  const Case cases[] = {{kHevc, 0x00100000, 0x00100001, {0, 1}},
                        {kH264, 0x00110000, 0x00110001, {0, 1}},
                        {kLegacyHevc, 0x00040007, 0x00050007, {0, 1, 2, 3}},
                        {kThird, 0x00010002, 0x00010001, {0, 1, 2, 3, 4, 5, 6}}};
  const Case& c = *std::ranges::find(cases, GetParam(), &Case::type);
  Encoder encoder(GetParam());
  u32 version = 0;
  ASSERT_EQ(encoder.Run(kQueryVersion, {Encoder::At(&version)}), kEncodeOk);
  EXPECT_EQ(version, c.newest);

  encoder.session = 5;
  EXPECT_EQ(encoder.Create(c.other), kEncodeBadVersion);
  EXPECT_EQ(encoder.session, 0u);
  for (u32 code = 0; code <= 6; ++code) {
    const bool isKnown = std::ranges::count(c.instances, code) != 0;
    EXPECT_EQ(encoder.Create(c.newest, code), isKnown ? kEncodeOk : kEncodeFailed) << code;
  }

  encoder.words[0] = 21;
  EXPECT_EQ(encoder.factory->Execute(&encoder.device, encoder.words, 0, nullptr), 0u);
  EXPECT_EQ(encoder.words[2], 0x40000000u);
}

TEST_P(AllInterfaces, NeedTheirEncoder) {
  Encoder encoder(GetParam());
  encoder.options->hevcAvailable = encoder.options->h264Available = false;
  encoder.options->aswAvailable = encoder.device.hevcEncodeOptions->hevcEncEnabled = false;
  const u32 resources = encoder.device.liveResources;
  EXPECT_EQ(encoder.Create(), kEncodeFailed);
  EXPECT_EQ(encoder.device.liveResources, resources);
}

TEST(PropertyCommandsTest, PropertiesOfASession) {
  Encoder encoder(kH264);
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  EXPECT_EQ(encoder.Get(H264Property::PictureWidth), kEncodeOk);
  EXPECT_EQ(encoder.value.word, 1920u);
  EXPECT_EQ(encoder.Set(H264Property::PictureWidth, ValueType::Unsigned, 1280), kEncodeOk);
  EXPECT_EQ(encoder.Get(H264Property::PictureWidth), kEncodeOk);
  EXPECT_EQ(encoder.value.word, 1280u);

  EXPECT_EQ(encoder.Get(96), kNothing);  // of the output
  EXPECT_EQ(encoder.Get(104), kEncodeOk);
  EXPECT_EQ(encoder.value.type, ValueType::Bool);
  EXPECT_EQ(encoder.Get(133), kEncodeBadArgument);
  EXPECT_EQ(encoder.Get(~0u), kEncodeBadArgument);
  EXPECT_EQ(encoder.Set(96, ValueType::Unsigned, 1), kEncodeWrongState);

  XepTypedValue values[16];
  u32 count = 16;
  EXPECT_EQ(encoder.Run(kGetRange, {H264Property::PictureHeight, 1, Encoder::At(&values[0]),
                                    Encoder::At(&values[1])}),
            kEncodeOk);
  EXPECT_EQ(values[0].word, 4096u);
  EXPECT_EQ(values[1].word, 16u);
  EXPECT_EQ(
      encoder.Run(kGetList, {H264Property::Profile, 0, Encoder::At(&count), Encoder::At(values)}),
      kEncodeOk);
  EXPECT_EQ(count, 3u);
  EXPECT_EQ(encoder.Run(kGetList, {96, 0, Encoder::At(&count), Encoder::At(values)}),
            kEncodeWrongState);
  EXPECT_EQ(encoder.Run(kGetRange, {2, 0, 0, Encoder::At(values)}), kEncodeBadArgument);

  for (const auto& [id, isSupported] : {std::pair{2u, 1u}, {96u, 0u}, {200u, 0u}, {~0u, 0u}}) {
    EXPECT_EQ(encoder.Run(kIsSupported, {id, Encoder::At(&count)}), kEncodeOk);
    EXPECT_EQ(count, isSupported) << id;
  }
}

TEST(PropertyCommandsTest, AnAddressFromTheApplicationIsNoResource) {
  Encoder encoder(kH264);
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  ASSERT_EQ(encoder.SetState(1), kEncodeOk);
  encoder.resourceCount = 0;
  EXPECT_EQ(encoder.Set(H264Property::InputPictureResource, ValueType::Resource, 0x1234),
            kEncodeOk);
  u32 id = 0;
  EXPECT_EQ(encoder.Run(13, {Encoder::At(&id)}), kEncodeFailed);  // there is no picture
}

// Sessions are 1920 x 1088. The GPU reads and writes that much, whatever it is given.
TEST(PropertyCommandsTest, TheGpuGetsOnlyPicturesThatAreLargeEnough) {
  struct Case {
    u32 type, property;
    u32 width, height;
    bool isGood;
    ResourceFormat format = ResourceFormat::NV12;
  };
  constexpr ResourceFormat kYv12 = ResourceFormat::YV12;
  constexpr u32 kLegacyInput = LegacyHevcProperty::InputPicture;
  constexpr u32 kThirdSecond = AnalysisProperty::SecondPictureResource;
  for (const Case& c : {Case{kHevc, HevcProperty::InputPictureResource, 1920, 1080, true},
                        {kHevc, HevcProperty::InputPictureResource, 1920, 1072, false},
                        {kHevc, HevcProperty::TargetPicture, 64, 64, false},
                        {kHevc, HevcProperty::TargetPicture, 1920, 1080, false, kYv12},
                        {kHevc, HevcProperty::SecondInput, 1904, 1088, false},
                        {kH264, H264Property::InputPictureResource, 16, 16, false},
                        {kH264, H264Property::TargetPicture, 4096, 2160, true},
                        {kH264, H264Property::SecondInput, 960, 544, false},
                        {kLegacyHevc, kLegacyInput, 1280, 720, false},
                        {kLegacyHevc, kLegacyInput, 1920, 1080, true},
                        {kLegacyHevc, LegacyHevcProperty::TargetPicture, 64, 64, false},
                        {kThird, AnalysisProperty::InputPictureResource, 640, 480, false},
                        {kThird, kThirdSecond, 640, 480, false},
                        {kThird, kThirdSecond, 1920, 1080, true}}) {
    SCOPED_TRACE(testing::Message() << c.type << ", " << c.property << ": " << c.width);
    Encoder encoder(c.type);
    ASSERT_EQ(encoder.Create(), kEncodeOk);
    ASSERT_EQ(encoder.SetState(1), kEncodeOk);
    const u32 input = c.type == kHevc         ? u32(HevcProperty::InputPictureResource)
                      : c.type == kH264       ? u32(H264Property::InputPictureResource)
                      : c.type == kLegacyHevc ? kLegacyInput
                                              : u32(AnalysisProperty::InputPictureResource);
    ASSERT_EQ(encoder.Set(input, ValueType::Resource, 0), kEncodeOk);

    VideoResource* const whole = encoder.picture;
    encoder.device.CreateDefaultResource(&encoder.picture, c.width, RoundUp(c.height, 16),
                                         c.format);
    encoder.picture->height = c.height;  // memory has whole macroblocks
    for (u32 plane = 0; plane < 2; ++plane) GetFramePlane(encoder.picture, plane)->swizzleMode = 0;
    ASSERT_EQ(encoder.Set(c.property, ValueType::Resource, 0), kEncodeOk);
    const size_t before = encoder.device.submissions.size();
    u32 id = 0;
    EXPECT_EQ(encoder.Run(GetNumbers(c.type).submit, {Encoder::At(&id)}),
              c.isGood ? kEncodeOk : kEncodeBadArgument);
    EXPECT_EQ(encoder.device.submissions.size(), before + c.isGood);
    encoder.device.DestroyResource(encoder.picture);
    encoder.picture = whole;
  }
}

TEST(PropertyCommandsTest, HeadersBeforeTheStart) {
  struct Case {
    u32 type, command;
    u8 nalHeader;
  };
  for (const auto& [type, command, nalHeader] : {Case{kH264, 11, 0x67},
                                                 {kH264, 12, 0x68},
                                                 {kHevc, 11, 0x40},
                                                 {kHevc, 12, 0x42},
                                                 {kHevc, 13, 0x44}}) {
    Encoder encoder(type);
    ASSERT_EQ(encoder.Create(), kEncodeOk);
    u8 header[256];
    u32 size = 0;
    ASSERT_EQ(encoder.Run(command, {0, Encoder::At(&size)}), kEncodeOk);
    const u32 needed = size;
    ASSERT_GT(needed, 5u);
    --size;
    EXPECT_EQ(encoder.Run(command, {Encoder::At(header), Encoder::At(&size)}), kEncodeFailed);
    EXPECT_EQ(size, needed - 1);
    size = sizeof(header);
    ASSERT_EQ(encoder.Run(command, {Encoder::At(header), Encoder::At(&size)}), kEncodeOk);
    EXPECT_EQ(size, needed);
    EXPECT_EQ(header[4], nalHeader);
  }
}

// From the application's picture to the encoder's bytes.
TEST(PropertyCommandsTest, APictureComesBackAsBytes) {
  struct Case {
    u32 type, pictureProperty, firstOutput;
    bool XepEncodeOptions::*generation;  // null: the oldest
  };
  for (const auto& [type, pictureProperty, firstOutput, generation] :
       {Case{kH264, H264Property::InputPictureResource, 96, &XepEncodeOptions::qmcFlag},
        {kH264, H264Property::InputPictureResource, 96, &XepEncodeOptions::qmc3Flag},
        {kHevc, HevcProperty::InputPictureResource, 100, &XepEncodeOptions::qmc2Flag},
        {kHevc, HevcProperty::InputPictureResource, 100, nullptr}}) {
    Encoder encoder(type);
    encoder.options->qmc2Flag = false;
    if (generation != nullptr) encoder.options->*generation = true;
    const Numbers numbers = GetNumbers(type);
    u32 id = 0;
    ASSERT_EQ(encoder.Create(), kEncodeOk);
    EXPECT_EQ(encoder.Run(numbers.submit, {Encoder::At(&id)}), kEncodeWrongState);
    EXPECT_EQ(encoder.Run(numbers.query), kNothing);
    ASSERT_EQ(encoder.SetState(1), kEncodeOk);
    ASSERT_EQ(encoder.Set(pictureProperty, ValueType::Resource, 0), kEncodeOk);
    ASSERT_EQ(encoder.Run(numbers.submit, {Encoder::At(&id)}), kEncodeOk);
    EXPECT_EQ(id, 2u);  // the start was the first

    // Headers may come as a piece of their own; the start may answer too.
    u32 size = 0;
    do {
      ASSERT_EQ(encoder.Run(numbers.query), kEncodeOk);
      encoder.Get(firstOutput);
      id = encoder.value.word;
      encoder.Get(firstOutput + 4);
      const bool isLast = encoder.value.word != 0;
      encoder.Get(firstOutput + 2);
      size = encoder.value.word;
      if (isLast && id == 2) break;
    } while (true);
    EXPECT_EQ(size, 4u);
    ASSERT_EQ(encoder.Get(firstOutput + 1), kEncodeOk);
    EXPECT_EQ(encoder.value.type, ValueType::Unsigned2);
    EXPECT_EQ(*reinterpret_cast<const u32*>(encoder.value.word), 0x02020202u);
    EXPECT_EQ(encoder.Run(numbers.query), kNothing);

    ASSERT_EQ(encoder.SetState(0), kEncodeOk);
    EXPECT_EQ(encoder.Get(firstOutput), kNothing);
    EXPECT_EQ(encoder.block.mistakeCount, 0u);
    EXPECT_EQ(encoder.block.tasks.back().packages.back().id & 0xFFFFFF, 2u);  // ends the stream
  }
}

TEST(PropertyCommandsTest, TellsTheApplicationThatAPictureIsDone) {
  Encoder encoder(kH264);
  std::promise<void> done;
  const CompletionCallback callback = {&done, [](void* context) -> u32 {
                                         static_cast<std::promise<void>*>(context)->set_value();
                                         return 0;
                                       }};
  ASSERT_EQ(encoder.Run(18, {0x00110000, 0, Encoder::At(&callback), Encoder::At(&encoder.session)}),
            kEncodeOk);
  ASSERT_EQ(encoder.SetState(1), kEncodeOk);
  encoder.Set(H264Property::InputPictureResource, ValueType::Resource, 0);
  u32 id = 0;
  ASSERT_EQ(encoder.Run(13, {Encoder::At(&id)}), kEncodeOk);
  done.get_future().wait();
}

TEST(PropertyCommandsTest, PresetsAndVuiOnlyBeforeTheStart) {
  Encoder encoder(kHevc);
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  const u32 data[6] = {1, 2, 3, 4, 5, 6};
  const auto setBlock = [&](u32 kind, const void* from) {
    return encoder.Run(17, {kind, Encoder::At(from)});
  };
  EXPECT_EQ(encoder.Run(kSetPreset, {5}), kEncodeOk);
  EXPECT_EQ(encoder.Run(kSetPreset, {7}), kEncodeBadArgument);
  EXPECT_EQ(setBlock(5, data), kEncodeOk);
  EXPECT_EQ(setBlock(5, nullptr), kEncodeOk);
  EXPECT_EQ(setBlock(6, data), kEncodeBadArgument);
  ASSERT_EQ(encoder.SetState(1), kEncodeOk);
  EXPECT_EQ(encoder.Run(kSetPreset, {5}), kEncodeWrongState);
  EXPECT_EQ(setBlock(0, data), kEncodeFailed);

  const u32 metadata[10] = {};
  EXPECT_EQ(encoder.Run(18, {0, Encoder::At(metadata), 1}), kEncodeOk);
  EXPECT_EQ(encoder.Run(18, {1, 0, 2}), kEncodeBadArgument);
  EXPECT_EQ(encoder.Run(18, {1, 0, 1}), kEncodeOk);
}

TEST(PropertyCommandsTest, DeviceValuesComeInTheDriversOrder) {
  for (const auto& [type, command] : {std::pair{kHevc, 19u}, {kH264, 17u}}) {
    Encoder encoder(type);
    encoder.contexts[0]->engineInfo[0] = 7;
    encoder.contexts[0]->engineInfo[1] = 8;
    u32 values[2] = {};
    ASSERT_EQ(encoder.Run(command, {Encoder::At(values)}), kEncodeOk);
    EXPECT_EQ(values[0], 7u);
    EXPECT_EQ(values[1], 8u);
  }
}

TEST(PropertyCommandsTest, TheThirdTypeDescribesItsOutput) {
  struct Case {
    u32 codec, granularity, kinds;
    std::vector<std::vector<u32>> regions;  // {kind, offset, size}
  };
  for (const Case& c : {Case{0, 1, 1, {{1, 0, 32'640}}},
                        {0, 1, 7, {{1, 0, 32'640}, {2, 32'640, 32'640}, {4, 65'280, 1}}},
                        {0, 1, 0, {{0, 0, 65'280}}},
                        {1, 4, 1, {{1, 0, 510}}}}) {
    Encoder encoder(kThird);
    ASSERT_EQ(encoder.Create(), kEncodeOk);
    encoder.Set(AnalysisProperty::PictureWidth, ValueType::Unsigned, 1920);
    encoder.Set(AnalysisProperty::PictureHeight, ValueType::Unsigned, 1080);
    ASSERT_EQ(encoder.Set(AnalysisProperty::Codec, ValueType::Unsigned, c.codec), kEncodeOk);
    ASSERT_EQ(encoder.Set(AnalysisProperty::Granularity, ValueType::Unsigned, c.granularity),
              kEncodeOk);
    ASSERT_EQ(encoder.Set(AnalysisProperty::OutputKinds, ValueType::Unsigned, c.kinds), kEncodeOk);
    OutputRegion regions[3];
    u32 count = 0;
    EXPECT_EQ(encoder.Run(10, {Encoder::At(regions), Encoder::At(&count)}), kEncodeFailed);
    ASSERT_EQ(encoder.SetState(1), kEncodeOk);
    ASSERT_EQ(encoder.Run(10, {Encoder::At(regions), Encoder::At(&count)}), kEncodeOk);
    ASSERT_EQ(count, c.regions.size());
    for (u32 i = 0; i < count; ++i) {
      EXPECT_EQ((std::vector<u32>{regions[i].kind, regions[i].offset, regions[i].size}),
                c.regions[i]);
    }
  }
}

TEST(PropertyCommandsTest, TheThirdTypeSubmitsItsPictures) {
  Encoder encoder(kThird);
  ASSERT_EQ(encoder.Create(), kEncodeOk);
  ASSERT_EQ(encoder.SetState(1), kEncodeOk);
  EXPECT_EQ(encoder.Run(11), kEncodeFailed);  // it has none
  for (const u32 id :
       {AnalysisProperty::InputPictureResource, AnalysisProperty::SecondPictureResource,
        AnalysisProperty::OutputBufferResource}) {
    ASSERT_EQ(encoder.Set(id, ValueType::Resource, 0), kEncodeOk);
  }
  VideoResource* const picture = encoder.picture;  // 4 bytes for a word of each macroblock
  encoder.device.CreateDefaultResource(&encoder.picture, 4, 1, ResourceFormat::X8);
  encoder.Set(AnalysisProperty::OutputBufferResource, ValueType::Resource, 0);
  EXPECT_EQ(encoder.Run(11), kEncodeFailed);
  encoder.device.DestroyResource(encoder.picture);
  encoder.picture = picture;
  encoder.Set(AnalysisProperty::OutputBufferResource, ValueType::Resource, 0);

  constexpr u32 kQp = 37;
  ASSERT_EQ(encoder.Set(AnalysisProperty::Qp, ValueType::Unsigned, kQp), kEncodeOk);
  encoder.device.commandSpaceIsFull = true;
  EXPECT_EQ(encoder.Run(11), kEncodeFailed);
  encoder.device.commandSpaceIsFull = false;
  ASSERT_EQ(encoder.Run(11), kEncodeOk);
  const std::vector<u32>& words = encoder.device.submissions.back().words;
  EXPECT_EQ(words[words.size() - 1], 0x100000Au);
  EXPECT_EQ(std::ranges::count(words, kQp), 1);  // the refused picture has not taken it along
  EXPECT_EQ(words[8], words.size() * 4 - 24);    // bytes of the task, behind the first package
}

TEST(PropertyCommandsTest, TheOlderEncoderHearsOfItsSessions) {
  Encoder encoder(kLegacyHevc);
  ASSERT_EQ(encoder.Create(0x00040007, 2), kEncodeOk);
  ASSERT_EQ(encoder.SetState(1), kEncodeOk);
  const Submission open = encoder.device.submissions.back();
  EXPECT_EQ(open.engineKind, u32(kEngineHevcEncode1));
  ASSERT_EQ(open.words.size(), 13u);
  EXPECT_EQ(open.words[12], 0x8000001u);
  EXPECT_EQ(open.patches[0].word, 5u);
  EXPECT_EQ(open.patches[0].highWord, 4u);
  EXPECT_EQ(open.patches[0].type, 0x58u);

  ASSERT_EQ(encoder.SetState(0), kEncodeOk);
  std::vector<u32> expected = open.words;
  expected[12] = 0x8000002;
  EXPECT_EQ(encoder.device.submissions.back().words, expected);
}

TEST(PropertyCommandsTest, PresetsOfTheOlderEncoder) {
  using Id = LegacyHevcProperty;
  struct Case {
    u32 height, preset;
    u32 pair1A, rangeB, flagM, flagN;
  };
  for (const Case& c :
       {Case{480, 5, 8, 240, 1, 1}, {496, 0, 4, 240, 0, 0}, {480, 10, 4, 255, 0, 0}}) {
    LegacyHevcSession session;
    ASSERT_EQ(session.Initialize(), kResultOk);
    const XepTypedValue height = {ValueType::Unsigned, c.height};
    ASSERT_EQ(session.SetPropertyValue(Id::PictureHeight, &height), kEncodeOk);
    const bool wasSet = session.ReadProperty(0, Id::EncodeConfigFlagN) != 0;
    ASSERT_EQ(ApplyLegacyHevcPreset(session, c.preset), kEncodeOk);
    EXPECT_EQ(session.ReadProperty(0, Id::ConfigPair1A), c.pair1A);
    EXPECT_EQ(session.ReadProperty(0, Id::ConfigRangeValueB), c.rangeB);
    EXPECT_EQ(session.ReadProperty(0, Id::EncodeConfigFlagM), c.flagM);
    EXPECT_EQ(session.ReadProperty(0, Id::EncodeConfigFlagN), c.flagN || wasSet);
  }
  LegacyHevcSession session;
  ASSERT_EQ(session.Initialize(), kResultOk);
  EXPECT_EQ(ApplyLegacyHevcPreset(session, 1), kEncodeBadArgument);
}

}  // namespace
}  // namespace roz
