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

ComPtr<IJSONObject> ReadRootDocument(const ServiceCall& call) {
  const auto properties = MakeJSONObject();
  properties->Put("disableMetering", true);
  properties->Put("aggregate", false);
  properties->Put("forSqlite", true);
  const RestRequest request{.capabilities = call.request.capabilities, .format = "json", .properties = properties};
  RestResponse response;
  ServiceCall root{{request, call.route, {}, response}, call.server};
  HandleREST_RootResource(root);
  return ParseJSON(response.body.Bytes());
}

void RemoveEntries(IJSONObject* document, std::string_view key, std::span<const int32_t> ids) {
  const auto list = ArrayIn(document, key);
  for (int32_t i = list ? list->Count() - 1 : -1; i >= 0; --i) {
    ComPtr<IJSONObject> entry;
    list->Get(i, &entry);
    if (std::ranges::count(ids, Member<int32_t>(entry, c_id).value_or(-1)) > 0) list->Remove(i);
  }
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
String WriteDrawingInfo(IJSONObject* mapDescription) {
  const auto drawing = Member<ComPtr<IJSONObject>>(mapDescription, kDrawingInfo);
  if (!drawing) return {};
  const auto document = MakeJSONObject();
  document->Put(kDrawingInfo, *drawing);
  return document->ToText();
}

void AddLayerServiceItem(const ServiceCall& call, const GraphicFeatureLayer& layer, IWorkspace* file) {
  const GraphicOrvane& service = call.server;
  const String capabilities = ResourceCapabilities(service, layer, call.request.capabilities);
  DescriptionOptions options{.capabilities = capabilities, .forReplica = true};
  options.maxRecordCount = GetMaxRecordCount(service);

  const ComPtr<IJSONObject> ofMap = service.map.server->DescribeLayer(layer.id);
  String drawing = WriteDrawingInfo(ofMap);
  const ComPtr<IJSONObject> description = QueryJSONLayer(service, layer, ofMap, options);
  const String table(SplitTableName(layer.source.table->Name()).table);
  if (IsSystemLayer(layer)) {
    description->Put(c_name, table);
    drawing.clear();
  }
  ThrowIfFailed(AddServiceItem(file, kLayerItem, layer.id, table, description->ToText(), drawing));
}

void AddControllerServiceItem(const ServiceCall& call, const Controller& controller, IWorkspace* file) {
  const GraphicOrvane& service = call.server;
  const ComPtr<IJSONObject> description = service.map.server->DescribeLayer(controller.layerId);
  WriteControllerInfo(*service.layers.GetControllerLayer(controller.layerId),
                      ResourceCapabilities(service, call.request.capabilities), description);
  ThrowIfFailed(AddServiceItem(file, kLayerItem, controller.layerId, SplitTableName(controller.name).table,
                               description->ToText(), {}));
}

void AddLayerServiceItems(const ServiceCall& call, std::span<const ReplicaDataset> datasets, IWorkspace* file) {
  for (const ReplicaDataset& dataset : datasets) {
    if (const GraphicFeatureLayer* layer = LayerShowing(call.server, dataset)) AddLayerServiceItem(call, *layer, file);
  }
}

}  // namespace

String GenerateReplicaRootJSON(const ServiceCall& call, const ZRNSyncRESTParameters& parameters) {
  if (!parameters.layers) Fail(LogAndRefuse(E_FAIL, "GraphicOrvaneUtil::GetLayersList", "Missing layers."));
  const ComPtr<IJSONObject> root = ReadRootDocument(call);
  RemoveEntries(root, c_layers, *parameters.layers);
  RemoveEntries(root, "tables", *parameters.layers);
  if (parameters.targetType == SyncTarget::Server) {
    root->Put("editorTrackingInfo", EditorTrackingInfo(call.server, *parameters.layers));
  }
  return root->ToText();
}

void AddServiceItems(const ServiceCall& call, std::string_view rootDocument, const ReplicaDescription& description,
                     IWorkspace* file) {
  ThrowIfFailed(AddServiceItem(file, kServiceItem, -1, ServiceName(), rootDocument, {}));
  AddLayerServiceItems(call, description.datasets, file);
  for (const Controller& controller : description.controllers) {
    AddLayerServiceItems(call, controller.emptyClasses, file);
    AddControllerServiceItem(call, controller, file);
  }
}

}  // namespace orvane
