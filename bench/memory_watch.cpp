/*
 * Adds up the anonymous memory of a process and its descendants from /proc, and follows its peak
 * on a thread of its own.
 */
#include "memory_watch.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>

#include "base/text.h"

namespace kelvo::bench {
namespace {

// Reads word by word up to the label and takes the number after it, in kibibytes: 2048 gives
// 2,097,152. A process that has ended gives 0.
int64_t AnonymousBytes(const std::filesystem::path& process) {
  std::ifstream status(process / "status");
  String word;
  while (status >> word && word != "RssAnon:") continue;
  int64_t kibibytes = 0;
  status >> kibibytes;
  return kibibytes * 1024;
}

}  // namespace

int64_t MemoryOf(int process) {
  const std::filesystem::path folder = Format("/proc/%d", process);
  int64_t bytes = AnonymousBytes(folder);
  std::error_code ended;
  // Linux lists children by the thread that started them, so all threads are visited. The error
  // code keeps a thread or process that ends meanwhile from throwing.
  for (std::filesystem::directory_iterator thread(folder / "task", ended), end; thread != end;
       thread.increment(ended)) {
    std::ifstream children(thread->path() / "children");
    for (int child = 0; children >> child;) bytes += MemoryOf(child);
  }
  return bytes;
}

// The thread is the last member: it starts when both numbers are set, and is stopped and joined
// before they go.
MemoryWatch::MemoryWatch(int process)
    : m_start(MemoryOf(process)), m_peak(m_start), m_thread([this, process](std::stop_token stop) {
        while (!stop.stop_requested()) {
          m_peak = std::max(m_peak.load(), MemoryOf(process));
          std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
      }) {}

}  // namespace kelvo::bench
