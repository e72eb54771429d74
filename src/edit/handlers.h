#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// The REST operations that edit features and attachments.
namespace orvane {

void HandleREST_ApplyEditsOperation(ServiceCall& call);
void HandleREST_ApplyEditsRootLevelOperation(ServiceCall& call);

void HandleREST_AddFeaturesOperation(ServiceCall& call);
void HandleREST_UpdateFeaturesOperation(ServiceCall& call);
void HandleREST_DeleteFeaturesOperation(ServiceCall& call);

// Sets fields of all rows that match, in one edit; with "async" as a job.
void HandleREST_CalculateOperation(ServiceCall& call);

// An append is always a job: a client's request is authorised and submitted, and inside the job these do the work.
void HandleREST_AppendOperation(ServiceCall& call);
void HandleREST_AppendRootLevelOperation(ServiceCall& call);

void HandleREST_ReserveObjectIds(ServiceCall& call);
void HandleREST_ReturnObjectIds(ServiceCall& call);

void HandleREST_AddAttachmentOperation(ServiceCall& call);
void HandleREST_UpdateAttachmentOperation(ServiceCall& call);
void HandleREST_DeleteAttachmentsOperation(ServiceCall& call);

}  // namespace orvane
