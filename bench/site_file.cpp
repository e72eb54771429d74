/*
 * Makes a GeoPackage of generated sites for benchmarks, and the request texts that go with it. The
 * constructor creates the class through the geodatabase, writes the map beside it and then fills
 * the table over a direct SQLite connection. Bytes and Content read the result back, as it stands
 * or as an MD5 of its values. The columns named in SiteClass, in the queries for the digest and in
 * AddsOf have to agree.
 */
#include "site_file.h"

#include "base/hash.h"
#include "base/text.h"
#include "json/writer.h"
#include "plan/plan.h"
#include "support/paths.h"

namespace kelvo::bench {
namespace {

constexpr char kMap[] = R"({"kelvoMap": 1, "database": "%s", "maxRecordCount": 2000000,
  "layers": [{"id": 0, "name": "Sites", "source": "sites"}]})";

// Of the spatial index only the row ids are read, not the nodes that hold them, so a tree of
// another shape with the same rows gives the same digest.
constexpr const char* kContent[] = {
    "SELECT object_id, shape, name, category, note, rating, visitors, height, price, opened FROM sites",
    "SELECT rowid FROM rtree_sites_shape_rowid"};
constexpr char kHistory[] =
    "SELECT fid, h_version, h_to, h_deleted, c_shape, c_name, c_category, c_note, c_rating, c_visitors, c_height, "
    "c_price, c_opened FROM kelvo_h1";

test::Class SiteClass(const SiteOptions& options) {
  test::Class sites("sites");
  sites.Shapes(options.shapes == bare::Shapes::points ? GeometryType::Point : GeometryType::Polygon, bare::kReference);
  sites.Text("name", 40).Text("category", 20).Text("note", 2000).Integer("rating").Integer("visitors");
  sites.Double("height").Double("price").Date("opened");
  return options.hasHistory ? sites.History(Registration::BranchVersioned) : sites;
}

String BytesOfRow(sqlite3_stmt* row) {
  String bytes;
  for (int column = 0; column < sqlite3_column_count(row); ++column) {
    // The type is asked for before the value, since reading a number as a blob converts it. The
    // type byte also keeps a null apart from an empty text, as both add no further bytes.
    const int type = sqlite3_column_type(row, column);
    bytes += static_cast<char>(type);
    if (type == SQLITE_FLOAT) {
      bytes += NumberText(sqlite3_column_double(row, column));
    } else if (const auto* value = static_cast<const char*>(sqlite3_column_blob(row, column))) {
      bytes.append(value, sqlite3_column_bytes(row, column));
    }
  }
  return bytes;
}

}  // namespace

SiteFile::SiteFile(int rows, const SiteOptions& options) : m_hasHistory(options.hasHistory) {
  m_data.Create(SiteClass(options));
  WriteWholeFile(Map(), Format(kMap, Path()));
  // An empty file ends here, so fillsSpatialIndex and isPrepared have no effect on it.
  if (rows == 0) return;
  bare::Database database(Path());
  database.Execute("PRAGMA synchronous = OFF; PRAGMA cache_size = -1000000");
  if (!options.fillsSpatialIndex) database.Execute("DROP TRIGGER rtree_sites_shape_insert");
  bare::InsertSites(database, bare::MakeSites(0, rows), options.shapes);
  // The class's last edit, without which no answer would be cached or dated.
  database.Execute(Format("REPLACE INTO kelvo_class_state(dataset, row_count, last_edit) VALUES(1, %d, 1)", rows));
  // Moves everything from the write-ahead log into the main file, the only one that Bytes reads.
  database.Execute("PRAGMA wal_checkpoint(TRUNCATE)");
  if (options.isPrepared) ApplyPlan(m_data.Get(), R"({"kelvoPlan": 1, "history": "branches"})");
}

String SiteFile::Bytes() const { return ReadWholeFile(Path()); }

String SiteFile::Content() const {
  Md5 digest;
  bare::Database database(Path());
  const auto take = [&](const char* sql) {
    const bare::Statement rows = database.Prepare(sql);
    while (database.Check(sqlite3_step(rows.get())) == SQLITE_ROW) digest.Update(BytesOfRow(rows.get()));
  };
  for (const char* sql : kContent) take(sql);
  if (m_hasHistory) take(kHistory);
  return digest.Hex();
}

const SiteFile& MillionSites() {
  static const SiteFile file(bare::kSites);
  return file;
}

bare::Window WindowAt(int number) {
  constexpr int kOfSide = bare::kCellsOfSide / 10;
  constexpr double kSize = 10 * bare::kCellSize;
  // 6181 shares no factor with 10,000, so with 100 windows to a side the first 10,000 numbers give
  // different places. Number 1 gives 6181, which is column 81 and row 61; number 2 gives 12362 -
  // 10000 = 2362, column 62 and row 23.
  const int64_t place = number * int64_t{6181} % (kOfSide * kOfSide);
  const double west = bare::kWest + place % kOfSide * kSize, south = bare::kSouth + place / kOfSide * kSize;
  return {west, south, west + kSize, south + kSize};
}

String WindowQuery(int number, std::string_view more) {
  const auto [west, south, east, north] = WindowAt(number);
  return Format(R"({"outFields": "*", "geometry": {"bbox": [%.0f, %.0f, %.0f, %.0f]}%s})", west, south, east, north,
                more);
}

String JsonHead(std::string_view answer) {
  constexpr std::string_view kFeatures = R"("features":[)";
  return String(SplitOnce(answer, kFeatures).first).append(kFeatures);
}

String AddsOf(std::span<const bare::Site> sites, bool withGlobalIds) {
  JSONWriter writer;
  writer.StartArray();
  for (const bare::Site& site : sites) {
    writer.StartObject();
    writer.StartObject("attributes");
    // The ids are new in each call, so to send the same features twice, keep the text.
    if (withGlobalIds) writer.Write("global_id", GuidText(NewGuid()));
    writer.Write("name", site.name);
    writer.Write("category", site.category);
    writer.Write("note", site.note);
    writer.Write("rating", site.rating);
    writer.Write("visitors", site.visitors);
    writer.Write("height", site.height);
    writer.Write("price", site.price);
    writer.Write("opened", site.opened);
    writer.EndObject();
    writer.WriteRaw("geometry", Format(R"({"type":"Point","coordinates":[%.2f,%.2f]})", site.x, site.y));
    writer.EndObject();
  }
  writer.EndArray();
  return writer.TakeText();
}

String CopySample(const TempFolder& folder) {
  // copy_file throws if the target exists, so a folder takes the sample once.
  for (const char* name : {"town.gpkg", "town.map.json"}) {
    std::filesystem::copy_file(testing_paths::SamplesFolder() / name, folder.Path() / name);
  }
  return folder.Path() / "town.map.json";
}

}  // namespace kelvo::bench
