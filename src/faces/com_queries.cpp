/*
 * Answers the reading calls on a service by turning the caller's flat arguments into the query
 * types of the layer code and wrapping what comes back. Calls that read the rows of one layer pass
 * their query to RunLayerRead together with a lambda that does the reading. The two calls over
 * several tables prepare for themselves: they build the request, refresh the version, take one
 * snapshot and then go through the tables in the order given. Related records and attachments go
 * on to the functions ending in _Internal, and lists of layers come straight from the service.
 */
#include "faces/com_queries.h"

#include "faces/service_info.h"
#include "geodatabase/snapshot.h"
#include "layer/queries.h"
#include "layer/time_fields.h"
#include "module/log.h"
#include "query/attachments.h"
#include "query/layer_read.h"
#include "query/related_records.h"
#include "service/graphic_orvane.h"
#include "writers/feature_options.h"

namespace orvane {
namespace {

// Without a filter the query keeps its default one, so the definition expression alone narrows the
// rows.
LayerQuery LayerQueryOf(const ComQuery& given) {
  LayerQuery query{RequestOfCaller(given.gdbVersion), String(given.definitionExpression)};
  if (given.filter) query.filter = given.filter->Value();
  return query;
}

// In the map's reference unless it has one; none for null.
std::optional<Shape> EnsureGeometrySpatialReference(const GraphicOrvane& service, IGeometry* geometry,
                                                    std::string_view method) {
  if (!geometry) return std::nullopt;
  // Works on a local Shape, so the caller's geometry object does not receive the map's reference.
  Shape shape = geometry->Get();
  if (!IsUsable(shape.reference)) {
    LogStep(method, "Setting Map's Spatial Reference in the Geometry while performing %s.", method);
    shape.reference = service.info.spatialReference;
  }
  return shape;
}

// The geometry holds for feature layers only.
LayerQuery LayerQueryOf(const LayerRequest& request, const ZRNTableDescription& table, const GraphicFeatureLayer& layer,
                        const std::optional<Shape>& geometry) {
  LayerQuery query{request, table.definitionExpression};
  // For a table the geometry is dropped, not refused. In one call with a geometry, a layer is
  // narrowed to that place while a table gives all rows that match its definition expression.
  if (!layer.IsTable()) query.filter.geometry = geometry;
  return query;
}

IdSet IdSetOf(std::span<const int64_t> ids) {
  IdSet set;
  set.AddAll(ids);
  return set;
}

ComPtr<IAttachmentArray> ArrayOf(std::vector<Attachment> attachments, const ValueType& elementType,
                                 const ValueType& arrayType) {
  std::vector<ComPtr<IAttachment>> elements;
  // The attachments are moved into their objects, which is why the vector is taken by value. Data
  // and infos are the same C++ type here; the two type arguments decide which XML types the caller
  // sees.
  for (Attachment& attachment : attachments) elements.push_back(MakeObject(std::move(attachment), elementType));
  return MakeObject(std::move(elements), arrayType);
}

// Does no sorting, so the ascending ids that the header promises have to come from the order of
// the view.
template <class List>
List ListOf(const OrvaneLayers::View& layers) {
  List objects;
  for (const auto& [id, layer] : layers) objects.push_back(AsUnknown(layer.Get()));
  return objects;
}

// The curve flag is turned round: densifyTrueCurves false, its default, means that true curves are
// returned. A caller that sets only maxAllowableOffset therefore gets true curves without Z or M.
ShapeParameters ShapesOf(const ComShapeOptions& options) {
  return {.returnZ = options.returnZ,
          .returnM = options.returnM,
          .returnTrueCurves = !options.densifyTrueCurves,
          .maxAllowableOffset = options.maxAllowableOffset,
          .geometryPrecision = options.geometryPrecision,
          .multipatchOption = static_cast<MultipatchOption>(options.multipatchOption)};
}

}  // namespace

int64_t GetCount(GraphicOrvane& service, const ComQuery& query) {
  const LayerQuery rows = LayerQueryOf(query);
  // RunLayerRead gets the same query that the lambda uses, and gives the lambda its layer. The
  // inner GetCount is the overload for a layer, chosen by its arguments, so this is no recursion.
  return RunLayerRead(service, kGetCount, query.layerId, rows,
                      [&](const GraphicFeatureLayer& layer) { return GetCount(layer, rows); });
}

std::vector<int64_t> QueryIDs(GraphicOrvane& service, const ComQuery& query) {
  const LayerQuery rows = LayerQueryOf(query);
  return RunLayerRead(service, kQueryIDs, query.layerId, rows,
                      [&](const GraphicFeatureLayer& layer) { return QueryIDs(layer, rows).ids; });
}

ServiceData Query(GraphicOrvane& service, const ComQuery& query, const ComShapeOptions& shapes,
                  const ServiceDataOptions& options, bool* exceededTransferLimit) {
  const LayerQuery rows = LayerQueryOf(query);
  return RunLayerRead(service, kQuery, query.layerId, rows, [&](const GraphicFeatureLayer& layer) {
    QueryTimer timer;
    // The limit depends on both the layer and the filter, so it can only be worked out once the
    // layer is known.
    const DataObjectOptions conversion{.maxRecordCount = GetRecordLimit(layer, rows.filter, kPlainResult),
                                       .shapes = ShapesOf(shapes)};
    timer.StartSearch();
    // A copy, because the captured query is const and its time reference may be replaced. It hides
    // the parameter of the same name.
    LayerQuery query = rows;
    // Refers into the copy, so it must not be used after the query is moved into the call below.
    // The zone has to be settled before that call, because the rows are read with it.
    ComPtr<ITimeReference>& zone = query.filter.timeReference;
    if (options.IsNative()) zone = ZoneOfNativeAnswer(layer, zone);
    DataObjects objects = Query(layer, std::move(query), conversion);
    timer.StartAnswer();
    // Read here because the next statement moves the objects away.
    if (exceededTransferLimit) *exceededTransferLimit = objects.exceeded;
    return CreateFeatureSetData(service, layer, std::move(objects), conversion.shapes, options);
  });
}

int64_t GetServiceObjectCount(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                              IGeometry* geometry) {
  constexpr char kGetServiceObjectCount[] = "GraphicOrvane::GetServiceObjectCount_Internal";
  const OperationTimeLogger timer(kGetServiceObjectCount, "GetServiceObjectCount", LogCode::GetServiceObjectCountBegin,
                                  LogCode::GetServiceObjectCountEnd);
  const LayerRequest request = RequestOfCaller(gdbVersion);
  const std::optional<Shape> place = EnsureGeometrySpatialReference(service, geometry, kGetServiceObjectCount);
  RefreshVersion(service, gdbVersion, request.historicMoment);
  // Taken once, after the version is refreshed, and alive until the function returns, so all
  // tables are counted under the same snapshot.
  Snapshot snapshot;
  snapshot.Take(service.data.workspace);
  int64_t total = 0;
  // Counts are added up table by table: 10, 0 and 5 give 15. A table that is listed twice is
  // counted twice.
  for (const ZRNTableDescription& table : tables) {
    const GraphicFeatureLayer& layer = GetDataTable(service, table.id, kGetServiceObjectCount);
    total += LoggingFailure(kGetServiceObjectCount,
                            [&] { return GetCount(layer, LayerQueryOf(request, table, layer, place)); });
  }
  return total;
}

ServiceData QueryFromService(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                             IGeometry* geometry, ISpatialReference* outSR, double maxAllowableOffset,
                             const ServiceDataOptions& options) {
  constexpr char kQueryFromService2[] = "GraphicOrvane::QueryFromService2";
  const OperationTimeLogger timer(kQueryFromService2, "QueryFromService", LogCode::QueryFromServiceBegin,
                                  LogCode::QueryFromServiceEnd);
  const LayerRequest request = RequestOfCaller(gdbVersion);
  // Starts with no groups, one output reference for all tables, and no time reference until the
  // first layer is reached.
  DataObjectGroups groups{{}, ChooseOutputReference(service, outSR, kQueryFromService2), nullptr};
  const std::optional<Shape> place = EnsureGeometrySpatialReference(service, geometry, kQueryFromService2);
  RefreshVersion(service, gdbVersion, request.historicMoment);
  Snapshot snapshot;
  snapshot.Take(service.data.workspace);
  DataObjectOptions conversion{.maxRecordCount = GetMaxRecordCount(service),
                               .shapes = ShapesOf({.maxAllowableOffset = maxAllowableOffset})};
  // A reference to the limit inside the conversion, so lowering the budget also lowers what the
  // next query may return. With a limit of 1000 and 600 rows from the first table, the second is
  // asked for at most 400.
  int32_t& budget = conversion.maxRecordCount;

  for (const ZRNTableDescription& table : tables) {
    // Reached only when another table is still waiting. The answer is then marked as exceeded
    // without looking whether that table has matching rows.
    if (IsBudgetSpent(budget, kQueryFromService2)) {
      groups.exceeded = true;
      break;
    }
    const GraphicFeatureLayer& layer = GetDataTable(service, table.id, kQueryFromService2);
    LayerQuery rows = LayerQueryOf(request, table, layer, place);
    rows.filter.outputReference = groups.spatialReference;
    // The first layer decides for all.
    if (groups.groups.empty() && options.IsNative()) groups.timeReference = ZoneOfNativeAnswer(layer, nullptr);
    // Stays null for an answer that is not native.
    rows.filter.timeReference = groups.timeReference;
    DataObjects objects = LoggingFailure(kQueryFromService2, [&] { return Query(layer, std::move(rows), conversion); });
    groups.exceeded = objects.exceeded;
    // The rows must be counted before the next statement moves them out.
    budget -= static_cast<int32_t>(objects.objects.size());
    // A table without matching rows still gets its group, with an empty list.
    groups.groups.push_back({table.id, std::move(objects.objects)});
  }
  return CreateLayerGroupsData(service, std::move(groups), conversion.shapes, options);
}

ServiceData QueryRelatedObjects(GraphicOrvane& service, const ComRelatedQuery& query,
                                const ServiceDataOptions& options) {
  // The inner braces set just the caller's request; the rest of the query keeps its defaults until
  // it is assigned below. A null outSR or outTR is passed on as it is, while QueryFromService
  // settles its output reference itself.
  RelatedRecordsRequest request{query.sourceLayerId, query.relationshipId, {RequestOfCaller(query.gdbVersion)}};
  request.groupBySourceOIDs = query.groupBySourceOIDs;
  request.query.objectIds = IdSetOf(query.objectIds);
  request.query.definitionExpression = query.definitionExpression;
  request.query.outFields = query.outFields;
  request.query.outputReference = query.outSR;
  request.query.options.timeReference = query.outTR;
  request.query.options.shapes = ShapesOf({.maxAllowableOffset = query.maxAllowableOffset});
  return QueryRelatedObjects_Internal(service, std::move(request), options);
}

ComPtr<IAttachmentArray> QueryAttachmentData(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                             std::span<const int64_t> attachmentIds, TransportType transport) {
  AttachmentDataQuery query{RequestOfCaller(gdbVersion), IdSetOf(attachmentIds)};
  query.transportType = transport;
  return ArrayOf(QueryAttachmentData_Internal(service, layerId, query), kAttachmentDataType,
                 ValueTraits<std::vector<ComPtr<IAttachment>>>::kType);
}

ComPtr<IAttachmentArray> QueryAttachmentInfos(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                              std::span<const int64_t> objectIds) {
  // Kept in a variable because only the attachments of the page are wanted, and they are moved out
  // of it.
  AttachmentPage found =
      QueryAttachmentInfos_Internal(service, layerId, RequestOfCaller(gdbVersion), IdSetOf(objectIds));
  return ArrayOf(std::move(found.attachments), kAttachmentInfoType, kAttachmentInfoArrayType);
}

GraphicFeatureLayers GetLayers(GraphicOrvane& service) {
  const OperationTimeLogger timer("GraphicOrvane::GetLayers", "GetLayers", LogCode::GetLayersBegin,
                                  LogCode::GetLayersEnd);
  return ListOf<GraphicFeatureLayers>(service.layers.GetGraphicFeatureLayers());
}

DataObjectTables GetTables(GraphicOrvane& service, bool ignoreLayers) {
  const OperationTimeLogger timer("GraphicOrvane::GetTables", "GetTables", LogCode::GetTablesBegin,
                                  LogCode::GetTablesEnd);
  return ListOf<DataObjectTables>(ignoreLayers ? service.layers.GetTables() : service.layers.GetDataObjectTables());
}

ComPtr<IOrvaneInfo> GetServerInfo(GraphicOrvane& service) {
  const OperationTimeLogger timer("GraphicOrvane::GetServerInfo", "GetServerInfo", LogCode::GetServerInfoBegin,
                                  LogCode::GetServerInfoEnd);
  // Has to run before the object is made, so that the info it is made from already has its
  // extents.
  ReadExtents(service.info);
  return Make<OrvaneInfo>(service.info);
}

}  // namespace orvane
