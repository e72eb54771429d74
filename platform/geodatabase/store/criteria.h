#pragma once

#include "geodatabase/filter.h"
#include "geodatabase/history.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/store/sql_text.h"

// Writes the criteria of a filter as SQL.
namespace kelvo {

class ITable;

// One class as one search reads it.
struct SearchedClass {
  // In its own state.
  explicit SearchedClass(ITable& table);
  SearchedClass(ITable& table, TableSource source);

  const TableInfo& Info() const { return *entry->table; }
  bool HasId() const { return Info().objectId >= 0; }
  // Quoted.
  String Column(int field) const { return QuoteName(Info().fields[field].name); }
  String IdColumn() const { return Column(Info().objectId); }

  ITable* table;
  DatasetEntryPtr entry;
  TableSource source;
};

// All criteria of the filter; nothing where it has none.
void AppendCriteria(const SearchedClass& searched, const QueryFilter& filter, SqlText* where);
// Appends " FROM … WHERE …" with them.
void AppendRows(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql);
// Appends one condition. `near`, which may be null, selects the rows to which a spatial index narrows the search.
void AppendTextCriterion(const SearchedClass& searched, const TextSearch& search, const SqlText* near, SqlText* sql);
// Appends LIMIT and OFFSET where they cut anything off; a count below 0 is all.
void AppendPage(int64_t offset, int64_t count, SqlText* sql);

// The rows in which the field holds that value; none for null.
QueryFilter WithKey(std::string_view field, const Cell& key);

}  // namespace kelvo
