#include "core/os/os_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>

#include "core/os/os_event.h"

namespace roz {
namespace {

TEST(OsEvent, HoldsWaitersUntilItIsSetOrClosed) {
  OsEvent event(true);
  EXPECT_TRUE(event.Wait());
  event.Reset();
  EXPECT_FALSE(event.Wait(0));

  for (const bool close : {false, true}) {
    OsEvent gate(false);
    OsThread waiter;
    ASSERT_TRUE(waiter.Start([&] { gate.Wait(); }));
    close ? gate.Close() : gate.Set();
    EXPECT_TRUE(waiter.WaitForExit());
    EXPECT_TRUE(gate.Wait());
  }
}

TEST(OsThread, RunsOneBodyAtATimeAndAsksItToStop) {
  OsThread thread;
  OsEvent entered(false), wake(false);
  std::atomic<u32> bodies = 0;
  const auto body = [&] {
    ++bodies;
    entered.Set();
    do {
      wake.Wait();
    } while (!thread.IsStopRequested());
  };
  EXPECT_TRUE(thread.WaitForExit()) << "it never ran";

  ASSERT_TRUE(thread.Start(body));
  EXPECT_TRUE(thread.Start(body)) << "it runs already";
  entered.Wait();
  EXPECT_FALSE(thread.WaitForExit(0)) << "the body sleeps";
  EXPECT_TRUE(thread.IsRunning());
  wake.Set();
  EXPECT_TRUE(thread.WaitForExit());
  EXPECT_FALSE(thread.IsRunning());
  EXPECT_EQ(bodies, 1u);

  ASSERT_TRUE(thread.Start(body)) << "a thread that has ended starts again";
  EXPECT_TRUE(thread.WaitForExit());
  EXPECT_EQ(bodies, 2u);
}

TEST(OsThread, CallbacksCantHaveItCancelled) {
  auto thread = std::make_unique<OsThread>();
  ASSERT_TRUE(thread->Start([&] {
    thread->CallApplication([] { pthread_cancel(pthread_self()); });
    pthread_testcancel();
  }));
  EXPECT_TRUE(thread->WaitForExit(10'000));
  if (thread->IsRunning()) thread.release();  // its end would wait for ever
}

}  // namespace
}  // namespace roz
