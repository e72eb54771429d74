#pragma once

#include "plan/preparation.h"

namespace kelvo::plan {

// Lays the entry's alias, fields, tracking, subtypes, full text, rules and field groups over what the table has. Things
// are told apart by their names, subtypes by their codes; what the entry does not name stays.
void ReadTableEntry(const Preparation& work, EntryReader& entry, TableInfo* table);

}  // namespace kelvo::plan
