/*
 * Merges a row that both a branch and DEFAULT have changed, column by column against the image
 * they had in common. The constructor finds the positions of the special columns and prepares one
 * statement, which Read uses again for each image. Run reads the three images, picks a value for
 * each column, and stores the result in the branch with UpdateRow only when DEFAULT contributes
 * something.
 */
#include "geodatabase/history/column_merge.h"

#include <algorithm>

#include "geodatabase/store/observers.h"
#include "geodatabase/store/row_checks.h"
#include "json/vocabulary.h"
#include "sql/conversions.h"

namespace kelvo::history {
namespace {

// The outer SELECT puts the columns in the order of the table's fields, since CellReader takes
// them by their position in the layout.
String SelectImage(const DatasetEntry& entry, const ClassHistory& history) {
  String fields;
  for (const Field& field : entry.table->fields) fields += (fields.empty() ? "" : ", ") + QuoteName(field.name);
  return history.Sql("SELECT $fields FROM (SELECT $columns FROM $H r WHERE r.h_id = ?)",
                     {{"fields", fields}, {"columns", history.ImageColumns()}});
}

// A merged row keeps who made the version's own edit, and when.
std::vector<int> StampsOf(const TableInfo& info) {
  const Tracking& tracking = info.tracking;
  if (!tracking.enabled) return {};
  return {info.fields.Find(tracking.editor), info.fields.Find(tracking.edited)};
}

}  // namespace

ColumnMerge::ColumnMerge(ITable& table, const ClassHistory& history)
    : m_table(table),
      m_entry(table.Entry()),
      m_layout(RowLayout::Of(m_entry)),
      m_stamps(StampsOf(*m_entry->table)),
      m_image(table.GetStore().Connection(), SelectImage(*m_entry, history)) {
  for (const HistoryColumn& column : history.columns) {
    if (column.isGenerated) m_generated.push_back(m_entry->table->fields.Find(column.name));
  }
  // For other classes both positions stay -1, which turns off the special treatment of exceptions
  // in Run and IsException.
  if (!HoldsFindings(*table.GetStore().GetCatalogue(), *m_entry)) return;
  m_errorStatus = m_entry->table->fields.Find(c_fnValidationErrorsErrorStatus);
  m_isException = m_entry->table->fields.Find(c_fnValidationErrorsIsException);
}

RowValues ColumnMerge::Read(int64_t image) {
  RowValues values(m_layout->Count());
  m_image.Bind(image);
  if (m_image.Next()) values.PutAll(CellReader(m_layout).Read(m_image));
  m_image.Reset();
  return values;
}

// The row matters because a calculation rule may apply only to some rows; Run passes the merged
// cells.
bool ColumnMerge::IsDerived(int field, const Cell* row) const {
  const TableInfo& info = *m_entry->table;
  if (info.IsMaintained(field) || std::ranges::count(m_generated, field) > 0) return true;
  return std::ranges::any_of(info.rules, [&](const AttributeRule& rule) {
    return rule.enabled && rule.kind == RuleKind::Calculation && rule.field == field && (rule.events & kOnUpdate) &&
           AppliesTo(rule, info, row);
  });
}

bool ColumnMerge::IsException(int64_t image) { return m_isException >= 0 && Read(image)[m_isException].i != 0; }

MergeResult ColumnMerge::Run(const RowSides& row) {
  const RowValues mine = Read(row.mine), theirs = Read(row.theirs), base = Read(row.base);
  // Of two different marks of an error the exception stays.
  const int accepted = m_isException >= 0 && theirs[m_isException].i != 0 ? m_errorStatus : -1;
  RowEdit merged(m_entry);
  std::vector<int> own, contested;
  bool takesAny = false;
  // With 5 in the base, mine 5 and theirs 7 takes 7; mine 6 and theirs 5 keeps 6; mine 6 and
  // theirs 7 keeps 6 and is contested; 7 in both is passed over.
  for (int field = 0; field < m_layout->Count(); ++field) {
    merged.cells[field] = mine[field];
    if (CompareCells(mine[field], theirs[field]) == 0) continue;
    const bool isOwn = CompareCells(mine[field], base[field]) != 0;
    const bool isContested = isOwn && CompareCells(theirs[field], base[field]) != 0;
    if (isOwn && !(isContested && field == accepted)) {
      own.push_back(field);
      if (isContested) contested.push_back(field);
    } else if (!m_entry->table->IsMaintained(field)) {
      merged.cells[field] = theirs[field];
      merged.origins[field] = RowEdit::Origin::Given;
      takesAny = true;
    }
  }
  const auto counts = [&](int field) { return !IsDerived(field, merged.cells.data()); };
  // Changes in derived columns alone do not count as the branch's own, so this returns before
  // anything is written.
  if (std::ranges::none_of(own, counts)) return MergeResult::Equal;

  const MergeResult result = std::ranges::any_of(contested, counts) ? MergeResult::Conflict : MergeResult::Merged;
  // The branch's row already is the merged one, so no edit is needed.
  if (!takesAny) return result;
  for (const int stamp : m_stamps) {
    if (stamp >= 0) merged.origins[stamp] = RowEdit::Origin::Given;
  }
  try {
    // This also runs for a conflict: the branch then gets DEFAULT's uncontested columns and keeps
    // its own value in the contested ones.
    UpdateRow(m_table, row.objectId, &merged);
    return result;
  } catch (const HResultError& failure) {
    if (!IsFaultOfRow(failure.code)) throw;
    return MergeResult::Conflict;
  }
}

}  // namespace kelvo::history
