#pragma once

#include <atomic>
#include <cstdint>

namespace kelvo {

// Wakes one waiting thread. The waiter stays awake for a moment before it sleeps, since waking a thread costs more
// than a small request. It may destroy the signal as soon as its wait has ended.
class Signal {
 public:
  void Set();
  // Takes the signal; false when the time ran out first. Negative: no limit.
  bool Wait(int64_t milliseconds = -1);

 private:
  enum State : int32_t { kClear, kSet, kSleeping };
  std::atomic<int32_t> m_state{kClear};
};

}  // namespace kelvo
