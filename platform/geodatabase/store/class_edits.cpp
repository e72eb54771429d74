#include "geodatabase/store/class_edits.h"

#include <algorithm>

#include "base/time.h"
#include "geodatabase/store/outermost_shapes.h"
#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geometry/stored.h"
#include "sql/conversions.h"
#include "sql/expression.h"

namespace kelvo {

void ClassEdits::Change::Add(const Change& other) {
  rows += other.rows;
  box.Union(other.box);
  recount |= other.recount;
  happened |= other.happened;
}

void ClassEdits::NoteChange(int32_t dataset, int64_t rows, const Envelope& box) {
  m_changes.push_back({.dataset = dataset, .rows = rows, .box = {box.xMin, box.yMin, box.xMax, box.yMax, nullptr}});
}

void ClassEdits::NoteBulkChange(int32_t dataset) {
  m_changes.push_back({.dataset = dataset, .box = {}, .recount = true});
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
  Change sum{.dataset = dataset, .box = {}, .happened = false};
  for (const Change& change : m_changes) {
    if (change.dataset == dataset) sum.Add(change);
  }
  return sum;
}

HRESULT ClassEdits::Write() {
  if (m_changes.empty()) return S_OK;
  Moment moment = 0;
  RETURN_IF_FAILED(m_store.History().GetMoment(&moment));
  for (const DatasetEntryPtr& entry : m_store.GetCatalogue()->datasets) {
    const Change change = Pending(entry->id);
    if (!change.happened || !entry->table) continue;
    RETURN_IF_FAILED(WriteContents(*entry, change, moment));
    if (entry->table->registered) RETURN_IF_FAILED(WriteClassState(*entry, change, moment));
  }
  return S_OK;
}

HRESULT ClassEdits::WriteContents(const DatasetEntry& entry, const Change& change, Moment moment) {
  RETURN_IF_FAILED(m_store.Execute("UPDATE gpkg_contents SET last_change = ? WHERE table_name = ? COLLATE NOCASE",
                                   StoredDateText(moment).View(), entry.tableName));
  if (change.box.IsEmpty()) return S_OK;
  Envelope extent;
  RETURN_IF_FAILED(GetExtent(entry, &extent));
  return m_store.Execute(
      "UPDATE gpkg_contents SET min_x = ?, min_y = ?, max_x = ?, max_y = ? WHERE table_name = ? COLLATE NOCASE",
      extent.xMin, extent.yMin, extent.xMax, extent.yMax, entry.tableName);
}

HRESULT ClassEdits::WriteClassState(const DatasetEntry& entry, const Change& change, Moment moment) {
  int64_t rows = -1;
  RETURN_IF_FAILED(GetRowCount(entry, &rows));
  if (change.recount || rows < 0) {
    RETURN_IF_FAILED(m_store.QueryInteger("SELECT count(*) FROM " + QuoteName(entry.tableName), &rows));
  }
  // Readers see the edit from now on, however long ago it began: what they have read until now must be older.
  return m_store.Execute(
      "INSERT INTO kelvo_class_state(dataset, row_count, last_edit) VALUES(?1, ?2, ?3) "
      "ON CONFLICT(dataset) DO UPDATE SET row_count = ?2, last_edit = max(?3, ifnull(last_edit, 0) + 1)",
      entry.id, rows, std::max(moment, NowMoment()));
}

HRESULT ClassEdits::GetRowCount(const DatasetEntry& entry, int64_t* rows) {
  *rows = -1;
  if (!entry.table->registered || entry.isView) return S_OK;
  const HRESULT read =
      m_store.QueryInteger("SELECT row_count FROM kelvo_class_state WHERE dataset = ?", rows, entry.id);
  RETURN_IF_FAILED(read);
  if (read == S_OK && *rows >= 0) *rows = std::max<int64_t>(*rows + Pending(entry.id).rows, -1);
  return S_OK;
}

HRESULT ClassEdits::GetLastEdit(const DatasetEntry& entry, Moment* moment) {
  *moment = 0;
  if (Pending(entry.id).happened) return m_store.History().GetMoment(moment);
  if (entry.table->registered) {
    RETURN_IF_FAILED(
        m_store.QueryInteger("SELECT last_edit FROM kelvo_class_state WHERE dataset = ?", moment, entry.id));
    // Other programs leave our record alone, but not the history.
    Moment inHistory = 0;
    RETURN_IF_FAILED(m_store.History().GetLastChange(*entry.table, &inHistory));
    *moment = std::max(*moment, inHistory);
    if (*moment == 0) return S_OK;
  }
  // Without history other programs tell of their edits only here, and by a clock that may be ahead.
  CachedStatement contents;
  RETURN_IF_FAILED(m_store.Prepare("SELECT last_change FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE",
                                   &contents, entry.tableName));
  const HRESULT stepped = contents->Step();
  RETURN_IF_FAILED(stepped);
  Moment changed = 0;
  if (stepped == S_OK && ParseStoredDate(contents->Text(0), &changed)) {
    *moment = std::max(*moment, std::min(changed, NowMoment()));
  }
  return S_OK;
}

HRESULT ClassEdits::GetRecordedExtent(const DatasetEntry& entry, Envelope* extent) {
  RETURN_IF_FAILED(ReadExtent(entry, extent));
  if (!extent->IsEmpty()) extent->Union(Pending(entry.id).box);
  return S_OK;
}

HRESULT ClassEdits::GetExtent(const DatasetEntry& entry, Envelope* extent) {
  RETURN_IF_FAILED(ReadExtent(entry, extent));
  if (extent->IsEmpty()) RETURN_IF_FAILED(MeasureExtent(entry, extent));
  extent->Union(Pending(entry.id).box);
  return S_OK;
}

HRESULT ClassEdits::ReadExtent(const DatasetEntry& entry, Envelope* extent) {
  *extent = {.reference = entry.reference};
  CachedStatement contents;
  RETURN_IF_FAILED(
      m_store.Prepare("SELECT min_x, min_y, max_x, max_y FROM gpkg_contents "
                      "WHERE table_name = ? COLLATE NOCASE AND min_x <= max_x AND min_y <= max_y",
                      &contents, entry.tableName));
  const HRESULT stepped = contents->Step();
  RETURN_IF_FAILED(stepped);
  if (stepped == S_OK) {
    *extent = {contents->Number(0), contents->Number(1), contents->Number(2), contents->Number(3), entry.reference};
  }
  return S_OK;
}

// May read every shape, so the answer is kept until somebody commits.
HRESULT ClassEdits::MeasureExtent(const DatasetEntry& entry, Envelope* extent) {
  int64_t dataVersion = 0;
  RETURN_IF_FAILED(m_store.QueryInteger("PRAGMA data_version", &dataVersion));
  MeasuredExtent& measured = m_measured[entry.tableName];
  if (measured.dataVersion != dataVersion) {
    SqlText sql;
    CachedStatement shapes;
    sql << "SELECT " << QuoteName(entry.table->fields[entry.table->shape].name);
    RETURN_IF_FAILED(AppendOutermostRows(m_store, entry, &sql));
    RETURN_IF_FAILED(sql.Prepare(m_store, &shapes));
    Envelope all, box;
    HRESULT stepped;
    while ((stepped = shapes->Step()) == S_OK) {
      // A malformed shape fails those who read it, not everybody who asks where the class lies.
      if (!shapes->IsNull(0) && Succeeded(StoredEnvelope(shapes->Blob(0), &box))) all.Union(box);
    }
    RETURN_IF_FAILED(stepped);
    measured = {dataVersion, all};
  }
  extent->Union(measured.box);
  return S_OK;
}

}  // namespace kelvo
