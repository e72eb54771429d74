// One moment on every road, where the dates lie in the file as the clocks of Berlin show them.

#include <array>

#include "base/text.h"
#include "geodatabase/features.pb.h"
#include "office.h"
#include "support/gdal.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;

// Who says that it is Berlin: the map, the layer or the service.
struct Naming {
  // Pieces of JSON that Serve gets spliced in, so each brings the comma that its place needs: the
  // map's at the end, the other two at the start.
  String map, layer, service;
};

// The expected answers are the same for all three. In the second, the map names New York, and the
// layer's own zone has to prevail for `seen`.
const Naming kNamings[] = {
    {R"("timeZone": "Europe/Berlin", )", "", ""},
    {R"("timeZone": "America/New_York", )", R"(, "time": {"start": "seen", "timeZone": "Europe/Berlin"})", ""},
    {"", R"(, "time": {"start": "seen"})", R"(, "extensions": {"Orvane": {
        "capabilities": "Query,Create,Update,Delete,Uploads,Append,Extract,Sync,ChangeTracking",
        "properties": {"dateFieldsTimezoneID": "Europe/Berlin", "dateFieldsRespectsDayLightSavingTime": true}}})"}};

class OneMoment : public Office, public ::testing::WithParamInterface<Naming> {};

INSTANTIATE_TEST_SUITE_P(NamedBy, OneMoment, ::testing::ValuesIn(kNamings), [](const auto& naming) {
  // The names follow the order of kNamings, so another entry there needs another name here.
  return String(std::array{"Map", "Layer", "Service"}[naming.index]);
});

// Of both fields: in summer, when it is the next day in Berlin already, and in winter.
constexpr char kSeen[] = "1719873000000,1705314600000";

// Writes the same two moments twice: `seen` by the clocks of Berlin, `created` in UTC. 1719873000
// becomes 2024-07-02 00:30:00 and 2024-07-01 22:30:00, and 1705314600 becomes 11:30 and 10:30 on
// 15 January. The cut after 19 characters drops the offset, so the file itself does not tell which
// zone is meant. The third well goes, which leaves two values for each field.
constexpr char kStoreAsBerlinShowsThem[] = R"py(
from datetime import datetime
from zoneinfo import ZoneInfo
for sql in ("ALTER TABLE wells ADD COLUMN seen DATETIME", "ALTER TABLE wells ADD COLUMN created DATETIME",
            "DELETE FROM wells WHERE name = 'three'"):
    data.ExecuteSQL(sql)
for name, seconds in ("one", 1719873000), ("two", 1705314600):
    seen, created = (datetime.fromtimestamp(seconds, ZoneInfo(zone)).isoformat(" ")[:19]
                     for zone in ("Europe/Berlin", "UTC"))
    data.ExecuteSQL(f"UPDATE wells SET seen = '{seen}', created = '{created}' WHERE name = '{name}'")
)py";

// The moments in a file: of a GeoPackage in the zone that it names, but for time stamps; of any other in UTC.
String MomentsIn(const path& file, const char* field = "seen") {
  // Text is cut to date and time, read in the chosen zone and turned into milliseconds; a value
  // that is already a number is taken as it is. In a GeoPackage, "2024/07/02 00:30:00" in `seen`
  // with Europe/Berlin gives 1719873000000.
  constexpr char kScript[] = R"py(
import sys
from datetime import datetime
from zoneinfo import ZoneInfo
from osgeo import gdal
gdal.UseExceptions()
data = gdal.OpenEx(sys.argv[1], gdal.OF_VECTOR)
zone = "UTC"
if data.GetDriver().ShortName == "GPKG" and sys.argv[2] == "seen":
    found = data.ExecuteSQL("SELECT time_zone FROM kelvo_geodatabase")
    zone = found.GetNextFeature()[0]
    data.ReleaseResultSet(found)
moments = []
for feature in data.GetLayer(0):
    seen = feature[sys.argv[2]]
    if isinstance(seen, str):
        local = datetime.fromisoformat(seen.replace("/", "-")[:19]).replace(tzinfo=ZoneInfo(zone))
        seen = int(local.timestamp()) * 1000
    moments.append(str(seen))
print(",".join(moments), end="")
)py";
  return Gdal({"/usr/bin/python3", "-c", kScript, file, field});
}

// `column` counts the fields of the answer, not those of the table: a query for one field has it
// at 0.
String MomentsOfPbf(const HttpResult& answer, int column) {
  kelvoPBuffer::Answer parsed;
  EXPECT_TRUE(parsed.ParseFromString(answer.body));
  std::vector<String> moments;
  for (const auto& feature : parsed.features().features())
    moments.push_back(std::to_string(feature.values(column).date()));
  return Join(moments, ",");
}

size_t CountOf(std::string_view piece, const String& text) {
  // Removes the piece everywhere and divides the length that was lost by its own. With 19
  // characters for a date and time, 38 fewer mean two.
  return (text.size() - Replace(text, piece, "").size()) / piece.size();
}

TEST_P(OneMoment, IsTheSameOverEveryRoad) {
  MakeWells();
  GdalScript(data, kStoreAsBerlinShowsThem);
  // The rule fills `noted` on insert alone, so the two wells that are there already keep it null.
  Prepare(R"("history": "branches", "tables": [{"name": "wells", "tracking": true,
      "fields": [{"name": "noted", "type": "Date"}], "rules": [{"name": "noted", "kind": "Calculation",
      "field": "noted", "expression": "CURRENT_TIMESTAMP", "events": ["insert"]}]}])");
  const auto& [ofMap, ofLayer, ofService] = GetParam();
  Serve(Format(R"(%s"layers": [{"id": 0, "source": "wells"%s}])", ofMap, ofLayer), ofService);

  const Parameters all = {{"where", "1=1"}, {"outFields", "seen"}, {"returnGeometry", "false"}};
  for (const String field : {"seen", "created"}) {
    SCOPED_TRACE(field);
    // The bound is one second before the winter moment, 10:30 UTC. Taken as Berlin's 11:29:59
    // against the UTC text of `created`, it would lose that row.
    const Parameters ofField = {{"where", field + " > TIMESTAMP '2024-01-15 10:29:59+00:00'"}, {"outFields", field}};
    const auto query = [&](const Parameters& more) { return Done(Ask(kFeatures, "/0/query", ofField + more)); };
    EXPECT_EQ(All(query({}), "features/*/attributes/" + field), kSeen);
    EXPECT_EQ(All(query({{"f", "geojson"}}), "features/*/properties/" + field), kSeen);
    EXPECT_EQ(MomentsOfPbf(query({{"f", "pbf"}}), 0), kSeen);
    const String last = Format(R"([{"statisticType": "max", "field": "%s", "name": "last"}])", field);
    EXPECT_EQ(All(query({{"outStatistics", last}}), "features/*/attributes/last"), "1719873000000");
  }

  const auto send = [&](const char* format) {
    return Send(Format(R"(<Query><LayerOrTableID>0</LayerOrTableID><QueryFilter><WhereClause>1=1</WhereClause>
        <SubFields>seen,created</SubFields></QueryFilter><ServiceDataOptions><Format>%s</Format></ServiceDataOptions>
        </Query>)",
                       format));
  };
  const String native = send("Native"), json = send("JSON");
  EXPECT_THAT(native, HasSubstr("Europe/Berlin"));
  // Once for each field: `created` is stored in UTC but shown by the clocks of Berlin as well.
  EXPECT_EQ(CountOf("2024-07-02T00:30:00", native), 2u) << native;
  // The JSON answer lies in the envelope as Base64, which contains no "<", so the next one ends
  // it.
  const size_t start = json.find("<EmbeddedData>") + strlen("<EmbeddedData>");
  const auto features = ParseJSON(DecodeBase64(json.substr(start, json.find('<', start) - start)).value());
  for (const char* field : {"seen", "created"})
    EXPECT_EQ(JsonAt(features, Format("features/*/attributes/%s", field)), kSeen) << field;
  const HttpResult popup = Done(Ask(kFeatures, "/layers/0/features/1/htmlPopup"));
  EXPECT_EQ(CountOf("2024-07-02 00:30:00", popup.body), 2u) << popup.body;

  // People read the name of a class by the clocks of the map; clients match its value.
  const HttpResult classes = Done(Ask(kFeatures, "/0/generateRenderer",
                                      {{"classificationDef", R"({"type": "uniqueValues", "fields": ["seen"]})"}}));
  EXPECT_THAT(classes.body, AllOf(HasSubstr("2024-07-02 00:30:00"), HasSubstr("2024-07-01 22:30:00")));

  for (const char* format : {"csv", "excel", "geojson", "kml"}) {
    const path file = Export(format);
    for (const char* field : {"seen", "created"}) EXPECT_EQ(MomentsIn(file, field), kSeen) << format << " " << field;
  }
  const auto exportGeodatabase = [&] {
    // GDAL has to open the export as a GeoPackage, or MomentsIn would not look up its zone and
    // would read Berlin's clocks as UTC. The new extension sees to that.
    const path file = Export("sqlite"), named = path(file).replace_extension("gpkg");
    std::filesystem::rename(file, named);
    return named;
  };
  EXPECT_EQ(MomentsIn(exportGeodatabase()), kSeen);
  // A shapefile keeps only the day of a date. In summer it must be Berlin's 2 July, where UTC
  // would still have 1 July.
  const String days = Gdal({"ogrinfo", "-q", "-al", "/vsizip/" + Export("shapefile").native()});
  EXPECT_THAT(days, AllOf(HasSubstr("2024/07/02"), HasSubstr("2024/01/15")));

  // Rows that come in: what is added is the first moment again.
  const String one = Split(kSeen, ",")[0];
  // Taken before the first row is added, so that the changes asked for below hold exactly the new
  // ones.
  const Parameters generations = Generations();
  const auto append = [&](const path& file, const char* format) {
    const HttpResult job = Ask(
        kFeatures, "/0/append",
        {{"appendUploadId", Upload(file)}, {"appendUploadFormat", format}, {"appendFields", R"(["name", "seen"])"}});
    EXPECT_EQ(AwaitJob(Done(job).At("statusUrl")).At("status"), "Completed");
  };
  const path csv = folder.Path() / "new.csv";
  // Two spellings of one moment: a time without an offset counts as UTC, and 00:30 at +02:00 is
  // 22:30 UTC too.
  WriteWholeFile(csv, "name,seen\ncsv,2024-07-01 22:30:00\noffset,2024-07-02T00:30:00+02:00\n");
  append(csv, "csv");
  Edit(0, {{"adds",
            Format(R"([{"attributes": {"name": "edit", "seen": %s}}, {"attributes": {"name": "calculated"}}])", one)}});
  // The literal has no offset and counts in Berlin's zone, unlike the time in the CSV file: 00:30
  // is again the first moment.
  Done(Ask(kFeatures, "/0/calculate",
           {{"where", "name = 'calculated'"},
            {"calcExpression", R"([{"field": "seen", "sqlExpression": "TIMESTAMP '2024-07-02 00:30:00'"}])"}}));
  String expected = kSeen;
  // Four rows have come: two from the CSV file, the edited one and the calculated one.
  for (int row = 0; row < 4; ++row) expected += "," + one;
  EXPECT_EQ(Values(0, "seen"), expected);
  // In the new rows the rule and the tracking must have written the same moment. The two old rows
  // have a `created` but no `noted`, so their pair is replaced by nulls.
  EXPECT_EQ(Values(0, "noted"), Replace(Values(0, "created"), kSeen, "null,null"));
  // The size of kSeen counts its closing zero, 28 for 27 characters, which here skips the comma
  // too and leaves the four new values.
  EXPECT_EQ(All(ChangesSince(generations), "edits/0/features/adds/*/attributes/seen"), expected.substr(sizeof kSeen));

  // The field worker's own service tells the same, and what it is told arrives as it was meant.
  FieldCopy copy = TakeReplica();
  {
    // The inner block ends this program before the copy is synchronised.
    RunningProgram field({copy.Path()});
    HttpClient service = field.Service("replica");
    EXPECT_EQ(All(Done(service.Post("/0/query", all)), "features/*/attributes/seen"), kSeen);
    Done(service.Post("/0/applyEdits", {{"updates", Format(R"([{"attributes": {"fid": 2, "seen": %s}}])", one)}}));
  }
  Synchronise(copy);
  // The worker gave the winter row the summer moment, so both old rows now show it.
  expected = Replace(expected, kSeen, one + "," + one);
  EXPECT_EQ(Values(0, "seen"), expected);
  append(exportGeodatabase(), "filegdb");
  // The export holds all six rows and is appended to the layer it came from, which makes twelve.
  expected += "," + expected;
  EXPECT_EQ(Values(0, "seen"), expected);

  // A client with a store of its own.
  const Parameters asJson = {{"dataFormat", "json"}, {"transportType", "kelvoTransportTypeEmbedded"}};
  // The rows come inside the answer instead of as a file. Those added above have no geometry, so
  // the box alone would not find them, and the query asks for all.
  const HttpResult made = Done(Ask(
      kFeatures, "/createReplica",
      asJson +
          Parameters{{"layers", "0"}, {"geometry", "0,0,9,9"}, {"layerQueries", R"({"0": {"queryOption": "all"}})"}}));
  EXPECT_EQ(All(made, "layers/0/features/*/attributes/seen"), expected);
  // Added after the replica was made, so the client does not know it yet.
  Edit(0, {{"adds", Format(R"([{"attributes": {"name": "late", "seen": %s}}])", one)}});
  const HttpResult synchronised = Done(Ask(
      kFeatures, "/synchronizeReplica",
      asJson +
          Parameters{{"replicaID", made.At("replicaID")},
                     {"replicaServerGen", made.At("replicaServerGen")},
                     {"edits",
                      Format(R"([{"id": 0, "features": {"adds": [{"attributes": {"global_id": "%s", "seen": %s}}]}}])",
                             Id(1), one)}}));
  // Only the late row comes down; the one that the client sends in the same request is not
  // returned to it.
  EXPECT_EQ(All(synchronised, "edits/0/features/adds/*/attributes/seen"), one);
  // At the end the layer has both, the late row and the client's.
  EXPECT_EQ(Values(0, "seen"), expected + "," + one + "," + one);
}

}  // namespace
}  // namespace kelvo::test
