#pragma once

#include <string_view>

#include "module/platform.h"
#include "service/service_call.h"

// The descriptions of layers, tables and relationships. They are tagged, but always sent in full.
namespace orvane {

class GraphicOrvane;

struct DescriptionParameters;
extern const ParameterTable<DescriptionParameters> kLayersResourceParameters, kLayerResourceParameters;

HRESULT HandleREST_LayersResource(ServiceCall& call);
HRESULT HandleREST_LayerResource(ServiceCall& call);
HRESULT HandleREST_RelationshipsResource(ServiceCall& call);
// All relationships of the service, whichever layer the path names.
HRESULT HandleREST_RelationshipsFor3DResource(ServiceCall& call);

// The body of IGraphicOrvaneImpl::QueryResourceJSON2.
HRESULT QueryResourceJSON(GraphicOrvane& service, std::string_view name, bool summary, std::string_view capabilities,
                          String* json);

}  // namespace orvane
