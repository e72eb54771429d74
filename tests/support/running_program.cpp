/*
 * Starts the program as a child process, learns its port from what it prints, and ends it again.
 * Both output streams go to files in the temporary folder, which the constructor polls and the
 * error messages quote. HasEnded is the one place that reaps the child, and it keeps the exit code
 * for all later calls. AwaitJob stands apart: it polls the status of a job over HTTP.
 */
#include "support/running_program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "base/process.h"
#include "base/time.h"
#include "host/configuration.h"
#include "support/geodatabase.h"
#include "support/paths.h"

namespace kelvo::test {
namespace {

// In milliseconds. tools/judge gives a program only what all other work leaves of the processor.
constexpr int64_t kPatience = 300'000;

// Takes the command by value because posix_spawn wants writable, null-terminated pointers, which
// point into these strings. The first word must be a path, as PATH is not searched.
pid_t Spawn(std::vector<String> command, const path& output, const path& log) {
  std::vector<char*> pointers;
  for (String& argument : command) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
  posix_spawn_file_actions_addopen(&files, STDERR_FILENO, log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
  pid_t id = 0;
  const int error = posix_spawn(&id, pointers[0], &files, nullptr, pointers.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  // posix_spawn returns its error instead of setting errno.
  if (error != 0) throw std::runtime_error("Cannot start " + command[0]);
  return id;
}

}  // namespace

RunningProgram::RunningProgram(const std::vector<String>& arguments, std::vector<String> starter) {
  std::vector<String> command = std::move(starter);
  // Port 0 lets the system choose a free one. The caller's arguments come last, behind these.
  command.insert(command.end(), {testing_paths::Program(), "--port", "0", "--state", m_folder.Path() / "state"});
  command.insert(command.end(), arguments.begin(), arguments.end());
  m_id = Spawn(std::move(command), m_folder.Path() / "output", m_folder.Path() / "log");

  const int64_t start = MonotonicMilliseconds();
  // Three things end the wait: a port, the end of the program, or kPatience. In the last two
  // m_port stays 0, and Port() throws later.
  while (m_port == 0 && !HasEnded(WNOHANG) && MonotonicMilliseconds() - start < kPatience) {
    SleepFor(1);
    m_port = static_cast<int>(LeadingInteger(SplitOnce(Output(), "listens on port ").second));
  }
}

// Waits for the end of the process, so the folder with its files is removed only after that.
RunningProgram::~RunningProgram() { Stop(); }

int RunningProgram::Port() const {
  if (m_port == 0) throw std::runtime_error("The program does not listen:\n" + Log());
  return m_port;
}

String RunningProgram::Url() const { return Format("http://127.0.0.1:%d", Port()); }

HttpClient RunningProgram::Service(std::string_view name, std::string_view type) const {
  return HttpClient(Url() + ServiceUrlPath(name, type));
}

// A process already reaped gets no signal, since its id may belong to another by then. The second
// HasEnded blocks until the end, without a time limit.
int RunningProgram::Stop(int signal) {
  if (!HasEnded(WNOHANG)) kill(m_id, signal);
  HasEnded(0);
  return m_exitCode.value_or(-1);
}

String RunningProgram::Output() const { return ReadWholeFile(m_folder.Path() / "output"); }

String RunningProgram::Log() const { return ReadWholeFile(m_folder.Path() / "log"); }

bool RunningProgram::HasEnded(int options) {
  if (int status = 0; !m_exitCode && waitpid(m_id, &status, options) == m_id) {
    // As shells count it: exit code 3 stays 3, and an end by SIGKILL, which is 9, gives 137.
    m_exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  }
  return m_exitCode.has_value();
}

// `statusUrl` must be a whole address, as the client has no base. An answer without a status reads
// "absent" and is returned at once; a job still unfinished after five minutes throws.
HttpResult AwaitJob(const String& statusUrl) {
  // The last two are the words of the parcel fabric server.
  constexpr std::string_view kUnfinished[] = {"Pending", "InProgress", "kelvoJobSubmitted", "kelvoJobExecuting"};
  HttpClient client;
  for (const int64_t start = MonotonicMilliseconds();; SleepFor(10)) {
    HttpResult polled = client.Get(statusUrl);
    if (std::ranges::count(kUnfinished, polled.At("status")) == 0) return polled;
    // It must not pass for one that has done its work.
    if (MonotonicMilliseconds() - start > kPatience) throw std::runtime_error("The job does not end: " + polled.body);
  }
}

}  // namespace kelvo::test
