#include "host/uploads.h"

#include "base/text.h"
#include "com/error_info.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/state/databases.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

HRESULT OpenUploads(SqliteConnection** database) {
  const HostConfiguration* host = nullptr;
  RETURN_IF_FAILED(GetCurrentHost(&host));
  return OpenHostDatabase(HostDatabaseFile(*host), database);
}

UploadItem ItemOf(std::string_view id, std::string_view fileName, uint64_t size, Moment created) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("itemID", id);
  writer.Write("itemName", fileName);
  writer.Write(gSize, size);
  writer.Write("date", created);
  writer.Write("committed", true);
  writer.EndObject();
  return {String(id), (path(UploadFolder()) / id).string(), String(fileName), writer.TakeText(), size};
}

}  // namespace

HRESULT FindUpload(std::string_view id, UploadItem* item) {
  SqliteConnection* database = nullptr;
  SqliteStatement row;
  RETURN_IF_FAILED(OpenUploads(&database));
  RETURN_IF_FAILED(database->Prepare("SELECT id, file_name, size, created FROM upload WHERE id = ? AND service = ?",
                                     &row, id, ServiceName()));
  const HRESULT found = row.Step();
  RETURN_IF_FAILED(found);
  if (found == S_FALSE) return Refuse(E_INVALIDARG, Format("There is no uploaded item '%s'.", id));
  *item = ItemOf(row.Text(0), row.Text(1), static_cast<uint64_t>(row.Integer(2)), row.Integer(3));
  return S_OK;
}

HRESULT StoreUpload(std::string_view file, std::string_view fileName, UploadItem* item) {
  SqliteConnection* database = nullptr;
  uint64_t size = 0;
  RETURN_IF_FAILED(OpenUploads(&database));
  RETURN_IF_FAILED(FileSize(file, &size));
  const Moment now = PresentMoment();
  UploadItem stored = ItemOf(NewRandomId(), SafeFileName(PathOf(fileName).filename().string()), size, now);
  RETURN_IF_FAILED(MoveReplacing(file, path(stored.folder) / stored.fileName));
  RETURN_IF_FAILED(database->Execute("INSERT INTO upload VALUES(?, ?, ?, ?, ?)", stored.id, ServiceName(),
                                     stored.fileName, size, now));
  *item = std::move(stored);
  return S_OK;
}

HRESULT DeleteUpload(std::string_view id) {
  UploadItem item;
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(FindUpload(id, &item));
  RETURN_IF_FAILED(OpenUploads(&database));
  RETURN_IF_FAILED(database->Execute("DELETE FROM upload WHERE id = ?", item.id));
  RETURN_IF_FAILED(RemoveTree(item.folder));
  return S_OK;
}

}  // namespace kelvo
