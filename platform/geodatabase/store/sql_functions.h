#pragma once

#include <memory>
#include <span>
#include <vector>

#include "com/hresult.h"
#include "sql/fields.h"

struct sqlite3;
struct sqlite3_stmt;

namespace kelvo {

class SpatialTest;

// ST_IsEmpty, ST_MinX and their like, which the triggers of spatial indexes call; kelvo_list; kelvo_matches; and the
// aggregates kelvo_var, kelvo_stddev, kelvo_percentile(value, share, discrete) and kelvo_extent(shape).
HRESULT RegisterStoreFunctions(sqlite3* connection);

// The argument of `x IN kelvo_list(?)` or `SELECT value FROM kelvo_list(?)`: numbers or texts, any count. It must
// outlive the statement's run.
struct ValueList {
  std::vector<int64_t> numbers;
  std::vector<String> texts;
};
void BindList(sqlite3_stmt* statement, int parameter, const ValueList* list);

// The first argument of kelvo_matches(?, shape, id). A malformed shape fails the statement and is noted here.
struct ShapeCriterion {
  std::shared_ptr<SpatialTest> test;  // null: any place
  GeometryType type = GeometryType::Any;
  HRESULT failure = S_OK;
  int64_t failedId = -1;
};
void BindCriterion(sqlite3_stmt* statement, int parameter, ShapeCriterion* criterion);

}  // namespace kelvo
