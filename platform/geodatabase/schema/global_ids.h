#pragma once

#include "base/key_stream.h"
#include "geodatabase/schema/catalogue.h"

// The column of global ids takes NULL and has no default, since other programs either cannot read a computed one or
// copy its text. Triggers give their rows an id, put theirs into braces and capitals, and give one back that an update
// has taken away, as some programs do with every column that their data lack. They do so by an UPDATE: other triggers
// pass over a row that lacks its id, and heed the update that follows.
namespace kelvo::schema {

// The SQL condition that a value ("NEW.global_id") is missing or not in our form.
String LacksGlobalId(std::string_view value);

// The SQL of a text in our form; NULL for one that is NULL or empty.
String InOurForm(std::string_view value);
// The same, and NULL for what is no GUID.
String GuidInOurForm(std::string_view value);

// Gives a global id to each row that lacks one. An id that differs from another in its form alone stays as it is.
String FormGlobalIdsSql(std::string_view table, std::string_view column);

// Those of today, or any that give each row an id.
bool LacksGlobalIdTriggers(const TableInfo& info, const DatasetEntry& entry);
bool GivesGlobalIds(const DatasetEntry& entry);
void CreateGlobalIdTriggers(SqliteConnection& connection, const TableInfo& info, std::string_view table);

// Some programs see a unique text, and append "_1" to that of a copied row, and to the keys that name it. The table
// kelvo_copied_id says which id stands for such a text; false when it is there.
bool CreateCopiedIds(SqliteConnection& connection);
// The SQL condition that a value is one, and its id once a row with the text and its taker was inserted there. That is
// 0 for the copy itself, and a number of their own for the children of each relationship.
String IsCopiedId(std::string_view value);
String IdOfCopy(std::string_view value);

using GuidSecret = KeyStream::Block;
GuidSecret NewGuidSecret();

inline constexpr char kNextGuidFunction[] = "kelvo_next_guid";
// From now on that function gives random GUIDs in rising order, enough for the rows of the table. The same secret and
// number of rows give the same ones: files rely on that.
void OfferRisingGuids(SqliteConnection& connection, std::string_view table, const GuidSecret& secret);

// For a column that is new, or has just been declared to hold GUIDs or global ids: brings its values into our form,
// and gives every row a global id. That is no edit of the rows, so no trigger runs, unless a history must follow.
void FormGuids(SqliteConnection& connection, std::string_view table, const Field& field, bool asEdit = false);

// For a table of an older file, or one that another program has built anew: ids for its rows, and the triggers.
void MendGlobalIds(SqliteConnection& connection, const DatasetEntry& entry);

}  // namespace kelvo::schema
