#pragma once

#include "map/map_server.h"

namespace kelvo {

// IMapServer::QueryPopups.
std::vector<String> MakePopups(IMapServer* server, int32_t layerId, std::string_view version,
                               std::span<const int32_t> objectIds);

}  // namespace kelvo
