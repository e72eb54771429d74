#pragma once

#include "geodatabase/table_info.h"

// Domains as the classes of a file share them.
namespace kelvo {

// Those of its fields and subtypes, a domain as often as it is used.
std::vector<DomainPtr> DomainsOf(const TableInfo& info);

// In all but the name.
bool SameDomain(const Domain& a, const Domain& b);

}  // namespace kelvo
