/*
 * Runs a thread that starts the writing of a file's changed pages every 30 milliseconds, until
 * destroying or replacing the jthread stops and joins it.
 */
#include "base/write_behind.h"

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>

namespace kelvo {
namespace {

constexpr std::chrono::milliseconds kInterval{30};

void SendUntilStopped(const std::stop_token& stop, const std::string& file) {
  const int descriptor = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return;
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any sleeper;
  while (!sleeper.wait_for(lock, stop, kInterval, [&] { return stop.stop_requested(); })) {
    // Offset 0 with length 0 covers the file to its end; the call does not wait for the writes to
    // complete.
    sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
  }
  close(descriptor);
}

}  // namespace

void WriteBehind::Start(std::string_view file) { m_thread = std::jthread(SendUntilStopped, std::string(file)); }

}  // namespace kelvo
