#pragma once

#include "plan/preparation.h"

// Whether the rows that a table has contradict a plan. Both throw, naming a row or a value.
namespace kelvo::plan {

// Looks only at the fields of which `wanted` asks more than the table's description does.
void CheckPresentRows(ITable* table, const TableInfo& wanted, std::string_view place);
// No value but null may stand in the field twice.
void CheckIsKey(ITable* table, int field, std::string_view place);

}  // namespace kelvo::plan
