#include "routes/routes.h"

#include "assets3d/handlers.h"
#include "edit/append/handlers.h"
#include "edit/calculate.h"
#include "edit/handlers.h"
#include "query/attachments.h"
#include "query/estimates.h"
#include "query/feature_resources.h"
#include "query/layer_query.h"
#include "query/query_analytic.h"
#include "query/related_records.h"
#include "query/schema_queries.h"
#include "query/service_query.h"
#include "query/validate_sql.h"
#include "request/jobs.h"
#include "request/refusals.h"
#include "request/request_values.h"
#include "rest/jobs.h"
#include "rest/layer_resources.h"
#include "rest/root_resource.h"
#include "sync/changes/extract_changes.h"
#include "sync/creation/create_replica.h"
#include "sync/exchange/synchronize_replica.h"
#include "sync/replica_resources.h"
#include "templates/handlers.h"

namespace orvane {
namespace {

// Makes known the address of what the entry hands to the map service. Only a request without any input stays here.
HRESULT OfMapService(ServiceCall&) { return RefuseParameter(E_INVALIDARG, "layer"); }

constexpr char kNoFeatures[] = "Resource: features is not supported. Resource: feature is supported.";
constexpr char kNoRelationship[] = "Resource: relationship is not supported";
constexpr char kNoRelationshipFor3D[] = "Resource: relationshipFor3D is not supported";

constexpr char kRendererParameters[] = "classificationDef,where";

// Path, operation, handler, who may call it; then parameters and formats, which only describe. The words of the rules
// are those of service/operation_capabilities.cpp.
constexpr Route<GraphicOrvane> kRoutes[] = {
    // The service.
    {"", "", HandleREST_RootResource, kEverybody},
    {"relationships", "", HandleREST_RelationshipsResource, kEverybody},
    {"relationships/*", "", Unsupported<kNoRelationship>, kEverybody},
    {"", "applyEdits", HandleREST_ApplyEditsRootLevelOperation, Editors("applyEdits"),
     "edits,gdbVersion,rollbackOnFailure,returnEditMoment,honorSequenceOfEdits,useGlobalIds,useObjectIdsForAdds,"
     "sessionId,usePreviousEditMoment",
     "json"},
    {"", "append", HandleREST_AppendRootLevelOperation, Editors("append"),
     "edits,layers,upsert,gdbVersion,appendItemId,useGlobalIds,layerMappings,appendUploadId,returnEditMoment,"
     "rollbackOnFailure,appendUploadFormat",
     "json"},
    {"jobs", "", Unsupported<kNoJobs>, kEverybody},
    // Who may poll depends on the job, so the handler decides.
    {"jobs/*", "", HandleREST_JobResource, kEverybody},

    // Queries of the service.
    {"", "query", HandleREST_QueryFromServiceOperation, Readers("queryFromService"),
     "layerDefinitions,geometry,outSR,outTR,maxAllowableOffset,geometryPrecision,gdbVersion,historicMoment,"
     "returnTrueCurves,sqlFormat",
     "json,amf"},
    {"", "queryDataElements", HandleREST_QueryDataElements, Readers("queryDataElements"), "layers", "json"},
    {"", "getEstimates", HandleREST_GetEstimatesFromService, Readers("getEstimates"), "layers", "json"},
    {"", "queryContingentValues", HandleREST_QueryContingentValuesOperation, Describers("queryContingentValues"),
     "layers", "pbf,json"},
    {"", "queryDomains", HandleREST_QueryDomainsOperation, Describers("queryDomains"), "layers,dynamicLayers", "json"},
    {"jobs/*", "queryDomains", HandleREST_QueryDomainsOperation, Describers("queryDomains"), "layers,dynamicLayers",
     "json"},

    // Shared templates.
    {"sharedTemplates", "", HandleREST_SharedTemplatesResource, kEverybody},
    {"sharedTemplates/templates", "", HandleREST_SharedTemplatesTemplatesResource, kEverybody, "ids,outSR", "json,pbf"},
    {"sharedTemplates", "query", HandleREST_SharedTemplatesQueryOperation, kEverybody,
     "layers,templateIds,tags,returnVisibleTemplatesOnly,restrictTemplatesToReferencedLayers", "json,pbf"},
    {"sharedTemplates", "add", HandleREST_SharedTemplatesAddOperation, Editors("sharedTemplateEditing"),
     "sharedTemplates,useGlobalIds", "json"},
    {"sharedTemplates", "update", HandleREST_SharedTemplatesUpdateOperation, Editors("sharedTemplateEditing"),
     "sharedTemplates", "json"},
    {"sharedTemplates", "delete", HandleREST_SharedTemplatesDeleteOperation, Editors("sharedTemplateEditing"),
     "globalIds", "json"},

    // Replicas and changes. Which capability a new replica needs, Sync or Extract, depends on its model.
    {"", "createReplica", HandleREST_CreateReplicaOperation, Holders("extract"),
     "replicaName,layers,layerQueries,geometry,geometryType,transportType,inSR,returnAttachments,"
     "returnAttachmentsDataByUrl,syncModel,replicaOptions,async,attachmentsSyncDirection,targetType",
     "json"},
    {"", "synchronizeReplica", HandleREST_SynchronizeReplicaOperation, Editors(""),
     "replicaID,replicaServerGen,replicaServerSibGen,syncLayers,syncDirection,edits,editsUploadId,editsUploadFormat,"
     "returnIdsForAdds,rollbackOnFailure,reconcileBranchVersion,returnAttachmentsDataByUrl,transportType,dataFormat,"
     "async",
     "json"},
    {"", "unregisterReplica", HandleREST_UnregisterReplicaOperation, Holders("unregisterReplica"), "replicaID", "json"},
    {"replicas", "", HandleREST_ReplicasResource, Readers("replicas")},
    {"replicas/*", "", HandleREST_ReplicaResource, Readers("replica")},
    {"", "extractChanges", HandleREST_ExtractChanges, Readers("extractChanges"),
     "layers,layerQueries,geometry,geometryType,inSR,outSR,gdbVersion,returnInserts,returnUpdates,returnDeletes,"
     "layerServerGens,returnIdsOnly,returnExtentOnly,returnAttachments,returnAttachmentsDataByUrl,transportType,"
     "dataFormat,changesExtentGridCell,returnHasGeometryUpdates,fieldsToCompare",
     "json"},

    // Its layers.
    {"layers", "", HandleREST_LayersResource, kEverybody},
    {"layers/*", "", HandleREST_LayerResource, kEverybody},
    {"layers/*/relationshipsFor3D", "", HandleREST_RelationshipsFor3DResource, kEverybody},
    {"layers/*/relationshipsFor3D/*", "", Unsupported<kNoRelationshipFor3D>, kEverybody},

    // Queries of a layer.
    {"layers/*", "query", HandleREST_QueryOperation, Readers("query"),
     "objectIds,where,geometry,geometryType,inSR,spatialRel,relationParam,time,outFields,returnGeometry,outSR,"
     "returnIdsOnly,returnCountOnly,outStatistics,orderByFields,groupByFieldsForStatistics,maxAllowableOffset,"
     "geometryPrecision,gdbVersion,returnTrueCurves,historicMoment,sqlFormat",
     "json"},
    {"layers/*", "query3D", HandleREST_Query3DOperation, Readers("query3D"),
     "objectIds,where,geometry,geometryType,inSR,spatialRel,relationParam,time,outFields,outStatistics,orderByFields,"
     "groupByFieldsForStatistics,gdbVersion,historicMoment,sqlFormat,formatOf3DObjects",
     "json"},
    {"layers/*", "validateSQL", HandleREST_ValidateSQLOperation, Readers("validateSQL"), "sql,sqlType", "json"},
    {"layers/*", "getEstimates", HandleREST_GetEstimates, Readers("getEstimates"), "", "json"},
    {"layers/*", "calculate", HandleREST_CalculateOperation, Editors("calculate"),
     "where,sqlFormat,calcExpression,gdbVersion,sessionId,returnEditMoment", "json"},
    {"layers/*", "queryAttachments", HandleREST_QueryAttachments, Readers("attachments"),
     "objectIds,globalIds,definitionExpression,attachmentsDefinitionExpression,attachmentTypes,size,keywords,"
     "resultOffset,resultRecordCount,returnUrl,returnDistinctKeywords",
     "json"},
    {"layers/*", "queryRelatedRecords", HandleREST_QueryRelatedRecordsOperation, Readers("queryRelatedRecords"),
     "objectIds,relationshipId,outFields,definitionExpression,returnGeometry,outSR,maxAllowableOffset,"
     "geometryPrecision,gdbVersion,historicMoment,returnTrueCurves",
     "json"},
    {"layers/*", "generateRenderer", OfMapService, Readers("generateRenderer"), kRendererParameters},
    {"layers/*", "queryAnalytic", HandleREST_QueryAnalyticOperation, Readers("queryAnalytic"),
     "where,analyticWhere,geometry,geometryType,inSR,outSR,spatialRel,outFields,returnGeometry,outAnalytics,"
     "orderByFields,resultOffset,resultRecordCount,sqlFormat",
     "json"},

    // Edits of a layer.
    {"layers/*", "addFeatures", HandleREST_AddFeaturesOperation, Editors("addFeatures"),
     "features,gdbVersion,rollbackOnFailure", "json"},
    {"layers/*", "updateFeatures", HandleREST_UpdateFeaturesOperation, Editors("updateFeatures"),
     "features,gdbVersion,rollbackOnFailure", "json"},
    {"layers/*", "deleteFeatures", HandleREST_DeleteFeaturesOperation, Editors("deleteFeatures"),
     "objectIds,where,geometry,geometryType,inSR,spatialRel,gdbVersion,rollbackOnFailure,async", "json"},
    {"layers/*", "append", HandleREST_AppendOperation, Editors("append"),
     "edits,upsert,gdbVersion,skipInserts,skipUpdates,appendItemId,useGlobalIds,appendFields,fieldMappings,"
     "layerMappings,appendUploadId,updateGeometry,sourceTableName,appendSourceInfo,returnEditMoment,"
     "rollbackOnFailure,appendUploadFormat,upsertMatchingField",
     "json"},
    {"layers/*", "applyEdits", HandleREST_ApplyEditsOperation, Editors("applyEdits"),
     "adds,updates,deletes,attachments,useGlobalIds,gdbVersion,rollbackOnFailure,returnEditMoment,"
     "honorSequenceOfEdits,useObjectIdsForAdds,sessionId,usePreviousEditMoment",
     "json"},
    {"layers/*", "reserveObjectIds", HandleREST_ReserveObjectIds, Editors("reserveObjectIds"),
     "sessionId,requestedCount", "json"},
    {"layers/*", "returnObjectIds", HandleREST_ReturnObjectIds, Editors("returnObjectIds"), "sessionId,startingId",
     "json"},

    // The assets of its 3D objects.
    {"layers/*", "hasAssets", HandleREST_HasAssetsOperation, Readers("hasAssets"), "assetHashes", "json"},
    {"layers/*", "queryAssets", HandleREST_QueryAssetsOperation, Readers("queryAssets"), "transportType,assetHashes",
     "json"},
    {"layers/*", "convert3D", HandleREST_Convert3DOperation, Editors("convert3D"), "transportType,targetFormat,assets",
     "json"},
    {"layers/*", "uploadAssets", HandleREST_UploadAssetsOperation, Editors("uploadAssets"), "assets", "json"},
    {"layers/*", "cleanupAssets", HandleREST_CleanupAssetsOperation, Editors("cleanupAssets"),
     "retentionPeriod,retentionPeriodUnits", "json"},
    {"layers/*/assets", "", Unsupported<kNoAssets>, kEverybody},
    {"layers/*/assets/*", "", HandleREST_AssetResource, Readers("query")},

    // Features.
    {"layers/*/features", "", Unsupported<kNoFeatures>, kEverybody},
    {"layers/*/features/*", "", HandleREST_FeatureResource, Readers("feature")},
    {"layers/*/features/*/htmlPopup", "", HandleREST_HtmlPopupResource, Readers("htmlPopup")},

    // Their attachments.
    {"layers/*/features/*/attachments", "", HandleREST_AttachmentsResource, Readers("attachments")},
    {"layers/*/features/*/attachments/*", "", HandleREST_AttachmentResource, Readers("attachment")},
    {"layers/*/features/*", "addAttachment", HandleREST_AddAttachmentOperation, Editors("addAttachment"),
     "attachment,gdbVersion,returnEditMoment", "json"},
    {"layers/*/features/*", "updateAttachment", HandleREST_UpdateAttachmentOperation, Editors("updateAttachment"),
     "attachmentId,attachment,gdbVersion,returnEditMoment", "json"},
    {"layers/*/features/*", "deleteAttachments", HandleREST_DeleteAttachmentsOperation, Editors("deleteAttachments"),
     "attachmentIds,gdbVersion,returnEditMoment", "json"},

    // A layer that the request describes.
    {"dynamicLayer", "", OfMapService, Readers("query")},
    {"dynamicLayer", "query", OfMapService, Readers("query"),
     "layer,text,geometry,geometryType,inSR,spatialRel,relationParam,where,objectIds,time,outFields,returnGeometry,"
     "maxAllowableOffset,outSR,returnIdsOnly,returnCountOnly,geometryPrecision,orderByFields,outStatistics,"
     "groupByFieldsForStatistics,gdbVersion,returnZ,returnM,returnExtentOnly,distance,units,resultOffset,"
     "datumTransformation,rangeValues,parameterValues,returnDistinctValues,returnTrueCurves,resultRecordCount",
     "json"},
    {"dynamicLayer", "generateRenderer", OfMapService, Readers("generateRenderer"), kRendererParameters},
    {"dynamicLayer/features", "", Unsupported<kNoFeatures>, kEverybody},
    {"dynamicLayer/features/*", "", HandleREST_FeatureResource, Readers("feature")},
    {"dynamicLayer/features/*/htmlPopup", "", HandleREST_HtmlPopupResource, Readers("htmlPopup")},
    {"dynamicLayer/features/*/attachments", "", HandleREST_AttachmentsResource, Readers("attachments")},
    {"dynamicLayer/features/*/attachments/*", "", HandleREST_AttachmentResource, Readers("attachment")},
    {"dynamicLayer/features/*", "addAttachment", HandleREST_AddAttachmentOperation, Editors("addAttachment"),
     "attachment,gdbVersion,returnEditMoment", "json"},
    {"dynamicLayer/features/*", "updateAttachment", HandleREST_UpdateAttachmentOperation, Editors("updateAttachment"),
     "attachmentId,attachment,gdbVersion,returnEditMoment", "json"},
    {"dynamicLayer/features/*", "deleteAttachments", HandleREST_DeleteAttachmentsOperation,
     Editors("deleteAttachments"), "attachmentIds,gdbVersion,returnEditMoment", "json"},
    {"dynamicLayer", "queryRelatedRecords", OfMapService, kEverybody,
     "objectIds,relationshipId,outFields,definitionExpression,returnGeometry,maxAllowableOffset,geometryPrecision,"
     "outSR,"
     "returnZ,returnM,datumTransformation",
     "json"},
};

}  // namespace

std::span<const Route<GraphicOrvane>> Routes() { return kRoutes; }

}  // namespace orvane
