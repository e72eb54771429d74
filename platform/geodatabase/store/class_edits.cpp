#include "geodatabase/store/class_edits.h"

#include <algorithm>

#include "base/time.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/store/outermost_shapes.h"
#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geometry/stored.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

// What other programs have written into a table without history, and nobody has followed yet.
Moment GetUnfollowedEdit(Store& store, const DatasetEntry& entry) {
  if (!store.HasNews() || store.GetCatalogue()->format != schema::kCatalogueFormat) return 0;
  const auto latest = store.QueryInteger(
      "SELECT last_moment FROM kelvo_geodatabase WHERE EXISTS (SELECT 1 FROM kelvo_other_edit WHERE dataset = ?)",
      entry.id);
  return latest.value_or(0);
}

}  // namespace

void ClassEdits::Change::Add(const Change& other) {
  rows += other.rows;
  box.Union(other.box);
  gone.Union(other.gone);
  recount |= other.recount;
  happened |= other.happened;
}

void ClassEdits::NoteChange(int32_t dataset, int64_t rows, const Envelope& box, const Envelope& gone) {
  const auto plain = [](const Envelope& all) { return Envelope{all.xMin, all.yMin, all.xMax, all.yMax, nullptr}; };
  m_changes.push_back({.dataset = dataset, .rows = rows, .box = plain(box), .gone = plain(gone)});
}

void ClassEdits::NoteBulkChange(int32_t dataset) {
  m_changes.push_back({.dataset = dataset, .box = {}, .gone = {}, .recount = true});
}

void ClassEdits::ForgetExtentOfEmpty(const DatasetEntry& entry) {
  m_measured.erase(entry.tableName);
  m_store.Execute(Format("UPDATE gpkg_contents SET min_x = NULL, min_y = NULL, max_x = NULL, max_y = NULL "
                         "WHERE table_name = ? COLLATE NOCASE AND min_x IS NOT NULL AND NOT EXISTS (SELECT 1 FROM %s)",
                         QuoteName(entry.tableName)),
                  entry.tableName);
}

void ClassEdits::Mark() { m_marks.push_back(m_changes.size()); }

// What is kept joins the changes of the savepoint round it, so the list stays as short as the classes are few.
void ClassEdits::EndMark(size_t depth, bool keep) noexcept {
  const auto inner = m_changes.begin() + m_marks[depth];
  const auto outer = m_changes.begin() + (depth == 0 ? 0 : m_marks[depth - 1]);
  auto end = inner;
  for (auto change = inner; keep && change != m_changes.end(); ++change) {
    const auto same = std::find_if(outer, end, [&](const Change& known) { return known.dataset == change->dataset; });
    if (same == end) {
      *end++ = *change;
    } else {
      same->Add(*change);
    }
  }
  m_changes.erase(end, m_changes.end());
  m_marks.resize(depth);
}

void ClassEdits::Forget() noexcept {
  if (!m_changes.empty()) m_measured.clear();
  m_changes.clear();
  m_marks.clear();
}

ClassEdits::Change ClassEdits::Pending(int32_t dataset) const {
  Change sum{.dataset = dataset, .box = {}, .gone = {}, .happened = false};
  for (const Change& change : m_changes) {
    if (change.dataset == dataset) sum.Add(change);
  }
  return sum;
}

void ClassEdits::Write() {
  if (m_changes.empty()) return;
  const Moment moment = m_store.History().GetMoment();
  for (const DatasetEntryPtr& entry : m_store.GetCatalogue()->datasets) {
    const Change change = Pending(entry->id);
    if (!change.happened || !entry->table) continue;
    WriteContents(*entry, change, moment);
    if (entry->table->registered) WriteClassState(*entry, change, moment);
  }
  if (!m_store.GetCatalogue()->isOurs) return;
  // Clients go on from the last edit, so the next one needs a later moment.
  m_store.Execute(R"(
      UPDATE kelvo_geodatabase SET last_moment = latest, seen = latest
        FROM (SELECT max(last_edit) AS latest FROM kelvo_class_state) WHERE latest > last_moment)");
}

void ClassEdits::WriteContents(const DatasetEntry& entry, const Change& change, Moment moment) {
  m_store.Execute("UPDATE gpkg_contents SET last_change = ? WHERE table_name = ? COLLATE NOCASE",
                  StoredDateText(moment).View(), entry.tableName);
  if (change.rows < 0) ForgetExtentOfEmpty(entry);
  const bool isAnew = HasLostBorder(entry, change.gone);
  if (change.box.IsEmpty() && !isAnew) return;
  if (isAnew) m_measured.erase(entry.tableName);
  const Envelope extent = isAnew ? MeasureExtent(entry) : GetExtent(entry);
  m_store.Execute(
      "UPDATE gpkg_contents SET min_x = ?, min_y = ?, max_x = ?, max_y = ? WHERE table_name = ? COLLATE NOCASE",
      extent.xMin, extent.yMin, extent.xMax, extent.yMax, entry.tableName);
}

// Else one misplaced row would widen every map for ever. Without an index each such edit would read all shapes.
bool ClassEdits::HasLostBorder(const DatasetEntry& entry, const Envelope& gone) {
  if (gone.IsEmpty() || entry.spatialIndex.empty() || m_store.IsInMaking(entry.id)) return false;
  // GDAL records it a hair wider than the rows.
  const Envelope inside = ReadExtent(entry).Widened(-TolerancesOf(entry.reference).xy);
  return !inside.Contains(gone);
}

void ClassEdits::WriteClassState(const DatasetEntry& entry, const Change& change, Moment moment) {
  int64_t rows = GetRowCount(entry);
  if (change.recount || rows < 0) rows = *m_store.QueryInteger("SELECT count(*) FROM " + QuoteName(entry.tableName));
  // Readers see the edit from now on, however long ago it began: what they have read until now must be older.
  m_store.Execute(
      "INSERT INTO kelvo_class_state(dataset, row_count, last_edit) VALUES(?1, ?2, ?3) "
      "ON CONFLICT(dataset) DO UPDATE SET row_count = ?2, last_edit = max(?3, ifnull(last_edit, 0) + 1)",
      entry.id, rows, std::max(moment, NowMoment()));
}

int64_t ClassEdits::GetRowCount(const DatasetEntry& entry) {
  if (!entry.table->registered || entry.isView) return -1;
  const int64_t written =
      m_store.QueryInteger("SELECT row_count FROM kelvo_class_state WHERE dataset = ?", entry.id).value_or(-1);
  return written < 0 ? -1 : std::max<int64_t>(written + Pending(entry.id).rows, -1);
}

Moment ClassEdits::GetLastEdit(const DatasetEntry& entry) {
  if (Pending(entry.id).happened) return m_store.History().GetMoment();
  Moment moment = 0;
  if (entry.table->registered) {
    moment = m_store.QueryInteger("SELECT last_edit FROM kelvo_class_state WHERE dataset = ?", entry.id).value_or(0);
    // Other programs leave our record alone, but not the history.
    moment = std::max({moment, m_store.History().GetLastChange(*entry.table), GetUnfollowedEdit(m_store, entry)});
    if (moment == 0) return 0;
  }
  // Without history other programs tell of their edits only here, and by a clock that may be ahead.
  CachedStatement contents =
      m_store.Prepare("SELECT last_change FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE", entry.tableName);
  Moment changed = 0;
  if (contents->Next() && ParseStoredDate(contents->Text(0), &changed)) {
    moment = std::max(moment, std::min(changed, NowMoment()));
  }
  return moment;
}

Envelope ClassEdits::GetRecordedExtent(const DatasetEntry& entry) {
  Envelope extent = ReadExtent(entry);
  if (!extent.IsEmpty()) extent.Union(Pending(entry.id).box);
  return extent;
}

Envelope ClassEdits::GetExtent(const DatasetEntry& entry) {
  Envelope extent = ReadExtent(entry);
  // A table that another program is writing anew has no shapes to measure, or no index yet.
  if (extent.IsEmpty() && !m_store.IsInMaking(entry.id)) extent.Union(MeasureExtent(entry));
  extent.Union(Pending(entry.id).box);
  return extent;
}

Envelope ClassEdits::ReadExtent(const DatasetEntry& entry) {
  CachedStatement contents = m_store.Prepare(
      "SELECT min_x, min_y, max_x, max_y FROM gpkg_contents "
      "WHERE table_name = ? COLLATE NOCASE AND min_x <= max_x AND min_y <= max_y",
      entry.tableName);
  if (!contents->Next()) return {.reference = entry.reference};
  return {contents->Number(0), contents->Number(1), contents->Number(2), contents->Number(3), entry.reference};
}

// May read every shape, so the answer is kept until somebody commits.
const Envelope& ClassEdits::MeasureExtent(const DatasetEntry& entry) {
  const int64_t dataVersion = *m_store.QueryInteger("PRAGMA data_version");
  MeasuredExtent& measured = m_measured[entry.tableName];
  if (measured.dataVersion != dataVersion) {
    SqlText sql;
    sql << "SELECT " << QuoteName(entry.table->fields[entry.table->shape].name);
    AppendOutermostRows(m_store, entry, &sql);
    CachedStatement shapes = sql.Prepare(m_store);
    Envelope all;
    while (shapes->Next()) {
      // A malformed shape fails those who read it, not everybody who asks where the class lies.
      if (const auto box = TryStoredEnvelope(shapes->Blob(0))) all.Union(*box);
    }
    measured = {dataVersion, all};
  }
  return measured.box;
}

}  // namespace kelvo
