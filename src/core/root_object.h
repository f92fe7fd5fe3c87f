#pragma once

#include "platform/types.h"

namespace roz {

using Result = u32;  // so `u32 F()` and `Result F()` are one

enum : u32 {
  kResultFailed = 0,
  kResultOk = 1,
  kResultBusy = 2,
  kResultIncomplete = 3,
  kResultOutOfMemory = 4,
  kResultNotHandled = 6,
  kResultInvalid = 7,
  kResultRetryWithClocks = 8
};

class RootObject {
 public:
  virtual ~RootObject() = default;
};

}  // namespace roz
