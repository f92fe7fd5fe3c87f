#include "encode/xep/property/xep_session.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/device/encoder_options.h"
#include "encode/xep/property/analysis_properties.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/property/legacy_hevc_properties.h"

namespace roz {
namespace {

using H264 = H264Property;
using Hevc = HevcProperty;
using Legacy = LegacyHevcProperty;
using Third = AnalysisProperty;

class Session : public XepSession {
 public:
  explicit Session(const PropertyTable& table, u32 conditions = 0) : XepSession(table) {
    EXPECT_EQ(BuildProperties({conditions, 1234}), kResultOk);
  }

  u32 Set(XepPropertyId id, u32 word) {
    const XepTypedValue value{.type = FindProperty(0, id)->row.type, .word = word};
    return SetPropertyValue(id, &value);
  }
  u32 Get(XepPropertyId id) {
    XepTypedValue value;
    EXPECT_EQ(GetPropertyValue(id, &value), kEncodeOk);
    return value.word;
  }
  std::pair<u32, u32> GetRange(XepPropertyId id, bool absolute = false) {
    XepTypedValue maximum, minimum;
    EXPECT_EQ(GetPropertyRange(id, absolute, &maximum, &minimum), kEncodeOk);
    return {minimum.word, maximum.word};
  }
  std::vector<u32> GetList(XepPropertyId id, bool full = false) {
    XepTypedValue values[16];
    u32 count = 16;
    EXPECT_EQ(GetPropertyValueList(id, full, &count, values), kEncodeOk);
    std::vector<u32> words;
    for (u32 i = 0; i < count; ++i) words.push_back(values[i].word);
    return words;
  }
};

struct Step {
  XepPropertyId id;
  u32 value;
  u32 status = kEncodeOk;
};

struct Case {
  const char* name;
  const PropertyTable& table;
  u32 conditions;
  std::vector<Step> steps;
};

void PrintTo(const Case& testCase, std::ostream* out) { *out << testCase.name; }

class SettingPropertiesTest : public testing::TestWithParam<Case> {};

// What is refused must change nothing: each value is read back, and every property still allows
// its own.
TEST_P(SettingPropertiesTest, GivesStatus) {
  Session session(GetParam().table, GetParam().conditions);
  for (const Step& step : GetParam().steps) {
    const XepProperty& property = *session.FindProperty(0, step.id);
    const u32 before = property.current.word;
    SCOPED_TRACE(testing::Message() << "property " << step.id << " = " << step.value);
    EXPECT_EQ(session.Set(step.id, step.value), step.status);
    EXPECT_EQ(property.current.word, step.status == kEncodeOk ? step.value : before);
    EXPECT_EQ(property.staged.word, property.current.word);
  }
  for (const PropertyRow& row : GetParam().table.rows) {
    const XepProperty& property = *session.FindProperty(0, row.id);
    EXPECT_EQ(property.Accepts(property.current), kResultOk) << row.id;
  }
}

constexpr u32 kRefused = kEncodeBadArgument;

// clang-format off
const Case kCases[] = {
    {"H264WidthNeedsLevel", kH264PropertyTable, 0,
     {{H264::PictureWidth, 3840, kRefused},
      {H264::Level, 51},
      {H264::PictureWidth, 3840},
      {H264::PictureWidth, 4097, kRefused}}},
    {"H264LevelNeedsSmallPicture", kH264PropertyTable, 0,
     {{H264::Level, 30, kRefused},
      {H264::PictureWidth, 640},
      {H264::PictureHeight, 480},
      {H264::Level, 30},
      {H264::PictureHeight, 1088, kRefused}}},
    {"H264NoSize", kH264PropertyTable, 0,
     {{H264::PictureWidth, 0, kRefused},
      {H264::PictureHeight, 0, kRefused},
      {H264::PictureHeight, ~0u, kRefused}}},
    {"H264LayersNeedReferences", kH264PropertyTable, 0,
     {{H264::TemporalLayerCount, 4, kRefused},
      {H264::ReferenceFrameCount, 4},
      {H264::TemporalLayerCount, 4},
      {H264::ReferenceFrameCount, 5, kRefused}}},
    {"H264LongTermNeedsReferences", kH264PropertyTable, 0,
     {{H264::LongTermRefCount, 3, kRefused},
      {H264::ReferenceFrameCount, 4},
      {H264::LongTermRefCount, 3},
      {H264::ReferenceFrameCount, 3, kRefused}}},
    {"H264TooManyLongTerm", kH264PropertyTable, 0,  // there is room for 22, the codec has 16
     {{H264::Level, 51}, {H264::ReferenceFrameCount, 16}, {H264::LongTermRefCount, 16, kRefused}}},
    {"H264BPicturesNeedTwoReferences", kH264PropertyTable, kQmc3,
     {{H264::BPictureCount, 1, kRefused},
      {H264::ReferenceFrameCount, 2},
      {H264::BPictureCount, 1}}},
    {"H264StatisticsOfLargePictures", kH264PropertyTable, kStatisticsBySize,
     {{H264::StatisticsMode, 15},
      {H264::Level, 51},
      {H264::PictureHeight, 2160},
      {H264::PictureWidth, 3840, kRefused},
      {H264::StatisticsMode, 0},
      {H264::PictureWidth, 3840},
      {H264::StatisticsMode, 15, kRefused}}},
    {"H264Signed", kH264PropertyTable, 0,
     {{H264::DeblockingOffsetA, u32(-6)},
      {H264::DeblockingOffsetA, u32(-7), kRefused},
      {H264::DeblockingOffsetA, 7, kRefused}}},
    {"HevcLevelAgainstSize", kHevcPropertyTable, k8K,
     {{Hevc::Level, 93, kRefused},
      {Hevc::PictureWidth, 8192},
      {Hevc::Level, 120, kRefused},
      {Hevc::Level, 150},
      {Hevc::PictureHeight, 1089, kRefused},
      {Hevc::PictureHeight, 0, kRefused}}},
    {"LegacyHevcWidthOfLevel", kLegacyHevcPropertyTable, 0,
     {{Legacy::PictureWidth, 800},
      {Legacy::Level, 93},
      {Legacy::PictureWidth, 904, kRefused},
      {Legacy::PictureWidth, 903}}},
    {"ThirdCodecChoosesModes", kAnalysisPropertyTable, 0,
     {{Third::EncodeConfigMode, 5},
      {Third::Codec, Third::kHevc, kRefused},
      {Third::EncodeConfigMode, 3},
      {Third::Codec, Third::kHevc},
      {Third::EncodeConfigMode, 4, kRefused},
      {Third::Granularity, 4},
      {Third::Codec, Third::kH264, kRefused}}},
};
// clang-format on

INSTANTIATE_TEST_SUITE_P(All, SettingPropertiesTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST(XepSessionTest, EveryTableBuildsForEveryDevice) {
  for (const PropertyTable* const table : {&kH264PropertyTable, &kHevcPropertyTable,
                                           &kAnalysisPropertyTable, &kLegacyHevcPropertyTable}) {
    for (u32 conditions = 0; conditions < 2 * kStatisticsBySize; ++conditions) {
      XepSession session(*table);
      ASSERT_EQ(session.BuildProperties({conditions, 7}), kResultOk) << conditions;
    }
  }
}

TEST(XepSessionTest, DeviceDecidesWhatIsOffered) {
  XepEncodeOptions options;
  options.capabilityWordH = 77;
  options.qmc2Flag = true;
  const auto getOptions = [&] { return GetHevcPropertyOptions(options).conditions; };
  Session qmc2(kHevcPropertyTable, getOptions());
  EXPECT_EQ(qmc2.GetList(Hevc::SequenceModeCode), (std::vector<u32>{0, 1, 4}));
  EXPECT_EQ(qmc2.Get(Hevc::SaoDisable), 0u);

  options.resourceSetOptOut = true;
  Session extended(kHevcPropertyTable, getOptions());
  EXPECT_EQ(extended.GetList(Hevc::SequenceModeCode),
            (std::vector<u32>{0, 1, 4, 2, 3, 5, 6, 7, 8}));

  Session plain(kHevcPropertyTable);
  EXPECT_EQ(plain.GetList(Hevc::SaoDisable), std::vector<u32>{1});
  EXPECT_EQ(plain.GetRange(Hevc::SliceCount), std::make_pair(1u, 1u));

  EXPECT_EQ(GetH264PropertyOptions(options, true).conditions,
            kQmc2 | kExtendedOptions | kStatisticsBySize);
  EXPECT_EQ(GetH264PropertyOptions(options, false).capabilityWord, 77u);
}

TEST(XepSessionTest, LimitsFollowOtherProperties) {
  Session session(kH264PropertyTable);
  EXPECT_EQ(session.GetRange(H264::PictureWidth), std::make_pair(112u, 1920u));
  EXPECT_EQ(session.GetRange(H264::PictureWidth, true), std::make_pair(112u, 4096u));
  EXPECT_EQ(session.GetRange(H264::PictureHeight), std::make_pair(16u, 1088u));
  EXPECT_EQ(session.GetList(H264::Level), (std::vector<u32>{40, 41, 42, 50, 51, 52}));
  EXPECT_EQ(session.GetList(H264::Level, true).size(), 16u);
  EXPECT_EQ(session.GetRange(H264::ReferenceFrameCount), std::make_pair(1u, 4u));

  session.Set(H264::Level, 51);
  EXPECT_EQ(session.GetRange(H264::PictureWidth), std::make_pair(112u, 4096u));
  EXPECT_EQ(session.GetRange(H264::ReferenceFrameCount), std::make_pair(1u, 16u));
}

TEST(XepSessionTest, ListIsCutToItsRoom) {
  Session session(kH264PropertyTable);
  u32 count = 0;
  EXPECT_EQ(session.GetPropertyValueList(H264::Level, false, &count, nullptr), kEncodeOk);
  EXPECT_EQ(count, 6u);

  XepTypedValue values[3];
  count = 2;
  EXPECT_EQ(session.GetPropertyValueList(H264::Level, false, &count, values), kEncodeOk);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(values[1].word, 41u);
  EXPECT_EQ(values[2].word, 0u);
}

TEST(XepSessionTest, LayerIndexChoosesLayer) {
  Session session(kH264PropertyTable);
  session.Set(H264::LayerIndex, 2);
  session.Set(H264::TargetBitrate, 500);
  XepTypedValue value;
  EXPECT_EQ(session.GetPropertyValue(H264::PictureWidth, &value), kEncodeUnknownProperty);
  EXPECT_EQ(session.Get(H264::LayerIndex), 2u);

  session.Set(H264::LayerIndex, 0);
  EXPECT_EQ(session.Get(H264::PictureWidth), 1920u);
  EXPECT_EQ(session.Get(H264::TargetBitrate), 10000000u);
  EXPECT_EQ(session.ReadProperty(2, H264::TargetBitrate), 500u);
}

TEST(XepSessionTest, WhatIsNotAllowed) {
  Session session(kH264PropertyTable);
  XepTypedValue value{.type = ValueType::Unsigned, .word = 1234}, other;
  u32 count = 0;
  EXPECT_EQ(session.Get(H264::CapabilityWord), 1234u);
  EXPECT_EQ(session.SetPropertyValue(H264::CapabilityWord, &value), kEncodeWrongState);
  EXPECT_EQ(session.GetPropertyValue(H264::InputPictureResource, &value), kEncodeWrongState);
  EXPECT_EQ(session.GetPropertyRange(H264::Level, false, &value, &other), kEncodeWrongState);
  EXPECT_EQ(session.GetPropertyValueList(H264::PictureWidth, false, &count, nullptr),
            kEncodeWrongState);
  EXPECT_EQ(session.SetPropertyValue(H264::Level, nullptr), kEncodeBadArgument);
  value = {.type = ValueType::Signed, .word = 41};
  EXPECT_EQ(session.SetPropertyValue(H264::Level, &value), kEncodeBadArgument);
  for (const XepPropertyId missing : {59u, 96u, 133u, 255u, ~0u}) {
    EXPECT_EQ(session.GetPropertyValue(missing, &value), kEncodeUnknownProperty) << missing;
    EXPECT_EQ(session.SetPropertyValue(missing, &value), kEncodeUnknownProperty) << missing;
  }
  EXPECT_TRUE(session.IsFeedbackProperty(103) && session.IsFeedbackProperty(117));
  EXPECT_FALSE(session.IsFeedbackProperty(104) || session.IsFeedbackProperty(0));

  session.configurationOpen = false;
  EXPECT_EQ(session.Set(H264::Level, 41), kEncodeWrongState);
  EXPECT_EQ(session.Set(H264::TargetBitrate, 1), kEncodeOk);
}

TEST(XepSessionTest, SetClearsWhatWasBound) {
  Session session(kHevcPropertyTable);
  session.ReadProperty(1, Hevc::TargetBitrate, {.blocks = 0x10});
  session.ReadProperty(0, Hevc::InputPictureResource, {.packages = 0x2, .blocks = 0x800});
  session.packagesKnown = session.blocksKnown = ~0u;

  session.Set(Hevc::TargetBitrate, 5);  // of layer 0
  EXPECT_EQ(session.blocksKnown, ~0u);
  session.Set(Hevc::LayerIndex, 1);
  session.Set(Hevc::TargetBitrate, 5);
  EXPECT_EQ(session.blocksKnown, ~0x10u);

  // The same picture again is a picture of its own.
  session.Set(Hevc::LayerIndex, 0);
  session.Set(Hevc::InputPictureResource, 0);
  EXPECT_EQ(session.blocksKnown, ~0x810u);
  EXPECT_EQ(session.packagesKnown, ~0x2u);
}

TEST(XepSessionTest, OlderEncoderSkipsEqualValues) {
  Session session(kLegacyHevcPropertyTable);
  session.ReadProperty(0, Legacy::PictureTimestamp, {.blocks = 1});
  session.ReadProperty(0, Legacy::InputPicture, {.blocks = 2});
  session.blocksKnown = 3;
  session.Set(Legacy::PictureTimestamp, 0);
  EXPECT_EQ(session.blocksKnown, 3u);
  session.Set(Legacy::InputPicture, 0);
  EXPECT_EQ(session.blocksKnown, 1u);
}

}  // namespace
}  // namespace roz
