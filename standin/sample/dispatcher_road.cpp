#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "capability/afs/command_dispatcher.h"
#include "standin/sample/roads.h"

namespace roz {
namespace {

using Dispatcher = decltype(&TZVideoCommandDispatcher);

// A stream of 1920 x 1080 at 60 frames per second on a display of the same size.
DispatcherInput MakeInput(u32 family, u32 memoryMHz, u32 engineMHz, u32 engines) {
  DispatcherInput input;
  input.family = family;
  DecisionInputs& in = input.inputs;
  in.memWidthPerChannel = 64;
  in.memChannels = 2;
  in.memClockHz = memoryMHz * 1'000'000;
  in.memSizeMB = 4096;
  in.gpuClockHz = engineMHz * 1'000'000;
  in.gpuEngines = engines;
  in.srcFps = in.dstFps = 60;
  in.srcWidth = in.srcOutWidth = in.dstWidth = in.actualDstWidth = 1920;
  in.srcHeight = in.srcOutHeight = in.dstHeight = in.actualDstHeight = 1080;
  in.srcPixelDepth = in.dstPixelDepth = 8;
  in.horizontalFrequencyHz = 66'587;
  in.monitorPixelDepth = 32;
  return input;
}

struct Question {
  const char* name;
  u32 family, memoryMHz, engineMHz, engines;
  i32 level;  // what the library should choose
  u32 memoryHz, engineHz;
};

constexpr Question kQuestions[] = {
    {"fast clocks", 141, 1250, 600, 8, 7, 302'308'800, 181'440'000},
    {"slow clocks", 143, 1066, 300, 2, 1, 305'649'107, 228'096'000},
};

// Rounding may differ by a few Hz.
bool IsNear(u32 value, u32 expected) { return std::abs(i64(value) - i64(expected)) <= 10; }

bool AskForLevel(Dispatcher dispatcher, const Question& question) {
  const DispatcherInput input =
      MakeInput(question.family, question.memoryMHz, question.engineMHz, question.engines);
  DispatcherOutput output;
  const u32 code = dispatcher(kDispatcherAssessComposition, &input, &output);
  std::printf("  %s: level %d, memory %u Hz, engine %u Hz\n", question.name,
              output.compositionLevel, output.result.memClockRequestHz,
              output.result.gpuClockRequestHz);
  return code == kDispatcherDone && output.compositionPasses &&
         output.compositionLevel == question.level &&
         IsNear(output.result.memClockRequestHz, question.memoryHz) &&
         IsNear(output.result.gpuClockRequestHz, question.engineHz);
}

// The call must answer the code and write nothing.
bool IsRefused(Dispatcher dispatcher, u32 command, const DispatcherInput& input,
               const DispatcherOutput& before, u32 expectedCode) {
  DispatcherOutput output = before;
  const u32 code = dispatcher(command, &input, &output);
  const bool isUntouched = std::memcmp(&output, &before, sizeof(output)) == 0;
  if (code == expectedCode && isUntouched) return true;
  std::printf("  a wrong call got code %u instead of %u%s\n", code, expectedCode,
              isUntouched ? "" : ", and the answer was written");
  return false;
}

bool RefusesWrongCalls(Dispatcher dispatcher) {
  const DispatcherInput good = MakeInput(141, 1250, 600, 8);
  DispatcherInput longer = good, swapped = good;
  longer.size = sizeof(longer) + 4;
  std::swap(swapped.mark1, swapped.mark2);

  DispatcherOutput answer, shorter;
  std::memset(static_cast<void*>(&answer), 0xA5, sizeof(answer));
  answer.size = sizeof(answer);
  shorter = answer;
  shorter.size = sizeof(shorter) - 4;

  constexpr u32 kCommand = kDispatcherAssessComposition;
  return IsRefused(dispatcher, kCommand, longer, answer, kDispatcherBadArguments) &&
         IsRefused(dispatcher, kCommand, swapped, answer, kDispatcherBadArguments) &&
         IsRefused(dispatcher, kCommand, good, shorter, kDispatcherBadArguments) &&
         IsRefused(dispatcher, 4, good, answer, kDispatcherUnknownCommand);
}

}  // namespace

bool RunDispatcherRoad(void* library) {
  const auto dispatcher = reinterpret_cast<Dispatcher>(dlsym(library, "TZVideoCommandDispatcher"));
  if (dispatcher == nullptr) return false;

  bool isOk = RefusesWrongCalls(dispatcher);
  for (const Question& question : kQuestions) isOk &= AskForLevel(dispatcher, question);
  return isOk;
}

}  // namespace roz
