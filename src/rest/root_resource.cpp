/*
 * Answers a request for the service's own description, either as a plain document or as a bundle
 * with the layers and relationships. HandleREST_RootResource turns the call into one RootRequest,
 * Describe builds the description from it, and Bundle takes that finished description in as a
 * member. Both steps go by the same request values and the same service object, whose extents
 * Describe reads first and Bundle uses afterwards.
 */
#include "rest/root_resource.h"

#include <algorithm>

#include "host/environment.h"
#include "host/generations.h"
#include "json/vocabulary.h"
#include "layer/versioning.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/metering.h"
#include "rest/resource_capabilities.h"
#include "service/graphic_orvane.h"
#include "service/shown_rows.h"
#include "writers/layer_lists.h"
#include "xml/namespaces.h"

namespace orvane {

// Stands outside the unnamed namespace because the header declares it for the type of
// kRootParameters; inside, it would be a different type.
struct RootParameters : RequestParameters {
  bool includeAdvancedSymbols = false, returnDomainNames = false, returnUpdates = false;
  String cimVersion;
};

namespace {

// A new input key needs a member above and an entry here, since the input is read through this
// table alone.
constexpr ParameterKey<RootParameters> kKeys[] = {
    {"includeAdvancedSymbols", Plain<&RootParameters::includeAdvancedSymbols>},
    {"returnDomainNames", Plain<&RootParameters::returnDomainNames>},
    {"returnUpdates", Plain<&RootParameters::returnUpdates>},
    {"cimVersion", Plain<&RootParameters::cimVersion>},
};

struct RootRequest {
  String capabilities;
  // Empty unless advanced symbols are asked for.
  String cimVersion;
  // Advanced drawing infos and domainNamesOnly concern only the bundle, updates only the
  // description, while relationships counts in both.
  bool advancedSymbols = false, domainNamesOnly = false, updates = false, relationships = false;
};

RootRequest ReadRequest(ServiceCall& call) {
  RootParameters parameters;
  kRootParameters.Read(call.request.input, &parameters);
  const bool advanced = parameters.includeAdvancedSymbols;
  // A missing "forSqlite" compares unequal to true, so only an explicit true leaves the
  // relationships out on that account. The scope is tested before the deployment is asked; without
  // a current scope && stops there and the result is false.
  return {.capabilities = ResourceCapabilities(call.server, call.request.capabilities),
          .cimVersion = advanced ? VersionToJSON(VersionFromJSON(parameters.cimVersion)) : "",
          .advancedSymbols = advanced,
          .domainNamesOnly = parameters.returnDomainNames,
          .updates = parameters.returnUpdates,
          .relationships = Member<bool>(call.request.properties, "forSqlite") != true && RequestScope::Current() &&
                           !CurrentDeployment().publishing};
}

// Needs a description that QueryJSON has already filled: without "syncCapabilities" in it nothing
// is added. One table with a last edit time is enough for true; with no tables at all the value is
// false.
void AddDurableUrlSupport(const GraphicOrvane& service, IJSONObject* description) {
  const auto sync = Member<ComPtr<IJSONObject>>(description, "syncCapabilities");
  if (!sync || !service.settings.enableDurableUrl) return;
  const OrvaneLayers::View& layers = service.layers.GetDataObjectTables();
  (*sync)->Put("supportsDurableUrlForSyncModelNone", std::any_of(layers.begin(), layers.end(), [](const auto& entry) {
                 return HasLastEditTime(*entry.second);
               }));
}

void AddChangeTrackingInfo(const GraphicOrvane& service, IJSONObject* description) {
  NoteShownRows(service);
  const auto generations = MakeJSONArray();
  Moment newest = 0;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    if (!HasLastEditTime(*layer)) continue;
    // Rows from before the history have no moment from which changes could be told.
    const Moment generation = std::max(GetLastEditMoment(*layer), layer->source.table->Info()->historySince);
    // The greatest generation of all listed layers: a last edit at 500 with history since 800
    // counts as 800, and a second layer at 950 makes this 950.
    newest = std::max(newest, generation);
    const auto entry = MakeJSONObject();
    entry->Put(c_id, id);
    entry->Put("serverGen", generation);
    generations->Put(entry);
  }
  // With no table that has a last edit time, "changeTrackingInfo" is absent rather than empty, and
  // no generation is noted for the workspace.
  if (generations->Count() == 0) return;
  NoteToldGeneration(service.data.workspace, newest);
  const auto info = MakeJSONObject();
  info->Put("layerServerGens", generations);
  description->Put("changeTrackingInfo", info);
}

ComPtr<IJSONObject> Describe(GraphicOrvane& service, const RootRequest& request) {
  ComPtr<IJSONObject> description = MakeJSONObject();
  // Comes ahead of QueryJSON, which is handed the same service.info, and of Bundle, which takes
  // both extents from it.
  ReadExtents(service.info);
  QueryJSON(service.info, {request.capabilities, request.relationships, request.cimVersion}, description);
  AddDurableUrlSupport(service, description);
  if (request.updates) AddChangeTrackingInfo(service, description);
  description->Put("supportsUseEstimateForExceedsLimit", service.settings.useEstimateForExceedsLimit);
  return description;
}

// A null extent leaves its key out. The projection to WGS 84 is done on a local box.
void AddGeoExtent(IEnvelope* extent, std::string_view key, IJSONObject* resourceInfo) {
  if (!extent) return;
  Envelope box = extent->Box();
  box.Project(FindReference(kWgs84));
  AddJSONExtent(box, key, resourceInfo);
}

// The map service has one form of symbols, which is also the advanced one.
ComPtr<IJSONArray> AdvancedDrawingInfos(const GraphicOrvane& service, IJSONArray* mapLayers) {
  ComPtr<IJSONArray> infos = MakeJSONArray();
  ComPtr<IJSONObject> layer;
  for (int32_t i = 0; mapLayers->Get(i, &layer); ++i) {
    const int32_t id = Member<int32_t>(layer, c_id).value_or(-1);
    const auto drawing = Member<ComPtr<IJSONObject>>(layer, "drawingInfo");
    // A layer without a drawing is passed over, as is one whose id the service does not know; a
    // missing id becomes -1 and goes through the same test.
    if (!drawing || !service.layers.GetLayer(id)) continue;
    const auto info = MakeJSONObject();
    info->Put(c_id, id);
    info->Put("drawingInfo", *drawing);
    infos->Put(info);
  }
  return infos;
}

// A collection of the bundle, whose items are named by their ids.
ComPtr<IJSONObject> Collection(std::string_view name, IJSONArray* items) {
  const auto resources = MakeJSONArray();
  ComPtr<IJSONObject> item;
  // The items may be null: that is tested before Get, and the collection then has an empty
  // "resources".
  for (int32_t i = 0; items && items->Get(i, &item); ++i) {
    const auto resource = MakeJSONObject();
    resource->Put(c_name, Member<String>(item, c_id).value_or(""));
    resource->Put("contents", item);
    if (const auto catalogId = Member<String>(item, "catalogID")) resource->Put("catalogID", *catalogId);
    resources->Put(resource);
  }
  ComPtr<IJSONObject> collection = MakeJSONObject();
  collection->Put(c_name, name);
  collection->AddRaw("contents", "null");
  collection->Put("resources", resources);
  return collection;
}

ComPtr<IJSONObject> Bundle(const GraphicOrvane& service, const RootRequest& request, IJSONObject* description) {
  // Described once for two uses: the advanced drawing infos take only the layers, the "layers"
  // collection takes layers and tables.
  const auto [mapLayers, mapTables] = service.map.server->DescribeLayers();

  const auto info = MakeJSONObject();
  LogTrace("GraphicOrvane::AddGeoExtents", "Adding geo extents in geographic coordinate system (srid: 4326).");
  AddGeoExtent(service.info.fullExtent, "geoFullExtent", info);
  AddGeoExtent(service.info.initialExtent, "geoInitialExtent", info);
  if (request.advancedSymbols) info->Put("advancedDrawingInfos", AdvancedDrawingInfos(service, mapLayers));

  const auto resources = MakeJSONArray();
  const DescriptionOptions options = {request.capabilities, service.info.maxRecordCount, request.domainNamesOnly};
  resources->Put(Collection("layers", WriteLayersAndTables(service, mapLayers, mapTables, options)));
  // When relationships are not wanted the whole collection is absent, not empty. The writer fills
  // an object, so a temporary one receives the list and only its array goes into the bundle.
  if (request.relationships) {
    const auto list = MakeJSONObject();
    WriteServiceRelationships(service, list);
    resources->Put(Collection("relationships", ArrayIn(list, "relationships")));
  }

  ComPtr<IJSONObject> bundle = MakeJSONObject();
  bundle->Put("contents", description);
  bundle->Put(c_name, "Orvane");
  bundle->Put("resourceInfo", info);
  bundle->Put("resources", resources);
  return bundle;
}

}  // namespace

// The extern declaration in the header gives this const table external linkage, so a route table
// can name it. Being constinit, it is ready before any dynamic initialisation runs.
constinit const ParameterTable<RootParameters> kRootParameters = TableOf<kKeys>;

void HandleREST_RootResource(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_RootResource");
  SetOperationCategory(call, "root");
  const RootRequest request = ReadRequest(call);
  ComPtr<IJSONObject> document = Describe(call.server, request);
  // An absent property is not equal to false, so it gives the bundle as well.
  if (Member<bool>(call.request.properties, "aggregate") != false) document = Bundle(call.server, request, document);
  AnswerDocument(call.response, document);
  ApplyETag({}, call.response);
}

}  // namespace orvane
