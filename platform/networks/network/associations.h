#pragma once

#include "networks/network/tables.h"

// The rows of a network's associations table.
namespace kelvo::network {

Association AssociationIn(IRow* row);
// All but its id.
void PutAssociation(IRow* row, const Association& association);

// One that comes late was made elsewhere: what it names may have gone to other rows meanwhile (see FollowUnits).
enum class Check { Basic, Thorough, OfLateOne };

// `current` is the index of the one that is being looked at, so after a throw of the one that failed.
void CheckAssociations(const Tables& tables, std::span<const Association> associations, Check check, size_t* current);
std::vector<int64_t> InsertAssociations(const Tables& tables, std::span<const Association> associations,
                                        size_t* current);
void UpdateAssociation(const Tables& tables, const Guid& id, IPropertySet* attributes);
IdSet FindAssociations(const Tables& tables, std::span<const Association> associations);

}  // namespace kelvo::network
