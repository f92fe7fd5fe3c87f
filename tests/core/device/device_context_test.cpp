#include "core/device/device_context.h"

#include <gtest/gtest.h>

#include <array>

#include "core/adapter/platform_info.h"
#include "core/device/engine_use_ids.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

TEST(DeviceContext, EntriesGoToTheHostWhenSet) {
  FakeVideoDevice device;
  FakeDeviceContext context(device, kEngineMain);
  const auto set = [&](std::array<u32, 15> block) {
    context.SetEntries(block.data());
    context.FlushEntries();
    return context.flushedMask;
  };
  EXPECT_EQ(set({9}), 0u);  // the first word is none
  EXPECT_EQ(set({0, 5, 0, 0, 7}), 0b1001u);
  EXPECT_EQ(context.flushedEntries, (std::vector<u32>{5, 7}));
  EXPECT_EQ(set({0, 5}), 0b1001u);  // the same value again, and one that ends
  EXPECT_EQ(context.flushedEntries, (std::vector<u32>{5, 0}));
  EXPECT_EQ(set({}), 0b1u);

  context.SetFlagEntry(false);
  context.FlushEntries();
  EXPECT_EQ(context.flushedMask, 0u);
  context.SetFlagEntry(true);
  context.FlushEntries();
  EXPECT_EQ(context.flushedMask, 0x40u);
  EXPECT_EQ(context.flushedEntries, (std::vector<u32>{1}));
}

TEST(DeviceContext, ReopenKeepsTheUses) {
  FakeVideoDevice device;
  FakeDeviceContext context(device, kEngineMjpeg);
  u32 id = 0, reference = 0;
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(context.Begin(&id, 0, 0, 0, &reference), kResultOk);
    context.Acquire();
  }
  const u32 oldId = id;
  EXPECT_EQ(context.Reopen(&id, 0, 0, 0, &reference), kResultOk);
  EXPECT_EQ(context.nesting, 2u);
  EXPECT_EQ(context.openUses, 1);
  EXPECT_NE(id, oldId);

  EXPECT_EQ(context.Release(), 1u);
  EXPECT_EQ(context.Release(), 0u);
  EXPECT_EQ(context.Release(), 0u);
}

TEST(EngineUseIds, HandsOutEachIdOnce) {
  FakeVideoDevice device;
  EngineUseIds table(&device);
  EXPECT_FALSE(table.IsKindSupported(kEngineDecoder));
  device.shell->platform->allowsEngineIds = true;
  EXPECT_TRUE(table.IsKindSupported(kEngineDecoder));
  EXPECT_TRUE(table.IsKindSupported(kEngineKexDual));
  EXPECT_FALSE(table.IsKindSupported(kEngineXep0));
  EXPECT_EQ(table.FindFree(kEngineXep0), 0u);

  table.SetState(2, true, kEngineKex);
  EXPECT_EQ(table.FindFree(kEngineKexSecond), 1u);
  EXPECT_EQ(table.FindFree(kEngineKexSecond), 3u);  // the encoders share their ids

  for (u32 id = 4; id < 100; ++id) table.SetState(id, true, kEngineKex);  // more than there is room
  table.SetState(5, false, kEngineKex);
  EXPECT_EQ(table.FindFree(kEngineKex), 5u);
  EXPECT_EQ(table.FindFree(kEngineDecoder), 6u);  // a list of its own
}

}  // namespace
}  // namespace roz
