#pragma once

#include "plan/preparation.h"

// One function for each member of a plan; plan.cpp has them in their order. Each is called whether the plan has its
// member or not, makes only what the file lacks, notes what it made, and throws what it refuses.
namespace kelvo::plan {

void ReadDefaultReference(Preparation& work, EntryReader& document);
void ReadDefaultHistory(Preparation& work, EntryReader& document);
void ReadDefaultGlobalIds(Preparation& work, EntryReader& document);
void ReadDomains(Preparation& work, EntryReader& document);
void MakeTables(Preparation& work, EntryReader& document);
void MakeRelationships(Preparation& work, EntryReader& document);
void MakeAttachments(Preparation& work, ITable* table, std::string_view place);
void MakeObjects3D(Preparation& work, ITable* table, std::string_view place);
void MakeTopologies(Preparation& work, EntryReader& document);
void MakeFabrics(Preparation& work, EntryReader& document);
void MakeNetworks(Preparation& work, EntryReader& document);
void MakeValidation(Preparation& work, EntryReader& document);
void MakeSharedTemplates(Preparation& work, EntryReader& document);

// Those that clients edit, in a file where others have a history.
std::vector<String> TablesLackingHistory(const Preparation& work);

}  // namespace kelvo::plan
