/*
 * Starts child processes with posix_spawn, waits for them and signals them. A Process keeps the
 * child's id and, once Wait has collected its end, the exit code; from then on the id is not used
 * for a system call. A child still uncollected when its Process is destroyed goes to a list for
 * the whole program, which is swept whenever another is added.
 */
#include "base/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "com/stream.h"

namespace kelvo {

namespace {

// Children that outlived their object. Unless somebody asks for their end, they fill the table of processes.
class Abandoned {
 public:
  // Never deleted, so a Process destroyed while the program exits can still use it.
  static Abandoned& Instance() {
    static Abandoned* abandoned = new Abandoned;
    return *abandoned;
  }

  void Add(pid_t id) {
    const std::lock_guard lock(m_mutex);
    m_ids.push_back(id);
    // Zero means that the child still runs. One just collected, or no longer ours to wait for,
    // leaves the list.
    std::erase_if(m_ids, [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
  }

 private:
  std::mutex m_mutex;
  std::vector<pid_t> m_ids;
};

class SpawnSettings {
 public:
  SpawnSettings() {
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    // The child keeps standard output and error but none of the server's other open files, such as
    // sockets.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    // The server blocks or ignores signals, and a child that inherited this could not be ended.
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    // Ctrl+C in a terminal is for the server: jobs that write go on to their end.
    posix_spawnattr_setpgroup(&attributes, 0);
    // The mask, the default signals and the group take effect only through these flags.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
  }
  ~SpawnSettings() {
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
  }

  posix_spawn_file_actions_t files;
  posix_spawnattr_t attributes;
};

}  // namespace

Process::Process(Process&& other) noexcept { *this = std::move(other); }

// What this object held goes to the other one, whose destructor then deals with it.
Process& Process::operator=(Process&& other) noexcept {
  std::swap(m_id, other.m_id);
  std::swap(m_exitCode, other.m_exitCode);
  return *this;
}

Process::~Process() {
  if (m_id != 0 && !m_exitCode) Abandoned::Instance().Add(m_id);
}

// A negative time blocks until the child ends, and 0 looks just once. Otherwise it polls, with
// pauses of 1, 2, 4, 8, 16 and then 20 milliseconds, the last cut to the time left.
std::optional<int32_t> Process::Wait(int64_t milliseconds) {
  using namespace std::chrono;
  if (m_id == 0) Fail(E_UNEXPECTED, "No process was started.");
  const auto start = steady_clock::now();
  for (int64_t pause = 1; !m_exitCode; pause = std::min<int64_t>(2 * pause, 20)) {
    int status = 0;
    const pid_t ended = waitpid(m_id, &status, milliseconds < 0 ? 0 : WNOHANG);
    if (ended == m_id) {
      // As shells do it: a child ended by SIGKILL, signal 9, gives 137.
      m_exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    } else if (ended < 0) {
      if (errno != EINTR) Fail(E_FAIL, "The process cannot be waited for.");
    } else {
      const int64_t left = milliseconds - duration_cast<std::chrono::milliseconds>(steady_clock::now() - start).count();
      if (left <= 0) return std::nullopt;
      std::this_thread::sleep_for(std::chrono::milliseconds(std::min(pause, left)));
    }
  }
  return m_exitCode;
}

bool Process::Signal(int signalNumber) {
  // Once its end is known, the id may belong to another process.
  if (Wait(0)) return false;
  // A child that ends after the check above keeps its id until it is waited for, so this cannot
  // reach another process.
  if (kill(m_id, signalNumber) != 0) Fail(E_FAIL, "The process cannot be signalled.");
  return true;
}

Process StartProcess(std::span<const String> arguments) {
  if (arguments.empty()) Fail(E_INVALIDARG);
  std::vector<char*> list;
  for (const String& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
  list.push_back(nullptr);

  const SpawnSettings settings;
  pid_t id = 0;
  // The first argument is taken as a path, without a search through PATH. The error comes back as
  // the result, not in errno.
  if (const int error = posix_spawn(&id, list[0], &settings.files, &settings.attributes, list.data(), environ)) {
    Fail(FileFailure(error, arguments[0]));
  }
  Process process;
  process.m_id = id;
  return process;
}

path ProgramPath() {
  std::error_code error;
  // The path is empty when the link cannot be read.
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

path TempRoot(const char* otherwise) {
  const char* folder = std::getenv("TMPDIR");
  return folder && *folder ? folder : otherwise;
}

}  // namespace kelvo
