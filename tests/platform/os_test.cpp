#include "platform/os.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <future>
#include <semaphore>

#include "standin/machine.h"
#include "tests/platform/process_trials.h"

namespace roz {
namespace {

// In milliseconds, and too long to pass by itself while a test runs: only AdvanceClock gets there.
constexpr u32 kHour = 3'600'000;

TEST(OsTimers, RunWhenTheClockReachesThem) {
  std::promise<void> fired;
  const auto fire = [](void* context) { static_cast<std::promise<void>*>(context)->set_value(); };
  os::Timer* const timer = os::CreateTimer(fire, &fired, kHour, 0);
  auto ran = fired.get_future();

  // A wait of zero only asks whether the callback has run.
  EXPECT_EQ(ran.wait_for(std::chrono::milliseconds(0)), std::future_status::timeout);
  AdvanceClock(kHour);
  // The 30 seconds are real time for the timer's thread to wake up; the timer's own delay is
  // already over.
  EXPECT_EQ(ran.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  os::DeleteTimer(timer, true);
}

TEST(OsTimers, WaitingDeleteReturnsAfterTheCallback) {
  struct State {
    std::promise<void> entered, leave;
    std::atomic<bool> left = false;
  } state;
  // The flag is set as the last step, so whoever sees it knows that the callback was through.
  const auto block = [](void* context) {
    State& own = *static_cast<State*>(context);
    own.entered.set_value();
    own.leave.get_future().wait();
    own.left = true;
  };
  os::Timer* const timer = os::CreateTimer(block, &state, 0, 0);
  // Deleting must meet a callback that is already running; earlier, it might simply cancel the
  // timer.
  state.entered.get_future().wait();

  // Needs a thread of its own: the delete waits for the callback, which waits for the promise that
  // this thread sets below.
  auto deleted = std::async(std::launch::async, [&] {
    os::DeleteTimer(timer, true);
    return state.left.load();
  });
  state.leave.set_value();
  EXPECT_TRUE(deleted.get());
}

TEST(OsTimers, CallbackMayDeleteItsOwnTimer) {
  struct State {
    std::promise<os::Timer*> timer;
    std::promise<void> done;
  } state;
  // A delete that waits would wait for itself here, so it has to notice that it is called from the
  // callback. The pointer comes through a promise because the callback may start before
  // CreateTimer has returned.
  const auto remove = [](void* context) {
    State& own = *static_cast<State*>(context);
    os::DeleteTimer(own.timer.get_future().get(), true);
    own.done.set_value();
  };
  // The period of 1 would run the callback again if the delete failed, and taking the future a
  // second time throws.
  state.timer.set_value(os::CreateTimer(remove, &state, 0, 1));
  EXPECT_EQ(state.done.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
}

TEST(OsTimers, DontMakeUpForWhatTheyMissed) {
  std::atomic<u32> count = 0;
  struct Reading {
    std::atomic<u32>& count;
    std::promise<u32> result;
  };
  // Sets a timer for the very moment to which the clock then jumps, and lets it read the count
  // there. That works because callbacks due earlier in the same jump run first.
  const auto readAfter = [&](u32 milliseconds) {
    Reading reading{count, {}};
    const auto read = [](void* context) {
      Reading& own = *static_cast<Reading*>(context);
      own.result.set_value(own.count);
    };
    os::Timer* const reader = os::CreateTimer(read, &reading, milliseconds, 0);
    AdvanceClock(milliseconds);
    const u32 result = reading.result.get_future().get();
    os::DeleteTimer(reader, true);
    return result;
  };

  const auto add = [](void* context) { ++*static_cast<std::atomic<u32>*>(context); };
  os::Timer* const timer = os::CreateTimer(add, &count, kHour, kHour);
  // Runs were due at hours 1 to 5 when the clock jumps to 5.5, but they make just one. The next is
  // due at 6 and not at 6.5, so the reading one second after 6 finds two.
  EXPECT_EQ(readAfter(5 * kHour + kHour / 2), 1u);
  EXPECT_EQ(readAfter(kHour / 2 + 1000), 2u) << "it keeps its rhythm";
  os::DeleteTimer(timer, true);
}

TEST(OsTimers, LeaveSignalsToTheProgram) {
  std::promise<sigset_t> blocked;
  const auto tell = [](void* context) {
    sigset_t own;
    // Without a new set this only asks for the mask, and it asks for that of the thread that runs
    // the callbacks.
    pthread_sigmask(SIG_BLOCK, nullptr, &own);
    static_cast<std::promise<sigset_t>*>(context)->set_value(own);
  };
  os::Timer* const timer = os::CreateTimer(tell, &blocked, 0, 0);
  const sigset_t seen = blocked.get_future().get();
  os::DeleteTimer(timer, true);
  // Blocked there, a signal sent to the process goes to one of the program's own threads.
  EXPECT_TRUE(sigismember(&seen, SIGTERM));
  EXPECT_FALSE(sigismember(&seen, SIGSEGV)) << "its own faults are no signals of the program's";
}

// A forked process has its parent's timers, but not the thread that runs them.
TEST(OsTimers, LetAForkedProcessEnd) {
  os::Timer* const timer = os::CreateTimer([](void*) {}, nullptr, kHour, 0);
  // If ending waited for the thread that the fork left behind, the alarm in RunForked would kill
  // the child and the answer would be -1.
  EXPECT_EQ(RunForked([] { return 0; }), 0);
  os::DeleteTimer(timer, true);
}

TEST(OsTimers, GoOnInAForkedProcess) {
  std::promise<void> fired;
  const auto fire = [](void* context) { static_cast<std::promise<void>*>(context)->set_value(); };
  os::Timer* const timer = os::CreateTimer(fire, &fired, kHour, 0);
  // The child has to start a thread anew before its timers run. While none can be had, both
  // creating and changing must report failure, and the same change must work afterwards. The
  // numbers 1 to 3 tell which step went wrong.
  EXPECT_EQ(RunForked([&] {
              {
                const NoMoreThreads limit;
                if (os::CreateTimer(fire, &fired, 0, 0) != nullptr) return 1;
                if (os::ChangeTimer(timer, 0, 0)) return 2;
              }
              if (!os::ChangeTimer(timer, 0, 0)) return 3;
              // The child's promise is a copy, so the parent's stays unset and its timer still
              // needs deleting below.
              fired.get_future().wait();
              os::DeleteTimer(timer, true);
              return 0;
            }),
            0);
  os::DeleteTimer(timer, true);
}

// Whoever ends a program may hold a lock that a callback needs.
TEST(OsTimers, EndInAForkedProcess) {
  EXPECT_EQ(RunForked([] {
              // Static, because the callback still waits on them after this function has returned.
              // Nobody releases isOver: exit has to finish with the callback stuck.
              static std::binary_semaphore hasBegun(0), isOver(0);
              const auto wait = [](void*) {
                hasBegun.release();
                isOver.acquire();
              };
              if (os::CreateTimer(wait, nullptr, 0, 0) == nullptr) return 1;
              hasBegun.acquire();
              return 0;
            }),
            0);
}

TEST(OsFiles, HostPathsLieBelowTheTemporaryFolder) {
  std::FILE* const written = os::OpenFile("C:\\roz_os_test.txt", "wb");
  ASSERT_NE(written, nullptr);
  std::fputs("x", written);
  std::fclose(written);

  const std::string local = os::GetTemporaryFolder() + "roz_os_test.txt";
  // Opened by its plain path, so that the place is checked without the translation under test.
  std::FILE* const read = std::fopen(local.c_str(), "rb");
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(std::fgetc(read), 'x');
  std::fclose(read);
  std::remove(local.c_str());
}

TEST(OsSharing, MemoryLivesAsLongAsItsUsers) {
  bool existed = true;
  auto* const first = static_cast<u8*>(os::MapSharedMemory("block", 64, &existed));
  ASSERT_NE(first, nullptr);
  EXPECT_FALSE(existed);
  first[3] = 7;

  auto* const second = static_cast<u8*>(os::MapSharedMemory("block", 64, &existed));
  ASSERT_NE(second, nullptr);
  EXPECT_TRUE(existed);
  // One user remains, so the block and its contents must stay.
  os::UnmapSharedMemory(first, 64);
  EXPECT_EQ(second[3], 7);
  // Sizes are compared to the byte: 65 is refused although both would fit in one page.
  EXPECT_EQ(os::MapSharedMemory("block", 65, &existed), nullptr);
  os::UnmapSharedMemory(second, 64);

  auto* const fresh = static_cast<u8*>(os::MapSharedMemory("block", 64, &existed));
  EXPECT_FALSE(existed);
  EXPECT_EQ(fresh[3], 0);
  os::UnmapSharedMemory(fresh, 64);
}

}  // namespace
}  // namespace roz
