#include "rest/routes.h"

#include "edit/append/handlers.h"
#include "edit/handlers.h"
#include "query/attachments.h"
#include "query/calculate.h"
#include "query/estimates.h"
#include "query/layer_query.h"
#include "query/query_analytic.h"
#include "query/related_records.h"
#include "query/schema_queries.h"
#include "query/service_query.h"
#include "query/validate_sql.h"
#include "rest/job_resource.h"
#include "rest/layer_resources.h"
#include "rest/root_resource.h"
#include "util/request_values.h"

namespace orvane {
namespace {

// Makes known the address of what the entry hands to the map service. Only a request without any input stays here.
HRESULT OfMapService(RestCall&) { return RefuseParameter(E_INVALIDARG, "layer"); }

// Makes a separate function for each text, because a table entry is a plain function with no place
// for a message of its own. Unsupported<kNoJobs>, for example, is the entry for "jobs" and answers
// with the text of kNoJobs. The argument must be a named array with static storage, as the
// constants below are; the language does not accept a string literal here.
template <const char* text>
HRESULT Unsupported(RestCall& call) {
  // Uses nothing of the call but its response, so the status is 403 whatever the input was. The
  // result of writing that answer is what the handler returns.
  return AnswerError(call.response, 403, text);
}

constexpr char kNoJobs[] = "Resource: jobs is not supported. Resource: job is supported.";
constexpr char kNoFeatures[] = "Resource: features is not supported. Resource: feature is supported.";
constexpr char kNoRelationship[] = "Resource: relationship is not supported";
// For one entry below a layer's "relationshipsFor3D"; the list itself has a handler.
constexpr char kNoRelationshipFor3D[] = "Resource: relationshipFor3D is not supported";

// One text for both generateRenderer rows, that of a layer and that of the dynamic layer, so the
// two describe the same parameters. Like the other parameter texts of the table it is a list of
// names separated by commas, without spaces.
constexpr char kRendererParameters[] = "classificationDef,where";

// Path, operation, handler; then parameters, formats and capability word, which only describe.
constexpr RestRoute kRoutes[] = {
    // The service.
    {"", "", HandleREST_RootResource},
    {"relationships", "", HandleREST_RelationshipsResource},
    {"relationships/*", "", Unsupported<kNoRelationship>},
    {"", "applyEdits", HandleREST_ApplyEditsRootLevelOperation,
     "edits,gdbVersion,rollbackOnFailure,returnEditMoment,honorSequenceOfEdits,useGlobalIds,useObjectIdsForAdds,"
     "sessionId,usePreviousEditMoment",
     "json"},
    {"", "append", HandleREST_AppendRootLevelOperation,
     "edits,layers,upsert,gdbVersion,appendItemId,useGlobalIds,layerMappings,appendUploadId,returnEditMoment,"
     "rollbackOnFailure,appendUploadFormat",
     "json"},
    {"jobs", "", Unsupported<kNoJobs>},
    {"jobs/*", "", HandleREST_JobResource},

    // Queries of the service.
    {"", "query", HandleREST_QueryFromServiceOperation,
     "layerDefinitions,geometry,outSR,outTR,maxAllowableOffset,geometryPrecision,gdbVersion,historicMoment,"
     "returnTrueCurves,sqlFormat",
     "json,amf"},
    {"", "queryDataElements", HandleREST_QueryDataElements, "layers", "json"},
    {"", "getEstimates", HandleREST_GetEstimatesFromService, "layers", "json"},
    {"", "queryContingentValues", HandleREST_QueryContingentValuesOperation, "layers", "pbf,json"},
    {"", "queryDomains", HandleREST_QueryDomainsOperation, "layers,dynamicLayers", "json"},
    {"jobs/*", "queryDomains", HandleREST_QueryDomainsOperation, "layers,dynamicLayers", "json"},

    // Its layers.
    {"layers", "", HandleREST_LayersResource},
    {"layers/*", "", HandleREST_LayerResource},
    {"layers/*/relationshipsFor3D", "", HandleREST_RelationshipsFor3DResource},
    {"layers/*/relationshipsFor3D/*", "", Unsupported<kNoRelationshipFor3D>},

    // Queries of a layer.
    {"layers/*", "query", HandleREST_QueryOperation,
     "objectIds,where,geometry,geometryType,inSR,spatialRel,relationParam,time,outFields,returnGeometry,outSR,"
     "returnIdsOnly,returnCountOnly,outStatistics,orderByFields,groupByFieldsForStatistics,maxAllowableOffset,"
     "geometryPrecision,gdbVersion,returnTrueCurves,historicMoment,sqlFormat",
     "json"},
    {"layers/*", "query3D", HandleREST_Query3DOperation,
     "objectIds,where,geometry,geometryType,inSR,spatialRel,relationParam,time,outFields,outStatistics,orderByFields,"
     "groupByFieldsForStatistics,gdbVersion,historicMoment,sqlFormat,formatOf3DObjects",
     "json"},
    {"layers/*", "validateSQL", HandleREST_ValidateSQLOperation, "sql,sqlType", "json"},
    {"layers/*", "getEstimates", HandleREST_GetEstimates, "", "json"},
    {"layers/*", "calculate", HandleREST_CalculateOperation,
     "where,sqlFormat,calcExpression,gdbVersion,sessionId,returnEditMoment", "json"},
    {"layers/*", "queryAttachments", HandleREST_QueryAttachments,
     "objectIds,globalIds,definitionExpression,attachmentsDefinitionExpression,attachmentTypes,size,keywords,"
     "resultOffset,resultRecordCount,returnUrl,returnDistinctKeywords",
     "json"},
    {"layers/*", "queryRelatedRecords", HandleREST_QueryRelatedRecordsOperation,
     "objectIds,relationshipId,outFields,definitionExpression,returnGeometry,outSR,maxAllowableOffset,"
     "geometryPrecision,gdbVersion,historicMoment,returnTrueCurves",
     "json"},
    {"layers/*", "generateRenderer", OfMapService, kRendererParameters},
    {"layers/*", "queryAnalytic", HandleREST_QueryAnalyticOperation,
     "where,analyticWhere,geometry,geometryType,inSR,outSR,spatialRel,outFields,returnGeometry,outAnalytics,"
     "orderByFields,resultOffset,resultRecordCount,sqlFormat",
     "json"},

    // Edits of a layer.
    {"layers/*", "addFeatures", HandleREST_AddFeaturesOperation, "features,gdbVersion,rollbackOnFailure", "json"},
    {"layers/*", "updateFeatures", HandleREST_UpdateFeaturesOperation, "features,gdbVersion,rollbackOnFailure", "json"},
    {"layers/*", "deleteFeatures", HandleREST_DeleteFeaturesOperation,
     "objectIds,where,geometry,geometryType,inSR,spatialRel,gdbVersion,rollbackOnFailure", "json"},
    {"layers/*", "append", HandleREST_AppendOperation,
     "edits,upsert,gdbVersion,skipInserts,skipUpdates,appendItemId,useGlobalIds,appendFields,fieldMappings,"
     "layerMappings,appendUploadId,updateGeometry,sourceTableName,appendSourceInfo,returnEditMoment,"
     "rollbackOnFailure,appendUploadFormat,upsertMatchingField",
     "json"},
    {"layers/*", "applyEdits", HandleREST_ApplyEditsOperation,
     "adds,updates,deletes,attachments,useGlobalIds,gdbVersion,rollbackOnFailure,returnEditMoment,"
     "honorSequenceOfEdits,useObjectIdsForAdds,sessionId,usePreviousEditMoment",
     "json"},
    {"layers/*", "reserveObjectIds", HandleREST_ReserveObjectIds, "sessionId,requestedCount", "json"},
    {"layers/*", "returnObjectIds", HandleREST_ReturnObjectIds, "sessionId,startingId", "json"},

    // Features.
    {"layers/*/features", "", Unsupported<kNoFeatures>},
    {"layers/*/features/*", "", HandleREST_FeatureResource},
    {"layers/*/features/*/htmlPopup", "", HandleREST_HtmlPopupResource},
    {"dynamicLayer/features", "", Unsupported<kNoFeatures>},
    {"dynamicLayer/features/*", "", HandleREST_FeatureResource},

    // Their attachments.
    {"layers/*/features/*/attachments", "", HandleREST_AttachmentsResource},
    {"layers/*/features/*/attachments/*", "", HandleREST_AttachmentResource},
    {"layers/*/features/*", "addAttachment", HandleREST_AddAttachmentOperation,
     "attachment,gdbVersion,returnEditMoment", "json"},
    {"layers/*/features/*", "updateAttachment", HandleREST_UpdateAttachmentOperation,
     "attachmentId,attachment,gdbVersion,returnEditMoment", "json"},
    {"layers/*/features/*", "deleteAttachments", HandleREST_DeleteAttachmentsOperation,
     "attachmentIds,gdbVersion,returnEditMoment", "json"},

    // A layer that the request describes.
    {"dynamicLayer", "", OfMapService, "", "", "query"},
    {"dynamicLayer", "query", OfMapService,
     "layer,text,geometry,geometryType,inSR,spatialRel,relationParam,where,objectIds,time,outFields,returnGeometry,"
     "maxAllowableOffset,outSR,returnIdsOnly,returnCountOnly,geometryPrecision,orderByFields,outStatistics,"
     "groupByFieldsForStatistics,gdbVersion,returnZ,returnM,returnExtentOnly,distance,units,resultOffset,"
     "datumTransformation,rangeValues,parameterValues,returnDistinctValues,returnTrueCurves,resultRecordCount",
     "json", "data"},
    {"dynamicLayer", "generateRenderer", OfMapService, kRendererParameters, "", "query"},
    {"dynamicLayer", "queryRelatedRecords", OfMapService,
     "objectIds,relationshipId,outFields,definitionExpression,returnGeometry,maxAllowableOffset,geometryPrecision,"
     "outSR,"
     "returnZ,returnM,datumTransformation",
     "json", "query"},
};

}  // namespace

// The array has static storage, so the span stays valid for the whole run and nothing is copied.
// No pair of path and operation occurs twice in it; a new row should keep to that. Columns are
// filled by position: a row may stop early, but one that needs a later column must fill those
// before it, as the "dynamicLayer" resource does with two empty texts to reach its capability word
// "query".
std::span<const RestRoute> Routes() { return kRoutes; }

}  // namespace orvane
