#pragma once

// A geodatabase that the service hands out carries the descriptions of the service and of its layers, so that a client
// without a connection shows and edits the data as the service does.

#include "service/service_call.h"
#include "sync/sync_parameters.h"

namespace orvane {

// The root document for such a file. The requested layers have items of their own, and are left out of its lists.
String GenerateReplicaRootJSON(const ServiceCall& call, const ZRNSyncRESTParameters& parameters);

// The root document, then an item for each dataset of the description that is a layer or table, and for each
// controller.
void AddServiceItems(const ServiceCall& call, std::string_view rootDocument, const ReplicaDescription& description,
                     IWorkspace* file);

}  // namespace orvane
