#pragma once

// What the answers about a replica say of it: its name, its generations, and the address of a file.

#include <span>

#include "geodatabase/replicas.h"
#include "host/rest.h"
#include "json/writer.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

enum class ReplicaResponseType : int32_t { Data, Info, Edits, ReplacementData, EditsAndData, NoEdits };

std::string_view RestText(ReplicaResponseType type);

// Why the service may not synchronise it. Where a replica is at home only its owner is told.
std::vector<String> ReasonsAgainstSync(const Replica& replica);

// A member of the open object: "replicaServerGen", for a server also "replicaServerSibGen"; of a replica that is
// synchronised per layer "layerServerGens", for its datasets that are layers of the service. Nothing for an extract.
void WriteGenerations(const GraphicOrvane& service, const Replica& replica, JSONWriter& writer);

// The answer that points to a file. `warnings` tell what that lacks.
void WriteReplicaResponse(const GraphicOrvane& service, const Replica& replica, ReplicaResponseType type,
                          bool withTargetType, std::string_view url, RestResponse& response,
                          std::span<const String> warnings = {});

}  // namespace orvane
