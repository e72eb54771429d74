/*
 * Checks the stopwatch, the named locks and the starting and ending of child processes. Timing
 * tests put in a clock that moves when someone sleeps, so they take no real time and give exact
 * sums. Locks are tried between objects, threads and processes, under fresh GUIDs so that parallel
 * test runs do not meet.
 */
#include "base/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "base/text.h"
#include "com/file_handle.h"
#include "com/stream.h"

namespace kelvo {
namespace {

// Installs itself for its lifetime and so must be declared before whatever reads the time. It has
// no locking and suits a single thread.
struct TestClock : Clock {
  TestClock() { SetClock(this); }
  ~TestClock() override { SetClock(nullptr); }
  int64_t Milliseconds() override { return now; }
  void Sleep(int64_t milliseconds) override { now += milliseconds; }

  int64_t now = 0;
};

TEST(Stopwatch, LeavesPausesOutOfAllIntervals) {
  TestClock clock;
  Stopwatch watch;
  const int32_t outer = watch.Start();
  SleepFor(1000);
  const int32_t inner = watch.Start();
  {
    // Two overlapping pauses count once: the outer interval is 1000 + 500 ms, the inner 500 ms.
    const LogPause pause(watch), again(watch);
    SleepFor(8000);
  }
  SleepFor(500);
  EXPECT_EQ(watch.Stop(inner), 0.5);
  EXPECT_EQ(watch.Read(outer), 1.5);
  EXPECT_EQ(watch.Read(inner), 0);
  EXPECT_EQ(watch.Stop(-1), 0);
}

TEST(NamedLock, WaitsItsTimeForTheHolder) {
  TestClock clock;
  // The slash and dots show that a name need not be usable as a file name.
  const String name = "../" + GuidText(NewGuid());
  NamedLock holder, waiter;
  ASSERT_TRUE(holder.Take(name, 0));
  EXPECT_FALSE(waiter.Take(name, 700));
  EXPECT_EQ(clock.now, 700);
  EXPECT_TRUE(waiter.Take(name + "2", 0));
  // Assigning an empty lock releases the one held.
  holder = NamedLock();
  EXPECT_TRUE(waiter.Take(name, 0));
}

TEST(NamedLock, HasOneHolderAtATime) {
  const String name = GuidText(NewGuid());
  std::atomic<int> holders = 0;
  // Declared last, so the threads are joined before the name and the counter they use are
  // destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 200; ++round) {
        NamedLock lock;
        ASSERT_TRUE(lock.Take(name, -1));
        EXPECT_EQ(++holders, 1);
        std::this_thread::sleep_for(std::chrono::microseconds(20));
        --holders;
      }
    });
  }
}

TEST(NamedLock, KeepsOtherProcessesOutAndEndsWithItsOwn) {
  const String name = GuidText(NewGuid());
  const auto exitWithResult = [&] {
    NamedLock lock;
    // _exit runs no destructors, so the lock is still held when the process ends and must be freed
    // by that end alone.
    _exit(lock.Take(name, 0) ? 0 : 1);
  };
  EXPECT_EXIT(exitWithResult(), testing::ExitedWithCode(0), "");
  NamedLock holder;
  ASSERT_TRUE(holder.Take(name, 0));
  EXPECT_EXIT(exitWithResult(), testing::ExitedWithCode(1), "");
}

TEST(Process, GetsItsArgumentsButNoOpenFiles) {
  const FileHandle inheritable(open("/dev/null", O_RDONLY));
  // The argument after the script becomes $0 and must arrive unsplit. The shell exits with 7 if,
  // besides, the parent's descriptor is not open in it.
  const String script = Format(R"([ "$0" = 'a; b' ] && [ ! -e /proc/$$/fd/%d ] && exit 7)", inheritable.Get());
  EXPECT_EQ(StartProcess(std::vector<String>{"/bin/sh", "-c", script, "a; b"}).Wait(-1), 7);
  EXPECT_EQ(Guarded([] { StartProcess(std::vector<String>{"/no/such/program"}); }), E_FILE_NOT_FOUND);
}

TEST(Process, CanBeEndedEvenWhenTheParentIgnoresTheSignal) {
  // An ignored signal stays ignored across fork and exec, so the child would shrug off SIGTERM
  // unless StartProcess resets it.
  const auto before = std::signal(SIGTERM, SIG_IGN);
  Process process = StartProcess(std::vector<String>{"/bin/sleep", "30"});
  std::signal(SIGTERM, before);
  EXPECT_EQ(process.Wait(10), std::nullopt);
  EXPECT_TRUE(process.Signal(SIGTERM));
  // A death by signal is reported as shells do it, here 128 + 15 = 143.
  EXPECT_EQ(process.Wait(20'000), 128 + SIGTERM);
  EXPECT_FALSE(process.Signal(SIGTERM));
}

}  // namespace
}  // namespace kelvo
