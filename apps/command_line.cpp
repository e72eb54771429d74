/*
 * Turns the program's arguments into a CommandLine, and that into the configuration of the host.
 * ReadCommandLine sorts the arguments into flags, options and files; Configure then loads the
 * files and lays the options over what they set. The optional fields keep apart what was given and
 * what was not, so that an option left out changes nothing. Wrong input ends in Fail, which
 * main.cpp catches with Guarded.
 */
#include "command_line.h"

#include "base/process.h"
#include "base/text.h"
#include "extension_types.h"

namespace orvane {

using namespace kelvo;

const char kUsage[] = R"(Usage: orvane [OPTION...] FILE...
       orvane prepare DATA.gpkg PLAN.json

Publishes each FILE over HTTP as a feature service that is named after it. A FILE is a GeoPackage, a geodatabase
folder (read only), a map definition, or a host configuration with its own services. For a CSV file, a shapefile and
others it prints the command that makes a GeoPackage.

  --port N          the port, 8080 unless given; 0 takes a free one
  --address HOST    where to listen, 127.0.0.1 unless given; 0.0.0.0 lets other machines in
  --state DIR       the folder for uploads, results, jobs and what clients know of the data; ~/.local/share/kelvo
                    unless given
  --log-level N     1 failures, 2 warnings, 3 requests (the default), 4 and 5 details, 100 everything
  --jobs            run the waiting jobs of the state folder and serve nothing; the server starts this itself
  --help            show this text

`prepare` gives a GeoPackage the global ids, history, relationships and rules that the plan asks for: docs/prepare.md.
)";

namespace {

constexpr char kJobsOption[] = "--jobs";
constexpr char kStateOption[] = "--state";

// Both ends of the range are allowed. The text is parsed as 64 bits and checked before the cast,
// so 4294967376 is refused instead of wrapping to port 80.
int32_t ReadNumber(std::string_view option, std::string_view text, int32_t most) {
  const std::optional<int64_t> value = ParseInteger(text);
  if (!value || *value < 0 || *value > most)
    Fail(E_INVALIDARG, Format("%s needs a number from 0 to %d.", option, most));
  return static_cast<int32_t>(*value);
}

void ReadOption(std::string_view option, std::string_view value, CommandLine& line) {
  if (option == "--port") {
    line.port = ReadNumber(option, value, 65535);
  } else if (option == "--log-level") {
    line.logLevel = ReadNumber(option, value, 100);
  } else if (option != "--address" && option != kStateOption) {
    // Past this branch only --address and --state remain, which is why the last one tells just
    // these two apart.
    Fail(E_INVALIDARG, Format("Unknown option %s.", option));
  } else if (value.empty()) {
    Fail(E_INVALIDARG, Format("%s needs a value.", option));
  } else {
    (option == kStateOption ? line.state : line.address) = value;
  }
}

void AddFiles(const std::vector<String>& files, HostConfiguration& host) {
  bool isConfigured = false;
  for (const String& file : files) {
    // With an error code `exists` does not throw. The code stays empty when the file is merely
    // absent, hence the two messages.
    std::error_code error;
    if (!std::filesystem::exists(file, error))
      Fail(E_INVALIDARG, Format("%s: %s.", file, error ? error.message() : "there is no such file"));
    if (!HostConfiguration::IsConfigurationFile(file)) {
      host.services.push_back({.map = file});
      continue;
    }
    if (std::exchange(isConfigured, true)) Fail(E_INVALIDARG, "There can be only one host configuration.");
    host.Load(file);
  }
}

}  // namespace

CommandLine ReadCommandLine(std::span<char* const> arguments) {
  CommandLine line;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--") {
      // Behind `--` even a name such as `-x.gpkg` is a file.
      line.files.insert(line.files.end(), arguments.begin() + static_cast<ptrdiff_t>(i) + 1, arguments.end());
      break;
    }
    if (!argument.starts_with('-')) {
      line.files.emplace_back(argument);
    } else if (argument == "--help" || argument == "-h") {
      line.showsHelp = true;
    } else if (argument == kJobsOption) {
      line.runsJobs = true;
    } else {
      auto [option, value] = SplitOnce(argument, '=');
      // Null data means that there was no `=`, so `--port 80` reads as `--port=80`. The value of
      // `--state=` is empty but not null: it is refused and does not swallow the next argument.
      if (!value.data() && i + 1 < arguments.size()) value = arguments[++i];
      ReadOption(option, value, line);
    }
  }
  if (line.files.empty() && !line.showsHelp && !line.runsJobs) Fail(E_INVALIDARG, "Name a file to serve.");
  return line;
}

HostConfiguration Configure(const CommandLine& line) {
  HostConfiguration host;
  host.extensionTypes = ExtensionTypes();
  AddFiles(line.files, host);
  host.port = line.port.value_or(host.port);
  host.address = line.address.value_or(host.address);
  host.state = line.state.value_or(host.state);
  // The host's level is optional too, so an absent option must not clear it.
  if (line.logLevel) host.logLevel = line.logLevel;
  // Comes after the state option is applied, because the worker must be given the folder that this
  // host uses.
  host.jobWorker = {ProgramPath().string(), kJobsOption, kStateOption, host.StateFolder().string()};
  return host;
}

}  // namespace orvane
