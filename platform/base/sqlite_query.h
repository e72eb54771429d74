#pragma once

#include <string_view>

#include "base/sqlite.h"

// Short runs of SQL, whose failures are thrown.
namespace kelvo {

// Throws a failure; false for S_FALSE.
inline bool Yields(HRESULT result) {
  ThrowIfFailed(result);
  return result == S_OK;
}

// The first column of the first row; 0 for NULL and for no row.
template <class... Values>
int64_t QueryNumber(SqliteConnection& connection, std::string_view sql, const Values&... values) {
  int64_t number = 0;
  ThrowIfFailed(connection.QueryValue(sql, &number, values...));
  return number;
}

}  // namespace kelvo
