/*
 * Runs the program in one of its modes (prepare, help, waiting jobs or serving) and turns the
 * outcome into an exit code. Work that can fail runs inside Guarded, which gives back an HRESULT
 * for Complain to print. Serve checks the state folder, blocks the ending signals, starts the
 * container and the HTTP door, and sleeps until a signal comes. Leaving its scope then takes down
 * the door and the container.
 */
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "base/errors.h"
#include "base/large_text.h"
#include "base/log.h"
#include "base/text.h"
#include "com/error_info.h"
#include "command_line.h"
#include "host/container.h"
#include "host/door/accounts.h"
#include "host/http_door.h"
#include "host/jobs.h"
#include "host/state/databases.h"
#include "prepare_command.h"

namespace orvane {
namespace {

using namespace kelvo;

constexpr int kFailed = 1;
constexpr int kWrongUse = 2;

// The recorded error info is preferred to the general text for the code. Only wrong use also
// prints the usage.
int Complain(HRESULT failure, int exitCode) {
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  std::fprintf(stderr, "orvane: %s\n", (info ? ErrorInfoText(*info) : ErrorText(failure)).c_str());
  if (exitCode == kWrongUse) std::fprintf(stderr, "\n%s", kUsage);
  return exitCode;
}

sigset_t EndingSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  // The terminal was closed. `nohup` ignores that.
  struct sigaction hangUp;
  // The null action asks how SIGHUP is set and changes nothing. This has to happen before Serve
  // ignores the signal itself.
  if (sigaction(SIGHUP, nullptr, &hangUp) == 0 && hangUp.sa_handler != SIG_IGN) sigaddset(&signals, SIGHUP);
  return signals;
}

void ReportFailures(const std::vector<ServiceStatus>& services) {
  // A host without services is no failure. Otherwise one service with a running type is enough:
  // its neighbour's failures are printed and the server goes on.
  bool anyRuns = services.empty();
  for (const ServiceStatus& service : services) {
    anyRuns |= !service.types.empty();
    for (const String& failure : service.failures) {
      std::fprintf(stderr, "orvane: %s: %s\n", service.definition->name.c_str(), failure.c_str());
    }
  }
  if (!anyRuns) Fail(E_FAIL, "No service could be started.");
}

void PrintAddresses(const HttpDoor& door, const HostConfiguration& host, const std::vector<ServiceStatus>& services) {
  const String base = door.Url();
  // The port comes from the door and not from the configuration, where it may be 0 for a free one.
  std::printf("Orvane listens on port %d. Addresses:\n  %s/rest/services\n", door.Port(), base.c_str());
  for (const ServiceStatus& service : services) {
    for (const String& type : service.types) {
      if (type != kMapServerType)
        std::printf("  %s%s/\n", base.c_str(), ServiceUrlPath(service.definition->name, type).c_str());
    }
  }
  for (const ServiceStatus& service : services) {
    if (service.types.size() > 1) std::puts(TellEditors(host, *service.definition).c_str());
  }
  // Output to a pipe or file is buffered, and would stay unseen while Serve waits for a signal.
  std::fflush(stdout);
}

void CheckStateFolder(const HostConfiguration& host) {
  const path folder = host.StateFolder();
  std::error_code error;
  // The error is not looked at, since `access` fails as well if the folder is not there.
  std::filesystem::create_directories(folder, error);
  if (access(folder.c_str(), W_OK | X_OK) != 0) {
    Fail(E_NO_PERMISSION, Format("The folder %s, for uploads, results and jobs, cannot be written. Name another with "
                                 "--state.",
                                 folder.native()));
  }
  // A trial as another user has left these.
  for (const path& own : {HostDatabaseFile(host), host.UploadFolder(), host.OutputFolder("")}) {
    // What does not exist yet passes: the check of the folder covers its creation.
    if (std::filesystem::exists(own, error) && access(own.c_str(), W_OK) != 0)
      Fail(E_NO_PERMISSION, Format("%s cannot be written. The state folder must belong to the server's user, with all "
                                   "that is in it.",
                                   own.native()));
  }
}

void Serve(const HostConfiguration& host) {
  CheckStateFolder(host);
  // Before any thread starts, so that all of them leave these signals to this one.
  const sigset_t signals = EndingSignals();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  const std::unique_ptr<Container> container = Container::Start(host);
  ReportFailures(container->Services());
  // Declared after the container it works on, so it is destroyed first.
  const HttpDoor door(*container, host);
  PrintAddresses(door, host, container->Services());

  int received = 0;
  // A signal that came during the start is still pending and ends the wait at once.
  sigwait(&signals, &received);
  // A second signal does not wait for running requests. A terminal that closes may send two.
  std::signal(SIGHUP, SIG_IGN);
  pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
}

void WorkOnJobs(const HostConfiguration& host) {
  SetRunningInServer(true);
  if (host.logLevel) SetLogLevel(*host.logLevel);
  RunJobs(host);
}

int Prepare(std::span<char* const> files) {
  if (files.size() != 2) return Complain(Refuse(E_INVALIDARG, "Name the data and the plan."), kWrongUse);
  const HRESULT result = Guarded([&] { RunPrepare(files[0], files[1]); });
  return Failed(result) ? Complain(result, kFailed) : 0;
}

int Run(std::span<char* const> arguments) {
  // Only the first argument counts as the command. A file of that name can be served as
  // `./prepare`.
  if (!arguments.empty() && arguments[0] == std::string_view("prepare")) return Prepare(arguments.subspan(1));
  CommandLine line;
  if (const HRESULT read = Guarded([&] { line = ReadCommandLine(arguments); }); Failed(read))
    return Complain(read, kWrongUse);
  if (line.showsHelp) return std::fputs(kUsage, stdout) < 0;
  // The write fails instead: to a client who has gone, or beyond the limit on the size of files.
  std::signal(SIGPIPE, SIG_IGN);
  std::signal(SIGXFSZ, SIG_IGN);
  GiveLargeBlocksBack();
  // Configure runs in here and not with the reading of the arguments, so a missing file exits with
  // kFailed and without the usage.
  const HRESULT result = Guarded([&] {
    const HostConfiguration host = Configure(line);
    line.runsJobs ? WorkOnJobs(host) : Serve(host);
  });
  return Failed(result) ? Complain(result, kFailed) : 0;
}

}  // namespace
}  // namespace orvane

int main(int count, char** arguments) { return orvane::Run({arguments + 1, arguments + count}); }
