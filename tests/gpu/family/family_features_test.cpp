/*
 * Checks the defaults that FamilyFeatureDefaults derives from a variant and from adapter data.
 * Initialize reads the chip and stepping that the test writes into the fake device's shell
 * beforehand, while SelectDisplayTarget and MapFeatureValue work on an object that was only
 * constructed.
 */
#include "gpu/family/family_features.h"

#include <gtest/gtest.h>

#include "core/adapter/platform_info.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;

TEST(FamilyFeatureDefaults, AdjustToTheChip) {
  const struct {
    GpuVariant variant;
    u16 chip;
    u32 stepping;
    // The same stepping can have different effects: 225 with chip 0x1638 leaves feature 19 off on
    // k142b but on for k143a. On k143b, 45 gives both 19 and 29, 55 only 29 and 60 only 19.
    bool feature17, feature19, feature29;
  } cases[] = {
      {k130a, 0x686C, 50, false, true, false},  {k141a, 0x686C, 0, true, true, false},
      {k141a, 0x686D, 0, false, true, false},   {k142b, 0x1636, 227, false, false, false},
      {k142b, 0x1638, 227, false, true, false}, {k142b, 0x1638, 225, false, false, false},
      {k143a, 0x1638, 225, false, true, false}, {k143b, 0, 39, false, true, false},
      {k143b, 0, 45, false, true, true},        {k143b, 0, 55, false, false, true},
      {k143b, 0, 60, false, true, false},       {k143b, 0, 199, false, true, true},
      {k146, 0, 207, false, false, true},       {k146, 0, 208, false, true, false},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << u32(test.variant) << " stepping " << test.stepping);
    FakeVideoDevice device(test.variant);
    device.shell->platform->adapter.deviceId = test.chip;
    device.shell->platform->adapter.asicAuxId = test.stepping;
    FamilyFeatureDefaults defaults(test.variant);
    EXPECT_EQ(defaults.Initialize(&device), kResultOk);
    EXPECT_EQ(defaults.features[17], test.feature17);
    EXPECT_EQ(defaults.features[19], test.feature19);
    EXPECT_EQ(defaults.features[29], test.feature29);
  }
}

TEST(FamilyFeatureDefaults, TakeTheFirstEngineThatEncodes) {
  AdapterEngineEntry engines[3];
  engines[0] = {.words = {3, 0, 1, 0}, .flags = 2};
  engines[1] = {.words = {3, 0, 0, 0}, .flags = 0};
  engines[2] = {.words = {3, 0, 1, 0}, .flags = 5};

  // Two entries give 0, which k142a yields even with all three. With the third, k143b yields 2:
  // entry 0 has the same words but flags 2 instead of 5, and entry 1 has a zero third word.
  FamilyFeatureDefaults selecting(k143b), other(k142a);
  selecting.SelectDisplayTarget({engines, 2});
  EXPECT_EQ(selecting.selectedTarget, 0u);
  selecting.SelectDisplayTarget(engines);
  other.SelectDisplayTarget(engines);
  EXPECT_EQ(selecting.selectedTarget, 2u);
  EXPECT_EQ(other.selectedTarget, 0u);
}

TEST(FamilyFeatureDefaults, SomeValuesAreMappedOnLaterFamilies) {
  const FamilyFeatureDefaults older(k141a), later(k143a);
  EXPECT_EQ(older.MapFeatureValue(2, 7), 7u);
  EXPECT_EQ(later.MapFeatureValue(2, 7), 5u);
  EXPECT_EQ(later.MapFeatureValue(33, 1), 5u);
  // Zero stays zero even for a key that is mapped, and key 3 passes its value through.
  EXPECT_EQ(later.MapFeatureValue(2, 0), 0u);
  EXPECT_EQ(later.MapFeatureValue(3, 7), 7u);
}

}  // namespace
}  // namespace roz
