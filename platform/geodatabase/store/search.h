#pragma once

#include "geodatabase/store/criteria.h"
#include "geodatabase/store/row_values.h"
#include "geodatabase/table.h"

// The reading side of a table.
namespace kelvo {

enum class SearchKind { Recycling, Private, Update };

ComPtr<ICursor> SearchRows(const SearchedClass& searched, const QueryFilter& filter, SearchKind kind);
// Ignores order and page.
std::vector<int64_t> FindIds(const SearchedClass& searched, const QueryFilter& filter);

// As AppendRows, for whoever reads all these rows in any order: in a state that differs from the plain table in few
// rows, only those are looked up there.
void AppendScannedRows(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql);

// Gives the layout what brings its shapes into the filter's output reference.
void SetOutputReference(const QueryFilter& filter, RowLayout* layout);
// The column that shows an expression: the field itself where it is nothing but a field.
Field ResultField(const Fields& fields, const Expression& expression, std::string_view name);

// For groups, distinct values, minimum and maximum: time stamps with an offset count by their instants, not as texts.
SqlText Comparable(const ExpressionPtr& expression);

}  // namespace kelvo
