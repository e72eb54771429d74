#pragma once

#include "geodatabase/store/write_plan.h"

// What stands between a caller's values and the table.
namespace kelvo {

// Fail, with the label of a row that was refused on its way into a table.
[[noreturn]] void FailRow(HRESULT code, std::string_view text);
// A row has a unique value that another has, which may still give it up. The code is E_FIELD_VALUE.
struct ValueIsTaken : HResultError {
  explicit ValueIsTaken(HResultError refusal) : HResultError(std::move(refusal)) {}
};
[[noreturn]] void FailTaken(std::string_view text);
// Whether a row was refused for what it holds; any other failure of a write ends the whole edit.
bool IsFaultOfRow(HRESULT failure);
// E_INVALID_GEOMETRY for stored bytes that cannot be read.
[[noreturn]] void FailStoredShape(std::string_view className, int64_t id);

// Whether a text is short enough for its field.
void CheckLength(const Field& field, const Cell& cell);
// Nulls, lengths, subtype, domains and field groups. Of a stored row (`before`) only what changes: old faults hinder no
// edit.
void CheckValues(const TableInfo& info, const RowEdit& row, const Cell* before);

// What the expression of a rule may ask for: the user, the moment of the edit, other classes.
class RuleEnvironment : public SqlEnvironment {
 public:
  explicit RuleEnvironment(ITable& table);
  RuleEnvironment(const RuleEnvironment&) = delete;
  RuleEnvironment& operator=(const RuleEnvironment&) = delete;

  Cell Evaluate(const WritePlan::Rule& rule, const Cell* row);

 private:
  Cell ReadClass(std::span<const Cell> arguments);

  ITable& m_table;
  Moment m_utc = 0;
  const AttributeRule* m_rule = nullptr;  // the one that is evaluated
  ComPtr<ICursor> m_cursor;               // holds the bytes of the last result
};

// Whether the row is of the rule's subtype.
bool AppliesTo(const AttributeRule& rule, const TableInfo& info, const Cell* row);
// Only this breaks a rule: a condition that is unknown does not.
inline bool IsFalse(const Cell& condition) { return condition.kind == Cell::Int && condition.i == 0; }

// The calculations and constraints for that event, in their order.
void RunRules(ITable& table, const WritePlan& plan, int32_t event, RowEdit* row);

// The bytes that the class stores for a shape; nothing when it stores null.
std::optional<String> EncodeShape(const DatasetEntry& entry, Shape shape);

}  // namespace kelvo
