#include "core/os/perf_timer.h"

#include <gtest/gtest.h>

#include "standin/machine.h"

namespace roz {
namespace {

TEST(PerfTimer, CountsMicroseconds) {
  constexpr i64 kDay = 86'400'000'000;
  AdvanceClock(1000);
  PerfTimer timer;
  AdvanceClock(kDay / 1000);
  EXPECT_GE(timer.Stop(), kDay);
  EXPECT_LT(timer.Stop(), 2 * kDay);
  timer.Start();
  EXPECT_LT(timer.Stop(), kDay);
}

}  // namespace
}  // namespace roz
