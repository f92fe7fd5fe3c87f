#include "core/device/encoder_options.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/decode_caps_query.h"
#include "core/device/kex_encode_options.h"
#include "gpu/family/gpu.h"
#include "gpu/family/kex_family_limits.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;

XepEncodeOptions MakeOptions(FakeVideoDevice& device) {
  XepEncodeOptions options;
  EXPECT_EQ(options.Initialize(&device), kResultOk);
  return options;
}

TEST(XepEncodeOptions, FollowTheVeryChip) {
  const struct {
    GpuVariant variant;
    u16 chip;
    u32 stepping;
    bool prefersOwnSwizzle, largePictureStatistics;
  } cases[] = {
      {k130a, 0x1636, 226, true, false}, {k142b, 0x1636, 227, false, false},
      {k142b, 0x1638, 227, true, false}, {k142b, 0x1638, 225, false, false},
      {k143a, 0x1638, 225, true, false}, {k143b, 0, 39, true, false},
      {k143b, 0, 45, true, true},        {k143b, 0, 55, false, true},
      {k143b, 0, 60, true, false},       {k143b, 0, 199, true, true},
      {k146, 0, 207, false, true},       {k146, 0, 208, true, false},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << u32(test.variant) << " stepping " << test.stepping);
    FakeVideoDevice device(test.variant);
    device.shell->platform->adapter.deviceId = test.chip;
    device.shell->platform->adapter.asicAuxId = test.stepping;
    const XepEncodeOptions options = MakeOptions(device);
    EXPECT_EQ(options.prefersOwnSwizzle, test.prefersOwnSwizzle);
    EXPECT_EQ(options.largePictureStatistics, test.largePictureStatistics);
  }
}

TEST(XepEncodeOptions, TakeTheFirstEngineThatEncodes) {
  const AdapterEngineEntry engines[] = {{.words = {3, 0, 1, 0}, .flags = 2},
                                        {.words = {3, 0, 0, 0}, .flags = 0},
                                        {.words = {3, 0, 1, 0}, .flags = 5}};
  const struct {
    GpuVariant variant;
    u32 engineCount, instance;
  } cases[] = {{k143b, 2, 0}, {k143b, 3, 2}, {k142a, 3, 0}};
  for (const auto& test : cases) {
    FakeVideoDevice device(test.variant);
    AdapterDescription& adapter = device.shell->platform->adapter;
    std::ranges::copy(engines, adapter.engines);
    adapter.engineCount = test.engineCount;
    EXPECT_EQ(MakeOptions(device).instance, test.instance) << u32(test.variant);
  }
}

TEST(EncodeOptions, FollowTheYearOfTheDriver) {
  const struct {
    u32 year, month;
    bool optimizes, pictureStatistics;
  } cases[] = {{2015, 12, false, false},
               {2016, 1, true, false},
               {2018, 0, true, false},
               {2018, 1, true, true},
               {2019, 0, true, true}};
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.year << '/' << test.month);
    FakeVideoDevice device(k142a);
    device.shell->platform->adapter.year = test.year;
    device.shell->platform->adapter.month = test.month;
    device.SetSetting(kSetting_KEXBigSWSkypeOptimizationEnable, 1);
    device.decodeCapsQuery = std::make_unique<DecodeCapsQuery>();
    device.kexLimits = std::make_unique<KexFamilyLimits>(GetGpu(k142a));
    KexEncodeOptions older;
    EXPECT_EQ(older.Initialize(&device), kResultOk);
    EXPECT_EQ(older.bigSwOptimizationMode != 0, test.optimizes);
    EXPECT_EQ(MakeOptions(device).pictureStatistics, test.pictureStatistics);
  }
}

TEST(DecodeCapsQuery, ReadsFurtherWordsWhenAsked) {
  FakeVideoDevice device(k130a);
  device.driver.SetAnswer(0x03004F03, [](std::span<const u32>, std::span<u32> out) -> u32 {
    for (u32 i = 0; i < out.size(); ++i) out[i] = 100 + i;
    return 0;
  });
  const DecodeCapsQuery query;
  EXPECT_EQ(query.GetCapsWord(&device, 5), 107u) << "two words come before the first one";
  EXPECT_EQ(query.GetCapsWord(&device, 7), 109u);
  EXPECT_EQ(query.GetCapsWord(&device, 8), 0u);
  device.usesVcopClocks = true;
  EXPECT_EQ(query.GetCapsWord(&device, 5), 0u) << "the host tells less";
}

}  // namespace
}  // namespace roz
