#pragma once

#include "base/files.h"
#include "host/container.h"

namespace kelvo::bench {

// The service on a map, in a container of this process, with the settings that the program would give it.
class HostedService {
 public:
  explicit HostedService(const String& map, int32_t workers = 1, const Settings& properties = {});

  // An operation of layer 0, through Container::Handle and from any thread. Throws unless the status is 200.
  RestResponse Ask(std::string_view operation, std::string_view input, std::string_view format = "json") const;
  // The same of the service itself.
  RestResponse AskRoot(std::string_view operation, std::string_view input) const;
  // The same of its version management server.
  RestResponse AskVersions(std::string_view resource, std::string_view operation, std::string_view input) const;
  // And of its validation server.
  RestResponse Evaluate(std::string_view input) const;

 private:
  RestResponse Handle(std::string_view type, RestRequest request) const;

  TempFolder m_state;
  std::unique_ptr<Container> m_container;
};

}  // namespace kelvo::bench
