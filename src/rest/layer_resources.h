#pragma once

#include <optional>
#include <string_view>

#include "module/platform.h"
#include "service/service_call.h"

// The descriptions of layers, tables and relationships. They are tagged, but always sent in full.
namespace orvane {

class GraphicOrvane;

struct DescriptionParameters;
extern const ParameterTable<DescriptionParameters> kLayersResourceParameters, kLayerResourceParameters;

void HandleREST_LayersResource(ServiceCall& call);
void HandleREST_LayerResource(ServiceCall& call);
void HandleREST_RelationshipsResource(ServiceCall& call);
// All relationships of the service, whichever layer the path names.
void HandleREST_RelationshipsFor3DResource(ServiceCall& call);

// What IGraphicOrvaneImpl::QueryResourceJSON2 gives; none for a name that it does not know.
std::optional<String> QueryResourceJSON(GraphicOrvane& service, std::string_view name, bool summary,
                                        std::string_view capabilities);

}  // namespace orvane
