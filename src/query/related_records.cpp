/*
 * Finds the records related to given objects of a source layer. The REST handler reads the
 * parameters, checks the relationship and turns both into a RelatedRecordsRequest.
 * QueryRelatedObjects_Internal then looks up the layers and the relationship itself, as it can
 * also be called without the handler, completes the query and runs it inside RunLayerRead. The
 * search and the making of the result share one snapshot.
 */
#include "query/related_records.h"

#include "geodatabase/snapshot.h"
#include "json/vocabulary.h"
#include "layer/fields.h"
#include "layer/relations.h"
#include "layer/time_fields.h"
#include "query/handlers.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "request/request_values.h"
#include "service/graphic_orvane.h"

namespace orvane {

struct RelatedRecordsParameters : RequestParameters, StateParameters, PageParameters, ShapeParameters {
  // Of the source layer.
  IdSet objectIds;
  // Stays -1 when the request names none, which CheckRelationship refuses like any negative id.
  int32_t relationshipId = -1;
  String definitionExpression, outFields;
  // Geometry is on by default here but off in RelatedRecordsRequest, so the handler has to pass
  // this value on.
  bool returnGeometry = true, returnCountOnly = false, groupBySourceOIDs = true, timeReferenceUnknownClient = false;
};

namespace {

constexpr ParameterKey<RelatedRecordsParameters> kOwnRelatedRecordsKeys[] = {
    {c_objectIds, Plain<&RelatedRecordsParameters::objectIds>},
    {"relationshipId", Plain<&RelatedRecordsParameters::relationshipId>},
    {"definitionExpression", Unchecked<&RelatedRecordsParameters::definitionExpression>},
    {"outFields", Listed<&RelatedRecordsParameters::outFields>},
    {"returnGeometry", Plain<&RelatedRecordsParameters::returnGeometry>},
    {"returnCountOnly", Plain<&RelatedRecordsParameters::returnCountOnly>},
    {"groupBySourceOIDs", Plain<&RelatedRecordsParameters::groupBySourceOIDs>},
    {"timeReferenceUnknownClient", Plain<&RelatedRecordsParameters::timeReferenceUnknownClient>},
};
// The names that only this operation knows are joined with the shared ones for state, paging,
// projection and shapes. A new field needs a key in one of these tables, or it keeps its default
// whatever the client sends.
constexpr auto kRelatedRecordsKeys =
    Joined(kOwnRelatedRecordsKeys, kStateKeys<RelatedRecordsParameters>, kPageKeys<RelatedRecordsParameters>,
           kProjectionKeys<RelatedRecordsParameters>, kShapeKeys<RelatedRecordsParameters>);

constexpr ReadMethod kQueryRelatedObjects{"GraphicOrvane::QueryRelatedObjects_Internal", "QueryRelatedObjects",
                                          LogCode::QueryRelatedObjectsBegin, LogCode::QueryRelatedObjectsEnd, kLogStep};

// `relation` may be null.
const GraphicFeatureLayer& FindRelatedLayer(const GraphicOrvane& service, const RelateInfo* relation) {
  // A null relation is looked up as -1, an id that no layer may have: callers dereference the
  // relation once this function has returned.
  const int32_t id = relation ? relation->relatedId : -1;
  const GraphicFeatureLayer* related = service.layers.GetLayer(id);
  if (!related) Fail(RefuseArgument(service, Msg::InvalidTargetLayerId, id, kQueryRelatedObjects.name));
  return *related;
}

// The order decides which message the client sees. On a layer with relationships 0 and 1, -1 is
// refused as an invalid id and 99 as a relationship that does not exist. Only then is the related
// layer looked up, and its time reference checked against what the client says it can handle.
void CheckRelationship(ServiceCall& call, const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& source,
                       const RelatedRecordsParameters& parameters) {
  const int32_t id = parameters.relationshipId;
  if (id < 0) Fail(RefuseRequest(E_FAIL, MessageFormat(Msg::InvalidRelationshipId)));
  const RelateInfo* relation = FindRelateInfo(source, id);
  if (!relation) Fail(RefuseRequest(E_FAIL, Message(Msg::NoSuchRelationship, id)));
  RequireKnownTimeReference(reporter, FindRelatedLayer(call.server, relation), parameters.timeReferenceUnknownClient);
}

// The record limit and the time reference of a native answer are left out here, because
// QueryRelatedObjects_Internal sets them for every kind of caller.
RelatedQuery RelatedQueryOf(const RelatedRecordsParameters& parameters) {
  RelatedQuery query{RequestOfCaller(parameters.gdbVersion, parameters.historicMoment)};
  query.objectIds = parameters.objectIds;
  query.definitionExpression = parameters.definitionExpression;
  query.outFields = parameters.outFields;
  query.orderByFields = parameters.orderByFields;
  query.outputReference = parameters.outSR;
  query.datumTransformation = parameters.datumTransformation;
  query.returnCountOnly = parameters.returnCountOnly;
  // Only values above 0 are taken over. An offset of 0 or a count of 0 leaves the query's own
  // defaults in place.
  if (parameters.Offset() > 0) query.resultOffset = parameters.Offset();
  if (parameters.Count() > 0) query.resultRecordCount = parameters.Count();
  query.options.shapes = parameters;
  return query;
}

}  // namespace

// With constinit the table is ready before any dynamic initialization, so no other static object
// can meet it half made.
constinit const ParameterTable<RelatedRecordsParameters> kRelatedRecordsParameters = TableOf<kRelatedRecordsKeys>;

ServiceData QueryRelatedObjects_Internal(GraphicOrvane& service, RelatedRecordsRequest request,
                                         const ServiceDataOptions& options) {
  if (!service.layers.GetLayer(request.sourceLayerId)) {
    Fail(RefuseArgument(service, Msg::InvalidSourceLayerId, request.sourceLayerId, kQueryRelatedObjects.name));
  }
  // The request was taken by value, so completing its query through this reference leaves the
  // caller's object as it was.
  RelatedQuery& query = request.query;
  const auto read = [&](const GraphicFeatureLayer& source) {
    // The pairs and their rows are found by several searches.
    Snapshot snapshot;
    // Has to come before the first search, so that pairs and rows show the same state of the data.
    // The snapshot object lives until the lambda returns, past the making of the result.
    snapshot.Take(service.data.workspace);
    const RelateInfo* relation = FindRelateInfo(source, request.relationshipId);
    const GraphicFeatureLayer& related = FindRelatedLayer(service, relation);
    // The names are those of the related layer, not of the source. In this function returnGeometry
    // acts only through this list.
    query.outFields = GetSubFieldsList(related, query.outFields, request.returnGeometry);
    // Replaces whatever limit the caller has put into the query.
    query.options.maxRecordCount = GetMaxRecordCount(service);
    // A reference to the pointer, so that the assignment below changes the query's own time
    // reference. Answers that are not native keep the one already set.
    ITimeReference*& zone = query.options.timeReference;
    if (options.IsNative()) zone = ZoneOfNativeAnswer(related, zone);
    return CreateRelatedRecordsData(service, related, QueryRelatedObjects(source, *relation, related, query),
                                    {query.options.shapes, request.groupBySourceOIDs, query.returnCountOnly}, options);
  };
  return RunLayerRead(service, kQueryRelatedObjects, request.sourceLayerId, query, read);
}

void HandleREST_QueryRelatedRecordsOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryRelatedRecordsOperation");
  RefuseAmf(call, reporter);
  RequireFormat(call);
  RelatedRecordsParameters parameters;
  kRelatedRecordsParameters.Read(call.request.input, &parameters);
  const GraphicFeatureLayer& source = GetDataTable(call);
  CheckRelationship(call, reporter, source, parameters);

  ServiceDataOptions options;
  // The answer is taken from embeddedData below, so the result must be JSON text and not native
  // objects.
  options.format = "json";
  ServiceData result = AnsweringFailure(reporter, "Unable to perform queryRelatedRecords operation.", [&] {
    return QueryRelatedObjects_Internal(
        call.server, {source.id, parameters.relationshipId, RelatedQueryOf(parameters), parameters.returnGeometry},
        options);
  });
  AnswerDocument(call.response, std::move(result.embeddedData));
  // The body must already be in the response, as the tag is made from no other argument.
  ApplyETag(RequestETag(call), call.response);
}

}  // namespace orvane
