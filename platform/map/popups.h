#pragma once

#include "map/map_server.h"

namespace kelvo {

// IMapServer::QueryPopups.
HRESULT MakePopups(IMapServer* server, int32_t layerId, std::string_view version, std::span<const int32_t> objectIds,
                   IStringArray** texts);

}  // namespace kelvo
