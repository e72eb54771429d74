#include "query/layer_query.h"

#include "geodatabase/objects3d.h"
#include "geodatabase/snapshot.h"
#include "geometry/unreadable_reference.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/fields.h"
#include "layer/queries.h"
#include "layer/query_filter.h"
#include "layer/versioned_table.h"
#include "layer/versioning.h"
#include "map/operations.h"
#include "module/results.h"
#include "query/computed_rows.h"
#include "query/execution.h"
#include "query/quantization.h"
#include "query/query_cache.h"
#include "query/request_checks.h"
#include "query/request_options.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kQueryFailed[] = "Unable to perform query operation.";

// A request that has been read and has found its layer.
struct QueryRequest {
  GraphicOrvane& service;
  const ServerAndRestLogReporter& reporter;
  std::string_view method;
  const GraphicFeatureLayer& layer;
  const QueryParameters& parameters;
  ResultFormat format;
};

// A condition on groups that are not asked for must not pass for one on the rows.
HRESULT RefuseGroupsWithoutStatistics(const QueryParameters& parameters) {
  if (!parameters.groupByFieldsForStatistics.empty())
    return RefuseParameter(E_PARAMETER_VALUE, "groupByFieldsForStatistics");
  return parameters.having.empty() ? S_OK : RefuseParameter(E_PARAMETER_VALUE, "having");
}

HRESULT CheckCombinations(const QueryRequest& request) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  RETURN_IF_FAILED(RequireKnownTimeReference(reporter, layer, parameters.timeReferenceUnknownClient));
  if (!parameters.returnGeometry) return S_OK;
  if (parameters.returnTrueCurves &&
      EqualNoCase(Member<String>(parameters.quantizationParameters, "mode").value_or(""), "edit")) {
    return reporter.RefuseWithStatus(400, Msg::QueryCombinationNotSupported,
                                     "returnTrueCurves, quantization{ mode: edit }");
  }
  const GeometryType type = layer.geometry.geometryType;
  if (type == GeometryType::MultiPatch && format == ResultFormat::Pbf &&
      parameters.featureEncoding == FeatureEncoding::Default) {
    return reporter.RefuseWithStatus(400, Msg::NotSupportedForGeometryType, "featureEncoding", "kelvoDefault",
                                     TypeText(type));
  }
  return S_OK;
}

// A client may have a multiple of the limit, as far as the map's own factor allows.
HRESULT GetLimit(const QueryRequest& request, const QueryFilter& filter, bool returnGeometry, int32_t* limit) {
  const QueryParameters& parameters = request.parameters;
  RETURN_IF_FAILED(GetRecordLimit(request.layer, filter, limit, parameters.resultType, returnGeometry));
  const double factor = std::min<double>(parameters.maxRecordCountFactor, request.service.info->maxRecordCountFactor);
  if (filter.count <= 0 && factor > 1) *limit = static_cast<int32_t>(std::min<double>(*limit * factor, INT32_MAX));
  return S_OK;
}

HRESULT ReadQueryFilter(const QueryRequest& request, QueryFilter* filter) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  int32_t largestPage = 0;
  RETURN_IF_FAILED(GetLimit(request, {}, true, &largestPage));
  const ComPtr<ISpatialReference>& own = layer.geometry.spatialReference;
  ISpatialReference* const fallback = ReasonUnreadable(own).empty() ? service.info->spatialReference : own;
  const HRESULT read = GuardedOut(filter, [&] {
    return SetupQueryFilter(parameters, format == ResultFormat::GeoJson, layer, fallback, largestPage);
  });
  if (read == E_INVALID_SQL && parameters.sqlFormat == SqlFormat::Standard) {
    return reporter.RefuseWithCause("Invalid query");
  }
  // An unknown field comes as E_FAIL, which the host would take for a fault of the service.
  RETURN_IF_FAILED(read == E_FAIL ? E_INVALIDARG : read);
  // The writers and the grid must know the reference in which the rows come.
  if (!layer.IsTable() && !IsUsable(filter->outputReference) && format != ResultFormat::GeoJson) {
    filter->outputReference = MapReferenceOf(layer);
  }
  return S_OK;
}

HRESULT CheckReferences(const QueryRequest& request, ISpatialReference* output) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  if (layer.IsTable()) return S_OK;
  // The unknown reference was asked for by name, and GeoJSON has no word for it.
  const bool isUnknown = !parameters.outSR && IsGiven(parameters.input, c_outSR);
  const bool isNamed = !isUnknown && IsUsable(output) && EqualNoCase(output->Authority(), "EPSG");
  if (format == ResultFormat::GeoJson && !isNamed) {
    return reporter.RefuseWithStatus(400,
                                     "The provided output spatial reference is not supported with geoJSON format.");
  }
  if (parameters.datumTransformation &&
      !Joins(parameters.datumTransformation, layer.geometry.spatialReference, output, nullptr)) {
    return reporter.RefuseWithStatus(400, "Invalid DatumTransformation.");
  }
  return S_OK;
}

HRESULT BuildQuery(const QueryRequest& request, LayerQuery* query) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  RETURN_IF_FAILED(CheckCombinations(request));
  RETURN_IF_FAILED(ReadQueryFilter(request, &query->filter));
  RETURN_IF_FAILED(CheckReferences(request, query->filter.outputReference));
  if (parameters.historicMoment >= 0 && !IsArchived(layer)) {
    LogTrace(method,
             "The historic moment parameter was ignored because the layer table does not support queries with historic "
             "moment.");
  }
  query->datumTransformation = parameters.datumTransformation;
  return S_OK;
}

HRESULT Read(const QueryRequest& request, const ReadMethod& method, const LayerQuery& query, std::string_view failure,
             const std::function<HRESULT(GraphicFeatureLayer&)>& read) {
  const HRESULT result = RunLayerRead(request.service, method, request.layer.id, query, read);
  return Failed(result) ? RefuseFailedRead(request.reporter, result, failure) : S_OK;
}

HRESULT AnswerExtent(const QueryRequest& request, const LayerQuery& query, QueryAnswer* answer) {
  std::optional<int64_t> count;
  if (request.parameters.returnCountOnly) count = 0;
  Envelope extent;
  RETURN_IF_FAILED(
      Read(request, kQueryExtent, query, "Query with extent request failed.",
           [&](GraphicFeatureLayer& layer) { return QueryExtent(layer, query, count ? &*count : nullptr, &extent); }));
  return CreateExtentResponse(request.service, request.format, extent, count, answer);
}

HRESULT AnswerCount(const QueryRequest& request, LayerQuery query, QueryAnswer* answer) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  query.filter.subFields = "*";
  if (parameters.returnDistinctValues) {
    const std::vector<String> names = Split(parameters.outFields, ",");
    if (names.size() != 1 || names[0] == "*") return reporter.RefuseWithStatus(400, "Invalid Query.");
    // Without the shape, which would make nearly every row a value of its own.
    RETURN_IF_FAILED(GetSubFieldsList(layer, names[0], false, &query.filter.subFields));
  }
  int64_t count = 0;
  RETURN_IF_FAILED(Read(request, kGetCount, query, "Query with count request failed.",
                        [&](GraphicFeatureLayer& counted) { return GetCount(counted, query, &count); }));
  return CreateCountResponse(service, format, count, answer);
}

HRESULT AnswerIds(const QueryRequest& request, const LayerQuery& query, QueryAnswer* answer) {
  std::vector<int64_t> ids;
  bool exceeded = false;
  RETURN_IF_FAILED(Read(request, kQueryIDs, query, kQueryFailed,
                        [&](GraphicFeatureLayer& layer) { return QueryIDs(layer, query, &ids, &exceeded); }));
  return CreateIdsResponse(request.service, request.format, request.layer, ids, exceeded, answer);
}

FeatureOptions OptionsOf(const QueryParameters& parameters) {
  FeatureOptions options = FeatureOptionsOf(parameters);
  options.returnGeometry = parameters.returnGeometry;
  if (!parameters.returnGeometry) options.multipatchOption = static_cast<int32_t>(MultipatchOption::XyFootprint);
  if (!parameters.formatOf3DObjects.empty()) options.returnZ = true;
  options.datumTransformation = parameters.datumTransformation;
  options.compactShapes = parameters.featureEncoding == FeatureEncoding::CompressedShapeBuffer;
  options.returnCentroid = parameters.returnCentroid;
  options.returnEnvelope = parameters.returnEnvelope;
  options.maxAllowableOffset = std::max(parameters.maxAllowableOffset, 0.0);
  options.returnFeaturesIfExceededFlagSet =
      parameters.returnExceededLimitFeatures || parameters.resultType != kTileResult;
  return options;
}

// Asset maps name their features by global id, so that comes along with them.
HRESULT AskForAssetMaps(const QueryRequest& request, LayerQuery* query, FeatureOptions* options) {
  const GraphicFeatureLayer& layer = request.layer;
  if (!Is3DObjectClass(layer.source.table)) return S_OK;
  options->formatOf3DObjects = request.parameters.formatOf3DObjects;
  String& fields = query->filter.subFields;
  const String& globalId = layer.fields.globalIdPropName;
  const bool lacksGlobalId = !fields.empty() && fields != "*" && !IsInSubFields(fields, globalId);
  if (lacksGlobalId && !options->formatOf3DObjects.empty() && !query->filter.distinct)
    fields += "," + QuoteName(globalId);
  return GetTableInVersionAndMoment(layer, request.method, query->gdbVersion, query->historicMoment,
                                    options->objectClass.Out());
}

HRESULT WriteFeatures(const QueryRequest& request, LayerQuery query, QueryAnswer* answer) {
  const auto& [service, reporter, method, layer, parameters, format] = request;
  QueryTimer timer;
  QueryFilter& filter = query.filter;
  FeatureOptions options = OptionsOf(parameters);
  RETURN_IF_FAILED(AskForAssetMaps(request, &query, &options));
  // The grid's extent is projected as the shapes are.
  if (parameters.quantizationParameters) {
    RETURN_IF_FAILED(SetupGeoTransformation(layer, PreferReference::OfOutput, parameters.datumTransformation, &filter));
    RETURN_IF_FAILED(
        ReadQuantization(layer, parameters.quantizationParameters, filter, &options.quantization.emplace()));
  }
  if (options.returnCentroid && !SupportsReturningGeometryCentroid(layer)) {
    return LogAndRefuse(E_CENTROID_NOT_SUPPORTED, kWriteFeatures, Msg::CentroidNotSupported);
  }

  int32_t limit = 0;
  RETURN_IF_FAILED(GetLimit(request, filter, options.returnGeometry, &limit));
  options.resultLimit = limit;
  // A store that knows the limit keeps the first rows of an order instead of sorting them all.
  if (!filter.orderBy.empty()) filter.count = limit;

  ComPtr<ICursor> cursor;
  timer.StartSearch();
  RETURN_IF_FAILED(QueryCursor(layer, query, cursor.Out()));
  timer.StartAnswer();
  return CreateFeaturesResponse(service, format, layer, cursor, filter, std::move(options), answer);
}

HRESULT AnswerFeatures(const QueryRequest& request, const LayerQuery& query, QueryAnswer* answer) {
  const GraphicFeatureLayer& layer = request.layer;
  if (request.parameters.returnEnvelope && !layer.IsTable() && !SupportsReturningGeometryEnvelope(layer)) {
    const String invalid = "'returnEnvelope' parameter is invalid.";
    const String reason = Message(Msg::EnvelopeOfPointsNotSupported);
    return request.reporter.RefuseWithText(400, invalid + " " + reason, {.details = {invalid, reason}});
  }
  return Read(request, kQuery, query, kQueryFailed,
              [&](GraphicFeatureLayer&) { return WriteFeatures(request, query, answer); });
}

// A count beats ids, ids beat the extent, and the extent takes the count along.
HRESULT RunQuery(const QueryRequest& request, QueryAnswer* answer) {
  const QueryParameters& parameters = request.parameters;
  LayerQuery query{RequestOfCaller(parameters.gdbVersion, parameters.historicMoment)};
  RETURN_IF_FAILED(BuildQuery(request, &query));
  if (parameters.returnIdsOnly && !parameters.returnCountOnly) return AnswerIds(request, query, answer);
  if (parameters.returnExtentOnly) return AnswerExtent(request, query, answer);
  if (parameters.returnCountOnly) return AnswerCount(request, std::move(query), answer);
  return AnswerFeatures(request, query, answer);
}

HRESULT HandleREST_LayerQuery(ServiceCall& call, std::string_view method) {
  ComPtr<IJSONObject> input;
  QueryParameters parameters;
  const bool isParsed = Readable(ParseJSON(call.request.input, input.Out()));
  const HRESULT read = isParsed ? kQueryParameters.Read(input, &parameters) : S_FALSE;
  // Before the query's lines in the log, and without its tag and its cache.
  if (read == S_OK && AsksForComputedRows(parameters)) return AnswerComputedRows(call, parameters);

  const ServerAndRestLogReporter reporter(call, method);
  RETURN_IF_FAILED(RefuseAmf(call, reporter));
  RETURN_IF_FAILED(RequireFormat(call, {"json", "geojson", "pbf"}));
  if (!isParsed) return ParseQueryInput(call, reporter, input.Out());
  RETURN_IF_FAILED(read);
  const ResultFormat format = ResultFormatOf(call.request.format);
  RETURN_IF_FAILED(RefuseNativeSql(parameters.sqlFormat, reporter));
  RETURN_IF_FAILED(RefuseGroupsWithoutStatistics(parameters));
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));

  if (parameters.applyVCSProjection) {
    LogTrace("ZRNRestParameters::ReadParameters",
             "VCSProjecction will be applied, as the parameter applyVCSProjection is true.");
  } else if (layer->geometry.hasZ) {
    LogTrace(method, "VCSProjecction will not be applied, as the parameter applyVCSProjection is missing or false.");
  }

  // The time of the last edit, the extent and the rows: one read of the file costs less than one for each.
  Snapshot snapshot;
  RETURN_IF_FAILED(snapshot.Take(call.server.data.workspace));
  QueryCache cache(call, method, *layer, parameters);
  if (const HRESULT spared = cache.TryAnswer(); spared != S_FALSE) return spared;
  QueryAnswer answer;
  RETURN_IF_FAILED(RunQuery({call.server, reporter, method, *layer, parameters, format}, &answer));
  return cache.Answer(std::move(answer));
}

}  // namespace

HRESULT HandleREST_QueryOperation(ServiceCall& call) {
  return HandleREST_LayerQuery(call, "GraphicOrvane::HandleREST_QueryOperation");
}

HRESULT HandleREST_Query3DOperation(ServiceCall& call) {
  return HandleREST_LayerQuery(call, "GraphicOrvane::HandleREST_Query3DOperation");
}

}  // namespace orvane
