/*
 * Answers the REST resources that describe a map service's layers, tables and relationships, and
 * gives the same lists as JSON text to callers in the process. A handler names its operation for
 * the log and the meter, reads its parameters, has the map server or a writer build a JSON
 * document, and hands that to the response before the entity tag is applied. The resource of a
 * single layer branches first: a request for updates goes to the map layer handler, and a
 * controller layer has a description of its own.
 */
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

// Derives from LayerParameters so that the object read for one layer can also be handed to
// HandleMapLayer when returnUpdates is set.
struct DescriptionParameters : LayerParameters {
  bool returnDomainNames = false, layersAndTablesSeparately = false;
};

namespace {

using Parameters = DescriptionParameters;

constexpr ParameterKey<Parameters> kCommonKeys[] = {{"returnDomainNames", Plain<&Parameters::returnDomainNames>}};
constexpr ParameterKey<Parameters> kUpdatesKey[] = {{"returnUpdates", Plain<&Parameters::returnUpdates>}};
constexpr ParameterKey<Parameters> kListKeys[] = {
    {"layersAndTablesSeparately", Plain<&Parameters::layersAndTablesSeparately>}};
// Each resource reads its own keys beside the common one: returnUpdates has a meaning for one
// layer only, and layersAndTablesSeparately for the list only.
constexpr auto kLayerKeys = Joined(kCommonKeys, kUpdatesKey);
constexpr auto kLayersKeys = Joined(kCommonKeys, kListKeys);

constexpr char kRelationships[] = "relationships";

// The capabilities are those that ResourceCapabilities has worked out, not the text that the host
// passed.
DescriptionOptions OptionsOf(const GraphicOrvane& service, std::string_view capabilities,
                             const Parameters& parameters) {
  return {capabilities, service.info.maxRecordCount, parameters.returnDomainNames};
}

ComPtr<IJSONObject> DescribeLayers(const GraphicOrvane& service, std::string_view hostCapabilities,
                                   const Parameters& parameters) {
  const auto [layers, tables] = service.map.server->DescribeLayers();
  const String capabilities = ResourceCapabilities(service, hostCapabilities);
  ComPtr<IJSONObject> document = MakeJSONObject();
  // Puts one list under the key, made of layers, tables or both; a null pointer stands for the
  // kind that is left out.
  const auto addList = [&](std::string_view key, IJSONArray* ofLayers, IJSONArray* ofTables) {
    document->Put(key, WriteLayersAndTables(service, ofLayers, ofTables, OptionsOf(service, capabilities, parameters)));
  };
  const bool areSeparate = parameters.layersAndTablesSeparately;
  // Without layersAndTablesSeparately the first list holds layers and tables together and there is
  // no "tables" key; with it the first list holds the layers and a second one the tables.
  addList(c_layers, layers, areSeparate ? nullptr : tables.Get());
  if (areSeparate) addList("tables", nullptr, tables);
  return document;
}

// The order matters: ApplyETag works on the response, so the document has to be in it by then.
void AnswerTagged(RestResponse& response, IJSONObject* document) {
  AnswerDocument(response, document);
  ApplyETag({}, response);
}

// WriteControllerInfo adds to the map server's own description in place. The capabilities are
// those of the whole service, since the overload for one layer needs a GraphicFeatureLayer.
void AnswerController(ServiceCall& call, const OrvaneControllerLayer& layer) {
  const ComPtr<IJSONObject> description = call.server.map.server->DescribeLayer(layer.id);
  WriteControllerInfo(layer, ResourceCapabilities(call.server, call.request.capabilities), description);
  AnswerTagged(call.response, description);
}

void AnswerRelationships(ServiceCall& call, std::string_view method, bool includeAll) {
  const ServerAndRestLogReporter reporter(call, method);
  const auto document = MakeJSONObject();
  WriteServiceRelationships(call.server, document, includeAll);
  AnswerTagged(call.response, document);
}

// Replaces the full relationships by entries of id and name. A missing id becomes -1 and a missing
// name an empty text, so each entry has both keys. Without an array in the document the loop does
// not run, and an empty list is put.
void KeepIdsAndNames(IJSONObject* document) {
  const auto full = ArrayIn(document, kRelationships);
  const auto summaries = MakeJSONArray();
  ComPtr<IJSONObject> relationship;
  for (int32_t i = 0; full && full->Get(i, &relationship); ++i) {
    const auto summary = MakeJSONObject();
    summary->Put(c_id, Member<int32_t>(relationship, c_id).value_or(-1));
    summary->Put(c_name, Member<String>(relationship, c_name).value_or(""));
    summaries->Put(summary);
  }
  document->Put(kRelationships, summaries);
}

}  // namespace

// The header's extern declarations give these constants external linkage, which const alone would
// deny them; constinit has them ready before any dynamic initialisation.
constinit const ParameterTable<DescriptionParameters> kLayersResourceParameters = TableOf<kLayersKeys>,
                                                      kLayerResourceParameters = TableOf<kLayerKeys>;

void HandleREST_LayersResource(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_LayersResource");
  SetOperationCategory(call, c_layers);
  Parameters parameters;
  kLayersResourceParameters.Read(call.request.input, &parameters);
  AnswerDocument(call.response, DescribeLayers(call.server, call.request.capabilities, parameters));
  // The test is for a null pointer, not for a length of zero: input without any data behind it is
  // answered without a tag.
  if (call.request.input.data()) ApplyETag({}, call.response);
}

void HandleREST_LayerResource(ServiceCall& call) {
  const auto parameters = ReadRequest(call, kLayerResourceParameters);
  if (parameters.returnUpdates) {
    // Unlike the description, these tell of the data.
    AuthorizeOperation(call, "query");
    // Set directly and not through SetOperationCategory, so "disableMetering" does not hold this
    // category back.
    call.server.Meter().category = "returnUpdates";
    return HandleMapLayer(call, *call.server.map.server, parameters);
  }
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_LayerResource");
  const GraphicOrvane& service = call.server;
  SetOperationCategory(call, "layer");
  // An unreadable id becomes -1 just for the search among controllers. If none is found,
  // GetDataTable reads the path again and refuses it with E_INVALID_RESOURCE_ID.
  const int32_t id = StringToLong(ResourceId(call, c_layers)).value_or(-1);
  if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id))
    return AnswerController(call, *controller);
  const GraphicFeatureLayer& layer = GetDataTable(call);

  const String capabilities = ResourceCapabilities(service, layer, call.request.capabilities);
  const ComPtr<IJSONObject> ofMap = service.map.server->DescribeLayer(layer.id);
  const ComPtr<IJSONObject> description =
      QueryJSONLayer(service, layer, ofMap, OptionsOf(service, capabilities, parameters));
  // Writes into the finished description, so it has to come before the answer is made from it.
  WriteMaxRecordCounts(service, layer, description);
  AnswerTagged(call.response, description);
}

void HandleREST_RelationshipsResource(ServiceCall& call) {
  AnswerRelationships(call, "GraphicOrvane::HandleREST_RelationshipsResource", false);
}

void HandleREST_RelationshipsFor3DResource(ServiceCall& call) {
  AnswerRelationships(call, "GraphicOrvane::HandleREST_RelationshipsFor3DResource", true);
}

// `summary` matters for relationships only. The list of layers is made with default parameters: no
// domain names, and tables in the same list as layers.
std::optional<String> QueryResourceJSON(GraphicOrvane& service, std::string_view name, bool summary,
                                        std::string_view capabilities) {
  ComPtr<IJSONObject> document;
  if (EqualNoCase(name, c_layers)) {
    // A caller in the same process may ask before the start.
    if (!service.map.server) Fail(E_POINTER);
    service.Meter().category = c_layers;
    document = DescribeLayers(service, capabilities, {});
  } else if (EqualNoCase(name, kRelationships)) {
    document = MakeJSONObject();
    WriteServiceRelationships(service, document);
    if (summary) KeepIdsAndNames(document);
  } else {
    return std::nullopt;
  }
  return document->ToText();
}

}  // namespace orvane
