#pragma once

#include <vector>

#include "validation/operation.h"

// The parameters of writeErrors, and the readers of the two that are its own.
namespace orvane::validation {

struct ErrorOfLayer {
  int32_t layerId = 0;
  ReviewError error;  // `about` is not yet known
};

struct WriteErrorsParams : EditParameters {
  RuleKind category = RuleKind::RowReview;
  // Every layer that is named, also one without errors.
  std::vector<int32_t> layerIds;
  // One for each feature or place, in the order sent.
  std::vector<ErrorOfLayer> errors;
};

bool ReadCategory(WriteErrorsParams& parameters, std::string_view key);
extern const ParameterName kErrorNames[3];
// After the category, which says what an error is about.
void ReadErrors(WriteErrorsParams& parameters, std::string_view key);

}  // namespace orvane::validation
