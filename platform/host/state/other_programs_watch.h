#pragma once

#include <atomic>
#include <set>

#include "base/deadline.h"
#include "base/text.h"
#include "host/state/chore.h"

namespace kelvo {

// Follows what other programs write into the databases of a service, so that no query has to write.
class OtherProgramsWatch final : WorkWatch {
 public:
  explicit OtherProgramsWatch(const std::set<String>& databases);
  // Breaks off what has begun; the next start does it.
  ~OtherProgramsWatch() { m_isStopping = true; }

 private:
  bool MayGoOn(int64_t) noexcept override { return !m_isStopping; }

  std::atomic<bool> m_isStopping{false};
  Chore m_chore;
};

}  // namespace kelvo
