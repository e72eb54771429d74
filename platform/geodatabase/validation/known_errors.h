#pragma once

#include <map>

#include "geodatabase/validation/error_tables.h"

namespace kelvo::errorTables {

// The errors that rules have found in one class before, while its rows are judged anew.
class KnownErrors {
 public:
  // `visited` chooses the rows that are judged.
  KnownErrors(const ErrorTables& tables, ITable* judged, QueryFilter visited);

  // Keeps the row of that error, or writes one.
  void Found(const Finding& finding);
  // Deletes those of visited rows that were not found again, and those of rows that are gone.
  void DeleteMended();

 private:
  struct Error {
    ErrorType type;
    int64_t id;
    String featureGlobalId;
    bool isMarked, isFound = false;
  };
  // Object id of the row, and rule.
  using Key = std::pair<int64_t, int32_t>;

  IdSet RowsAmong(IdSet ids, const QueryFilter& filter) const;

  const ErrorTables& m_tables;
  ComPtr<ITable> m_judged;
  QueryFilter m_visited;
  std::multimap<Key, Error> m_errors;
};

}  // namespace kelvo::errorTables
