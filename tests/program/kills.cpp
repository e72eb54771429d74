#include "program/kills.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <future>
#include <random>

#include "support/geodatabase.h"
#include "support/seed.h"
#include "support/sound_file.h"

namespace kelvo::test {
namespace {

using Clock = std::chrono::steady_clock;

// The byte of the WAL index that SQLite's one writer locks.
constexpr off_t kWriteLockByte = 120;
constexpr int kTriesForOneKill = 10;
constexpr std::chrono::microseconds kGlance(100);

struct Try {
  bool answered = false;
  bool killedInside = false;
  // From the first write to the last that was seen.
  Clock::duration writing{};
};

bool IsInside(const KilledWork& victim) { return victim.isInside ? victim.isInside() : IsBeingWritten(victim.file); }

std::vector<pid_t> ChildrenOf(pid_t process) {
  std::vector<pid_t> children;
  std::error_code ended;
  for (const auto& thread : std::filesystem::directory_iterator(Format("/proc/%d/task", process), ended)) {
    std::ifstream list(thread.path() / "children");
    for (pid_t child = 0; list >> child;) children.push_back(child);
  }
  return children;
}

// Until it is gone, which takes a while on a busy machine, it holds its locks.
void KillAndAwait(pid_t process) {
  pollfd end{.fd = static_cast<int>(syscall(SYS_pidfd_open, process, 0)), .events = POLLIN};
  kill(process, SIGKILL);
  EXPECT_EQ(poll(&end, 1, 60'000), 1);
  close(end.fd);
}

// Without a delay the kill waits for the answer.
Try WorkAndKill(const KilledWork& victim, RunningProgram& program, std::optional<Clock::duration> delay) {
  std::future<void> running = std::async(std::launch::async, victim.work, std::cref(program));
  Try outcome;
  std::optional<Clock::time_point> start;
  while (running.wait_for(kGlance) != std::future_status::ready) {
    const auto now = Clock::now();
    if (IsInside(victim)) {
      if (!start) start = now;
      outcome.writing = now - *start;
    }
    if (start && delay && now - *start >= *delay) break;
  }
  if (running.wait_for(Clock::duration::zero()) == std::future_status::ready) {
    // Nothing was killed yet, so an exception is the test's failure.
    running.get();
    outcome.answered = true;
  }
  kill(program.ProcessId(), SIGSTOP);
  // A job is run by the program's worker, which would outlive it and finish.
  const std::vector<pid_t> workers = ChildrenOf(program.ProcessId());
  for (const pid_t worker : workers) kill(worker, SIGSTOP);
  outcome.killedInside = !outcome.answered && IsInside(victim);
  for (const pid_t worker : workers) KillAndAwait(worker);
  EXPECT_EQ(program.Stop(SIGKILL), 128 + SIGKILL) << program.Log();
  return outcome;
}

}  // namespace

bool IsBeingWritten(const String& file) {
  const int index = open((file + "-shm").c_str(), O_RDONLY | O_CLOEXEC);
  if (index < 0) return false;
  struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = kWriteLockByte, .l_len = 1, .l_pid = 0};
  const bool held = fcntl(index, F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
  close(index);
  return held;
}

void KillInside(const KilledWork& victim, int kills) {
  std::mt19937 random(Seed(1));
  Clock::duration takes{};
  Try last;
  for (int tries = 0, inside = 0, undone = 0;; ++tries) {
    SCOPED_TRACE(Format("after %d kills, %d of them inside", tries, inside));
    RunningProgram program(victim.arguments.empty() ? std::vector{victim.file} : victim.arguments);
    const bool stored = tries > 0 && victim.judge(program);
    ASSERT_TRUE(stored || !last.answered) << "Answered work is lost.";
    CheckFile(victim.file);
    undone += last.killedInside && !stored;
    if ((inside >= kills && undone > 0) || ::testing::Test::HasFailure()) return;
    ASSERT_LT(tries, kills * kTriesForOneKill) << "The kills miss the work: give it more to write.";

    if (stored || tries == 0) victim.ready(program);
    // The first try measures. Some kills come late on purpose: between the commit and the answer.
    const auto delay = tries == 0 ? std::nullopt : std::optional(takes * static_cast<int>(random() % 110) / 100);
    last = WorkAndKill(victim, program, delay);
    if (last.answered) takes = last.writing;
    inside += last.killedInside;
  }
}

}  // namespace kelvo::test
