#pragma once

#include "plan/preparation.h"

// Domains and the values in them.
namespace kelvo::plan {

// A value of the plan as a field of that type holds it.
Variant Fitted(const Variant& value, FieldType type, std::string_view place);
// Makes a domain of that type a range. `ends` has the lowest and the highest value; null is no end.
void ReadEnds(IJSONArray* ends, std::string_view place, Domain* range);

// One of the plan, else one of the file.
DomainPtr DomainNamed(const Preparation& work, std::string_view name, std::string_view place);
// Puts the plan's domains in the place of those of the same names.
void TakePlannedDomains(const Preparation& work, TableInfo* table);
// The store keeps a domain only as long as something uses it.
void CheckDomainsAreUsed(const Preparation& work);

}  // namespace kelvo::plan
