#pragma once

#include "geodatabase/history/class_history.h"

// The rows with which a history began have no image until somebody changes them, in whatever version. Then their first
// image is written before anything else, from the moment 0 on, so that versions older than the history go on seeing
// them. So a row without any image has always been as it is, and a row with images has all of them.
//
// One more table, with the columns fid and c_<column>, holds these rows as they were. It tells them from newer ones,
// and it is their past should another program build the plain table anew, behind the triggers' back. A class that began
// empty has no such table, nor has one with unique keys of its own (unique_keys.h). Functions throw.
namespace kelvo::history {

String FirstRowsOf(std::string_view images);

// Fills a new column of global ids in a class whose history is about to begin: the rows are written anew with their
// ids, and the old pages become the first rows, which spares a copy. False, and nothing is done, for a table that
// cannot be treated so.
bool GiveGlobalIdsKeepingFirstRows(SqliteConnection& connection, int32_t dataset, std::string_view column);
// When the history begins: copies the rows, unless they are kept already.
void KeepFirstRows(SqliteConnection& connection, const ClassHistory& history);

// For a trigger of a branch's view: what follows its ON, to give the row OLD its first image.
String WriteFirstImageOfOld(const ClassHistory& history);
// The plain table's triggers for that. They also heed the rows that a statement with OR REPLACE takes away, which runs
// no delete trigger.
void CreateFirstImageTriggers(SqliteConnection& connection, const ClassHistory& history);

// Gives all first rows their images, and drops their table. In portions, unless a transaction is open; what an end in
// between has left is done by the next call.
void WriteAllFirstImages(SqliteConnection& connection, const ClassHistory& history);

}  // namespace kelvo::history
