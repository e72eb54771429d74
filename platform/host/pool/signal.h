#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace kelvo {

// Wakes one waiting thread. The waiter may destroy the signal as soon as its wait has ended.
class Signal {
 public:
  static constexpr std::chrono::microseconds kWakefulTime{50};

  void Set();
  // Takes the signal; false when the time ran out first. Negative: no limit.
  bool Wait(int64_t milliseconds = -1);
  // Before a wait that may be short: waking a thread costs more than a tiny request.
  void StayAwake() const;

 private:
  enum State : int32_t { kClear, kSet, kSleeping };
  std::atomic<int32_t> m_state{kClear};
};

}  // namespace kelvo
