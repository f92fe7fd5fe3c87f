#include "capability/afs/command_dispatcher.h"

#include <gtest/gtest.h>

#include <cstring>

namespace roz {
namespace {

class CommandDispatcher : public testing::Test {
 protected:
  CommandDispatcher() {
    DecisionInputs& in = input.inputs;
    in.memWidthPerChannel = 128;
    in.memChannels = 1;
    in.memClockHz = 1'250'000'000;
    in.memSizeMB = 4096;
    in.gpuClockHz = 600'000'000;
    in.gpuEngines = 8;
    in.srcFps = in.dstFps = 60;
    in.srcWidth = in.srcOutWidth = in.dstWidth = in.actualDstWidth = 1280;
    in.srcHeight = in.srcOutHeight = in.dstHeight = in.actualDstHeight = 720;
    in.srcPixelDepth = in.dstPixelDepth = 8;
    in.horizontalFrequencyHz = 45'000;
    in.monitorPixelDepth = 32;

    std::memset(static_cast<void*>(&output), 0xA5, sizeof(output));
    output.size = sizeof(output);
  }

  DispatcherInput input;
  DispatcherOutput output;
};

TEST_F(CommandDispatcher, RefusesWrongCallsAndWritesNothing) {
  const struct {
    const char* name;
    void (*change)(DispatcherInput&, DispatcherOutput&);
    u32 command, code;
  } kCases[] = {
      {"input size", [](DispatcherInput& in, DispatcherOutput&) { in.size = 164; }, 1, 1},
      {"output size", [](DispatcherInput&, DispatcherOutput& out) { out.size = 108; }, 1, 1},
      {"first mark", [](DispatcherInput& in, DispatcherOutput&) { in.mark1 = in.mark2; }, 1, 1},
      {"second mark", [](DispatcherInput& in, DispatcherOutput&) { in.mark2 = in.mark1; }, 1, 1},
      {"command", [](DispatcherInput&, DispatcherOutput&) {}, 4, 2},
      {"command and size", [](DispatcherInput& in, DispatcherOutput&) { in.size = 0; }, 4, 1},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    DispatcherInput in = input;
    DispatcherOutput out = output;
    expected.change(in, out);
    const DispatcherOutput before = out;
    EXPECT_EQ(TZVideoCommandDispatcher(expected.command, &in, &out), expected.code);
    EXPECT_EQ(std::memcmp(&out, &before, sizeof(out)), 0);
  }
  EXPECT_EQ(TZVideoCommandDispatcher(0, nullptr, &output), 1u);
  EXPECT_EQ(TZVideoCommandDispatcher(0, &input, nullptr), 1u);
}

// Each command writes its own fields and nothing beside them.
TEST_F(CommandDispatcher, AnswersEachCommandInItsPlace) {
  input.family = 141;
  input.level = 4;
  DispatcherOutput expected = output;

  EXPECT_EQ(TZVideoCommandDispatcher(0, &input, &output), 0u);
  expected.modelLevel = 7;
  EXPECT_EQ(std::memcmp(&output, &expected, sizeof(output)), 0);

  const DecisionModel model(141, 0);
  EXPECT_EQ(TZVideoCommandDispatcher(1, &input, &output), 0u);
  expected.levelPasses = model.CheckMode(4, input.inputs, &expected.result);
  EXPECT_EQ(expected.levelPasses, 1);
  EXPECT_EQ(std::memcmp(&output, &expected, sizeof(output)), 0);

  bool passes = false;
  EXPECT_EQ(TZVideoCommandDispatcher(2, &input, &output), 0u);
  expected.compositionLevel = model.AssessPcomMode(input.inputs, &expected.result, &passes);
  expected.compositionPasses = passes;
  EXPECT_EQ(expected.compositionLevel, 4);
  EXPECT_EQ(std::memcmp(&output, &expected, sizeof(output)), 0);

  EXPECT_EQ(TZVideoCommandDispatcher(3, &input, &output), 0u);
  expected.otherLevel = model.AssessSvMode(input.inputs, &expected.otherResult, &passes);
  expected.otherPasses = passes;
  EXPECT_EQ(expected.otherLevel, 5);
  EXPECT_EQ(std::memcmp(&output, &expected, sizeof(output)), 0);
}

TEST_F(CommandDispatcher, ChoosesTheModelByChip) {
  const struct {
    u32 family, revision;
    i32 level;
  } kCases[] = {{141, 0, 7}, {130, 79, 1}, {130, 80, 7}, {135, 100, 1}, {142, 0, 1}, {146, 0, 1}};
  for (const auto& expected : kCases) {
    input.family = expected.family;
    input.revision = expected.revision;
    TZVideoCommandDispatcher(0, &input, &output);
    EXPECT_EQ(output.modelLevel, expected.level) << expected.family << " " << expected.revision;
  }
}

}  // namespace
}  // namespace roz
