/*
 * Checks how a family number and a revision select a Gpu entry, and when a variant runs compute
 * passes. FindGpu returns null for a pair outside the known ranges; Find turns that into an empty
 * optional, so that a table row can expect a miss as well as a variant.
 */
#include "gpu/family/gpu_variant.h"

#include <gtest/gtest.h>

#include <optional>

#include "gpu/family/gpu.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;

std::optional<GpuVariant> Find(u32 family, u32 revision) {
  const Gpu* const gpu = FindGpu(family, revision);
  return gpu != nullptr ? std::optional(gpu->variant) : std::nullopt;
}

// Variants don't simply rise with the revision: family 125 goes back to k125a at 161, and 143 goes
// from k143c at 191 to k143b at 192 and k143a at 208. Family 135 has a gap from 65 to 96. Family
// 130 is open at the top, so ~0u still finds k130c, while 255 is a miss in 135, 142, 143 and 146.
TEST(GpuVariant, FollowsFromFamilyAndRevision) {
  constexpr std::nullopt_t none = std::nullopt;
  // Every edge of a range, and its neighbour.
  const struct {
    u32 family, revision;
    std::optional<GpuVariant> expected;
  } cases[] = {
      {110, 0, k110a},   {110, 19, k110a},  {110, 20, k110b},  {110, 59, k110b},  {110, 60, k110c},
      {110, 69, k110c},  {110, 70, none},   {120, 19, none},   {120, 20, k120a},  {120, 39, k120a},
      {120, 40, k120b},  {120, 59, k120b},  {120, 60, none},   {125, 0, none},    {125, 1, k125a},
      {125, 64, k125a},  {125, 65, k125b},  {125, 160, k125b}, {125, 161, k125a}, {125, 191, k125a},
      {125, 192, none},  {130, 0, k130a},   {130, 39, k130a},  {130, 40, k130b},  {130, 79, k130b},
      {130, 80, k130c},  {130, ~0u, k130c}, {135, 0, none},    {135, 1, k135a},   {135, 32, k135a},
      {135, 33, k135b},  {135, 64, k135b},  {135, 65, none},   {135, 96, none},   {135, 97, k135c},
      {135, 254, k135c}, {135, 255, none},  {141, 39, k141a},  {141, 40, k141b},  {141, 49, k141b},
      {141, 50, none},   {142, 0, none},    {142, 130, k142a}, {142, 131, none},  {142, 144, none},
      {142, 145, k142b}, {142, 254, k142b}, {142, 255, none},  {143, 39, k143a},  {143, 40, k143b},
      {143, 69, k143b},  {143, 70, k143c},  {143, 191, k143c}, {143, 192, k143b}, {143, 207, k143b},
      {143, 208, k143a}, {143, 254, k143a}, {143, 255, none},  {146, 0, none},    {146, 1, k146},
      {146, 254, k146},  {146, 255, none},  {111, 20, none},   {144, 20, none},   {0, 0, none},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(Find(test.family, test.revision), test.expected)
        << test.family << " revision " << test.revision;
  }
}

TEST(GpuVariant, KernelsRunWhereAskedForAndOnFamiliesWithoutShaders) {
  // Only the exact value 1 switches k130a on; 2 counts like 0. k143a runs compute passes even with
  // 0, and k146 with 2.
  const struct {
    GpuVariant variant;
    u32 setting;
    bool expected;
  } cases[] = {{k130a, 0, false}, {k130a, 1, true}, {k130a, 2, false},
               {k142b, 0, false}, {k143a, 0, true}, {k146, 2, true}};
  for (const auto& test : cases) {
    FakeVideoDevice device(test.variant);
    device.SetSetting(kSetting_EnableOCLShaders, test.setting);
    EXPECT_EQ(UsesComputePasses(*device.shell, kSetting_EnableOCLShaders), test.expected)
        << "variant " << u32(test.variant) << " setting " << test.setting;
  }
}

}  // namespace
}  // namespace roz
