#pragma once

#include <exception>

#include "geodatabase/history.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/table.h"
#include "sql/expression.h"

// The statements that write a class's rows, worked out once.
namespace kelvo {

// What is the same for all rows that are written to one class in one state.
struct WritePlan {
  struct Rule {
    const AttributeRule* rule = nullptr;
    ExpressionPtr expression;
    // Of a calculation.
    const Field* target = nullptr;
    bool readsClock = false;
  };

  struct UniqueKey {
    std::vector<int> fields;
    String columns;
    // Gives the ids of the rows with these values.
    String find;
  };

  const TableInfo& Info() const { return *entry->table; }

  DatasetEntryPtr entry;
  RowLayoutPtr layout;
  TableSource source;
  String idColumn;   // quoted
  String insertAll;  // with a parameter for each field
  // SQLite cannot give the id of a new row, or not early enough.
  bool drawsIds = false;
  // Positions, -1 for none.
  int creator = -1, created = -1, editor = -1, edited = -1;
  std::vector<Rule> rules;
  // Why they cannot be read: another program may have dropped a column. Then RunRules refuses every row, while rows
  // that were written past the rules can be followed.
  std::exception_ptr ruleFailure;
  // Of a branch, whose view has no indexes that would judge its rows.
  std::vector<UniqueKey> uniqueKeys;
  // Held open, or each edited row would plan the writing of its dirty area anew.
  std::vector<ComPtr<ITable>> dirtyAreas;
};

// The expression is null for an empty condition.
WritePlan::Rule ReadRule(const TableInfo& info, const AttributeRule& rule);
// E_NO_PERMISSION for a class that cannot be written in this state.
std::shared_ptr<const WritePlan> MakeWritePlan(ITable& table);
// An INSERT with a parameter for each of these fields.
String InsertStatement(const WritePlan& plan, std::span<const int> fields);

}  // namespace kelvo
