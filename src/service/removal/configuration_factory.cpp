#include <algorithm>

#include "base/files.h"
#include "host/environment.h"
#include "host/stores.h"
#include "module/com_object.h"
#include "module/log.h"
#include "module/object_map.h"
#include "service/graphic_orvane.h"
#include "service/removal/managed_datasets.h"
#include "service/response_caching.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr char kStartMethod[] = "OrvaneConfigurationFactory::OnStart";
constexpr Remover kFactoryRemover = {kConfigurationFactoryClass, "QVConfigFactory.OnRemoveEx"};

// What the host tells of one service.
struct Configuration {
  String name;
  ComPtr<IPropertySet> properties;

  bool CachesResponses() const {
    const std::optional<String> setting = SettingText(properties, "enableQueryResponseCaching");
    return !setting || Says(setting, "true");
  }
  String CacheKey() const { return ResponseCacheServiceKey(name, SettingText(properties, c_serviceId).value_or("")); }
};

// None when the service's own properties are missing.
std::optional<Configuration> ReadConfiguration(IPropertySet* outer, std::string_view method) {
  const auto properties = Property<ComPtr<IPropertySet>>(outer, kMapServerFactoryKey).value_or(nullptr);
  if (!properties) {
    LogMessage(kLogEverything, method, LogCode::FactoryPropertyMissing, Msg::FactoryPropertyMissing);
    return std::nullopt;
  }
  const std::optional<String> name = Property<String>(outer, kServiceNameKey);
  if (!name || !Property<String>(outer, "CfgTypeName")) Fail(E_UNEXPECTED);
  return Configuration{*name, properties};
}

std::vector<int32_t> IdsOf(IMap& map) {
  std::vector<int32_t> ids;
  for (const std::span<IMapLayer* const> list : {map.Layers(), map.Tables()}) {
    for (IMapLayer* layer : list) ids.push_back(layer->Info().id);
  }
  std::ranges::sort(ids);
  return ids;
}

// A cache that cannot be set up only makes the service slower.
void SetLayerCachingPolicies(const Configuration& configuration) {
  constexpr PolicyTrace kTrace = {
      "OrvaneConfigurationFactory::SetLayerCachingPolicies",
      "QueryResponseCaching - Time elapsed to disable cache for layers [%s] : %f Seconds.",
      "QueryResponseCaching - Failed to disable cache for layers : [%s]. Elapsed time : %f Seconds.",
      "QueryResponseCaching - Failed to enable cache for layers : [%s]."};
  std::map<int32_t, int32_t> expirations;
  if (const auto text = SettingText(configuration.properties, "layerCache"))
    Ignore(GuardedOut(&expirations, [&] { return ParseLayerCache(*text); }));

  const auto mapServer = Make<IMapServer>();
  const String file = SettingText(configuration.properties, "filePath").value_or("");
  if (Failed(Guarded([&] { mapServer->Load(file); }))) {
    LogTrace(kTrace.method, "Failed to instantiate MapServer from msd.");
  } else if (Failed(Guarded([&] {
               SetCachePolicies(configuration.CacheKey(), IdsOf(*mapServer->GetMap()), expirations, kTrace);
             }))) {
    LogTrace(kTrace.method, "QueryResponseCaching - Failed to initialize object store. Error : %s.", TakeReason());
  }
  ClearErrorInfo();
}

void DeleteLayerQueryResponseCache(const Configuration& configuration) {
  const String key = configuration.CacheKey();
  Stopwatch watch;
  const int32_t timing = watch.Start();
  if (Succeeded(Guarded([&] { ResponseCache::Forget(key); }))) {
    return LogTrace(kFactoryRemover.method,
                    "QueryResponseCaching - Time elapsed to disable layer caches for service '%s' : %f Seconds.", key,
                    watch.Stop(timing));
  }
  ClearErrorInfo();
  LogTrace("OrvaneConfigurationFactory::DeleteLayerQueryResponseCache",
           "QueryResponseCaching - Failed to delete cache directory : %s.", key);
  LogMessage(kLogEverything, kFactoryRemover.method, LogCode::ResponseCacheNotCleaned,
             "QueryResponseCaching - %s Time elapsed : %f Seconds.", Message(Msg::ResponseCacheNotCleaned, key),
             watch.Stop(timing));
}

bool Exists(const path& entry) {
  std::error_code unreadable;
  return std::filesystem::exists(entry, unreadable);
}

bool IsFolder(const path& entry) {
  std::error_code unreadable;
  return std::filesystem::is_directory(entry, unreadable);
}

// The copy of the service's map that came with its data; empty when there is none.
path FindMapDocument(const path& inputFolder, const path& served) {
  const path extracted = inputFolder / "extracted";
  const path folder = IsFolder(extracted) ? extracted / served.parent_path().filename() : inputFolder;
  const path document = folder / served.filename();
  return Exists(document) && !IsFolder(document) ? document : path();
}

// The layers and tables with data that the service has left out.
std::vector<String> ListUnserved(const GraphicOrvane& service) {
  std::vector<String> names;
  for (const std::span<IMapLayer* const> list : {service.map.map->Layers(), service.map.map->Tables()}) {
    for (IMapLayer* layer : list) {
      const auto hasData = [&] { return layer->GetTable() ? S_OK : S_FALSE; };
      if (service.layers.GetLayer(layer->Info().id) || Guarded(hasData) == S_FALSE) continue;
      names.push_back(layer->Info().name);
    }
  }
  ClearErrorInfo();
  return names;
}

// The datasets of a service are those that a service on its map would publish.
void DeleteDatasetsOfMap(const path& document) {
  const TempFolder output;
  const auto mapServer = Make<IMapServer>(MapServerSettings{.outputFolder = output.Path(), .outputUrl = output.Path()});
  const auto service = Make<GraphicOrvane>();
  service->settings.enableQueryResponseCaching = false;
  if (Failed(Guarded([&] { mapServer->Load(document.string()); })) || Failed(service->Connect(mapServer))) {
    kFactoryRemover.Fail(Msg::ServiceNotCreated, LogCode::ServiceNotCreated);
  }
  const std::vector<String> left = ListUnserved(*service);
  std::vector<String> names;
  for (const auto& [id, layer] : service->layers.GetDataObjectTables()) {
    if (Failed(GuardedOut(&names.emplace_back(), [&] { return GetNameToDelete(layer->source.table); }))) {
      kFactoryRemover.Fail(Msg::ServiceTablesNotListed, LogCode::ServiceTablesNotListed);
    }
  }
  kFactoryRemover.DeleteDatasets(service->data.workspace, names);
  kFactoryRemover.LogFinished(left);
}

// Data is deleted only where the input folder says that it came with the service.
void RemoveManagedDatasets(IPropertySet* properties) {
  if (!properties->Find("CfgInputDir")) {
    LogMessage(kLogEverything, kFactoryRemover.method, LogCode::InputFolderUndefined, Msg::InputFolderUndefined);
    return;
  }
  const path folder = SettingText(properties, "CfgInputDir").value_or("");
  if (!IsFolder(folder)) kFactoryRemover.Fail(Msg::InputFolderInvalid, LogCode::InputFolderInvalid);
  if (!Exists(folder / "dvnTables") && !Exists(folder / "extracted" / "dvnTables")) {
    LogMessage(kLogEverything, kFactoryRemover.method, LogCode::NoManagedDatasets, Msg::NoManagedDatasets);
    return;
  }
  const path document = FindMapDocument(folder, PathOf(SettingText(properties, "filePath").value_or("")));
  if (document.empty()) kFactoryRemover.Fail(Msg::FilePathInvalid, LogCode::FilePathInvalid);
  DeleteDatasetsOfMap(document);
}

// Sets up the response cache of a service that comes, and deletes the cache and the data of one that goes.
class OrvaneConfigurationFactory : public ComObject<IConfigurationFactory> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kConfigurationFactoryClass; }

  HRESULT OnStart(IUnknown* host, IPropertySet* outer) noexcept override {
    return Guarded([&] {
      LogTrace(kStartMethod, "ZRN Configuration Factory OnStart Started.");
      if (!host || !outer) Fail(E_POINTER);
      const std::optional<Configuration> configuration = ReadConfiguration(outer, kStartMethod);
      if (!configuration) return;
      if (configuration->CachesResponses()) SetLayerCachingPolicies(*configuration);
      LogTrace(kStartMethod, "ZRN Configuration Factory OnStart Finished.");
    });
  }

  HRESULT OnRemoveEx(IUnknown* host, IPropertySet* outer) noexcept override {
    return Guarded([&] {
      LogMessage(kLogSummary, kFactoryRemover.method, LogCode::RemovalInvoked, Msg::RemovalInvoked);
      if (!host || !outer) Fail(E_POINTER);
      ClearErrorInfo();
      const std::optional<Configuration> configuration = ReadConfiguration(outer, kFactoryRemover.method);
      if (!configuration) Fail(E_FAIL);
      if (configuration->CachesResponses()) DeleteLayerQueryResponseCache(*configuration);
      RemoveManagedDatasets(configuration->properties);
    });
  }
};

constexpr ObjectMapEntry kFactoryClasses[] = {EntryOf<OrvaneConfigurationFactory>(kConfigurationFactoryClass)};
const ObjectMapRegistration kFactoryRegistration(kFactoryClasses);

}  // namespace
}  // namespace orvane
