#pragma once

#include <cstdint>

#include "com/hresult.h"

// How long the work on this thread may take. SQL statements and geometry operations end by themselves when the time is
// up, and no unit of work is saved afterwards; a long loop that runs neither asks CheckDeadline.
namespace kelvo {

// Somebody who may end the work before its time is up. Asked very often, on the work's own thread, with
// MonotonicMilliseconds().
struct WorkWatch {
  virtual bool MayGoOn(int64_t now) noexcept = 0;

 protected:
  ~WorkWatch() = default;
};

struct TimeLimits {
  // For all of the work; 0: none.
  int64_t milliseconds = 0;
  // For one wait for a database that somebody else writes.
  int64_t lockMilliseconds = 30'000;
  WorkWatch* watch = nullptr;
};

// The limits hold from now on, for as long as it lives, in place of those before. Outside of any the defaults hold.
class DeadlineScope {
 public:
  explicit DeadlineScope(const TimeLimits& limits) noexcept;
  DeadlineScope(const DeadlineScope&) = delete;
  DeadlineScope& operator=(const DeadlineScope&) = delete;
  ~DeadlineScope();

  // Whether some work was told that the time is up. What came of it is then not to be trusted.
  bool HasStruck() const { return m_hasStruck; }

 private:
  friend bool IsPastDeadline() noexcept;
  friend bool IsCalledOff() noexcept;
  friend void LiftDeadline() noexcept;
  friend int32_t LockWaitMilliseconds() noexcept;

  DeadlineScope* m_outer;
  int64_t m_end;
  int64_t m_lockMilliseconds;
  WorkWatch* m_watch;
  bool m_hasStruck = false;
  bool m_isCalledOff = false;
};

// Whoever is told so must give up.
bool IsPastDeadline() noexcept;
// Whether the watch has ended the work: what fails from then on is no fault.
bool IsCalledOff() noexcept;
// E_ABORT when the time is up.
void CheckDeadline();
// For work that has saved something: it cannot be undone any more, and its client must learn what came of it.
void LiftDeadline() noexcept;
// How long a wait for a lock may last that begins now.
int32_t LockWaitMilliseconds() noexcept;

}  // namespace kelvo
