/*
 * Repeats a piece of work on its own thread, with pauses that a stop signal can cut short.
 */
#include "host/state/chore.h"

#include <algorithm>
#include <utility>

#include "base/served_file.h"
#include "com/date.h"
#include "host/host_log.h"

namespace kelvo {
namespace {

constexpr int64_t kFirstPause = 200;

}  // namespace

Chore::Chore(const char* failure, int64_t periodMilliseconds, Work<void()> work)
    : m_failure(failure),
      m_period(periodMilliseconds),
      m_thread([this, own = std::move(work)]() mutable { Run(std::exchange(own, {})); }) {}

Chore::~Chore() {
  m_stop.Set();
  m_thread.join();
}

void Chore::Run(const Work<void()>& work) {
  // A period of 100 gives a first pause of 100 milliseconds, then 100 after success and 60000
  // after failure. Longer periods still begin after 200.
  for (int64_t pause = std::min(m_period, kFirstPause); !m_stop.Wait(pause);) {
    const HRESULT result = Guarded(work);
    WarnIfFailed(result, m_failure);
    pause = std::max(m_period, Failed(result) ? kMillisecondsPerMinute : 0);
  }
}

ReplacedFilesWatch::ReplacedFilesWatch() : Chore("Replaced files were not looked for", 100, LookAtServedFiles) {}

}  // namespace kelvo
