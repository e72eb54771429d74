#pragma once

#include <optional>
#include <span>
#include <vector>

#include "host/configuration.h"

namespace orvane {

struct CommandLine {
  bool showsHelp = false;
  bool runsJobs = false;
  std::optional<int32_t> port;
  std::optional<int32_t> logLevel;
  std::optional<kelvo::String> address;
  std::optional<kelvo::String> state;
  std::vector<kelvo::String> files;
};

extern const char kUsage[];

// The arguments behind the program's name.
CommandLine ReadCommandLine(std::span<char* const> arguments);

// The host that the files describe, each told apart by its content; options win over a configuration.
kelvo::HostConfiguration Configure(const CommandLine& line);

}  // namespace orvane
