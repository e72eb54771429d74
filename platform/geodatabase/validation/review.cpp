// The errors that people write.

#include "base/deadline.h"
#include "geodatabase/validation/error_tables.h"
#include "geodatabase/validation/operations.h"
#include "geometry/projection.h"

namespace kelvo::errorTables {
namespace {

// False when there is no such row among the published ones.
bool DescribeRow(const ErrorTables& tables, ITable* table, const ReviewError& error, Finding* finding) {
  // Fills the finding from the row. The id and the where clause apply together, so a row that
  // exists but fails the clause counts as missing.
  const auto reference = WithTransformationsOf(error.about.errorReference, table->GetSpatialReference());
  ForEachRow(table, {.where = error.about.where, .ids = IdSet{*error.objectId}},
             [&](const Cell* row) { tables.Describe(*table->Info(), error.about, reference, row, finding); });
  // Write leaves the object id unset, so it has a value only if the callback ran for a row.
  return finding->objectId.has_value();
}

ReviewResult Write(const ErrorTables& tables, ITable* table, const ReviewError& error) {
  Finding finding{.classId = table->Id(),
                  .ruleId = error.writeErrorType,
                  .ruleKind = error.objectId ? RuleKind::RowReview : RuleKind::PlaceReview,
                  .severity = error.severity,
                  .message = error.message};
  const auto features = query<IFeatureClass>(table);
  // This type serves the failure results alone: that of the given place, else that of the class,
  // else None. A success reports the type of the shape that was written.
  const GeometryType shapes = error.place ? error.place->type : features ? features->ShapeType() : GeometryType::None;
  if (error.objectId && !DescribeRow(tables, table, error, &finding)) return {E_NO_SUCH_ROW, ErrorTypeOf(shapes)};
  // A given place replaces the shape that came from the row; a row review without one keeps the
  // row's. With neither row nor place an empty shape goes through Fit and the check below.
  if (error.place || !error.objectId) {
    finding.shape = tables.Fit(error.place.value_or(Shape()));
    if (finding.shape.IsEmpty()) return {E_INVALID_GEOMETRY, ErrorTypeOf(shapes)};
  }
  const ComPtr<IRow> row = tables.Insert(finding);
  return {S_OK, ErrorTypeOf(finding.shape.type), row->Id(), row->GetValue(kGlobalId).AsText()};
}

}  // namespace

// Gives one result for each error in the order of the input. A missing row or an unusable shape
// becomes a result and the loop goes on, while an exception ends the whole call.
std::vector<ReviewResult> WriteReviewErrors(IWorkspace& workspace, std::span<const ReviewError> errors) {
  const ErrorTables tables(&workspace);
  std::vector<ReviewResult> results;
  ComPtr<ITable> table;
  for (const ReviewError& error : errors) {
    CheckDeadline();
    // The last table is kept open, so errors grouped by class open it once.
    if (!table || table->Name() != error.about.name) table = workspace.OpenTable(error.about.name);
    results.push_back(Write(tables, table, error));
  }
  return results;
}

}  // namespace kelvo::errorTables
