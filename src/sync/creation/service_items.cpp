#include "sync/creation/service_items.h"

#include <algorithm>

#include "controllers/description.h"
#include "geodatabase/names.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "layer/membership.h"
#include "module/log.h"
#include "rest/resource_capabilities.h"
#include "rest/root_resource.h"
#include "service/graphic_orvane.h"
#include "sync/replica_layers.h"
#include "writers/layer_description.h"

namespace orvane {
namespace {

constexpr int32_t kServiceItem = 0, kLayerItem = 1;
constexpr char kDrawingInfo[] = "drawingInfo";

HRESULT ReadRootDocument(const ServiceCall& call, IJSONObject** document) {
  const auto properties = MakeJSONObject();
  properties->Put("disableMetering", true);
  properties->Put("aggregate", false);
  properties->Put("forSqlite", true);
  const RestRequest request{.capabilities = call.request.capabilities, .format = "json", .properties = properties};
  RestResponse response;
  ServiceCall root{{request, call.route, {}, response}, call.server};
  RETURN_IF_FAILED(HandleREST_RootResource(root));
  return ParseJSON(response.body.Bytes(), document);
}

HRESULT RemoveEntries(IJSONObject* document, std::string_view key, std::span<const int32_t> ids) {
  const auto list = Member<ComPtr<IJSONArray>>(document, key).value_or(nullptr);
  for (int32_t i = list ? list->Count() - 1 : -1; i >= 0; --i) {
    ComPtr<IJSONObject> entry;
    RETURN_IF_FAILED(list->Get(i, entry.Out()));
    if (std::ranges::count(ids, Member<int32_t>(entry, c_id).value_or(-1)) > 0) RETURN_IF_FAILED(list->Remove(i));
  }
  return S_OK;
}

// A server that serves the replica must keep to the same rules. Deletes are judged when they are synchronised.
ComPtr<IJSONObject> EditorTrackingInfo(const GraphicOrvane& service, std::span<const int32_t> layerIds) {
  const OwnershipAccess& access = service.settings.ownershipAccessControl;
  ComPtr<IJSONObject> info = MakeJSONObject();
  info->Put("enableEditorTracking", std::ranges::any_of(layerIds, [&](int32_t id) {
              const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
              return layer && layer->tracking.editorTrackingInfo.enabled;
            }));
  info->Put("enableOwnershipAccessControl", access.enabled);
  info->Put("allowOthersToQuery", access.othersMayQuery);
  info->Put("allowOthersToUpdate", access.othersMayUpdate);
  info->Put("allowOthersToDelete", true);
  info->Put("allowAnonymousToUpdate", true);
  info->Put("allowAnonymousToDelete", access.othersMayDelete);
  return info;
}

// Empty for what the map does not draw.
HRESULT WriteDrawingInfo(IJSONObject* mapDescription, String* text) {
  const auto drawing = Member<ComPtr<IJSONObject>>(mapDescription, kDrawingInfo);
  if (!drawing) return S_OK;
  const auto document = MakeJSONObject();
  document->Put(kDrawingInfo, *drawing);
  return document->ToText(text);
}

HRESULT AddLayerServiceItem(const ServiceCall& call, const GraphicFeatureLayer& layer, IWorkspace* file) {
  const GraphicOrvane& service = call.server;
  const String capabilities = ResourceCapabilities(service, layer, call.request.capabilities);
  DescriptionOptions options{.capabilities = capabilities, .forReplica = true};
  RETURN_IF_FAILED(GetMaxRecordCount(service, &options.maxRecordCount));

  ComPtr<IJSONObject> ofMap, description;
  String json, drawing;
  RETURN_IF_FAILED(service.map.server->DescribeLayer(layer.id, ofMap.Out()));
  RETURN_IF_FAILED(WriteDrawingInfo(ofMap, &drawing));
  RETURN_IF_FAILED(QueryJSONLayer(service, layer, ofMap, options, description.Out()));
  const String table(SplitTableName(layer.source.table->Name()).table);
  if (IsSystemLayer(layer)) {
    description->Put(c_name, table);
    drawing.clear();
  }
  RETURN_IF_FAILED(description->ToText(&json));
  return AddServiceItem(file, kLayerItem, layer.id, table, json, drawing);
}

HRESULT AddControllerServiceItem(const ServiceCall& call, const Controller& controller, IWorkspace* file) {
  const GraphicOrvane& service = call.server;
  ComPtr<IJSONObject> description;
  String json;
  RETURN_IF_FAILED(service.map.server->DescribeLayer(controller.layerId, description.Out()));
  RETURN_IF_FAILED(WriteControllerInfo(*service.layers.GetControllerLayer(controller.layerId),
                                       ResourceCapabilities(service, call.request.capabilities), description));
  RETURN_IF_FAILED(description->ToText(&json));
  return AddServiceItem(file, kLayerItem, controller.layerId, SplitTableName(controller.name).table, json, {});
}

HRESULT AddLayerServiceItems(const ServiceCall& call, std::span<const ReplicaDataset> datasets, IWorkspace* file) {
  for (const ReplicaDataset& dataset : datasets) {
    const GraphicFeatureLayer* layer = LayerShowing(call.server, dataset);
    if (layer) RETURN_IF_FAILED(AddLayerServiceItem(call, *layer, file));
  }
  return S_OK;
}

}  // namespace

HRESULT GenerateReplicaRootJSON(const ServiceCall& call, const ZRNSyncRESTParameters& parameters, String* document) {
  if (!parameters.layers) return LogAndRefuse(E_FAIL, "GraphicOrvaneUtil::GetLayersList", "Missing layers.");
  ComPtr<IJSONObject> root;
  RETURN_IF_FAILED(ReadRootDocument(call, root.Out()));
  RETURN_IF_FAILED(RemoveEntries(root, c_layers, *parameters.layers));
  RETURN_IF_FAILED(RemoveEntries(root, "tables", *parameters.layers));
  if (parameters.targetType == SyncTarget::Server) {
    root->Put("editorTrackingInfo", EditorTrackingInfo(call.server, *parameters.layers));
  }
  return root->ToText(document);
}

HRESULT AddServiceItems(const ServiceCall& call, std::string_view rootDocument, const ReplicaDescription& description,
                        IWorkspace* file) {
  RETURN_IF_FAILED(AddServiceItem(file, kServiceItem, -1, ServiceName(), rootDocument, {}));
  RETURN_IF_FAILED(AddLayerServiceItems(call, description.datasets, file));
  for (const Controller& controller : description.controllers) {
    RETURN_IF_FAILED(AddLayerServiceItems(call, controller.emptyClasses, file));
    RETURN_IF_FAILED(AddControllerServiceItem(call, controller, file));
  }
  return S_OK;
}

}  // namespace orvane
