#pragma once

#include "networks/network/tables.h"

// Rows that stand for several units, as a cable does for its strands. See INetwork::Divide and Combine.
namespace kelvo::network {

std::vector<Guid> Divide(const Tables& tables, int32_t sourceId, const Guid& id, std::span<const int32_t> counts,
                         const MayEditRow& mayCut, std::vector<Guid>* connectedEdges);
// Gives the rows that went.
std::vector<Guid> Combine(const Tables& tables, int32_t sourceId, std::span<const Guid> ids);

// For a changed feature: refuses a range that is none, and one that leaves out units of its associations. For one that
// a reconcile shows again: associations of units that it has lost follow them.
void KeepUnits(const Tables& tables, const RowChange& change);
// For an association that a reconcile has brought together with changed features: where one has been divided meanwhile,
// it goes to the parts that have its units, as in a divide.
void FollowUnits(const Tables& tables, int64_t associationId);
// Throws E_INVALIDARG where the end names units that its feature does not have.
void CheckUnitsOf(const AssociationEnd& end, IRow* feature);

}  // namespace kelvo::network
