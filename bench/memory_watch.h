#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

namespace kelvo::bench {

inline constexpr double kMegabyte = 1e6;

// The bytes that a process and its children hold. Mapped files are left out: they are the system's cache.
int64_t MemoryOf(int process);

// Looks at MemoryOf every few milliseconds for as long as it lives.
class MemoryWatch {
 public:
  explicit MemoryWatch(int process);

  int64_t Peak() const { return m_peak; }
  // The peak over what was held at the start.
  int64_t Growth() const { return m_peak - m_start; }

 private:
  const int64_t m_start;
  std::atomic<int64_t> m_peak;
  std::jthread m_thread;
};

}  // namespace kelvo::bench
