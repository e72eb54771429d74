#include <algorithm>
#include <set>

#include "base/process.h"
#include "geodatabase/replicas.h"
#include "geodatabase/table.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/server_object.h"
#include "json/document.h"
#include "module/com_object.h"
#include "module/log.h"
#include "module/object_map.h"
#include "service/removal/managed_datasets.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr Remover kScalableFactoryRemover = {kScalableConfigurationFactoryClass, "RVKQVConfigFactory.OnRemoveEx"};
constexpr char kDatasetsMethod[] = "RVKOrvaneConfigurationFactory.GetDatasets";
constexpr int64_t kMillisecondsBetweenTries = 5000;

String TextIn(IJSONObject* object, std::string_view key) { return Member<String>(object, key).value_or(""); }

ComPtr<IJSONObject> ReadDefinition(IPropertySet* outer) {
  if (!outer->Find(kMapServerFactoryKey)) Fail(E_UNEXPECTED, Message(Msg::ConfigurationMissing));
  const auto own = Property<ComPtr<IPropertySet>>(outer, kMapServerFactoryKey).value_or(nullptr);
  const std::optional<String> text = SettingText(own, "jsonProperties");
  if (!text) Fail(E_UNEXPECTED, Message(Msg::JsonPropertiesMissing));
  if (ComPtr<IJSONObject> definition = TryParseJSON(*text)) return definition;
  Fail(E_UNEXPECTED, Message(Msg::JsonPropertiesInvalid));
}

// Null when there is none to be had.
ComPtr<IWorkspace> GetWorkspace(IDataStoreLookup* stores, IJSONObject* definition) {
  constexpr char kGetWorkspace[] = "RVKOrvaneConfigurationFactory::GetWorkspace";
  constexpr const char* kFailedTries[] = {
      "Failed to connect to the database. Reason: %1. Attempting again.",
      "Second attempt to connect to the database. Reason: %1. Attempting one last time."};

  LogTrace(kGetWorkspace, "Starting: getting the data store reference in the service.");
  const String store =
      TextIn(ObjectIn(ObjectIn(ObjectIn(definition, "adminServiceInfo"), "database"), "datasource"), "name");
  if (store.empty() || !stores) return nullptr;
  LogTrace(kGetWorkspace, "Getting the data store itself (given the service.reference).");
  ComPtr<IWorkspace> workspace;
  HRESULT opened = stores->OpenDataStore(store, workspace.Out());
  if (opened == E_INVALIDARG) {
    LogError(kGetWorkspace, "Failed to get the data store with this path: %1. Reason: %2.", store, TakeReason());
    return nullptr;
  }
  LogTrace(kGetWorkspace, "Using the info in the data store to connect to the database.");
  for (const char* text : kFailedTries) {
    if (Succeeded(opened)) break;
    LogWarning(kGetWorkspace, text, TakeReason());
    SleepFor(kMillisecondsBetweenTries);
    opened = stores->OpenDataStore(store, workspace.Out());
  }
  if (Failed(opened)) {
    LogError(kGetWorkspace, "Thrid attempt to connect to the database failed. Reason: %1. Bailing out.", TakeReason());
  } else {
    LogTrace(kGetWorkspace, "Ending successfully.");
  }
  return workspace;
}

struct ListedLayer {
  String id;
  ComPtr<IJSONObject> info;  // Its "adminLayerInfo".
};

// What a definition lists. Of a broken entry nobody can tell which data it has, so that data stays.
struct Listing {
  bool hasLists = false;
  std::vector<ListedLayer> layers;
  // For the log: the broken entries, and later what could not be deleted.
  std::vector<String> left;
};

Listing ListLayers(IJSONObject* definition, std::string_view method) {
  const ComPtr<IJSONArray> ids = ArrayIn(definition, "layerIds");
  const ComPtr<IJSONObject> layers = ObjectIn(definition, "layers");
  if (!ids || !layers) return {.left = {"those of all layers"}};
  Listing listing{.hasLists = true};
  for (int32_t index = 0; index < ids->Count(); ++index) {
    LogTrace(method, "Working on layer with index %d.", index);
    String id;
    ids->Get(index, &id);
    const ComPtr<IJSONObject> layer = ObjectIn(layers, id);
    if (ComPtr<IJSONObject> info = ObjectIn(layer, "adminLayerInfo")) {
      listing.layers.push_back({id, std::move(info)});
      continue;
    }
    LogTrace(method, id.empty() ? "Layer id not found for index."
                     : layer    ? "layer.adminLayerInfo not found."
                                : "Layer json object not found with id.");
    listing.left.push_back(id.empty() ? Format("those of entry %d", index) : "those of layer " + id);
  }
  return listing;
}

// Only these go to the log: the rest of a definition may hold what is not for its readers.
void ReportTablesLeft(IJSONObject* definition) {
  std::vector<String> names;
  for (const ListedLayer& layer : ListLayers(definition, kScalableFactoryRemover.method).layers) {
    if (String name = TextIn(layer.info, "tableName"); !name.empty()) names.push_back(std::move(name));
  }
  if (names.empty()) return;
  LogWarning(kScalableFactoryRemover.method, "Feature service definition for which tables failed to be deleted: %s.",
             Join(names, ", "));
}

void DeleteOwnedDataset(IWorkspace* workspace, const String& name, std::string_view type) {
  const bool isSnapshot = EqualNoCase(type, "snapshot");
  isSnapshot ? workspace->OpenTable(name)->Delete() : workspace->DeleteDatasets({&name, 1});
}

// One by one, so that one that cannot go does not keep the others. Gives what is left.
std::vector<String> RemoveOwnedDatasets(IWorkspace* workspace, IJSONObject* definition) {
  constexpr char kGetWorkspace[] = "RVKOrvaneConfigurationFactory.RemoveOwnedDatasets";
  std::set<String, NoCaseLess> met;
  Listing listing = ListLayers(definition, kGetWorkspace);
  for (const ListedLayer& layer : listing.layers) {
    const ComPtr<IJSONArray> owned = ArrayIn(layer.info, "ownedDatasets");
    if (!owned) LogStep(kGetWorkspace, "Layer %s doesn't have owned datasets.", layer.id);
    for (int32_t index = 0; owned && index < owned->Count(); ++index) {
      ComPtr<IJSONObject> dataset;
      owned->Get(index, &dataset);
      const String name = TextIn(dataset, "name");
      if (name.empty()) listing.left.push_back("one without a name of layer " + layer.id);
      if (name.empty() || !met.insert(name).second) continue;
      LogTrace(kGetWorkspace, "Dataset being deleted: %s", name);
      if (Succeeded(Guarded([&] { DeleteOwnedDataset(workspace, name, TextIn(dataset, "type")); }))) continue;
      LogError(kGetWorkspace, "Failed to delete dataset: %s. Reason: %s", name, TakeReason());
      listing.left.push_back(name);
    }
  }
  return std::move(listing.left);
}

// Adds the dataset that goes for a layer's table. A name that the catalogue does not have is gone already.
void AddDataset(IWorkspace* workspace, const String& tableName, std::vector<String>& names) {
  LogTrace(kDatasetsMethod, "Looking for table in egdb: %s.", tableName);
  const ComPtr<IDataset> dataset = workspace->FindDataset(tableName);
  if (!dataset) {
    LogTrace(kDatasetsMethod, "Table name wasn't found in the managed egdb: %s.", tableName);
    return;
  }
  const bool isRelationship = dataset->Type() == DatasetType::RelationshipClass;
  if (!isRelationship && !query<ITable>(dataset)) Fail(E_DATASET_TYPE);
  String name = GetNameToDelete(dataset);
  if (dataset->Type() != DatasetType::FeatureClass) {
    LogTrace(kDatasetsMethod, isRelationship ? "Found as a relationship class." : "Found as a table");
  } else if (name == dataset->Name()) {
    LogTrace(kDatasetsMethod, "Found as a stand-alone feature class.");
  } else if (std::ranges::count(names, name) > 0) {
    LogTrace(kDatasetsMethod, "Found as a feature class in a feature dataset, but FD already added. Skipping.");
    return;
  } else {
    LogTrace(kDatasetsMethod, "Found as a feature class in a feature dataset. Adding the feature dataset.");
  }
  LogTrace(kDatasetsMethod, "Dataset found. Adding for deletion: %s", name);
  names.push_back(std::move(name));
}

// Gives what is left.
std::vector<String> RemoveDatasetsForHostedService(IWorkspace* workspace, IJSONObject* definition) {
  constexpr Remover kHostedRemover = {kScalableConfigurationFactoryClass,
                                      "RVKQVConfigFactory.RemoveDatasetsForHostedService"};
  Listing listing = ListLayers(definition, kDatasetsMethod);
  if (!listing.hasLists) kHostedRemover.Fail(Msg::ServiceTablesNotListed, LogCode::ServiceTablesNotListed);
  std::vector<String> names;
  for (const ListedLayer& layer : listing.layers) {
    const String name = TextIn(layer.info, "tableName");
    if (name.empty()) {
      LogTrace(kDatasetsMethod, "layer.adminLayerInfo.tableName not found or empty.");
      listing.left.push_back("those of layer " + layer.id);
      continue;
    }
    try {
      AddDataset(workspace, name, names);
    } catch (const HResultError&) {
      listing.left.push_back(name);
    }
  }
  kHostedRemover.DeleteDatasets(workspace, names, Member<bool>(definition, "uniqueDomains") == true);
  return std::move(listing.left);
}

void UnregisterReplicas(IWorkspace* workspace, IPropertySet* configuration) {
  const std::optional<String> name = SettingText(configuration, kServiceNameKey);
  if (!name) {
    LogTrace(kScalableFactoryRemover.method, "Error looking for 'CfgName' property.");
    Fail(E_UNEXPECTED);
  }
  // Behind a proxy the addresses of services may begin with a path of its own.
  const HostConfiguration* host = RequestScope::Host();
  const HRESULT result =
      UnregisterReplicasOf(workspace, (host ? host->publicUrl : "") + ServiceUrlPath(*name, "Orvane"));
  if (Failed(result))
    LogTrace(kScalableFactoryRemover.method, "Error unregistering all replicas for configName='%s'.", *name);
  ThrowIfFailed(result);
}

void RemoveService(IUnknown* host, IPropertySet* configuration) {
  if (const std::optional<String> name = SettingText(configuration, kServiceNameKey)) {
    LogMessage(kLogEverything, kScalableFactoryRemover.method, LogCode::Detail, "Processing service: %1.", *name);
  }
  ComPtr<IJSONObject> definition;
  if (Failed(GuardedOut(definition.Out(), [&] { return ReadDefinition(configuration); }))) {
    kScalableFactoryRemover.Fail(Msg::ScalableConfigurationInvalid, LogCode::ServiceConfigurationInvalid);
  }
  const ComPtr<IWorkspace> workspace = GetWorkspace(query<IDataStoreLookup>(host), definition);
  if (!workspace) {
    ReportTablesLeft(definition);
    kScalableFactoryRemover.Fail(Msg::DatabaseNotConnected, LogCode::DatabaseNotConnected);
  }
  std::vector<String> left;
  if (Member<bool>(ObjectIn(definition, "adminServiceInfo"), "publishedByReference").value_or(false)) {
    left = RemoveOwnedDatasets(workspace, definition);
  } else if (!Member<bool>(definition, "isView").value_or(false)) {
    left = RemoveDatasetsForHostedService(workspace, definition);
    UnregisterReplicas(workspace, configuration);
  }
  kScalableFactoryRemover.LogFinished(left);
}

// For services whose data lies in a registered data store, and whose definition says what of it is theirs.
class RVKOrvaneConfigurationFactory : public ComObject<IConfigurationFactory> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kScalableConfigurationFactoryClass; }

  HRESULT OnStart(IUnknown*, IPropertySet*) noexcept override { return E_NOTIMPL; }

  HRESULT OnRemoveEx(IUnknown* host, IPropertySet* configuration) noexcept override {
    return Guarded([&] {
      LogMessage(kLogSummary, kScalableFactoryRemover.method, LogCode::RemovalInvoked, Msg::RemovalInvoked);
      if (!host || !configuration) Fail(E_POINTER);
      ClearErrorInfo();
      RemoveService(host, configuration);
    });
  }
};

constexpr ObjectMapEntry kScalableFactoryClasses[] = {
    EntryOf<RVKOrvaneConfigurationFactory>(kScalableConfigurationFactoryClass)};
const ObjectMapRegistration kScalableFactoryRegistration(kScalableFactoryClasses);

}  // namespace
}  // namespace orvane
