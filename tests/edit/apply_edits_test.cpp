/*
 * Sends edits as JSON to a layer or to the whole service and checks how they are read, applied and
 * answered. A test builds a small geodatabase, puts a TestService over it and calls Ask with a
 * resource ("layers/0" for a layer, "" for the service), an operation and the input. It then
 * checks the answer and reads the tables directly, because without rollbackOnFailure one answer
 * can list saved and failed rows side by side. Wells starts with the rows "Old" (1) and "Deep"
 * (2), so the first row added gets 3, and a refused request must leave exactly "Old,Deep".
 */
#include "geodatabase/attachments.h"
#include "geodatabase/history.h"
#include "geometry/geometry.h"
#include "service/graphic_orvane.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST(LayerApplyEdits, AnswersItsListsInOrderBehindTheMomentOfTheRows) {
  Wells town(Registration::BranchVersioned);
  TestService service(town, {.webhookEvents = "rowsCreated"});
  const Answer answer =
      service.Ask("layers/0", "applyEdits", Format(R"({"adds": [%s], "returnEditMoment": true})", Well("New")));

  const String moment = answer.At("editMoment");
  // Opens the table one before the moment and at it: two rows first, then three. So the moment in
  // the answer is the very one under which the new row was stored.
  for (const int late : {0, 1}) {
    const ComPtr<ITable> then = OpenTableAt(town.wells, "", LeadingInteger(moment) - 1 + late);
    EXPECT_EQ(std::ssize(Rows(then, "name")), 2 + late);
  }
  // Compares the whole body as text, which fixes the order of its members and shows that a layer
  // answers with empty lists, unlike the service, which leaves them out.
  EXPECT_EQ(answer.body, Format(R"({"editMoment":%s,"addResults":[{"objectId":3,"globalId":"%s","success":true}],)"
                                R"("updateResults":[],"deleteResults":[]})",
                                moment, town.GlobalId(3)));
  EXPECT_EQ(JsonAt(answer.properties, "Content-Type"), "text/plain");
  // The webhook is queued once for the request and carries the same moment as the answer, so that
  // a listener can read the state it is told about.
  ASSERT_EQ(service.QueuedWebhooks().size(), 1u);
  EXPECT_EQ(JsonAt(service.QueuedWebhooks()[0], "events"), R"(["rowsCreated"])");
  EXPECT_EQ(JsonAt(service.QueuedWebhooks()[0], "editMoment"), moment);

  // The moment is told only on request; At gives "absent" for a member that is not there.
  EXPECT_EQ(service.Ask("layers/0", "applyEdits", R"({"deletes": "3"})").At("editMoment"), "absent");
}

TEST(LayerApplyEdits, WithoutRollbackEachRowHasItsOwnFate) {
  Wells town;
  TestService service(town);
  // Of the four adds the 7 is not an object and gets no result at all, so three results answer
  // four entries. Object 2 is both deleted and updated here, and its update fails. The names
  // OBJECT_ID and Depth find their fields in spite of their case.
  const Answer answer = service.Ask("layers/0", "applyEdits",
                                    Format(R"({"adds": [%s, 7, %s, %s], "deletes": [2],
      "updates": [{"attributes": {"object_id": 2, "depth": 1}}, {"attributes": {"OBJECT_ID": 1, "Depth": null}}]})",
                                           Well("A"), Well("Bad", -1), Well("B")));
  EXPECT_EQ(answer.At("addResults/*/success"), "true,false,true") << answer.body;
  EXPECT_EQ(answer.At("updateResults/*/success"), "false,true");
  EXPECT_EQ(answer.At("deleteResults/*/objectId"), "2");
  EXPECT_THAT(Rows(town.wells, "name, depth"), ElementsAre("Old|null", "A|1", "B|1"));
  // The update gave no geometry, so the shape stays where it was rather than becoming null.
  EXPECT_EQ(ShapeOf(ValueOf(town.wells, 1, "shape")).VertexAt(0).x, 3);
}

TEST(LayerApplyEdits, AFailedRowUndoesAllAndTheNextEditSavesNoneOfIt) {
  // Only the table without versions has to ask for rollback. Versioned tables undo everything
  // after a failure even where the request says false.
  const std::pair<Registration, const char*> cases[] = {{Registration::NotVersioned, "true"},
                                                        {Registration::Versioned, "false"},
                                                        {Registration::BranchVersioned, "false"}};
  for (const auto& [registration, rollback] : cases) {
    Wells town(registration);
    TestService service(town, {.webhookEvents = "rowsDeleted"});
    const Answer failed = service.Ask(
        "layers/0", "applyEdits",
        Format(R"({"deletes": "2", "adds": [%s, %s], "rollbackOnFailure": %s})", Well("A"), Well("Bad", -1), rollback));
    EXPECT_EQ(failed.status, 400) << failed.body;
    EXPECT_THAT(failed.At("error/details"), HasSubstr("depth"));

    // A later edit must start clean: if the failed one had left its deletion or "A" pending, this
    // save would bring them along, and the names would not be "Old,Deep,B".
    EXPECT_EQ(service.Ask("layers/0", "applyEdits", Format(R"({"adds": [%s]})", Well("B"))).status, 200);
    EXPECT_EQ(town.Names(), "Old,Deep,B");
    // The webhook listens for deletions only. The deletion of row 2 was undone, so it must not be
    // announced, neither then nor with the next edit.
    EXPECT_TRUE(service.QueuedWebhooks().empty());
  }
}

TEST(LayerApplyEdits, AFailureOfTheDatabaseIsNotTheClients) {
  Wells town;
  // The trigger calls a function that SQLite does not know, so an insert with valid values fails
  // inside the database. That must give 500, while a value out of range, which is the sender's
  // doing, gives 400.
  town.Sql("CREATE TRIGGER broken BEFORE INSERT ON wells BEGIN SELECT broken(); END");
  TestService service(town);
  for (const auto& [operation, key] : {std::pair("applyEdits", "adds"), {"addFeatures", "features"}}) {
    const Answer failed =
        service.Ask("layers/0", operation, Format(R"({"%s": [%s], "rollbackOnFailure": true})", key, Well("A")));
    EXPECT_EQ(failed.status, 500) << failed.body;
    EXPECT_THAT(failed.At("error/message"), HasSubstr("no such function"));
  }
}

TEST(LayerApplyEdits, AJobWithoutRoomForItsResultsSaysThatTheEditsWereSaved) {
  Wells town;
  TestService service(town);
  service.Service().inProcess = true;
  // The output directory lies below the database, which is a file.
  service.Service().map.outputDirectory = town.Path() + "/";  // No folder can be made there.
  const Answer answer = service.Ask("layers/0", "applyEdits", Format(R"({"adds": [%s]})", Well("New")));
  EXPECT_EQ(answer.status, 500);
  // The results are written after the edits are saved, so a failure there cannot undo them. The
  // message has to say so, or the sender would repeat the request and add the row twice.
  EXPECT_THAT(answer.At("error/message"), HasSubstr("The edits were saved"));
  EXPECT_EQ(town.Names(), "Old,Deep,New");
}

TEST(LayerApplyEdits, ReadsValuesInTheFormOfTheirField) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes")
                                     .Date("seen")
                                     .Add("day", FieldType::DateOnly)
                                     .Add("hour", FieldType::TimeOnly)
                                     .Add("stamp", FieldType::TimestampOffset)
                                     .Add("scan", FieldType::Blob));
  TestService service(data);
  // Each feature also has a geometry that is none, for a table without shapes. It must not make
  // the row fail, and neither must the unknown attribute below.
  const auto add = [&](const char* attributes) {
    return service.Ask("layers/0", "applyEdits",
                       Format(R"({"adds": [{"attributes": {%s}, "geometry": 1}]})", attributes));
  };
  const Answer added = add(R"("seen": 1588340700000, "day": "2020-05-01", "hour": "13:45:00",
                              "stamp": "2020-05-01T13:45:00+02:00", "scan": "aGk=", "unknown": 1)");
  EXPECT_EQ(added.At("addResults/0/success"), "true") << added.body;
  // Dates in bare digits such as "20200501" are refused here, although an append of a file accepts
  // them. An empty text is no timestamp either, and is not read as null.
  for (const char* misfit : {R"("day": "1.5.2020")", R"("stamp": "")", R"("scan": "*")", R"("seen": "20200501")",
                             R"("day": "20200501")", R"("hour": "1345")"}) {
    EXPECT_EQ(add(misfit).At("addResults/0/success"), "false") << misfit;
  }
  // 1588340700000 ms is 13:45 UTC on 1 May 2020. The last six characters of the stamp show that
  // its offset is stored as given rather than converted to UTC, and "aGk=" is Base64 for "hi".
  EXPECT_THAT(data.Sql("SELECT seen, day, substr(hour, 1, 8), substr(stamp, 12, 5), substr(stamp, -6), CAST(scan AS "
                       "TEXT) FROM notes"),
              ElementsAre("2020-05-01T13:45:00.000Z|2020-05-01|13:45:00|13:45|+02:00|hi"));
}

TEST(LayerApplyEdits, ShapesWithoutReferenceAreInThatOfTheFirstThatHasOne) {
  Wells town;
  TestService service(town);
  // The first shape names no reference and takes 4326 from the second, the first that has one, so
  // its 1 is a degree: 111319.49 m. The third keeps its own 3857, and its 3 stays 3.
  service.Ask("layers/0", "applyEdits", R"({"adds": [{"geometry": {"type": "Point", "coordinates": [1, 0]}},
      {"geometry": {"type": "Point", "coordinates": [2, 0], "spatialReference": 4326}},
      {"geometry": {"type": "Point", "coordinates": [3, 0], "spatialReference": 3857}}]})");
  EXPECT_NEAR(ShapeOf(ValueOf(town.wells, 3, "shape")).VertexAt(0).x, 111319.49, 0.01);
  EXPECT_EQ(ShapeOf(ValueOf(town.wells, 5, "shape")).VertexAt(0).x, 3);
  // The mixture is only worth a warning, and one for the request, not one for each feature.
  EXPECT_EQ(std::ranges::count(service.log.Texts(5), "More than one Spatial References detected in features."), 1);
}

TEST(LayerApplyEdits, ShiftsShapesByTheDatumTransformationOrSavesNothing) {
  TestGeodatabase data;
  const auto marks = data.Create(Class("marks").Points(4326));
  TestService service(data);
  const auto add = [&](int transformation) {
    return service.Ask("layers/0", "applyEdits",
                       Format(R"({"datumTransformation": %d, "rollbackOnFailure": true,
        "adds": [{"geometry": {"type": "Point", "coordinates": [10, 53], "spatialReference": 4230}}]})",
                              transformation));
  };
  // The shapes come in reference 4230. The first transformation starts from that reference and the
  // second from another, so only the first can be applied.
  constexpr int kFromEuropean = 1133, kFromAmerican = 1173;
  EXPECT_THAT(add(kFromAmerican).Error(), HasSubstr("Invalid Datum Transformation"));
  // Object id 1 shows that the refused request before it has stored nothing. The shift then moves
  // the longitude from 10 to about 9.9988; without a transformation it would have stayed at 10.
  ASSERT_EQ(add(kFromEuropean).At("addResults/0/objectId"), "1");
  EXPECT_NEAR(ShapeOf(ValueOf(marks, 1, "shape")).VertexAt(0).x, 9.9988, 0.0001);
}

TEST(ApplyEdits, DatesInAnUnknownZoneComeOnlyFromClientsThatSayTheyKnow) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Date("seen"));
  TestService service(data, {.map = R"({"timeZone": "unknown", "tables": [{"id": 0, "source": "notes"}]})"});
  const String rows = R"([{"attributes": {"seen": 0}}])";
  // The same row in the three shapes of request that can carry it, since each has its own way of
  // reading its input.
  const std::tuple<const char*, const char*, String> requests[] = {
      {"layers/0", "applyEdits", Format(R"("adds": %s)", rows)},
      {"layers/0", "addFeatures", Format(R"("features": %s)", rows)},
      {"", "applyEdits", Format(R"("edits": [{"id": 0, "adds": %s}])", rows)},
  };
  for (const auto& [resource, operation, input] : requests) {
    const Answer refused = service.Ask(resource, operation, "{" + input + "}");
    EXPECT_EQ(refused.status, 400);
    EXPECT_THAT(refused.Error(), HasSubstr("timeReferenceUnknownClient = false is invalid"));
    service.Ask(resource, operation, Format(R"({%s, "timeReferenceUnknownClient": true})", input));
  }
  // Each request was sent twice, once without the consent and once with it. Three rows and not six
  // show that the refusals saved nothing; 0 is the first moment of 1970.
  EXPECT_THAT(data.Sql("SELECT seen, count(*) FROM notes GROUP BY seen"), ElementsAre("1970-01-01T00:00:00.000Z|3"));
}

TEST(LayerApplyEdits, EditsRowsAndTheirAttachmentsByGlobalId) {
  Wells town;
  town.EnableAttachments(town.wells);
  TestService service(town);
  constexpr char kWell[] = "{AAAAAAAA-0000-4000-8000-000000000001}", kFile[] = "{AAAAAAAA-0000-4000-8000-000000000002}";
  const String attachments = Format(R"("attachments": {"adds": [{"globalId": "%s", "parentGlobalId": "%s",
      "name": "a.txt", "contentType": "text/plain", "data": "aGk="}]})",
                                    kFile, kWell);
  // Attachments refer to their row by global id, so they are refused as long as useGlobalIds is
  // not set.
  EXPECT_EQ(service.Ask("layers/0", "applyEdits", "{" + attachments + "}").Error(),
            "Invalid value for parameter: attachments.");

  // The attachment names as its parent a well that is only added by this same request. It can
  // succeed only if the rows are stored before their attachments, and if the well keeps the global
  // id it was given.
  const Answer answer = service.Ask("layers/0", "applyEdits",
                                    Format(R"({"useGlobalIds": true, "deletes": ["%s"], %s,
      "adds": [{"attributes": {"name": "New", "global_id": "%s"}}]})",
                                           town.GlobalId(2), attachments, kWell));
  EXPECT_EQ(answer.At("attachments"), Format(R"({"addResults":[{"objectId":1,"globalId":"%s","success":true}],)"
                                             R"("deleteResults":[],"updateResults":[]})",
                                             kFile))
      << answer.body;
  EXPECT_EQ(town.Names(), "Old,New");
  EXPECT_EQ(town.GlobalId(3), kWell);

  const String removal = Format(R"({"useGlobalIds": true, "attachments": {"deletes": ["%s"]}})", kFile);
  // The first is the id of a row rather than of an attachment, and the second is no global id at
  // all. With rollback each fails the whole request.
  for (const String& astray : {Format("\"%s\"", kWell), String("5")}) {
    const String input =
        Format(R"({"useGlobalIds": true, "rollbackOnFailure": true, "attachments": {"deletes": [%s]}})", astray);
    EXPECT_EQ(service.Ask("layers/0", "applyEdits", input).status, 400) << astray;
  }
  // Deleting attachments needs more than the capability to create. The last line deletes the file
  // successfully, which also shows that the refusals before it left it in place.
  TestService onlyCreating(town, {.capabilities = "Create,Editing"});
  EXPECT_THAT(onlyCreating.Ask("layers/0", "applyEdits", removal).body, HasSubstr("Unsupported request name."));
  EXPECT_EQ(service.Ask("layers/0", "applyEdits", removal).At("attachments/deleteResults/*/globalId"), kFile);
}

TEST(LayerApplyEdits, AnAttachmentThatFailsAloneSaysWhy) {
  Wells town;
  town.EnableAttachments(town.wells);
  TestService service(town);
  // `id` is the last digit of the attachment's global id and `content` the way its data is given.
  // The requests go without rollback, so a failure shows in the result of the single attachment.
  const auto add = [&](int id, const char* content) {
    const String input = Format(R"({"useGlobalIds": true, "attachments": {"adds": [{"parentGlobalId": "%s",
        "globalId": "{AAAAAAAA-0000-4000-8000-00000000000%d}", %s}]}})",
                                town.GlobalId(1), id, content);
    return service.Ask("layers/0", "applyEdits", input).At("attachments/addResults/0");
  };
  EXPECT_THAT(add(1, R"("data": "aGk=")"), HasSubstr(R"("success":true)"));
  // The same global id a second time: the error of the database is passed on in its own words. The
  // number 2 can be tried twice below because its first attempt stores nothing.
  EXPECT_THAT(add(1, R"("data": "aGk=")"), HasSubstr("UNIQUE constraint failed: wells_attachments.global_id"));
  EXPECT_THAT(add(2, R"("data": "?")"), HasSubstr("could not be added. The attachment's data is not Base64."));
  EXPECT_THAT(add(2, R"("uploadId": "gone")"), HasSubstr("There is no uploaded item 'gone'."));
}

TEST(LayerApplyEdits, WithoutRollbackAFailedOperationShowsAsAnErrorBesideTheOthers) {
  Wells town;
  // Attachments are not enabled for this table, so the adding of attachments fails as a whole. The
  // deletion in the same request is still carried out, and the error stands in the place of the
  // result.
  const Answer answer = TestService(town).Ask(
      "layers/0", "applyEdits",
      Format(R"({"useGlobalIds": true, "deletes": ["%s"], "attachments": {"adds": [{}]}})", town.GlobalId(2)));
  EXPECT_EQ(answer.At("attachments/addResults/0/error/message"), "Error in addResults operation.") << answer.body;
  EXPECT_EQ(town.Names(), "Old");
}

TEST(ApplyEdits, AViewIsPassedOverOrFailsTheRequest) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("notes", "note TEXT") + R"(;
      CREATE VIEW seen AS SELECT * FROM notes;
      INSERT INTO gpkg_contents(table_name, data_type) VALUES('seen', 'attributes');)");
  // The service has a table as 0 and a view as 1, so that one request can mix a target that takes
  // edits with one that does not.
  TestService service(
      data, {.map = R"({"name": "Town", "tables": [{"id": 0, "source": "notes"}, {"id": 1, "source": "seen"}]})"});
  constexpr char kEdits[] =
      R"("edits": [{"id": 0, "adds": [{"attributes": {"note": "a"}}]}, {"id": 1, "deletes": [1]}])";
  EXPECT_EQ(service.Ask("layers/1", "applyEdits", R"({"deletes": "1"})").Error(), "Layer or table not editable.");
  // With rollback the view fails the whole request, including the valid add for the table.
  EXPECT_THAT(service.Ask("", "applyEdits", Format(R"({%s, "rollbackOnFailure": true})", kEdits)).Error(),
              HasSubstr("seen is not editable."));
  // Without rollback the view's entry is answered by its bare id, and the other entry is saved.
  // Object id 1 and the single row below show that the failed request before left nothing behind.
  EXPECT_EQ(service.Ask("", "applyEdits", Format("{%s}", kEdits)).body,
            R"([{"id":0,"addResults":[{"objectId":1,"success":true}]},{"id":1}])");
  EXPECT_THAT(data.Sql("SELECT note FROM notes"), ElementsAre("a"));
}

TEST(ApplyEdits, RefusalsChangeNothing) {
  Wells town;
  // A fourth target, published as layer 3. It is versioned and cannot be edited by global ids,
  // unlike the wells, and several cases need one of these differences.
  town.Create(Class("plans").Text("name").History(Registration::Versioned));
  TestService service(town);
  const String add = Format(R"("adds": [%s])", Well("New"));
  const String guid = town.GlobalId(1);
  // Wherever the fault allows it, `input` also holds a valid edit, an add of "New" or the deletion
  // of object 2, so that a partly applied request would change the names. `text` is looked for in
  // the whole body, since some of the messages stand in the details. The braces around the input
  // are added by the loop.
  const struct {
    const char* resource;
    String input;
    int32_t status;
    const char* text;
  } cases[] = {
      {"layers/0", R"("deletes": "")", 500, "No edits ('adds', 'updates', 'deletes', 'attachment edits', or"},
      {"layers/0", R"("deletes": "2", "adds": "[{\"attributes\": {")", 400, "Invalid value for parameter: adds."},
      {"layers/9", add, 400, "Invalid Layer or Table ID: 9."},
      {"layers/0", Format(R"(%s, "deletes": "1,2,%s")", add, guid), 400, "cannot have objectIds and globalIds."},
      {"layers/0", R"("deletes": "1", "useGlobalIds": true)", 400,
       "deletes with OIDS is not supported with useGlobalId."},
      {"layers/0", Format(R"("deletes": "%s")", guid), 400, "not supported when useGlobalIds is false."},
      {"layers/0", R"("deletes": [1, {"objectId": 2}])", 400, "An id must be a whole number or a text."},
      {"layers/0", R"("adds": [], "Deletes": "2")", 400, "The name 'Deletes' is misspelt: 'deletes' is known."},
      {"", R"("edits": [{"id": 0, "Deletes": [2]}])", 400, "The name 'Deletes' is misspelt"},
      {"layers/3", add + R"(, "useGlobalIds": true)", 400, "the layer does not support applyEdits with globalId."},
      {"layers/0", add + R"(, "useGlobalIds": true, "useObjectIdsForAdds": true)", 400, "object id reservation."},
      {"layers/0", R"("editsUploadId": "x")", 400, "Invalid 'editsUploadFormat' parameter."},
      {"layers/0", R"("editsUploadId": "x", "editsUploadFormat": "json")", 400, "Failed to parse uploadID: x into"},
      {"layers/0", R"("editsUploadId": "x", "editsUploadFormat": "pbf")", 400, "Failed to load PBF uploadID: x"},
      {"layers/0", R"("editsUploadId": "x", "editsUploadFormat": "pbf", "deletes": "2")", 400, "not in both"},
      {"", Format(R"("editsUploadId": "x", "editsUploadFormat": "json", "edits": [{"id": 0, %s}])", add), 400,
       "not in both"},
      {"layers/0", Format(R"("deletes": "2", "adds": [%s, {"geometry": null}])", Well("New")), 400,
       "not a JSON object"},
      {"layers/0", R"("deletes": "2", "updates": [{"attributes": {"object_id": 1}, "geometry": {"type": "Point"}}])",
       400, "not valid for feature with ObjectId: 1."},
      {"layers/0", R"("deletes": "2", "adds": [{"attributes": [{"name": "New"}]}])", 400, "not a JSON object"},
      {"layers/0", R"("deletes": "2", "adds": [{"name": "New"}])", 400, "A feature has its values in"},
      {"layers/0", R"("attachments": {"adds": {"name": "a.txt"}}, "useGlobalIds": true)", 400,
       "Invalid value for parameter: adds."},
      {"layers/3", add + R"(, "gdbVersion": "nobody.none")", 400, "nobody.none"},
      {"layers/0", R"("attachments": {"adds": [{}]}, "useGlobalIds": true, "rollbackOnFailure": true)", 400,
       "does not support Attachments."},
      {"", "", 500, "Unable to perform applyEdits operation."},
      {"", Format(R"("edits": [{"id": 0, %s}, {"id": 7}])", add), 400, "Parser error: The layer doesn't exist."},
      {"", Format(R"("edits": [{"id": 0, %s}, {"id": 3, %s}])", add, add), 500,
       "Cannot edit versioned and non-versioned data in one operation."},
      {"", R"("edits": [{"id": 3}], "useGlobalIds": true)", 400,
       "supportsApplyEditsWithGlobalIds is false for layer plans (with id: 3)."},
      {"", Format(R"("edits": [{"id": 0, %s}], "returnServiceEditsOption": "originalAndCurrentFeatures")", add), 500,
       "Combination of parameters rollbackOnFailure = false &"},
      {"", Format(R"("edits": [{"id": 0, %s, "combineGroupedObjects": [{}]}])", add), 400, "needs globalIds"},
      {"",
       Format(R"("edits": [{"id": 0, %s}, {"id": 1, "updates": [{"attributes": {"object_id": 9}}]}],
                     "rollbackOnFailure": true)",
              add),
       400, "details"},
  };
  // All cases share one town, so each also relies on the ones before having changed nothing. The
  // input is printed on failure to tell which case it was.
  for (const auto& [resource, input, status, text] : cases) {
    const Answer answer = service.Ask(resource, "applyEdits", "{" + input + "}");
    EXPECT_EQ(answer.status, status) << input << answer.body;
    EXPECT_THAT(answer.body, HasSubstr(text)) << input;
    EXPECT_EQ(town.Names(), "Old,Deep") << input;
  }
}

TEST(ApplyEdits, EachKindOfEditNeedsItsCapabilityUnlessTheOwnerAsks) {
  // Each edit changes the list of names when it is applied, so comparing the names is enough to
  // see whether it went through.
  const std::pair<const char*, String> edits[] = {
      {"Create", Format(R"({"adds": [%s]})", Well("New"))},
      {"Update", R"({"updates": [{"attributes": {"object_id": 1, "name": "Changed"}}]})"},
      {"Delete", R"({"deletes": "2"})"},
  };
  for (const auto& [granted, unused] : edits) {
    Wells town;
    TestService service(town, {.capabilities = String("Editing,") + granted});
    for (const auto& [needed, input] : edits) {
      const String before = town.Names();
      // The string_view makes this a comparison of characters; two plain char pointers would be
      // compared by address.
      const bool allowed = std::string_view(needed) == granted;
      // With Editing but not the right kind the request is taken up and then fails with 500.
      // Without Editing, as at the end of this test, it is turned away with 403.
      EXPECT_EQ(service.Ask("layers/0", "applyEdits", input).status, allowed ? 200 : 500) << granted << input;
      EXPECT_EQ(town.Names() != before, allowed) << granted << input;
    }
    // The owner needs none of the three capabilities. In the round for Delete, object 2 is already
    // gone when the owner deletes it again, and the request still answers 200, because a single
    // failed row does not fail a request without rollback.
    service.caller = {.user = "ann", .isOwner = true};
    for (const auto& [needed, input] : edits) EXPECT_EQ(service.Ask("layers/0", "applyEdits", input).status, 200);
  }
  Wells town;
  EXPECT_EQ(TestService(town, {.capabilities = "Query"}).Ask("layers/0", "applyEdits", edits[0].second).status, 403);
}

TEST(ServiceApplyEdits, AnswersAnObjectForEachEntryWithoutEmptyLists) {
  Wells town;
  TestService service(town);
  // The 5 is no edit of a layer and gets no entry in the answer, while layer 1, whose list is
  // empty, is answered by its id alone.
  const Answer answer = service.Ask(
      "", "applyEdits", Format(R"({"edits": [{"id": 0, "adds": [%s]}, 5, {"id": 1, "updates": []}]})", Well("New")));
  EXPECT_EQ(answer.body, Format(R"([{"id":0,"addResults":[{"objectId":3,"globalId":"%s","success":true}]},{"id":1}])",
                                town.GlobalId(3)));
}

TEST(ServiceApplyEdits, TellsTheRowsThatWentWithADeletedOneAsFarAsTheLimitGoes) {
  constexpr char kDelete[] = R"({"edits": [{"id": 0, "deletes": [1]}], "rollbackOnFailure": true,
                                 "returnServiceEditsOption": "originalAndCurrentFeatures"})";
  Wells town(Registration::BranchVersioned);
  // Only well 1 is deleted, but its visit "dry" goes with it. The answer therefore has an item for
  // layer 1 too, with the deleted row but without deleteResults, because nothing was asked of that
  // layer.
  const Answer whole = TestService(town).Ask("", "applyEdits", kDelete);
  EXPECT_EQ(whole.At("items/*/id"), "0,1") << whole.body;
  EXPECT_EQ(whole.At("items/0/editedFeatures/deletes/*/attributes/name"), "Old");
  EXPECT_EQ(whole.At("items/1/editedFeatures/deletes/*/attributes/note"), "dry");
  EXPECT_EQ(whole.At("items/1/deleteResults"), "absent");

  Wells other(Registration::BranchVersioned);
  // Two rows went and the limit is 1, so the rows are left out altogether instead of being listed
  // in part, and the answer says why. The deletion itself is saved all the same.
  const Answer cut = TestService(other, {.map = R"({"name": "Town", "maxRecordCount": 1,
      "layers": [{"id": 0, "source": "wells"}], "tables": [{"id": 1, "source": "visits"}]})"})
                         .Ask("", "applyEdits", kDelete);
  EXPECT_EQ(cut.At("items/0/exceededTransferLimit"), "true") << cut.body;
  EXPECT_THAT(cut.body, ::testing::Not(HasSubstr("editedFeatures")));
  EXPECT_EQ(other.Names(), "Deep");
}

TEST(ServiceApplyEdits, SplitsAllOrNone) {
  TestGeodatabase data;
  const auto plots = data.Create(Class("plots").Polygons());
  Insert(plots, {{"shape", Box(0, 0, 10, 10)}});
  TestService service(data);
  TestService withoutDelete(data, {.capabilities = "Query,Create,Update"});
  // Cuts each object with the vertical line x = 4 from -1 to 11, which overshoots the box from 0
  // to 10 at both ends and so divides it completely.
  const auto split = [&](std::vector<int64_t> ids, bool rollback, TestService& asked) {
    std::vector<String> splits;
    for (const int64_t id : ids) {
      splits.push_back(
          Format(R"({"objectId": %d, "geometry": {"type": "LineString", "coordinates": [[4, -1], [4, 11]]}})", id));
    }
    return asked.Ask("", "applyEdits",
                     Format(R"({"edits": [{"id": 0, "splits": [%s]}], "rollbackOnFailure": %s})", Join(splits, ","),
                            rollback ? "true" : "false"));
  };
  // Splits are accepted only with rollbackOnFailure, and they need more than the capabilities to
  // create and update.
  EXPECT_THAT(split({1}, false, service).body, HasSubstr("Split operation requires"));
  EXPECT_THAT(split({1}, true, withoutDelete).body, HasSubstr("Insufficient capabilities for splits."));
  // The second is 1 in 32 bits.
  EXPECT_THAT(split({1, 4294967297}, true, service).body, HasSubstr("\"Object 4294967297 does not exist"));
  // Object 1 came first in the list and could have been cut. That it is still the only row shows
  // that the failure of the second object undid the split of the first.
  EXPECT_THAT(Rows(plots, "object_id"), ElementsAre("1"));
  // The original row keeps its id 1 for one of the parts, and the other part becomes a new row, 2.
  EXPECT_EQ(split({1}, true, service).body, R"([{"id":0,"splitResults":[{"objectId":1,"results":[1,2]}]}])");
  // Now both lie beside the line.
  const Answer beside = split({2, 1}, true, service);
  EXPECT_EQ(beside.status, 400);
  // Object 2 comes first in the request, and the message names the first object that fails.
  EXPECT_EQ(beside.Error(), "Object 2: The cutter does not divide the geometry.");
  // With inSR the line is in degrees: 7e-5 times 111319.49 m is about 7.8 m, which crosses object
  // 1, now the part between 4 and 10. Read in the units of the layer it would lie close to 0 and
  // divide nothing.
  EXPECT_EQ(service
                .Ask("", "applyEdits", R"({"rollbackOnFailure": true, "inSR": 4326, "edits": [{"id": 0, "splits": [
                    {"objectId": 1, "geometry": {"type": "LineString", "coordinates": [[7e-5, -1], [7e-5, 1]]}}]}]})")
                .status,
            200);
}

}  // namespace
}  // namespace kelvo::test
