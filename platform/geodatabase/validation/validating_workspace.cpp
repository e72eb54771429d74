#include "geodatabase/validation/validating_workspace.h"

#include <algorithm>

#include "com/error_info.h"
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

HRESULT PutStatus(IRow* error, int32_t code) {
  return error ? error->PutValue(errorTables::kErrorStatus, code) : E_POINTER;
}

}  // namespace

bool ValidatingWorkspace::Answers(const Guid& iid) {
  if (std::ranges::count(IValidation::kIids, iid) == 0) return Workspace::Answers(iid);
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  return std::ranges::all_of(kErrorTypes, [&](ErrorType type) { return ErrorTableIn(*catalogue, type) != nullptr; });
}

HRESULT ValidatingWorkspace::GetErrorTable(ErrorType type, ITable** table) noexcept {
  return OpenTable(ErrorTableName(type), table);
}

HRESULT ValidatingWorkspace::Evaluate(const Evaluation& what, EvaluationResult* result) noexcept {
  return result ? Write([&] { *result = errorTables::Evaluate(*this, what); }) : E_POINTER;
}

HRESULT ValidatingWorkspace::WriteReviewErrors(std::span<const ReviewError> errors,
                                               std::vector<ReviewResult>* results) noexcept {
  return results ? Write([&] { *results = errorTables::WriteReviewErrors(*this, errors); }) : E_POINTER;
}

HRESULT ValidatingWorkspace::SetException(IRow* error, bool on) noexcept {
  return PutStatus(error, on ? status::Exception : status::Open);
}

HRESULT ValidatingWorkspace::SetResolved(IRow* error, bool on) noexcept {
  return PutStatus(error, on ? status::Resolved : status::Open);
}

HRESULT ValidatingWorkspace::CopyLevels(ErrorType type, std::span<const FloorLayer> layers) noexcept {
  return Write([&] { errorTables::CopyLevels(errorTables::ErrorTables(this)[type], layers); });
}

HRESULT ValidatingWorkspace::Write(const Work<void()>& work) noexcept {
  return Guarded([&] {
    if (!IsOpen()) Fail(E_NOT_EDITING, "Errors are written inside a unit of work.");
    for (const ErrorType type : kErrorTypes) {
      const TableInfoPtr info = ErrorTableIn(*GetStore().GetCatalogue(), type);
      if (State().branch != 0 && info && !IsVersioned(info->registration))
        Fail(E_NOT_BRANCH_VERSIONED, "The error tables have no versions: everybody would see these errors.");
    }
    work();
  });
}

}  // namespace kelvo
