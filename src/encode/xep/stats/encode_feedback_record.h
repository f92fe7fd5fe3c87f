#pragma once

#include "platform/types.h"

namespace roz {

// What the firmware writes about a piece of an encoded picture: words at these byte offsets.
struct EncodeFeedbackRecord {
  static constexpr u32 kTaskId = 0;
  static constexpr u32 kIsFirst = 4;
  static constexpr u32 kIsLast = 8;
  static constexpr u32 kHasBytes = 16;
  static constexpr u32 kOffset = 20;  // in the output ring
  static constexpr u32 kSize = 24;    // bytes
};

// Where versions of the firmware differ. Offsets again; 0: the version has no such word.
struct FeedbackForm {
  u32 headerSize = 0;          // bytes
  u32 statisticsSize[2] = {};  // of the two parts that follow when they were asked for
  u32 excludedBytes = 0;       // at the end of the piece, not meant for the application
  u32 auxiliary = 0;           // a flag and two values
  u32 fillerKind = 0, fillerSize = 0;
  u32 encodingTime = 0;  // microseconds

  constexpr u32 GetFullSize() const { return headerSize + statisticsSize[0] + statisticsSize[1]; }
};

inline constexpr FeedbackForm kFeedback424 = {
    .headerSize = 48, .statisticsSize = {224, 152}, .excludedBytes = 32, .auxiliary = 36};
inline constexpr FeedbackForm kFeedback376 = {.headerSize = 40,
                                              .statisticsSize = {220, 116},
                                              .excludedBytes = 36,
                                              .fillerKind = 28,
                                              .fillerSize = 32,
                                              .encodingTime = 312};
inline constexpr FeedbackForm kFeedback384 = {.headerSize = 48,
                                              .statisticsSize = {220, 116},
                                              .excludedBytes = 36,
                                              .fillerKind = 28,
                                              .fillerSize = 32,
                                              .encodingTime = 312};

static_assert(kFeedback424.GetFullSize() == 424 && kFeedback376.GetFullSize() == 376 &&
              kFeedback384.GetFullSize() == 384);

}  // namespace roz
