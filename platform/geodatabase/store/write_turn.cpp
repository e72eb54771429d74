#include "geodatabase/store/write_turn.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

namespace kelvo {
namespace {

using Clock = std::chrono::steady_clock;

// Jobs and other programs do not stand in the line. SQLite lets them try every 100 ms, and they would hardly ever hit
// the moment between two of our writers.
constexpr std::chrono::seconds kLongestRun{3};
constexpr std::chrono::milliseconds kPauseForOthers{110};

struct Line {
  // The first one writes.
  std::deque<const WriteTurn*> turns;
  std::condition_variable moved;
  Clock::time_point runStart = Clock::now();
};

struct Lines {
  std::mutex mutex;
  std::map<String, Line> byFile;
};

// Never destroyed: a store may outlive the statics.
Lines& AllLines() {
  static Lines& lines = *new Lines;
  return lines;
}

}  // namespace

bool WriteTurn::Await(const String& file, std::chrono::milliseconds limit) {
  if (!m_file.empty()) return true;
  std::unique_lock lock(AllLines().mutex);
  m_file = file;
  Line& line = AllLines().byFile[file];
  line.turns.push_back(this);
  if (!line.moved.wait_for(lock, limit, [&] { return line.turns.front() == this; })) {
    lock.unlock();
    End();
    return false;
  }
  if (Clock::now() - line.runStart > kLongestRun) {
    line.runStart = Clock::now();
    lock.unlock();
    std::this_thread::sleep_for(kPauseForOthers);
  }
  return true;
}

void WriteTurn::End() noexcept {
  if (m_file.empty()) return;
  const std::lock_guard lock(AllLines().mutex);
  auto& byFile = AllLines().byFile;
  if (const auto line = byFile.find(m_file); line != byFile.end()) {
    std::erase(line->second.turns, this);
    line->second.moved.notify_all();
    if (line->second.turns.empty()) byFile.erase(line);
  }
  m_file.clear();
}

}  // namespace kelvo
