#pragma once

#include <exception>
#include <span>
#include <vector>

#include "com/hresult.h"

struct sqlite3;
struct sqlite3_stmt;
struct sqlite3_value;

// The functions that the store's own SQL and the triggers of a GeoPackage call.
namespace kelvo {

// ST_IsEmpty, ST_MinX and their like, which the triggers of GeoPackages call, kelvo_length and kelvo_area(shape),
// kelvo_day_first(text), which gives a date with dots as ISO has it, and kelvo_test; and the two below.
void RegisterStoreFunctions(sqlite3* connection);
// kelvo_list.
void RegisterValueList(sqlite3* connection);
// kelvo_var, kelvo_stddev, kelvo_percentile(value, share, discrete, descending), and kelvo_extent and
// kelvo_readable_extent(shape).
void RegisterAggregates(sqlite3* connection);

// The argument of `x IN kelvo_list(?)` or `SELECT value FROM kelvo_list(?)`: numbers or texts, any count. It must
// outlive the statement's run.
struct ValueList {
  std::vector<int64_t> numbers;
  std::vector<String> texts;
};
void BindList(sqlite3_stmt* statement, int parameter, const ValueList* list);

// The first argument of kelvo_test(?, columns…): a test that SQL cannot say.
class RowTest {
 public:
  virtual ~RowTest() = default;
  // What it throws ends the statement and is kept in `failure`.
  virtual bool Passes(std::span<sqlite3_value*> columns) = 0;

  std::exception_ptr failure;
};
void BindTest(sqlite3_stmt* statement, int parameter, RowTest* test);

// Of a text or a blob; empty for null.
std::string_view BytesOf(sqlite3_value* value);

}  // namespace kelvo
