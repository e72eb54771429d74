// Crews that take parcels along.

#include "exchange/synced_service.h"
#include "support/cadastre.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

constexpr char kEverywhere[] = R"({"queryOption": "all"})";

// The office has three tax parcels in a row, of 10 m each.
class Crews : public ::testing::Test {
 protected:
  Crews() {
    // Neighbours share a line and its two ends, so the row has 10 lines and 8 points. The counts
    // in the tests start from there.
    for (const int x : {0, 10, 20}) office.Survey("tax", Corners(x, 0, x + 10, 10));
    office.unit.Commit();
  }

  // With all lines and points, or those of the parcels.
  path TakeFabric(std::string_view area, bool withAllLines) {
    const auto layer = [&](std::string_view name) { return office.Open(name)->Id() - 1; };
    const String queries =
        Format(R"(, "layerQueries": {"%d": %3, "%2": %3})", layer("tax_lines"), layer("land_points"), kEverywhere);
    // The area picks the parcels: 1,1,2,2 lies within the first alone, while 9,4,11,6 reaches
    // across x = 10 and so takes the first two.
    return service.FileOf(service.CreateReplica(Format(
        R"("layers": "%s", "replicaOptions": {"syncDataOptions": 2048}, "returnAttachments": true, "geometry": "%s"%s)",
        service.Ask("").At("controllerDatasetLayers/parcelLayerId"), area, withAllLines ? queries : "")));
  }

  // What a crew does that serves its copy.
  template <class Work>
  void EditCopy(const path& file, const Work& work) {
    const TestGeodatabase data = TestGeodatabase::CopyOf(file);
    Prepare(data, R"({"history": "branches"})");
    CadastreView field(office.ground, data.Get());
    EditGuard unit(data.Get());
    unit.Start();
    field.record = field.NewRecord();
    work(field);
    unit.Commit();
    // Moves what is still in SQLite's write-ahead log into the database file, since the copy is
    // next taken by the path of that file.
    data.Sql("PRAGMA wal_checkpoint");
    FieldCopy copy(data.Path());
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  }

  String Counts() const {
    return Format("%d %d %d", office.Find("tax").size(), office.Find("tax_lines").size(),
                  office.Find("land_points").size());
  }

  Cadastre office;
  SyncedService service{office, {}, kOfflineCapabilities, ""};
};

TEST_F(Crews, BuildOnlyWhatTheyHaveDrawn) {
  EditCopy(TakeFabric("1,1,2,2", true), [](const CadastreView& field) {
    // The copy has the lines around all three parcels but only the first parcel. The other lines
    // belong to parcels that the crew did not get, and Build must not make parcels of them.
    field.Edit(parcels::Build, nullptr, field.record);
    EXPECT_THAT(field.Find("tax"), SizeIs(1));
    field.Survey("tax", Corners(-10, 0, 0, 10));
    EXPECT_THAT(field.Find("tax"), SizeIs(2));
  });
  // The new parcel shares the line at x = 0: 3 + 1 parcels, 10 + 3 lines and 8 + 2 points.
  EXPECT_EQ(Counts(), "4 13 10");
}

TEST_F(Crews, GetTheLinesAndPointsOfWholeParcels) {
  EditCopy(TakeFabric("9,4,11,6", false), [](const CadastreView& field) {
    field.Edit(parcels::Merge, {.parents = field.Find("tax"), .record = field.record, .targetClass = "tax"});
  });
  // Merging the first two parcels removes the line between them, 10 - 1 = 9, and leaves all 8
  // points.
  EXPECT_EQ(Counts(), "2 9 8");
}

TEST_F(Crews, BringNoLineOrPointThatTheOfficeHasDrawnMeanwhile) {
  FieldCopy copy(TakeFabric("1,1,2,2", true));
  office.unit.Start();
  office.Add("tax_lines", Line({{30, 0}, {40, 0}}), {{"Direction", 90}, {"Distance", 10}});
  office.Add("land_points", Point(40, 0));
  office.unit.Commit();
  const auto add = [&](const char* table, const char* columns, const char* values, const Variant& shape) {
    copy.Run(Format("INSERT INTO %s(shape, %s) VALUES(%s, %s)", table, columns,
                    ShapeLiteral(AsValue(office.ground.Place(ShapeOf(shape))), kTestReference), values));
  };
  // Runs the other way, yet is the office's line, and so is not added.
  add("tax_lines", "Direction, Distance", "270, 10", Line({{40, 0}, {30, 0}}));
  // Covers the office's line and goes on; only the rest, from 40 to 45, stays, with distance 5.
  add("tax_lines", "Direction, Distance", "90, 15", Line({{30, 0}, {45, 0}}));
  // Has the office's shape but another distance, so it counts as a line of its own.
  add("tax_lines", "Direction, Distance", "90, 10.2", Line({{30, 0}, {40, 0}}));
  // Lies 0.0005 from the office's point and is taken for it: 8 + 1 points remain, and the crew's
  // name and fixed mark are kept.
  add("land_points", "Name, IsFixed", "'P7', 1", Point(40, 0.0005));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  const char* const lines = "SELECT Distance FROM tax_lines WHERE Distance > 0 ORDER BY 1";
  EXPECT_THAT(copy.Rows(lines), ElementsAre("5.0", "10.0", "10.2"));
  EXPECT_THAT(RowsOfFile(office.Path(), lines), ElementsAre("5.0", "10.0", "10.2"));
  for (const path& file : {path(office.Path()), copy.Path()}) {
    EXPECT_THAT(RowsOfFile(file, "SELECT count(*), max(Name), max(IsFixed) FROM land_points"), ElementsAre("9|P7|1"));
  }
}

TEST_F(Crews, KeepThePhotoOfACornerThatTheOfficeHasDrawnToo) {
  // Must come before the copy is taken, as the insert below needs the attachments table in the
  // copy.
  office.EnableAttachments(office.Open("land_points"));
  FieldCopy copy(TakeFabric("1,1,2,2", true));
  office.unit.Start();
  office.Add("land_points", Point(40, 0));
  office.unit.Commit();
  copy.Run(
      Format("INSERT INTO land_points(global_id, shape) VALUES(%1, %2);"
             "INSERT INTO land_points_attachments(parent_global_id, name, data) VALUES(%1, 'stone', x'01')",
             Quoted(7), ShapeLiteral(AsValue(office.ground.Place(ShapeOf(Point(40, 0)))), kTestReference)));
  // The crew's corner is the one that the office has drawn, so its photo must survive even where
  // its own point gives way.
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  for (const path& file : {path(office.Path()), copy.Path()})
    EXPECT_THAT(RowsOfFile(file, "SELECT name FROM land_points_attachments"), ElementsAre("stone"));
}

}  // namespace
}  // namespace kelvo::test
