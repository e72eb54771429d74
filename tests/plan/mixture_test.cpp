/*
 * Plays a random sequence of edits on the table lots, through the client interface, GDAL scripts
 * and plain SQL, and checks the table after each one. Town holds the geodatabase, the random
 * numbers and what has been seen so far. TakeTurn picks a step and then calls LookAgain, which
 * replays the changes on a copy and reads the earlier moments again. Names and shapes are written
 * together, so CheckOverlaps can count overlaps from the names alone. The version step needs two
 * picks, one to open a version and a later one to post it.
 */
#include <gmock/gmock.h>

#include <random>

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geodatabase/edits.h"
#include "geodatabase/following.h"
#include "geodatabase/history.h"
#include "support/gdal.h"
#include "support/land.h"
#include "support/seed.h"

// Clients and other programs edit one table in turns. After each turn the past must be as it was seen, a copy that
// applies the changes must be equal, and the topology must find the overlaps that are there.
namespace kelvo::test {
namespace {

// Corners are drawn from 0 to 59, so squares with a side of 10 often overlap.
constexpr int kTurns = 18, kSide = 10;

// What a row's shape covers stands in its name, so that plain arithmetic can judge.
struct Place {
  int x = 0, y = 0;

  String Name() const { return Format("%d %d", x, y); }
  Variant Shape() const { return Box(x, y, x + kSide, y + kSide); }
  // The ring ends at the corner where it began, as WKT asks. For x = 3 and y = 5 it runs 3 5, 13
  // 5, 13 15, 3 15, 3 5.
  String Wkt() const { return Format("MULTIPOLYGON (((%1 %2,%3 %2,%3 %4,%1 %4,%1 %2)))", x, y, x + kSide, y + kSide); }
  // Undoes Name, so the two must keep the same order and the single space.
  static Place Of(std::string_view name) {
    const auto [x, y] = SplitOnce(name, ' ');
    return {static_cast<int>(LeadingInteger(x)), static_cast<int>(LeadingInteger(y))};
  }
  // Squares that merely touch do not overlap: for x = 0 and x = 10 the distance is 10, which is
  // not less than kSide. Two squares on the same spot do.
  bool Overlaps(const Place& other) const { return std::abs(x - other.x) < kSide && std::abs(y - other.y) < kSide; }
};

class Town {
 public:
  Town() {
    for (int i = 0; i < 4; ++i) AddAsClient();
    // The first look has nothing to compare. It gives the later turns a moment and a copy to start
    // from.
    LookAgain();
  }

  void TakeTurn() {
    using Step = void (Town::*)();
    // SaveOver stands here twice, so that it is drawn about twice as often as any other step.
    static constexpr Step kSteps[] = {&Town::AddAsClient,      &Town::MoveAsClient, &Town::DeleteAsClient,
                                      &Town::MoveByGdal,       &Town::SplitByGdal,  &Town::DeleteByGdal,
                                      &Town::LoadByGdal,       &Town::RenameAll,    &Town::SaveOver,
                                      &Town::AddAndDropColumn, &Town::SaveOver,     &Town::UseVersion};
    const size_t step = m_random() % std::size(kSteps);
    // The trace lasts until the method ends, so failures in LookAgain are also reported with the
    // step that led to them.
    SCOPED_TRACE(Format("step %d", static_cast<int64_t>(step)));
    (this->*kSteps[step])();
    LookAgain();
  }

  void CheckOverlaps() {
    std::vector<Place> places;
    for (const String& name : Rows(Lots(), "name")) places.push_back(Place::Of(name));
    size_t overlaps = 0;
    for (size_t i = 0; i < places.size(); ++i) {
      // With j < i a pair is counted once. Three squares on one spot make three pairs, and the
      // topology is expected to report as many errors.
      for (size_t j = 0; j < i; ++j) overlaps += places[i].Overlaps(places[j]);
    }
    EXPECT_EQ(Validated(TopologyOf(Lots())).size(), overlaps);
  }

  // Gives "ok" only if the integrity check says just that and GDAL has nothing to add.
  String Soundness() const { return Join(m_data.Sql("PRAGMA integrity_check"), "\n") + GdalComplaints(m_data.Path()); }

 private:
  ComPtr<ITable> Lots() const { return m_data.Open("lots"); }
  // Braces fix the order of the two draws, x before y, which function arguments would not.
  Place SomePlace() { return {static_cast<int>(m_random() % 60), static_cast<int>(m_random() % 60)}; }
  // Gives 0 for an empty table. Callers either test for it or hand it to a script that checks
  // whether GDAL found a row.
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
    // FID -1 makes GDAL create a new row instead of writing over the old one. The copy gets a new
    // name along with its new shape, as the overlap count relies on the two agreeing.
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
      // The comma after the last tuple does no harm in a Python list. These rows are written
      // without a global id.
      rows += Format("('%s', '%s'),", place.Name(), place.Wkt());
    }
    Gdal(
        Format("for name, shape in [%s]:\n  row = ogr.Feature(lots.GetLayerDefn())\n  row['name'] = name\n"
               "  row.SetGeometry(ogr.CreateGeometryFromWkt(shape))\n  lots.CreateFeature(row)",
               rows));
  }
  // Changes note and leaves name alone, since name has to go on telling the shape. A missing note
  // counts as 0, so it goes from NULL to 1 and then to 2.
  void RenameAll() { m_data.Sql("UPDATE lots SET note = ifnull(note, 0) + 1"); }

  // With the object ids as a column, as desktop programs do it, or without them and all numbers as texts, as R and
  // geopandas may. Some rows may be left out. A client that has read the ids before goes on with them.
  void SaveOver() {
    // Read before the layer is deleted, as these are the ids that a client would still hold.
    const std::vector<String> known = Rows(Lots(), "object_id, global_id");
    // The rows are written in reverse, so their new fids do not match the old ones. With rows 1 to
    // 5 and two left out, 3, 2 and 1 are written as fids 1, 2 and 3. Without the object_id column,
    // the global id is what still tells which row is which.
    Gdal(Format(R"py(keeps_ids, leaves_out = %1, %2
place = lots.GetSpatialRef().Clone()
old = [dict(row.items(), object_id=row.GetFID(), shape=row.geometry().Clone()) for row in lots]
data.DeleteLayer([data.GetLayer(n).GetName() for n in range(data.GetLayerCount())].index("lots"))
lots = data.CreateLayer("lots", place, ogr.wkbMultiPolygon, ["GEOMETRY_NAME=" + ("shape" if keeps_ids else "geom"), "FID=fid"])
names = ["name", "note", "plan", "global_id"] + ["object_id"] * keeps_ids
for name in names:
    lots.CreateField(ogr.FieldDefn(name, ogr.OFTInteger64 if keeps_ids and name not in ("name", "global_id") else ogr.OFTString))
for values in old[::-1][leaves_out:]:
    row = ogr.Feature(lots.GetLayerDefn())
    row.SetGeometry(values["shape"])
    for name in names:
        if values[name] is not None:
            row[name] = values[name]
    lots.CreateFeature(row))py",
                static_cast<int>(m_random() % 2), static_cast<int>(m_random() % 3)));
    FollowOthers(m_data.Get());
    if (known.empty()) return;
    const auto [id, guid] = SplitOnce(known[m_random() % known.size()], '|');
    const Place place = SomePlace();
    // The chosen row may be one that the script left out, and then there is nothing to update.
    if (Lots()->Count({.ids = IdSet{LeadingInteger(id)}}) == 0) return;
    Update(Lots(), LeadingInteger(id), {{"name", place.Name()}, {"shape", place.Shape()}});
    // The update went by the old object id and this looks by global id. If the ids had been dealt
    // out anew, another row would have got the name.
    EXPECT_EQ(ValueOf("name", guid), place.Name());
  }

  String ValueOf(std::string_view column, std::string_view guid) {
    // Two rows with the same global id give a joined text that equals no single value, so a
    // duplicate fails the comparison too.
    return Join(m_data.Sql(Format("SELECT %s FROM lots WHERE global_id = '%s'", column, guid)), " and ");
  }

  // What is edited there reaches the same row of DEFAULT some turns later.
  void UseVersion() {
    if (m_plan) {
      m_plan->Reconcile();
      (*m_plan)->Post("DEFAULT");
      // The row is found by its global id because SaveOver may have built the table anew since the
      // edit. The number differs from version to version, so a value posted earlier cannot pass
      // for this one.
      EXPECT_EQ(ValueOf("plan", m_planned), std::to_string(m_plans));
      (*m_plan)->Delete();
      m_plan.reset();
    } else if (const int64_t id = SomeRow()) {
      m_plan = Branch::Create(m_data.Get(), Format("plan %d", ++m_plans));
      m_planned = Lots()->GetRow(id)->GetValue(Lots()->Info()->globalId).AsText();
      Update(m_plan->Open("lots"), id, {{"plan", m_plans}});
    }
  }
  void AddAndDropColumn() {
    Gdal("lots.CreateField(ogr.FieldDefn('extra', ogr.OFTInteger))");
    // Touches every row without changing a column that LookAgain reads, so the rows must look the
    // same as before.
    m_data.Sql("UPDATE lots SET extra = 7");
    Gdal("lots.DeleteField(lots.GetLayerDefn().GetFieldIndex('extra'))");
  }

  void LookAgain() {
    const Moment now = m_data->GetMoment();
    const ComPtr<ITable> lots = Lots();
    const std::vector<String> rows = Rows(lots, kColumns);
    // This must come before the new entry is made, because the last key in m_seen is the moment
    // that m_copy belongs to.
    if (!m_seen.empty()) FollowCopy(m_seen.rbegin()->first, now, rows);
    m_seen[now] = m_copy = rows;
    for (const auto& [moment, then] : m_seen) {
      const ComPtr<ITable> past = OpenTableAt(lots, "", moment);
      // Earlier moments are read again on each turn, since a later step may spoil a past that was
      // still right a turn ago.
      ASSERT_EQ(Rows(past, kColumns), then);
    }
  }

  void FollowCopy(Moment from, Moment to, const std::vector<String>& rows) {
    const DifferenceIds changes = GetDifferenceIds(Lots(), from, to);
    const auto idOf = [](const String& row) { return LeadingInteger(row); };
    std::map<int64_t, String> copy;
    for (const String& row : m_copy) copy[idOf(row)] = row;
    // A deleted id must have been in the copy. One that came and went between the two looks must
    // not be reported.
    for (const int64_t id : changes.deletes) EXPECT_EQ(copy.erase(id), 1u);
    for (const String& row : rows) {
      // A row that is in neither set keeps its old text in the copy, so a change that was not
      // reported shows up in the comparison below.
      if (changes.inserts.Contains(idOf(row)) || changes.updates.Contains(idOf(row))) copy[idOf(row)] = row;
    }
    std::vector<String> after;
    // The map yields the rows by ascending object id, the order in which the table's rows are
    // expected.
    for (const auto& [id, row] : copy) after.push_back(row);
    ASSERT_EQ(after, rows);
  }

  // The object id has to stay first, because FollowCopy reads it from the start of the row's text.
  // The column plan is left out and is checked in UseVersion.
  static constexpr char kColumns[] = "object_id, global_id, name, note";

  // Declared before m_plan, so a version that is still open at the end is destroyed before its
  // geodatabase.
  const PlannedGeodatabase m_data{R"({"history": "branches", "tables": [
      {"name": "lots", "geometry": "Polygon", "fields": [{"name": "name", "type": "String"},
       {"name": "note", "type": "Integer"}, {"name": "plan", "type": "Integer"}]}],
      "topologies": [{"name": "cover", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})"};
  std::mt19937 m_random{Seed(1)};
  std::map<Moment, std::vector<String>> m_seen;
  // The rows as of the latest moment in m_seen, to which FollowCopy applies the next changes.
  std::vector<String> m_copy;
  // Empty while no version is open, which is how UseVersion knows which half of its work is due.
  std::optional<Branch> m_plan;
  int m_plans = 0;
  String m_planned;  // the global id of the row that was edited in the version
};

TEST(Mixture, OfClientsAndOtherProgramsLeavesTheTruth) {
  Town town;
  // Stops at the first failure, as later turns would only build on a broken state. Overlaps are
  // checked after turns 5, 11 and 17, counted from 0, so the last check follows the last turn.
  for (int turn = 0; turn < kTurns && !::testing::Test::HasFailure(); ++turn) {
    town.TakeTurn();
    if (turn % 6 == 5) town.CheckOverlaps();
  }
  EXPECT_EQ(town.Soundness(), "ok");
}

}  // namespace
}  // namespace kelvo::test
