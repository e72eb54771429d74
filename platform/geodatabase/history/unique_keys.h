#pragma once

#include "geodatabase/history/class_history.h"

// A statement that says OR REPLACE removes the rows that stand in its way in any unique index, and runs no delete
// trigger for them. They are found afterwards among the images, by the values of the new row. Functions throw.
namespace kelvo::history {

struct UniqueKey {
  struct Part {
    String inTable, inImages, collation;  // quoted
    String column = {};
  };
  // None for a partial index and for one on an expression: their rivals cannot be looked up.
  std::vector<Part> parts;
};

// Those of the plain table, but for the object id and the global id.
std::vector<UniqueKey> ReadOtherKeys(SqliteConnection& connection, const ClassHistory& history);
// Whether every row can be found among the images by each of these. Not after another program has made an index.
bool FindsRowsByOtherKeys(SqliteConnection& connection, const ClassHistory& history);
void IndexOtherKeys(SqliteConnection& connection, const ClassHistory& history);

// SQLite judges each row at once, so rows of the plain table that pass on their unique values cannot be written in any
// order. This gives these rows values that nobody else has, until each gets its own: in all such columns, or in `only`
// those that will be written.
void FreeUniqueValues(SqliteConnection& connection, const ClassHistory& history, const IdSet& objectIds,
                      const std::vector<String>* only = nullptr);

}  // namespace kelvo::history
