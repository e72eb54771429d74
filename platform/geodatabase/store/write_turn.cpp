#include "geodatabase/store/write_turn.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "com/error_info.h"

namespace kelvo {
namespace {

struct Line {
  // The first one writes.
  std::deque<const WriteTurn*> turns;
  std::condition_variable moved;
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

HRESULT WriteTurn::Await(const String& file, std::chrono::milliseconds limit) {
  End();
  std::unique_lock lock(AllLines().mutex);
  m_file = file;
  Line& line = AllLines().byFile[file];
  line.turns.push_back(this);
  if (line.moved.wait_for(lock, limit, [&] { return line.turns.front() == this; })) return S_OK;
  lock.unlock();
  End();
  return Refuse(E_DATA_LOCKED, "Other edits keep the geodatabase locked.");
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
