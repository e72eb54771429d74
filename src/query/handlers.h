#pragma once

#include "map/query_parameters.h"
#include "service/service_call.h"

// The handlers of the queries, with the tables of their parameters. That of queries of a layer is kQueryParameters.
namespace orvane {

// The features, ids, count or extent of what one layer's rows match, as JSON, GeoJSON or PBF.
void HandleREST_QueryOperation(ServiceCall& call);
void HandleREST_Query3DOperation(ServiceCall& call);
// Of the published layer that "layer" names, as far as its definition lets the rows through.
void HandleREST_DynamicLayerQueryOperation(ServiceCall& call);

// Counts, ids or features of the layers that "layerDefs" names. The features of all share one limit.
void HandleREST_QueryFromServiceOperation(ServiceCall& call);
struct ServiceQueryParameters;
extern const ParameterTable<ServiceQueryParameters> kServiceQueryParameters;

void HandleREST_QueryRelatedRecordsOperation(ServiceCall& call);
struct RelatedRecordsParameters;
extern const ParameterTable<RelatedRecordsParameters> kRelatedRecordsParameters;

void HandleREST_QueryAttachments(ServiceCall& call);
struct AttachmentParameters;
extern const ParameterTable<AttachmentParameters> kAttachmentParameters;

// The addresses of one feature: itself, its attachments and its popup.
void HandleREST_FeatureResource(ServiceCall& call);
void HandleREST_AttachmentsResource(ServiceCall& call);
void HandleREST_AttachmentResource(ServiceCall& call);
void HandleREST_HtmlPopupResource(ServiceCall& call);
struct FeatureParameters;
extern const ParameterTable<FeatureParameters> kFeatureParameters;
extern const ParameterTable<FeatureParameters> kAttachmentListParameters, kAttachmentItemParameters, kPopupParameters;

// Statistics, analytics, renderers and dynamic layers, which the service answers as its map service does.
// For a query of a layer that asks for them in place of features.
void AnswerComputedRows(ServiceCall& call, const QueryParameters& parameters);
void HandleREST_GenerateRendererOperation(ServiceCall& call);
// With "async" it becomes a job, whose answer is the address of a file.
void HandleREST_QueryAnalyticOperation(ServiceCall& call);
void HandleREST_DynamicLayerResource(ServiceCall& call);

// Counts and extents, as far as possible without a look at the rows. Of the layer in the path, as a count or an extent
// answer.
void HandleREST_GetEstimates(ServiceCall& call);
// Of "layers", else of all. Those that cannot estimate are left out.
void HandleREST_GetEstimatesFromService(ServiceCall& call);

// What the data of "layers", else of all layers and tables, may hold.
// Each domain once, in the place of its first use.
void HandleREST_QueryDomainsOperation(ServiceCall& call);
// The combinations of values that field groups allow, as JSON or PBF.
void HandleREST_QueryContingentValuesOperation(ServiceCall& call);
// The definitions of the datasets, as far as the service publishes them.
void HandleREST_QueryDataElements(ServiceCall& call);

// Tells whether a text is valid SQL over the published fields. Nothing is run.
void HandleREST_ValidateSQLOperation(ServiceCall& call);
struct SqlParameters;
extern const ParameterTable<SqlParameters> kSqlParameters;

}  // namespace orvane
