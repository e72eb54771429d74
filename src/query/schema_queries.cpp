#include "query/schema_queries.h"

#include <algorithm>

#include "json/vocabulary.h"
#include "query/layer_ids.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "service/graphic_orvane.h"
#include "writers/domains.h"

namespace orvane {
namespace {

using Layers = std::vector<const GraphicFeatureLayer*>;

HRESULT FindWantedLayers(ServiceCall& call, const ServerAndRestLogReporter& reporter, Layers* layers) {
  const GraphicOrvane& service = call.server;
  LayersParameters parameters;
  RETURN_IF_FAILED(kLayersParameters.Read(call.request.input, &parameters));
  for (const int32_t id : parameters.layers ? *parameters.layers : GetDataObjectLayerIds(service)) {
    if (service.layers.GetControllerLayer(id)) {
      LogTrace(reporter.Method(), "Skipping controller layerId = %ld .", id);
      continue;
    }
    layers->push_back(service.layers.GetLayer(id));
    if (!layers->back()) return reporter.RefuseWithStatus(500, "Parser error: The layer doesn't exist.");
  }
  return S_OK;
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

std::vector<int32_t> GetAllLayerIds(const GraphicOrvane& service) {
  std::vector<int32_t> ids = GetDataObjectLayerIds(service);
  for (const auto& [id, layer] : service.layers.controllers) ids.push_back(id);
  std::ranges::sort(ids);
  return ids;
}

HRESULT AddDataElement(int32_t id, IDataset* dataset, const Fields& published, DescribeOptions& options,
                       IJSONArray* list) {
  options.fields.clear();
  for (const Field& field : published) options.fields.push_back(field.name);
  ComPtr<IJSONObject> entry, element;
  RETURN_IF_FAILED(list->AddObject(entry.Out()));
  RETURN_IF_FAILED(entry->Add(c_layerId, id));
  RETURN_IF_FAILED(entry->AddObject("dataElement", element.Out()));
  return dataset->Describe(options, element);
}

}  // namespace

HRESULT HandleREST_QueryDomainsOperation(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_QueryDomainsOperation";
  const ServerAndRestLogReporter reporter(call, kMethod);
  RETURN_IF_FAILED(RequireFormat(call));
  Layers layers;
  RETURN_IF_FAILED(FindWantedLayers(call, reporter, &layers));
  if (IWorkspace* workspace = call.server.data.workspace) {
    const TimedLine timer(kLogEverything, kMethod, LogCode::Trace, "Refreshing domains");
    RETURN_IF_FAILED(workspace->Refresh());
  }

  const auto document = MakeJSONObject();
  ComPtr<IJSONArray> domains;
  RETURN_IF_FAILED(document->AddArray("domains", domains.Out()));
  std::set<String> written;
  for (const GraphicFeatureLayer* layer : layers) {
    if (Failed(WriteDomains(*layer, &written, domains))) {
      return reporter.RefuseWithCause(Format("Domain serialization for layerId = %i failed.", layer->id));
    }
  }
  if (Failed(AnswerDocument(call.response, document))) return reporter.RefuseWithCause("Failed to serialize domains.");
  return ApplyETag(RequestETag(call), call.response);
}

HRESULT HandleREST_QueryContingentValuesOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryContingentValuesOperation");
  RETURN_IF_FAILED(RequireFormat(call, {"json", "pbf"}));
  Layers layers;
  RETURN_IF_FAILED(FindWantedLayers(call, reporter, &layers));
  std::vector<LayerClass> classes;
  for (const GraphicFeatureLayer* layer : layers)
    classes.push_back({layer->id, layer->source.table->Name(), &layer->fields.published});

  IWorkspace* workspace = call.server.data.workspace;
  if (!workspace) return E_POINTER;
  Variant answer;
  RETURN_IF_FAILED(workspace->QueryContingentValues(classes, ToLower(call.request.format), &answer));
  if (answer.IsText()) return AnswerDocument(call.response, String(answer.Text()));
  AnswerBytes(call.response, String(answer.Bytes()), kProtobufType);
  return S_OK;
}

HRESULT HandleREST_QueryDataElements(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryDataElements");
  LayersParameters parameters;
  RETURN_IF_FAILED(kLayersParameters.Read(call.request.input, &parameters));

  const GraphicOrvane& service = call.server;
  DescribeOptions options = NamesOfService(service);
  const auto document = MakeJSONObject();
  ComPtr<IJSONArray> elements;
  RETURN_IF_FAILED(document->AddArray("layerDataElements", elements.Out()));
  for (const int32_t id : parameters.layers ? *parameters.layers : GetAllLayerIds(service)) {
    if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id)) {
      RETURN_IF_FAILED(AddDataElement(id, controller->dataset, {}, options, elements));
      continue;
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer) {
      return reporter.RefuseWithStatus(
          400, "Parser error: Some parameters could not be recognized. Layer for layerId %d doesn't exist.", id);
    }
    RETURN_IF_FAILED(AddDataElement(id, layer->source.table, layer->fields.published, options, elements));
  }
  RETURN_IF_FAILED(AnswerDocument(call.response, document));
  return ApplyETag({}, call.response);
}

}  // namespace orvane
