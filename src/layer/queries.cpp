/*
 * Answers the reads of a layer: rows, counts, ids and extents. Client reads go through
 * PrepareClientQuery, which refuses closed layers before PrepareQuery turns the client's words
 * into a table and a filter; the functions then search, count or measure with that pair.
 * Statistics serve as a shortcut where they speak of the same rows, with exact counting and
 * measuring behind them. Query builds on QueryCursor and relies on the changes that it makes to
 * the query.
 */
#include "layer/queries.h"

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

// Only blanks are ignored, so "1 = 1" equals "1=1" but "(1=1)" does not.
bool Says(const Condition& where, std::string_view equation) { return Replace(where.Text(), " ", "") == equation; }

bool AsksForEstimate(const QueryFilter& filter) {
  // Each of these would narrow or merge rows, which a figure for the whole table cannot follow.
  return Says(filter.where, "9999=9999") && !filter.distinct && !filter.time && !Seeks(filter);
}

// The class holds shapes of any type, and the layer only those of its own.
bool ShowsOneType(const GraphicFeatureLayer& layer) {
  const auto features = query<IFeatureClass>(layer.source.table);
  return features && features->ShapeType() != layer.geometry.geometryType;
}

// The statistics speak of the whole class as it is now.
bool StatisticsFit(const GraphicFeatureLayer& layer, const PreparedQuery& prepared) {
  // isRestricted also covers a definition expression from the client, so that rules the statistics
  // out as well.
  return !prepared.isRestricted && !ShowsOneType(layer) && !IsVersioned(layer) && !IsArchived(layer);
}

// Without a projector the box is taken from the stored bytes and no shape is built. Otherwise the
// shape is read into memory, which the caller reuses from row to row, then projected and measured.
Envelope BoundsOf(std::string_view stored, const Projector* projector, Shape& memory) {
  if (!projector) return StoredEnvelope(stored);
  ReadStored(stored, projector->From(), &memory);
  projector->Apply(&memory);
  return memory.Bounds();
}

// For a page, and for projected shapes: the box round them is not the projected box.
void MeasureOneByOne(const PreparedQuery& prepared, int64_t* count, Envelope& extent) {
  const ComPtr<ICursor> rows = prepared.Search();
  const Projector* projector = rows->GetProjector().get();
  Shape memory;
  int64_t shapes = 0;
  ForEachRow(*rows, [&](const Cell* shape) {
    if (shape->IsNull()) return;
    extent.Union(BoundsOf(shape->View(), projector, memory));
    ++shapes;
  });
  if (count) *count = shapes;
}

void Measure(const PreparedQuery& prepared, int64_t* count, Envelope& extent) {
  QueryFilter filter = prepared.filter->Value();
  // Reached only when the output reference is absent or equals the data's, so dropping it from
  // this copy changes no coordinates.
  filter.outputReference = nullptr;
  // As clients ask for all rows, whose extent takes no look at each.
  if (Says(filter.where, "1=1")) filter.where = {};
  extent.Union(MeasureExtent(prepared.table, std::move(filter), count));
}

PreparedQuery PrepareClientQuery(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules) {
  RequireQueries(layer);
  return PrepareQuery(layer, query, rules);
}

}  // namespace

void RequireQueries(const GraphicFeatureLayer& layer) {
  if (!AnswersQueries(layer)) {
    Fail(E_OPERATION_NOT_SUPPORTED, Message(Msg::OperationNotSupported, layer.name, "query"));
  }
}

ComPtr<ICursor> QueryCursor(const GraphicFeatureLayer& layer, LayerQuery& query) {
  constexpr std::string_view kQueryCursor = "GraphicFeatureLayer::QueryCursor";
  QueryFilter& filter = query.filter;
  if (layer.IsTable()) {
    filter.outputReference = nullptr;
  } else if (!IsUsable(filter.outputReference)) {
    LogStep(kQueryCursor,
            "Setting Map's Spatial Reference as Output Spatial Referernce during Query operation on Layer: %s.",
            layer.name);
    // Must be settled before the query is prepared, because the datum transformation is chosen for
    // the output reference first.
    filter.outputReference = MapReferenceOf(layer);
  }
  filter.oneMore = true;
  const PreparedQuery prepared =
      PrepareClientQuery(layer, query, {.prefersOutputReference = true, .method = kQueryCursor});
  // Only the trace depends on this; SetShapeCriteria puts the type into the filter in any case.
  if (WillLog(kLogEverything) && ShowsOneType(layer)) {
    LogTrace(kQueryCursor, "Setting the geometry type on the underlying DBTable.");
  }
  const TimedLine timer(kLogStep, kQueryCursor, LogCode::Detail, "Time to perform Table::Search()");
  return prepared.Search();
}

DataObjects Query(const GraphicFeatureLayer& layer, LayerQuery query, DataObjectOptions options) {
  if (options.maxRecordCount < 0) Fail(E_INVALIDARG);
  // A reference and not a copy: after QueryCursor it shows the output reference that was settled
  // there.
  const QueryFilter& filter = query.filter;
  options.method = "GraphicFeatureLayer::Query";
  options.subFields = Trim(filter.subFields).empty() ? "*" : std::string_view(filter.subFields);
  options.timeReference = filter.timeReference;
  // A page can only lower the limit: with a limit of 1000, a page of 50 gives 50 and a page of
  // 2000 leaves 1000. A negative count means no page.
  if (filter.count >= 0 && filter.count < options.maxRecordCount) {
    options.maxRecordCount = static_cast<int32_t>(filter.count);
  }
  const ComPtr<ICursor> cursor = QueryCursor(layer, query);
  DataObjects found = ObtainDataObjectArray(layer, cursor, options);
  found.spatialReference = filter.outputReference;
  found.timeReference = options.timeReference;
  return found;
}

int64_t GetCount(const GraphicFeatureLayer& layer, const LayerQuery& query) {
  constexpr std::string_view kGetCount = "GraphicFeatureLayer::GetCount";
  const PreparedQuery prepared = PrepareClientQuery(layer, query, {.method = kGetCount});
  if (AsksForEstimate(query.filter) && StatisticsFit(layer, prepared)) {
    // A negative figure means that there is no estimate, and the rows are counted after all.
    if (const int64_t count = prepared.table->EstimateCount(); count >= 0) {
      LogTrace(kGetCount, "Approximate row count obtained using table statistics from database.");
      return count;
    }
  }
  return prepared.table->Count(prepared.filter->Value());
}

IdPage QueryIDs(const GraphicFeatureLayer& layer, LayerQuery query) {
  const int64_t page = query.filter.count;
  query.filter.oneMore = true;
  IdPage found{SearchIds(layer, PrepareClientQuery(layer, query, {.method = "GraphicFeatureLayer::QueryIDs"}))};
  // With a page of 100 the search may give 101 ids; then exceeded is set and the last id is cut
  // off. Exactly 100 ids mean that nothing is left.
  found.exceeded = page >= 0 && std::ssize(found.ids) > page;
  if (found.exceeded) found.ids.resize(page);
  return found;
}

Envelope QueryExtent(const GraphicFeatureLayer& layer, LayerQuery query, int64_t* count) {
  if (layer.IsTable()) Fail(E_POINTER, Format("%s has no shapes.", layer.DataSourceTypeAndName()));
  query.filter.subFields = QuoteName(layer.geometry.geometryFieldName);
  // A row beyond the page would stretch the box, and merging equal shapes would spoil the count.
  query.filter.distinct = query.filter.oneMore = false;
  const PreparedQuery prepared =
      PrepareClientQuery(layer, query, {.prefersOutputReference = true, .method = "GraphicFeatureLayer::QueryExtent"});
  const QueryFilter& filter = prepared.filter->Value();
  const ComPtr<ISpatialReference> own = prepared.table->GetSpatialReference();
  const bool isProjected = filter.outputReference && !SameReference(filter.outputReference, own);
  Envelope extent;
  extent.reference = filter.outputReference ? filter.outputReference : own;
  // A count of 0 is a page too, and an offset alone also leaves rows out, so both need the walk
  // over the rows.
  if (isProjected || filter.count >= 0 || filter.offset > 0) {
    MeasureOneByOne(prepared, count, extent);
  } else {
    Measure(prepared, count, extent);
  }
  return extent;
}

void EstimateRows(const GraphicFeatureLayer& layer, const String& userName, int64_t* count, Envelope* extent) {
  LayerQuery query{{.userName = userName}};
  if (extent) query.filter.subFields = QuoteName(layer.geometry.geometryFieldName);
  // The query names no criteria, as all visible rows are meant, so needsCriteria is off. Preparing
  // it also tells whether the user's view is narrowed.
  const PreparedQuery prepared =
      PrepareQuery(layer, query, {.needsCriteria = false, .method = "GraphicFeatureLayer::EstimateRows"});
  ITable* const table = layer.source.table;
  // Stands for a count not yet known. EstimateCount may also give a negative one, and in both
  // cases the rows are counted below.
  if (count) *count = -1;
  const bool seesAll = !prepared.isRestricted && !ShowsOneType(layer);
  if (seesAll && count) *count = table->EstimateCount();
  if (seesAll && extent) *extent = table->EstimateExtent();
  // A file that was not prepared keeps no count and need not keep an extent.
  if (count && *count < 0) *count = prepared.table->Count(prepared.filter->Value());
  if (!extent || !extent->IsEmpty()) return;
  // With every row visible the table's own extent fits; a narrowed view has to be measured under
  // its condition and shape type.
  if (seesAll) {
    *extent = table->GetExtent();
    return;
  }
  const QueryFilter& visible = prepared.filter->Value();
  *extent = layer.source.mapLayer->GetExtentOf({.where = visible.where, .geometryType = visible.geometryType});
  extent->reference = table->GetSpatialReference();
}

std::vector<int64_t> SearchIds(const GraphicFeatureLayer& layer, const PreparedQuery& prepared) {
  return SearchIds(layer, prepared.table, prepared.filter->Value());
}

std::vector<int64_t> SearchIds(const GraphicFeatureLayer& layer, ITable* table, QueryFilter filter) {
  // Serves both a layer without an id field and an id cell that is no integer, so a caller does
  // not get a partial list.
  const auto refuse = [&] { Fail(E_FAIL, Format("%s has no object ids.", layer.DataSourceTypeAndName())); };
  if (layer.fields.oidPropName.empty()) refuse();
  // The id becomes the only column, so the first cell of a row is the id.
  filter.subFields = QuoteName(layer.fields.oidPropName);
  filter.distinct = false;
  const ComPtr<ICursor> rows = table->Search(std::move(filter));
  std::vector<int64_t> ids;
  while (const Cell* id = rows->Next()) {
    if (id->kind != Cell::Int) refuse();
    ids.push_back(id->i);
  }
  return ids;
}

IdSet FilterAccessibleIds(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                          const IdSet& ids) {
  IdSet accessible;
  // HasQueryCriteria takes an empty set for no criterion. Under rules that need none, as those of
  // EditByIdRules, such a query would not be refused, so it is not made at all.
  if (ids.IsEmpty()) return accessible;
  LayerQuery query{request};
  query.filter.ids = ids;
  accessible.AddAll(SearchIds(layer, PrepareQuery(layer, query, rules)));
  return accessible;
}

}  // namespace orvane
