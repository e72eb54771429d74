#pragma once

#include <concepts>

#include "geodatabase/table.h"

// Walking all rows of a cursor or a search.
namespace kelvo {

// Calls `visit(cells)` or `visit(cells, id)` for each row; it returns a result or nothing. The first failure, the
// cursor's or the visitor's, ends the walk and is its result; where a shape was malformed, the error names class and
// row.
template <class Visit>
HRESULT ForEachRow(ICursor* rows, Visit&& visit) {
  constexpr bool kWantsId = std::invocable<Visit, const Cell*, int64_t>;
  const Cell* cells = nullptr;
  int64_t id = -1;
  const auto visitRow = [&] {
    if constexpr (kWantsId) {
      return visit(cells, id);
    } else {
      return visit(cells);
    }
  };
  HRESULT result = S_OK;
  while ((result = rows->Step(&cells, kWantsId ? &id : nullptr)) == S_OK) {
    if constexpr (std::is_void_v<decltype(visitRow())>) {
      visitRow();
    } else {
      result = visitRow();
    }
    if (Failed(result)) return rows->Blame(result);
  }
  return Failed(result) ? result : S_OK;
}

// The same for code that throws.
template <class Visit>
void ForEachRow(ICursor& rows, Visit&& visit) {
  int64_t id = -1;
  while (const Cell* cells = rows.Next(&id)) {
    const HRESULT visited = Guarded([&] {
      if constexpr (std::invocable<Visit, const Cell*, int64_t>) {
        visit(cells, id);
      } else {
        visit(cells);
      }
    });
    ThrowIfFailed(rows.Blame(visited));
  }
}

// The rows that the filter chooses. `visit(IRow*)` takes them as objects, which are its to keep and to store.
template <class Visit>
void ForEachRow(ITable* table, QueryFilter filter, Visit&& visit) {
  if constexpr (std::invocable<Visit, IRow*>) {
    const ComPtr<ICursor> rows = table->Search(std::move(filter), false);
    while (const ComPtr<IRow> row = rows->NextRow()) visit(row.Get());
  } else {
    ForEachRow(*table->Search(std::move(filter)), std::forward<Visit>(visit));
  }
}

}  // namespace kelvo
