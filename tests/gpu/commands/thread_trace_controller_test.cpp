#include "gpu/commands/thread_trace_controller.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;

class ThreadTrace : public testing::Test {
 protected:
  static constexpr u32 kBytes = 0x10000;

  ThreadTrace() {
    device.shell->platform->adapter.shaderEngineCount = 2;
    device.shell->platform->adapter.shaderArrayCount = 2;
    for (SurfaceBase*& buffer : buffers) {
      VideoResource* resource;
      device.CreateResource(&resource, kBytes, 1, ResourceFormat::X8,
                            {.heapType = kHeapPreferLocal});
      buffer = GetFramePlane(resource, 0);
    }
    EXPECT_EQ(trace.CreateStatusBuffer(&device), kResultOk);
  }
  ~ThreadTrace() override { trace.ReleaseStatusBuffer(&device); }

  // Registers written since the last call, in order.
  std::vector<std::pair<u32, u32>> TakeWrites() {
    std::vector<std::pair<u32, u32>> writes;
    for (const Submission& submission : device.submissions) {
      const std::vector<u32>& words = submission.words;
      for (u32 i = 0; i < words.size(); i += ((words[i] >> 16) & 0x3FFF) + 2) {
        if (words[i] == 0xC0044000 && words[i + 1] == 0x405) {
          writes.emplace_back(words[i + 4], words[i + 2]);
        }
      }
    }
    device.submissions.clear();
    return writes;
  }

  FakeVideoDevice device{k130c};
  ThreadTraceController trace{GetGpu(k130c)};
  SurfaceBase* buffers[2];
};

TEST_F(ThreadTrace, StatesFollowOneAnother) {
  EXPECT_EQ(trace.Stop(&device), 0);
  EXPECT_EQ(trace.InsertMarker(&device, 1), 0);
  EXPECT_EQ(trace.Start(&device, {buffers, 1}, kBytes), 0) << "one engine has no buffer";
  EXPECT_EQ(trace.Start(&device, buffers, kBytes + 1), 0) << "too small";
  EXPECT_TRUE(device.submissions.empty());

  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  EXPECT_EQ(trace.Start(&device, buffers, kBytes), 0);
  EXPECT_EQ(trace.Pause(&device), 0) << "this trace has no events";
  EXPECT_EQ(trace.Stop(&device), kResultOk);

  ASSERT_EQ(trace.Configure(&device, {.mode = 1}), kResultOk);
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  EXPECT_EQ(trace.Pause(&device), kResultOk);
  EXPECT_EQ(trace.InsertMarker(&device, 1), 0);
  EXPECT_EQ(trace.Resume(&device), kResultOk);
  EXPECT_EQ(trace.Pause(&device), kResultOk);
  EXPECT_EQ(trace.Stop(&device), kResultOk);
  EXPECT_EQ(trace.state, 0);
}

TEST_F(ThreadTrace, StartProgramsEveryEngine) {
  ASSERT_EQ(trace.Configure(&device, {.targetCu = 3, .targetSh = 1}), kResultOk);
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  const u32 bases[] = {u32(buffers[0]->GetGpuAddress() >> 12),
                       u32(buffers[1]->GetGpuAddress() >> 12)};
  const std::vector<std::pair<u32, u32>> expected = {
      {0xC200, 0x60000000}, {0x2380, bases[0]},   {0x2381, 0x10},       {0x238F, 0x80000000},
      {0xC200, 0x60010000}, {0x2380, bases[1]},   {0x2381, 0x10},       {0x238F, 0x80000000},
      {0xC200, 0xE0000000}, {0x2382, 0xFFFF1F23}, {0x2383, 0x00FFFFFF}, {0x2384, 0xFFFFFFFF},
      {0x2440, 0x03000000}, {0x238E, 0x02249249}};
  EXPECT_EQ(TakeWrites(), expected);

  EXPECT_EQ(trace.InsertMarker(&device, 0x20000005), kResultOk);
  EXPECT_EQ(TakeWrites(), (std::vector<std::pair<u32, u32>>{{0xC343, 0x20000005}}));
}

TEST_F(ThreadTrace, AsksForRoomForAllCounters) {
  for (u32 index = 0; index < 16; ++index) trace.AddPerfCounter(index, index);
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  const auto writes = TakeWrites();
  ASSERT_EQ(trace.Stop(&device), kResultOk);
  device.submissions.clear();

  // Once the writer knows how long its preamble is, nothing more is left for the trace.
  CommandWriter* const writer = device.GetWriter(kEngineMain);
  writer->Begin(1000, true);
  writer->Reserve(&device);
  writer->Flush();
  device.submissions.clear();
  device.givesOnlyWhatIsAsked = true;
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  EXPECT_EQ(TakeWrites(), writes);
}

TEST_F(ThreadTrace, CommandsJoinTheBatchOfAPass) {
  CommandWriter* const writer = device.GetWriter(kEngineMain);
  writer->Begin(1000, false);
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  EXPECT_TRUE(device.submissions.empty());
  writer->Flush();
  EXPECT_EQ(device.submissions.size(), 1);
}

TEST_F(ThreadTrace, ConfigurationsAndCountersAreChecked) {
  const ThreadTraceConfig wrong[] = {
      {.targetCu = 16}, {.targetSh = 2}, {.mode = 3}, {.counterControl = 14}};
  for (const ThreadTraceConfig& config : wrong) EXPECT_EQ(trace.Configure(&device, config), 0);
  EXPECT_EQ(trace.config.counterControl, 31);

  EXPECT_EQ(trace.AddPerfCounter(252, 0), 0);
  EXPECT_EQ(trace.AddPerfCounter(251, 16), kResultOk);
  EXPECT_EQ(trace.AddPerfCounter(251, 1), kResultOk);
  EXPECT_FALSE(trace.perfCounters[0].enabled);
  EXPECT_TRUE(trace.perfCounters[1].enabled);
  EXPECT_EQ(ThreadTraceController(GetGpu(k110a)).AddPerfCounter(398, 0), kResultOk);
}

TEST_F(ThreadTrace, TellsHowMuchAnEngineHasWritten) {
  ASSERT_EQ(trace.Start(&device, buffers, kBytes), kResultOk);
  device.submissions.clear();
  ASSERT_EQ(trace.Stop(&device), kResultOk);
  // The last copy of engine 1 goes to the last of its three words.
  const std::vector<u32>& words = device.submissions.at(0).words;
  u64 last = 0;
  for (u32 i = 0; i < words.size(); i += ((words[i] >> 16) & 0x3FFF) + 2) {
    if (words[i] == 0xC0044000 && words[i + 1] == 0x100100)
      last = words[i + 4] | u64(words[i + 5]) << 32;
  }
  ASSERT_NE(last, 0);
  *reinterpret_cast<u32*>(device.memory.At(last - 8, 4)) = 5;
  EXPECT_EQ(trace.ReadWritePointer(&device, 1), 160);
  EXPECT_EQ(trace.ReadWritePointer(&device, 0), 0);
  EXPECT_EQ(trace.ReadWritePointer(&device, 2), 0);
}

}  // namespace
}  // namespace roz
