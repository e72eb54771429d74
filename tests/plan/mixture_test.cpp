#include <gmock/gmock.h>

#include <random>

#include "base/text.h"
#include "geodatabase/edits.h"
#include "geodatabase/history.h"
#include "support/gdal.h"
#include "support/land.h"
#include "support/seed.h"

// Clients and other programs edit one table in turns. After each turn the past must be as it was seen, a copy that
// applies the changes must be equal, and the topology must find the overlaps that are there.
namespace kelvo::test {
namespace {

constexpr int kTurns = 18, kSide = 10;

// What a row's shape covers stands in its name, so that plain arithmetic can judge.
struct Place {
  int x = 0, y = 0;

  String Name() const { return Format("%d %d", x, y); }
  Variant Shape() const { return Box(x, y, x + kSide, y + kSide); }
  String Wkt() const { return Format("MULTIPOLYGON (((%1 %2,%3 %2,%3 %4,%1 %4,%1 %2)))", x, y, x + kSide, y + kSide); }
  static Place Of(std::string_view name) {
    const auto [x, y] = SplitOnce(name, ' ');
    return {static_cast<int>(LeadingInteger(x)), static_cast<int>(LeadingInteger(y))};
  }
  bool Overlaps(const Place& other) const { return std::abs(x - other.x) < kSide && std::abs(y - other.y) < kSide; }
};

class Town {
 public:
  Town() {
    for (int i = 0; i < 4; ++i) AddAsClient();
    LookAgain();
  }

  void TakeTurn() {
    using Step = void (Town::*)();
    static constexpr Step kSteps[] = {
        &Town::AddAsClient,  &Town::MoveAsClient, &Town::DeleteAsClient, &Town::MoveByGdal, &Town::SplitByGdal,
        &Town::DeleteByGdal, &Town::LoadByGdal,   &Town::RenameAll,      &Town::SaveOver,   &Town::AddAndDropColumn};
    const size_t step = m_random() % std::size(kSteps);
    SCOPED_TRACE(Format("step %d", static_cast<int64_t>(step)));
    (this->*kSteps[step])();
    LookAgain();
  }

  void CheckOverlaps() {
    std::vector<Place> places;
    for (const String& name : Rows(Lots(), "name")) places.push_back(Place::Of(name));
    size_t overlaps = 0;
    for (size_t i = 0; i < places.size(); ++i) {
      for (size_t j = 0; j < i; ++j) overlaps += places[i].Overlaps(places[j]);
    }
    EXPECT_EQ(Validated(TopologyOf(Lots())).size(), overlaps);
  }

  String Soundness() const { return Join(m_data.Sql("PRAGMA integrity_check"), "\n") + GdalComplaints(m_data.Path()); }

 private:
  ComPtr<ITable> Lots() const { return m_data.Open("lots"); }
  Place SomePlace() { return {static_cast<int>(m_random() % 60), static_cast<int>(m_random() % 60)}; }
  int64_t SomeRow() {
    const std::vector<String> ids = Rows(Lots(), "object_id");
    return ids.empty() ? 0 : LeadingInteger(ids[m_random() % ids.size()]);
  }
  void Gdal(std::string_view script) { GdalScript(m_data.Path(), "lots = data.GetLayer('lots')\n" + String(script)); }

  void AddAsClient() {
    const Place place = SomePlace();
    Insert(Lots(), {{"name", place.Name()}, {"shape", place.Shape()}});
  }
  void MoveAsClient() {
    const Place place = SomePlace();
    if (const int64_t id = SomeRow()) Update(Lots(), id, {{"name", place.Name()}, {"shape", place.Shape()}});
  }
  void DeleteAsClient() {
    if (const int64_t id = SomeRow()) Delete(Lots(), id);
  }
  void MoveByGdal() {
    const Place place = SomePlace();
    Gdal(
        Format("row = lots.GetFeature(%d)\nif row:\n  row['name'] = '%s'\n"
               "  row.SetGeometry(ogr.CreateGeometryFromWkt('%s'))\n  lots.SetFeature(row)",
               SomeRow(), place.Name(), place.Wkt()));
  }
  // As desktop programs do it, which see that the ids are unique.
  void SplitByGdal() {
    const Place place = SomePlace();
    Gdal(
        Format("row = lots.GetFeature(%d)\nif row:\n  row.SetFID(-1)\n  row['name'] = '%s'\n"
               "  row['global_id'] = row['global_id'] + '_1'\n"
               "  row.SetGeometry(ogr.CreateGeometryFromWkt('%s'))\n  gdal.PushErrorHandler('CPLQuietErrorHandler')\n"
               "  lots.CreateFeature(row)",
               SomeRow(), place.Name(), place.Wkt()));
  }
  void DeleteByGdal() {
    if (const int64_t id = SomeRow()) Gdal(Format("lots.DeleteFeature(%d)", id));
  }
  void LoadByGdal() {
    String rows;
    for (int i = 0; i < 4; ++i) {
      const Place place = SomePlace();
      rows += Format("('%s', '%s'),", place.Name(), place.Wkt());
    }
    Gdal(
        Format("for name, shape in [%s]:\n  row = ogr.Feature(lots.GetLayerDefn())\n  row['name'] = name\n"
               "  row.SetGeometry(ogr.CreateGeometryFromWkt(shape))\n  lots.CreateFeature(row)",
               rows));
  }
  void RenameAll() { m_data.Sql("UPDATE lots SET note = ifnull(note, 0) + 1"); }
  void SaveOver() {
    Gdal(R"py(place = lots.GetSpatialRef().Clone()
old = [(row.GetFID(), row["name"], row["note"], row["global_id"], row.geometry().Clone()) for row in lots]
data.DeleteLayer([data.GetLayer(n).GetName() for n in range(data.GetLayerCount())].index("lots"))
lots = data.CreateLayer("lots", place, ogr.wkbMultiPolygon, ["GEOMETRY_NAME=shape", "FID=fid"])
for name, kind in [("object_id", 12), ("name", 4), ("note", 0), ("global_id", 4)]:
    lots.CreateField(ogr.FieldDefn(name, kind))
for id, name, note, guid, shape in old:
    row = ogr.Feature(lots.GetLayerDefn())
    row.SetGeometry(shape)
    row["object_id"], row["name"], row["global_id"] = id, name, guid
    if note is not None:
        row["note"] = note
    lots.CreateFeature(row))py");
  }
  void AddAndDropColumn() {
    Gdal("lots.CreateField(ogr.FieldDefn('extra', ogr.OFTInteger))");
    m_data.Sql("UPDATE lots SET extra = 7");
    Gdal("lots.DeleteField(lots.GetLayerDefn().GetFieldIndex('extra'))");
  }

  void LookAgain() {
    const Moment now = m_data->GetMoment();
    const ComPtr<ITable> lots = Lots();
    const std::vector<String> rows = Rows(lots, kColumns);
    if (!m_seen.empty()) FollowCopy(m_seen.rbegin()->first, now, rows);
    m_seen[now] = m_copy = rows;
    for (const auto& [moment, then] : m_seen) {
      const ComPtr<ITable> past = OpenTableAt(lots, "", moment);
      ASSERT_EQ(Rows(past, kColumns), then);
    }
  }

  void FollowCopy(Moment from, Moment to, const std::vector<String>& rows) {
    const DifferenceIds changes = GetDifferenceIds(Lots(), from, to);
    const auto idOf = [](const String& row) { return LeadingInteger(row); };
    std::map<int64_t, String> copy;
    for (const String& row : m_copy) copy[idOf(row)] = row;
    for (const int64_t id : changes.deletes) EXPECT_EQ(copy.erase(id), 1u);
    for (const String& row : rows) {
      if (changes.inserts.Contains(idOf(row)) || changes.updates.Contains(idOf(row))) copy[idOf(row)] = row;
    }
    std::vector<String> after;
    for (const auto& [id, row] : copy) after.push_back(row);
    ASSERT_EQ(after, rows);
  }

  static constexpr char kColumns[] = "object_id, global_id, name, note";

  const PlannedGeodatabase m_data{R"({"history": "branches", "tables": [
      {"name": "lots", "geometry": "Polygon", "fields": [{"name": "name", "type": "String"},
       {"name": "note", "type": "Integer"}]}],
      "topologies": [{"name": "cover", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})"};
  std::mt19937 m_random{Seed(1)};
  std::map<Moment, std::vector<String>> m_seen;
  std::vector<String> m_copy;
};

TEST(Mixture, OfClientsAndOtherProgramsLeavesTheTruth) {
  Town town;
  for (int turn = 0; turn < kTurns && !::testing::Test::HasFailure(); ++turn) {
    town.TakeTurn();
    if (turn % 6 == 5) town.CheckOverlaps();
  }
  EXPECT_EQ(town.Soundness(), "ok");
}

}  // namespace
}  // namespace kelvo::test
