#pragma once

#include "base/sqlite.h"
#include "geodatabase/schema/catalogue.h"

// Children name their parents by global id. Triggers bring the keys that other programs write into the form that the
// parents' ids get, and give the children of a copied row the id of the copy (see global_ids.h).
namespace kelvo::schema {

// For all foreign keys that the class holds. Names are not quoted; `globalId` may be empty.
void CreateKeyTriggers(SqliteConnection& connection, int32_t dataset, const String& table, const String& objectId,
                       const String& globalId);
bool LacksKeyTriggers(SqliteConnection& connection, const DatasetEntry& entry);
void DropKeyTriggers(SqliteConnection& connection, int32_t relationship);

}  // namespace kelvo::schema
