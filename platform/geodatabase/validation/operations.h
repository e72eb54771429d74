#pragma once

#include "geodatabase/store/store.h"
#include "geodatabase/validation.h"

// The bodies of IValidation. They throw HResultError.
namespace kelvo::errorTables {

EvaluationResult Evaluate(IWorkspace& workspace, const Evaluation& what);
std::vector<ReviewResult> WriteReviewErrors(IWorkspace& workspace, std::span<const ReviewError> errors);
void CopyLevels(ITable* errors, std::span<const FloorLayer> layers);

}  // namespace kelvo::errorTables
