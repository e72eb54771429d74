#pragma once

#include <chrono>
#include <set>
#include <span>

#include "geodatabase/schema/catalogue.h"

// Another program saves a layer in many steps: it drops the table, makes a new one, and commits the rows bit by bit. In
// between it must find no lock of ours, and what it has not written yet must not count as deleted.
namespace kelvo {

class Store;

// Whether nobody has written the log of the database for so long.
bool IsLogQuiet(const String& file, std::chrono::milliseconds time = std::chrono::seconds(1));

// GDAL tells the number of a layer's rows once it has written them all. It is silent while it makes the spatial index,
// for a minute with three million rows; after five it was killed.
bool IsMarkedAsUnfinished(Store& store, const DatasetEntry& entry);
// What this process has seen of a table that was made anew and is not so marked: true once its highest row id has stood
// still for a second, and after a minute in any case, since a program that never stops must not close a layer.
bool IsTableFinished(Store& store, const DatasetEntry& entry);
// Whether the others let go of the file: nobody has written it for a second, or only our own clients do. They may have
// made these tables anew.
bool HaveOthersFinished(Store& store, std::span<const DatasetEntry* const> remade);
// Whether somebody has seen it in the making for a minute.
bool IsLongInMaking(const String& file, int32_t dataset);

// Somebody in this process has tried in vain to make that table the former one again, as of this version of the schema.
void NoteVainAttempt(const String& file, int32_t dataset, int64_t schema);
bool WasTriedInVain(const String& file, int32_t dataset, int64_t schema);

// Somebody in this process is about to give these tables their former numbers back. Holds for a second.
void NoteMoved(const String& file, std::set<int32_t> datasets);
std::set<int32_t> FindMoved(const String& file);

// Once it is as the catalogue has it.
void ForgetMaking(const String& file, int32_t dataset);

}  // namespace kelvo
