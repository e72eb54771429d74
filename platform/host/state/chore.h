#pragma once

#include <thread>

#include "com/hresult.h"
#include "com/work.h"
#include "host/pool/signal.h"

namespace kelvo {

// Work that comes again and again, on a thread of its own, so that no chore waits for another. What the work holds ends
// on that thread, too.
class Chore {
 public:
  // A failure is logged as "<failure>: <why>", and the next try is a minute later at the earliest.
  Chore(const char* failure, int64_t periodMilliseconds, Work<void()> work);
  Chore(const Chore&) = delete;
  Chore& operator=(const Chore&) = delete;
  // Waits for work that has begun.
  ~Chore();

 private:
  void Run(const Work<void()>& work);

  const char* m_failure;
  const int64_t m_period;
  Signal m_stop;
  std::thread m_thread;
};

// Looks for served files that were replaced. The log of an old one ruins its successor as soon as somebody opens that,
// so nothing else may hold this up.
class ReplacedFilesWatch : public Chore {
 public:
  ReplacedFilesWatch();
};

}  // namespace kelvo
