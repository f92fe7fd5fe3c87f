#include <map>

#include "tests/gpu/surfaces/surface_fixture.h"

namespace roz {
namespace {

using enum GpuVariant;
using Registers = std::vector<std::pair<u32, u32>>;

// Register writes, in order.
Registers GetRegisters(const Words& words) {
  Registers writes;
  for (size_t i = 0; i + 2 < words.size();) {
    const u32 count = words[i] >> 16 & 0x3FFF;
    for (u32 j = 0; j < count; ++j) {
      writes.push_back({0xA000 + (words[i + 1] & 0xFFFF) + j, words[i + 2 + j]});
    }
    i += count + 2;
  }
  return writes;
}

struct Binding {
  Registers writes;
  std::map<u32, u32> last;  // what each register ends up with
  std::vector<RecordedPatch> patches;
};

Binding Bind(SurfaceScene& scene, u32 target, SurfaceFormat view, u32 numberFormat, u32 swap = 0) {
  const Submission submission = scene.Submit(kEngineMain, [&] {
    scene.surface.BindColorTarget(&scene.device, target, view, numberFormat, swap);
  });
  Binding binding{GetRegisters(submission.words), {}, submission.patches};
  for (const auto& [reg, value] : binding.writes) binding.last[reg] = value;
  return binding;
}

TEST(ColorTarget, OfTheOlderFamilies) {
  SurfaceScene scene(k130a);
  const Binding binding = Bind(scene, 2, SurfaceFormat::RGBA8, kNumberUnorm);
  EXPECT_EQ(binding.writes, (Registers{{0xA336, 0x12345678},
                                       {0xA339, 0},
                                       {0xA337, 2048 / 8 - 1},
                                       {0xA338, 1088 * 2048 / 64 - 1},
                                       {0xA33A, 10 << 2},
                                       {0xA33D, 0},
                                       {0xA33E, 0},
                                       {0xA340, 0},
                                       {0xA33F, 0},
                                       {0xA341, 0},
                                       {0xA342, 0},
                                       {0xA33B, 13}}));
  ASSERT_EQ(binding.patches.size(), 2u);
  EXPECT_EQ(binding.patches[0].allocation, &kHandles);
  EXPECT_EQ(binding.patches[0].type, 1u);
  EXPECT_EQ(binding.patches[0].extra, 2u);
  EXPECT_EQ(binding.patches[1].type, 55u);
  EXPECT_EQ(binding.patches[1].position, 15u);
  EXPECT_EQ(scene.registers().constants[2], 4u);
}

TEST(ColorTarget, OfFamily141) {
  SurfaceScene scene(k141b);
  const Binding binding = Bind(scene, 0, SurfaceFormat::RGBA8, kNumberUnorm);
  EXPECT_EQ(binding.writes, (Registers{{0xA318, 0x12345678},
                                       {0xA319, 0},
                                       {0xA1E8, 2047},
                                       {0xA31A, 2047 << 14 | 1087},
                                       {0xA31B, 0},
                                       {0xA31C, 0x10028},
                                       {0xA31F, 0},
                                       {0xA321, 0},
                                       {0xA323, 0},
                                       {0xA324, 0},
                                       {0xA31D, (9 | 0x400) << 18}}));
  const RecordedPatch& base = binding.patches.at(0);
  EXPECT_EQ(base.type, 1u);
  EXPECT_EQ(base.word, 2u);
  EXPECT_EQ(base.highType, 195u);
  EXPECT_EQ(base.highWord, 5u);
}

TEST(ColorTarget, OfFamily143) {
  SurfaceScene scene(k143a);
  scene.surface.baseAddress = 0x3412'3456'7800;
  const Binding binding = Bind(scene, 3, SurfaceFormat::RGBA8, kNumberUnorm, 1);
  EXPECT_EQ(binding.writes.size(), 35u + 18);
  EXPECT_EQ(binding.last, (std::map<u32, u32>{{0xA010, 0},
                                              {0xA0D7, 1},
                                              {0xA2F5, 0},
                                              {0xA2F6, 0},
                                              {0xA2FE, 0},
                                              {0xA2FF, 0},
                                              {0xA300, 0},
                                              {0xA301, 0},
                                              {0xA302, 0},
                                              {0xA303, 0},
                                              {0xA304, 0},
                                              {0xA305, 0},
                                              {0xA306, 0},
                                              {0xA307, 0},
                                              {0xA308, 0},
                                              {0xA309, 0},
                                              {0xA30A, 0},
                                              {0xA30B, 0},
                                              {0xA30C, 0},
                                              {0xA30D, 0},
                                              {0xA318, 0},
                                              {0xA31A, 0},
                                              {0xA31B, 0},
                                              {0xA31C, 0},
                                              {0xA31D, 0},
                                              {0xA31E, 0},
                                              {0xA31F, 0},
                                              {0xA320, 0},
                                              {0xA321, 0},
                                              {0xA322, 0},
                                              {0xA323, 0},
                                              {0xA324, 0},
                                              {0xA325, 0},
                                              {0xA32B, 0},
                                              {0xA33A, 0},
                                              {0xA345, 0x12345678},
                                              {0xA348, 0},
                                              {0xA349, 0x18828},
                                              {0xA34A, 0},
                                              {0xA34C, 0},
                                              {0xA34E, 0},
                                              {0xA350, 0},
                                              {0xA351, 0},
                                              {0xA390, 0},
                                              {0xA393, 0x34},
                                              {0xA398, 0},
                                              {0xA3A0, 0},
                                              {0xA3A8, 0},
                                              {0xA3B0, 0},
                                              {0xA3B3, 2047 << 14 | 1087},
                                              {0xA3BB, (9 | 0x2400) << 14}}));
  Words types;
  for (const RecordedPatch& patch : binding.patches) types.push_back(patch.type);
  EXPECT_EQ(types, (Words{1, 196, 197, 196, 55}));
}

TEST(ColorTarget, InfoFollowsTheNumbers) {
  struct Case {
    SurfaceFormat format;
    u32 numberFormat, swap;
    u32 older, later;
  };
  const Case cases[] = {
      {SurfaceFormat::RGBA32F, kNumberNone, 0, 14 << 2 | 7 << 8 | 1 << 18,
       14 << 2 | 7 << 8 | 1 << 16 | 1 << 18},
      {SurfaceFormat::RGBA8, kNumberNone, 0, 10 << 2, 10 << 2 | 1 << 16},
      {SurfaceFormat::RGBA8, kNumberUint, 0, 10 << 2 | 4 << 8 | 1 << 16 | 1 << 18,
       10 << 2 | 4 << 8 | 1 << 18},
      {SurfaceFormat::RGBA8, kNumberSrgb, 1, 10 << 2 | 6 << 8 | 1 << 11,
       10 << 2 | 6 << 8 | 1 << 11 | 1 << 16},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    SurfaceScene older(k120a), later(k142a);
    older.surface.format = later.surface.format = test.format;
    EXPECT_EQ(Bind(older, 0, test.format, test.numberFormat, test.swap).last[0xA31C], test.older);
    EXPECT_EQ(Bind(later, 0, test.format, test.numberFormat, test.swap).last[0xA31C], test.later);
  }
}

TEST(ColorTarget, IsAWritableImageInComputeWork) {
  for (GpuVariant variant : {k130c, k142b, k146}) {
    SurfaceScene scene(variant);
    const Submission submission = scene.Submit(kEngineMain, [&] {
      scene.device.GetWriter(kEngineMain)->isCompute = true;
      scene.surface.BindColorTarget(&scene.device, 5, SurfaceFormat::RGBA8, kNumberNone, 1);
    });
    EXPECT_TRUE(submission.words.empty());
    const Words image = scene.GetDescriptor(DescriptorList::Writable, 5);
    EXPECT_EQ(image[0], 0x12345678u);
    EXPECT_EQ(image[3] & 0xFFF, 6u | 5 << 3 | 4 << 6 | 7 << 9);
  }
}

TEST(ColorTarget, ThatCannotBeWritesNothing) {
  for (GpuVariant variant : {k110a, k141a, k143a}) {
    SurfaceScene scene(variant);
    scene.registers().constants[1] = 99;
    for (u32 numberFormat : {kNumberUscaled, kNumberSscaled}) {
      const Binding binding = Bind(scene, 1, SurfaceFormat::RGBA8, numberFormat);
      EXPECT_TRUE(binding.writes.empty());
      EXPECT_TRUE(binding.patches.empty());
    }
    EXPECT_EQ(scene.registers().constants[1], 99u);
    EXPECT_TRUE(Bind(scene, 8, SurfaceFormat::RGBA8, kNumberUnorm).writes.empty());

    // Too little room for all of it.
    const Submission cramped = scene.Submit(
        kEngineMain,
        [&] { scene.surface.BindColorTarget(&scene.device, 1, SurfaceFormat::RGBA8, 0, 0); }, 20);
    EXPECT_TRUE(cramped.words.empty());
    EXPECT_TRUE(cramped.patches.empty());
  }
}

}  // namespace
}  // namespace roz
