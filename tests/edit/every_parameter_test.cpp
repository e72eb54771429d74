// For each parameter of an edit a value that must change its answer or what it stores, so that none is read and then
// forgotten.
#include <regex>
#include <set>

#include "base/sqlite.h"
#include "edit/edit_parameters.h"
#include "geodatabase/attachments.h"
#include "geodatabase/edits.h"
#include "geodatabase/work.h"
#include "geometry/encoding.h"
#include "geometry/geometry.h"
#include "host/state/databases.h"
#include "service/graphic_orvane.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

// The table roofs is not among these and is served only by the map made for it. The time member
// ties layer 0 to the column seen, which gives a time filter something to compare.
constexpr char kAllLayers[] =
    R"("layers": [{"id": 0, "source": "wells", "time": {"start": "seen"}}, {"id": 1, "source": "plain"},
                                            {"id": 2, "source": "roads"}])";
constexpr char kWellsAlone[] = R"("layers": [{"id": 0, "source": "wells"}])";
constexpr char kRoofsAlone[] = R"("layers": [{"id": 0, "source": "roofs"}])";
// timeReferenceUnknownClient counts where the time zone of the service is unknown, so its effects
// bring this map along.
constexpr char kWithoutZone[] = R"("timeZone": "unknown", "layers": [{"id": 0, "source": "wells"}])";

// One value to try for one parameter. The request is sent with and without it and the outcomes
// must differ, so the value has to be one that matters for the rows that the fixture makes. Values
// are raw JSON, which is why strings bring their own quotes.
struct Effect {
  const char *name, *value;
  // Members that the parameter needs to count, in place of the operation's own.
  String beside{};
  // In place of the operation's.
  const char* resource = "";
  const char* map = kAllLayers;
};

// Describes a request that works as it stands, which the effects then vary. The parameters come
// from the tables of the program itself, not from a list kept here.
struct Operation {
  const char *resource, *name;
  // Of a request that edits something.
  String members;
  std::span<const ParameterName> parameters;
  std::vector<Effect> effects;
  // These need what no plain layer has, or are only passed over.
  std::set<std::string_view> elsewhere{};
};

std::vector<Effect> operator+(std::vector<Effect> first, const std::vector<Effect>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// Those of the data and of the requests begin alike; all others are drawn anew each time.
#define GUID_OF_TEST(last) "{11111111-0000-4000-8000-0000000000" last "}"

// Asks for the edit moment as well, since usePreviousEditMoment can only show in an answer that
// contains one. The fixture makes the first edit of the session with the same members.
constexpr char kInSession[] =
    R"("gdbVersion": "work", "returnEditMoment": true, "sessionId": ")" GUID_OF_TEST("01") "\"";
// A session holds the version work but not idle, so idle can be edited as it is, while for work
// the sessionId decides whether the request gets in.
const std::vector<Effect> kOfSessions = {
    {"gdbVersion", R"("idle")"},
    {"sessionId", "\"" GUID_OF_TEST("01") "\"", R"("gdbVersion": "work")"},
    {"usePreviousEditMoment", "true", kInSession},
    {"returnEditMoment", "true"},
};
const std::set<std::string_view> kOfWidgets = {"qquuid", "qqtotalfilesize"};
const std::vector<Effect> kOfDates = {{"timeReferenceUnknownClient", "true", "", "", kWithoutZone}};

constexpr char kCorner[] = R"("geometry": "-1,-1,12,12")";
// kCorner reaches from -1 to 12 and so holds Old at 0 and New at 10, but not Far at 400, which is
// some 549 map units from its corner and within a distance of 900. Taken as degrees by inSR, the
// window lies elsewhere, and points inside it do not touch it. A depth above 15 leaves out Old,
// which has 10.
const std::vector<Effect> kOfRows = {
    {"objectIds", "[1]"},
    {"where", R"("depth > 15")"},
    {"time", "[0, 1000]"},
    {"fullText", R"([{"searchTerms": "Old"}])"},
    {"geometryType", R"("kelvoGeometryPoint")", kCorner},
    {"geometry", R"("-1,-1,12,12")"},
    {"inSR", "4326", kCorner},
    {"spatialRel", R"("kelvoSpatialRelTouches")", kCorner},
    {"distance", "900", kCorner},
    {"units", R"("kelvoKilometers")", R"("geometry": "-1,-1,12,12", "distance": 1)"},
};

// Refused, where they say something.
const std::vector<Effect> kOfQueries = {
    {"globalIds", R"("1")"},
    {"definitionExpression", R"("depth > 15")"},
    {"layerDefs", R"({"0": "depth > 15"})"},
    {"historicMoment", "1000"},
    {"returnCountOnly", "true"},
    {"returnIdsOnly", "true"},
};

// Of two rows the second cannot be stored.
constexpr char kOneBadAdd[] = R"([{"attributes": {"depth": 1}}, {"attributes": {"depth": 10}}])";
// There is no object 9, so only the first update can be made, and rollbackOnFailure decides
// whether its depth of 1 stays.
constexpr char kOneBadUpdate[] = R"([{"attributes": {"object_id": 1, "depth": 1}}, {"attributes": {"object_id": 9}}])";
// The one row of roads is stored with an arc, and this sends a straight line in its place. What
// becomes of the arc depends on whether the client says that it knows curves.
constexpr char kStraightened[] =
    R"([{"attributes": {"object_id": 1}, "geometry": {"type": "LineString", "coordinates": [[0, 0], [20, 0]]}}])";
// Names a reference of its own, on another datum, so that datumTransformation has something to act
// on.
constexpr char kInDegrees[] = R"([{"geometry": {"type": "Point", "coordinates": [1, 40],
                                                "spatialReference": {"code": 4267}}}])";
// Names no reference, so inSR decides whether 1 and 40 are degrees or units of the layer.
constexpr char kAnywhere[] = R"([{"geometry": {"type": "Point", "coordinates": [1, 40]}}])";
// The table would not hand out these two values by itself: useGlobalIds shows in the GUID that is
// kept, useObjectIdsForAdds in the number 700.
constexpr char kWithGlobalId[] = R"([{"attributes": {"object_id": 700, "global_id": ")" GUID_OF_TEST("03") R"("}}])";

// Leaves out the object_id that useObjectIdsForAdds asks for, and applyEditsOptions makes the
// difference in what happens then.
constexpr char kOnlyGlobalId[] = R"([{"attributes": {"global_id": ")" GUID_OF_TEST("03") R"("}}])";

// The lists joined here are built at start-up in the order of this file, so they must stay above.
// Where the operation's own edit would get in the way, `beside` empties it, as with "updates": [].
// Some effects need company to show: orderByFields matters only with a resultRecordCount of 1,
// when Far, the deepest, is deleted first. skipInserts and skipUpdates need an upsert whose file
// holds one known and one new row.
const Operation kOperations[] = {
    {"layers/0",
     "addFeatures",
     R"("features": [{"attributes": {"name": "a"}}])",
     orvane::kAddParameters.names,
     kOfSessions + kOfDates +
         std::vector<Effect>{{"features", R"([{"attributes": {"name": "b"}}])"},
                             {"inSR", "4326", Format(R"("features": %s)", kAnywhere)},
                             {"useGlobalIds", "true"},
                             {"rollbackOnFailure", "true", Format(R"("features": %s)", kOneBadAdd), "layers/1"}},
     {"applyEditsOptions", "trueCurveClient"}},
    {"layers/0", "updateFeatures", R"("features": [{"attributes": {"object_id": 1, "name": "a"}}])",
     orvane::kUpdateParameters.names,
     kOfSessions + kOfDates +
         std::vector<Effect>{{"features", R"([{"attributes": {"object_id": 1, "name": "b"}}])"},
                             {"inSR", "4326",
                              R"("features": [{"attributes": {"object_id": 1},
                                               "geometry": {"type": "Point", "coordinates": [1, 40]}}])"},
                             {"rollbackOnFailure", "true", Format(R"("features": %s)", kOneBadUpdate), "layers/1"},
                             {"trueCurveClient", "true", Format(R"("features": %s)", kStraightened), "layers/2"}}},
    {"layers/0", "deleteFeatures", R"("where": "1=1")", orvane::kDeleteParameters.names,
     kOfSessions + kOfRows + kOfQueries +
         std::vector<Effect>{{"orderByFields", R"("depth DESC")", R"("resultRecordCount": 1)"},
                             {"resultOffset", "1"},
                             {"resultRecordCount", "1"},
                             {"async", "true"},
                             {"rollbackOnFailure", "true", R"("objectIds": "1,2")", "layers/1"}}},
    {"layers/0", "calculate", R"("where": "1=1", "calcExpression": [{"field": "depth", "value": 7}])",
     orvane::kCalculateParameters.names,
     kOfSessions + kOfRows + kOfDates + kOfQueries +
         std::vector<Effect>{{"resultOffset", "1"},
                             {"resultRecordCount", "1"},
                             {"calcExpression", R"([{"field": "depth", "value": 8}])"},
                             {"sqlFormat", R"("native")"},
                             {"async", "true"}}},
    {"layers/0",
     "applyEdits",
     R"("updates": [{"attributes": {"object_id": 1, "name": "a"}}])",
     orvane::kLayerEditsParameters.names,
     kOfSessions + kOfDates +
         std::vector<Effect>{
             {"adds", R"([{"attributes": {"name": "b"}}])"},
             {"inSR", "4326", Format(R"("adds": %s)", kAnywhere)},
             {"updates", R"([{"attributes": {"object_id": 1, "name": "b"}}])"},
             {"deletes", "[2]"},
             {"attachments", R"({"deletes": [")" GUID_OF_TEST("05") R"("]})", R"("useGlobalIds": true, "updates": [])"},
             {"editsUploadId", R"("edits.json")", R"("updates": [], "editsUploadFormat": "json")"},
             {"editsUploadFormat", R"("json")", R"("updates": [], "editsUploadId": "edits.json")"},
             {"useGlobalIds", "true", Format(R"("updates": [], "adds": %s)", kWithGlobalId)},
             {"useObjectIdsForAdds", "true",
              Format(R"("useGlobalIds": true, "updates": [], "adds": %s)", kWithGlobalId)},
             {"datumTransformation", "1173", Format(R"("adds": %s)", kInDegrees)},
             {"applyEditsOptions", R"({"editingOptions": 1})",
              Format(R"("useObjectIdsForAdds": true, "useGlobalIds": true, "updates": [], "adds": %s)", kOnlyGlobalId)},
             {"async", "true"},
             {"rollbackOnFailure", "true", Format(R"("updates": %s)", kOneBadUpdate), "layers/1"},
             {"trueCurveClient", "true", Format(R"("updates": %s)", kStraightened), "layers/2"}},
     {"assetMaps"}},
    {"", "applyEdits", R"("edits": [{"id": 0, "updates": [{"attributes": {"object_id": 1, "name": "a"}}]}])",
     orvane::kServiceEditsParameters.names,
     kOfSessions + kOfDates +
         std::vector<Effect>{
             {"edits", R"([{"id": 0, "updates": [{"attributes": {"object_id": 1, "name": "b"}}]}])"},
             {"inSR", "4326", Format(R"("edits": [{"id": 0, "adds": %s}])", kAnywhere)},
             {"returnServiceEditsOption", R"("originalAndCurrentFeatures")", "", "", kWellsAlone},
             {"returnServiceEditsInSourceSR", "true",
              Format(R"("returnServiceEditsOption": "originalAndCurrentFeatures", "edits": [{"id": 0, "adds": %s}])",
                     kInDegrees),
              "", kWellsAlone},
             {"multipatchOption", R"("boundingBoxMultipatch")",
              R"("returnServiceEditsOption": "originalAndCurrentFeatures", "edits": [{"id": 0, "deletes": [1]}])", "",
              kRoofsAlone},
             {"editsUploadId", R"("all.json")", R"("edits": [], "editsUploadFormat": "json")"},
             {"editsUploadFormat", R"("json")", R"("edits": [], "editsUploadId": "all.json")"},
             {"useGlobalIds", "true", Format(R"("edits": [{"id": 0, "adds": %s}])", kWithGlobalId)},
             {"useObjectIdsForAdds", "true",
              Format(R"("useGlobalIds": true, "edits": [{"id": 0, "adds": %s}])", kWithGlobalId)},
             {"datumTransformation", "1173", Format(R"("edits": [{"id": 0, "adds": %s}])", kInDegrees)},
             {"applyEditsOptions", R"({"editingOptions": 1})",
              Format(R"("useObjectIdsForAdds": true, "useGlobalIds": true, "edits": [{"id": 0, "adds": %s}])",
                     kOnlyGlobalId)},
             {"async", "true"},
             {"rollbackOnFailure", "true", Format(R"("edits": [{"id": 1, "updates": %s}])", kOneBadUpdate)},
             {"trueCurveClient", "true", Format(R"("edits": [{"id": 2, "updates": %s}])", kStraightened)}}},
    {"layers/1",
     "append",
     R"("appendUploadId": "rows.csv", "appendUploadFormat": "csv")",
     orvane::kLayerAppendParameters.names,
     std::vector<Effect>{
         {"gdbVersion", R"("idle")", "", "layers/0"},
         {"sessionId", "\"" GUID_OF_TEST("01") "\"", R"("gdbVersion": "work")", "layers/0"},
         {"usePreviousEditMoment", "true", kInSession, "layers/0"},
         {"returnEditMoment", "true", "", "layers/0"},
         {"appendUploadId", R"("others.csv")"},
         {"appendUploadFormat", R"("csv")", R"("appendUploadFormat": "")"},
         {"layerMappings", R"([{"id": 1, "fieldMappings": [{"name": "name", "source": "other"}]}])"},
         {"upsert", "true", R"("upsertMatchingField": "depth", "appendUploadId": "known.csv")"},
         {"useGlobalIds", "true", R"("upsert": true, "appendUploadId": "ids.csv")"},
         {"upsertMatchingField", R"("depth")", R"("upsert": true, "appendUploadId": "known.csv")"},
         {"appendSourceInfo",
          R"({"coordinateFieldType": "XY", "longitudeFieldName": "lon", "latitudeFieldName": "lat"})"},
         {"sourceTableName", R"("plain")", R"("appendUploadId": "town.gpkg", "appendUploadFormat": "filegdb")",
          "layers/0"},
         {"fieldMappings", R"([{"name": "name", "source": "other"}])"},
         {"appendFields", R"(["depth"])"},
         {"truncateExisting", "true", "", "layers/0"},
         {"skipInserts", "true", R"("upsert": true, "upsertMatchingField": "depth", "appendUploadId": "known.csv")"},
         {"skipUpdates", "true", R"("upsert": true, "upsertMatchingField": "depth", "appendUploadId": "known.csv")"},
         {"updateGeometry", "false",
          R"("upsert": true, "upsertMatchingField": "depth", "appendUploadId": "known.csv", "appendSourceInfo":
              {"coordinateFieldType": "XY", "longitudeFieldName": "lon", "latitudeFieldName": "lat"})"},
         {"rollbackOnFailure", "true", R"("appendUploadId": "known.csv")"},
         {"trueCurveClient", "true",
          R"("upsert": true, "appendUploadId": "town.gpkg", "appendUploadFormat": "filegdb",
             "sourceTableName": "roads")",
          "layers/2"},
         {"timeReferenceUnknownClient", "true", "", "layers/0", kWithoutZone}},
     {"appendItemId"}},
    {"",
     "append",
     R"("layers": [1], "appendUploadId": "more.gpkg", "appendUploadFormat": "filegdb")",
     orvane::kServiceAppendParameters.names,
     std::vector<Effect>{{"gdbVersion", R"("idle")", R"("layers": [0])"},
                         {"sessionId", "\"" GUID_OF_TEST("01") "\"", R"("layers": [0], "gdbVersion": "work")"},
                         {"usePreviousEditMoment", "true", String(kInSession) + R"(, "layers": [0])"},
                         {"returnEditMoment", "true", R"("layers": [0])"},
                         {"layers", "[0]"},
                         {"appendUploadId", R"("town.gpkg")"},
                         {"appendUploadFormat", R"("pbf")"},
                         {"layerMappings", R"([{"id": 1, "fieldMappings": [{"name": "name", "source": "other"}]}])"},
                         {"upsert", "true", R"("upsertMatchingField": "depth")"},
                         {"useGlobalIds", "true", R"("upsert": true)"},
                         {"upsertMatchingField", R"("depth")", R"("upsert": true)"},
                         {"rollbackOnFailure", "true"},
                         {"trueCurveClient", "true",
                          R"("upsert": true, "layers": [2], "appendUploadId": "town.gpkg",
                             "layerMappings": [{"id": 2, "sourceTableName": "roads"}])"},
                         {"timeReferenceUnknownClient", "true", R"("layers": [0])", "", kWithoutZone}},
     {"appendItemId"}},
    {"layers/0/features/1", "addAttachment", R"("uploadId": "rows.csv")", orvane::kAddAttachmentParameters.names,
     kOfSessions +
         std::vector<Effect>{{"attachment", R"({"uploadedFilePath": "rows.csv/rows.csv", "clientFileName": "a.txt"})",
                              R"("uploadId": "")"},
                             {"uploadId", R"("others.csv")"},
                             {"keywords", R"("new")"},
                             {"name", R"("photo.jpg")"},
                             {"qqfilename", R"("photo.jpg")"},
                             {"exifInfo", R"("[1]")"},
                             {"rollbackOnFailure", "true", "", "layers/1/features/9"}},
     kOfWidgets},
    {"layers/0/features/1", "updateAttachment", R"("attachmentId": 1, "uploadId": "rows.csv")",
     orvane::kUpdateAttachmentParameters.names,
     kOfSessions +
         std::vector<Effect>{{"attachmentId", "2"},
                             {"attachment", R"({"uploadedFilePath": "rows.csv/rows.csv", "clientFileName": "a.txt"})",
                              R"("uploadId": "")"},
                             {"uploadId", R"("others.csv")"},
                             {"keywords", R"("new")"},
                             {"name", R"("photo.jpg")"},
                             {"qqfilename", R"("photo.jpg")"},
                             {"exifInfo", R"("[1]")"},
                             {"rollbackOnFailure", "true", R"("attachmentId": 9)", "layers/1/features/1"}},
     kOfWidgets},
    {"layers/0/features/1", "deleteAttachments", R"("attachmentIds": "1")", orvane::kDeleteAttachmentsParameters.names,
     kOfSessions +
         std::vector<Effect>{{"attachmentIds", R"("2")"},
                             {"rollbackOnFailure", "true", R"("attachmentIds": "1,9")", "layers/1/features/1"}}},
    {"layers/0",
     "reserveObjectIds",
     R"("requestedCount": 2, "sessionId": ")" GUID_OF_TEST("01") "\"",
     orvane::kReserveParameters.names,
     {{"requestedCount", "3"}, {"sessionId", "\"\""}, {"gdbVersion", R"("none")"}}},
    {"layers/0",
     "returnObjectIds",
     R"("startingId": 5, "sessionId": ")" GUID_OF_TEST("01") "\"",
     orvane::kReturnParameters.names,
     {{"startingId", "6"}, {"sessionId", "\"" GUID_OF_TEST("02") "\""}, {"gdbVersion", R"("none")"}}},
};

Variant Shaped(std::string_view json) { return Variant(MakeGeometry(ParseShape(json, GeometryType::Any))); }

// The wells Old, New and Far, also without a history, and a version in which a session has made an edit.
class EveryParameter : public testing::Test {
 protected:
  EveryParameter() {
    Class wells("wells"), plain("plain");
    wells.Points().Text("name", 10).FullText().Integer("depth").Date("seen");
    // Old already has depth 10 in this table, and the index is why the second row of kOneBadAdd
    // cannot be stored.
    plain.Points().Text("name", 10).Integer("depth").Indexed(true);
    // Keeps New, with its depth of 20, from being deleted, so that a request to delete objects 1
    // and 2 fails for the second.
    plain.Constraint("depth <> 20", "New is needed.", kOnDelete);
    for (const auto& table :
         {data.Create(wells.History(Registration::BranchVersioned)), data.Create(plain.Date("seen"))}) {
      // The depth also ends the GUID: Old, with depth 10, gets the one that ids.csv and the table
      // rows repeat, so that an upsert by global id finds it. The last number is both x and y and
      // decides who lies within kCorner.
      for (const auto& [name, depth, at] : {std::tuple("Old", 10, 0), {"New", 20, 10}, {"Far", 30, 400}})
        Insert(table, {{"global_id", Format("{11111111-0000-4000-8000-0000000000%d}", depth)},
                       {"name", name},
                       {"depth", depth},
                       {"seen", Variant::FromDate(43831)},
                       {"shape", Point(at, at)}});
      const auto files = data.EnableAttachments(table);
      // Both files hang on object 1, where the attachment requests look for 1 and 2. The GUID of
      // a.txt is the one that the attachments effect of applyEdits deletes.
      for (const char* name : {"a.txt", "b.txt"})
        files->Add(1, {.globalId = name[0] == 'a' ? GUID_OF_TEST("05") : GUID_OF_TEST("06"),
                       .name = name,
                       .contentType = "text/plain",
                       .data = "A"});
    }
    Insert(data.Create(Class("roads").Lines().Text("name", 10)),
           {{"shape", Shaped(R"({"type": "LineString", "coordinates": [[0,0],[10,10],[20,0]], "arcs": [1]})")}});
    // The effect for multipatchOption deletes this solid and asks for the original feature back.
    Insert(data.Create(Class("roofs")
                           .Shapes(GeometryType::MultiPatch, kTestReference, true)
                           .History(Registration::BranchVersioned)),
           {{"shape", Shaped(R"({"type": "MultiPatch", "coordinates": [[[[0,0,0],[4,0,0],[4,2,5],[0,0,0]]]]})")}});
    const auto rows = more.Create(Class("rows").Points().Text("name", 10).Integer("depth").Text("other", 10));
    // This row shares GUID and depth with Old and the next one matches nothing, so an upsert
    // updates one and adds one by either key. The column other differs from name, which makes a
    // field mapping visible.
    Insert(rows, {{"global_id", GUID_OF_TEST("10")}, {"name", "t"}, {"depth", 10}, {"other", "o"}});
    Insert(rows, {{"name", "u"}, {"depth", 50}});
    // Must come before the copies are written, as each run has to find the versions, the session
    // and its first edit in the file.
    StartSession();
    // SQLite writes the complete database into one new file, with no journal beside it that would
    // be needed too, so the file can be copied or uploaded as plain bytes.
    data.Sql(Format("VACUUM INTO '%s'", whole.native()));
    more.Sql(Format("VACUUM INTO '%s'", wholeMore.native()));
  }

  // Makes two public versions and starts a session in work alone. Detach comes last, so that later
  // requests can take up the session by its GUID. The edit and the reservation go through a
  // service on the original data, not on a copy, and so are part of every copy made afterwards.
  void StartSession() {
    for (const char* name : {"idle", "work"}) {
      const ComPtr<IVersion> version = query<IVersion>(data.Get())->CreateVersion({name, -1});
      version->SetAccess(static_cast<int32_t>(VersionAccess::Public));
      if (name == std::string_view("idle")) continue;
      const auto sessions = query<IBranchSessions>(version);
      sessions->Start(GuidOf(GUID_OF_TEST("01")).value());
      previous = sessions->StartSessionEditing();
      sessions->Detach();
    }
    TestService service(data, {.map = Format("{%s}", kAllLayers)});
    const Answer edit = service.Ask("layers/0", "addFeatures",
                                    Format(R"({%s, "features": [{"attributes": {"name": "first"}}]})", kInSession));
    // Run looks for this number in the answers, where usePreviousEditMoment repeats it.
    previous = Member<int64_t>(edit.json, "editMoment").value();
    // returnObjectIds later gives back numbers of this reservation, beginning with 5, under the
    // same session.
    service.Ask("layers/0", "reserveObjectIds",
                Format(R"({"requestedCount": 2, "sessionId": "%s"})", GUID_OF_TEST("01")));
  }

  // Puts the file into a folder of the same name and enters it in the host's database as an
  // upload. The name is the upload's identifier too, so a request can say "uploadId": "rows.csv",
  // and the path to the file is rows.csv/rows.csv.
  static void Upload(const TestService& service, const String& name, std::string_view bytes) {
    const path folder = service.Host().UploadFolder() / name;
    CreateFolder(folder);
    WriteWholeFile(folder / name, bytes);
    OpenHostDatabase(HostDatabaseFile(service.Host()))
        .Execute("INSERT INTO upload VALUES(?, 'test', ?, ?, ?)", name, name, bytes.size(), NowMoment());
  }

  // Builds the request in layers: the operation's own members, over them those of `beside`, then
  // the value under test if `withIt` is set. Outcomes are kept by resource, operation, text and
  // map, so requests that come out alike run only once.
  String Outcome(const Operation& operation, const Effect& effect, bool withIt) {
    const ComPtr<IJSONObject> input = ParseJSON("{" + operation.members + "}");
    const ComPtr<IJSONObject> beside = ParseJSON("{" + effect.beside + "}");
    // A member of the same name is replaced, which is how "updates": [] takes the operation's own
    // update away.
    for (auto& [name, node] : beside->Members()) input->Put(name, node.Value());
    if (withIt) input->AddRaw(effect.name, effect.value);
    const String text = input->ToText();
    const String resource = *effect.resource ? effect.resource : operation.resource;
    String& outcome = outcomes[{resource, operation.name, text, effect.map}];
    if (outcome.empty()) outcome = Run(resource, operation.name, text, effect.map);
    return outcome;
  }

  // The answer and all that the data holds then. Each request has a service of its own, on a copy.
  String Run(const String& resource, const String& operation, const String& input, const char* map) const {
    // On a fresh copy no request sees what another has stored, so two outcomes differ by their
    // requests alone.
    const TestGeodatabase copy = TestGeodatabase::CopyOf(whole);
    TestService service(copy, {.map = Format("{%s}", map),
                               .properties = {{"allowTrueCurvesUpdates", "true"}, {"exifInfoEnabled", "true"}}});
    // The columns lon and lat are for appendSourceInfo. A field mapping from other stores s as the
    // name, where r would be stored without it.
    Upload(service, "rows.csv", "name,depth,lon,lat,other\nr,1,1,1,s\n");
    Upload(service, "others.csv", "name\nother\n");
    // Depth 10 is that of Old and 50 is new, so with upsertMatchingField the first row updates and
    // the second is added. Without upsert the first cannot be stored in plain, and
    // rollbackOnFailure decides about the second.
    Upload(service, "known.csv", "name,depth,lon,lat\nt,10,1,1\nu,50,1,1\n");
    Upload(service, "ids.csv", "name,global_id\nt," GUID_OF_TEST("10") "\n");
    // Holds the edits of a single layer. The next file wraps the same delete with the number of
    // its layer, as applyEdits of the whole service needs.
    Upload(service, "edits.json", R"({"deletes": [1]})");
    Upload(service, "all.json", R"([{"id": 0, "deletes": [1]}])");
    for (const auto& [name, file] : {std::pair("town.gpkg", &whole), {"more.gpkg", &wholeMore}}) {
      const String bytes = ReadWholeFile(*file);
      Upload(service, name, bytes);
    }
    service.Service().inProcess = operation == "append";

    String text = service.Ask(resource, operation, input).body;
    service.Service().inProcess = false;
    // An edit may show in one version only, so each layer is read in the default version and in
    // both others, whichever the request named. An error, as for a layer that the map lacks, joins
    // the text like any other answer.
    for (const char* layer : {"layers/0", "layers/1", "layers/2"}) {
      for (const char* version : {"", "idle", "work"}) {
        const String rows = Format(R"({"where": "1=1", "outFields": "*", "definitionExpression": "1=1",
                                       "timeReferenceUnknownClient": true, "returnMetadata": true, "gdbVersion": "%s"})",
                                   version);
        text += service.Ask(layer, "query", rows).body + service.Ask(layer, "queryAttachments", rows).body;
      }
    }
    // Has to come before the next line, which would make it a moment like all others and hide that
    // usePreviousEditMoment had an effect. Times in milliseconds have 13 digits and change from
    // run to run, so the rest of them become one and the same text.
    text = Replace(text, std::to_string(previous), "the session's moment");
    text = std::regex_replace(text, std::regex("[0-9]{13}"), "a moment");
    // GUIDs drawn during a run are blotted out because they differ each time. Those that begin
    // with 11111111 belong to the test and stay, so that an effect which keeps or changes one can
    // be seen.
    return std::regex_replace(text, std::regex(R"(\{(?!11111111)[0-9A-F-]{36}\})"), "a GUID");
  }

  TestGeodatabase data, more;
  // The same, each in one closed file.
  const path whole = data.Folder() / "whole.gpkg", wholeMore = more.Folder() / "whole.gpkg";
  Moment previous = 0;
  std::map<std::tuple<String, String, String, String>, String> outcomes;
};

TEST_F(EveryParameter, OfAnEditChangesItsAnswerOrItsRows) {
  for (const Operation& operation : kOperations) {
    std::set<std::string_view> covered = operation.elsewhere;
    const String usual = Outcome(operation, {}, false);
    // Forgets the first outcome, so that the next line really runs the request again. If the two
    // differed, the text would still hold something that varies by itself, and the comparisons
    // below could succeed without the parameter doing anything.
    outcomes.clear();
    EXPECT_EQ(Outcome(operation, {}, false), usual) << operation.name;
    for (const Effect& effect : operation.effects) {
      covered.insert(effect.name);
      EXPECT_NE(Outcome(operation, effect, true), Outcome(operation, effect, false))
          << operation.resource << " " << operation.name << " " << effect.name;
    }
    // A parameter with neither an effect nor a place in `elsewhere` fails here, so a newly
    // declared one cannot go unnoticed.
    for (const ParameterName& row : operation.parameters)
      EXPECT_TRUE(covered.contains(row.name)) << operation.resource << " " << operation.name << " " << row.name;
  }
}

}  // namespace
}  // namespace kelvo::test
