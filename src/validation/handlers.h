#pragma once

#include "validation/operation.h"

// The operations of the validation server, each in the file of its name.
namespace orvane::validation {

HRESULT HandleREST_EvaluateOperation(Call& call);
HRESULT HandleREST_UpdateErrorsOperation(Call& call);
HRESULT HandleREST_WriteErrorsOperation(Call& call);

}  // namespace orvane::validation
