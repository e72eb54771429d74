#pragma once

#include "parcelfabric/parcel_server.h"

// The addresses of the parcel fabric server that are only read.
namespace orvane::parcelfabric {

void HandleREST_RootResource(Call& call);
// Both answer with nothing: the feature service describes the fabric's layer.
void HandleREST_ParcelFabricLayersResource(Call& call);
void HandleREST_ParcelFabricLayerResource(Call& call);
// "success" says that the job was found; how it has fared stands in "status".
void HandleREST_JobResource(Call& call);

}  // namespace orvane::parcelfabric
