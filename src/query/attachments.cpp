#include "query/attachments.h"

#include "layer/versioning.h"
#include "query/layer_read.h"
#include "query/request_checks.h"
#include "request/answers.h"
#include "request/request_values.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/rest_parameters.h"
#include "service/graphic_orvane.h"
#include "writers/attachments.h"

namespace orvane {
namespace {

constexpr char kHandler[] = "GraphicOrvane::HandleREST_QueryAttachments";
constexpr ReadMethod kQueryInfos{"GraphicOrvane::QueryAttachmentInfos_Internal", "QueryAttachmentInfos",
                                 LogCode::QueryAttachmentInfosBegin, LogCode::QueryAttachmentInfosEnd, kLogStep};
constexpr ReadMethod kQueryData{"GraphicOrvane::QueryAttachmentData_Internal", "QueryAttachmentData",
                                LogCode::QueryAttachmentDataBegin, LogCode::QueryAttachmentDataEnd, kLogStep};

HRESULT GetAttachmentLimit(const GraphicOrvane& service, const GraphicFeatureLayer& layer, int32_t* limit) {
  return layer.attachments.hasAttachments ? GetMaxRecordCount(service, limit)
                                          : RefuseLayerWithoutAttachments(service, layer.id);
}

// The least size, then the greatest; further values do not count.
bool ReadSizes(std::string_view text, AttachmentQuery* wanted) {
  const std::vector<String> sizes = Split(text, ",");
  const auto read = [&](size_t position, int64_t* size) {
    if (position >= sizes.size()) return true;
    *size = ParseInteger(sizes[position]).value_or(-1);
    return *size >= 0;
  };
  return read(0, &wanted->minSize) && read(1, &wanted->maxSize);
}

HRESULT ReadParents(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                    const ZRNRestParameters& parameters, AttachmentQuery* wanted) {
  // Passed over, a list that cannot be read would leave the other criteria to choose more.
  const auto take = [&](std::string_view key, auto* list) {
    const bool isRead = !IsGiven(parameters.input, key) || Take(parameters.input, key, list) == S_OK;
    return isRead ? S_OK : reporter.RefuseWithStatus(400, Msg::InvalidValue, key);
  };
  std::vector<String> texts;
  RETURN_IF_FAILED(take(c_globalIds, &texts));
  GlobalIdList globalIds = ParseGlobalIdSet(texts);
  const bool namesGlobalIds = !globalIds.ids.empty() || !globalIds.invalidPositions.empty();
  if (namesGlobalIds && !layer.HasGlobalIDField())
    return reporter.RefuseWithStatus(400, "This layer does NOT have GlobalID");
  if (!globalIds.invalidPositions.empty()) return reporter.RefuseWithStatus(400, Msg::InvalidValue, "globalIds");
  wanted->parentGlobalIds = std::move(globalIds.ids);

  std::vector<int64_t> objectIds;
  RETURN_IF_FAILED(take(c_objectIds, &objectIds));
  wanted->parents.AddAll(objectIds);
  // A list of negative ids alone would leave no criterion, and so mean every feature.
  if (wanted->parents.IsEmpty() != objectIds.empty()) {
    return reporter.RefuseWithStatus(400, Msg::InvalidValue, "objectIds");
  }
  wanted->parentWhere = Trim(parameters.definitionExpression);
  return S_OK;
}

HRESULT ReadAttachmentQuery(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                            const ZRNRestParameters& parameters, AttachmentQuery* wanted) {
  RETURN_IF_FAILED(ReadParents(reporter, layer, parameters, wanted));
  if (!ReadSizes(parameters.size, wanted)) return reporter.RefuseWithStatus(400, Msg::InvalidValue, "size");
  if (wanted->parents.IsEmpty() && wanted->parentGlobalIds.empty() && wanted->parentWhere.empty()) {
    return reporter.RefuseWithStatus(400, "Unable to get feature attachments.");
  }
  wanted->types = Split(parameters.attachmentTypes, ",");
  wanted->keywords = Split(parameters.keywords, ",");
  wanted->where = parameters.attachmentsDefinitionExpression;
  wanted->orderBy = parameters.orderByFields;
  wanted->offset = parameters.resultOffset;
  wanted->count = parameters.resultRecordCount > 0 ? parameters.resultRecordCount : -1;
  return S_OK;
}

HRESULT FindAttachments(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                        const ZRNRestParameters& parameters, AttachmentQuery wanted, std::vector<Attachment>* infos,
                        bool* exceeded) {
  LayerRequest request = RequestOfCaller(parameters.gdbVersion, parameters.historicMoment);
  if (AttachmentsIgnoreMoment(layer, request.historicMoment, kHandler)) request.historicMoment = -1;
  int32_t limit = 0;
  RETURN_IF_FAILED(RefreshVersion(service, request.gdbVersion, request.historicMoment));
  RETURN_IF_FAILED(GetMaxRecordCount(service, &limit));
  return QueryAttachments(layer, request, std::move(wanted), limit, infos, exceeded);
}

}  // namespace

HRESULT HandleREST_QueryAttachments(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kHandler);
  GraphicOrvane& service = call.server;
  ZRNRestParameters parameters;
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(ReadQueryParameters(call, reporter, &parameters));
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
