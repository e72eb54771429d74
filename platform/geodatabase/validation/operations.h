#pragma once

#include "geodatabase/store/workspace_object.h"
#include "geodatabase/validation.h"

// The bodies of IValidation. They throw HResultError.
namespace kelvo::errorTables {

EvaluationResult Evaluate(Workspace& workspace, const Evaluation& what);
std::vector<ReviewResult> WriteReviewErrors(Workspace& workspace, std::span<const ReviewError> errors);
void CopyLevels(ITable* errors, std::span<const FloorLayer> layers);

}  // namespace kelvo::errorTables
