/*
 * Answers three kinds of attachment query through Collect, which sets the page size, asks for one
 * file beyond it and gathers what FindAccessibleAttachments hands over. Files are finished one at
 * a time, so with transport by address the bytes of earlier files are no longer in memory when the
 * next one comes.
 */
#include "layer/attachment_queries.h"

#include "base/files.h"
#include "com/work.h"
#include "layer/attachment_access.h"
#include "module/log.h"
#include "request/output_files.h"

namespace orvane {
namespace {

constexpr int32_t kByAddress = static_cast<int32_t>(TransportType::Url);

// `finish` works on each file that is kept, before the next one is read.
AttachmentPage Collect(const GraphicFeatureLayer& layer, std::string_view method, const LayerRequest& request,
                       AttachmentQuery wanted, int32_t maxRecordCount, const Work<void(Attachment&)>& finish = {}) {
  AttachmentPage found;
  std::vector<Attachment>& kept = found.attachments;
  // With a limit of 1000, a count of 50 gives a page of 50 and asks for 51 files; a count of -1 or
  // 5000 gives a page of 1000 and asks for 1001. Only in the second case is the surplus file
  // logged, because there the limit and not the client cut the answer.
  const bool isLimited = wanted.count < 0 || wanted.count > maxRecordCount;
  const int64_t page = isLimited ? maxRecordCount : wanted.count;
  // One file more tells that the page is not the last.
  wanted.count = page + 1;
  FindAccessibleAttachments(layer, request, {.method = method}, std::move(wanted), [&](Attachment& file) {
    // Once the page is full `kept` no longer grows, so the flag stays set. The surplus file is
    // neither finished nor kept.
    found.exceeded = std::ssize(kept) == page;
    if (!found.exceeded) {
      if (finish) finish(file);
      kept.push_back(std::move(file));
    } else if (isLimited) {
      LogWarning(method, "MaxRecordCount limit reached; ignoring any remaining AttachmentData in the query result.");
    }
  });
  return found;
}

void MoveDataToFile(const AttachmentOutput& output, Attachment& attachment) {
  OutputFile file = NameOutputFile(output.directory, output.url, "_opx_qv", "");
  // The exchange empties `data`, so the answer carries the address without the bytes.
  WriteWholeFile(file.path, std::exchange(attachment.data, {}));
  attachment.url = std::move(file.url);
  attachment.transport = kByAddress;
}

}  // namespace

AttachmentPage QueryAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request, AttachmentQuery wanted,
                                int32_t maxRecordCount) {
  if (maxRecordCount < 0) Fail(E_INVALIDARG);
  wanted.data = false;
  return Collect(layer, "GraphicFeatureLayer::QueryAttachments", request, std::move(wanted), maxRecordCount);
}

AttachmentPage QueryAttachmentInfos(const GraphicFeatureLayer& layer, const LayerRequest& request, const IdSet& parents,
                                    int32_t maxRecordCount) {
  if (maxRecordCount < 0) Fail(E_INVALIDARG);
  // An empty set would be no criterion to the search and so would not restrict the parents.
  if (parents.IsEmpty()) return {};
  AttachmentQuery wanted;
  wanted.parents = parents;
  return Collect(layer, "GraphicFeatureLayer::QueryAttachmentInfos", request, std::move(wanted), maxRecordCount);
}

std::vector<Attachment> QueryAttachmentData(const GraphicFeatureLayer& layer, const AttachmentDataQuery& query,
                                            int32_t maxRecordCount, const AttachmentOutput& output) {
  if (maxRecordCount < 0) Fail(E_INVALIDARG);
  if (query.attachmentIds.IsEmpty()) return {};
  AttachmentQuery wanted;
  wanted.ids = query.attachmentIds;
  // Id 0 is a real parent here; a negative one leaves the set empty and the parent open.
  if (query.parentObjectId >= 0) wanted.parents.Add(query.parentObjectId);
  wanted.data = true;
  const auto finish = [&](Attachment& file) {
    // Resizing must come first, as moving to a file takes the bytes away.
    if (query.resizeTo > 0) ThrowIfFailed(ResizeImage(&file, query.resizeTo));
    if (query.transportType == TransportType::Url) MoveDataToFile(output, file);
  };
  return Collect(layer, "GraphicFeatureLayer::QueryAttachmentData", query, std::move(wanted), maxRecordCount, finish)
      .attachments;
}

}  // namespace orvane
