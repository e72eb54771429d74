#include "host/pool/signal.h"

#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>

namespace kelvo {
namespace {

using SteadyClock = std::chrono::steady_clock;

}  // namespace

void Signal::Set() {
  if (m_state.exchange(kSet) == kSleeping) syscall(SYS_futex, &m_state, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

// Yielding leaves the core to any thread that has work.
void Signal::StayAwake() const {
  for (const auto end = SteadyClock::now() + kWakefulTime; m_state.load() != kSet && SteadyClock::now() < end;)
    sched_yield();
}

bool Signal::Wait(int64_t milliseconds) {
  const auto start = SteadyClock::now();
  for (int32_t state = kClear; m_state.compare_exchange_strong(state, kSleeping) || state == kSleeping;
       state = kClear) {
    const int64_t left =
        std::chrono::nanoseconds(start + std::chrono::milliseconds(milliseconds) - SteadyClock::now()).count();
    if (milliseconds >= 0 && left <= 0) return false;
    const timespec limit{left / 1'000'000'000, left % 1'000'000'000};
    syscall(SYS_futex, &m_state, FUTEX_WAIT_PRIVATE, kSleeping, milliseconds < 0 ? nullptr : &limit, nullptr, 0);
  }
  m_state.store(kClear);
  return true;
}

}  // namespace kelvo
