#pragma once

#include <vector>

#include "layer/query_preparation.h"
#include "module/service_data.h"

// Attachments whose parents the user may not see are missing from the answers, without an error.
namespace orvane {

struct AttachmentPage {
  std::vector<Attachment> attachments;
  // Whether files were left out for the record limit's sake, which is logged too, or stand behind the page.
  bool exceeded = false;
};

// Without their bytes, those of a parent together.
AttachmentPage QueryAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request, AttachmentQuery wanted,
                                int32_t maxRecordCount);

// The same for these parents; none give none.
AttachmentPage QueryAttachmentInfos(const GraphicFeatureLayer& layer, const LayerRequest& request, const IdSet& parents,
                                    int32_t maxRecordCount);

struct AttachmentDataQuery : LayerRequest {
  IdSet attachmentIds{};
  // Below 0: of any parent.
  int64_t parentObjectId = -1;
  // The greatest width of a picture; 0 or less leaves it.
  int32_t resizeTo = -1;
  TransportType transportType = TransportType::Embedded;
};

// Where attachments go that travel by address. Both end in "/".
struct AttachmentOutput {
  String directory, url;
};

// With their bytes, or with the addresses of new files that hold them.
std::vector<Attachment> QueryAttachmentData(const GraphicFeatureLayer& layer, const AttachmentDataQuery& query,
                                            int32_t maxRecordCount, const AttachmentOutput& output);

}  // namespace orvane
