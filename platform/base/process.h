#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/files.h"

// The process and its neighbours: clocks, locks between processes, child processes.
namespace kelvo {

int64_t MonotonicMilliseconds();
void SleepFor(int64_t milliseconds);

// A test's stand-in for the two above.
struct Clock {
  virtual ~Clock() = default;
  virtual int64_t Milliseconds() = 0;
  virtual void Sleep(int64_t milliseconds) = 0;
};
// For the whole process; null brings back the real one.
void SetClock(Clock* clock);

// Several intervals at once, in seconds; 0 for an unknown id.
class Stopwatch {
 public:
  int32_t Start();
  double Read(int32_t id) const;
  // The id is unknown afterwards.
  double Stop(int32_t id);

 private:
  friend class LogPause;
  double Seconds() const;

  std::vector<std::optional<double>> m_starts;
  double m_pausedSeconds = 0;
  double m_pausedAt = 0;
  int32_t m_pauses = 0;
};

// Keeps the time spent on a log line out of all intervals.
class LogPause {
 public:
  explicit LogPause(Stopwatch& stopwatch);
  LogPause(const LogPause&) = delete;
  LogPause& operator=(const LogPause&) = delete;
  ~LogPause();

 private:
  Stopwatch& m_stopwatch;
};

// Held against other threads and the user's other processes; it ends with the object or its process.
class NamedLock {
 public:
  NamedLock() = default;
  NamedLock(NamedLock&& other) noexcept;
  NamedLock& operator=(NamedLock&& other) noexcept;
  ~NamedLock() { Release(); }

  // False when the time is up; a negative time has no end. Lets go of a lock held before.
  bool Take(std::string_view name, int64_t waitMilliseconds);
  void Release() noexcept;

 private:
  int m_file = -1;
  path m_path;
};

// A child process. It runs on when the object goes.
class Process {
 public:
  Process() = default;
  Process(Process&& other) noexcept;
  Process& operator=(Process&& other) noexcept;
  ~Process();

  // 0 when none was started.
  int32_t Id() const { return m_id; }
  // Its exit code, or nothing while it runs; a negative time has no end. Ended by a signal, its code is 128 and the
  // signal's number.
  std::optional<int32_t> Wait(int64_t milliseconds);
  // False when it has ended already.
  bool Signal(int signalNumber);

 private:
  friend Process StartProcess(std::span<const String> arguments);

  int32_t m_id = 0;
  std::optional<int32_t> m_exitCode;
};

// The first argument is the program's path. No shell; of the open files only standard output and error go along.
Process StartProcess(std::span<const String> arguments);
// The running program's own file.
path ProgramPath();

// The environment's TMPDIR, else a folder on the disk: /tmp may lie in memory.
path TempRoot(const char* otherwise = "/var/tmp");

}  // namespace kelvo
