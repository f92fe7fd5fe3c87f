#pragma once

#include "core/os/perf_timer.h"

namespace roz {

struct StepCost {
  void Add(const PerfTimer& timer, u64 amount) {
    microseconds += timer.Stop();
    work += amount;
  }

  i64 microseconds = 0;
  u64 work = 0;  // blocks or frames that the step looked at, in all its passes
};

// Of those steps of the motion analysis that go over their data again and again.
struct MotionCosts {
  StepCost refits, pathFits;
};

}  // namespace roz
