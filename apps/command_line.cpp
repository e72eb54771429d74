#include "command_line.h"

#include "base/process.h"
#include "base/text.h"
#include "com/error_info.h"
#include "extension_types.h"

namespace orvane {

using namespace kelvo;

const char kUsage[] = R"(Usage: orvane [OPTION...] FILE...
       orvane prepare DATA.gpkg PLAN.json

Publishes each FILE over HTTP as a feature service that is named after it. A FILE is a GeoPackage, a geodatabase
folder (read only), a map definition, or a host configuration with its own services.

  --port N          the port, 8080 unless given; 0 takes a free one
  --address HOST    where to listen, 127.0.0.1 unless given; 0.0.0.0 lets other machines in
  --state DIR       the folder for result files, uploads and jobs
  --log-level N     1 failures, 2 warnings, 3 requests (the default), 4 and 5 details, 100 everything
  --jobs            run the waiting jobs of the state folder and serve nothing; the server starts this itself
  --help            show this text

`prepare` gives a GeoPackage the global ids, history, relationships and rules that the plan asks for: docs/prepare.md.
)";

namespace {

constexpr char kJobsOption[] = "--jobs";
constexpr char kStateOption[] = "--state";

HRESULT ReadNumber(std::string_view option, std::string_view text, int32_t most, std::optional<int32_t>* number) {
  const std::optional<int64_t> value = ParseInteger(text);
  if (!value || *value < 0 || *value > most) {
    return Refuse(E_INVALIDARG, Format("%s needs a number from 0 to %d.", option, most));
  }
  *number = static_cast<int32_t>(*value);
  return S_OK;
}

HRESULT ReadOption(std::string_view option, std::string_view value, CommandLine* line) {
  if (option == "--port") return ReadNumber(option, value, 65535, &line->port);
  if (option == "--log-level") return ReadNumber(option, value, 100, &line->logLevel);
  if (option != "--address" && option != kStateOption)
    return Refuse(E_INVALIDARG, Format("Unknown option %s.", option));
  if (value.empty()) return Refuse(E_INVALIDARG, Format("%s needs a value.", option));
  (option == kStateOption ? line->state : line->address) = value;
  return S_OK;
}

HRESULT AddFiles(const std::vector<String>& files, HostConfiguration* host) {
  bool isConfigured = false;
  for (const String& file : files) {
    std::error_code ignored;
    if (!std::filesystem::exists(file, ignored))
      return Refuse(E_INVALIDARG, Format("%s: there is no such file.", file));
    if (HostConfiguration::IsConfigurationFile(file)) {
      if (std::exchange(isConfigured, true)) return Refuse(E_INVALIDARG, "There can be only one host configuration.");
      RETURN_IF_FAILED(HostConfiguration::Load(file, host));
      continue;
    }
    host->services.push_back({.map = file});
  }
  return S_OK;
}

}  // namespace

HRESULT ReadCommandLine(std::span<char* const> arguments, CommandLine* line) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--") {
      line->files.insert(line->files.end(), arguments.begin() + static_cast<ptrdiff_t>(i) + 1, arguments.end());
      break;
    }
    if (!argument.starts_with('-')) {
      line->files.emplace_back(argument);
    } else if (argument == "--help" || argument == "-h") {
      line->showsHelp = true;
    } else if (argument == kJobsOption) {
      line->runsJobs = true;
    } else {
      auto [option, value] = SplitOnce(argument, '=');
      if (!value.data() && i + 1 < arguments.size()) value = arguments[++i];
      RETURN_IF_FAILED(ReadOption(option, value, line));
    }
  }
  return line->files.empty() && !line->showsHelp && !line->runsJobs ? Refuse(E_INVALIDARG, "Name a file to serve.")
                                                                    : S_OK;
}

HRESULT Configure(const CommandLine& line, HostConfiguration* host) {
  host->extensionTypes = ExtensionTypes();
  RETURN_IF_FAILED(AddFiles(line.files, host));
  host->port = line.port.value_or(host->port);
  host->address = line.address.value_or(host->address);
  host->state = line.state.value_or(host->state);
  if (line.logLevel) host->logLevel = line.logLevel;
  host->jobWorker = {ProgramPath().string(), kJobsOption, kStateOption, host->StateFolder().string()};
  return S_OK;
}

}  // namespace orvane
