#pragma once

#include "geodatabase/table_info.h"

// Domains as the classes of a file share them.
namespace kelvo {

// Those of its fields and subtypes, a domain as often as it is used.
std::vector<DomainPtr> DomainsOf(const TableInfo& info);

// What people call the value of a field: its name among the codes of a row with that subtype, or the name of the
// subtype itself. Empty for a value without one; an unknown subtype leaves the field its own domain.
String NameOfCode(const TableInfo& table, int field, const Variant& subtype, const Variant& value);

// In all but the name.
bool SameDomain(const Domain& a, const Domain& b);

}  // namespace kelvo
