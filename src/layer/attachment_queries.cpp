#include "layer/attachment_queries.h"

#include "base/files.h"
#include "layer/attachment_access.h"
#include "module/log.h"
#include "request/output_files.h"

namespace orvane {
namespace {

constexpr int32_t kByAddress = static_cast<int32_t>(TransportType::Url);

// `finish` works on each file that is kept, before the next one is read.
HRESULT Collect(const GraphicFeatureLayer& layer, std::string_view method, const LayerRequest& request,
                AttachmentQuery wanted, int32_t maxRecordCount, const std::function<HRESULT(Attachment&)>& finish,
                std::vector<Attachment>* attachments, bool* exceeded = nullptr) {
  std::vector<Attachment> found;
  bool isCut = false;
  // One file more tells that the page is not the last.
  const int64_t page = wanted.count < 0 ? -1 : wanted.count++;
  RETURN_IF_FAILED(
      FindAccessibleAttachments(layer, request, {.method = method}, std::move(wanted), [&](Attachment& file) {
        isCut = std::ssize(found) == page || std::ssize(found) >= maxRecordCount;
        if (std::ssize(found) == page) return S_FALSE;
        if (isCut) {
          LogWarning(method,
                     "MaxRecordCount limit reached; ignoring any remaining AttachmentData in the query result.");
          return S_FALSE;
        }
        if (finish) RETURN_IF_FAILED(finish(file));
        found.push_back(std::move(file));
        return S_OK;
      }));
  *attachments = std::move(found);
  if (exceeded) *exceeded = isCut;
  return S_OK;
}

HRESULT MoveDataToFile(const AttachmentOutput& output, Attachment* attachment) {
  OutputFile file;
  RETURN_IF_FAILED(NameOutputFile(output.directory, output.url, "_opx_qv", "", &file));
  RETURN_IF_FAILED(WriteWholeFile(file.path, std::exchange(attachment->data, {})));
  attachment->url = std::move(file.url);
  attachment->transport = kByAddress;
  return S_OK;
}

}  // namespace

HRESULT QueryAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request, AttachmentQuery wanted,
                         int32_t maxRecordCount, std::vector<Attachment>* infos, bool* exceeded) {
  if (maxRecordCount < 0) return E_INVALIDARG;
  wanted.data = false;
  return Collect(layer, "GraphicFeatureLayer::QueryAttachments", request, std::move(wanted), maxRecordCount, nullptr,
                 infos, exceeded);
}

HRESULT QueryAttachmentInfos(const GraphicFeatureLayer& layer, const LayerRequest& request, const IdSet& parents,
                             int32_t maxRecordCount, std::vector<Attachment>* infos, bool* exceeded) {
  if (maxRecordCount < 0) return E_INVALIDARG;
  infos->clear();
  if (parents.IsEmpty()) return S_OK;
  AttachmentQuery wanted;
  wanted.parents = parents;
  return Collect(layer, "GraphicFeatureLayer::QueryAttachmentInfos", request, std::move(wanted), maxRecordCount,
                 nullptr, infos, exceeded);
}

HRESULT QueryAttachmentData(const GraphicFeatureLayer& layer, const AttachmentDataQuery& query, int32_t maxRecordCount,
                            const AttachmentOutput& output, std::vector<Attachment>* attachments) {
  if (maxRecordCount < 0) return E_INVALIDARG;
  attachments->clear();
  if (query.attachmentIds.IsEmpty()) return S_OK;
  AttachmentQuery wanted;
  wanted.ids = query.attachmentIds;
  if (query.parentObjectId > 0) wanted.parents.Add(query.parentObjectId);
  wanted.data = true;
  const auto finish = [&](Attachment& file) {
    if (query.resizeTo > 0) RETURN_IF_FAILED(ResizeImage(&file, query.resizeTo));
    return query.transportType == TransportType::Url ? MoveDataToFile(output, &file) : S_OK;
  };
  return Collect(layer, "GraphicFeatureLayer::QueryAttachmentData", query, std::move(wanted), maxRecordCount, finish,
                 attachments);
}

}  // namespace orvane
