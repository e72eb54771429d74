#pragma once

#include <string_view>

#include "host/rest.h"
#include "module/platform.h"

// The descriptions of layers, tables and relationships. They are tagged, but always sent in full.
namespace orvane {

class GraphicOrvane;

HRESULT HandleREST_LayersResource(RestCall& call);
HRESULT HandleREST_LayerResource(RestCall& call);
HRESULT HandleREST_RelationshipsResource(RestCall& call);
// All relationships of the service, whichever layer the path names.
HRESULT HandleREST_RelationshipsFor3DResource(RestCall& call);

// The body of IGraphicOrvaneImpl::QueryResourceJSON2.
HRESULT QueryResourceJSON(GraphicOrvane& service, std::string_view name, bool summary, std::string_view capabilities,
                          String* json);

}  // namespace orvane
