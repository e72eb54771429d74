#pragma once

#include "networks/network/tables.h"

// Rows that stand for several units, as a cable does for its strands. See INetwork::Divide and Combine.
namespace kelvo::network {

std::vector<Guid> Divide(const Tables& tables, int32_t sourceId, const Guid& id, std::span<const int32_t> counts,
                         const MayEditRow& mayCut, std::vector<Guid>* connectedEdges);
// Gives the rows that went.
std::vector<Guid> Combine(const Tables& tables, int32_t sourceId, std::span<const Guid> ids);

}  // namespace kelvo::network
