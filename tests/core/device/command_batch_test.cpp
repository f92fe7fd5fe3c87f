#include "core/device/command_batch.h"

#include <gtest/gtest.h>

#include <numeric>

#include "core/resource/resource_create_desc.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// Remembers what was asked of it.
class RecordingContext : public FakeDeviceContext {
 public:
  using FakeDeviceContext::FakeDeviceContext;

  Result ReserveSpace(u32 words, u32 alignment) override {
    reservations.push_back(words);
    return FakeDeviceContext::ReserveSpace(words, alignment);
  }
  void ResetSpace() override {
    ++resets;
    FakeDeviceContext::ResetSpace();
  }
  void TagJobStart(std::span<const u32> words) override { tags.assign(words.begin(), words.end()); }
  void TagJobEnd(u32 record[18]) override { lastRecord = record[4]; }

  std::vector<u32> reservations, tags;
  u32 resets = 0, lastRecord = 0;
};

class Node : public CommandBatch {
 public:
  using CommandBatch::CommandBatch;
  void WriteFramePreamble(VideoDevice* device) override {
    const u32 words[20] = {0xC0120000};
    WriteWords(device, words, isCompute ? 5 : 20);
  }
};

class CommandSpace : public testing::Test {
 protected:
  void Write(u32 count) {
    std::vector<u32> words(count);
    std::iota(words.begin(), words.end(), 1);
    node.WriteWords(&device, words.data(), count);
  }

  FakeVideoDevice device;
  RecordingContext* const context = new RecordingContext(device, kEngineMain);
  Node node{std::unique_ptr<DeviceContext>(context)};
};

TEST_F(CommandSpace, ABatchReservesOnceAndTakesItsPreamble) {
  node.Begin(100, true);
  Write(2);
  Write(3);
  EXPECT_EQ(context->reservations, (std::vector<u32>{1100}));
  node.Flush();
  ASSERT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(device.submissions[0].words.size(), 25u);

  // Compute work has a preamble of its own, so neither spoils the other's estimate.
  node.Begin(100, true);
  node.isCompute = true;
  Write(1);
  node.Flush();
  node.Begin(100, true);
  Write(1);
  node.Flush();
  node.Begin(100, false);
  Write(1);
  node.Flush();
  EXPECT_EQ(context->reservations, (std::vector<u32>{1100, 1100, 120, 120}));
  EXPECT_EQ(device.submissions[3].words, (std::vector<u32>{1}));
}

TEST_F(CommandSpace, WhatDoesNotFitIsNotWritten) {
  device.commandSpaceWords = 8;
  RecordingContext* small = new RecordingContext(device, kEngineDecoder);
  Node decoder{std::unique_ptr<DeviceContext>(small)};
  const u32 words[10] = {1, 2, 3};
  decoder.Begin(4, false);
  decoder.WriteWords(&device, words, 10);
  EXPECT_EQ(small->writeIndex, 0u);
  EXPECT_TRUE(decoder.MakeRoom(&device, 8));
  decoder.WriteWords(&device, words, 3);
  EXPECT_TRUE(decoder.MakeRoom(&device, 5));
  EXPECT_FALSE(decoder.MakeRoom(&device, 6));
  EXPECT_FALSE(decoder.MakeRoom(&device, 0xFFFFFFFF));
  EXPECT_EQ(small->GetWritePosition(), 12u);
  EXPECT_EQ(small->GetFreeWords(), 5u);
  EXPECT_EQ(small->reservations, (std::vector<u32>{4}));  // no preamble on other engines
}

TEST_F(CommandSpace, ARefusedReservationFailsTheWholeBatch) {
  node.Begin(10, true);
  Write(1);
  node.Flush();

  device.commandSpaceIsFull = true;
  node.Begin(10, true);
  EXPECT_EQ(node.Reserve(&device), kResultFailed);
  EXPECT_EQ(node.Reserve(&device), kResultFailed);
  Write(4);  // would land in the last batch's space
  node.Flush();
  EXPECT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(context->reservations.size(), 2u);

  device.commandSpaceIsFull = false;
  node.Begin(10, true);
  EXPECT_EQ(node.Reserve(&device), kResultOk);
}

TEST_F(CommandSpace, FinishFrameHandsOverOnceTheBatchIsClosed) {
  node.Begin(10, false);
  Write(1);
  node.SetJobTagBit(33);
  node.SetJobTagBit(50);  // there are 50
  node.jobRecord[4] = 6;
  node.FinishFrame(&device);
  EXPECT_EQ(context->resets, 0u);
  EXPECT_TRUE(context->tags.empty());

  node.Flush();
  node.FinishFrame(&device);
  EXPECT_EQ(context->resets, 1u);
  EXPECT_EQ(context->tags, (std::vector<u32>{0, 2}));
  EXPECT_EQ(context->lastRecord, 6u);
  EXPECT_EQ(node.jobRecord[4], 0u);

  context->tags.clear();
  node.FinishFrame(&device);
  EXPECT_TRUE(context->tags.empty());
}

TEST_F(CommandSpace, ResetDropsTheBatch) {
  node.Begin(10, false);
  Write(3);
  node.SetJobTagBit(1);
  node.Reset();
  EXPECT_EQ(context->cpuPointer, nullptr);
  node.Begin(10, false);
  Write(1);
  node.Flush();
  node.FinishFrame(&device);
  ASSERT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(device.submissions[0].words, (std::vector<u32>{1}));
  EXPECT_TRUE(context->tags.empty());
}

TEST_F(CommandSpace, ConstantsFillTheCurrentBuffer) {
  const IndexedEntry pixel[] = {{3, {.u = {1, 2, 3, 4}}}};
  const IndexedEntry vertex[] = {{0, {.u = {5}}}, {17, {.u = {6}}}};
  EXPECT_EQ(node.StoreBufferEntries(&device, pixel, 1, vertex, 2), kResultFailed);

  node.buffers = std::make_unique<RecycledBufferList>();
  VideoResource*& buffer = node.buffers->current;
  ASSERT_EQ(
      device.CreateResource(&buffer, 256, 5, ResourceFormat::X8, {.heapType = kHeapPreferAgp}),
      kResultOk);
  buffer->Lock(&device, 0);

  EXPECT_EQ(node.StoreBufferEntries(&device, pixel, 1, vertex, 2), kResultOk);
  EXPECT_EQ(node.buffers->usedBytes, 768u);
  const u32* words = reinterpret_cast<u32*>(device.GetPixels(buffer));
  EXPECT_EQ(words[4 * 3 + 1], 2u);
  EXPECT_EQ(words[64], 5u);
  EXPECT_EQ(words[64 + 4 * 17], 6u);

  EXPECT_EQ(node.StoreBufferEntries(&device, pixel, 1, vertex, 2),
            kResultFailed);  // 3 rows, 2 left
  EXPECT_EQ(node.buffers->usedBytes, 768u);
  EXPECT_EQ(node.StoreBufferEntries(&device, nullptr, 0, pixel, 1), kResultOk);
  EXPECT_EQ(node.buffers->usedBytes, 1024u);

  // A closed batch gives the buffer back.
  VideoResource* const used = buffer;
  node.FinishFrame(&device);
  EXPECT_EQ(node.buffers->current, nullptr);
  EXPECT_FALSE(used->locked);
  node.buffers.reset();
}

}  // namespace
}  // namespace roz
