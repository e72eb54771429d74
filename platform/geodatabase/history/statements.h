#pragma once

#include <initializer_list>
#include <string_view>
#include <utility>

#include "base/sqlite.h"
#include "com/date.h"

// The code of this folder is mostly short runs of SQL, so its failures are thrown, up to the next `Guarded`.
namespace kelvo::history {

// An image that has not ended carries this as h_to; $LIVE in SQL.
inline constexpr Moment kLive = INT64_MAX;
// Later than every edit.
inline constexpr Moment kPresent = kLive - 1;

// Throws a failure; false for S_FALSE.
inline bool Yields(HRESULT result) {
  ThrowIfFailed(result);
  return result == S_OK;
}

using Placeholders = std::initializer_list<std::pair<std::string_view, std::string_view>>;
// Replaces each $name. What is put in is not looked at again, so a name of the user's may hold anything.
String Fill(std::string_view sql, Placeholders values, Placeholders more = {});

class Query : public SqliteStatement {
 public:
  template <class... Values>
  Query(SqliteConnection& connection, std::string_view sql, const Values&... values) {
    ThrowIfFailed(connection.Prepare(sql, this, values...));
  }

  bool Next() { return Yields(Step()); }
};

// The first column of the first row; 0 for NULL and for no row.
template <class... Values>
int64_t QueryNumber(SqliteConnection& connection, std::string_view sql, const Values&... values) {
  int64_t number = 0;
  ThrowIfFailed(connection.QueryValue(sql, &number, values...));
  return number;
}

}  // namespace kelvo::history
