#pragma once

#include "geodatabase/history/statements.h"
#include "geodatabase/replicas.h"
#include "geodatabase/store/store.h"

// The table of replicas. Like all of this folder these functions throw, up to the next `Guarded`.
namespace kelvo::replicas {

using history::Fill;

// A service without layers has none: E_POINTER.
IWorkspace& NeedWorkspace(IWorkspace* workspace);

// Makes a table of ours that only some files have.
void NeedTable(IWorkspace& workspace, std::string_view name, std::string_view definition);

// By name or GUID text; E_NO_SUCH_REPLICA.
Replica ReadReplica(Store& store, std::string_view key);
// E_REPLICA_EXISTS when another replica than `id` bears it.
void CheckNameIsFree(Store& store, std::string_view name, std::string_view id);
// Adds or replaces its row; the first one makes the table.
void StoreReplica(IWorkspace& workspace, const Replica& replica);

// The newest generation that the client can have.
Moment NewestGiven(const Replica& replica);
// E_INVALIDARG for a later one, or one that it was never given since the newest that it is known to have. Later edits
// have moments of their own, so only the record can tell.
void CheckWasGiven(const Replica& replica, Moment generation);

// The members that have no column of their own, as JSON.
String FactsOf(Replica replica);
void ReadFacts(std::string_view facts, Replica* replica);

}  // namespace kelvo::replicas
