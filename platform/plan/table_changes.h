#pragma once

#include <span>

#include "plan/preparation.h"

// Makes and changes tables, and tells the user what came of it.
namespace kelvo::plan {

// `reference` may be null for a table without shapes.
ComPtr<ITable> CreateTable(Preparation& work, const TableInfo& wanted, ISpatialReference* reference,
                           std::string_view place);

// One that a change of the table makes.
bool LacksSpatialIndex(ITable* table);
// Whether `wanted`, which began as a copy of `present`, asks for anything new.
bool Differs(const TableInfo& present, const TableInfo& wanted);
struct TableChange {
  ITable* table;
  const TableInfo* wanted;  // began as a copy of the table's description
  String place;
};
void ChangeTables(Preparation& work, std::span<const TableChange> changes);
void ChangeTable(Preparation& work, ITable* table, const TableInfo& wanted, std::string_view place);

}  // namespace kelvo::plan
