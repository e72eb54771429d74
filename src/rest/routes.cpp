#include "rest/routes.h"

#include "edit/handlers.h"
#include "query/query_analytic.h"
#include "rest/job_resource.h"
#include "rest/layer_resources.h"
#include "rest/root_resource.h"

namespace orvane {
namespace {

// Holds the place of what the entry hands to the map service, so that its address is known.
HRESULT OfMapService(RestCall&) { return S_OK; }

template <const char* text>
HRESULT Unsupported(RestCall& call) {
  return AnswerError(call.response, 403, text);
}

constexpr char kNoJobs[] = "Resource: jobs is not supported. Resource: job is supported.";
constexpr char kNoFeatures[] = "Resource: features is not supported. Resource: feature is supported.";
constexpr char kNoRelationship[] = "Resource: relationship is not supported";
constexpr char kNoRelationshipFor3D[] = "Resource: relationshipFor3D is not supported";

constexpr char kRendererParameters[] = "classificationDef,where";
constexpr char kDynamicQueryParameters[] =
    "layer,text,geometry,geometryType,inSR,spatialRel,relationParam,where,objectIds,time,outFields,returnGeometry,"
    "maxAllowableOffset,outSR,returnIdsOnly,returnCountOnly,geometryPrecision,orderByFields,outStatistics,"
    "groupByFieldsForStatistics,gdbVersion,returnZ,returnM,returnExtentOnly,distance,units,resultOffset,"
    "datumTransformation,rangeValues,parameterValues,returnDistinctValues,returnTrueCurves,resultRecordCount";
constexpr char kDynamicRelatedParameters[] =
    "objectIds,relationshipId,outFields,definitionExpression,returnGeometry,maxAllowableOffset,geometryPrecision,outSR,"
    "returnZ,returnM,datumTransformation";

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
    {"jobs", "", Unsupported<kNoJobs>},
    {"jobs/*", "", HandleREST_JobResource},

    // Its layers.
    {"layers", "", HandleREST_LayersResource},
    {"layers/*", "", HandleREST_LayerResource},
    {"layers/*/relationshipsFor3D", "", HandleREST_RelationshipsFor3DResource},
    {"layers/*/relationshipsFor3D/*", "", Unsupported<kNoRelationshipFor3D>},

    // Queries of a layer.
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
    {"layers/*", "applyEdits", HandleREST_ApplyEditsOperation,
     "adds,updates,deletes,attachments,useGlobalIds,gdbVersion,rollbackOnFailure,returnEditMoment,"
     "honorSequenceOfEdits,useObjectIdsForAdds,sessionId,usePreviousEditMoment",
     "json"},

    // Features.
    {"layers/*/features", "", Unsupported<kNoFeatures>},
    {"dynamicLayer/features", "", Unsupported<kNoFeatures>},

    // A layer that the request describes.
    {"dynamicLayer", "", OfMapService, "", "", "query"},
    {"dynamicLayer", "query", OfMapService, kDynamicQueryParameters, "json", "data"},
    {"dynamicLayer", "generateRenderer", OfMapService, kRendererParameters, "", "query"},
    {"dynamicLayer", "queryRelatedRecords", OfMapService, kDynamicRelatedParameters, "json", "query"},
    {"jobs/*/dynamicLayer", "", OfMapService, "", "", "query"},
    {"jobs/*/dynamicLayer", "query", OfMapService, kDynamicQueryParameters, "json", "data"},
    {"jobs/*/dynamicLayer", "generateRenderer", OfMapService, kRendererParameters, "", "query"},
    {"jobs/*/dynamicLayer", "queryRelatedRecords", OfMapService, kDynamicRelatedParameters, "json", "query"},
};

}  // namespace

std::span<const RestRoute> Routes() { return kRoutes; }

}  // namespace orvane
