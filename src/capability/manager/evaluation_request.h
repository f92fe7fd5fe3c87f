#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A question about the features of a device, in the asker's memory.
struct CapabilityRequestPayload {
  // A stream, for "what if"
  u32 deinterlaceBit, width, height, interlaced;
  u32 reserved;  // 0
  u32 stereoActive, protectedPlayback;

  u32 capacity, size;  // of the buffer; what is in it, or would be
  void* buffer;
};
static_assert(sizeof(CapabilityRequestPayload) == 40);

enum CapabilityQuestion : u32 {
  kQuestionSupported = 1,
  kQuestionForStream,            // if the user wanted all that is supported
  kQuestionForStreamOverridden,  // and colours besides
  kQuestionChosen,
  kQuestionParameters  // of the control centre
};

// kResultIncomplete: the buffer is, and `size` says what it takes.
Result EvaluateCapabilityRequest(VideoDevice*, u32 question, CapabilityRequestPayload*);

struct FeatureModeEntry {
  u32 featureId, modes;
};

struct VideoQualityParameterEntry {
  enum Type : u32 { kFloat = 1, kChoice, kInteger, kSwitch };

  u32 group, code, type;
  u32 value, initial, minimum, maximum, step;  // bits of a number that the type tells
};
static_assert(sizeof(FeatureModeEntry) == 8 && sizeof(VideoQualityParameterEntry) == 32);

}  // namespace roz
