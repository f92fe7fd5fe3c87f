#pragma once

#include <cstddef>

#include "capability/afs/decision_model.h"

namespace roz {

// What another component may ask about a stream without making a device.
enum DispatcherCommand : u32 {
  kDispatcherGetModelLevel = 0,
  kDispatcherCheckLevel = 1,
  kDispatcherAssessComposition = 2,
  kDispatcherAssessOtherRoad = 3,
};

enum DispatcherCode : u32 {
  kDispatcherDone = 0,
  kDispatcherBadArguments = 1,
  kDispatcherUnknownCommand = 2,
};

// Both marks, in this order, tell a caller that was built against this header.
inline constexpr u32 kDispatcherMark1 = 0x43445A54;
inline constexpr u32 kDispatcherMark2 = 0x315F4C4D;

struct DispatcherInput {
  u32 reserved0 = 0;
  u32 size = 160;
  u32 family = 0, revision = 0;  // of the GPU
  u32 reserved16 = 0;
  DecisionInputs inputs;
  u32 mark1 = kDispatcherMark1, mark2 = kDispatcherMark2;
  i32 level = 0;  // to check
  u32 reserved156 = 0;
};
static_assert(sizeof(DispatcherInput) == 160);
static_assert(offsetof(DispatcherInput, inputs) == 20);
static_assert(offsetof(DispatcherInput, mark1) == 144);

// Each command writes its own fields only. The results are read too: with `multipleStream` the
// stream is counted on top of the totals in them.
struct DispatcherOutput {
  u32 reserved0 = 0;
  u32 size = 112;
  i32 modelLevel = 0;
  u8 levelPasses = 0;
  u8 reserved13[3] = {};
  i32 compositionLevel = 0;
  i32 otherLevel = 0;
  u8 compositionPasses = 0;
  u8 otherPasses = 0;
  u8 reserved26[6] = {};
  ModelResult result;  // of a checked level and of composition
  ModelResult otherResult;
  u32 reserved80[8] = {};
};
static_assert(sizeof(DispatcherOutput) == 112);
static_assert(offsetof(DispatcherOutput, compositionLevel) == 16);
static_assert(offsetof(DispatcherOutput, result) == 32);
static_assert(offsetof(DispatcherOutput, otherResult) == 56);

extern "C" [[gnu::visibility("default")]] u32 TZVideoCommandDispatcher(u32 command,
                                                                       const DispatcherInput* input,
                                                                       DispatcherOutput* output);

}  // namespace roz
