#include "query/com_queries.h"

#include "layer/output_encoding.h"
#include "layer/queries.h"
#include "module/log.h"
#include "query/attachments.h"
#include "query/execution.h"
#include "query/related_records.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr ReadMethod kQueryPopups{"GraphicOrvane::QueryHTMLPopups2", "QueryHTMLPopups", LogCode::QueryHTMLPopupsBegin,
                                  LogCode::QueryHTMLPopupsEnd, kLogStep};

LayerQuery LayerQueryOf(const ComQuery& given) {
  LayerQuery query{RequestOfCaller(given.gdbVersion), String(given.definitionExpression)};
  if (given.filter) query.filter = given.filter->Value();
  return query;
}

// In the map's reference unless it has one; none for null.
std::optional<Shape> EnsureGeometrySpatialReference(const GraphicOrvane& service, IGeometry* geometry,
                                                    std::string_view method) {
  if (!geometry) return std::nullopt;
  Shape shape = geometry->Get();
  if (!IsUsable(shape.reference)) {
    LogStep(method, "Setting Map's Spatial Reference in the Geometry while performing %s.", method);
    shape.reference = service.info->spatialReference;
  }
  return shape;
}

// The geometry holds for feature layers only.
LayerQuery LayerQueryOf(const LayerRequest& request, const ZRNTableDescription& table, const GraphicFeatureLayer& layer,
                        const std::optional<Shape>& geometry) {
  LayerQuery query{request, table.definitionExpression};
  if (!layer.IsTable()) query.filter.geometry = geometry;
  return query;
}

IdSet IdSetOf(std::span<const int64_t> ids) {
  IdSet set;
  set.AddAll(ids);
  return set;
}

HRESULT HandOut(std::vector<Attachment> attachments, const ValueType& elementType, const ValueType& arrayType,
                IAttachmentArray** array) {
  std::vector<ComPtr<IAttachment>> elements;
  for (Attachment& attachment : attachments) elements.push_back(MakeObject(std::move(attachment), elementType));
  return MakeObject(std::move(elements), arrayType).CopyTo(array);
}

void ListLayers(const OrvaneLayers::View& layers, std::vector<ComPtr<IUnknown>>* objects) {
  objects->clear();
  for (const auto& [id, layer] : layers) objects->push_back(AsUnknown(layer.Get()));
}

}  // namespace

HRESULT GetCount(GraphicOrvane& service, const ComQuery& query, int64_t* count) {
  const LayerQuery rows = LayerQueryOf(query);
  return RunLayerRead(service, kGetCount, query.layerId, rows,
                      [&](GraphicFeatureLayer& layer) { return GetCount(layer, rows, count); });
}

HRESULT QueryIDs(GraphicOrvane& service, const ComQuery& query, std::vector<int64_t>* ids) {
  const LayerQuery rows = LayerQueryOf(query);
  bool exceeded = false;
  return RunLayerRead(service, kQueryIDs, query.layerId, rows,
                      [&](GraphicFeatureLayer& layer) { return QueryIDs(layer, rows, ids, &exceeded); });
}

HRESULT Query(GraphicOrvane& service, const ComQuery& query, const ComShapeOptions& shapes,
              const ServiceDataOptions& options, bool* exceededTransferLimit, ServiceData* result) {
  const LayerQuery rows = LayerQueryOf(query);
  return RunLayerRead(service, kQuery, query.layerId, rows, [&](GraphicFeatureLayer& layer) {
    QueryTimer timer;
    DataObjectOptions conversion;
    conversion.densifyTrueCurves = shapes.densifyTrueCurves;
    conversion.maxAllowableOffset = shapes.maxAllowableOffset;
    conversion.multipatchOption = static_cast<MultipatchOption>(shapes.multipatchOption);
    RETURN_IF_FAILED(GetRecordLimit(layer, rows.filter, &conversion.maxRecordCount));

    ResultForm form{options};
    form.features.returnZ = shapes.returnZ;
    form.features.returnM = shapes.returnM;
    form.features.returnTrueCurves = !shapes.densifyTrueCurves;
    form.features.geometryPrecision = shapes.geometryPrecision;
    form.features.multipatchOption = shapes.multipatchOption;
    DataObjects objects;
    timer.StartSearch();
    RETURN_IF_FAILED(Query(layer, rows, conversion, &objects, &form.exceededTransferLimit));
    timer.StartAnswer();
    if (exceededTransferLimit) *exceededTransferLimit = form.exceededTransferLimit;
    return CreateFeatureSetData(service, layer, std::move(objects), form, result);
  });
}

HRESULT GetServiceObjectCount(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                              IGeometry* geometry, int64_t* count) {
  constexpr char kMethod[] = "GraphicOrvane::GetServiceObjectCount_Internal";
  const OperationTimeLogger timer(kMethod, "GetServiceObjectCount", LogCode::GetServiceObjectCountBegin,
                                  LogCode::GetServiceObjectCountEnd);
  const LayerRequest request = RequestOfCaller(gdbVersion);
  const std::optional<Shape> place = EnsureGeometrySpatialReference(service, geometry, kMethod);
  RETURN_IF_FAILED(RefreshVersion(service, gdbVersion, request.historicMoment));
  int64_t total = 0;
  for (const ZRNTableDescription& table : tables) {
    GraphicFeatureLayer* layer = nullptr;
    RETURN_IF_FAILED(GetDataTable(service, table.id, kMethod, &layer));
    int64_t rows = 0;
    const HRESULT counted = GetCount(*layer, LayerQueryOf(request, table, *layer, place), &rows);
    if (Failed(counted)) return LogFailure(counted, kMethod);
    total += rows;
  }
  *count = total;
  return S_OK;
}

HRESULT QueryFromService(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                         IGeometry* geometry, ISpatialReference* outSR, double maxAllowableOffset,
                         const ServiceDataOptions& options, ServiceData* result) {
  constexpr char kMethod[] = "GraphicOrvane::QueryFromService2";
  const OperationTimeLogger timer(kMethod, "QueryFromService", LogCode::QueryFromServiceBegin,
                                  LogCode::QueryFromServiceEnd);
  const LayerRequest request = RequestOfCaller(gdbVersion);
  DataObjectGroups groups{{}, ChooseOutputReference(service, outSR, kMethod), nullptr};
  const std::optional<Shape> place = EnsureGeometrySpatialReference(service, geometry, kMethod);
  RETURN_IF_FAILED(RefreshVersion(service, gdbVersion, request.historicMoment));
  DataObjectOptions conversion;
  conversion.maxAllowableOffset = maxAllowableOffset;
  int32_t& budget = conversion.maxRecordCount;
  RETURN_IF_FAILED(GetMaxRecordCount(service, &budget));

  ResultForm form{options};
  form.features.returnTrueCurves = true;
  for (const ZRNTableDescription& table : tables) {
    if (IsBudgetSpent(budget, kMethod)) {
      form.exceededTransferLimit = true;
      break;
    }
    GraphicFeatureLayer* layer = nullptr;
    RETURN_IF_FAILED(GetDataTable(service, table.id, kMethod, &layer));
    LayerQuery rows = LayerQueryOf(request, table, *layer, place);
    rows.filter.outputReference = groups.spatialReference;
    DataObjects objects;
    const HRESULT queried = Query(*layer, std::move(rows), conversion, &objects, &form.exceededTransferLimit);
    if (Failed(queried)) return LogFailure(queried, kMethod);
    budget -= static_cast<int32_t>(objects.objects.size());
    groups.groups.push_back({table.id, std::move(objects.objects)});
  }
  return CreateLayerGroupsData(service, std::move(groups), form, result);
}

HRESULT QueryRelatedObjects(GraphicOrvane& service, const ComRelatedQuery& query, const ServiceDataOptions& options,
                            ServiceData* result) {
  RelatedRecordsRequest request{query.sourceLayerId, query.relationshipId, {RequestOfCaller(query.gdbVersion)}};
  request.groupBySourceOIDs = query.groupBySourceOIDs;
  request.query.objectIds = IdSetOf(query.objectIds);
  request.query.definitionExpression = query.definitionExpression;
  request.query.outFields = query.outFields;
  request.query.outputReference = query.outSR;
  request.query.options.timeReference = query.outTR;
  request.query.options.maxAllowableOffset = query.maxAllowableOffset;
  ResultForm form{options};
  form.features.returnTrueCurves = true;
  return QueryRelatedObjects_Internal(service, std::move(request), form, result);
}

HRESULT QueryAttachmentData(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                            std::span<const int64_t> attachmentIds, TransportType transport, IAttachmentArray** data) {
  AttachmentDataQuery query{RequestOfCaller(gdbVersion), IdSetOf(attachmentIds)};
  query.transportType = transport;
  std::vector<Attachment> found;
  RETURN_IF_FAILED(QueryAttachmentData_Internal(service, layerId, query, &found));
  return HandOut(std::move(found), kAttachmentDataType, ValueTraits<std::vector<ComPtr<IAttachment>>>::kType, data);
}

HRESULT QueryAttachmentInfos(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                             std::span<const int64_t> objectIds, IAttachmentArray** infos) {
  std::vector<Attachment> found;
  RETURN_IF_FAILED(
      QueryAttachmentInfos_Internal(service, layerId, RequestOfCaller(gdbVersion), IdSetOf(objectIds), &found));
  return HandOut(std::move(found), kAttachmentInfoType, kAttachmentInfoArrayType, infos);
}

HRESULT QueryHTMLPopups(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId, ILongArray* objectIds,
                        IStringArray** popups) {
  if (!service.layers.GetLayer(layerId)) return E_INVALIDARG;
  return RunLayerRead(service, kQueryPopups, layerId, RequestOfCaller(gdbVersion), [&](GraphicFeatureLayer& layer) {
    const bool isPublished = EqualNoCase(gdbVersion, service.data.versionName);
    ComPtr<IStringArray> texts;
    RETURN_IF_FAILED(service.map.server->QueryPopups(layerId, isPublished ? "" : gdbVersion, objectIds, texts.Out()));
    if (!service.settings.xssValidateInputOnly) {
      std::vector<String> encoded(texts->Items().begin(), texts->Items().end());
      EncodePopupTexts(layer, &encoded);
      texts->RemoveAll();
      for (const String& text : encoded) RETURN_IF_FAILED(texts->Add(text));
    }
    return texts.CopyTo(popups);
  });
}

HRESULT GetLayers(GraphicOrvane& service, GraphicFeatureLayers* layers) {
  const OperationTimeLogger timer("GraphicOrvane::GetLayers", "GetLayers", LogCode::GetLayersBegin,
                                  LogCode::GetLayersEnd);
  ListLayers(service.layers.GetGraphicFeatureLayers(), layers);
  return S_OK;
}

HRESULT GetTables(GraphicOrvane& service, bool ignoreLayers, DataObjectTables* tables) {
  const OperationTimeLogger timer("GraphicOrvane::GetTables", "GetTables", LogCode::GetTablesBegin,
                                  LogCode::GetTablesEnd);
  ListLayers(ignoreLayers ? service.layers.GetTables() : service.layers.GetDataObjectTables(), tables);
  return S_OK;
}

HRESULT GetServerInfo(GraphicOrvane& service, IOrvaneInfo** info) {
  const OperationTimeLogger timer("GraphicOrvane::GetServerInfo", "GetServerInfo", LogCode::GetServerInfoBegin,
                                  LogCode::GetServerInfoEnd);
  return service.info.CopyTo(info);
}

}  // namespace orvane
