#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "host/configuration.h"
#include "host/rest.h"
#include "host/service_instance.h"

// Holds the running services and hands each request to one of their workers.
namespace kelvo {

class Housekeeper;
class ReplacedFilesWatch;
class RunningService;

// Whether the client that waits for the answer has gone. Asked now and then while its request runs, on that thread.
using HasLeft = std::function<bool()>;

struct ServiceStatus {
  std::shared_ptr<const ServiceDefinition> definition;
  std::vector<String> types;     // Those that answer.
  std::vector<String> failures;  // Why the others do not, and what is doubtful.
};

// Services and their workers. Every method may be called from any thread.
class Container {
 public:
  // A service that fails to start is logged and answers 503; the others run. A definition that AddService refuses
  // fails the start.
  static std::unique_ptr<Container> Start(const HostConfiguration& configuration);
  ~Container();

  // E_INVALIDARG for a name in use and for what CompleteDefinition refuses.
  void AddService(const ServiceDefinition& definition);
  // Waits for running requests, ends the instances, then tells the factories. E_NOT_FOUND for an unknown name.
  void RemoveService(std::string_view name);

  // Gives an answer, though it be an error document (404 for an unknown service or type, 503 when it is off or no
  // worker came free). The capabilities are the configured ones, whatever the request says. `environment` says who asks
  // and by which address; it is only read and may be null. A request that only reads is ended when its client has left.
  RestResponse Handle(std::string_view service, std::string_view type, const RestRequest& request,
                      IPropertySet* environment, const HasLeft& hasLeft = {});
  // The same for a SOAP message; the body is the answer or a fault.
  RestResponse HandleMessage(std::string_view service, std::string_view type, std::string_view message,
                             IPropertySet* environment);

  // In the order of their names.
  std::vector<ServiceStatus> Services() const;
  // Null when there is none.
  std::shared_ptr<const ServiceDefinition> FindService(std::string_view name) const;
  // Whether the last element of the path is an operation of the resource before it.
  bool EndsInOperation(std::string_view service, std::string_view type, std::span<const String> path) const;
  // Whether the route of that resource and operation is one for editors or holders.
  bool Changes(std::string_view service, std::string_view type, const RestRequest& request) const;
  // Whether any operation of any type, or of other services, takes a parameter of that name, or of one that is meant by
  // it: `objectIds` is no gateway's, though no operation on versions knows it.
  bool KnowsParameter(std::string_view service, std::string_view name) const;

  const HostConfiguration& Configuration() const { return m_configuration; }

 private:
  explicit Container(HostConfiguration configuration);
  std::shared_ptr<RunningService> Find(std::string_view name) const;

  const HostConfiguration m_configuration;
  // As long as any service has its file open.
  std::unique_ptr<ReplacedFilesWatch> m_replacedFiles;
  std::mutex m_changing;  // One service comes or goes at a time, while requests go on.
  mutable std::shared_mutex m_mutex;
  std::map<String, std::shared_ptr<RunningService>, NoCaseLess> m_services;
  std::unique_ptr<Housekeeper> m_housekeeper;
};

}  // namespace kelvo
