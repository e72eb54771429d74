#include <set>

#include "base/process.h"
#include "geodatabase/table.h"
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

constexpr Remover kRemover = {kScalableConfigurationFactoryClass, "RVKQVConfigFactory.OnRemoveEx"};
constexpr int64_t kMillisecondsBetweenTries = 5000;

// All three take null, and give it for what is missing.
ComPtr<IJSONObject> ObjectIn(IJSONObject* object, std::string_view key) {
  return Member<ComPtr<IJSONObject>>(object, key).value_or(nullptr);
}
ComPtr<IJSONArray> ArrayIn(IJSONObject* object, std::string_view key) {
  return Member<ComPtr<IJSONArray>>(object, key).value_or(nullptr);
}
String TextIn(IJSONObject* object, std::string_view key) { return Member<String>(object, key).value_or(""); }

String TakeReason() {
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  return info ? ErrorInfoText(*info) : "Unidentified error.";
}

HRESULT ReadDefinition(IPropertySet* outer, IJSONObject** definition) {
  if (!outer->Find(kMapServerFactoryKey)) return Refuse(E_UNEXPECTED, Message(Msg::ConfigurationMissing));
  const auto own = Property<ComPtr<IPropertySet>>(outer, kMapServerFactoryKey).value_or(nullptr);
  const std::optional<String> text = SettingText(own, "jsonProperties");
  if (!text) return Refuse(E_UNEXPECTED, Message(Msg::JsonPropertiesMissing));
  return Failed(ParseJSON(*text, definition)) ? Refuse(E_UNEXPECTED, Message(Msg::JsonPropertiesInvalid)) : S_OK;
}

// Null when there is none to be had.
ComPtr<IWorkspace> GetWorkspace(IDataStoreLookup* stores, IJSONObject* definition) {
  constexpr char kMethod[] = "RVKOrvaneConfigurationFactory::GetWorkspace";
  constexpr const char* kFailedTries[] = {
      "Failed to connect to the database. Reason: %1. Attempting again.",
      "Second attempt to connect to the database. Reason: %1. Attempting one last time."};

  const String store =
      TextIn(ObjectIn(ObjectIn(ObjectIn(definition, "adminServiceInfo"), "database"), "datasource"), "name");
  if (store.empty() || !stores) return nullptr;
  ComPtr<IWorkspace> workspace;
  HRESULT opened = stores->OpenDataStore(store, workspace.Out());
  if (opened == E_INVALIDARG) {
    LogError(kMethod, "Failed to get the data store with this path: %1. Reason: %2.", store, TakeReason());
    return nullptr;
  }
  for (const char* text : kFailedTries) {
    if (Succeeded(opened)) break;
    LogWarning(kMethod, text, TakeReason());
    SleepFor(kMillisecondsBetweenTries);
    opened = stores->OpenDataStore(store, workspace.Out());
  }
  if (Failed(opened)) {
    LogError(kMethod, "Thrid attempt to connect to the database failed. Reason: %1. Bailing out.", TakeReason());
  }
  return workspace;
}

// The "adminLayerInfo" of every listed layer that has one; none when the definition lacks its lists.
std::optional<std::vector<ComPtr<IJSONObject>>> ListLayers(IJSONObject* definition) {
  const ComPtr<IJSONArray> ids = ArrayIn(definition, "layerIds");
  const ComPtr<IJSONObject> layers = ObjectIn(definition, "layers");
  if (!ids || !layers) return std::nullopt;
  std::vector<ComPtr<IJSONObject>> found;
  for (int32_t index = 0; index < ids->Count(); ++index) {
    String id;
    Ignore(ids->Get(index, &id));
    if (ComPtr<IJSONObject> info = ObjectIn(ObjectIn(layers, id), "adminLayerInfo")) found.push_back(std::move(info));
  }
  return found;
}

// Only these go to the log: the rest of a definition may hold what is not for its readers.
void ReportTablesLeft(IJSONObject* definition) {
  std::vector<String> names;
  for (const ComPtr<IJSONObject>& layer : ListLayers(definition).value_or(std::vector<ComPtr<IJSONObject>>())) {
    if (String name = TextIn(layer, "tableName"); !name.empty()) names.push_back(std::move(name));
  }
  if (names.empty()) return;
  LogWarning(kRemover.method, "Feature service definition for which tables failed to be deleted: %s.",
             Join(names, ", "));
}

HRESULT DeleteOwnedDataset(IWorkspace* workspace, const String& name, std::string_view type) {
  if (!EqualNoCase(type, "snapshot")) return workspace->DeleteDatasets({&name, 1});
  ComPtr<ITable> table;
  RETURN_IF_FAILED(workspace->OpenTable(name, table.Out()));
  return table->Delete();
}

// One by one, so that one that cannot go does not keep the others. False when any is left.
bool RemoveOwnedDatasets(IWorkspace* workspace, IJSONObject* definition) {
  constexpr char kMethod[] = "RVKOrvaneConfigurationFactory.RemoveOwnedDatasets";
  std::set<String, NoCaseLess> met;
  std::vector<String> left;
  for (const ComPtr<IJSONObject>& layer : ListLayers(definition).value_or(std::vector<ComPtr<IJSONObject>>())) {
    const ComPtr<IJSONArray> owned = ArrayIn(layer, "ownedDatasets");
    for (int32_t index = 0; owned && index < owned->Count(); ++index) {
      ComPtr<IJSONObject> dataset;
      Ignore(owned->Get(index, dataset.Out()));
      const String name = TextIn(dataset, "name");
      if (name.empty() || !met.insert(name).second) continue;
      LogTrace(kMethod, "Dataset being deleted: %s", name);
      if (Succeeded(DeleteOwnedDataset(workspace, name, TextIn(dataset, "type")))) continue;
      LogError(kMethod, "Failed to delete dataset: %s. Reason: %s", name, TakeReason());
      left.push_back(name);
    }
  }
  if (!left.empty()) LogWarning(kMethod, "These datasets were not removed: %s.", Join(left, ", "));
  return left.empty();
}

// Names that the catalogue does not have are passed over.
HRESULT GetDatasets(IWorkspace* workspace, IJSONObject* definition, std::vector<String>* names) {
  const auto layers = ListLayers(definition);
  if (!layers) return E_UNEXPECTED;
  for (const ComPtr<IJSONObject>& layer : *layers) {
    const String name = TextIn(layer, "tableName");
    ComPtr<IRelationshipClass> relationship;
    ComPtr<ITable> table;
    if (Succeeded(workspace->OpenRelationshipClass(name, relationship.Out()))) {
      names->push_back(relationship->Name());
    } else if (Succeeded(workspace->OpenTable(name, table.Out()))) {
      RETURN_IF_FAILED(GetNameToDelete(table, &names->emplace_back()));
    } else {
      LogTrace("RVKOrvaneConfigurationFactory.GetDatasets", "Table name wasn't found in the managed egdb: %s.", name);
    }
    ClearErrorInfo();
  }
  return S_OK;
}

HRESULT RemoveDatasetsForHostedService(IWorkspace* workspace, IJSONObject* definition) {
  constexpr Remover kHostedRemover = {kScalableConfigurationFactoryClass,
                                      "RVKQVConfigFactory.RemoveDatasetsForHostedService"};
  std::vector<String> names;
  if (Failed(GetDatasets(workspace, definition, &names))) {
    return kHostedRemover.Fail(Msg::ServiceTablesNotListed, LogCode::ServiceTablesNotListed);
  }
  return kHostedRemover.DeleteDatasets(workspace, names);
}

HRESULT RemoveService(IUnknown* host, IPropertySet* configuration) {
  ComPtr<IJSONObject> definition;
  if (Failed(ReadDefinition(configuration, definition.Out()))) {
    return kRemover.Fail(Msg::ScalableConfigurationInvalid, LogCode::ServiceConfigurationInvalid);
  }
  const ComPtr<IWorkspace> workspace = GetWorkspace(query<IDataStoreLookup>(host), definition);
  if (!workspace) {
    ReportTablesLeft(definition);
    return kRemover.Fail(Msg::DatabaseNotConnected, LogCode::DatabaseNotConnected);
  }
  bool deletedAll = true;
  if (Member<bool>(ObjectIn(definition, "adminServiceInfo"), "publishedByReference").value_or(false)) {
    deletedAll = RemoveOwnedDatasets(workspace, definition);
  } else if (!Member<bool>(definition, "isView").value_or(false)) {
    RETURN_IF_FAILED(RemoveDatasetsForHostedService(workspace, definition));
  }
  kRemover.LogFinished(deletedAll);
  return S_OK;
}

// For services whose data lies in a registered data store, and whose definition says what of it is theirs.
class RVKOrvaneConfigurationFactory : public ComObject<IConfigurationFactory> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kScalableConfigurationFactoryClass; }

  HRESULT OnStart(IUnknown*, IPropertySet*) noexcept override { return E_NOTIMPL; }

  HRESULT OnRemoveEx(IUnknown* host, IPropertySet* configuration) noexcept override {
    return Guarded([&] {
      LogMessage(kLogSummary, kRemover.method, LogCode::RemovalInvoked, Msg::RemovalInvoked);
      if (!host || !configuration) return E_POINTER;
      ClearErrorInfo();
      return RemoveService(host, configuration);
    });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<RVKOrvaneConfigurationFactory>(kScalableConfigurationFactoryClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane
