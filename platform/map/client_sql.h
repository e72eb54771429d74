#pragma once

#include "geodatabase/filter.h"
#include "geodatabase/table_info.h"

// Clients' words about rows, on their way to a table. A table reads texts against all of its columns, so they go on as
// they were understood against the published fields, not as they came: "a.b" must not be the published b now and a
// hidden "a.b" there.
namespace kelvo {

// With the user for CURRENT_USER; null for an empty text. `known` spares another reading of the same text.
HRESULT ReadClientCondition(std::string_view text, const Fields& published, std::string_view user,
                            ExpressionPtr* condition, const ReadWhere& known = {});
// Its fields become those that are meant, and its condition is written anew.
HRESULT CheckTextSearch(const TableInfo& table, const Fields& published, std::string_view user, TextSearch* search);
HRESULT CheckFieldName(const Fields& published, String* name);

}  // namespace kelvo
