#pragma once

// The replica methods of IGraphicOrvaneReplication and of SOAP. A replica goes out as a layer package; see
// layer_package.h.

#include <string_view>
#include <vector>

#include "geodatabase/replicas.h"
#include "module/table_descriptions.h"

namespace orvane {

class GraphicOrvane;

// From this document version on data travels by address only, and is an archive of its own inside a package. Callers in
// the process speak it.
inline constexpr int32_t kZippedDataVersion = 5;

struct PackageRequest {
  std::string_view replicaName;
  const ZRNReplicaDescription& description;
  const ReplicaOptions& options;
  const ExportOptions& form;
  GeoDataTransport transport = GeoDataTransport::Url;
  // Of the layer files and the associations.
  int32_t documentVersion = kZippedDataVersion;
};

// Only one that synchronises and only by address (else E_INVALIDARG), and only compressed (else E_FAIL). The layers
// bring their attachments and the layers that are related to them. A failure leaves neither replica nor package.
GeoData CreateReplica(GraphicOrvane& service, const PackageRequest& request);
// Those that the caller may synchronise.
std::vector<Replica> GetReplicas(const GraphicOrvane& service);
// Nothing happens when there is none of that name.
void UnregisterReplica(const GraphicOrvane& service, std::string_view replicaName);
// Its name and its choice of rows; conditions and fields stay as they were registered.
void AlterReplica(const GraphicOrvane& service, const Replica& altered);

}  // namespace orvane
