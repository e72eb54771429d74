// The table of assets. Sizes and copies go to SQLite itself, since a cursor would bring the whole blob into memory.
#include <sqlite3.h>

#include <set>

#include "base/files.h"
#include "base/hash.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/objects3d/layout.h"
#include "geodatabase/store/table_object.h"
#include "geodatabase/store/workspace_object.h"

namespace kelvo {

using namespace objects3d;

namespace {

constexpr int kPieceSize = 256 << 10;

Store& StoreOf(ITable* table) { return Table::From(table)->GetStore(); }
const String& RealName(ITable* table) { return Table::From(table)->Entry()->tableName; }

// `sql` with $T for the table.
String About(ITable* table, std::string_view sql) { return history::Fill(sql, {{"T", QuoteName(RealName(table))}}); }

// One row by its hash; the cells are those of the fields, in their order.
HRESULT VisitAsset(ITable* assets, const String& hash, String fields, const std::function<void(const Cell*)>& visit) {
  ComPtr<ICursor> cursor;
  const Cell* row = nullptr;
  RETURN_IF_FAILED(assets->Search(MakeFilter({.subFields = std::move(fields), .keyField = kAssetHash, .keys = {hash}}),
                                  true, cursor.Out()));
  const HRESULT stepped = cursor->Step(&row, nullptr);
  if (stepped == S_OK) visit(row);
  return stepped;
}

HRESULT InsertAsset(ITable* assets, const Asset& asset) {
  ComPtr<IRow> row;
  RETURN_IF_FAILED(assets->CreateRow(row.Out()));
  const std::pair<const char*, Variant> values[] = {{kAssetHash, asset.hash},
                                                    {kAssetType, asset.type},
                                                    {kStored, Variant::FromDate(Now())},
                                                    {kAssetData, Variant::FromBytes(*asset.data)}};
  for (const auto& [name, value] : values) RETURN_IF_FAILED(row->PutValue(row->GetFields().Find(name), value));
  return row->Store();
}

HRESULT CopyBlob(ITable* assets, int64_t id, IStream* target) {
  sqlite3* connection = StoreOf(assets).Connection().Handle();
  sqlite3_blob* opened = nullptr;
  RETURN_IF_FAILED(SqliteResult(
      sqlite3_blob_open(connection, "main", RealName(assets).c_str(), kAssetData, id, 0, &opened), connection));
  const std::unique_ptr<sqlite3_blob, int (*)(sqlite3_blob*)> blob(opened, sqlite3_blob_close);
  String piece;
  for (int at = 0, size = sqlite3_blob_bytes(opened); at < size; at += static_cast<int>(piece.size())) {
    piece.resize(std::min(kPieceSize, size - at));
    RETURN_IF_FAILED(
        SqliteResult(sqlite3_blob_read(opened, piece.data(), static_cast<int>(piece.size()), at), connection));
    RETURN_IF_FAILED(WriteBytes(target, piece));
  }
  return S_OK;
}

// A SELECT of the hashes that asset maps name: now, in any version, or at any moment of the past.
String NamedHashes(ITable* maps) {
  const String present = About(maps, "SELECT AssetHash AS hash FROM $T");
  if (maps->Info()->registration == Registration::NotVersioned) return present;
  return Format("%s UNION SELECT c_AssetHash FROM %s", present, history::ImagesOf(maps->Id()));
}

HRESULT FindUnused(ITable* assets, ITable* maps, int32_t seconds, IdSet* ids) {
  const String old = About(assets, "SELECT rowid FROM $T WHERE julianday(Stored) < julianday('now') - ? / 86400.0");
  const String sql =
      Format("%s AND AssetHash NOT IN (SELECT hash FROM (%s) WHERE hash NOT NULL)", old, NamedHashes(maps));
  SqliteStatement unused;
  RETURN_IF_FAILED(StoreOf(assets).Connection().Prepare(sql, &unused, seconds));
  HRESULT stepped;
  while ((stepped = unused.Step()) == S_OK) ids->Add(unused.Integer(0));
  return Failed(stepped) ? stepped : S_OK;
}

}  // namespace

HRESULT Objects3D::FindAsset(std::string_view hash, int64_t* id) const {
  return StoreOf(m_assets).QueryInteger(About(m_assets, "SELECT rowid FROM $T WHERE AssetHash = ?"), id, hash);
}

HRESULT Objects3D::GetAssets(std::span<const String> hashes, bool data, AssetList* assets) const {
  assets->clear();
  const String fields = data ? Format("%s,%s", kAssetType, kAssetData) : kAssetType;
  std::set<std::string_view> asked;
  for (const String& hash : hashes) {
    if (!asked.insert(hash).second) continue;
    RETURN_IF_FAILED(VisitAsset(m_assets, hash, fields, [&](const Cell* row) {
      Asset& asset = assets->emplace_back(Asset{.type = String(row[0].View()), .hash = hash});
      if (data) asset.data = std::make_shared<const String>(row[1].View());
    }));
  }
  return S_OK;
}

HRESULT Objects3D::GetAssetSize(std::string_view hash, int32_t* size) const {
  int64_t length = 0;
  const HRESULT found = StoreOf(m_assets).QueryInteger(
      About(m_assets, "SELECT coalesce(length(AssetData), 0) FROM $T WHERE AssetHash = ?"), &length, hash);
  if (found == S_OK) *size = static_cast<int32_t>(length);
  return found;
}

HRESULT Objects3D::GetAssetFile(std::string_view hash, std::string_view folder, String* file) const {
  // Whoever knows the name of a file in the output folder gets it, whatever his rights.
  static const String secret = GuidText(NewGuid());
  int64_t id = -1;
  if (const HRESULT found = FindAsset(hash, &id); found != S_OK) return Failed(found) ? found : E_NO_SUCH_ROW;
  *file = path(folder) / EncodeHex(HmacSha256(secret, hash));

  // The output folder is swept by age.
  std::error_code missing;
  std::filesystem::last_write_time(*file, std::filesystem::file_time_type::clock::now(), missing);
  if (!missing) return S_OK;
  ComPtr<IStream> copy;
  RETURN_IF_FAILED(CreateFile(*file, copy.Out()));
  RETURN_IF_FAILED(CopyBlob(m_assets, id, copy));
  return copy->Commit();
}

HRESULT Objects3D::StoreAssets(const AssetList& assets) const {
  Store& store = StoreOf(m_assets);
  AtomicChange change(store);
  RETURN_IF_FAILED(change.Start());
  const String renew = About(m_assets, "UPDATE $T SET Stored = strftime('%Y-%m-%dT%H:%M:%fZ') WHERE rowid = ?");
  for (const Asset& asset : assets) {
    int64_t id = -1;
    const HRESULT found = FindAsset(asset.hash, &id);
    RETURN_IF_FAILED(found);
    RETURN_IF_FAILED(found == S_OK ? store.Execute(renew, id) : InsertAsset(m_assets, asset));
  }
  return change.Commit();
}

// Under the write lock from the search on, so that no edit can name an asset in between.
HRESULT Objects3D::CleanupAssets(int32_t seconds) const {
  AtomicChange change(StoreOf(m_assets));
  RETURN_IF_FAILED(change.Start());
  IdSet unused;
  RETURN_IF_FAILED(FindUnused(m_assets, m_maps, seconds, &unused));
  if (unused.IsEmpty()) return S_OK;
  RETURN_IF_FAILED(m_assets->DeleteRows(MakeFilter({.ids = std::move(unused)})));
  return change.Commit();
}

}  // namespace kelvo
