/*
 * Writes and reads a delta, the GeoPackage file in which a synchronisation carries rows, results
 * and a script. On the writing side a table gets its number and record at its first mention, its
 * change tables are made when rows first come for them, and Close adds extents and head and
 * commits the one transaction around it all; the writer is of no use after that. On the reading
 * side Open checks the file and loads header and table list, on which the lookups of tables and
 * results rely.
 */
#include "geodatabase/delta.h"

#include <algorithm>
#include <map>
#include <set>

#include "geodatabase/replicas/bulk_rows.h"
#include "geodatabase/replicas/delta_layout.h"
#include "geodatabase/replicas/new_file.h"
#include "geodatabase/replicas/registry.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/stored_reference.h"
#include "geodatabase/table.h"
#include "geodatabase/untrusted_file.h"

namespace kelvo {

using namespace replicas;

namespace {

// As the file numbers them.
constexpr Change kKinds[] = {Change::Insert, Change::Update, Change::Delete};

// Rows that would not be found must not pass for none.
void CheckAllIsListed(Store& store, std::span<const DeltaTable> tables) {
  // The names for all three kinds go in, though a delta need not have each of these tables. An
  // absent one is no error here; one beyond the list is.
  std::set<String, NoCaseLess> listed;
  for (const DeltaTable& table : tables) {
    for (const Change kind : kKinds) listed.insert(ChangeTableName(table.name, kind));
  }
  // GLOB heeds case, hence upper(name): without it a table called t_roads_inserts would not come
  // up for the test.
  SqliteStatement names(store.Connection(),
                        "SELECT name FROM sqlite_master WHERE type IN ('table', 'view') AND upper(name) GLOB 'T_*'");
  while (names.Next()) {
    // Both must hold, the name in the delta's list and the table in the catalogue. A miss on
    // either side ends the opening of the file.
    if (listed.contains(names.Text(0)) && store.GetCatalogue()->Find(names.Text(0))) continue;
    Fail(E_INVALIDARG, Format("The delta does not list its table %s.", names.Text(0)));
  }
}

}  // namespace

// Members are destroyed in reverse order of declaration, so the row writers and the prepared
// statement go before the connection that they use, and the connection before the place of the
// file. A new member has to fit into that order.
struct DeltaWriter::File {
  File(std::string_view place, DeltaHeader header) : place(place), header(std::move(header)) {}

  int32_t List(DeltaTable table) {
    // The number is worked out before emplace adds the entry, so the first table gets 1 and the
    // second 2. A name met again, in whatever case, keeps its number, and the record of the first
    // call stands: what a later one says differently is not written.
    const auto [listed, isNew] = tables.emplace(table.name, static_cast<int32_t>(tables.size()) + 1);
    table.id = listed->second;
    if (isNew) WriteTableRecord(connection, table);
    return table.id;
  }

  NewFile place;
  DeltaHeader header;
  SqliteConnection connection;
  SqliteStatement addResult;
  std::map<String, int32_t, NoCaseLess> tables;
  // A std::map leaves its elements where they are, so the references that AddRows hands out
  // outlast the adding of further tables.
  std::map<String, BulkRows> rows;
};

DeltaWriter::DeltaWriter(std::string_view place, const DeltaHeader& header)
    : m_file(std::make_unique<File>(place, header)) {
  SqliteConnection& connection = m_file->connection;
  connection.Open(place, SqliteOpen::create);
  // Nobody sees the file before it is whole, and a failure throws all of it away.
  connection.Execute("PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; BEGIN");
  // Change tables enter themselves in gpkg_contents, so GeoPackage's own tables have to be there
  // first.
  schema::CreateGeoPackage(connection);
  connection.Execute(HeadTablesSql("main") + ResultTableSql("main"));
  // Prepared only now, since SQLite compiles a statement against tables that exist.
  m_file->addResult = SqliteStatement(connection, "INSERT INTO kelvo_delta_result VALUES(?, ?, ?, ?, ?, ?)");
}

DeltaWriter::~DeltaWriter() = default;

void DeltaWriter::AddTable(const DeltaTable& table) { m_file->List(table); }

DeltaRows& DeltaWriter::AddRows(const DeltaTable& table, Change kind, const Fields* fields,
                                ISpatialReference* reference) {
  const String name = ChangeTableName(table.name, kind);
  auto found = m_file->rows.find(name);
  // `fields` and `reference` count at the first call for a table and kind; later calls get the
  // same rows back. For deletes `fields` may be null.
  if (found == m_file->rows.end()) {
    const Fields& columns = kind == Change::Delete ? FieldsOfDeletes() : *fields;
    // Listed along with its change table, or CheckAllIsListed would refuse the file on the other
    // side.
    m_file->List(table);
    const int32_t srsId = schema::WriteSrs(m_file->connection, reference);
    m_file->connection.Execute(ChangeTableSql("main", name, columns, srsId));
    found = m_file->rows.try_emplace(name, m_file->connection, name, columns, srsId).first;
  }
  return found->second;
}

void DeltaWriter::AddResult(const DeltaTable& table, const DeltaResult& result) {
  // The kind is stored as its place in kKinds: 0 for an insert, 1 for an update, 2 for a delete.
  // GetResults turns it back by the same array.
  m_file->addResult.Run(m_file->List(table), std::ranges::find(kKinds, result.kind) - kKinds, result.globalId,
                        result.objectId, result.code, result.description);
}

void DeltaWriter::Close(std::string_view script) {
  // Extents are complete only once the last row is in. An empty one leaves the four columns unset.
  for (const auto& [name, rows] : m_file->rows) {
    const Envelope& extent = rows.Extent();
    if (extent.IsEmpty()) continue;
    m_file->connection.Execute(
        "UPDATE gpkg_contents SET min_x = ?, min_y = ?, max_x = ?, max_y = ? WHERE table_name = ?", extent.xMin,
        extent.yMin, extent.xMax, extent.yMax, name);
  }
  WriteHead(m_file->connection, m_file->header, script);
  m_file->connection.Execute("COMMIT");
  // Has to follow the commit: a failure before this still throws the file away.
  m_file->place.Keep();
  m_file.reset();
}

void DeltaReader::Open(std::string_view place) {
  m_tables.clear();
  m_workspace = OpenUntrustedWorkspace(place);
  SqliteConnection& connection = m_workspace->GetStore().Connection();
  // A replica is told apart first, so that its sender hears what to send instead.
  if (schema::HasTable(connection, "kelvo_change")) {
    Fail(E_INVALIDARG, "The file is a replica. Send the delta that its script makes.");
  }
  if (!schema::IsTable(connection, "kelvo_delta")) Fail(E_INVALIDARG, "The file is no delta.");
  SqliteStatement head(connection, "SELECT replica, server_gen, sibling_gen, direction, target FROM kelvo_delta");
  if (!head.Next()) Fail(E_INVALIDARG, "The delta names no replica.");
  m_header = {String(head.Text(0)), head.Integer(1), head.Integer(2), static_cast<SyncDirection>(head.Integer(3)),
              static_cast<SyncTarget>(head.Integer(4))};
  SqliteStatement rows(connection,
                       R"(SELECT id, name, parent, dataset_type, layer_id, is_attachment, server_gen, sibling_gen,
      last_change FROM kelvo_delta_table ORDER BY id)");
  while (rows.Next()) {
    m_tables.push_back({rows.Integer32(0), String(rows.Text(1)), String(rows.Text(2)),
                        static_cast<DatasetType>(rows.Integer(3)), rows.Integer32(4), rows.Integer(5) != 0,
                        rows.Integer(6), rows.Integer(7), rows.Integer(8)});
  }
  ReadWholeTables();
  CheckAllIsListed(m_workspace->GetStore(), m_tables);
}

void DeltaReader::ReadWholeTables() {
  SqliteConnection& connection = m_workspace->GetStore().Connection();
  // Optional, as HeadTablesSql does not create it. A row names a table and one field that it
  // lacked, or NULL: (2, 'A') and (2, 'B') make table 2 whole with A and B lacking. Needs m_tables
  // filled; numbers not found there are passed over.
  if (!schema::HasTable(connection, "kelvo_delta_whole")) return;
  SqliteStatement whole(connection, "SELECT table_id, lacked FROM kelvo_delta_whole");
  while (whole.Next()) {
    const auto table = std::ranges::find(m_tables, whole.Integer(0), &DeltaTable::id);
    if (table == m_tables.end()) continue;
    table->isWhole = true;
    if (!whole.IsNull(1)) table->lacked.emplace_back(whole.Text(1));
  }
}

// The pointer leads into m_tables and holds until the next Open. Case is ignored because the
// writer stores names in upper case.
const DeltaTable* DeltaReader::Find(std::string_view table) const {
  const auto found =
      std::ranges::find_if(m_tables, [&](const DeltaTable& each) { return EqualNoCase(each.name, table); });
  return found == m_tables.end() ? nullptr : &*found;
}

ComPtr<ITable> DeltaReader::GetRows(std::string_view table, Change kind) const {
  return query<ITable>(m_workspace->FindDataset(ChangeTableName(table, kind)));
}

std::vector<DeltaResult> DeltaReader::GetResults(std::string_view table) const {
  std::vector<DeltaResult> results;
  SqliteConnection& connection = m_workspace->GetStore().Connection();
  const DeltaTable* listed = Find(table);
  if (!listed || !schema::HasTable(connection, "kelvo_delta_result")) return results;
  SqliteStatement rows(connection, R"(SELECT global_id, coalesce(object_id, -1), code, description, kind
      FROM kelvo_delta_result WHERE table_id = ? AND kind IN (0, 1, 2))",
                       listed->id);
  while (rows.Next()) {
    // The query lets through kinds 0 to 2 alone, and the clamp keeps the index inside kKinds. A
    // result without an object id has -1.
    results.push_back({String(rows.Text(0)), rows.Integer(1), rows.Integer32(2), String(rows.Text(3)),
                       kKinds[std::clamp<int64_t>(rows.Integer(4), 0, 2)]});
  }
  return results;
}

}  // namespace kelvo
