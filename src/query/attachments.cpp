#include "query/attachments.h"

#include "layer/versioning.h"
#include "query/layer_read.h"
#include "query/request_checks.h"
#include "request/answers.h"
#include "request/request_values.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "writers/attachments.h"

namespace orvane {

struct AttachmentParameters : RequestParameters, StateParameters, PageParameters {
  // Of the features; no criterion would mean all.
  std::vector<int64_t> objectIds;
  std::vector<String> globalIds;
  String definitionExpression;
  // Of the attachments.
  String attachmentsDefinitionExpression;
  std::vector<String> attachmentTypes, keywords;
  // The least, then the greatest.
  std::vector<int64_t> size;
  bool returnUrl = false, returnMetadata = false, returnDistinctKeywords = false;
};

namespace {

using Parameters = AttachmentParameters;

constexpr ParameterKey<Parameters> kOwnKeys[] = {
    {c_objectIds, Plain<&Parameters::objectIds>},
    {c_globalIds, Plain<&Parameters::globalIds>},
    {"definitionExpression", Unchecked<&Parameters::definitionExpression>},
    {"attachmentsDefinitionExpression", Unchecked<&Parameters::attachmentsDefinitionExpression>},
    {"attachmentTypes", Plain<&Parameters::attachmentTypes>},
    {"keywords", Plain<&Parameters::keywords>},
    {gSize, Plain<&Parameters::size>},
    {"returnUrl", Plain<&Parameters::returnUrl>},
    {"returnMetadata", Plain<&Parameters::returnMetadata>},
    {"returnDistinctKeywords", Plain<&Parameters::returnDistinctKeywords>},
};
constexpr auto kKeys = Joined(kOwnKeys, kStateKeys<Parameters>, kPageKeys<Parameters>);

constexpr char kHandler[] = "GraphicOrvane::HandleREST_QueryAttachments";
constexpr ReadMethod kQueryInfos{"GraphicOrvane::QueryAttachmentInfos_Internal", "QueryAttachmentInfos",
                                 LogCode::QueryAttachmentInfosBegin, LogCode::QueryAttachmentInfosEnd, kLogStep};
constexpr ReadMethod kQueryData{"GraphicOrvane::QueryAttachmentData_Internal", "QueryAttachmentData",
                                LogCode::QueryAttachmentDataBegin, LogCode::QueryAttachmentDataEnd, kLogStep};

HRESULT GetAttachmentLimit(const GraphicOrvane& service, const GraphicFeatureLayer& layer, int32_t* limit) {
  return layer.attachments.hasAttachments ? GetMaxRecordCount(service, limit)
                                          : RefuseLayerWithoutAttachments(service, layer.id);
}

HRESULT ReadParents(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                    const Parameters& parameters, AttachmentQuery* wanted) {
  GlobalIdList globalIds = ParseGlobalIdSet(parameters.globalIds);
  if (!parameters.globalIds.empty() && !layer.HasGlobalIDField())
    return reporter.RefuseWithStatus(400, "This layer does NOT have GlobalID");
  if (!globalIds.invalidPositions.empty()) return RefuseParameter(E_PARAMETER_VALUE, c_globalIds);
  wanted->parentGlobalIds = std::move(globalIds.ids);
  wanted->parents.AddAll(parameters.objectIds);
  // A list of negative ids alone would leave no criterion, and so mean every feature.
  if (wanted->parents.IsEmpty() != parameters.objectIds.empty()) return RefuseParameter(E_PARAMETER_VALUE, c_objectIds);
  wanted->parentWhere = Trim(parameters.definitionExpression);
  return S_OK;
}

HRESULT ReadAttachmentQuery(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                            const Parameters& parameters, AttachmentQuery* wanted) {
  RETURN_IF_FAILED(ReadParents(reporter, layer, parameters, wanted));
  if (wanted->parents.IsEmpty() && wanted->parentGlobalIds.empty() && wanted->parentWhere.IsEmpty()) {
    return reporter.RefuseWithStatus(400, "Unable to get feature attachments.");
  }
  // Further sizes do not count.
  const std::vector<int64_t>& sizes = parameters.size;
  if (std::ranges::any_of(sizes, [](int64_t size) { return size < 0; }))
    return RefuseParameter(E_PARAMETER_VALUE, gSize);
  if (sizes.size() > 0) wanted->minSize = sizes[0];
  if (sizes.size() > 1) wanted->maxSize = sizes[1];
  wanted->types = parameters.attachmentTypes;
  wanted->keywords = parameters.keywords;
  wanted->where = parameters.attachmentsDefinitionExpression;
  wanted->orderBy = parameters.orderByFields;
  wanted->offset = parameters.Offset();
  wanted->count = parameters.Count() > 0 ? parameters.Count() : -1;
  return S_OK;
}

HRESULT FindAttachments(const GraphicOrvane& service, const GraphicFeatureLayer& layer, const Parameters& parameters,
                        AttachmentQuery wanted, std::vector<Attachment>* infos, bool* exceeded) {
  LayerRequest request = RequestOfCaller(parameters.gdbVersion, parameters.historicMoment);
  if (AttachmentsIgnoreMoment(layer, request.historicMoment, kHandler)) request.historicMoment = -1;
  int32_t limit = 0;
  RETURN_IF_FAILED(RefreshVersion(service, request.gdbVersion, request.historicMoment));
  RETURN_IF_FAILED(GetMaxRecordCount(service, &limit));
  return QueryAttachments(layer, request, std::move(wanted), limit, infos, exceeded);
}

}  // namespace

constinit const ParameterTable<AttachmentParameters> kAttachmentParameters = TableOf<kKeys>;

HRESULT HandleREST_QueryAttachments(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kHandler);
  GraphicOrvane& service = call.server;
  ComPtr<IJSONObject> input;
  Parameters parameters;
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(ParseQueryInput(call, reporter, input.Out()));
  RETURN_IF_FAILED(kAttachmentParameters.Read(input, &parameters));
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  if (!layer->attachments.hasAttachments)
    return reporter.RefuseWithStatus(400, "This layer is NOT attachments enabled");
  AttachmentQuery wanted;
  RETURN_IF_FAILED(ReadAttachmentQuery(reporter, *layer, parameters, &wanted));

  std::vector<Attachment> infos;
  bool exceeded = false;
  const HRESULT found = FindAttachments(service, *layer, parameters, std::move(wanted), &infos, &exceeded);
  if (found == E_INVALID_SQL) return AnswerError(call.response, 400);
  if (Failed(found)) return RefuseFailedRead(reporter, found, "Unable to perform queryAttachments operation.");

  const AttachmentAnswerOptions options{.returnUrl = parameters.returnUrl,
                                        .returnMetadata = parameters.returnMetadata && service.settings.exifInfoEnabled,
                                        .returnDistinctKeywords = parameters.returnDistinctKeywords,
                                        .exceededTransferLimit = exceeded};
  JSONWriter writer;
  RETURN_IF_FAILED(WriteQueryAttachmentsResult(*layer, infos, options, writer));
  RETURN_IF_FAILED(AnswerDocument(call.response, writer));
  ChargeRequest(service, "costUnitsPerRequestUnit_Attachment");
  return ApplyETag(RequestETag(call), call.response);
}

bool AttachmentsIgnoreMoment(const GraphicFeatureLayer& layer, Moment asked, std::string_view method) {
  if (asked < 0 || IsAttachmentTableArchived(layer)) return false;
  LogTrace(method,
           "The historic moment parameter was ignored because the attachment table does not support queries with "
           "historic moment.");
  return true;
}

HRESULT QueryAttachmentInfos_Internal(const GraphicOrvane& service, int32_t layerId, const LayerRequest& request,
                                      const IdSet& parents, std::vector<Attachment>* infos, bool* exceeded) {
  return RunLayerRead(service, kQueryInfos, layerId, request, [&](GraphicFeatureLayer& layer) {
    int32_t limit = 0;
    RETURN_IF_FAILED(GetAttachmentLimit(service, layer, &limit));
    return QueryAttachmentInfos(layer, request, parents, limit, infos, exceeded);
  });
}

HRESULT QueryAttachmentData_Internal(const GraphicOrvane& service, int32_t layerId, const AttachmentDataQuery& query,
                                     std::vector<Attachment>* attachments) {
  return RunLayerRead(service, kQueryData, layerId, query, [&](GraphicFeatureLayer& layer) {
    int32_t limit = 0;
    RETURN_IF_FAILED(GetAttachmentLimit(service, layer, &limit));
    const AttachmentOutput output{service.map.outputDirectory, service.map.virtualOutputDirectory};
    return QueryAttachmentData(layer, query, limit, output, attachments);
  });
}

}  // namespace orvane
