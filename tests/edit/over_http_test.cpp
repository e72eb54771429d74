/*
 * Starts the server program on a geodatabase and edits it through real HTTP requests: forms,
 * uploaded JSON or PBF files, and asynchronous jobs. An upload comes first and answers an item id,
 * which the applyEdits request then names together with the format. A job answers a status
 * address, which in time leads to a result file. The tests also read the geodatabase beside the
 * running program, so they check the saved rows and not merely the answers. The data must be
 * created before the program starts, since its path is handed over at the start.
 */
#include <future>

#include "base/process.h"
#include "geodatabase/attachments.h"
#include "geodatabase/features.pb.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "geometry/geometry.h"
#include "support/running_program.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using kelvoPBuffer::LayerEdit;
using kelvoPBuffer::LayerEditCollection;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The item id links the two requests. An empty resource addresses the whole service, whose edits
// name their layers, while "/layers/0" addresses one layer. The parameters come by value because
// the id and the format are appended to them.
HttpResult ApplyUpload(HttpClient& client, const String& resource, const String& format, String bytes,
                       Parameters more) {
  const String id =
      client.PostFile("/uploads/upload", {"file", "edits", "", std::move(bytes)}, {{"f", "json"}}).At("item/itemID");
  more.insert(more.end(), {{"editsUploadId", id}, {"editsUploadFormat", format}, {"f", "json"}});
  return client.Post(resource + "/applyEdits", more);
}

// The base class is built before the members and destroyed after them, so the geodatabase outlives
// the program that runs on it. The client is declared after the program because it is made from
// it.
struct ServedWells : Wells {
  using Wells::Wells;

  HttpResult ApplyUpload(const String& resource, const String& format, String bytes, Parameters more = {}) {
    return test::ApplyUpload(client, resource, format, std::move(bytes), std::move(more));
  }

  // What the result file of a submitted edit holds.
  HttpResult ResultOf(const HttpResult& submitted) {
    // A job that fails gets a result file too, so the wait ends for either outcome. The polls are
    // limited, so a job that never names a file fails the expectation below and shows the
    // program's log instead of hanging the test.
    HttpClient web;
    HttpResult job;
    for (int polls = 0; polls < 1500 && job.body.find("resultUrl") == String::npos; ++polls, SleepFor(20)) {
      job = web.Get(submitted.At("statusUrl"), {{"f", "json"}});
    }
    EXPECT_THAT(job.At("resultUrl"), HasSubstr("/_opx_applyEdits_")) << job.body << program.Log();
    return web.Get(job.At("resultUrl"));
  }

  RunningProgram program{{Path()}};
  HttpClient client = program.Service("test");
};

// The clients write different columns of row 1, so a server that saved a whole row from an
// outdated read would set back another client's count. The second pass can start from 0 again
// because the edits of the first stay in their branch.
TEST(ParallelClients, OnOneVersionLoseNoUpdate) {
  constexpr int kClients = 4, kRounds = 25;
  TestGeodatabase data;
  Class tallies("tallies");
  for (int client = 0; client < kClients; ++client) tallies.Integer(Format("c%d", client)).Default(0);
  const auto table = data.Create(tallies.History(Registration::BranchVersioned));
  Insert(table, {});
  const ComPtr<IVersion> plan = query<IVersion>(data.Get())->CreateVersion({"plan", -1});
  plan->SetAccess(static_cast<int32_t>(VersionAccess::Public));
  const RunningProgram program({data.Path()});

  for (const char* version : {"plan", ""}) {
    // Each counts up its own column of one shared row, and adds rows.
    const auto edit = [&](int client) {
      HttpClient http = program.Service("test");
      std::vector<std::pair<Moment, String>> saved;
      for (int round = 1; round <= kRounds; ++round) {
        const HttpResult answer =
            http.Post("/layers/0/applyEdits",
                      {{"updates", Format(R"([{"attributes": {"object_id": 1, "c%d": %d}}])", client, round)},
                       {"adds", R"([{"attributes": {}}])"},
                       {"gdbVersion", version},
                       {"returnEditMoment", "true"},
                       {"f", "json"}});
        EXPECT_EQ(answer.At("updateResults/0/success"), "true") << answer.body;
        saved.emplace_back(LeadingInteger(answer.At("editMoment")), answer.At("addResults/0/objectId"));
      }
      return saved;
    };
    std::vector<std::future<std::vector<std::pair<Moment, String>>>> clients;
    // The launch policy matters: a deferred call would not start before get() asks for it, and the
    // clients would run one after the other.
    for (int client = 0; client < kClients; ++client) clients.push_back(std::async(std::launch::async, edit, client));
    std::map<Moment, int> editorAt;
    std::set<String> ids = {"1"};
    for (int client = 0; client < kClients; ++client) {
      for (const auto& [moment, id] : clients[client].get()) {
        editorAt[moment] = client;
        ids.insert(id);
      }
    }
    // Each of the 4 * 25 = 100 edits needs a moment of its own. Two edits with the same moment
    // would share a key, and the replay below could not tell their order.
    ASSERT_EQ(editorAt.size(), size_t{kClients * kRounds});

    // At the moment that an edit was answered with, the row shows exactly the edits up to it.
    int counts[kClients] = {};
    ComPtr<ITable> then;
    // The map yields the moments in ascending order, which replays the edits as they were saved.
    // If client 2 came first and client 0 next, the row must read 0|0|1|0 and then 1|0|1|0.
    for (const auto& [moment, client] : editorAt) {
      ++counts[client];
      then = OpenTableAt(table, version, moment);
      ASSERT_THAT(Rows(then, "c0, c1, c2, c3", "object_id = 1"),
                  ElementsAre(Format("%d|%d|%d|%d", counts[0], counts[1], counts[2], counts[3])));
    }
    // The table still stands at the last moment here and must hold row 1 and the rows that were
    // added in this version.
    EXPECT_THAT(Rows(then, "object_id"), ::testing::UnorderedElementsAreArray(ids));
  }
}

TEST(UploadedJson, IsReadFromTheFileAtBothLevels) {
  ServedWells town;
  // Many buffers long, with brackets and quotes inside its texts.
  const std::vector<String> adds(3000, Well(R"(]}\"\\)"));
  // The byte order mark, the null among the updates and the unknown member have to be passed over.
  // The adds nested in that member must not be taken for those of the layer.
  const HttpResult layer = town.ApplyUpload("/layers/0", "JSON",
                                            Format("\xEF\xBB\xBF"
                                                   R"( { "updates" : [ null, {"other": {"adds": [{}]},
      "attributes": {"object_id": 1, "name": "Older"}} ], "adds":[%s], "deletes": "2" } )",
                                                   Join(adds, ",\n")));
  // The adds get the ids from 3 on in their order, so index 2999 has id 3002. Row 2 is deleted in
  // the same request, which leaves two names for the three ids.
  EXPECT_EQ(layer.At("addResults/2999/objectId"), "3002") << layer.body.substr(0, 300);
  EXPECT_THAT(Rows(town.wells, "name", "object_id IN (1, 2, 3002)"), ElementsAre("Older", R"(]}"\)"));

  // The first entry names its layer after its adds, so the order of the members must not matter.
  // The number between the entries is passed over.
  const HttpResult service = town.ApplyUpload(
      "", "json", R"([{"adds": [{"attributes": {"note": "wet"}}], "id": 1}, 4, {"id": 0, "deletes": [3]}])");
  EXPECT_THAT(service.body, HasSubstr(R"({"id":0,"deleteResults":[{"objectId":3,)"));
  EXPECT_THAT(Rows(town.visits, "note"), ElementsAre("dry", "wet"));
}

// What somebody sends who has learnt `query` first: each touches the rows that are meant, or is refused.
TEST(WordsOfOtherOperations, AreHeededOrRefused) {
  ServedWells town;
  const String change = R"([{"field": "depth", "value": 1}])";
  // Adds a valid expression to the form, so that a refusal is due to the other words and not to a
  // missing expression.
  const auto calculating = [&](Parameters more) {
    more.emplace_back("calcExpression", change);
    return more;
  };
  const struct {
    const char* operation;
    Parameters form;
    const char* said;
  } refused[] = {
      {"/layers/0/calculate", calculating({{"globalIds", "{1}"}}), "'globalIds' is not known here."},
      {"/layers/0/calculate", calculating({{"resultRecordCount", "1"}}), "'resultRecordCount' is not known here."},
      {"/layers/0/calculate", calculating({{"ids", "0"}}), "'ids' is not known here."},
      {"/layers/0/calculate?ids=1", calculating({}), "'ids' is not known here."},
      {"/layers/0/calculate?filter=1", {{"f", "json"}}, "'filter' is not known here."},
      {"/layers/0/calculate?fid=1", calculating({}), "'fid' is not known here."},
      {"/layers/0/calculate?objectid=1", calculating({}), "'objectid' is misspelt"},
      {"/layers/0/calculate", calculating({{"objectids", ""}}), "'objectids' is misspelt"},
      {"/layers/0/calculate", calculating({{"objectIds[]", "1"}}), "like 1,2,3; objects are JSON."},
      {"/layers/0/calculate", calculating({{"objectIds", "1"}, {"objectIds", "2"}}), "like 1,2,3"},
      {"/layers/0/query", {{"objectIds", "1"}, {"objectIds", "2"}}, "like 1,2,3"},
      {"/layers/0/calculate", calculating({{"objectIds", ""}}), "Leave it out to calculate all rows."},
      {"/layers/0/calculate", calculating({{"objectIds", ""}, {"where", ""}}), "Leave it out"},
      {"/layers/0/calculate", calculating({{"geometry", ""}}), "Leave it out"},
      {"/layers/0/deleteFeatures", {{"where", "depth = 12"}, {"returnCountOnly", "true"}}, "'returnCountOnly'"},
      {"/layers/0/addFeatures", {{"features", "[" + Well("New") + "]"}, {"useGlobalIds", "true"}}, "'useGlobalIds'"},
      {"/createReplica", {{"layers", "0"}, {"where", "depth = 12"}}, "'where' is not known here."},
      {"/createReplica", {{"layers", "0"}, {"outfields", "name"}}, "'outFields' is not known here"},
      {"/createReplica", {{"layerQueries", R"({"0": {"objectIds": "1"}})"}}, "'objectIds' is not known here."},
      {"/createReplica", {{"layers", "0"}, {"syncModel", "none"}, {"outSR", "4326"}}, "'replicaSR'"},
      {"/layers/0/deleteFeatures?bbox=1,1,2,2", {{"where", "depth = 12"}}, "'bbox' is not known here."},
      {"/layers/0/updateFeatures?Version=ann.draft",
       {{"features", R"([{"attributes": {"object_id": 1, "name": "New"}}])"}},
       "'Version' is not known here."},
      {"/layers/0/addFeatures", {{Format("[%s]", Well(String(200, 'x'))), ""}}, "xxx...' is part of a list."},
      {"/createReplica", {{"layerQueries", R"({"0": {"fields": "name"}})"}}, "'fields' needs another 'dataFormat'"},
      {"/applyEdits", {{"edits", Format(R"([{"id": 0, "features": {"adds": [%s]}}])", Well("New"))}}, "'features'"},
      {"/layers/0/applyEdits",
       {{"adds", R"([{"attributes": {"depth": NaN}}])"}},
       "Line 1, column 27: this is no JSON."},
      {"/applyEdits", {{"edits", Format(R"([{"id": 0, "inserts": [%s]}])", Well("New"))}}, "'inserts'"},
  };
  // Read once before the first case: a request that answers 400 but has already changed a row
  // fails the comparison, and so do the cases after it.
  const std::vector<String> before = Rows(town.wells, "name, depth");
  for (const auto& [operation, form, said] : refused) {
    const HttpResult answer = town.client.Post(operation, form);
    EXPECT_EQ(answer.status, 400) << operation << answer.body;
    EXPECT_THAT(answer.body, HasSubstr(said)) << operation;
    EXPECT_EQ(Rows(town.wells, "name, depth"), before) << operation << answer.body;
  }

  // What says nothing is sent by habit.
  const Parameters harmless = calculating({{"where", "depth = 12"},
                                           {"objectIds", ""},
                                           {"layerDefs", "{}"},
                                           {"returnCountOnly", "false"},
                                           {"resultOffset", "0"}});
  // Empty objectIds are accepted beside a condition, though they are refused above when they stand
  // alone. The condition picks the one well with depth 12, hence the count.
  EXPECT_EQ(town.client.Post("/layers/0/calculate?apikey=7", harmless).At("updatedFeatureCount"), "1");
  // A gateway puts its key into the address, and the job that runs later has the request without it.
  const HttpResult submitted = town.client.Post("/layers/0/applyEdits?apikey=7&outFields=*",
                                                {{"adds", "[" + Well("New") + "]"}, {"async", "true"}});
  EXPECT_EQ(town.ResultOf(submitted).At("addResults/0/success"), "true");
  EXPECT_EQ(town.client.Post("/applyEdits", {{"edits", R"([{"id": 0}])"}}).status, 200);

  // The reference of a shape that names none, on each road.
  const String added = R"([{"attributes": {"name": "New"}, "geometry": {"type": "Point", "coordinates": [1, 0]}}])";
  for (const auto& [operation, key, value] : {std::tuple("/layers/0/addFeatures", "features", added),
                                              {"/layers/0/applyEdits", "adds", added},
                                              {"/applyEdits", "edits", Format(R"([{"id": 0, "adds": %s}])", added)}}) {
    const HttpResult answer = town.client.Post(operation, {{key, value}, {"inSR", "4326"}});
    EXPECT_THAT(answer.body, HasSubstr("\"success\":true")) << operation;
  }
  // A degree is about 111319 units of the layer, so a point whose inSR was ignored would lie at x
  // = 1, far outside this box in degrees. The count of 3 shows that each of the three requests
  // applied it.
  const HttpResult found = town.client.Post(
      "/layers/0/query", {{"geometry", "0.99,-0.01,1.01,0.01"}, {"inSR", "4326"}, {"returnCountOnly", "true"}});
  EXPECT_EQ(found.At("count"), "3") << found.body;
}

TEST(UploadedJson, MayBeUtf16) {
  ServedWells town;
  String little = "\xFF\xFE", big = "\xFE\xFF";
  // Each unit is written in both byte orders behind the matching mark. The euro sign, 20AC,
  // becomes the bytes AC 20 in the first text and 20 AC in the second.
  for (const char16_t unit : std::u16string_view(uR"({"adds": [{"attributes": {"name": "Öl €"}}]})")) {
    little += {static_cast<char>(unit), static_cast<char>(unit >> 8)};
    big += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
  }
  for (const String& bytes : {little, big}) town.ApplyUpload("/layers/0", "json", bytes);
  EXPECT_EQ(town.Names(), "Old,Deep,Öl €,Öl €");
}

TEST(UploadedJson, OfALayerHoldsItsEditsOrNothing) {
  ServedWells town;
  const String adds = Format(R"("adds": [%s])", Well("New"));
  // Edits wrapped for the whole service, a list of features, an object without any known member
  // and an id that contradicts the address are refused. An empty object or an empty list is a
  // valid request that changes nothing.
  for (const auto& [upload, status] : {std::pair(Format(R"({"edits": [{"id": 0, %s}]})", adds), 400),
                                       {Format(R"({"type": "a", "features": [%s]})", Well("New")), 400},
                                       {R"({"type": "a"})", 400},
                                       {Format(R"({"id": 1, %s})", adds), 400},
                                       {"{}", 200},
                                       {R"({"adds": []})", 200}}) {
    const HttpResult answer = town.ApplyUpload("/layers/0", "json", upload);
    EXPECT_EQ(answer.status, status) << upload << answer.body;
    EXPECT_EQ(town.Names(), "Old,Deep");
  }
}

TEST(UploadedJson, ThatIsBrokenAnywhereChangesNothing) {
  ServedWells town;
  // A valid delete, update list and add come before each break, so edits that were saved while the
  // file was still being read would show in the names. The ends range from a list that is never
  // closed to text behind the last brace.
  const String start = Format(R"({"deletes": [2], "updates": [], "adds": [%s)", Well("New"));
  for (const char* end : {"", "]", ",]}", "]} x", R"( {"attributes": {}}]})", R"(, x{"attributes": {}}]})",
                          R"(, {"attributes": {"name" 1}}]})", R"(, {"attributes": {"name": "x}}]})"}) {
    const HttpResult answer = town.ApplyUpload("/layers/0", "json", start + end);
    EXPECT_THAT(answer.At("error/message"), HasSubstr("Failed to parse uploadID")) << end << answer.body;
    EXPECT_EQ(town.Names(), "Old,Deep") << end;
  }
}

// Puts the length of the message in front of it as a varint, seven bits to a byte, lowest first,
// with the high bit set on each byte but the last. A length of 300 gives AC 02: 300 has the low
// bits 2C, which become AC, and 300 >> 7 is 2. Results can be joined into one upload, since each
// message carries its length.
String Delimited(std::initializer_list<LayerEdit> edits) {
  LayerEditCollection message;
  for (const LayerEdit& edit : edits) *message.add_layer_edits() = edit;
  String length;
  size_t rest = message.ByteSizeLong();
  for (; rest >= 0x80; rest >>= 7) length += static_cast<char>(rest | 0x80);
  return length + static_cast<char>(rest) + message.SerializeAsString();
}

// The edit has neither a header nor a shape; tests that need them add them afterwards.
LayerEdit Adding(int32_t layerId, const char* field, const char* text) {
  LayerEdit edit;
  edit.set_layer_id(layerId);
  edit.add_fields(field);
  edit.add_adds()->add_values()->set_text(text);
  return edit;
}

TEST(UploadedPbf, UpdatesOnlyWhatItCarriesAndSharesTheHeaderOfALayer) {
  ServedWells town;
  LayerEdit update;
  update.set_layer_id(0);
  update.add_fields("object_id");
  update.add_fields("NAME");
  update.add_updates()->add_values()->set_integer(1);
  update.mutable_updates(0)->add_values()->set_text("Older");
  update.add_deleted_object_ids(2);
  for (const double scale : {0.5, 0.5}) update.mutable_header()->mutable_transform()->add_scale(scale);
  for (const double shift : {0.0, 0.0}) update.mutable_header()->mutable_transform()->add_translate(shift);
  LayerEdit add = Adding(0, "name", "New");
  auto* point = add.mutable_adds(0)->mutable_geometry();
  point->set_type(1);
  point->add_parts(4);
  // This edit has no header. Read with the scale of 0.5 from the other edit of the layer, 14 and
  // 16 become 7 and 8.
  for (const int ordinate : {14, 16}) point->add_coords(ordinate);

  // Sent alone, the shape has no scale to be read with, so the upload is refused and id 3 stays
  // free for the next one.
  EXPECT_THAT(town.ApplyUpload("", "pbf", Delimited({add})).body, HasSubstr("Missing layer header information"));
  const HttpResult answer = town.ApplyUpload("", "pbf", Delimited({update, add}));
  // Depth 12 survives because the update does not carry that field, and the shape of row 1 keeps
  // its y of 4 for the same reason. The field NAME is matched regardless of case.
  EXPECT_THAT(Rows(town.wells, "name, depth"), ElementsAre("Older|12", "New|null")) << answer.body;
  EXPECT_EQ(ShapeOf(ValueOf(town.wells, 1, "shape")).VertexAt(0).y, 4);
  EXPECT_EQ(ShapeOf(ValueOf(town.wells, 3, "shape")).VertexAt(0).y, 8);
}

TEST(UploadedPbf, AnEditWithAHeaderOfItsOwnIsReadByIt) {
  const Wells town;
  // The program is started here and not through ServedWells, which passes no options, because the
  // log is checked further down.
  const RunningProgram program({town.Path(), "--log-level=100"});
  HttpClient client = program.Service("test");
  const auto adding = [](int32_t code) {
    LayerEdit edit = Adding(0, "name", "New");
    kelvoPBuffer::LayerHeader& header = *edit.mutable_header();
    // A code of 0 stands for a header without any reference, which is one of the two cases
    // compared below.
    if (code != 0) header.mutable_spatial_reference()->set_code(code);
    for (const double scale : {1.0, 1.0}) header.mutable_transform()->add_scale(scale);
    for (const double shift : {0.0, 0.0}) header.mutable_transform()->add_translate(shift);
    auto* point = edit.mutable_adds(0)->mutable_geometry();
    point->set_type(1);
    point->add_parts(4);
    for (const int ordinate : {1, 0}) point->add_coords(ordinate);
    return edit;
  };
  const HttpResult answer = ApplyUpload(client, "", "pbf", Delimited({adding(0), adding(4326)}), {});
  ASSERT_EQ(town.Names(), "Old,Deep,New,New") << answer.body;
  // Both edits carry the same numbers. Without a reference, 1 is taken in the units of the layer;
  // with 4326 it is one degree and becomes 111319.49. A header shared between the two would give
  // both wells the same x.
  EXPECT_EQ(ShapeOf(ValueOf(town.wells, 3, "shape")).VertexAt(0).x, 1);
  EXPECT_NEAR(ShapeOf(ValueOf(town.wells, 4, "shape")).VertexAt(0).x, 111319.49, 0.01);
  for (const char* line : {"More than one Spatial Reference detected for Layer : 0", "Missing input SpatialReference",
                           "Transform object used for decoding PBF geometry: scale: 1"}) {
    EXPECT_THAT(program.Log(), HasSubstr(line));
  }

  constexpr int32_t kAmerican = 4267;
  for (const Parameters& more : {Parameters(), Parameters{{"datumTransformation", "1173"}}}) {
    EXPECT_THAT(ApplyUpload(client, "", "pbf", Delimited({adding(kAmerican)}), more).body, HasSubstr("addResults"));
  }
  // Wells 5 and 6 come from the same point and differ only in the transformation that the second
  // request names. Equal values would mean that the parameter had been ignored.
  EXPECT_NE(ShapeOf(ValueOf(town.wells, 5, "shape")).VertexAt(0).x,
            ShapeOf(ValueOf(town.wells, 6, "shape")).VertexAt(0).x);
}

TEST(UploadedPbf, OfALayerAnswersAllMessagesUnderOneKeyOrSavesNone) {
  ServedWells town;
  // The first message holds two edits of layer 0 and the second one edit of layer 1, although the
  // upload goes to layer 0.
  const String upload =
      Delimited({Adding(0, "name", "New"), Adding(0, "name", "Second")}) + Delimited({Adding(1, "note", "wet")});
  // The last length announces nine bytes and one follows. The complete messages before it must not
  // be saved either.
  EXPECT_THAT(town.ApplyUpload("/layers/0", "pbf", upload + "\x09x").body, HasSubstr("PBF Deserialization Failed"));
  EXPECT_THAT(town.ApplyUpload("/layers/0", "pbf", upload + Delimited({Adding(5, "a", "b")})).body,
              HasSubstr("The layer doesn't exist."));
  EXPECT_EQ(town.Names(), "Old,Deep");

  const HttpResult answer = town.ApplyUpload("/layers/0", "pbf", upload);
  // The results of both messages stand in one list: id 3 is the new well, id 2 the new visit. The
  // edit named Second is the one passed over, so a message contributes its first edit here.
  EXPECT_EQ(answer.At("addResults/0/objectId"), "3") << answer.body;
  EXPECT_EQ(answer.At("addResults/1/objectId"), "2");
  EXPECT_EQ(town.Names(), "Old,Deep,New");
  EXPECT_THAT(town.program.Log(), HasSubstr("were passed over"));
}

TEST(UploadedPbf, CarriesSplitsAndAttachments) {
  TestGeodatabase data;
  const auto roads = data.Create(Class("roads").Lines());
  Insert(roads, {{"shape", Line({{0, 0}, {10, 0}})}});
  data.EnableAttachments(roads);
  const RunningProgram program({data.Path()});
  HttpClient client = program.Service("test");
  // Global ids are switched on because the attachment names its feature and itself by them. The
  // rollback keeps a refused attempt from leaving anything behind, so the same edit can be sent
  // again.
  const auto apply = [&](const LayerEdit& edit) {
    return ApplyUpload(client, "", "pbf", Delimited({edit}),
                       {{"useGlobalIds", "true"}, {"rollbackOnFailure", "true"}, {"inSR", "4326"}});
  };

  LayerEdit edit;
  edit.set_layer_id(0);
  edit.add_splits()->set_object_id(1);
  auto* cutter = edit.mutable_splits(0)->mutable_cutter()->mutable_geometry();
  cutter->set_type(3);
  cutter->add_parts(2 * 4);
  // The second point is given as a step from the first, so the line runs from (63, -1) to (63, 1)
  // and crosses the road. With the scale of 1e-6 set below, 63 is 0.000063 degrees, or about 7
  // units along a road of 10.
  for (const int step : {63, -1, 0, 2}) cutter->add_coords(step);
  const String fileId = GuidText(NewGuid());
  auto* file = edit.add_added_attachments();
  for (const char* name : {"globalId", "parentGlobalId", "data"}) file->add_names(name);
  file->add_values()->set_text(fileId);
  file->add_values()->set_text(ValueOf(roads, 1, "global_id").AsText());
  // These bytes are not valid UTF-8, so a detour through text would damage them on the way in or
  // out.
  file->add_values()->set_blob("\xFF\x01");
  EXPECT_THAT(apply(edit).body, HasSubstr("Missing layer header information for parsing splits"));

  for (const double scale : {1e-6, 1e-6}) edit.mutable_header()->mutable_transform()->add_scale(scale);
  for (const double shift : {0.0, 0.0}) edit.mutable_header()->mutable_transform()->add_translate(shift);
  // The first piece keeps id 1 and the second gets id 2. The attachment stays with feature 1,
  // where the next request fetches it.
  EXPECT_THAT(apply(edit).body, HasSubstr(R"("splitResults":[{"objectId":1,"results":[1,2]}],"attachments":)"));
  EXPECT_NEAR(ShapeOf(ValueOf(roads, 2, "shape")).VertexAt(0).x, 7, 0.1);
  EXPECT_EQ(client.Get("/layers/0/features/1/attachments/1").body, "\xFF\x01");

  // The message is used again for the delete, so the split and the added file have to go first or
  // they would be applied a second time.
  edit.clear_splits();
  edit.clear_added_attachments();
  edit.add_deleted_attachments(fileId);
  apply(edit);
  EXPECT_EQ(client.Get("/layers/0/features/1/attachments").At("attachmentInfos"), "[]");
}

TEST(EditJobs, PutTheirAnswerOrErrorIntoAResultFile) {
  ServedWells town;
  const HttpResult added = town.ResultOf(
      town.ApplyUpload("/layers/0", "json", Format(R"({"adds": [%s]})", Well("New")), {{"async", "true"}}));
  EXPECT_EQ(added.At("addResults/0/objectId"), "3") << added.body;
  const HttpResult deleted = town.ResultOf(
      town.client.Post("/layers/0/deleteFeatures", {{"where", "name = 'Deep'"}, {"async", "true"}, {"f", "json"}}));
  EXPECT_EQ(deleted.At("success"), "true") << deleted.body;
  // Each list starts with a delete that would succeed by itself. Row 1 is still there at the end,
  // so the later failure takes the delete back or keeps it from being saved.
  const std::pair<const char*, const char*> refusals[] = {
      {R"([{"id": 0, "deletes": [1]}, {"id": 9}])", "Parser error: The layer doesn't exist."},
      {R"([{"id": 0, "deletes": [1], "updates": [{"attributes": {"object_id": 99}}]}])", "does not exist"},
  };
  for (const auto& [edits, message] : refusals) {
    const HttpResult submitted = town.client.Post(
        "/applyEdits", {{"edits", edits}, {"rollbackOnFailure", "true"}, {"async", "true"}, {"f", "json"}});
    const HttpResult refused = town.ResultOf(submitted);
    EXPECT_THAT(refused.At("error"), HasSubstr(message)) << refused.body;
    // The status of the job must tell the same error as the result file, since a client may read
    // either of them.
    const HttpResult job = HttpClient().Get(submitted.At("statusUrl"), {{"f", "json"}});
    EXPECT_EQ(job.At("status"), "Failed") << job.body;
    EXPECT_EQ(job.At("error"), refused.At("error"));
  }
  EXPECT_EQ(town.Names(), "Old,New");
}

}  // namespace
}  // namespace kelvo::test
