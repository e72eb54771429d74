/*
 * Fills a blob field of a stored row piece by piece. It finds the places that hold the value,
 * makes zero-filled room of the full size in each, and then writes every piece at the same offset
 * into all of them. Room comes first because SQLite cannot change a blob's length through an open
 * handle.
 */
#include "geodatabase/store/large_value.h"

#include <sqlite3.h>

#include <memory>
#include <vector>

#include "base/deadline.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

struct Place {
  String table, column;
  int64_t row;
};

using Blob = std::unique_ptr<sqlite3_blob, int (*)(sqlite3_blob*)>;

// Triggers have seen the row already, and would copy the whole value.
class TriggerPause {
 public:
  // The switch holds for the whole connection, and the destructor turns triggers on whatever they
  // were before, so pauses cannot be nested.
  explicit TriggerPause(sqlite3* connection) : m_connection(connection) { Enable(0); }
  TriggerPause(const TriggerPause&) = delete;
  ~TriggerPause() { Enable(1); }

 private:
  void Enable(int on) { sqlite3_db_config(m_connection, SQLITE_DBCONFIG_ENABLE_TRIGGER, on, nullptr); }

  sqlite3* m_connection;
};

// The row itself, unless it is one of a branch, and its newest image.
std::vector<Place> FindPlaces(ITable& table, int64_t id, std::string_view field) {
  std::vector<Place> places;
  const DatasetEntryPtr entry = table.Entry();
  const int64_t branch = table.Owner().State().branch;
  // Branch 0 of a versioned class gives up to two places, the plain row and its live image; any
  // other branch gives the image at most.
  if (branch == 0) places.push_back({entry->tableName, String(field), id});
  if (entry->table->registration == Registration::NotVersioned) return places;
  const String images = history::ImagesOf(entry->id);
  const auto image = table.GetStore().Connection().QueryValue<int64_t>(
      "SELECT h_id FROM " + images + " WHERE fid = ? AND h_version = ? AND h_to = ?", id, branch, history::kLive);
  if (image) places.push_back({images, "c_" + String(field), *image});
  return places;
}

Blob MakeRoom(SqliteConnection& connection, const Place& place, uint64_t size) {
  connection.Execute(
      Format("UPDATE %s SET %s = zeroblob(?) WHERE rowid = ?", QuoteName(place.table), QuoteName(place.column)), size,
      place.row);
  sqlite3_blob* opened = nullptr;
  const int result =
      sqlite3_blob_open(connection.Handle(), "main", place.table.c_str(), place.column.c_str(), place.row, 1, &opened);
  // Takes over the handle before the result is checked, so that a failure that throws still closes
  // whatever was opened.
  Blob blob(opened, sqlite3_blob_close);
  CheckSqlite(result, connection.Handle());
  return blob;
}

}  // namespace

void WriteLargeValue(ITable& table, int64_t id, std::string_view field, uint64_t size, const NextPiece& next) {
  SqliteConnection& connection = table.GetStore().Connection();
  const std::vector<Place> places = FindPlaces(table, id, field);
  std::vector<Blob> blobs;
  {
    const TriggerPause pause(connection.Handle());
    for (const Place& place : places) blobs.push_back(MakeRoom(connection, place, size));
  }
  for (uint64_t written = 0; written < size;) {
    CheckDeadline();
    const std::string_view piece = next();
    // An empty piece would keep the loop running for ever, and a long one would pass the end of
    // the room: with 8 of 10 bytes written, a piece of 3 fails. A size of 0 asks for no piece.
    if (piece.empty() || piece.size() > size - written) Fail(E_FAIL, "The file has changed its length.");
    for (const Blob& blob : blobs) {
      // SQLite stores no value longer than 2^31 - 1 bytes, so making the room has failed before an
      // offset could outgrow int.
      const int result =
          sqlite3_blob_write(blob.get(), piece.data(), static_cast<int>(piece.size()), static_cast<int>(written));
      CheckSqlite(result, connection.Handle());
    }
    written += piece.size();
  }
}

}  // namespace kelvo
