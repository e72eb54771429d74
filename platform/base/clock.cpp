/*
 * Tells monotonic time and sleeps, by the system or by a clock set in its place, and builds
 * stopwatches on it that leave out pauses. A start is a reading of the stopwatch kept in a slot,
 * whose index is the caller's id.
 */
#include <algorithm>
#include <atomic>
#include <thread>

#include "base/process.h"

namespace kelvo {

namespace {

std::atomic<Clock*> g_clock{nullptr};

double MonotonicSeconds() {
  if (Clock* clock = g_clock) return static_cast<double>(clock->Milliseconds()) / 1000;
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

void SetClock(Clock* clock) { g_clock = clock; }

int64_t MonotonicMilliseconds() {
  using namespace std::chrono;
  if (Clock* clock = g_clock) return clock->Milliseconds();
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

void SleepFor(int64_t milliseconds) {
  if (Clock* clock = g_clock) return clock->Sleep(milliseconds);
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// During a pause the time stands still at m_pausedAt. After a pause from 10 to 14, the reading at
// 15 is 15 - 4 = 11.
double Stopwatch::Seconds() const { return (m_pauses > 0 ? m_pausedAt : MonotonicSeconds()) - m_pausedSeconds; }

int32_t Stopwatch::Start() {
  // Takes the first stopped slot before adding one, so an id may be given out again after Stop.
  auto slot = std::ranges::find_if(m_starts, [](const std::optional<double>& start) { return !start; });
  if (slot == m_starts.end()) slot = m_starts.emplace(slot);
  *slot = Seconds();
  return static_cast<int32_t>(slot - m_starts.begin());
}

double Stopwatch::Read(int32_t id) const {
  return id >= 0 && id < std::ssize(m_starts) && m_starts[id] ? Seconds() - *m_starts[id] : 0;
}

double Stopwatch::Stop(int32_t id) {
  const double seconds = Read(id);
  if (id >= 0 && id < std::ssize(m_starts)) m_starts[id].reset();
  return seconds;
}

LogPause::LogPause(Stopwatch& stopwatch) : m_stopwatch(stopwatch) {
  // Pauses may nest: only the outermost one notes the time, and only its end adds to the paused
  // seconds.
  if (m_stopwatch.m_pauses++ == 0) m_stopwatch.m_pausedAt = MonotonicSeconds();
}

LogPause::~LogPause() {
  if (--m_stopwatch.m_pauses == 0) m_stopwatch.m_pausedSeconds += MonotonicSeconds() - m_stopwatch.m_pausedAt;
}

}  // namespace kelvo
