#pragma once

#include "geodatabase/history/class_history.h"

namespace kelvo {
struct HistoryState;
}

// The spatial index of the images that branches have written, by their running numbers. With it a search by place
// costs what lies there, however much the branch has edited elsewhere. No trigger keeps it, since other programs never
// write a branch and shall need none of our functions. Functions throw, and do nothing for a class without shapes.
namespace kelvo::history {

// Its name begins like that of every spatial index, so that other programs do not offer it as a table.
String ImageIndexOf(std::string_view images);

// Makes an empty one.
String DefineImageIndex(const ClassHistory& history);
// Sets `shapeName`, `hasImageIndex` and `hasPastIndex`.
void FindImageIndex(SqliteConnection& connection, ClassHistory* history);
// With the images that are there; nothing when it exists.
void CreateImageIndex(SqliteConnection& connection, const ClassHistory& history);

// For a trigger that has just inserted the image of NEW.
String IndexInsertedImage(const ClassHistory& history);
// Those that began at the moment.
void IndexNewImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment moment);
// Deletes the images that began after the moment, also from the index, and counts them.
int64_t DeleteImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment after);

// A version that has worked for long has written many images, and nearly all have ended. This makes an index of those
// that live, which edits of DEFAULT do not touch. Nothing for a version with few images.
void IndexLiveImages(HistoryState& state, const ClassHistory& history, int64_t version);

// The spatial index of DEFAULT's past: of the images that a later one has followed, each with the time for which it
// held. With it a window in the past costs what lay there then, whatever has been edited since. It is made when a class
// has many such images. Units of work enter new ones from time to time; until then searches read them one by one.
String PastIndexOf(std::string_view images);
// SQL for the moment from which on images may not have been entered yet.
String PastIndexedUntil(const ClassHistory& history);
// Those that have not been entered, but no more than `most`.
int64_t CountUnindexedPast(SqliteConnection& connection, const ClassHistory& history, int64_t most);
// In a unit of work, before its first edit or after its last: later images have a later moment.
void IndexPast(SqliteConnection& connection, const ClassHistory& history);

}  // namespace kelvo::history
