#include "query/attachments.h"

#include "layer/versioning.h"
#include "query/handlers.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "request/request_values.h"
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

constexpr ParameterKey<AttachmentParameters> kOwnAttachmentKeys[] = {
    {c_objectIds, Plain<&AttachmentParameters::objectIds>},
    {c_globalIds, Plain<&AttachmentParameters::globalIds>},
    {"definitionExpression", Unchecked<&AttachmentParameters::definitionExpression>},
    {"attachmentsDefinitionExpression", Unchecked<&AttachmentParameters::attachmentsDefinitionExpression>},
    {"attachmentTypes", Plain<&AttachmentParameters::attachmentTypes>},
    {"keywords", Plain<&AttachmentParameters::keywords>},
    {c_size, Plain<&AttachmentParameters::size>},
    {"returnUrl", Plain<&AttachmentParameters::returnUrl>},
    {"returnMetadata", Plain<&AttachmentParameters::returnMetadata>},
    {"returnDistinctKeywords", Plain<&AttachmentParameters::returnDistinctKeywords>},
};
constexpr auto kAttachmentKeys =
    Joined(kOwnAttachmentKeys, kStateKeys<AttachmentParameters>, kPageKeys<AttachmentParameters>);

constexpr char kHandler[] = "GraphicOrvane::HandleREST_QueryAttachments";
constexpr ReadMethod kQueryInfos{"GraphicOrvane::QueryAttachmentInfos_Internal", "QueryAttachmentInfos",
                                 LogCode::QueryAttachmentInfosBegin, LogCode::QueryAttachmentInfosEnd, kLogStep};
constexpr ReadMethod kQueryData{"GraphicOrvane::QueryAttachmentData_Internal", "QueryAttachmentData",
                                LogCode::QueryAttachmentDataBegin, LogCode::QueryAttachmentDataEnd, kLogStep};

int32_t GetAttachmentLimit(const GraphicOrvane& service, const GraphicFeatureLayer& layer) {
  if (!layer.attachments.hasAttachments) Fail(RefuseLayerWithoutAttachments(service, layer.id));
  return GetMaxRecordCount(service);
}

void ReadParents(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                 const AttachmentParameters& parameters, AttachmentQuery& wanted) {
  GlobalIdList globalIds = ParseGlobalIdSet(parameters.globalIds);
  if (!parameters.globalIds.empty() && !layer.HasGlobalIDField())
    Fail(reporter.RefuseWithStatus(400, "This layer does NOT have GlobalID"));
  if (!globalIds.invalidPositions.empty()) Fail(RefuseParameter(E_PARAMETER_VALUE, c_globalIds));
  wanted.parentGlobalIds = std::move(globalIds.ids);
  wanted.parents.AddAll(parameters.objectIds);
  // A list of negative ids alone would leave no criterion, and so mean every feature.
  if (wanted.parents.IsEmpty() != parameters.objectIds.empty()) Fail(RefuseParameter(E_PARAMETER_VALUE, c_objectIds));
  wanted.parentWhere = Trim(parameters.definitionExpression);
}

AttachmentQuery ReadAttachmentQuery(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                                    const AttachmentParameters& parameters) {
  AttachmentQuery wanted;
  ReadParents(reporter, layer, parameters, wanted);
  if (wanted.parents.IsEmpty() && wanted.parentGlobalIds.empty() && wanted.parentWhere.IsEmpty()) {
    Fail(
        reporter.RefuseWithText(400, "Unable to get feature attachments.",
                                {.details = {"Choose the features by objectIds, globalIds or definitionExpression."}}));
  }
  // Further sizes do not count.
  const std::vector<int64_t>& sizes = parameters.size;
  if (std::ranges::any_of(sizes, [](int64_t size) { return size < 0; }))
    Fail(RefuseParameter(E_PARAMETER_VALUE, c_size));
  if (sizes.size() > 0) wanted.minSize = sizes[0];
  if (sizes.size() > 1) wanted.maxSize = sizes[1];
  wanted.types = parameters.attachmentTypes;
  wanted.keywords = parameters.keywords;
  wanted.where = parameters.attachmentsDefinitionExpression;
  wanted.orderBy = parameters.orderByFields;
  wanted.offset = parameters.Offset();
  wanted.count = parameters.Count() > 0 ? parameters.Count() : -1;
  return wanted;
}

AttachmentPage FindAttachments(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                               const AttachmentParameters& parameters, AttachmentQuery wanted) {
  LayerRequest request = RequestOfCaller(parameters.gdbVersion, parameters.historicMoment);
  if (AttachmentsIgnoreMoment(layer, request.historicMoment, kHandler)) request.historicMoment = -1;
  RefreshVersion(service, request.gdbVersion, request.historicMoment);
  return QueryAttachments(layer, request, std::move(wanted), GetAttachmentLimit(service, layer));
}

}  // namespace

constinit const ParameterTable<AttachmentParameters> kAttachmentParameters = TableOf<kAttachmentKeys>;

void HandleREST_QueryAttachments(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kHandler);
  GraphicOrvane& service = call.server;
  AttachmentParameters parameters;
  kAttachmentParameters.Read(ParseQueryInput(call, reporter), &parameters);
  const GraphicFeatureLayer& layer = GetDataTable(call);
  if (!layer.attachments.hasAttachments) Fail(reporter.RefuseWithStatus(400, "This layer is NOT attachments enabled"));
  AttachmentQuery wanted = ReadAttachmentQuery(reporter, layer, parameters);

  AttachmentPage page;
  const HRESULT found =
      GuardedOut(&page, [&] { return FindAttachments(service, layer, parameters, std::move(wanted)); });
  if (found == E_INVALID_SQL) Fail(AnswerError(call.response, 400));
  if (Failed(found)) Fail(RefuseFailedRead(reporter, found, "Unable to perform queryAttachments operation."));

  const AttachmentAnswerOptions options{.returnUrl = parameters.returnUrl,
                                        .returnMetadata = parameters.returnMetadata && service.settings.exifInfoEnabled,
                                        .returnDistinctKeywords = parameters.returnDistinctKeywords,
                                        .exceededTransferLimit = page.exceeded};
  JSONWriter writer;
  WriteQueryAttachmentsResult(layer, page.attachments, options, writer);
  AnswerDocument(call.response, writer);
  ChargeRequest(service, "costUnitsPerRequestUnit_Attachment");
  ApplyETag(RequestETag(call), call.response);
}

bool AttachmentsIgnoreMoment(const GraphicFeatureLayer& layer, Moment asked, std::string_view method) {
  if (asked < 0 || IsAttachmentTableArchived(layer)) return false;
  LogTrace(method,
           "The historic moment parameter was ignored because the attachment table does not support queries with "
           "historic moment.");
  return true;
}

AttachmentPage QueryAttachmentInfos_Internal(const GraphicOrvane& service, int32_t layerId, const LayerRequest& request,
                                             const IdSet& parents) {
  return RunLayerRead(service, kQueryInfos, layerId, request, [&](const GraphicFeatureLayer& layer) {
    return QueryAttachmentInfos(layer, request, parents, GetAttachmentLimit(service, layer));
  });
}

std::vector<Attachment> QueryAttachmentData_Internal(const GraphicOrvane& service, int32_t layerId,
                                                     const AttachmentDataQuery& query) {
  return RunLayerRead(service, kQueryData, layerId, query, [&](const GraphicFeatureLayer& layer) {
    return QueryAttachmentData(layer, query, GetAttachmentLimit(service, layer),
                               {service.map.outputDirectory, service.map.virtualOutputDirectory});
  });
}

}  // namespace orvane
