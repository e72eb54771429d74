#pragma once

#include "geodatabase/schema/catalogue.h"

// A layer that another program has saved over itself is still the same layer, though its table is a new one: with a key
// of its own, the rows numbered anew, and whatever types and names that program gives to columns. So it is made once
// more, as the catalogue knows it, and each row gets back the object id under which the history remembers its global
// id. Functions throw.
namespace kelvo {

struct HistoryState;

namespace history {

// Our triggers go with the table. They stay where a column was renamed, added or dropped for itself.
inline bool IsRemade(const DatasetEntry& entry) {
  return entry.table && entry.table->registered && !entry.isView && entry.ourTriggers.empty();
}

// Also serves a table whose columns have other types than their fields, or that lacks one by which its rows are known.
// Its triggers and its spatial index are to be made afterwards.
void RemakeTable(HistoryState& state, const DatasetEntry& entry);

// The columns that tell who made a row and who changed it, where the table lacks them and the history has them.
std::vector<String> MissingTracking(HistoryState& state, const DatasetEntry& entry);

// SQL for the values of a column as such a field has them: GDAL writes dates as texts of its own, as into CSV files.
String ValueFor(const Field& field, std::string_view column);

}  // namespace history
}  // namespace kelvo
