#pragma once

#include <optional>
#include <string_view>

#include "com/date.h"
#include "com/unknown.h"
#include "geodatabase/filter.h"
#include "geodatabase/types.h"

// A class with history keeps its current default state in its plain table. Every change of a row, in whatever version,
// also writes an image of the row into the class's history table. Versions, past moments and differences are queries
// on those images.

namespace kelvo {

class IRow;
class ITable;
class IWorkspace;
struct TableInfo;

// Whether each version has rows of its own.
bool IsVersioned(Registration registration);
// Whether "what changed since" can be told by global id: what change tracking and replicas need.
bool IsChangeTracked(const TableInfo& info);

// The same dataset in a version (name, GUID text, or empty for the one it is in) at a moment (0 or less: now). Gives
// `table` itself when nothing differs. E_NO_SUCH_VERSION; E_HISTORY_MISSING when no history reaches back that far.
ComPtr<ITable> OpenTableAt(ITable* table, std::string_view version, Moment moment);

// Where SQL finds the rows of a class in one state. All texts are ready SQL.
struct TableSource {
  // What follows FROM: the quoted table, or a query in brackets with the same columns.
  String name;
  // A SELECT of the object ids whose rows may differ from the plain table; empty when `name` is the plain table.
  String changed;
  // What INSERT, UPDATE and DELETE name; empty in a past moment. In a branch it is a view: no changes(), no last
  // insert id, no RETURNING, and an insert brings its object id.
  String target;
  bool writable = false;
  // Like `name`, for the rows that come neither from the plain table nor from `imageBoxes`, and maybe a few more;
  // empty with `changed`.
  String images = {};
  // What follows FROM to search a branch's own rows like a spatial index; may be empty.
  String imageBoxes = {};
  // The same in place of the class's spatial index, where the ids are not those of its rows.
  String index = {};
  // Where `name` cannot seek an object id: like it, for the one row whose id is the parameter "?".
  String oneRow = {};
};

enum class Change { Insert, Delete, Update };

// The row of a delete is its last state; `before` is the row at the first moment, null for an insert.
struct RowDifference {
  ComPtr<IRow> row, before;
};

// The rows of one kind of change between two moments, by ascending object id.
struct IDifferenceCursor : IUnknown {
  static constexpr Guid kIids[] = {"7D14EFF1-5529-4247-93D7-426C5C59250E"_guid};

  // Rows stay valid after the next call.
  virtual std::optional<RowDifference> Next() = 0;
};

// What a filter means for differences.
enum class Filtering {
  // It is tested on the row that Next gives.
  OfResult,
  // For those who copy its rows: an update that brings a row in is an insert, and one that takes it out a delete.
  // The row of any delete is then that of the first moment.
  AsView,
};

// In the version in which the table was opened; later edits never enter. `from` 0: what a branch itself has changed,
// nothing on DEFAULT. `filter` may be null.
// E_NOTIMPL: the class offers no differences. E_HISTORY_MISSING: history does not reach back to `from`.
ComPtr<IDifferenceCursor> OpenDifferences(ITable* table, Change kind, Moment from, Moment to, const QueryFilter* filter,
                                          Filtering filtering = Filtering::OfResult);

struct DifferenceIds {
  IdSet inserts;
  IdSet updates;
  IdSet deletes;
};

DifferenceIds GetDifferenceIds(ITable* table, Moment from, Moment to);

}  // namespace kelvo
