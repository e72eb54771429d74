#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "com/work.h"
#include "geodatabase/table.h"
#include "sql/condition.h"

// Attribute rules, run over the rows that are stored. What breaks a rule, and what a reviewer objects to, is a row of
// one of four error tables. They are ordinary classes, so an error lives in the version in which it was found.
namespace kelvo {

// An error has the shape of its row, and so one table for each kind of shape.
enum class ErrorType : int32_t { Object, Point, Line, Polygon };
inline constexpr ErrorType kErrorTypes[] = {ErrorType::Object, ErrorType::Point, ErrorType::Line, ErrorType::Polygon};

std::string_view ErrorTableName(ErrorType type);
// Nothing for any other table.
std::optional<ErrorType> ErrorTypeOfTable(std::string_view name);
// An error table as it is to be made, without history.
TableInfo ErrorTableDefinition(ErrorType type);

// The condition for what a user sees of a table where rows are private to their creators. An error counts as created
// by the creator of its row, and is everybody's when that is not recorded.
String RowsOfUser(const TableInfo& table, std::string_view user);

// A calculation gave a value that a domain, a field or a constraint does not take.
inline constexpr HRESULT E_EVALUATION_REFUSED = ResultOf(0x80043747);

// A class as far as a service shows it. Other rows are not looked at, and an error tells nothing that is hidden.
struct PublishedClass {
  String name;
  Condition where{};
  // Calculations keep to these among its rows.
  Condition updatable{};
  // Of the errors, with the datum transformation to the class's; null for none.
  ComPtr<ISpatialReference> errorReference{};
  bool showsShape = true, showsGlobalId = true, showsCreator = true;
};

struct Evaluation {
  std::vector<RuleKind> kinds;  // Calculation, Validation
  std::vector<PublishedClass> classes;
  // All that are given hold together. Classes without shapes are not narrowed by the area.
  std::optional<Shape> area;
  std::vector<Selection> selections;  // by object ids; if there are any, classes without one are left out
  bool changesOnly = false;           // the rows that were edited in this branch
  // Now and then, with the rows that are done and those of the whole run.
  Work<void(int64_t done, int64_t rows)> afterBatch;
};

struct EvaluationResult {
  int64_t rows = 0, rules = 0;
  int64_t errorsIdentified = 0;  // new ones and those found again
};

// A reviewer's objection to a row, or without `objectId` to a place.
struct ReviewError {
  PublishedClass about;
  int32_t writeErrorType = 0, severity = 0;
  String message;
  std::optional<int64_t> objectId;
  std::optional<Shape> place;  // of a row: a sketch in place of its own shape
};

struct ReviewResult {
  HRESULT status = S_OK;
  ErrorType errorType = ErrorType::Object;
  int64_t errorId = -1;
  String globalId;
};

struct FloorLayer {
  ComPtr<ITable> table;
  int floorField = -1;
};

// Answered by workspaces that have the error tables. What writes belongs into an open unit of work, which the caller
// undoes after a failure.
struct IValidation : IUnknown {
  static constexpr Guid kIids[] = {"5DA08FB3-1DB7-439D-B916-01ACF26365C9"_guid,
                                   "33934744-7102-4024-9C17-BB62538E2AFE"_guid,
                                   "11C16940-1A11-438C-984D-00A7FCBD5C1B"_guid};

  virtual ComPtr<ITable> GetErrorTable(ErrorType type) = 0;
  // First the calculations, whatever their events; then a row breaks each validation rule that is false for it. An
  // error that is found again keeps its row and its marks. One of a visited row that is not found again goes, and so
  // do those of deleted rows. What reviewers wrote stays.
  virtual EvaluationResult Evaluate(const Evaluation& what) = 0;
  // One result for each, in their order: a bad one has its status and does not fail the call.
  virtual std::vector<ReviewResult> WriteReviewErrors(std::span<const ReviewError> errors) = 0;
  // These two put the status that goes with the mark, and do not store the row.
  virtual void SetException(IRow* error, bool on) = 0;
  virtual void SetResolved(IRow* error, bool on) = 0;
  // Fills LEVEL_ID from the floor field of the row in error. An error that has none gets that of the floor layers'
  // polygons around it, if they agree.
  virtual void CopyLevels(ErrorType type, std::span<const FloorLayer> layers) = 0;
};

}  // namespace kelvo
