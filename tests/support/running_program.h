#pragma once

#include <csignal>
#include <optional>
#include <vector>

#include "base/files.h"
#include "support/http_client.h"

namespace kelvo::test {

// The built program on a free port of 127.0.0.1, with a state folder of its own unless the arguments name one.
//
//   RunningProgram program({town.Path()});
//   HttpResult root = program.Service("town").Get("/");
class RunningProgram {
 public:
  // Returns when it listens, or has ended. `starter` is a command that becomes the one behind it.
  explicit RunningProgram(const std::vector<String>& arguments, std::vector<String> starter = {});
  ~RunningProgram();

  // These three throw, with the log, when the program does not listen.
  int Port() const;
  String Url() const;
  // A client for the addresses below /rest/services/<name>/<type>.
  HttpClient Service(std::string_view name, std::string_view type = "Orvane") const;

  // Sends the signal unless it has ended, and gives the exit code; 128 and its number when a signal ended it.
  int Stop(int signal = SIGTERM);

  int ProcessId() const { return m_id; }
  // Standard output and standard error so far.
  String Output() const;
  String Log() const;

 private:
  bool HasEnded(int options);

  TempFolder m_folder;
  int m_id = 0;
  int m_port = 0;
  std::optional<int> m_exitCode;
};

// The last answer of a job: once it has ended, or after a minute.
HttpResult AwaitJob(const String& statusUrl);

}  // namespace kelvo::test
