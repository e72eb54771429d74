/*
 * Tells the configuration factories of a service's extensions that it starts or is removed.
 * TellFactories gathers the class ids for each extension, and Tell creates the object, describes
 * the service in a property set and calls the method for the event. Each call is guarded by
 * itself, so one that fails does not keep the next factory from being told.
 */
#include "host/configuration_factories.h"

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/workspace.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/server_object.h"
#include "host/service_environment.h"
#include "host/service_library.h"

namespace kelvo {
namespace {

// Has its own copy of the paths, so it does not depend on the host configuration if a factory
// holds on to it. Names are matched with their case, unlike types of extensions.
class DataStores : public Object<IDataStoreLookup> {
 public:
  explicit DataStores(Settings paths) : m_paths(std::move(paths)) {}

  HRESULT OpenDataStore(std::string_view name, IWorkspace** workspace) noexcept override {
    return GuardedOut(workspace, [&] {
      const auto found = m_paths.find(String(name));
      if (found == m_paths.end()) Fail(E_INVALIDARG, Format("There is no data store '%s'.", name));
      return OpenWorkspace(kNullGuid, found->second);
    });
  }

 private:
  Settings m_paths;
};

ComPtr<IPropertySet> ConfigurationOf(const ServiceDefinition& service) {
  Settings own = {{"filePath", service.map}};
  for (const auto& [name, value] : service.properties) {
    // Only these three properties are passed on, and in the spelling used here: "ServiceID"
    // arrives as "serviceId".
    for (const char* wanted : {"serviceId", "enableQueryResponseCaching", "layerCache"}) {
      if (EqualNoCase(name, wanted)) own[wanted] = value;
    }
  }
  // Without these two a removal deletes no data.
  if (!service.inputFolder.empty()) own["CfgInputDir"] = service.inputFolder;
  if (!service.jsonProperties.empty()) own["jsonProperties"] = service.jsonProperties;
  const auto configuration = MakePropertySet({{kServiceNameKey, service.name}, {"CfgTypeName", kMapServerType}});
  // The description has two levels: name and type stand outside, the settings of the map in a set
  // of their own under this key.
  ThrowIfFailed(configuration->SetProperty(kMapServerFactoryKey, MakePropertySet(own)));
  return configuration;
}

void Tell(const ExtensionType& type, const Guid& classId, const HostConfiguration& host,
          const ServiceDefinition& service, ServiceEvent event) {
  const ComPtr<IUnknown> object = CreateLibraryObject(type, classId);
  if (!object) return;  // A library need not have every factory.
  const auto factory = query<IConfigurationFactory>(object);
  if (!factory) Fail(E_NOINTERFACE);
  const auto stores = Make<DataStores>(host.dataStores);
  const auto configuration = ConfigurationOf(service);
  const HRESULT told = event == ServiceEvent::start ? factory->OnStart(stores, configuration)
                                                    : factory->OnRemoveEx(stores, configuration);
  // A factory that does not implement the event has nothing to do for it, which is no failure.
  if (told != E_NOTIMPL) ThrowIfFailed(told);
}

}  // namespace

void TellFactories(const HostConfiguration& host, const ServiceDefinition& service, ServiceEvent event) {
  // Must live until the last factory has returned, since they run within this scope.
  const RequestScope scope(MakeServiceEnvironment(host, service, nullptr), &host, &service);
  for (const ExtensionDefinition& extension : service.extensions) {
    // The type must be known to the host, which CompleteDefinition makes sure of; there is no
    // check for null here.
    const ExtensionType& type = *host.FindType(extension.type);
    // A copy, because the scalable factories may be added to it and the host's type must stay as
    // it is.
    std::vector<Guid> factories = type.factories;
    if (!service.jsonProperties.empty()) {
      factories.insert(factories.end(), type.scalableFactories.begin(), type.scalableFactories.end());
    }
    for (const Guid& classId : factories) {
      const HRESULT told = Guarded([&] { Tell(type, classId, host, service, event); });
      // A library that cannot be loaded is reported with its service.
      if (told != REGDB_E_CLASSNOTREG) WarnIfFailed(told, Format("A factory of %s failed", service.name));
      // Error information belongs to the thread, and what one factory left must not be taken for
      // that of a later call.
      ClearErrorInfo();
    }
  }
}

}  // namespace kelvo
