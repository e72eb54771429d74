#pragma once

// The two halves of a synchronisation as methods of their own, for replicas that went out as packages. `capabilities`
// are those of a SOAP request; a caller in the process has none, and may make every kind of edit.

#include <optional>

#include "geodatabase/sync.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// The changes since the generation that the replica's last import has named. Without any, the address is empty.
// `documentVersion` is that of the request's namespace; from 5 on only an address can be asked for.
GeoData ExportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                                 std::string_view replicaName, const ExportOptions& form, GeoDataTransport transport,
                                 int32_t documentVersion);
// All of a delta, or nothing. True for conflicts: it edits rows that have changed on the server since its generation.
bool ImportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                              ReconcilePolicy policy, const GeoData& data);

}  // namespace orvane
