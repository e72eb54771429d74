#pragma once

// The layers of a replica as one synchronisation takes them: in which direction, from which generation, and under
// which of the service's rules.

#include "geodatabase/sync.h"
#include "rest/authorization.h"
#include "service/settings.h"
#include "sync/sync_parameters.h"

namespace orvane {

class GraphicOrvane;

// What the entries of "syncLayers" ask for together; without any, the request's own direction.
SyncDirection ReadLayerSyncDirection(const ZRNSyncRESTParameters& parameters, InvalidSyncDirectionPolicy policy);

// No layer goes in a direction beyond `granted`. A failure has words for the client.
std::vector<SyncLayer> GetSyncLayers(const GraphicOrvane& service, const Replica& replica,
                                     const ZRNSyncRESTParameters& parameters, SyncDirection granted);
// All layers of the replica that the service still publishes, for an exchange of packages.
std::vector<SyncLayer> GetPackageLayers(const GraphicOrvane& service, const Replica& replica);

// The kinds of edit that the caller may upload, and what the service's settings say of any synchronisation.
SyncOptions ServiceSyncOptions(const GraphicOrvane& service, std::optional<std::string_view> capabilities,
                               RequestOrigin origin);

// After an upload, whatever came of it.
void SendSyncWebhookEvents(GraphicOrvane& service, const UploadSummary& upload);

}  // namespace orvane
