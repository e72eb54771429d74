/*
 * Adds validation to a workspace whose file has the error tables, and hands the work to the
 * functions of errorTables. Evaluate, WriteReviewErrors and CopyLevels pass CheckWrites first, so
 * they need an open unit of work. SetException and SetResolved only put a status into the row that
 * they are given; they neither check nor call Store.
 */
#include "geodatabase/validation/validating_workspace.h"

#include <algorithm>

#include "geodatabase/history.h"
#include "geodatabase/validation/error_tables.h"
#include "geodatabase/validation/operations.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

namespace status = ValidationErrorStatus;

// Null unless it is there with its columns.
TableInfoPtr ErrorTableIn(const Catalogue& catalogue, ErrorType type) {
  const DatasetEntryPtr entry = catalogue.Find(ErrorTableName(type));
  return entry && entry->table && errorTables::HasColumns(*entry->table, type) ? entry->table : nullptr;
}

}  // namespace

bool ValidatingWorkspace::Answers(const Guid& iid) {
  // Other interfaces are left to the base class, so a file without error tables still answers
  // those. For validation one missing table or column is enough to refuse.
  if (std::ranges::count(IValidation::kIids, iid) == 0) return IWorkspace::Answers(iid);
  // Held for the whole check, so that all tables are judged by the same catalogue.
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  return std::ranges::all_of(kErrorTypes, [&](ErrorType type) { return ErrorTableIn(*catalogue, type) != nullptr; });
}

ComPtr<ITable> ValidatingWorkspace::GetErrorTable(ErrorType type) { return OpenTable(ErrorTableName(type)); }

EvaluationResult ValidatingWorkspace::Evaluate(const Evaluation& what) {
  CheckWrites();
  return errorTables::Evaluate(*this, what);
}

std::vector<ReviewResult> ValidatingWorkspace::WriteReviewErrors(std::span<const ReviewError> errors) {
  CheckWrites();
  return errorTables::WriteReviewErrors(*this, errors);
}

void ValidatingWorkspace::SetException(IRow* error, bool on) {
  // Shares its field with SetResolved: setting one state replaces the other, and switching either
  // off gives Open.
  error->PutValue(errorTables::kErrorStatus, on ? status::Exception : status::Open);
}

void ValidatingWorkspace::SetResolved(IRow* error, bool on) {
  error->PutValue(errorTables::kErrorStatus, on ? status::Resolved : status::Open);
}

void ValidatingWorkspace::CopyLevels(ErrorType type, std::span<const FloorLayer> layers) {
  CheckWrites();
  errorTables::CopyLevels(errorTables::ErrorTables(this)[type], layers);
}

void ValidatingWorkspace::CheckWrites() {
  if (!IsOpen()) Fail(E_NOT_EDITING, "Errors are written inside a unit of work.");
  for (const ErrorType type : kErrorTypes) {
    const TableInfoPtr info = ErrorTableIn(*GetStore().GetCatalogue(), type);
    // Branch 0 passes without versioned tables, and so does a table that ErrorTableIn does not
    // find.
    if (State().branch != 0 && info && !IsVersioned(info->registration))
      Fail(E_NOT_BRANCH_VERSIONED, "The error tables have no versions: everybody would see these errors.");
  }
}

}  // namespace kelvo
