#pragma once

#include "platform/os.h"

namespace roz {

// A stopwatch, to find out how long a step takes.
class PerfTimer {
 public:
  void Start() { start_ = os::GetCounter(); }

  // Microseconds since Start, or since it was made. It runs on.
  i64 Stop() const {
    constexpr i64 kMicroseconds = 1'000'000;
    return i64(os::GetCounter() - start_) * kMicroseconds / i64(os::GetCounterFrequency());
  }

 private:
  u64 start_ = os::GetCounter();
};

}  // namespace roz
