#pragma once

#include "geodatabase/store/criteria.h"
#include "geodatabase/store/row_values.h"
#include "geodatabase/table.h"

// The reading side of a table. These functions may throw.
namespace kelvo {

enum class SearchKind { Recycling, Private, Update };

HRESULT SearchRows(const SearchedClass& searched, const QueryFilter& filter, SearchKind kind, ICursor** cursor);
HRESULT AnalyseRows(const SearchedClass& searched, const QueryFilter& filter, const Analysis& what, ICursor** cursor);
// Both ignore order and page.
HRESULT CountRows(const SearchedClass& searched, const QueryFilter& filter, int64_t* count);
HRESULT FindIds(const SearchedClass& searched, const QueryFilter& filter, std::vector<int64_t>* ids);

// As AppendRows, for whoever reads all these rows in any order: in a state that differs from the plain table in few
// rows, only those are looked up there.
HRESULT AppendScannedRows(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql);

// Gives the layout what brings its shapes into the filter's output reference.
HRESULT SetOutputReference(const QueryFilter& filter, RowLayout* layout);
// The column that shows an expression: the field itself where it is nothing but a field.
Field ResultField(const Fields& fields, const Expression& expression, std::string_view name);

// The value of a filter; of null, all rows.
const QueryFilter& ValueOf(IQueryFilter* filter);

// For groups, distinct values, minimum and maximum: time stamps with an offset count by their instants, not as texts.
SqlText Comparable(const ExpressionPtr& expression);

}  // namespace kelvo
