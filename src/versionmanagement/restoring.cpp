#include "versionmanagement/restoring.h"

#include "base/caller.h"
#include "base/errors.h"
#include "geodatabase/versions.h"
#include "layer/queries.h"
#include "sibling/edit_rules.h"

namespace orvane::versions {
namespace {

// The named rows that the version has now, and those of them that are in the caller's reach.
struct Reach {
  IdSet present, updatable, deletable;
};

HRESULT FindReach(const GraphicFeatureLayer& layer, ITable* table, const IdSet& ids, Reach* reach) {
  const auto search = [&](PreparedQuery& prepared, IdSet* rows) {
    std::vector<int64_t> found;
    prepared.table = table;
    RETURN_IF_FAILED(SearchIds(layer, prepared, &found));
    rows->AddAll(found);
    return S_OK;
  };
  LayerQuery query;
  query.userName = CurrentCaller().user;
  query.filter.ids = ids;
  PreparedQuery all;
  all.filter = MakeFilter(query.filter);
  RETURN_IF_FAILED(search(all, &reach->present));
  for (const auto& [access, rows] :
       {std::pair(Access::Update, &reach->updatable), {Access::Delete, &reach->deletable}}) {
    PreparedQuery allowed;
    RETURN_IF_FAILED(PrepareQuery(layer, query, EditByIdRules(access), &allowed));
    RETURN_IF_FAILED(search(allowed, rows));
  }
  return S_OK;
}

// Whose a deleted row is shows only when it is back.
bool MayRestore(int64_t id, const Reach& before, const Reach& after) {
  if (!before.present.Contains(id)) return !after.present.Contains(id) || after.updatable.Contains(id);
  return (after.present.Contains(id) ? before.updatable : before.deletable).Contains(id);
}

}  // namespace

HRESULT RestoreCallersRows(IMapServer* map, int32_t layerId, ITable* table, const IdSet& ids) {
  const GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(FindServedLayer(map, layerId, &layer));
  if (!layer || ids.IsEmpty()) return RestoreRows(table, ids);

  Reach before, after;
  RETURN_IF_FAILED(FindReach(*layer, table, ids, &before));
  RETURN_IF_FAILED(RestoreRows(table, ids));
  RETURN_IF_FAILED(FindReach(*layer, table, ids, &after));
  for (const int64_t id : ids) {
    if (!MayRestore(id, before, after))
      return Refuse(E_ACCESSDENIED, Format("Row %d of %s is not one that the user may edit.", id, layer->name));
  }
  return S_OK;
}

}  // namespace orvane::versions
