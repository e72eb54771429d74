#pragma once

#include "networks/network/tables.h"

// Where units go when their rows are divided or combined while somebody else names them.
namespace kelvo::network {

// For a changed feature: refuses a range that is none. Associations of units that it has lost follow them; where nobody
// has taken these over the change is refused, unless a reconcile shows the feature again.
void KeepUnits(const Tables& tables, const RowChange& change);
// For an association whose feature has been divided or combined while somebody else bound its units: it goes to the
// rows that have them now, as in a divide. Without units it holds for those that the feature has in `known`, where it
// was made. Units that nobody has any more are lost, or refuse it all. Gives the rows that the association has become.
std::vector<Row> FollowUnits(const Tables& tables, const Tables& known, int64_t associationId, bool mayLose);
// For a subnetwork's source whose feature has been combined away. Gives its row.
std::vector<Row> FollowFeature(const Tables& tables, const Tables& known, int64_t subnetworkId);
// Whether the feature of this end has gone, and may have left its units to others.
bool MayHaveHeirs(const Tables& tables, const AssociationEnd& end);

}  // namespace kelvo::network
