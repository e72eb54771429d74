/*
 * Compares two states of a class by pairing, for each row, the number of its earlier image with
 * that of its later one. ReadDifferences chooses a SELECT of candidates for DEFAULT, for a branch
 * between two moments, or for a branch's own changes; ReadPairs runs it and sorts the pairs into
 * inserts, updates and deletes. OpenDifferences then applies filters and opens cursors on the
 * images, while GetDifferenceIds only collects ids. ReadTouched counts changes instead of
 * comparing states, and GetHeirs follows ranges of units from one row to others.
 */
#include "geodatabase/history/differences.h"

#include "base/text.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/part_links.h"
#include "geodatabase/row_lineage.h"
#include "geodatabase/schema/asset_tables.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace history {
namespace {

// Pairs each own image of the branch with DEFAULT's image at its h_base, so that later changes in
// DEFAULT do not appear as changes of the branch. An image from 10 to 20 counts at 10 and at 19,
// but not at 20.
String OwnChanges(HistoryState& state, const ClassHistory& history, int64_t version, Moment at) {
  // These words lead to the index of the live images.
  const String lives = at == kPresent ? history.Sql("x.h_to = $LIVE")
                                      : history.Sql("x.h_from <= $m AND x.h_to > $m", {{"m", std::to_string(at)}});
  return history.Sql(R"(
      SELECT x.fid, o.h_id AS earlier, x.h_id AS later FROM $H x LEFT JOIN $H o ON o.h_id = $base
      WHERE x.h_version = $v AND $lives AND x.h_own AND NOT ($unchanged))",
                     {{"base", history.ImageAt("x.fid", "0", "x.h_base")},
                      {"v", std::to_string(version)},
                      {"lives", lives},
                      {"unchanged", LeavesRowAsItWas(state, history, at)}});
}

// The window excludes its beginning and includes its end: between 100 and 200, a change at 100
// belongs to the earlier state and one at 200 to the later. A row changed several times in between
// gives one pair. The + makes fid an expression, so that SQLite does not choose an index on it for
// the DISTINCT.
String ChangesOfDefault(const ClassHistory& history, const String& from, const String& to) {
  return history.Sql(
      R"(
      SELECT fid, $earlier AS earlier, $later AS later
      FROM (SELECT DISTINCT +fid AS fid FROM $H WHERE h_version = 0 AND h_from > $from AND h_from <= $to) k)",
      {{"earlier", history.ImageAt("k.fid", "0", from)},
       {"later", history.ImageAt("k.fid", "0", to)},
       {"from", from},
       {"to", to}});
}

// A row may differ when one of the branch's images began or ended, or when a reconcile brought in one of DEFAULT's.
String ChangesOfBranch(const ClassHistory& history, const String& version, const String& from, const String& to) {
  // On each side the version's own image goes before DEFAULT's at the ancestor. An own image of a
  // delete is found as well, so DEFAULT's row does not show through. If the ancestor moved from
  // 100 to 150, DEFAULT's images from 101 to 150 are candidates too; if it did not move, that
  // range is empty. min and max make the order of the two ancestors irrelevant.
  const String fromAncestor = AncestorAt(version, from), toAncestor = AncestorAt(version, to);
  return history.Sql(R"(
      SELECT fid, coalesce($ownEarlier, $defaultEarlier) AS earlier, coalesce($ownLater, $defaultLater) AS later FROM (
        SELECT +fid AS fid FROM $H WHERE h_version = $v AND h_from > $from AND h_from <= $to
        UNION SELECT +fid FROM $H WHERE h_version = $v AND h_to > $from AND h_to <= $to AND h_to < $LIVE
        UNION SELECT +fid FROM $H WHERE h_version = 0 AND h_from > min($ancestors) AND h_from <= max($ancestors)) k)",
                     {{"ownEarlier", history.ImageAt("k.fid", version, from)},
                      {"defaultEarlier", history.ImageAt("k.fid", "0", fromAncestor)},
                      {"ownLater", history.ImageAt("k.fid", version, to)},
                      {"defaultLater", history.ImageAt("k.fid", "0", toAncestor)},
                      {"ancestors", fromAncestor + ", " + toAncestor},
                      {"v", version},
                      {"from", from},
                      {"to", to}});
}

// The values of a feature need not tell that it has another 3D model, as one of the same size. Its asset maps do.
String HasOtherModel(HistoryState& state, const ClassHistory& history, int64_t version, Moment from, Moment to) {
  // Gives an SQL condition on the later image n, or "0" where no asset map can matter. It calls
  // ReadDifferences for the maps, which comes back here for their class; a class without asset
  // maps ends the recursion.
  const CataloguePtr catalogue = state.store.GetCatalogue();
  const DatasetEntryPtr features = catalogue->Find(history.id);
  const DatasetEntryPtr maps = features ? objects3d::FindAssetTables(*catalogue, *features).maps : nullptr;
  if (!maps || maps->table->registration == Registration::NotVersioned) return "0";
  const ClassHistoryPtr ofMaps = state.HistoryOf(maps->id);
  const HistoryColumn* owner = ofMaps->FindColumn(objects3d::kParentGlobalId);
  const HistoryColumn* globalId = history.FindColumn(history.globalIdName);
  String images;
  // Both images of a map are listed, so if its owner has changed, the former and the new feature
  // both count. The pairs (0, 7) and (5, 8) become the JSON array [0,7,5,8], where the 0 of an
  // insert stands for no image.
  for (const ImagePair& pair : ReadDifferences(state, *ofMaps, version, from, to)) {
    images += Format("%s%d,%d", images.empty() ? "" : ",", pair.before, pair.after);
  }
  if (images.empty() || !owner || !globalId) return "0";
  return ofMaps->Sql("n.$globalId IN (SELECT $owner FROM $H WHERE h_id IN (SELECT value FROM json_each('[$images]')))",
                     {{"globalId", globalId->inImages}, {"owner", owner->inImages}, {"images", images}});
}

// A first moment of 0 or less asks for the branch's own changes against DEFAULT, and a second of 0
// or less means the present, so neither is checked then. Equal moments are allowed.
ImagePairs ReadDifferences(ITable& table, Moment from, Moment to) {
  const TableInfoPtr info = table.Info();
  if (info->registration != Registration::ArchivingOnly && info->registration != Registration::BranchVersioned) {
    Fail(E_NOTIMPL, Format("%s does not track its changes.", info->name));
  }
  if (from > 0) CheckReachesBack(*info, from);
  if (to > 0 && to < from) Fail(E_INVALIDARG, "The first moment lies after the second.");
  HistoryState& state = table.GetStore().History().State();
  return ReadDifferences(state, *state.HistoryOf(info->id), VersionOfRows(*info, table.Owner().State()), from, to);
}

// The ids of the rows that are there on that side, and meet the filter.
IdSet RowsMeeting(ITable& table, const QueryFilter& filter, ImagePairs pairs, int64_t ImagePair::* side) {
  // An inserted row has no earlier side and a deleted one no later side, so these pairs are
  // dropped before the filter runs.
  const Change absent = side == &ImagePair::before ? Change::Insert : Change::Delete;
  std::erase_if(pairs, [&](const ImagePair& pair) { return pair.kind == absent; });
  // KeepMatching gets the wanted side in `after`, whichever it is. The pairs are a copy, so the
  // caller's keep their numbers.
  for (ImagePair& pair : pairs) pair.after = pair.*side;
  KeepMatching(table, filter, &pairs);
  IdSet ids;
  for (const ImagePair& pair : pairs) ids.Add(pair.objectId);
  return ids;
}

// Sees the changes as a view with this filter would. With a filter of height > 10, a row going
// from 8 to 12 becomes an insert, 12 to 8 a delete, 12 to 15 stays an update, and 8 to 9 vanishes.
ImagePairs SeenThrough(ITable& table, const QueryFilter& filter, const ImagePairs& pairs) {
  const IdSet were = RowsMeeting(table, filter, pairs, &ImagePair::before);
  const IdSet are = RowsMeeting(table, filter, pairs, &ImagePair::after);
  ImagePairs seen;
  for (const ImagePair& pair : pairs) {
    const bool was = were.Contains(pair.objectId), is = are.Contains(pair.objectId);
    if (is) seen.push_back(was ? pair : ImagePair{pair.objectId, Change::Insert, 0, pair.after});
    // Its later values may lie outside.
    if (was && !is) seen.push_back({pair.objectId, Change::Delete, pair.before, pair.before});
  }
  return seen;
}

class DifferenceCursor : public Object<IDifferenceCursor> {
 public:
  // `before` is null for inserts.
  DifferenceCursor(ComPtr<ICursor> rows, ComPtr<ICursor> before)
      : m_rows(std::move(rows)), m_before(std::move(before)) {}

  std::optional<RowDifference> Next() override {
    // Both cursors advance together, so they must give the rows of the same pairs in the same
    // order. The rows of the later side decide when it ends.
    RowDifference difference{.row = m_rows->NextRow(), .before = m_before ? m_before->NextRow() : nullptr};
    return difference.row ? std::optional(std::move(difference)) : std::nullopt;
  }

 private:
  ComPtr<ICursor> m_rows, m_before;
};

}  // namespace

// `pairs` is a SELECT of fid, earlier and later, where either number may be NULL. With `byValue`,
// a row present on both sides counts only if a column differs or `changed` holds; without it, each
// such row counts as an update.
ImagePairs ReadPairs(SqliteConnection& connection, const ClassHistory& history, std::string_view pairs, bool byValue,
                     std::string_view changed) {
  // The leading 0 makes a valid row value out of a list that begins with a comma, even if there
  // are no columns. IS NOT takes two NULLs as equal, where <> would give NULL.
  const String differ =
      Fill("((0 $earlier) IS NOT (0 $later) OR $changed)",
           {{"earlier", history.Each(", o.$image")}, {"later", history.Each(", n.$image")}, {"changed", changed}});
  // IS 0 is false for a missing image as well as for a delete, so both mean that the row is
  // absent, and a row absent on both sides is dropped. MATERIALIZED has the candidates worked out
  // once, before the joins use their image numbers.
  SqliteStatement rows(connection, history.Sql(R"(
      WITH p AS MATERIALIZED ($pairs)
      SELECT p.fid, o.h_id, n.h_id, o.h_deleted IS 0, n.h_deleted IS 0
      FROM p LEFT JOIN $H o ON o.h_id = p.earlier LEFT JOIN $H n ON n.h_id = p.later
      WHERE (o.h_deleted IS 0) <> (n.h_deleted IS 0) OR (o.h_deleted IS 0 AND $differ) ORDER BY p.fid)",
                                               {{"pairs", pairs}, {"differ", byValue ? differ : "1"}}));
  ImagePairs found;
  while (rows.Next()) {
    const bool wasThere = rows.Integer(3), isThere = rows.Integer(4);
    // For a delete, `after` is the image of the delete, which has the last values, or the earlier
    // image if there is no later one: earlier 4 and later NULL give 4 for both.
    found.push_back({.objectId = rows.Integer(0),
                     .kind = !wasThere ? Change::Insert
                             : isThere ? Change::Update
                                       : Change::Delete,
                     .before = wasThere ? rows.Integer(1) : 0,
                     .after = rows.Integer(rows.IsNull(2) ? 1 : 2)});
  }
  return found;
}

ImagePairs ReadDifferences(HistoryState& state, const ClassHistory& history, int64_t version, Moment from, Moment to) {
  SqliteConnection& connection = state.store.Connection();
  // Anything beyond kPresent counts as the present, which OwnChanges recognises by exactly this
  // value.
  to = to > 0 ? std::min(to, kPresent) : kPresent;
  // DEFAULT has nothing to be compared with here, so it gives no pairs. OwnChanges leaves out the
  // unchanged rows itself, so no comparison by value is needed.
  if (from <= 0)
    return version == 0 ? ImagePairs() : ReadPairs(connection, history, OwnChanges(state, history, version, to), false);
  const String first = std::to_string(from), second = std::to_string(to);
  // By value, since a reconcile or a post gives rows other images without changing them.
  return ReadPairs(connection, history,
                   version == 0 ? ChangesOfDefault(history, first, second)
                                : ChangesOfBranch(history, std::to_string(version), first, second),
                   true, HasOtherModel(state, history, version, from, to));
}

// In a branch an image also ends without a successor: by a restore, and by a reconcile after its post.
std::vector<TouchedRow> ReadTouched(SqliteConnection& connection, const ClassHistory& history, int64_t version,
                                    Moment from, Moment to) {
  // Each image that began in the window counts as one change of its row.
  String images = history.Sql("SELECT +fid AS fid, h_id FROM $H WHERE h_version = ?1 AND h_from > ?2 AND h_from <= ?3");
  if (version != 0) {
    // Adds the images that ended without another beginning at that moment, and those of DEFAULT
    // that a moved ancestor brought in. An end with a successor must not count, or one edit would
    // count twice: images from 10 to 20 and from 20 on give 2 changes between 5 and 30, not 3.
    images += history.Sql(R"(
        UNION ALL SELECT +fid, h_id FROM $H e WHERE h_version = ?1 AND h_to > ?2 AND h_to <= ?3 AND h_to < $LIVE
          AND NOT EXISTS (SELECT 1 FROM $H n WHERE n.fid = e.fid AND n.h_version = ?1 AND n.h_to >= e.h_to
            AND +n.h_from = e.h_to)
        UNION ALL SELECT +fid, h_id FROM $H WHERE h_version = 0 AND h_from > min($ancestors) AND h_from <= max($ancestors))",
                          {{"ancestors", AncestorAt("?1", "?2") + ", " + AncestorAt("?1", "?3")}});
  }
  // UNION ALL has kept every image, so count(*) is the number of changes, and max(h_id) the image
  // with the highest number among them.
  SqliteStatement rows(connection, "SELECT fid, count(*), max(h_id) FROM (" + images + ") GROUP BY fid ORDER BY fid",
                       version, from, to);
  std::vector<TouchedRow> touched;
  while (rows.Next()) touched.push_back({rows.Integer(0), rows.Integer(1), rows.Integer(2)});
  return touched;
}

}  // namespace history

using namespace history;

ComPtr<IDifferenceCursor> OpenDifferences(ITable* table, Change kind, Moment from, Moment to, const QueryFilter* filter,
                                          Filtering filtering) {
  ImagePairs pairs = ReadDifferences(*table, from, to);
  // This must come before the choice by kind, since it turns some updates into inserts or deletes.
  // Filtering of the result comes after it and looks at the later image, which for a delete has
  // the last values.
  if (filter && filtering == Filtering::AsView) pairs = SeenThrough(*table, *filter, pairs);
  std::erase_if(pairs, [&](const ImagePair& pair) { return pair.kind != kind; });
  if (filter && filtering == Filtering::OfResult) KeepMatching(*table, *filter, &pairs);
  // Inserts have no earlier image, so they get no second cursor. This one is opened first, because
  // the next line moves the pairs away.
  ComPtr<ICursor> before = kind == Change::Insert ? nullptr : OpenImages(*table, pairs, &ImagePair::before, filter);
  return Make<DifferenceCursor>(OpenImages(*table, std::move(pairs), &ImagePair::after, filter), std::move(before));
}

DifferenceIds GetDifferenceIds(ITable* table, Moment from, Moment to) {
  DifferenceIds ids;
  for (const ImagePair& pair : ReadDifferences(*table, from, to)) {
    (pair.kind == Change::Insert   ? ids.inserts
     : pair.kind == Change::Update ? ids.updates
                                   : ids.deletes)
        .Add(pair.objectId);
  }
  return ids;
}

bool HasEverHad(ITable* table, const Guid& globalId) {
  HistoryState& state = table->GetStore().History().State();
  return LinkEnd(state, table->Id(), state.HistoryOf(table->Id())->globalIdName).Knew(GuidText(globalId));
}

// Finds the rows that took over units between `first` and `last` from this row. Each image of the
// row with a living predecessor is a step; the other rows written in the same version at the same
// moment are its candidates. A candidate must now overlap the units the row had before, must not
// have overlapped them itself before, and must not overlap what the row has left. A class without
// versions has no steps to follow and gives an empty result.
UnitHeirs GetHeirs(ITable* table, int64_t objectId, int32_t first, int32_t last) {
  UnitHeirs heirs;
  if (table->Info()->registration == Registration::NotVersioned) return heirs;
  Store& store = table->GetStore();
  const ClassHistoryPtr history = store.History().State().HistoryOf(table->Id());
  // SQL for the image that a row had just before a step: the version's own, or else DEFAULT's at
  // the ancestor of that time. An image ends just before its h_to, so for a step at 50 the state
  // at 49 is the one it replaced.
  const auto imageBefore = [&](const String& step, std::string_view row) {
    const String version = step + ".h_version", moment = step + ".h_from - 1";
    return Format("coalesce(%s, %s)", history->ImageAt(row, version, moment),
                  history->ImageAt(row, "0", AncestorAt(version, moment)));
  };
  // A post is one step, however much it brings; the version may still have its single ones. The rows of one device
  // never share a unit, neither before a step nor after it, so one that has any beside this row is of another device.
  SqliteStatement rows(store.Connection(),
                       history->Sql(R"(
      WITH step AS MATERIALIZED (
        SELECT e.h_version, e.h_from, e.h_deleted AS has_gone, e.$first AS first, e.$last AS last,
          b.$first AS first_before, b.$last AS last_before,
          e.h_deleted AND EXISTS (SELECT 1 FROM $H o WHERE o.h_version = e.h_version AND o.h_from = e.h_from
            AND o.h_deleted AND o.fid <> ?1 AND o.$first <= b.$last AND o.$last >= b.$first) AS has_another_gone
        FROM $H e CROSS JOIN $H b ON b.h_id = $thisBefore
        WHERE e.fid = ?1 AND e.h_to > e.h_from AND NOT b.h_deleted)
      SELECT n.fid, NOT step.has_gone AND b.h_id IS NULL, NOT step.has_another_gone AND b.h_id IS NOT NULL
      FROM step CROSS JOIN $H n ON n.h_version = step.h_version AND n.h_from = step.h_from AND n.h_to > n.h_from
      LEFT JOIN $H b ON b.h_id = $otherBefore AND NOT b.h_deleted
      WHERE n.fid <> ?1 AND NOT n.h_deleted AND n.$first <= ?3 AND n.$last >= ?2
        AND n.$first <= step.last_before AND n.$last >= step.first_before
        AND (step.has_gone OR n.$first > step.last OR n.$last < step.first)
        AND (b.h_id IS NULL OR b.$first > step.last_before OR b.$last < step.first_before))",
                                    {{"first", history->FindColumn(kFirstUnitField)->inImages},
                                     {"last", history->FindColumn(kLastUnitField)->inImages},
                                     {"thisBefore", imageBefore("e", "?1")},
                                     {"otherBefore", imageBefore("step", "n.fid")}}),
                       objectId, first, last);
  while (rows.Next()) {
    heirs.all.Add(rows.Integer(0));
    // The row lives on and the other one is new: 1 to 10 shrinks to 1 to 6, and a new row has 7 to
    // 10.
    if (rows.Integer(1)) heirs.parts.Add(rows.Integer(0));
    // The other row existed before: 1 to 10 is deleted while the row with 11 to 20 grows to 1 to
    // 20. It does not count as joined if another row with overlapping units was deleted in the
    // same step.
    if (rows.Integer(2)) heirs.joined.Add(rows.Integer(0));
  }
  return heirs;
}

}  // namespace kelvo
