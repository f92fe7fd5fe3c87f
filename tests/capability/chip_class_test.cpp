#include "capability/platform/chip_class.h"

#include <gtest/gtest.h>

namespace roz {
namespace {

TEST(ChipClass, FollowsFamilyAndRevision) {
  const struct {
    u32 family, revision, chipClass;
  } kCases[] = {
      {89, 0, 0},    {90, 19, 16},  {91, 20, 17},          {91, 60, 19},   {100, 49, 29},
      {100, 50, 40}, {100, 60, 30}, {110, 69, 39},         {110, 70, 20},  {120, 19, 0},
      {120, 20, 50}, {120, 60, 52}, {125, 0, 0},           {125, 128, 54}, {125, 129, 53},
      {125, 192, 0}, {130, 19, 20}, {130, 20, 56},         {130, 40, 0},   {130, 79, 59},
      {130, 80, 56}, {135, 0, 0},   {135, 64, 58},         {135, 65, 0},   {135, 97, 58},
      {135, 255, 0}, {146, 0, 0},   {130, 0xFFFFFFFF, 56},
  };
  for (const auto& expected : kCases) {
    EXPECT_EQ(GetChipCapabilityClass(expected.family, expected.revision, 0x1234),
              expected.chipClass)
        << expected.family << " " << expected.revision;
  }
}

TEST(ChipClass, ServesNewerFamiliesAndForcedOnes) {
  EXPECT_TRUE(IsChipCapabilitySupported(146, 0, 0, false));
  EXPECT_TRUE(IsChipCapabilitySupported(130, 20, 0, false));
  EXPECT_FALSE(IsChipCapabilitySupported(130, 19, 0, false));
  EXPECT_TRUE(IsChipCapabilitySupported(130, 19, 0, true));
  EXPECT_FALSE(IsChipCapabilitySupported(110, 0, 0, false));
  EXPECT_TRUE(IsChipCapabilitySupported(110, 0, 0, true));
}

}  // namespace
}  // namespace roz
