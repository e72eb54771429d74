#pragma once

#include "geodatabase/schema/catalogue.h"

// A layer that another program has saved over itself is still the same layer, though its table is a new one: with a key
// of its own, the rows numbered anew, and whatever types and names that program gives to columns. So it is made once
// more. The new data say what the layer is: its columns, its reference and its kind of shapes. The catalogue adds the
// types, and the columns that the service fills. The history says who the rows are. Functions throw.
namespace kelvo {

struct HistoryState;

namespace history {

// Our triggers go with the table. They stay where a column was renamed, added or dropped for itself.
inline bool IsRemade(const DatasetEntry& entry) {
  return entry.table && entry.table->registered && !entry.isView && entry.ourTriggers.empty();
}

inline bool HasHistory(const DatasetEntry& entry) { return entry.table->registration != Registration::NotVersioned; }

// The copy takes longest, so it is made before the unit of work, in portions between which others may write the file.
// RemakeTable takes it, unless it would make another one by then.
void CopyAhead(HistoryState& state, const DatasetEntry& entry);
// Whether there is one that holds what the table does.
bool HasCopyAhead(HistoryState& state, const DatasetEntry& entry);

// Also serves a table whose columns have other types than their fields, or that lacks one by which its rows are known.
// Its triggers and its spatial index are to be made afterwards.
void RemakeTable(HistoryState& state, const DatasetEntry& entry);
// What that has found out about the rows, once the unit of work has let go of the lock.
void ForgetRows(HistoryState& state) noexcept;

struct MissingColumn {
  String name;
  String measure;  // the SQL function that gives it from a shape, or empty
};
// The columns that the service fills and the table lacks: who made a row and who changed it, and in a table that was
// written anew its measures and what rules calculate.
std::vector<MissingColumn> FindMissingColumns(HistoryState& state, const DatasetEntry& entry);

// SQL for the values of a column as such a field has them: GDAL writes dates as texts of its own, as into CSV files,
// and spreadsheets write 2.3.2021.
String ValueFor(const Field& field, std::string_view column);

}  // namespace history
}  // namespace kelvo
