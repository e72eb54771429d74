#pragma once

#include "networks/parcels/ledger.h"

namespace kelvo::parcels {

// Two sides may have drawn the same side or corner. Of these rows, which have come from one of them, those go that say
// nothing new: lines along others of their type and floor, but for the pieces that these leave bare, and points at
// which there is another. Their values go over to rows that lack them. A line that was measured otherwise stays, and so
// does what has photos or other related rows. Gives the global ids of those that went.
std::vector<Guid> ReceiveRows(const Ledger& ledger, const FabricClass& of, const IdSet& rows);

// One side may have taken away a line on which a parcel of the other leans. One of them has changed these parcels, or
// taken them away too.
void KeepSides(const Ledger& ledger, const FabricClass& polygons, const IdSet& changed);

// One side may have taken away the point of a place to which the other has drawn a line since.
void KeepCorner(const Ledger& ledger, const Vertex& place);

}  // namespace kelvo::parcels
