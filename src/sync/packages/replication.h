#pragma once

// The replica methods of the SOAP interface. A replica goes out as a layer package; see layer_package.h.

#include <string_view>
#include <vector>

#include "geodatabase/replicas.h"
#include "module/table_descriptions.h"

namespace orvane {

class GraphicOrvane;

struct PackageRequest {
  std::string_view replicaName;
  const ZRNReplicaDescription& description;
  const ReplicaOptions& options;
  const ExportOptions& form;
  GeoDataTransport transport = GeoDataTransport::Url;
  // Of the layer files and the associations.
  int32_t documentVersion = 0;
};

// Only by address (else E_INVALIDARG) and only compressed (else E_FAIL). The layers bring their attachments and the
// layers that are related to them. A failure leaves neither replica nor package.
HRESULT CreateReplica(GraphicOrvane& service, const PackageRequest& request, GeoData* package);
// Those that the caller may synchronise.
HRESULT GetReplicas(const GraphicOrvane& service, std::vector<Replica>* replicas);
// S_OK also when there is none of that name.
HRESULT UnregisterReplica(const GraphicOrvane& service, std::string_view replicaName);
// Its name and its choice of rows; conditions and fields stay as they were registered.
HRESULT AlterReplica(const GraphicOrvane& service, const Replica& altered);

}  // namespace orvane
