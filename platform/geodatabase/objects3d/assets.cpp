// The table of assets. Sizes and copies go to SQLite itself, since a cursor would bring the whole blob into memory.
#include <sqlite3.h>

#include <set>

#include "base/files.h"
#include "base/hash.h"
#include "com/stream.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/objects3d/layout.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {

using namespace objects3d;

namespace {

// In bytes, 262144: the most of a blob that CopyBlob holds at once.
constexpr int kPieceSize = 256 << 10;

// `sql` with $T for the table.
String About(ITable* table, std::string_view sql) {
  return history::Fill(sql, {{"T", QuoteName(table->Entry()->tableName)}});
}

// Sets the time of storing itself, since CleanupAssets goes by it. The bytes must not be null.
// StoreAssets looks for the hash first, because the unique index on it refuses a second row.
void InsertAsset(ITable* assets, const Asset& asset) {
  const ComPtr<IRow> row = assets->CreateRow();
  const std::pair<const char*, Variant> values[] = {{kAssetHash, asset.hash},
                                                    {kAssetType, asset.type},
                                                    {kStored, Variant::FromDate(Now())},
                                                    {kAssetData, Variant::FromBytes(*asset.data)}};
  for (const auto& [name, value] : values) row->PutValue(row->GetFields().Find(name), value);
  row->Store();
}

void CopyBlob(ITable* assets, int64_t id, IStream* target) {
  sqlite3* connection = assets->GetStore().Connection().Handle();
  sqlite3_blob* opened = nullptr;
  // The name is passed unquoted, as this call takes a plain table name and no SQL. The 0 opens the
  // blob for reading only.
  CheckSqlite(sqlite3_blob_open(connection, "main", assets->Entry()->tableName.c_str(), kAssetData, id, 0, &opened),
              connection);
  // Closes the blob on every way out, also when a read or a write below throws.
  const std::unique_ptr<sqlite3_blob, int (*)(sqlite3_blob*)> blob(opened, sqlite3_blob_close);
  String piece;
  // The last piece is cut to what is left, because SQLite refuses to read past the end. A blob of
  // 600 KB goes in pieces of 256, 256 and 88 KB, and an empty one writes nothing.
  for (int at = 0, size = sqlite3_blob_bytes(opened); at < size; at += static_cast<int>(piece.size())) {
    piece.resize(std::min(kPieceSize, size - at));
    CheckSqlite(sqlite3_blob_read(opened, piece.data(), static_cast<int>(piece.size()), at), connection);
    ThrowIfFailed(WriteBytes(target, piece));
  }
}

// A SELECT of the hashes that asset maps name: now, in any version, or at any moment of the past.
String NamedHashes(ITable* maps) {
  const String present = About(maps, "SELECT AssetHash AS hash FROM $T");
  // Without versions the table itself names every hash that counts; otherwise the images kept by
  // the history are added.
  if (maps->Info()->registration == Registration::NotVersioned) return present;
  return Format("%s UNION SELECT c_AssetHash FROM %s", present, history::ImagesOf(maps->Id()));
}

IdSet FindUnused(ITable* assets, ITable* maps, int32_t seconds) {
  // julianday counts in days, hence the division: 3600 seconds are 3600 / 86400.0, about 0.0417
  // days. A row without a time of storing is never found, since a comparison with null is not
  // true.
  const String old = About(assets, "SELECT rowid FROM $T WHERE julianday(Stored) < julianday('now') - ? / 86400.0");
  // The nulls have to be taken out of the inner list. In SQL, NOT IN over a list with a null is
  // never true, so a single asset map without hash would keep every asset.
  const String sql =
      Format("%s AND AssetHash NOT IN (SELECT hash FROM (%s) WHERE hash NOT NULL)", old, NamedHashes(maps));
  IdSet ids;
  for (SqliteStatement unused(assets->GetStore().Connection(), sql, seconds); unused.Next();)
    ids.Add(unused.Integer(0));
  return ids;
}

}  // namespace

// `what` becomes part of the SQL, so it must be an expression from this code and never come from a
// request. The hash is bound as a parameter.
std::optional<int64_t> Objects3D::Find(std::string_view what, std::string_view hash) const {
  return m_assets->GetStore().QueryInteger(About(m_assets, Format("SELECT %s FROM $T WHERE AssetHash = ?", what)),
                                           hash);
}

AssetList Objects3D::GetAssets(std::span<const String> hashes, bool data) const {
  AssetList assets;
  // This order fixes the cells read below: row[0] is the type and row[1] the bytes.
  const String fields = data ? Format("%s,%s", kAssetType, kAssetData) : kAssetType;
  // Views into `hashes`, which outlives the set. Each hash has a search of its own, which keeps
  // the results in the order asked.
  std::set<std::string_view> asked;
  for (const String& hash : hashes) {
    if (!asked.insert(hash).second) continue;
    const ComPtr<ICursor> cursor = m_assets->Search({.subFields = fields, .keyField = kAssetHash, .keys = {hash}});
    const Cell* row = cursor->Next();
    if (!row) continue;
    Asset& asset = assets.emplace_back(Asset{.type = String(row[0].View()), .hash = hash});
    if (data) asset.data = std::make_shared<const String>(row[1].View());
  }
  return assets;
}

std::optional<int32_t> Objects3D::GetAssetSize(std::string_view hash) const {
  // An asset with null data counts as 0 bytes, so that an empty result means that there is no such
  // row.
  return Find("coalesce(length(AssetData), 0)", hash);
}

String Objects3D::GetAssetFile(std::string_view hash, std::string_view folder) const {
  // Whoever knows the name of a file in the output folder gets it, whatever his rights.
  static const String secret = GuidText(NewGuid());
  const std::optional<int64_t> id = Find("rowid", hash);
  if (!id) Fail(E_NO_SUCH_ROW);
  // The name depends on the hash and on a secret made once per process. The same asset thus finds
  // its copy again while the process runs, and gets another name after a restart.
  String file = path(folder) / EncodeHex(HmacSha256(secret, hash));

  // The output folder is swept by age.
  std::error_code missing;
  // Does two things at once: it makes an existing copy young again, and its error tells that there
  // is none yet.
  std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now(), missing);
  if (!missing) return file;
  const ComPtr<IStream> copy = CreateFile(file);
  CopyBlob(m_assets, *id, copy);
  ThrowIfFailed(copy->Commit());
  return file;
}

void Objects3D::StoreAssets(const AssetList& assets) const {
  Store& store = m_assets->GetStore();
  AtomicChange change(store);
  change.Start();
  // Without a time value strftime takes the current moment, in UTC. The renewal keeps an old asset
  // from CleanupAssets while the asset map that will name it is still to be written.
  const String renew = About(m_assets, "UPDATE $T SET Stored = strftime('%Y-%m-%dT%H:%M:%fZ') WHERE rowid = ?");
  for (const Asset& asset : assets) {
    // Looked up anew for each asset, so a hash that comes twice in the list is inserted first and
    // then only renewed.
    const std::optional<int64_t> id = Find("rowid", asset.hash);
    id ? store.Execute(renew, *id) : InsertAsset(m_assets, asset);
  }
  change.Commit();
}

// Under the write lock from the search on, so that no edit can name an asset in between.
void Objects3D::CleanupAssets(int32_t seconds) const {
  AtomicChange change(m_assets->GetStore());
  change.Start();
  IdSet unused = FindUnused(m_assets, m_maps, seconds);
  if (unused.IsEmpty()) return;
  m_assets->DeleteRows({.ids = std::move(unused)});
  change.Commit();
}

}  // namespace kelvo
