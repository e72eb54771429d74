// Months of an office that saves newer data over a layer in use, beside its crews and their photos.

#include <thread>

#include "base/process.h"
#include "base/sqlite.h"
#include "office.h"
#include "support/gdal.h"

namespace kelvo::test {
namespace {

using Story = Office;

TEST_F(Story, NewDataReplaceALayerEachMonthAndPhotosStayOnTheirWells) {
  MakeWells();
  Prepare(R"("history": "branches", "tables": [{"name": "wells", "attachments": true}])");
  Serve();
  for (const auto& [id, photo] : {std::pair(1, "one.jpg"), {2, "two.jpg"}, {3, "three.jpg"}}) Attach(id, photo);

  struct Month {
    const char* rows;    // of the new file
    const char* edits;   // of a crew, before it is saved
    const char* photos;  // by the name of their well
  };
  const char* const january = "POINT (1 1),one,10\nPOINT (2 2),two,20\nPOINT (3 3),three,30\n";
  const Month months[] = {
      {january, "[]", "one: one.jpg, two: two.jpg, three: three.jpg, four: , "},
      // The file does not know that the crew has measured anew, and its places come from another program.
      {"POINT Z (1.02 1 35),one,10\nPOINT Z (2.03 1.96 35),two,20\nPOINT Z (3 3.04 36),three,30\n",
       R"([{"attributes": {"fid": 2, "depth": 22}}])", "one: one.jpg, two: two.jpg, three: three.jpg, four: , "},
      // A new well at the top, and one has gone.
      {"POINT (4 4),four,40\nPOINT (2 2),two,20\nPOINT (3 3),three,30\n", "[]",
       "one: , two: two.jpg, three: three.jpg, four: , "},
      // What has changed is another well.
      {"POINT (3 3),three,30\nPOINT (2 2),two,25\nPOINT (4 4),four,40\n", "[]",
       "one: , two: , three: three.jpg, four: , "},
  };
  const path file = folder.Path() / "next.csv";
  for (const Month& month : months) {
    Edit(0, {{"updates", month.edits}});
    WriteWholeFile(file, String("WKT,name,depth\n") + month.rows);
    Gdal({"ogr2ogr", "-overwrite", "-nln", "wells", data, file, "-oo", "KEEP_GEOM_COLUMNS=NO", "-oo",
          "AUTODETECT_TYPE=YES", "-nlt", "POINTZ", "-a_srs", "EPSG:25832"});
    // Requests for the layer are refused until it is whole again.
    String photos;
    for (int pauses = 0; pauses < 1000 && photos != month.photos; ++pauses, SleepFor(20)) {
      photos.clear();
      for (const char* name : {"one", "two", "three", "four"}) {
        const Parameters well = {{"definitionExpression", Format("name = '%s'", name)}};
        const HttpResult found = Ask(kFeatures, "/0/queryAttachments", well);
        photos += found.status != 200
                      ? found.body
                      : Format("%s: %s, ", name, All(found, "attachmentGroups/*/attachmentInfos/*/name"));
      }
    }
    EXPECT_EQ(photos, month.photos) << month.rows;
  }
}

// Portion by portion, with pauses in which nobody could tell that it goes on.
constexpr char kSlowSave[] = R"py(
import time
place = data.GetLayer("wells").GetSpatialRef().Clone()
wells = data.CreateLayer("wells", place, ogr.wkbPoint, ["OVERWRITE=YES"])
for name, kind in [("name", ogr.OFTString), ("depth", ogr.OFTInteger), ("secret", ogr.OFTString)]:
    wells.CreateField(ogr.FieldDefn(name, kind))
for portion in [[("one", 10), ("new", 7)], [("three", 30)]]:
    data.StartTransaction()
    for name, depth in portion:
        row = ogr.Feature(wells.GetLayerDefn())
        row["name"], row["depth"], row["secret"] = name, depth, "SECRET"
        row.SetGeometry(ogr.CreateGeometryFromWkt(f"POINT ({depth // 10} {depth // 10})"))
        wells.CreateFeature(row)
    data.CommitTransaction()
    time.sleep(1.5))py";

TEST_F(Story, WhoReadsIsInNobodysWayAndWhatOthersWroteIsFollowedWithoutARequest) {
  MakeWells();
  Prepare(R"("history": "branches", "tables": [{"name": "wells", "attachments": true}, {"name": "notes"}])");
  Serve();
  for (const auto& [id, photo] : {std::pair(1, "one.jpg"), {2, "two.jpg"}, {3, "three.jpg"}}) Attach(id, photo);
  {
    const std::jthread reader([this](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        for (const char* query : {"/0/query", "/1/query"}) Ask(kFeatures, query, {{"where", "1=1"}});
      }
    });
    // Throws when it meets a lock.
    GdalScript(data, kSlowSave);
  }
  // The file alone says what has been done.
  const auto awaitPhotos = [&](const String& wanted) {
    SqliteConnection file;
    file.Open(data, SqliteOpen::readOnly);
    String photos;
    for (int pauses = 0; pauses < 1000 && photos != wanted; ++pauses, SleepFor(20)) {
      constexpr char kNames[] = "SELECT group_concat(name) FROM (SELECT name FROM wells_attachments ORDER BY name)";
      photos = file.QueryValue<String>(kNames).value_or("");
    }
    EXPECT_EQ(photos, wanted);
  };
  awaitPhotos("one.jpg,three.jpg");

  // An edit follows at once.
  const Parameters before = Generations();
  EditWithGdal(data, "DELETE FROM wells WHERE name = 'three'");
  Edit(0, {{"updates", R"([{"attributes": {"fid": 1, "depth": 11}}])"}});
  awaitPhotos("one.jpg");
  const HttpResult changes = ChangesSince(before);
  EXPECT_EQ(All(changes, "edits/0/features/updates/*/attributes/name"), "one") << changes.body;
  EXPECT_EQ(Split(All(changes, "edits/0/features/deleteIds"), ",").size(), 1u) << changes.body;
}

}  // namespace
}  // namespace kelvo::test
