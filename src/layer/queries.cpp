#include "layer/queries.h"

#include <algorithm>

#include "geodatabase/each_row.h"
#include "geometry/stored.h"
#include "layer/membership.h"
#include "layer/versioning.h"
#include "map/analyses.h"
#include "module/log.h"
#include "module/results.h"
#include "sql/expression.h"

namespace orvane {
namespace {

bool Says(const Condition& where, std::string_view equation) { return Replace(where.Text(), " ", "") == equation; }

bool AsksForEstimate(const QueryFilter& filter) {
  return Says(filter.where, "9999=9999") && !filter.distinct && !filter.ids && filter.keyField.empty() &&
         !filter.geometry && !filter.time && filter.text.empty();
}

// The class holds shapes of any type, and the layer only those of its own.
bool ShowsOneType(const GraphicFeatureLayer& layer) {
  const auto features = query<IFeatureClass>(layer.source.table);
  return features && features->ShapeType() != layer.geometry.geometryType;
}

// The statistics speak of the whole class as it is now.
bool StatisticsFit(const GraphicFeatureLayer& layer, const PreparedQuery& prepared) {
  return !prepared.isRestricted && !ShowsOneType(layer) && !IsVersioned(layer) && !IsArchived(layer);
}

HRESULT BoundsOf(std::string_view stored, const Projector* projector, Shape* memory, Envelope* bounds) {
  if (!projector) return StoredEnvelope(stored, bounds);
  RETURN_IF_FAILED(ReadStored(stored, projector->From(), memory));
  RETURN_IF_FAILED(projector->Apply(memory));
  *bounds = memory->Bounds();
  return S_OK;
}

// For a page, and for projected shapes: the box round them is not the projected box.
HRESULT MeasureOneByOne(const PreparedQuery& prepared, int64_t* count, Envelope* extent) {
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(prepared.table->Search(prepared.filter, true, rows.Out()));
  const Projector* projector = rows->GetProjector().get();
  Shape memory;
  Envelope bounds;
  int64_t shapes = 0;
  RETURN_IF_FAILED(ForEachRow(rows, [&](const Cell* shape) {
    if (shape->IsNull()) return S_OK;
    RETURN_IF_FAILED(BoundsOf(shape->View(), projector, &memory, &bounds));
    extent->Union(bounds);
    ++shapes;
    return S_OK;
  }));
  if (count) *count = shapes;
  return S_OK;
}

HRESULT Measure(const PreparedQuery& prepared, int64_t* count, Envelope* extent) {
  QueryFilter filter = prepared.filter->Value();
  filter.outputReference = nullptr;
  // As clients ask for all rows, whose extent takes no look at each.
  if (Says(filter.where, "1=1")) filter.where = {};
  return MeasureExtent(prepared.table, MakeFilter(std::move(filter)), count, extent);
}

HRESULT PrepareClientQuery(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules,
                           PreparedQuery* prepared) {
  RETURN_IF_FAILED(RequireQueries(layer));
  return PrepareQuery(layer, query, rules, prepared);
}

}  // namespace

HRESULT RequireQueries(const GraphicFeatureLayer& layer) {
  if (AnswersQueries(layer)) return S_OK;
  return Refuse(E_OPERATION_NOT_SUPPORTED, Message(Msg::OperationNotSupported, layer.name, "query"));
}

HRESULT QueryCursor(const GraphicFeatureLayer& layer, LayerQuery query, ICursor** cursor,
                    ISpatialReference** outputReference) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::QueryCursor";
  QueryFilter& filter = query.filter;
  if (layer.IsTable()) {
    filter.outputReference = nullptr;
  } else if (!IsUsable(filter.outputReference)) {
    LogStep(kMethod,
            "Setting Map's Spatial Reference as Output Spatial Referernce during Query operation on Layer: %s.",
            layer.name);
    filter.outputReference = MapReferenceOf(layer);
  }
  filter.oneMore = true;
  PreparedQuery prepared;
  RETURN_IF_FAILED(PrepareClientQuery(layer, query, {.prefersOutputReference = true, .method = kMethod}, &prepared));
  if (WillLog(kLogEverything) && ShowsOneType(layer)) {
    LogTrace(kMethod, "Setting the geometry type on the underlying DBTable.");
  }
  const TimedLine timer(kLogStep, kMethod, LogCode::Detail, "Time to perform Table::Search()");
  RETURN_IF_FAILED(prepared.table->Search(prepared.filter, true, cursor));
  return outputReference ? filter.outputReference.CopyTo(outputReference) : S_OK;
}

HRESULT Query(const GraphicFeatureLayer& layer, LayerQuery query, DataObjectOptions options, DataObjects* objects,
              bool* exceededTransferLimit) {
  if (options.maxRecordCount < 0) return E_INVALIDARG;
  const QueryFilter& filter = query.filter;
  options.method = "GraphicFeatureLayer::Query";
  options.subFields = Trim(filter.subFields).empty() ? "*" : std::string_view(filter.subFields);
  options.timeReference = filter.timeReference;
  if (filter.count >= 0 && filter.count < options.maxRecordCount) {
    options.maxRecordCount = static_cast<int32_t>(filter.count);
  }
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(QueryCursor(layer, query, cursor.Out(), objects->spatialReference.Out()));
  return ObtainDataObjectArray(layer, cursor, options, &objects->objects, exceededTransferLimit);
}

HRESULT GetCount(const GraphicFeatureLayer& layer, const LayerQuery& query, int64_t* count) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::GetCount";
  PreparedQuery prepared;
  RETURN_IF_FAILED(PrepareClientQuery(layer, query, {.method = kMethod}, &prepared));
  if (AsksForEstimate(query.filter) && StatisticsFit(layer, prepared)) {
    RETURN_IF_FAILED(prepared.table->Estimate(count, nullptr));
    if (*count >= 0) {
      LogTrace(kMethod, "Approximate row count obtained using table statistics from database.");
      return S_OK;
    }
  }
  return prepared.table->Count(prepared.filter, count);
}

HRESULT QueryIDs(const GraphicFeatureLayer& layer, LayerQuery query, std::vector<int64_t>* ids,
                 bool* exceededTransferLimit) {
  const int64_t page = query.filter.count;
  query.filter.oneMore = true;
  PreparedQuery prepared;
  RETURN_IF_FAILED(PrepareClientQuery(layer, query, {.method = "GraphicFeatureLayer::QueryIDs"}, &prepared));
  RETURN_IF_FAILED(SearchIds(layer, prepared, ids));
  *exceededTransferLimit = page >= 0 && std::ssize(*ids) > page;
  if (*exceededTransferLimit) ids->resize(page);
  return S_OK;
}

HRESULT QueryExtent(const GraphicFeatureLayer& layer, LayerQuery query, int64_t* count, Envelope* extent) {
  if (layer.IsTable()) return Refuse(E_POINTER, Format("%s has no shapes.", layer.DataSourceTypeAndName()));
  query.filter.subFields = QuoteName(layer.geometry.geometryFieldName);
  query.filter.distinct = query.filter.oneMore = false;
  PreparedQuery prepared;
  constexpr QueryRules kRules{.prefersOutputReference = true, .method = "GraphicFeatureLayer::QueryExtent"};
  RETURN_IF_FAILED(PrepareClientQuery(layer, query, kRules, &prepared));
  Envelope all;
  ComPtr<ISpatialReference> own;
  RETURN_IF_FAILED(prepared.table->GetSpatialReference(own.Out()));
  const QueryFilter& filter = prepared.filter->Value();
  const bool isProjected = filter.outputReference && !SameReference(filter.outputReference, own);
  all.reference = filter.outputReference ? filter.outputReference : own;
  RETURN_IF_FAILED(isProjected || filter.count >= 0 || filter.offset > 0 ? MeasureOneByOne(prepared, count, &all)
                                                                         : Measure(prepared, count, &all));
  *extent = std::move(all);
  return S_OK;
}

HRESULT EstimateRows(const GraphicFeatureLayer& layer, const String& userName, int64_t* count, Envelope* extent) {
  LayerQuery query{{.userName = userName}};
  if (extent) query.filter.subFields = QuoteName(layer.geometry.geometryFieldName);
  PreparedQuery prepared;
  RETURN_IF_FAILED(
      PrepareQuery(layer, query, {.needsCriteria = false, .method = "GraphicFeatureLayer::EstimateRows"}, &prepared));
  ITable* const table = layer.source.table;
  if (count) *count = -1;
  const bool seesAll = !prepared.isRestricted && !ShowsOneType(layer);
  if (seesAll) RETURN_IF_FAILED(table->Estimate(count, extent));
  // A file that was not prepared keeps no count and need not keep an extent.
  if (count && *count < 0) RETURN_IF_FAILED(prepared.table->Count(prepared.filter, count));
  if (!extent || !extent->IsEmpty()) return S_OK;
  if (seesAll) return table->GetExtent(extent);
  RETURN_IF_FAILED(table->GetSpatialReference(extent->reference.Out()));
  return Measure(prepared, nullptr, extent);
}

HRESULT SearchIds(const GraphicFeatureLayer& layer, const PreparedQuery& prepared, std::vector<int64_t>* ids) {
  return SearchIds(layer, prepared.table, prepared.filter->Value(), ids);
}

HRESULT SearchIds(const GraphicFeatureLayer& layer, ITable* table, QueryFilter filter, std::vector<int64_t>* ids) {
  const auto refuse = [&] { return Refuse(E_FAIL, Format("%s has no object ids.", layer.DataSourceTypeAndName())); };
  if (layer.fields.oidPropName.empty()) return refuse();
  filter.subFields = QuoteName(layer.fields.oidPropName);
  filter.distinct = false;
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(table->Search(MakeFilter(std::move(filter)), true, rows.Out()));

  ids->clear();
  return ForEachRow(rows, [&](const Cell* id) {
    if (id->kind != Cell::Int) return refuse();
    ids->push_back(id->i);
    return S_OK;
  });
}

HRESULT FilterAccessibleIds(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                            const IdSet& ids, IdSet* accessible) {
  std::vector<int64_t> found;
  if (!ids.IsEmpty()) {
    LayerQuery query{request};
    query.filter.ids = ids;
    PreparedQuery prepared;
    RETURN_IF_FAILED(PrepareQuery(layer, query, rules, &prepared));
    RETURN_IF_FAILED(SearchIds(layer, prepared, &found));
  }
  *accessible = {};
  accessible->AddAll(found);
  return S_OK;
}

}  // namespace orvane
