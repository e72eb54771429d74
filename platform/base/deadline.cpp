/*
 * Keeps the time limits of each thread as a chain of scopes. A scope puts itself on top when it is
 * made and restores the outer one when it ends, so scopes must end in reverse order on their own
 * thread. The functions ask the innermost scope alone, even if an outer one ends sooner.
 */
#include "base/deadline.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/process.h"

namespace kelvo {
namespace {

constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

thread_local DeadlineScope* t_scope = nullptr;

}  // namespace

DeadlineScope::DeadlineScope(const TimeLimits& limits) noexcept
    : m_outer(std::exchange(t_scope, this)),
      m_end(limits.milliseconds > 0 ? MonotonicMilliseconds() + limits.milliseconds : kNever),
      m_lockMilliseconds(limits.lockMilliseconds),
      m_watch(limits.watch) {}

DeadlineScope::~DeadlineScope() { t_scope = m_outer; }

bool IsPastDeadline() noexcept {
  // Without an end and a watch the clock is not even read.
  if (!t_scope || (t_scope->m_end == kNever && !t_scope->m_watch)) return false;
  const int64_t now = MonotonicMilliseconds();
  if (t_scope->m_watch && !t_scope->m_watch->MayGoOn(now)) {
    // The end moves to now, so the refusal lasts even if the watch would agree again later.
    t_scope->m_isCalledOff = true;
    t_scope->m_end = now;
  }
  if (now < t_scope->m_end) return false;
  return t_scope->m_hasStruck = true;
}

bool IsCalledOff() noexcept { return t_scope && t_scope->m_isCalledOff; }

void CheckDeadline() {
  if (IsPastDeadline()) Fail(E_ABORT, "The request has run out of time.");
}

void LiftDeadline() noexcept {
  if (!t_scope) return;
  t_scope->m_end = kNever;
  t_scope->m_watch = nullptr;
}

int32_t LockWaitMilliseconds() noexcept {
  if (!t_scope) return static_cast<int32_t>(TimeLimits().lockMilliseconds);
  // With 5,000 ms left and a lock limit of 30,000 the wait is 5,000; past the end it is 0.
  const int64_t left = t_scope->m_end == kNever ? kNever : t_scope->m_end - MonotonicMilliseconds();
  return static_cast<int32_t>(std::clamp<int64_t>(left, 0, t_scope->m_lockMilliseconds));
}

}  // namespace kelvo
