#include "query/related_records.h"

#include "json/vocabulary.h"
#include "layer/fields.h"
#include "layer/relations.h"
#include "query/layer_read.h"
#include "query/request_checks.h"
#include "query/request_options.h"
#include "request/answers.h"
#include "request/request_values.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"

namespace orvane {

struct RelatedRecordsParameters : RequestParameters, StateParameters, PageParameters, ShapeParameters {
  // Of the source layer.
  IdSet objectIds;
  int32_t relationshipId = -1;
  String definitionExpression, outFields;
  bool returnGeometry = true, returnCountOnly = false, groupBySourceOIDs = true, timeReferenceUnknownClient = false;
  // Not from the request.
  ComPtr<ITimeReference> timeReference = ClientTimeReference();
};

namespace {

using Parameters = RelatedRecordsParameters;

constexpr ParameterKey<Parameters> kOwnKeys[] = {
    {c_objectIds, Plain<&Parameters::objectIds>},
    {"relationshipId", Plain<&Parameters::relationshipId>},
    {"definitionExpression", Unchecked<&Parameters::definitionExpression>},
    {"outFields", Listed<&Parameters::outFields>},
    {"returnGeometry", Plain<&Parameters::returnGeometry>},
    {"returnCountOnly", Plain<&Parameters::returnCountOnly>},
    {"groupBySourceOIDs", Plain<&Parameters::groupBySourceOIDs>},
    {"timeReferenceUnknownClient", Plain<&Parameters::timeReferenceUnknownClient>},
};
constexpr auto kKeys = Joined(kOwnKeys, kStateKeys<Parameters>, kPageKeys<Parameters>, kProjectionKeys<Parameters>,
                              kShapeKeys<Parameters>);

constexpr ReadMethod kQueryRelatedObjects{"GraphicOrvane::QueryRelatedObjects_Internal", "QueryRelatedObjects",
                                          LogCode::QueryRelatedObjectsBegin, LogCode::QueryRelatedObjectsEnd, kLogStep};

// `relation` may be null.
HRESULT FindRelatedLayer(const GraphicOrvane& service, const RelateInfo* relation,
                         const GraphicFeatureLayer** related) {
  const int32_t id = relation ? relation->relatedId : -1;
  *related = service.layers.GetLayer(id);
  return *related ? S_OK : RefuseArgument(service, Msg::InvalidTargetLayerId, id, kQueryRelatedObjects.name);
}

// The shape comes when it is asked for either way: by its flag, or by its name among the fields.
HRESULT ExpandOutFields(const GraphicFeatureLayer& related, bool returnGeometry, String* outFields) {
  std::vector<String> names = Split(*outFields, ",");
  const auto isShape = [&](const String& name) { return EqualNoCase(name, related.geometry.geometryFieldName); };
  const bool namesShape = std::erase_if(names, isShape) > 0;
  return GetSubFieldsList(related, Join(names, ","), returnGeometry || namesShape, outFields);
}

HRESULT CheckRelationship(ServiceCall& call, const ServerAndRestLogReporter& reporter,
                          const GraphicFeatureLayer& source, const Parameters& parameters) {
  const int32_t id = parameters.relationshipId;
  if (id < 0) return reporter.RefuseWithStatus(E_FAIL, Msg::InvalidRelationshipId);
  const RelateInfo* relation = FindRelateInfo(source, id);
  if (!relation) return reporter.RefuseWithStatus(E_FAIL, Msg::NoSuchRelationship, id);
  const GraphicFeatureLayer* related = nullptr;
  RETURN_IF_FAILED(FindRelatedLayer(call.server, relation, &related));
  return RequireKnownTimeReference(reporter, *related, parameters.timeReferenceUnknownClient);
}

RelatedQuery RelatedQueryOf(const Parameters& parameters) {
  RelatedQuery query{RequestOfCaller(parameters.gdbVersion, parameters.historicMoment)};
  query.objectIds = parameters.objectIds;
  query.definitionExpression = parameters.definitionExpression;
  query.outFields = parameters.outFields;
  query.orderByFields = parameters.orderByFields;
  query.outputReference = parameters.outSR;
  query.datumTransformation = parameters.datumTransformation;
  query.returnCountOnly = parameters.returnCountOnly;
  if (parameters.Offset() > 0) query.resultOffset = parameters.Offset();
  if (parameters.Count() > 0) query.resultRecordCount = parameters.Count();
  query.options = DataObjectOptionsOf(parameters);
  query.options.timeReference = parameters.timeReference;
  return query;
}

}  // namespace

constinit const ParameterTable<RelatedRecordsParameters> kRelatedRecordsParameters = TableOf<kKeys>;

HRESULT QueryRelatedObjects_Internal(GraphicOrvane& service, RelatedRecordsRequest request, ResultForm form,
                                     ServiceData* result) {
  if (!service.layers.GetLayer(request.sourceLayerId)) {
    return RefuseArgument(service, Msg::InvalidSourceLayerId, request.sourceLayerId, kQueryRelatedObjects.name);
  }
  RelatedQuery& query = request.query;
  return RunLayerRead(service, kQueryRelatedObjects, request.sourceLayerId, query, [&](GraphicFeatureLayer& source) {
    const RelateInfo* relation = FindRelateInfo(source, request.relationshipId);
    const GraphicFeatureLayer* related = nullptr;
    RETURN_IF_FAILED(FindRelatedLayer(service, relation, &related));
    RETURN_IF_FAILED(ExpandOutFields(*related, request.returnGeometry, &query.outFields));
    RETURN_IF_FAILED(GetMaxRecordCount(service, &query.options.maxRecordCount));
    DataObjectGroups groups;
    RETURN_IF_FAILED(QueryRelatedObjects(source, *relation, *related, query, &groups, &form.exceededTransferLimit));
    form.returnCountOnly = query.returnCountOnly;
    return CreateRelatedRecordsData(service, *related, std::move(groups), request.groupBySourceOIDs, form, result);
  });
}

HRESULT HandleREST_QueryRelatedRecordsOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryRelatedRecordsOperation");
  RETURN_IF_FAILED(RefuseAmf(call, reporter));
  RETURN_IF_FAILED(RequireFormat(call));
  Parameters parameters;
  GraphicFeatureLayer* source = nullptr;
  RETURN_IF_FAILED(kRelatedRecordsParameters.Read(call.request.input, &parameters));
  RETURN_IF_FAILED(GetDataTable(call, &source));
  RETURN_IF_FAILED(CheckRelationship(call, reporter, *source, parameters));

  RelatedRecordsRequest request{source->id, parameters.relationshipId, RelatedQueryOf(parameters),
                                parameters.returnGeometry};
  ServiceDataOptions options;
  options.format = "json";
  ResultForm form{options, FeatureOptionsOf(parameters)};
  form.features.datumTransformation = parameters.datumTransformation;
  ServiceData result;
  const HRESULT queried = QueryRelatedObjects_Internal(call.server, std::move(request), std::move(form), &result);
  if (Failed(queried)) return RefuseFailedRead(reporter, queried, "Unable to perform queryRelatedRecords operation.");
  RETURN_IF_FAILED(AnswerDocument(call.response, std::move(result.embeddedData)));
  return ApplyETag(RequestETag(call), call.response);
}

}  // namespace orvane
