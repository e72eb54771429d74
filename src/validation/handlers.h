#pragma once

#include "validation/operation.h"

// The operations of the validation server with the tables of their parameters, each in the file of its name.
namespace orvane::validation {

struct EvaluateParams;
struct UpdateErrorsParams;
struct WriteErrorsParams;
extern const ParameterTable<EvaluateParams> kEvaluateParameters;
extern const ParameterTable<UpdateErrorsParams> kUpdateErrorsParameters;
extern const ParameterTable<WriteErrorsParams> kWriteErrorsParameters;

void HandleREST_EvaluateOperation(Call& call);
void HandleREST_UpdateErrorsOperation(Call& call);
void HandleREST_WriteErrorsOperation(Call& call);

}  // namespace orvane::validation
