#pragma once

#include "networks/parcels/ledger.h"

// How parcels enter a fabric without bringing a topology error.
namespace kelvo::parcels {

// Stores the drafts with their lines, points and measures. `models` are lines to copy where their type has none.
void AddParcels(const Ledger& ledger, const Features& drafts, const Features& models, const Guid& record);
// The same in place of the parents, whose lines and points go unless something current needs them.
void ReplaceParcels(const Ledger& ledger, const Features& parents, const Features& drafts, const Guid& record);

// Gives the current parcels the lines, points and measures that they lack, as polygons from elsewhere do. True when it
// had to.
bool CompleteParcels(const Ledger& ledger);

// Whether they may not overlap.
bool ShareFloor(const Feature& a, const Feature& b);

// Land that a stored parcel has taken from another.
struct Gain {
  const Feature *parcel, *from;
};
// E_INVALIDARG where it came from another type or floor and now lies on a third parcel. The parcels are of one class.
void RefuseOverlaps(const Ledger& ledger, std::vector<Gain> gains);
// The same wherever it came from.
void RefuseLandOfOthers(const Ledger& ledger, const std::vector<Gain>& gains);

}  // namespace kelvo::parcels
