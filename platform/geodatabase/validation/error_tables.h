#pragma once

#include <array>

#include "geodatabase/each_row.h"
#include "geodatabase/validation.h"

// The rows of the error tables. Like all in this folder it throws HResultError.
namespace kelvo::errorTables {

// Those of every error table, in their order. Tables with shapes have "shape" behind them, and then comes the
// tracked creator, which older files lack.
enum Column : int {
  kObjectId,
  kGlobalId,
  kErrorStatus,
  kFeatureClassId,
  kFeatureObjectId,
  kFeatureGlobalId,
  kRuleId,
  kRuleType,
  kIsException,
  kSeverity,
  kErrorMessage,
  kLevelId,
  kShape,
};
std::string_view NameOf(Column column);
// Whether a table of an error table's name has these columns.
bool HasColumns(const TableInfo& info, ErrorType type);

// What an error says.
struct Finding {
  int32_t classId = 0;
  std::optional<int64_t> objectId;
  String globalId;
  Variant creator = Variant::Null();
  int32_t ruleId = 0;  // of a reviewer's error its kind
  RuleKind ruleKind = RuleKind::Validation;
  int32_t severity = 0;
  std::string_view message;
  Shape shape;  // as ErrorTables::Fit gives it
};

ErrorType ErrorTypeOf(GeometryType shapes);

class ErrorTables {
 public:
  explicit ErrorTables(IWorkspace* workspace);

  ITable* operator[](ErrorType type) const { return m_tables[static_cast<size_t>(type)]; }

  // The shape as an error table holds it: flat, in its reference, a point for several, the outline of a body. Of the
  // type None when nothing is left of it.
  Shape Fit(Shape shape) const;
  // Sets class, ids and shape from a row of all fields, as far as they are published.
  void Describe(const TableInfo& info, const PublishedClass& published, ISpatialReference* reference, const Cell* row,
                Finding* finding) const;

  // A new open error.
  ComPtr<IRow> Insert(const Finding& finding) const;
  // Writes only if it says something else now.
  void Renew(int64_t errorId, const Finding& finding) const;

 private:
  std::array<ComPtr<ITable>, std::size(kErrorTypes)> m_tables;
  ComPtr<ISpatialReference> m_reference;
};

}  // namespace kelvo::errorTables
