#pragma once

#include "networks/network/tables.h"

// Rows that stand for several units, as a cable does for its strands. See INetwork::Divide and Combine.
namespace kelvo::network {

std::vector<Guid> Divide(const Tables& tables, int32_t sourceId, const Guid& id, std::span<const int32_t> counts,
                         const MayEditRow& mayCut, std::vector<Guid>* connectedEdges);
// Gives the rows that went.
std::vector<Guid> Combine(const Tables& tables, int32_t sourceId, std::span<const Guid> ids);

// For a changed feature: refuses a range that is none. Associations of units that it has lost follow them; where nobody
// has taken these over the change is refused, unless a reconcile shows the feature again.
void KeepUnits(const Tables& tables, const RowChange& change);
// For an association whose feature has been divided or combined while somebody else bound its units: it goes to the
// rows that have them now, as in a divide. Without units it holds for those that the feature has in `known`, where it
// was made. Units that nobody has any more are lost, or refuse it all. Gives the rows that the association has become.
std::vector<Row> FollowUnits(const Tables& tables, const Tables& known, int64_t associationId, bool mayLose);
// For a subnetwork's source whose feature has been combined away. Gives its row.
std::vector<Row> FollowFeature(const Tables& tables, const Tables& known, int64_t subnetworkId);
// Whether the feature of this end has gone, or other rows have got the units that it names.
bool HavePassedOn(const Tables& tables, const AssociationEnd& end);
// Throws E_INVALIDARG where the end names units that its feature does not have.
void CheckUnitsOf(const AssociationEnd& end, IRow* feature);

}  // namespace kelvo::network
