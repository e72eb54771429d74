/*
 * Answers queries of one layer with its features, ids, count or extent. The handlers read the
 * parameters, pass requests for computed rows on, and find the layer; RunQuery then turns the
 * parameters into a LayerQuery and picks the kind of answer. The reads go through Read, which adds
 * timing, the version check and the REST form of a failure. A query of a published layer also
 * takes a snapshot and tries the cache first, while a dynamic layer does neither and adds its own
 * definition.
 */
#include "geodatabase/objects3d.h"
#include "geodatabase/snapshot.h"
#include "host/map_requests.h"
#include "json/in_place.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/fields.h"
#include "layer/queries.h"
#include "layer/query_preparation.h"
#include "layer/versioned_table.h"
#include "layer/versioning.h"
#include "map/client_filter.h"
#include "map/operations.h"
#include "module/results.h"
#include "query/handlers.h"
#include "query/layer_read.h"
#include "query/quantization.h"
#include "query/query_cache.h"
#include "request/answers.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kQueryFailed[] = "Unable to perform query operation.";

// A request that has been read and has found its layer.
struct QueryRequest {
  // Everything here is a reference or a view, so the request must not outlive the handler whose
  // locals it was built from.
  GraphicOrvane& service;
  const ServerAndRestLogReporter& reporter;
  const GraphicFeatureLayer& layer;
  const QueryParameters& parameters;
  ResultFormat format;
  // Of a dynamic layer; it holds beside the layer's own.
  std::string_view definition = {};
};

void CheckCombinations(const QueryRequest& request) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  RequireKnownTimeReference(reporter, layer, parameters.timeReferenceUnknownClient);
  // The checks below are about shapes, so a request without geometry passes them.
  if (!parameters.returnGeometry) return;
  // Either one alone is accepted; only true curves together with a quantization in "edit" mode are
  // refused.
  if (parameters.returnTrueCurves &&
      EqualNoCase(Member<String>(parameters.quantizationParameters, "mode").value_or(""), "edit")) {
    Fail(reporter.RefuseWithStatus(400, Msg::QueryCombinationNotSupported,
                                   "returnTrueCurves, quantization{ mode: edit }"));
  }
  const GeometryType type = layer.geometry.geometryType;
  // PBF with the default encoding cannot carry multipatches here; another featureEncoding or
  // another format gets past this check.
  if (type == GeometryType::MultiPatch && format == ResultFormat::Pbf &&
      parameters.featureEncoding == FeatureEncoding::Default) {
    Fail(reporter.RefuseWithStatus(400, Msg::NotSupportedForGeometryType, "featureEncoding", "kelvoDefault",
                                   TypeText(type)));
  }
}

// A filter with a positive count gives that count, so a page of 50 rows has the limit 50;
// otherwise the map service's limit for the result type applies, with the factor of the request.
int32_t GetLimit(const QueryRequest& request, const QueryFilter& filter) {
  const QueryParameters& parameters = request.parameters;
  return GetRecordLimit(request.layer, filter, parameters.resultType, parameters.maxRecordCountFactor);
}

QueryFilter ReadQueryFilter(const QueryRequest& request) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  // The filter is still to be built and needs this limit for its setup, so an empty one stands in
  // to get the map service's own.
  const int32_t largestPage = GetLimit(request, {});
  const bool isGeoJson = format == ResultFormat::GeoJson;
  QueryFilter filter;
  const HRESULT read =
      GuardedOut(&filter, [&] { return SetupQueryFilter(request.parameters, isGeoJson, request.layer, largestPage); });
  // Only under the standard SQL format does bad SQL get this short answer; otherwise the failure
  // is thrown on with its own code.
  if (read == E_INVALID_SQL && parameters.sqlFormat == SqlFormat::Standard) {
    Fail(reporter.RefuseWithCause("Invalid query"));
  }
  // An unknown field comes as E_FAIL, which the host would take for a fault of the service.
  ThrowIfFailed(read == E_FAIL ? E_INVALIDARG : read);
  return filter;
}

// Needs the filter to have been read, because the output reference is taken from it. A table has
// no shapes to project and passes at once.
void CheckReferences(const QueryRequest& request, ISpatialReference* output) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  if (layer.IsTable()) return;
  // The unknown reference was asked for by name, and GeoJSON has no word for it.
  const bool isUnknown = !parameters.outSR && IsGiven(parameters.input, c_outSR);
  // For GeoJSON the reference must be usable and have EPSG as its authority; other formats take
  // any reference past this test.
  const bool isNamed = !isUnknown && IsUsable(output) && EqualNoCase(output->Authority(), "EPSG");
  if (format == ResultFormat::GeoJson && !isNamed) {
    Fail(reporter.RefuseWithStatus(400, "The provided output spatial reference is not supported with geoJSON format."));
  }
  // The transformation asked for must lead from the layer's reference to that of the output, else
  // it could not be applied.
  if (parameters.datumTransformation &&
      !Joins(parameters.datumTransformation, layer.geometry.spatialReference, output, nullptr)) {
    Fail(reporter.RefuseWithStatus(400, "Invalid DatumTransformation."));
  }
}

// The combinations are checked before the filter is read, so a request that is refused for them
// never gets its SQL looked at. The version and moment go in first, together with the user of this
// thread.
LayerQuery BuildQuery(const QueryRequest& request) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  CheckCombinations(request);
  LayerQuery query{RequestOfCaller(parameters.gdbVersion, parameters.historicMoment)};
  query.definitionExpression = definition;
  query.filter = ReadQueryFilter(request);
  CheckReferences(request, query.filter.outputReference);
  // A moment of 0 or later was asked for, a negative one means none. On a layer without an archive
  // this is only logged, and the query goes on.
  if (parameters.historicMoment >= 0 && !IsArchived(layer)) {
    LogTrace(reporter.Method(),
             "The historic moment parameter was ignored because the layer table does not support queries with historic "
             "moment.");
  }
  query.datumTransformation = parameters.datumTransformation;
  return query;
}

// The order of the two wrappers matters: RunLayerRead, inside, logs the failure of the work and
// throws it again, and AnsweringFailure, outside, turns it into the REST answer with the words of
// `failure`. Failures to find the layer or the version arise inside too and are answered the same
// way.
template <class Work>
auto Read(const QueryRequest& request, const ReadMethod& method, const LayerQuery& query, std::string_view failure,
          Work&& read) {
  return AnsweringFailure(request.reporter, failure,
                          [&] { return RunLayerRead(request.service, method, request.layer.id, query, read); });
}

// The flag for an exceeded limit comes with the ids from the same read, so the two always belong
// together.
QueryAnswer AnswerIds(const QueryRequest& request, const LayerQuery& query) {
  const IdPage page = Read(request, kQueryIDs, query, kQueryFailed,
                           [&](const GraphicFeatureLayer& layer) { return QueryIDs(layer, query); });
  return CreateIdsResponse(request.service, request.format, request.layer, page.ids, page.exceeded);
}

QueryAnswer AnswerExtent(const QueryRequest& request, const LayerQuery& query) {
  // Whether this holds a value decides two things: QueryExtent gets a null pointer when no count
  // was asked for, and the answer then goes out without one.
  std::optional<int64_t> count;
  if (request.parameters.returnCountOnly) count = 0;
  const Envelope extent =
      Read(request, kQueryExtent, query, "Query with extent request failed.",
           [&](const GraphicFeatureLayer& layer) { return QueryExtent(layer, query, count ? &*count : nullptr); });
  return CreateExtentResponse(request.service, request.format, extent, count);
}

// Takes the query by value, since it replaces the field list for the count alone.
QueryAnswer AnswerCount(const QueryRequest& request, LayerQuery query) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  query.filter.subFields = "*";
  if (parameters.returnDistinctValues) {
    // "a,b" is refused for having two fields, and "*" because it is one entry that stands for all
    // of them.
    if (SplitFieldList(parameters.outFields).size() != 1 || Trim(parameters.outFields) == "*") {
      Fail(reporter.RefuseWithText(400, "Invalid Query.",
                                   {.details = {"Distinct values are counted of one field in 'outFields'."}}));
    }
    // Without the shape, which would make nearly every row a value of its own.
    query.filter.subFields = GetSubFieldsList(layer, parameters.outFields, false);
  }
  const int64_t count = Read(request, kGetCount, query, "Query with count request failed.",
                             [&](const GraphicFeatureLayer& counted) { return GetCount(counted, query); });
  return CreateCountResponse(service, format, count);
}

// Translates the request's parameters into what the writers of features understand. The limit, the
// quantization and the object class are not known yet; WriteFeatures and AskForAssetMaps fill them
// in.
FeatureOptions OptionsOf(const QueryParameters& parameters) {
  FeatureOptions options{.shapes = parameters};
  options.returnGeometry = parameters.returnGeometry;
  if (!parameters.returnGeometry) options.shapes.multipatchOption = MultipatchOption::XyFootprint;
  // Asking for 3D object formats turns z on, even if the request left returnZ out.
  if (!parameters.formatOf3DObjects.empty()) options.shapes.returnZ = true;
  options.compactShapes = parameters.featureEncoding == FeatureEncoding::CompressedShapeBuffer;
  options.returnCentroid = parameters.returnCentroid;
  options.returnEnvelope = parameters.returnEnvelope;
  // Ends up false in just one case: a tile query that did not ask for returnExceededLimitFeatures.
  options.returnFeaturesIfExceededFlagSet =
      parameters.returnExceededLimitFeatures || parameters.resultType != kTileResult;
  return options;
}

// Asset maps name their features by global id, so that comes along with them.
void AskForAssetMaps(const QueryRequest& request, LayerQuery& query, FeatureOptions& options) {
  const GraphicFeatureLayer& layer = request.layer;
  if (!Is3DObjectClass(layer.source.table)) return;
  String& fields = query.filter.subFields;
  const String& globalId = layer.fields.globalIdPropName;
  // An empty list or "*" is left alone; only a list that names fields can lack the global id.
  const bool lacksGlobalId = !fields.empty() && fields != "*" && !IsInSubFields(fields, globalId);
  // Under distinct the id must stay out, since it differs from row to row and would make every row
  // distinct.
  if (lacksGlobalId && !options.shapes.formatOf3DObjects.empty() && !query.filter.distinct)
    fields += "," + QuoteName(globalId);
  // Opened in the version and moment of the query, so that the assets match the rows.
  options.objectClass =
      GetTableInVersionAndMoment(layer, request.reporter.Method(), query.gdbVersion, query.historicMoment);
}

// Changes the query on the way to the cursor: fields, transformation and count must all be settled
// before QueryCursor runs. The filter is used again for writing the answer, so later changes would
// no longer fit the rows.
QueryAnswer WriteFeatures(const QueryRequest& request, LayerQuery& query) {
  const auto& [service, reporter, layer, parameters, format, definition] = request;
  QueryTimer timer;
  QueryFilter& filter = query.filter;
  FeatureOptions options = OptionsOf(parameters);
  AskForAssetMaps(request, query, options);
  // The grid's extent is projected as the shapes are.
  if (parameters.quantizationParameters) {
    // Must come before ReadQuantization, which gets the same filter and relies on the
    // transformation set here.
    SetupGeoTransformation(layer, PreferReference::OfOutput, parameters.datumTransformation, filter);
    options.quantization = ReadQuantization(layer, parameters.quantizationParameters, filter);
  }
  if (options.returnCentroid && !SupportsReturningGeometryCentroid(layer)) {
    Fail(LogAndRefuse(E_CENTROID_NOT_SUPPORTED, kWriteFeatures, Msg::CentroidNotSupported));
  }
  // Taken before the count is overwritten below. With a page of 100 both are 100; without a page,
  // an ordered query gets the service's limit as its count.
  options.resultLimit = GetLimit(request, filter);
  // A store that knows the limit keeps the first rows of an order instead of sorting them all.
  if (!filter.orderBy.empty()) filter.count = options.resultLimit;

  timer.StartSearch();
  const ComPtr<ICursor> cursor = QueryCursor(layer, query);
  // Replaces the search's timer, which ends that phase; the time from here on counts as preparing
  // the response.
  timer.StartAnswer();
  return CreateFeaturesResponse(service, format, layer, cursor, filter, std::move(options));
}

QueryAnswer AnswerFeatures(const QueryRequest& request, LayerQuery query) {
  const GraphicFeatureLayer& layer = request.layer;
  // Refused before the read begins, so no search is timed or logged for it. Tables pass, having no
  // geometry type to object to.
  if (request.parameters.returnEnvelope && !layer.IsTable() && !SupportsReturningGeometryEnvelope(layer)) {
    const String invalid = "'returnEnvelope' parameter is invalid.";
    const String reason = Message(Msg::EnvelopeOfPointsNotSupported);
    Fail(request.reporter.RefuseWithText(400, invalid + " " + reason, {.details = {invalid, reason}}));
  }
  // The lambda ignores the layer it is handed, because Read looked it up by the id of
  // request.layer. WriteFeatures alters this function's own copy of the query, but not the version
  // and moment that Read has used by then.
  return Read(request, kQuery, query, kQueryFailed,
              [&](const GraphicFeatureLayer&) { return WriteFeatures(request, query); });
}

// A count beats ids, ids beat the extent, and the extent takes the count along.
QueryAnswer RunQuery(const QueryRequest& request) {
  const QueryParameters& parameters = request.parameters;
  LayerQuery query = BuildQuery(request);
  // With all three flags set, the ids give way to the count, and the extent is tested next, so the
  // answer is the extent with its count.
  if (parameters.returnIdsOnly && !parameters.returnCountOnly) return AnswerIds(request, query);
  if (parameters.returnExtentOnly) return AnswerExtent(request, query);
  if (parameters.returnCountOnly) return AnswerCount(request, std::move(query));
  return AnswerFeatures(request, std::move(query));
}

// Shared by the plain and the 3D query, which differ only in the method name that the log shows.
// Failures of parsing and reading are kept in `input` and `read` at first, so that a wrong format
// is refused before they are reported.
void HandleREST_LayerQuery(ServiceCall& call, std::string_view method) {
  const ComPtr<IJSONObject> input = TryParseJSONInPlace(call.request.input);
  QueryParameters parameters;
  // S_FALSE marks input that could not be parsed: it is not S_OK, so the untouched parameters are
  // not tested for computed rows.
  const HRESULT read = input ? Guarded([&] { kQueryParameters.Read(input, &parameters); }) : S_FALSE;
  // Before the query's lines in the log, and without its tag and its cache.
  if (read == S_OK && AsksForComputedRows(parameters)) return AnswerComputedRows(call, parameters);

  const ServerAndRestLogReporter reporter(call, method);
  RefuseAmf(call, reporter);
  RequireFormat(call, {"json", "geojson", "pbf"});
  // Called for its refusal, which has words of its own for input that is not JSON.
  if (!input) ParseQueryInput(call, reporter);
  ThrowIfFailed(read);
  const ResultFormat format = ResultFormatOf(call.request.format);
  RefuseGroupsWithoutStatistics(parameters);
  const GraphicFeatureLayer& layer = GetDataTable(call);

  // Both branches only write to the log.
  if (parameters.applyVCSProjection) {
    LogTrace("ZRNRestParameters::ReadParameters",
             "VCSProjecction will be applied, as the parameter applyVCSProjection is true.");
  } else if (layer.geometry.hasZ) {
    LogTrace(method, "VCSProjecction will not be applied, as the parameter applyVCSProjection is missing or false.");
  }

  // The time of the last edit, the extent and the rows: one read of the file costs less than one for each.
  Snapshot snapshot;
  // Declared ahead of the cache and so destroyed after it, which keeps the snapshot in place for
  // the lookup, the query and the answer.
  snapshot.Take(call.server.data.workspace);
  QueryCache cache(call, method, layer, parameters);
  // The query runs only if the cache had no answer; a fresh one is sent through the cache as well.
  if (!cache.TryAnswer()) cache.Answer(RunQuery({call.server, reporter, layer, parameters, format}));
}

}  // namespace

void HandleREST_QueryOperation(ServiceCall& call) {
  HandleREST_LayerQuery(call, "GraphicOrvane::HandleREST_QueryOperation");
}

void HandleREST_Query3DOperation(ServiceCall& call) {
  HandleREST_LayerQuery(call, "GraphicOrvane::HandleREST_Query3DOperation");
}

// Reads the layer's id, version and definition from the request itself, then joins the common path
// at RunQuery. The answer is written straight to the response.
void HandleREST_DynamicLayerQueryOperation(ServiceCall& call) {
  constexpr char kDynamicLayerQueryOperation[] = "GraphicOrvane::HandleREST_DynamicLayerQueryOperation";
  GraphicOrvane& service = call.server;
  auto parameters = ReadRequest(call, kQueryParameters);
  if (AsksForComputedRows(parameters)) return AnswerComputedQuery(call, *service.map.server, parameters);

  service.Meter().category = "";
  const ServerAndRestLogReporter reporter(call, kDynamicLayerQueryOperation);
  RequireFormat(call, {"json", "geojson", "pbf"});
  RefuseGroupsWithoutStatistics(parameters);
  const AskedLayer asked = ReadDynamicLayer(parameters.input);
  // A version named with the dynamic layer wins over the gdbVersion parameter, which applies only
  // if the layer names none.
  if (!asked.gdbVersion.empty()) parameters.gdbVersion = asked.gdbVersion;
  const GraphicFeatureLayer& layer = GetDataTable(service, asked.id, kDynamicLayerQueryOperation);
  // Unlike a query of the layer, it needs no condition.
  const String definition = Trim(asked.definition).empty() ? "1=1" : asked.definition;
  // The request keeps just a view of `definition`, so the string has to stay alive until RunQuery
  // returns.
  QueryAnswer answer =
      RunQuery({service, reporter, layer, parameters, ResultFormatOf(call.request.format), definition});
  AnswerBytes(call.response, std::move(answer.bytes), answer.contentType);
}

}  // namespace orvane
