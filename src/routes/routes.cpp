/*
 * Holds the table that decides, for each resource path and operation, which handler answers, who
 * may call it and which parameters it knows. Descriptions and fixed refusals are open to
 * everybody, while queries mostly ask for Readers and changes for Editors under the word of their
 * operation. A dynamic layer's features, popups and attachments use the same handlers and
 * parameter tables as those of a stored layer, so a change to one reaches both. The table is a
 * compile-time constant without state, and Routes is the way to it from outside.
 */
#include "routes/routes.h"

#include "assets3d/handlers.h"
#include "edit/edit_parameters.h"
#include "edit/handlers.h"
#include "map/operations.h"
#include "query/handlers.h"
#include "query/layer_ids.h"
#include "request/jobs.h"
#include "request/refusals.h"
#include "request/request_values.h"
#include "rest/jobs.h"
#include "rest/layer_resources.h"
#include "rest/root_resource.h"
#include "sync/handlers.h"
#include "sync/sync_parameters.h"
#include "templates/handlers.h"
#include "templates/template_parameters.h"

namespace orvane {

// Not in the unnamed namespace: json/parameters.h says why.
inline constexpr char kNoFeatures[] = "Resource: features is not supported. Resource: feature is supported.";
inline constexpr char kNoRelationship[] = "Resource: relationship is not supported";
// Refuses one entry below a layer's "relationshipsFor3D"; the list is answered by
// HandleREST_RelationshipsFor3DResource. Both rows are open to everybody, so a caller gets this
// text whatever capabilities it holds.
inline constexpr char kNoRelationshipFor3D[] = "Resource: relationshipFor3D is not supported";

namespace {

void RefuseRelatedRecords(ServiceCall& call) {
  // The argument is evaluated first, so the error is written to the response before Fail is
  // entered. This handler returns nothing, which leaves Fail as the only place where the result of
  // AnswerError goes.
  Fail(AnswerError(call.response, 400, "A dynamic layer has no related records."));
}

// Path, operation, handler, who may call it, the table of its parameters; then its formats, which only describe. The
// words of the rules are those of service/operation_capabilities.cpp.
constexpr Route<GraphicOrvane> kRoutes[] = {
    // The service.
    {"", "", HandleREST_RootResource, kEverybody, kRootParameters},
    {"relationships", "", HandleREST_RelationshipsResource, kEverybody},
    {"relationships/*", "", Unsupported<kNoRelationship>, kEverybody},
    {"", "applyEdits", HandleREST_ApplyEditsRootLevelOperation, Editors("applyEdits"), kServiceEditsParameters, "json"},
    {"", "append", HandleREST_AppendRootLevelOperation, Editors("append"), kServiceAppendParameters, "json"},
    {"jobs", "", Unsupported<kNoJobs>, kEverybody},
    // Who may poll depends on the job, so the handler decides.
    {"jobs/*", "", HandleREST_JobResource, kEverybody},

    // Queries of the service.
    {"", "query", HandleREST_QueryFromServiceOperation, Readers("queryFromService"), kServiceQueryParameters,
     "json,amf"},
    {"", "queryDataElements", HandleREST_QueryDataElements, Readers("queryDataElements"), kLayersParameters, "json"},
    {"", "getEstimates", HandleREST_GetEstimatesFromService, Readers("getEstimates"), kLayersParameters, "json"},
    {"", "queryContingentValues", HandleREST_QueryContingentValuesOperation, Describers("queryContingentValues"),
     kLayersParameters, "pbf,json"},
    {"", "queryDomains", HandleREST_QueryDomainsOperation, Describers("queryDomains"), kLayersParameters, "json"},
    {"jobs/*", "queryDomains", HandleREST_QueryDomainsOperation, Describers("queryDomains"), kLayersParameters, "json"},

    // Shared templates.
    {"sharedTemplates", "", HandleREST_SharedTemplatesResource, kEverybody},
    {"sharedTemplates/templates", "", HandleREST_SharedTemplatesTemplatesResource, kEverybody, kTemplateListParameters,
     "json,pbf"},
    {"sharedTemplates", "query", HandleREST_SharedTemplatesQueryOperation, kEverybody, kTemplateQueryParameters,
     "json,pbf"},
    {"sharedTemplates", "add", HandleREST_SharedTemplatesAddOperation, Editors("sharedTemplateEditing"),
     kTemplateAddParameters, "json"},
    {"sharedTemplates", "update", HandleREST_SharedTemplatesUpdateOperation, Editors("sharedTemplateEditing"),
     kTemplateUpdateParameters, "json"},
    {"sharedTemplates", "delete", HandleREST_SharedTemplatesDeleteOperation, Editors("sharedTemplateEditing"),
     kTemplateDeleteParameters, "json"},

    // Replicas and changes. Which capability a new replica needs, Sync or Extract, depends on its model.
    {"", "createReplica", HandleREST_CreateReplicaOperation, Holders("extract"), kCreateReplicaParameters, "json"},
    {"", "synchronizeReplica", HandleREST_SynchronizeReplicaOperation, Editors(""), kSynchronizeParameters, "json"},
    {"", "unregisterReplica", HandleREST_UnregisterReplicaOperation, Holders("unregisterReplica"),
     kUnregisterParameters, "json"},
    {"replicas", "", HandleREST_ReplicasResource, Readers("replicas"), kReplicaListParameters},
    {"replicas/*", "", HandleREST_ReplicaResource, Readers("replica")},
    {"", "extractChanges", HandleREST_ExtractChanges, Readers("extractChanges"), kExtractChangesParameters, "json"},

    // Its layers.
    {"layers", "", HandleREST_LayersResource, kEverybody, kLayersResourceParameters},
    {"layers/*", "", HandleREST_LayerResource, kEverybody, kLayerResourceParameters},
    {"layers/*/relationshipsFor3D", "", HandleREST_RelationshipsFor3DResource, kEverybody},
    {"layers/*/relationshipsFor3D/*", "", Unsupported<kNoRelationshipFor3D>, kEverybody},

    // Queries of a layer.
    {"layers/*", "query", HandleREST_QueryOperation, Readers("query"), kQueryParameters, "json,geojson,pbf"},
    {"layers/*", "query3D", HandleREST_Query3DOperation, Readers("query3D"), kQueryParameters, "json,geojson,pbf"},
    {"layers/*", "validateSQL", HandleREST_ValidateSQLOperation, Readers("validateSQL"), kSqlParameters, "json"},
    {"layers/*", "getEstimates", HandleREST_GetEstimates, Readers("getEstimates"), "", "json"},
    {"layers/*", "calculate", HandleREST_CalculateOperation, Editors("calculate"), kCalculateParameters, "json"},
    {"layers/*", "queryAttachments", HandleREST_QueryAttachments, Readers("attachments"), kAttachmentParameters,
     "json"},
    {"layers/*", "queryRelatedRecords", HandleREST_QueryRelatedRecordsOperation, Readers("queryRelatedRecords"),
     kRelatedRecordsParameters, "json"},
    {"layers/*", "generateRenderer", HandleREST_GenerateRendererOperation, Readers("generateRenderer"),
     kRendererParameters, "json"},
    {"layers/*", "queryAnalytic", HandleREST_QueryAnalyticOperation, Readers("queryAnalytic"), kAnalyticParameters,
     "json"},

    // Edits of a layer.
    {"layers/*", "addFeatures", HandleREST_AddFeaturesOperation, Editors("addFeatures"), kAddParameters, "json"},
    {"layers/*", "updateFeatures", HandleREST_UpdateFeaturesOperation, Editors("updateFeatures"), kUpdateParameters,
     "json"},
    {"layers/*", "deleteFeatures", HandleREST_DeleteFeaturesOperation, Editors("deleteFeatures"), kDeleteParameters,
     "json"},
    {"layers/*", "append", HandleREST_AppendOperation, Editors("append"), kLayerAppendParameters, "json"},
    {"layers/*", "applyEdits", HandleREST_ApplyEditsOperation, Editors("applyEdits"), kLayerEditsParameters, "json"},
    {"layers/*", "reserveObjectIds", HandleREST_ReserveObjectIds, Editors("reserveObjectIds"), kReserveParameters,
     "json"},
    {"layers/*", "returnObjectIds", HandleREST_ReturnObjectIds, Editors("returnObjectIds"), kReturnParameters, "json"},

    // The assets of its 3D objects.
    {"layers/*", "hasAssets", HandleREST_HasAssetsOperation, Readers("hasAssets"), kHashesParameters, "json"},
    {"layers/*", "queryAssets", HandleREST_QueryAssetsOperation, Readers("queryAssets"), kQueryAssetsParameters,
     "json"},
    {"layers/*", "convert3D", HandleREST_Convert3DOperation, Editors("convert3D"), kConvertParameters, "json"},
    {"layers/*", "uploadAssets", HandleREST_UploadAssetsOperation, Editors("uploadAssets"), kUploadParameters, "json"},
    {"layers/*", "cleanupAssets", HandleREST_CleanupAssetsOperation, Editors("cleanupAssets"), kCleanupParameters,
     "json"},
    {"layers/*/assets", "", Unsupported<kNoAssets>, kEverybody},
    {"layers/*/assets/*", "", HandleREST_AssetResource, Readers("query")},

    // Features.
    {"layers/*/features", "", Unsupported<kNoFeatures>, kEverybody},
    {"layers/*/features/*", "", HandleREST_FeatureResource, Readers("feature"), kFeatureParameters},
    {"layers/*/features/*/htmlPopup", "", HandleREST_HtmlPopupResource, Readers("htmlPopup"), kPopupParameters},

    // Their attachments.
    {"layers/*/features/*/attachments", "", HandleREST_AttachmentsResource, Readers("attachments"),
     kAttachmentListParameters},
    {"layers/*/features/*/attachments/*", "", HandleREST_AttachmentResource, Readers("attachment"),
     kAttachmentItemParameters},
    {"layers/*/features/*", "addAttachment", HandleREST_AddAttachmentOperation, Editors("addAttachment"),
     kAddAttachmentParameters, "json"},
    {"layers/*/features/*", "updateAttachment", HandleREST_UpdateAttachmentOperation, Editors("updateAttachment"),
     kUpdateAttachmentParameters, "json"},
    {"layers/*/features/*", "deleteAttachments", HandleREST_DeleteAttachmentsOperation, Editors("deleteAttachments"),
     kDeleteAttachmentsParameters, "json"},

    // A layer that the request describes.
    {"dynamicLayer", "", HandleREST_DynamicLayerResource, Readers("query"), kDynamicLayerParameters},
    {"dynamicLayer", "query", HandleREST_DynamicLayerQueryOperation, Readers("query"), kDynamicQueryParameters,
     "json,geojson,pbf"},
    {"dynamicLayer", "generateRenderer", HandleREST_GenerateRendererOperation, Readers("generateRenderer"),
     kDynamicRendererParameters, "json"},
    {"dynamicLayer/features", "", Unsupported<kNoFeatures>, kEverybody},
    {"dynamicLayer/features/*", "", HandleREST_FeatureResource, Readers("feature"), kFeatureParameters},
    {"dynamicLayer/features/*/htmlPopup", "", HandleREST_HtmlPopupResource, Readers("htmlPopup"), kPopupParameters},
    {"dynamicLayer/features/*/attachments", "", HandleREST_AttachmentsResource, Readers("attachments"),
     kAttachmentListParameters},
    {"dynamicLayer/features/*/attachments/*", "", HandleREST_AttachmentResource, Readers("attachment"),
     kAttachmentItemParameters},
    {"dynamicLayer/features/*", "addAttachment", HandleREST_AddAttachmentOperation, Editors("addAttachment"),
     kAddAttachmentParameters, "json"},
    {"dynamicLayer/features/*", "updateAttachment", HandleREST_UpdateAttachmentOperation, Editors("updateAttachment"),
     kUpdateAttachmentParameters, "json"},
    {"dynamicLayer/features/*", "deleteAttachments", HandleREST_DeleteAttachmentsOperation,
     Editors("deleteAttachments"), kDeleteAttachmentsParameters, "json"},
    {"dynamicLayer", "queryRelatedRecords", RefuseRelatedRecords, kEverybody},
};

}  // namespace

// The span points at an array with static storage: it stays valid for the whole run and copies
// nothing. No pair of path and operation occurs twice. Columns go by position, and every row
// states who may call it; "getEstimates" of a layer has no parameter table and puts an empty text
// there to reach its formats. Several rows share a table, as "query" and "query3D" do with
// kQueryParameters, so a key added for one is known to the other. The root row names the very
// table from which its handler reads the input.
std::span<const Route<GraphicOrvane>> Routes() { return kRoutes; }

}  // namespace orvane
