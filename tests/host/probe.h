#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <mutex>

#include "host/container.h"
#include "host/http_door.h"
#include "host/server_object.h"
#include "support/geodatabase.h"
#include "support/http_client.h"

namespace kelvo::test {

// A host with the service "town" and its extension "Probe", whose requests run the test's own `handler`. The type
// "Sibling" is the same class.
class ProbeHost : public ::testing::Test {
 public:
  // What the objects of the running test do, on whichever thread.
  std::function<void(RestCall&)> handler;
  std::function<HRESULT()> activate;

  void Record(String event);
  // Those since the last call.
  std::vector<String> TakeEvents();

 protected:
  ProbeHost();
  ~ProbeHost() override;

  ServiceDefinition& Town() { return configuration.services.front(); }
  void Start();
  // Starts container and door; the client's addresses begin at the root.
  HttpClient Open();
  HttpResult Ask(std::string_view resource, std::string_view operation = {}, std::string_view input = {},
                 std::string_view type = "Probe");

  TempFolder folder;
  HostConfiguration configuration;
  ComPtr<IPropertySet> environment;
  std::unique_ptr<Container> container;
  std::unique_ptr<HttpDoor> door;

 private:
  std::mutex m_mutex;
  std::vector<String> m_events;
};

// The probe that is being asked, and the map service beside it.
ServerObjectBase* ServerOf(const RestCall& call);
ComPtr<IUnknown> MapOf(const RestCall& call);

// Waits up to half a minute.
bool Eventually(const std::function<bool()>& holds);

}  // namespace kelvo::test
