#include "site_file.h"

#include "base/hash.h"
#include "base/text.h"
#include "support/paths.h"

namespace kelvo::bench {
namespace {

constexpr char kMap[] = R"({"kelvoMap": 1, "database": "%s", "maxRecordCount": 2000000,
  "layers": [{"id": 0, "name": "Sites", "source": "sites"}]})";

constexpr const char* kContent[] = {
    "SELECT object_id, hex(shape), name, category, note, rating, visitors, height, price, opened FROM sites",
    "SELECT * FROM rtree_sites_shape ORDER BY id"};
constexpr char kHistory[] =
    "SELECT fid, h_version, h_to, h_deleted, hex(c_shape), c_name, c_category, c_note, c_rating, c_visitors, c_height, "
    "c_price, c_opened FROM kelvo_h1";

test::Class SiteClass(bare::Shapes shapes, Registration registration) {
  test::Class sites("sites");
  sites.Shapes(shapes == bare::Shapes::points ? GeometryType::Point : GeometryType::Polygon, bare::kReference);
  sites.Text("name", 40).Text("category", 20).Text("note", 2000).Integer("rating").Integer("visitors");
  return sites.Double("height").Double("price").Date("opened").History(registration);
}

}  // namespace

SiteFile::SiteFile(int rows, bare::Shapes shapes, Registration registration)
    : m_hasHistory(registration != Registration::NotVersioned) {
  m_data.Create(SiteClass(shapes, registration));
  test::Must(WriteWholeFile(Map(), Format(kMap, Path())));
  if (rows == 0) return;
  bare::Database database(Path());
  database.Execute("PRAGMA synchronous = OFF; PRAGMA cache_size = -1000000");
  bare::InsertSites(database, bare::MakeSites(0, rows), shapes);
  // The class's last edit, without which no answer would be cached or dated.
  database.Execute(Format("REPLACE INTO kelvo_class_state(dataset, row_count, last_edit) VALUES(1, %d, 1)", rows));
  database.Execute("PRAGMA wal_checkpoint(TRUNCATE)");
}

String SiteFile::Bytes() const {
  String bytes;
  test::Must(ReadWholeFile(Path(), &bytes));
  return bytes;
}

String SiteFile::Content() const {
  Md5 digest;
  const auto take = [&](const char* sql) {
    for (const String& row : m_data.Sql(sql)) digest.Update(row);
  };
  for (const char* sql : kContent) take(sql);
  if (m_hasHistory) take(kHistory);
  return digest.Hex();
}

const SiteFile& MillionSites() {
  static const SiteFile file(bare::kSites);
  return file;
}

String CopySample(const TempFolder& folder) {
  for (const char* name : {"town.gpkg", "town.map.json"}) {
    std::filesystem::copy_file(testing_paths::SamplesFolder() / name, folder.Path() / name);
  }
  return folder.Path() / "town.map.json";
}

}  // namespace kelvo::bench
