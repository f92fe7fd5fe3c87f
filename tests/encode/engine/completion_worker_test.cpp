#include "encode/engine/completion_worker.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "platform/os.h"

namespace roz {
namespace {

constexpr u32 kLimitMs = 10'000;

// Work that is done once the test lets it.
struct CompletionWorkerTest : testing::Test {
  ~CompletionWorkerTest() override { worker.Stop(); }

  void Start(u64 last) {
    const Result result = worker.Start(
        [this](u32 value) {
          isWaiting.Set();
          isDone.Wait(kLimitMs);
          return value != kLost;
        },
        [this, last](u64 tag) {
          tags.push_back(tag);
          if (tag == last) hasLast.Set();
        });
    ASSERT_EQ(result, kResultOk);
  }

  static constexpr u32 kLost = 99;
  OsEvent isWaiting{false}, isDone{false}, hasLast{false};
  std::vector<u64> tags;
  CompletionWorker worker;
};

TEST_F(CompletionWorkerTest, KeepsTheOrderWhileItsRingGrows) {
  constexpr u64 kFirst = u64(1) << 32, kCount = 40;
  Start(kFirst + kCount);
  std::vector<u64> expected;
  for (u64 i = 1; i <= kCount; ++i) {
    ASSERT_EQ(worker.Push(u32(i) % 7, kFirst + i), kResultOk);
    expected.push_back(kFirst + i);
    // So the ring no longer begins at its front.
    if (i == 3) isWaiting.Wait(kLimitMs);
  }
  EXPECT_EQ(worker.GetLastCompleted(), 0u);
  isDone.Set();
  ASSERT_TRUE(hasLast.Wait(kLimitMs));
  EXPECT_EQ(worker.GetLastCompleted(), kFirst + kCount);
  worker.Stop();
  EXPECT_EQ(tags, expected);
}

TEST_F(CompletionWorkerTest, SaysNothingOfWorkThatNobodyCanWaitFor) {
  Start(3);
  isDone.Set();
  worker.Push(1, 1);
  worker.Push(kLost, 2);
  worker.Push(1, 3);
  ASSERT_TRUE(hasLast.Wait(kLimitMs));
  worker.Stop();
  EXPECT_EQ(tags, (std::vector<u64>{1, 3}));
}

// That is when applications close their encoders.
TEST_F(CompletionWorkerTest, CanBeStoppedRightAfterItsLastNotice) {
  for (u32 round = 0; round < 500; ++round) {
    std::atomic<bool> isTold = false;
    ASSERT_EQ(worker.Start([](u32) { return true; }, [&](u64) { isTold = true; }), kResultOk);
    worker.Push(1, 1);
    while (!isTold) os::Sleep(0);
    worker.Stop();
  }
}

// Runtimes let one thread in at a time: the call gets in once the encoder is closed.
TEST_F(CompletionWorkerTest, CanBeStoppedWhileACallWaitsForWhoStopsIt) {
  OsMutex runtime;
  auto closed = std::make_unique<CompletionWorker>();
  ASSERT_EQ(closed->Start([](u32) { return true; },
                          [&](u64) {
                            isWaiting.Set();
                            { const ScopedLock lock(runtime); }
                            hasLast.Set();
                          }),
            kResultOk);
  {
    const ScopedLock lock(runtime);
    closed->Push(1, 1);
    ASSERT_TRUE(isWaiting.Wait(kLimitMs));
    closed.reset();
  }
  EXPECT_TRUE(hasLast.Wait(kLimitMs));
}

TEST_F(CompletionWorkerTest, AsksAgainAndAgainWhereThereIsNothingToWaitFor) {
  std::atomic<u32> questionCount = 0;
  ASSERT_EQ(worker.Start([](u32) { return false; },
                         [&](u64 tag) {
                           tags.push_back(tag);
                           hasLast.Set();
                         },
                         [&](u64 tag) { return tag == 1 && ++questionCount == 3; }),
            kResultOk);
  worker.PushUnsignalled(1);
  worker.PushUnsignalled(2);  // is never done
  ASSERT_TRUE(hasLast.Wait(kLimitMs));
  worker.Stop();
  EXPECT_EQ(tags, std::vector<u64>{1});
}

TEST_F(CompletionWorkerTest, HeldCallsComeLaterOrNever) {
  Start(2);
  isDone.Set();
  const auto waitFor = [this](u64 tag) {
    while (worker.GetLastCompleted() < tag) os::Sleep(1);
  };
  worker.HoldCalls();
  worker.Push(1, 1);
  worker.Push(1, 2);
  waitFor(1);
  EXPECT_TRUE(tags.empty());
  worker.GoOn();
  ASSERT_TRUE(hasLast.Wait(kLimitMs));

  worker.HoldCalls();
  worker.Push(1, 3);
  waitFor(3);
  worker.Stop();
  EXPECT_EQ(tags, (std::vector<u64>{1, 2}));
}

TEST_F(CompletionWorkerTest, StopDropsWhatStillWaits) {
  Start(1);
  for (u64 tag = 1; tag <= 5; ++tag) worker.Push(1, tag);
  ASSERT_TRUE(isWaiting.Wait(kLimitMs));
  OsThread stopper;
  ASSERT_TRUE(stopper.Start([this] { worker.Stop(); }));
  isDone.Set();
  ASSERT_TRUE(stopper.WaitForExit(kLimitMs));
  EXPECT_FALSE(worker.IsRunning());
  const size_t count = tags.size();
  EXPECT_EQ(worker.Push(1, 6), kResultOk);  // nobody takes it
  EXPECT_EQ(tags.size(), count);
}

}  // namespace
}  // namespace roz
