#pragma once

#include <concepts>

#include "geodatabase/table.h"

// Walking all rows of a cursor or a search.
namespace kelvo {

// Runs what uses the cells of the cursor's last step. Where their shape is malformed, the failure names class and row.
template <class Use>
void UsingCells(ICursor& rows, Use&& use) {
  try {
    use();
  } catch (const HResultError& failure) {
    rows.Blame(failure);
    throw;
  }
}

// Calls `visit(cells)`, `visit(cells, id)` or `visit(rows, cells, id)` for each row.
template <class Visit>
void ForEachRow(ICursor& rows, Visit&& visit) {
  int64_t id = -1;
  while (const Cell* cells = rows.Next(&id)) {
    UsingCells(rows, [&] {
      if constexpr (std::invocable<Visit, ICursor&, const Cell*, int64_t>) {
        visit(rows, cells, id);
      } else if constexpr (std::invocable<Visit, const Cell*, int64_t>) {
        visit(cells, id);
      } else {
        visit(cells);
      }
    });
  }
}

// The rows that the filter chooses. `visit(IRow*)` takes them as objects, which are its to keep and to store.
template <class Visit>
void ForEachRow(ITable* table, const QueryFilter& filter, Visit&& visit) {
  if constexpr (std::invocable<Visit, IRow*>) {
    const ComPtr<ICursor> rows = table->Search(filter, false);
    while (const ComPtr<IRow> row = rows->NextRow()) visit(row.Get());
  } else {
    ForEachRow(*table->Search(filter), std::forward<Visit>(visit));
  }
}

}  // namespace kelvo
