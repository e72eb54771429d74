/*
 * Answers requests for the domains, contingent values and data elements of a service's layers. The
 * first two share one way of choosing layers, which passes over controllers; the third walks the
 * ids itself, as it describes controllers too. Domains and data elements are gathered layer by
 * layer in a JSON document, while contingent values come ready-made from the workspace. An id
 * without a layer fails the whole request.
 */
#include <algorithm>

#include "json/vocabulary.h"
#include "query/handlers.h"
#include "query/layer_ids.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "service/graphic_orvane.h"
#include "writers/domains.h"

namespace orvane {
namespace {

using Layers = std::vector<const GraphicFeatureLayer*>;

// Without "layers" the ids are those of GetDataObjectLayerIds. The result holds no null pointers,
// since an unknown id ends the request, but it is empty when the wanted ids are all controllers.
Layers FindWantedLayers(ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  const GraphicOrvane& service = call.server;
  LayersParameters parameters;
  kLayersParameters.Read(call.request.input, &parameters);
  Layers layers;
  for (const int32_t id : parameters.layers ? *parameters.layers : GetDataObjectLayerIds(service)) {
    if (service.layers.GetControllerLayer(id)) {
      LogTrace(reporter.Method(), "Skipping controller layerId = %ld .", id);
      continue;
    }
    layers.push_back(service.layers.GetLayer(id));
    if (!layers.back()) Fail(reporter.RefuseWithStatus(500, "Parser error: The layer doesn't exist."));
  }
  return layers;
}

// A data element names other datasets by the layers that show them.
DescribeOptions NamesOfService(const GraphicOrvane& service) {
  DescribeOptions options;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    options.layerOfClass.emplace(layer->source.table->Name(), id);
    options.layerOfDataset.emplace(layer->source.table->Id(), id);
  }
  for (const auto& [id, layer] : service.layers.controllers) options.layerOfDataset.emplace(layer.dataset->Id(), id);
  return options;
}

// Controllers are appended and then sorted in among the rest: data ids 0 and 3 with a controller 2
// give 0, 2, 3.
std::vector<int32_t> GetAllLayerIds(const GraphicOrvane& service) {
  std::vector<int32_t> ids = GetDataObjectLayerIds(service);
  for (const auto& [id, layer] : service.layers.controllers) ids.push_back(id);
  std::ranges::sort(ids);
  return ids;
}

void AddDataElement(int32_t id, IDataset* dataset, const Fields& published, DescribeOptions& options,
                    IJSONArray* list) {
  // `options` is shared by all the elements of one answer, so the names of the preceding layer
  // have to go first. A controller comes with no published fields and leaves the list empty.
  options.fields.clear();
  for (const Field& field : published) options.fields.push_back(field.name);
  const auto entry = MakeJSONObject(), element = MakeJSONObject();
  dataset->Describe(options, element);
  entry->Put(c_layerId, id);
  entry->Put("dataElement", element);
  list->Put(entry);
}

}  // namespace

void HandleREST_QueryDomainsOperation(ServiceCall& call) {
  constexpr char kQueryDomainsOperation[] = "GraphicOrvane::HandleREST_QueryDomainsOperation";
  const ServerAndRestLogReporter reporter(call, kQueryDomainsOperation);
  RequireFormat(call);
  const Layers layers = FindWantedLayers(call, reporter);
  // The refresh comes before any domain is read, so that a changed domain is told as it is now. A
  // service without a workspace goes on without it.
  if (IWorkspace* workspace = call.server.data.workspace) {
    const TimedLine timer(kLogEverything, kQueryDomainsOperation, LogCode::Trace, "Refreshing domains");
    workspace->Refresh();
  }

  const auto document = MakeJSONObject();
  const ComPtr<IJSONArray> domains = document->AddArray("domains");
  std::set<String> written;
  for (const GraphicFeatureLayer* layer : layers) {
    if (Failed(Guarded([&] { WriteDomains(*layer, written, domains); }))) {
      Fail(reporter.RefuseWithCause(Format("Domain serialization for layerId = %i failed.", layer->id)));
    }
  }
  AnswerDocument(call.response, document);
  // The tag is a hash of the body, so the answer has to be in place by now. A client that sent the
  // same tag gets no body.
  ApplyETag(RequestETag(call), call.response);
}

void HandleREST_QueryContingentValuesOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryContingentValuesOperation");
  RequireFormat(call, {"json", "pbf"});
  const Layers layers = FindWantedLayers(call, reporter);
  std::vector<LayerClass> classes;
  for (const GraphicFeatureLayer* layer : layers)
    classes.push_back({layer->id, layer->source.table->Name(), &layer->fields.published, layer->time.dates});

  IWorkspace* workspace = call.server.data.workspace;
  if (!workspace) Fail(E_POINTER);
  // The kind of value that comes back picks the content type, not the requested format: text goes
  // out as a document, anything else as PBF bytes.
  const Variant answer = workspace->QueryContingentValues(classes, ToLower(call.request.format));
  if (answer.IsText()) return AnswerDocument(call.response, String(answer.Text()));
  AnswerBytes(call.response, String(answer.Bytes()), kProtobufType);
}

void HandleREST_QueryDataElements(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryDataElements");
  LayersParameters parameters;
  kLayersParameters.Read(call.request.input, &parameters);

  const GraphicOrvane& service = call.server;
  DescribeOptions options = NamesOfService(service);
  const auto document = MakeJSONObject();
  const ComPtr<IJSONArray> elements = document->AddArray("layerDataElements");
  for (const int32_t id : parameters.layers ? *parameters.layers : GetAllLayerIds(service)) {
    if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id)) {
      AddDataElement(id, controller->dataset, {}, options, elements);
      continue;
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer) {
      Fail(reporter.RefuseWithStatus(
          400, "Parser error: Some parameters could not be recognized. Layer for layerId %d doesn't exist.", id));
    }
    options.dates = layer->time.dates;
    AddDataElement(id, layer->source.table, layer->fields.published, options, elements);
  }
  AnswerDocument(call.response, document);
  // The client's own tag is not passed on, so the body goes out even if the client has the same
  // one already.
  ApplyETag({}, call.response);
}

}  // namespace orvane
