#include "host/container.h"

#include "base/log.h"
#include "com/error_info.h"
#include "host/configuration_factories.h"
#include "host/running_service.h"
#include "host/service_library.h"
#include "host/state/housekeeper.h"

namespace kelvo {
namespace {

template <class Work>
HRESULT Answer(const std::shared_ptr<RunningService>& service, std::string_view name, RestResponse* response,
               Work work) noexcept {
  if (!response) return E_POINTER;
  return Guarded([&] {
    *response = {};
    if (service) {
      work(*service);
    } else {
      Ignore(AnswerError(*response, 404, Format("Service not found: %s", name)));
    }
    return S_OK;
  });
}

// Nothing but its name guards a result file or an upload, so other users of the machine must not list them. Folders
// that are there keep the rights that the operator gave them.
HRESULT CreatePrivateFolders(const HostConfiguration& host) {
  for (const path& folder : {host.UploadFolder(), host.OutputFolder("")}) {
    if (std::filesystem::exists(folder)) continue;
    RETURN_IF_FAILED(CreateFolder(folder));
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
  }
  return S_OK;
}

}  // namespace

HRESULT Container::Start(const HostConfiguration& configuration, std::unique_ptr<Container>* container) {
  return Guarded([&] {
    SetRunningInServer(true);
    if (configuration.logLevel) SetLogLevel(*configuration.logLevel);
    HostConfiguration settled = configuration;
    settled.state = configuration.StateFolder().string();
    RETURN_IF_FAILED(CreatePrivateFolders(settled));

    std::unique_ptr<Container> started(new Container(std::move(settled)));
    for (const ServiceDefinition& service : configuration.services) RETURN_IF_FAILED(started->AddService(service));
    started->m_housekeeper = std::make_unique<Housekeeper>(started->m_configuration, [own = started.get()] {
      std::vector<std::shared_ptr<const ServiceDefinition>> definitions;
      for (const ServiceStatus& status : own->Services()) definitions.push_back(status.definition);
      return definitions;
    });
    *container = std::move(started);
    return S_OK;
  });
}

Container::Container(HostConfiguration configuration)
    : m_configuration(std::move(configuration)), m_replacedFiles(std::make_unique<ReplacedFilesWatch>()) {}

Container::~Container() {
  m_housekeeper.reset();
  m_services.clear();
  for (const ExtensionType& type : m_configuration.extensionTypes) ReportLeaks(type);
}

HRESULT Container::AddService(const ServiceDefinition& given) {
  return Guarded([&] {
    ServiceDefinition definition = given;
    RETURN_IF_FAILED(CompleteDefinition(m_configuration, &definition));
    const String name = definition.name;
    std::lock_guard changing(m_changing);
    if (Find(name)) return Refuse(E_INVALIDARG, Format("The service name '%s' is already in use.", name));
    auto service = std::make_shared<RunningService>(m_configuration, std::move(definition));
    std::unique_lock lock(m_mutex);
    m_services.emplace(name, std::move(service));
    return S_OK;
  });
}

HRESULT Container::RemoveService(std::string_view name) {
  return Guarded([&] {
    std::lock_guard changing(m_changing);
    const std::shared_ptr<RunningService> service = Find(name);
    if (!service) return Refuse(E_NOT_FOUND, Format("There is no service '%s'.", name));
    {
      std::unique_lock lock(m_mutex);
      m_services.erase(m_services.find(name));
    }
    service->Close();
    TellFactories(m_configuration, *service->Status().definition, ServiceEvent::removal);
    return S_OK;
  });
}

HRESULT Container::Handle(std::string_view service, std::string_view type, const RestRequest& request,
                          IPropertySet* environment, RestResponse* response, const HasLeft& hasLeft) noexcept {
  return Answer(Find(service), service, response,
                [&](RunningService& running) { running.Handle(type, request, environment, response, hasLeft); });
}

HRESULT Container::HandleMessage(std::string_view service, std::string_view type, std::string_view message,
                                 IPropertySet* environment, RestResponse* response) noexcept {
  return Answer(Find(service), service, response,
                [&](RunningService& running) { running.HandleMessage(type, message, environment, response); });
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

std::shared_ptr<RunningService> Container::Find(std::string_view name) const {
  std::shared_lock lock(m_mutex);
  const auto found = m_services.find(name);
  return found == m_services.end() ? nullptr : found->second;
}

}  // namespace kelvo
