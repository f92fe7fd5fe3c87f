/*
 * Checks how a RecycledBufferList hands out, reuses and replaces buffers across frames. The
 * fixture works on the list owned by the main engine's writer, because the end of a frame goes
 * through that writer. TearDown ends the frame, releases the list and demands that no resource is
 * left, so every test is a leak check too.
 */
#include "gpu/commands/recycled_buffer_list.h"

#include <gtest/gtest.h>

#include "gpu/commands/command_writer.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// The writer of a device owns its list; these tests use that one.
class RecycledBuffers : public testing::Test {
 protected:
  RecycledBufferList& GetList() { return *device.writers[kEngineMain]->buffers; }

  void FinishFrame() {
    // Cleared first so that the end of the frame may let go of the current buffer.
    GetList().keepMapped = false;
    device.writers[kEngineMain]->FinishFrame(&device);
  }

  void SetUp() override {
    auto& buffers = device.writers[kEngineMain]->buffers;
    if (buffers == nullptr) buffers = std::make_unique<RecycledBufferList>();
  }
  void TearDown() override {
    FinishFrame();
    GetList().ReleaseAll(&device);
    EXPECT_EQ(device.liveResources, 0u);
  }

  FakeVideoDevice device;
};

TEST_F(RecycledBuffers, ABufferIsUsedAgainOnceTheGpuIsDone) {
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  VideoResource* const first = GetList().current;
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(first->locked);
  FinishFrame();
  EXPECT_EQ(GetList().current, nullptr);
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  EXPECT_EQ(GetList().current, first);

  FinishFrame();
  // A busy lock must lead to a new buffer, not to waiting or to overwriting.
  device.locksAreBusy = true;  // the GPU still reads it
  const u32 before = device.liveResources;
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  EXPECT_NE(GetList().current, first);
  EXPECT_EQ(device.liveResources, before + 1);
}

TEST_F(RecycledBuffers, FetchingOneLeavesTheFrameOpen) {
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  FinishFrame();
  CommandWriter& writer = *device.writers[kEngineMain];
  writer.Begin(10, false);
  writer.Reserve(&device);
  writer.Flush();
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  // FinishFrame would have closed the command buffer; Acquire must not.
  EXPECT_NE(writer.context->cpuPointer, nullptr);
}

TEST_F(RecycledBuffers, AFullBufferIsExchanged) {
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  GetList().keepMapped = true;
  constexpr u32 kLeft = 1000;  // too little for some draws
  // Pretends that all but 1000 bytes are taken, without filling the buffer.
  GetList().usedBytes = GetList().current->width * GetList().current->height - kLeft;
  ASSERT_EQ(GetList().Acquire(&device), kResultOk);
  EXPECT_EQ(GetList().usedBytes, 0u);
}

}  // namespace
}  // namespace roz
