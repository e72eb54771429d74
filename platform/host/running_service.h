#pragma once

#include <map>
#include <memory>
#include <set>
#include <span>

#include "host/container.h"
#include "host/pool/worker_pool.h"
#include "host/state/housekeeper.h"
#include "host/state/other_programs_watch.h"

namespace kelvo {

// One service of a container: its workers, and what its first instance told about itself.
class RunningService {
 public:
  // Tells the factories of its start and builds the first instance, so that a broken service says so at once.
  RunningService(const HostConfiguration& host, ServiceDefinition definition);

  const ServiceStatus& Status() const { return m_status; }
  bool EndsInOperation(std::string_view type, std::span<const String> path) const;
  bool Changes(std::string_view type, const RestRequest& request) const;
  bool KnowsParameter(std::string_view name) const;

  RestResponse Handle(std::string_view type, const RestRequest& request, IPropertySet* environment,
                      const HasLeft& hasLeft);
  RestResponse HandleMessage(std::string_view type, std::string_view message, IPropertySet* environment);

  // Waits for running requests and ends the instances.
  void Close() {
    m_webhooks.reset();
    m_otherPrograms.reset();
    m_pool.Close();
  }

 private:
  struct Route {
    std::vector<String> path;
    String operation;
    WorkKind kind = WorkKind::reading;
    bool takesWidth = false;  // of a picture that it gives
  };

  const Route* FindRoute(std::string_view type, const RestRequest& request) const;
  std::unique_ptr<ServiceInstance> BuildInstance();
  void Survey(ServiceInstance& instance, const String& type);
  template <class Work>
  RestResponse Serve(std::string_view type, const RestRequest& request, WorkKind kind, IPropertySet* environment,
                     Work work);

  const HostConfiguration& m_host;
  ServiceStatus m_status;
  std::map<String, std::vector<Route>, NoCaseLess> m_routes;  // Of the types that answer.
  std::set<String> m_parameters;                              // Of all their operations.
  bool m_isStarted = false;
  WorkerPool m_pool;
  std::unique_ptr<WebhookDelivery> m_webhooks;  // null where nobody listens
  std::unique_ptr<OtherProgramsWatch> m_otherPrograms;
};

}  // namespace kelvo
