/*
 * Keeps each upload as a row in the host database and a folder, named by its id, that holds the
 * file. Storing moves the file before it writes the row, and deleting removes the row before the
 * folder, so a break in between leaves a folder that housekeeping clears away, not a row without a
 * file.
 */
#include "host/uploads.h"

#include "base/text.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/state/databases.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

SqliteConnection& OpenUploads() { return OpenHostDatabase(HostDatabaseFile(CurrentHost())); }

UploadItem ItemOf(std::string_view id, std::string_view fileName, uint64_t size, Moment created) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("itemID", id);
  writer.Write("itemName", fileName);
  writer.Write(c_size, size);
  writer.Write("date", created);
  writer.Write("committed", true);
  writer.EndObject();
  return {String(id), (path(UploadFolder()) / id).string(), String(fileName), writer.TakeText(), size};
}

}  // namespace

// An id of another service fails just like one that does not exist.
UploadItem FindUpload(std::string_view id) {
  SqliteStatement row(OpenUploads(), "SELECT id, file_name, size, created FROM upload WHERE id = ? AND service = ?", id,
                      ServiceName());
  if (!row.Next()) Fail(E_INVALIDARG, Format("There is no uploaded item '%s'.", id));
  return ItemOf(row.Text(0), row.Text(1), static_cast<uint64_t>(row.Integer(2)), row.Integer(3));
}

UploadItem StoreUpload(std::string_view file, std::string_view fileName) {
  SqliteConnection& database = OpenUploads();
  // Taken before the move, after which nothing lies at the old place.
  const uint64_t size = FileSize(file);
  const Moment now = NowMoment();
  UploadItem item = ItemOf(NewRandomId(), SafeFileName(PathOf(fileName).filename().string()), size, now);
  MoveReplacing(file, path(item.folder) / item.fileName);
  database.Execute("INSERT INTO upload VALUES(?, ?, ?, ?, ?)", item.id, ServiceName(), item.fileName, size, now);
  return item;
}

void DeleteUpload(std::string_view id) {
  // Fails for a foreign id before anything is removed, which is why the deletion below needs no
  // service.
  const UploadItem item = FindUpload(id);
  OpenUploads().Execute("DELETE FROM upload WHERE id = ?", item.id);
  RemoveTree(item.folder);
}

}  // namespace kelvo
