#include "diagnostics/gpu_profiler.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "core/adapter/platform_info.h"
#include "core/settings/driver_settings.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "diagnostics/json_reader.h"
#include "diagnostics/json_writer.h"
#include "diagnostics/report_slots.h"
#include "diagnostics/thread_trace.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/thread_trace_controller.h"
#include "gpu/family/gpu.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "standin/fake_device.h"
#include "standin/machine.h"

namespace roz {
namespace {

class Profiler : public testing::Test {
 protected:
  Profiler() { device.shaderEngine = CreateShaderEngine(GetGpu(device.variant)); }
  ~Profiler() override { profiler.Shutdown(&device); }

  void RunPass() {
    CommandWriter* const writer = device.GetWriter(kEngineMain);
    profiler.EnsureInitialized(&device);
    writer->Begin(1000, false);
    profiler.BeginSubmission(&device, false);
    writer->WriteNopWord(&device);
    profiler.EndSubmission(&device);
    writer->Flush();
    profiler.AfterSubmit(&device);
  }

  FakeVideoDevice device;
  GpuProfiler profiler;
};

TEST_F(Profiler, ByDefaultOnlyTakesTheTimesOfPasses) {
  RunPass();
  ASSERT_NE(profiler.timestampBuffer, nullptr);
  EXPECT_EQ(profiler.traceController, nullptr);
  EXPECT_EQ(profiler.counterLogger, nullptr);
  EXPECT_EQ(device.liveResources, 1);
  EXPECT_EQ(profiler.timestampBuffer->writeIndex, 1);
  EXPECT_TRUE(profiler.timestampBuffer->IsFinished(0, 0));

  profiler.Shutdown(&device);
  EXPECT_EQ(device.liveResources, 0);
  RunPass();
  EXPECT_EQ(device.liveResources, 1) << "set up again";
}

TEST_F(Profiler, MeasuresEachPassThatIsSubmittedByItself) {
  device.SetSetting(kSetting_SubmitOnDraw, 1);
  RunPass();
  EXPECT_GT(profiler.lastSubmissionGpuSeconds, 0);
}

TEST_F(Profiler, AFailedSetUpLeavesNothingAndIsTriedAgain) {
  device.failLock = 1;
  profiler.EnsureInitialized(&device);
  EXPECT_EQ(profiler.timestampBuffer, nullptr);
  EXPECT_EQ(device.liveResources, 0);
  profiler.EnsureInitialized(&device);
  EXPECT_NE(profiler.timestampBuffer, nullptr);
}

TEST_F(Profiler, TracesEachPassIntoAFileOfItsOwn) {
  const std::string folder =
      std::filesystem::temp_directory_path() / ("roz_traces" + std::to_string(os::GetProcessId()));
  std::filesystem::create_directories(folder);
  const std::string path = folder + "/";
  GetMachine().registry["SYSTEM\\DXVA"] = {
      {"ThreadTracingDumpPath", {path.begin(), path.end()}, os::kRegistryText}};
  device.shell->settings->ReadSettings("SYSTEM");
  device.SetSetting(kSetting_EnableThreadTracing, 1);
  profiler.BeginFrame(&device);
  for (u32 i = 0; i < 5; ++i) RunPass();
  profiler.EndFrame(&device);
  RunPass();  // no longer in the window

  u32 count = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    EXPECT_EQ(file.file_size(), 36 + 16 * profiler.traceController->GetEngineCount(&device));
    ++count;
  }
  EXPECT_EQ(count, 5u);
  GetMachine().registry.clear();
  std::filesystem::remove_all(folder);
}

TEST(GpuTimestampBuffer, KnowsWhichPositionsAreRetired) {
  struct Case {
    u32 wraps, next, wrap, index;
    bool isRetired;
  };
  const Case cases[] = {{3, 10, 3, 9, false},  {3, 10, 3, 10, true},  {3, 10, 2, 10, true},
                        {3, 10, 2, 11, false}, {3, 10, 1, 500, true}, {3, 10, 4, 0, true}};
  for (const Case& test : cases) {
    GpuTimestampBuffer buffer;
    buffer.wrapCount = test.wraps;
    buffer.writeIndex = test.next;
    EXPECT_EQ(buffer.IsRetired(test.wrap, test.index), test.isRetired) << &test - cases;
  }
}

TEST(ThreadTraceFilterList, TakesAListWholeOrNotAtAll) {
  ThreadTraceFilterList list;
  EXPECT_EQ(list.ParseFilters("3, 7;12"), kResultOk);
  EXPECT_TRUE(list.HasFilter(3) && list.HasFilter(7) && list.HasFilter(12));
  for (const char* text : {"1,67", "-1", "99999999999999999999"}) {
    EXPECT_EQ(list.ParseFilters(text), 0) << text;
  }
  EXPECT_FALSE(list.HasFilter(1));
  EXPECT_EQ(list.ParseSlots("356"), kResultOk);
  EXPECT_EQ(list.ParseSlots("357"), 0);
  EXPECT_EQ(list.ParseFilters(" ;"), kResultOk);
}

TEST(JsonWriter, WritesOneCompactValue) {
  JsonWriter writer;
  writer.BeginObject();
  writer.Key("a");
  writer.String("\t\"/\x01z");
  writer.String("no name before it");
  writer.Key("b");
  writer.BeginArray();
  writer.Int64(-1);
  writer.Double(0.1);
  writer.BeginObject();
  writer.EndObject();
  writer.Bool(true);
  writer.EndArray();
  writer.EndObject();
  writer.Int64(5);
  EXPECT_EQ(writer.Text(), R"({"a":"\t\"\/z","b":[-1,0.10000000000000001,{},true]})");
}

TEST(JsonReader, WalksAndSkipsAndAlwaysEnds) {
  std::string text = R"( {"id" : [1, -2.5e3, "x", null, {}, []], "code": "a\tb\u0041"} )";
  JsonReader reader;
  reader.SetText(text.data(), u32(text.size()));
  reader.BeginObject();
  EXPECT_STREQ(reader.NextKey(), "id");
  EXPECT_TRUE(reader.ParseValue());
  EXPECT_STREQ(reader.NextKey(), "code");
  EXPECT_STREQ(reader.ReadString(), "a\tbu0041");
  EXPECT_EQ(reader.NextKey(), nullptr);
  for (std::string bad : {"[tru]", "[1,]", "[1 2]", "[[[", "{\"a\"", "[-]"}) {
    reader.SetText(bad.data(), u32(bad.size()));
    reader.ParseValue();
  }
}

TEST(ReportSlots, NameWorkForUsersOfSettingsAndReports) {
  EXPECT_EQ(FindOperationSlot(88), 87);
  EXPECT_EQ(FindOperationSlot(203), kNoReportSlot);
  EXPECT_EQ(FindOperationSlot(0xFFFFFFFF), kNoReportSlot);
  EXPECT_EQ(FindKernelSlot(1), 261);
  EXPECT_EQ(FindKernelSlot(153), 383);
  EXPECT_STREQ(GetReportSlotName(111), "Invalid");
  EXPECT_EQ(GetReportSlotName(383), nullptr);
}

}  // namespace
}  // namespace roz
