#pragma once

#include <memory>
#include <set>
#include <string_view>
#include <vector>

#include "base/property_set.h"
#include "com/work.h"
#include "host/configuration.h"
#include "host/server_object.h"

namespace kelvo {

class RequestScope;
class ServiceLinks;

// One hosted map service with its extensions. It belongs to the thread that made it.
class ServiceInstance {
 public:
  // Is told the definition with the extensions that its map is ready for, before they start; also if the map has
  // failed.
  using Settled = Work<void(const ServiceDefinition& definition)>;

  // Fails when the map or a library does; an extension that fails is only left out. `host` must outlive the instance.
  static std::unique_ptr<ServiceInstance> Create(const HostConfiguration& host, const ServiceDefinition& definition,
                                                 const Settled& settled = {});
  ~ServiceInstance();

  // Scope, Activate, the request, Deactivate, Finish. Without a `watch` that of the host's time limits may end it.
  RestResponse Handle(std::string_view type, const RestRequest& request, IPropertySet* environment,
                      RequestMeter* meter = nullptr, WorkWatch* watch = nullptr);
  RestResponse HandleMessage(std::string_view type, std::string_view message, IPropertySet* environment,
                             RequestMeter* meter = nullptr);

  // The map service or an extension; null for one that is unknown or off.
  IUnknown* Find(std::string_view type) const;
  // Why extensions are off.
  const std::vector<String>& Failures() const { return m_failures; }
  // What else is not right: layers that are left out, settings of the map that do not fit the data, data that nobody
  // can place, files on a network drive.
  std::vector<String> Doubts() const;
  // The paths of the databases that its map shows.
  std::set<String> Databases() const;

 private:
  ServiceInstance(const HostConfiguration& host, ServiceDefinition definition);
  RequestScope OwnScope() const;
  void LoadMap();
  void StartExtensions();
  void Build();
  void AddExtension(const ExtensionDefinition& definition);
  void End();
  std::string_view CapabilitiesOf(std::string_view type) const;
  template <class Work>
  RestResponse Serve(std::string_view type, IPropertySet* environment, RequestMeter* meter, WorkWatch* watch,
                     Work work);

  const HostConfiguration& m_host;
  ServiceDefinition m_definition;
  ComPtr<IUnknown> m_map;
  ComPtr<ServiceLinks> m_links;
  std::vector<String> m_failures;
  String m_mapCapabilities;
};

}  // namespace kelvo
