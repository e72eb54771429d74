#include "rest/layer_resources.h"

#include "controllers/description.h"
#include "host/map_requests.h"
#include "json/vocabulary.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/resource_capabilities.h"
#include "service/graphic_orvane.h"
#include "writers/layer_lists.h"

// "returnAdvancedSymbols" changes nothing here: the map service has one form of symbols.
namespace orvane {

struct DescriptionParameters : LayerParameters {
  bool returnDomainNames = false, layersAndTablesSeparately = false;
};

namespace {

using Parameters = DescriptionParameters;

constexpr ParameterKey<Parameters> kCommonKeys[] = {{"returnDomainNames", Plain<&Parameters::returnDomainNames>}};
constexpr ParameterKey<Parameters> kUpdatesKey[] = {{"returnUpdates", Plain<&Parameters::returnUpdates>}};
constexpr ParameterKey<Parameters> kListKeys[] = {
    {"layersAndTablesSeparately", Plain<&Parameters::layersAndTablesSeparately>}};
constexpr auto kLayerKeys = Joined(kCommonKeys, kUpdatesKey);
constexpr auto kLayersKeys = Joined(kCommonKeys, kListKeys);

constexpr char kRelationships[] = "relationships";

DescriptionOptions OptionsOf(const GraphicOrvane& service, std::string_view capabilities,
                             const Parameters& parameters) {
  return {capabilities, service.info->maxRecordCount, parameters.returnDomainNames};
}

HRESULT WriteLayersResource(const GraphicOrvane& service, std::string_view hostCapabilities,
                            const Parameters& parameters, IJSONObject* document) {
  ComPtr<IJSONArray> layers, tables;
  RETURN_IF_FAILED(service.map.server->DescribeLayers(layers.Out(), tables.Out()));
  const String capabilities = ResourceCapabilities(service, hostCapabilities);
  const auto addList = [&](std::string_view key, IJSONArray* ofLayers, IJSONArray* ofTables) {
    ComPtr<IJSONArray> list;
    RETURN_IF_FAILED(
        WriteLayersAndTables(service, ofLayers, ofTables, OptionsOf(service, capabilities, parameters), list.Out()));
    return document->Add(key, list);
  };
  if (!parameters.layersAndTablesSeparately) return addList(c_layers, layers, tables);
  RETURN_IF_FAILED(addList(c_layers, layers, nullptr));
  return addList("tables", nullptr, tables);
}

HRESULT AnswerTagged(RestResponse& response, IJSONObject* document) {
  RETURN_IF_FAILED(AnswerDocument(response, document));
  return ApplyETag({}, response);
}

HRESULT AnswerController(ServiceCall& call, const OrvaneControllerLayer& layer) {
  ComPtr<IJSONObject> description;
  RETURN_IF_FAILED(call.server.map.server->DescribeLayer(layer.id, description.Out()));
  RETURN_IF_FAILED(
      WriteControllerInfo(layer, ResourceCapabilities(call.server, call.request.capabilities), description));
  return AnswerTagged(call.response, description);
}

HRESULT AnswerRelationships(ServiceCall& call, std::string_view method, bool includeAll) {
  const ServerAndRestLogReporter reporter(call, method);
  const auto document = MakeJSONObject();
  RETURN_IF_FAILED(WriteServiceRelationships(call.server, document, includeAll));
  return AnswerTagged(call.response, document);
}

void KeepIdsAndNames(IJSONObject* document) {
  const auto full = Member<ComPtr<IJSONArray>>(document, kRelationships).value_or(nullptr);
  const auto summaries = MakeJSONArray();
  ComPtr<IJSONObject> relationship;
  for (int32_t i = 0; full && full->Get(i, relationship.Out()) == S_OK; ++i) {
    const auto summary = MakeJSONObject();
    summary->Put(c_id, Member<int32_t>(relationship, c_id).value_or(-1));
    summary->Put(c_name, Member<String>(relationship, c_name).value_or(""));
    summaries->Put(summary);
  }
  document->Put(kRelationships, summaries);
}

}  // namespace

constinit const ParameterTable<DescriptionParameters> kLayersResourceParameters = TableOf<kLayersKeys>,
                                                      kLayerResourceParameters = TableOf<kLayerKeys>;

HRESULT HandleREST_LayersResource(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_LayersResource");
  SetOperationCategory(call, c_layers);
  Parameters parameters;
  RETURN_IF_FAILED(kLayersResourceParameters.Read(call.request.input, &parameters));
  const auto document = MakeJSONObject();
  RETURN_IF_FAILED(WriteLayersResource(call.server, call.request.capabilities, parameters, document));
  RETURN_IF_FAILED(AnswerDocument(call.response, document));
  return call.request.input.data() ? ApplyETag({}, call.response) : S_OK;
}

HRESULT HandleREST_LayerResource(ServiceCall& call) {
  Parameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kLayerResourceParameters, &parameters));
  if (parameters.returnUpdates) {
    // Unlike the description, these tell of the data.
    RETURN_IF_FAILED(AuthorizeOperation(call, "query"));
    call.server.Meter().category = "returnUpdates";
    return HandleMapLayer(call, *call.server.map.server, parameters);
  }
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_LayerResource");
  const GraphicOrvane& service = call.server;
  SetOperationCategory(call, "layer");
  GraphicFeatureLayer* layer = nullptr;
  const int32_t id = StringToLong(ResourceId(call, c_layers)).value_or(-1);
  if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id))
    return AnswerController(call, *controller);
  RETURN_IF_FAILED(GetDataTable(call, &layer));

  ComPtr<IJSONObject> ofMap, description;
  const String capabilities = ResourceCapabilities(service, *layer, call.request.capabilities);
  RETURN_IF_FAILED(service.map.server->DescribeLayer(layer->id, ofMap.Out()));
  RETURN_IF_FAILED(
      QueryJSONLayer(service, *layer, ofMap, OptionsOf(service, capabilities, parameters), description.Out()));
  RETURN_IF_FAILED(WriteMaxRecordCounts(service, *layer, description));
  return AnswerTagged(call.response, description);
}

HRESULT HandleREST_RelationshipsResource(ServiceCall& call) {
  return AnswerRelationships(call, "GraphicOrvane::HandleREST_RelationshipsResource", false);
}

HRESULT HandleREST_RelationshipsFor3DResource(ServiceCall& call) {
  return AnswerRelationships(call, "GraphicOrvane::HandleREST_RelationshipsFor3DResource", true);
}

HRESULT QueryResourceJSON(GraphicOrvane& service, std::string_view name, bool summary, std::string_view capabilities,
                          String* json) {
  if (!json) return E_POINTER;
  if (name.empty()) return S_FALSE;
  const auto document = MakeJSONObject();
  if (EqualNoCase(name, c_layers)) {
    // A caller in the same process may ask before the start.
    if (!service.map.server) return E_POINTER;
    service.Meter().category = c_layers;
    RETURN_IF_FAILED(WriteLayersResource(service, capabilities, {}, document));
  } else if (EqualNoCase(name, kRelationships)) {
    RETURN_IF_FAILED(WriteServiceRelationships(service, document));
    if (summary) KeepIdsAndNames(document);
  } else {
    return S_OK;
  }
  return document->ToText(json);
}

}  // namespace orvane
