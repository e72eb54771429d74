/*
 * Gives up a version's changes to chosen rows and checks that the caller was entitled to do so.
 * The rows are searched before and after the restore, since a restore can change, remove or bring
 * back a row and each case needs a different right. The check therefore follows the edit, and a
 * refusal relies on the caller to undo it.
 */
#include "base/caller.h"
#include "base/request_errors.h"
#include "geodatabase/history.h"
#include "geodatabase/table.h"
#include "geodatabase/versions.h"
#include "layer/queries.h"
#include "sibling/edit_rules.h"
#include "versionmanagement/handlers.h"

namespace orvane::versions {
namespace {

// The named rows that the version has now, and those of them that are in the caller's reach.
struct Reach {
  IdSet present, updatable, deletable;
};

Reach FindReach(const GraphicFeatureLayer& layer, ITable* table, const IdSet& ids) {
  LayerQuery query;
  // The plain search for present rows uses the ids alone. The user name takes effect in the
  // searches that go through PrepareQuery.
  query.userName = CurrentCaller().user;
  query.filter.ids = ids;
  const auto search = [&](const QueryFilter& filter) {
    IdSet rows;
    rows.AddAll(SearchIds(layer, table, filter));
    return rows;
  };
  const auto searchFor = [&](Access access) {
    return search(PrepareQuery(layer, query, EditByIdRules(access)).filter->Value());
  };
  return {
      .present = search(query.filter), .updatable = searchFor(Access::Update), .deletable = searchFor(Access::Delete)};
}

// Whose a deleted row is shows only when it is back.
bool MayRestore(int64_t id, const Reach& before, const Reach& after) {
  // A row absent before must be updatable once it is back, or still be absent. A row present
  // before needs the update right if it stays and the delete right if it goes. For example, row 7,
  // inserted in this version, disappears on restore, so it must be in before.deletable.
  if (!before.present.Contains(id)) return !after.present.Contains(id) || after.updatable.Contains(id);
  return (after.present.Contains(id) ? before.updatable : before.deletable).Contains(id);
}

}  // namespace

void RestoreCallersRows(IMapServer* map, int32_t layerId, ITable* table, const IdSet& ids) {
  if (!IsVersioned(table->Info()->registration)) {
    Fail(RefuseRequest(E_NOT_BRANCH_VERSIONED,
                       Format("%s has no versions: its edits are made for everybody.", table->Name())));
  }
  const GraphicFeatureLayer* layer = FindServedLayer(map, layerId);
  if (!layer || ids.IsEmpty()) return RestoreRows(table, ids);

  const Reach before = FindReach(*layer, table, ids);
  RestoreRows(table, ids);
  const Reach after = FindReach(*layer, table, ids);
  for (const int64_t id : ids) {
    if (!MayRestore(id, before, after))
      Fail(E_ACCESSDENIED, Format("Row %d of %s is not one that the user may edit.", id, layer->name));
  }
}

}  // namespace orvane::versions
