/*
 * Requests and changes to the set of services meet here in one map from name to running service. A
 * request holds the map's lock only while it copies a shared pointer, then runs on that pointer
 * without it, so a slow answer holds up neither other requests nor a change. Adding and removing
 * take a second mutex before the map's lock, and do their slow work while the map stays open to
 * readers. Start settles the configuration and the private folders first, since the services and
 * the housekeeper are built from the container's own copy.
 */
#include "host/container.h"

#include "base/log.h"
#include "host/configuration_factories.h"
#include "host/running_service.h"
#include "host/service_library.h"
#include "host/state/databases.h"
#include "host/state/housekeeper.h"
#include "host/state/job_queue.h"

namespace kelvo {
namespace {

RestResponse UnknownService(std::string_view name) {
  RestResponse response;
  Ignore(AnswerError(response, 404, Format("Service not found: %s", name)));
  return response;
}

// Nothing but its name guards a result file or an upload, so other users of the machine must not list them. Folders
// that are there keep the rights that the operator gave them.
void CreatePrivateFolders(const HostConfiguration& host) {
  for (const path& folder : {host.UploadFolder(), host.OutputFolder(""), JobLockFolder(host)}) {
    if (std::filesystem::exists(folder)) continue;
    CreateFolder(folder);
    // Without further options this replaces the whole mode, so a folder made as 0755 ends as 0700.
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
  }
}

}  // namespace

std::unique_ptr<Container> Container::Start(const HostConfiguration& configuration) {
  SetRunningInServer(true);
  if (configuration.logLevel) SetLogLevel(*configuration.logLevel);
  HostConfiguration settled = configuration;
  settled.state = configuration.StateFolder().string();
  CreatePrivateFolders(settled);

  // The constructor is private, so make_unique cannot reach it. If a later step throws, this
  // pointer ends the services added so far.
  std::unique_ptr<Container> started(new Container(std::move(settled)));
  for (const ServiceDefinition& service : configuration.services) started->AddService(service);
  started->m_housekeeper = std::make_unique<Housekeeper>(started->m_configuration);
  return started;
}

Container::Container(HostConfiguration configuration)
    : m_configuration(std::move(configuration)), m_replacedFiles(std::make_unique<ReplacedFilesWatch>()) {}

// No other thread may still be in a method, as the map is cleared without its lock. The leak
// reports come last, since services in the map may still hold instances.
Container::~Container() {
  m_housekeeper.reset();
  m_services.clear();
  for (const ExtensionType& type : m_configuration.extensionTypes) ReportLeaks(type);
}

void Container::AddService(const ServiceDefinition& given) {
  ServiceDefinition definition = CompleteDefinition(m_configuration, given);
  definition.startedAt = NowMoment();
  const String name = definition.name;
  std::lock_guard changing(m_changing);
  // Holding m_changing from here to the insertion keeps the answer true. Otherwise two calls with
  // one name could both pass, and emplace would silently drop the second service.
  if (Find(name)) Fail(E_INVALIDARG, Format("The service name '%s' is already in use.", name));
  // Built before the exclusive lock is taken, so requests go on meanwhile. If it throws, the map
  // is unchanged.
  auto service = std::make_shared<RunningService>(m_configuration, std::move(definition));
  std::unique_lock lock(m_mutex);
  m_services.emplace(name, std::move(service));
}

void Container::RemoveService(std::string_view name) {
  std::lock_guard changing(m_changing);
  const std::shared_ptr<RunningService> service = Find(name);
  if (!service) Fail(E_NOT_FOUND, Format("There is no service '%s'.", name));
  {
    // From here new requests no longer find the service. The block frees the lock before Close,
    // which would otherwise block all lookups while it waits. The iterator is valid, because
    // m_changing has kept other removals out since Find.
    std::unique_lock lock(m_mutex);
    m_services.erase(m_services.find(name));
  }
  service->Close();
  TellFactories(m_configuration, *service->Status().definition, ServiceEvent::removal);
}

RestResponse Container::Handle(std::string_view service, std::string_view type, const RestRequest& request,
                               IPropertySet* environment, const HasLeft& hasLeft) {
  const std::shared_ptr<RunningService> running = Find(service);
  return running ? running->Handle(type, request, environment, hasLeft) : UnknownService(service);
}

RestResponse Container::HandleMessage(std::string_view service, std::string_view type, std::string_view message,
                                      IPropertySet* environment) {
  const std::shared_ptr<RunningService> running = Find(service);
  return running ? running->HandleMessage(type, message, environment) : UnknownService(service);
}

std::vector<ServiceStatus> Container::Services() const {
  std::shared_lock lock(m_mutex);
  std::vector<ServiceStatus> all;
  for (const auto& [name, service] : m_services) all.push_back(service->Status());
  return all;
}

std::shared_ptr<const ServiceDefinition> Container::FindService(std::string_view name) const {
  const std::shared_ptr<RunningService> service = Find(name);
  return service ? service->Status().definition : nullptr;
}

bool Container::EndsInOperation(std::string_view service, std::string_view type, std::span<const String> path) const {
  const std::shared_ptr<RunningService> running = Find(service);
  return running && running->EndsInOperation(type, path);
}

bool Container::Changes(std::string_view service, std::string_view type, const RestRequest& request) const {
  const std::shared_ptr<RunningService> running = Find(service);
  return running && running->Changes(type, request);
}

bool Container::KnowsParameter(std::string_view service, std::string_view name) const {
  const std::shared_ptr<RunningService> running = Find(service);
  return running && running->KnowsParameter(name);
}

// The pointer is copied under the lock and shares ownership, so a service that is removed
// meanwhile lives on until its last caller lets go.
std::shared_ptr<RunningService> Container::Find(std::string_view name) const {
  std::shared_lock lock(m_mutex);
  const auto found = m_services.find(name);
  return found == m_services.end() ? nullptr : found->second;
}

}  // namespace kelvo
