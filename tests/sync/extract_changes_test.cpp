/*
 * Tests what extractChanges answers for a span of moments: which rows were added, updated or
 * deleted, what their attachments held, and when a client is refused. A test takes a moment from
 * the geodatabase, edits tables directly or through the service, and passes that moment back as
 * serverGens or layerServerGens. AskIds reads object ids straight from the answer, while AskRows
 * gets a status address, runs the job and reads the document that it made. The order of edits and
 * GetMoment calls decides what falls within the span, so moving a line changes the expected ids.
 */
#include <thread>

#include "base/served_file.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "host/jobs.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// The members are pasted in after returnIdsOnly, so a case may name that member again. The table
// of refusals does so and expects the later value, false, to count.
Answer AskIds(OfflineService& service, const String& members) {
  return service.Ask("", "extractChanges", Format(R"({"returnIdsOnly": true, %s})", members));
}

// The job's last status, and the document that it names.
std::pair<Answer, Answer> AskRows(OfflineService& service, const String& members) {
  // Without returnIdsOnly the answer is only the address of a job. RunJobs has to come before the
  // status is asked, since the check below accepts nothing but Completed.
  const String statusUrl = service.Ask("", "extractChanges", Format("{%s}", members)).At("statusUrl");
  RunJobs(service.Host(), 0);
  const Answer status = service.Ask(statusUrl.substr(statusUrl.find("jobs/")));
  // Throws instead of asserting, because the fatal assertions of GoogleTest need a function that
  // returns void.
  if (status.At("status") != "Completed") throw std::runtime_error(status.body);
  return {status, service.DocumentAt(service.FileAt(status.At("resultUrl")))};
}

// Between the two moments row 5 is added, row 1 updated and row 2 deleted. Row 4 gets its new
// shape only after the second, so it must be missing from the first answer and stand alone in the
// next.
TEST(ExtractChanges, NamesExactlyTheRowsThatChangedBetweenTwoMoments) {
  for (const Registration history : {Registration::ArchivingOnly, Registration::BranchVersioned}) {
    WellField data(history);
    OfflineService service(data, {}, "Query");
    const Moment from = data->GetMoment();
    data.AddWell("New", 5, 1, 2, "ada");
    Update(data.wells, 1, {{"a", 7}});
    Delete(data.wells, 2);
    const Moment to = data->GetMoment();
    Update(data.wells, 4, {{"shape", Point(9, 9)}});

    // The table calls the field a and the request A, so names must match without regard to case.
    // fieldUpdates lists the updated rows in which a compared field changed: [1] for the new value
    // of a, but [] for row 4, where only the shape changed.
    const String options = R"("layers": [0], "returnHasGeometryUpdates": true, "fieldsToCompare": {"fields": ["A"]})";
    EXPECT_EQ(AskIds(service, Format(R"(%s, "serverGens": "%d,%d")", options, from, to)).body,
              Format(R"({"layerServerGens":[{"id":0,"serverGen":%d}],"edits":[{"id":0,"objectIds":)"
                     R"({"adds":[5],"updates":[1],"deletes":[2]},"hasGeometryUpdates":false,"fieldUpdates":[1]}]})",
                     to));
    const auto since = [&](const String& generation) {
      return AskIds(service, Format(R"(%s, "layerServerGens": [{"id": 0, "serverGen": %s}])", options, generation));
    };
    const Answer rest = since(std::to_string(to));
    EXPECT_EQ(rest.At("edits/0"), R"({"id":0,"objectIds":{"adds":[],"updates":[4],"deletes":[]},)"
                                  R"("hasGeometryUpdates":true,"fieldUpdates":[]})");
    // An upper bound in the future must not become a generation: the next edit would lie before it.
    const Answer ahead = AskIds(service, Format(R"("serverGens": [%d, %d])", to, to * 2));
    EXPECT_EQ(ahead.At("edits/*/id"), "0,1,3");
    // If the present moment were 1000, the bound asked for above would be 2000. A delete at 1005
    // is found from 1000 but would be missed from 2000.
    Delete(data.wells, 4);
    EXPECT_EQ(since(ahead.At("layerServerGens/0/serverGen")).At("edits/0/objectIds/deletes"), "[4]");
  }
}

TEST(ExtractChanges, GoesOnFromTheGenerationsThatTheServiceTells) {
  WellField data(Registration::NotVersioned);
  data.Create(Class("empty").Text("name").History(Registration::ArchivingOnly));
  for (const char* table : {"wells", "trees", "visits"}) MakeHistory(data.Get(), table, Registration::ArchivingOnly);
  OfflineService service(data, {}, "Query", R"({"layers": [{"id": 0, "source": "wells"}, {"id": 1, "source": "trees"}],
      "tables": [{"id": 2, "source": "visits"}, {"id": 3, "source": "empty"}]})");
  // The list is pasted unchanged into the next request, so the service must be able to read the
  // form in which it tells generations.
  const String generations = service.Ask("", "", R"({"returnUpdates": true})").At("changeTrackingInfo/layerServerGens");
  Insert(data.trees, {{"name", "Elm"}});
  Update(data.visits, 1, {{"note", "twice"}});
  // A field that one of the layers has.
  const Answer answer = AskIds(service, Format(R"("layers": "0,1,2,3", "layerServerGens": %s,
      "fieldsToCompare": {"fields": ["note"]})",
                                               generations));
  // The lists follow the order wells, trees, visits, empty: the new tree is row 2 of layer 1, the
  // changed visit row 1 of layer 2. Layers without the field note give an empty fieldUpdates
  // instead of an error.
  EXPECT_EQ(answer.At("edits/*/objectIds/adds"), "[],[2],[],[]") << answer.body;
  EXPECT_EQ(answer.At("edits/*/fieldUpdates"), "[],[],[1],[]") << answer.body;
}

// The sleep keeps insert and commit at least 20 ms apart, so a moment taken at one differs from a
// moment taken at the other. The query yields 1 only if the last moment recorded for the
// geodatabase has reached the latest edit recorded for a class.
TEST(ExtractChanges, NoEditSharesTheMomentThatWasToldOfALongOneBefore) {
  WellField data;
  EditGuard edit(data.Get());
  edit.Start();
  Insert(data.trees, {{"name", "Elm"}});
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  edit.Commit();
  EXPECT_THAT(data.Sql("SELECT max(last_edit) <= last_moment FROM kelvo_class_state, kelvo_geodatabase"),
              testing::ElementsAre("1"));
}

TEST(ExtractChanges, RefusesWhatItCannotTellAndNeverCallsItNoChanges) {
  const WellField data;
  const Moment now = data->GetMoment();
  // In members, %1 stands for the present moment. If that is 1700, [%1000] becomes [1700000],
  // which lies in the future, and [%1, 5] becomes [1700, 5], which ends before it starts. The
  // message needs to be only a part of the error.
  const struct {
    const char* members;
    int32_t status;
    const char* message;
  } cases[] = {
      {R"("serverGens": [0])", 400, "The history of layer 0 begins with"},
      {R"("serverGens": [1000])", 400, "The history of layer 0 begins with"},
      {R"("serverGens": [%1000])", 400, "lies in the future"},
      {R"("serverGens": [%1, 5])", 400, "The first moment lies after the second."},
      {R"("serverGens": "%1,now")", 400, "Failed to read moments from 'serverGens' parameter."},
      {R"("serverGens": [1, 2, 3])", 400, "Invalid 'serverGens' parameter."},
      {R"("serverGens": [1], "layerServerGens": [])", 400, "cannot include both"},
      {R"("serverGens": [])", 400, "The 'layers' field is required"},
      {R"("layers": [0])", 400, "The 'layerServerGens' field is required"},
      {R"("layers": [0], "layerServerGens": [{"id": 0}])", 400, "layerServerGens"},
      {R"("layers": [0], "layerServerGens": [{"id": 1, "serverGen": %1}])", 500,
       "layer 1 that is not in the layer list"},
      {R"("layers": [0, 1], "layerServerGens": [{"id": 0, "serverGen": %1}])", 500, "not specified for layer 1 ."},
      {R"("serverGens": [%1], "returnExtentOnly": true)", 400, "Only 'returnExtentOnly=false'"},
      {R"("serverGens": [%1], "geometry": "0,0,2,2")", 400, "'geometry' is not supported"},
      {R"("serverGens": [%1], "layerQueries": {"0": {"where": "a = 1"}})", 400, "'layerQueries' is not supported"},
      {R"("serverGens": [%1], "returnUpdates": false, "fieldsToCompare": {})", 400, "is incompatible"},
      {R"("serverGens": [%1], "layers": [0], "fieldsToCompare": {"fields": ["secret"]})", 400, "'secret'"},
      {R"("serverGens": [%1], "layers": [0], "fieldsToCompare": {"fields": {"a": 1}})", 400, "fields"},
      {R"("serverGens": [%1], "returnIdsOnly": false, "async": false)", 400, "only supported with returnIdsOnly=true"},
  };
  OfflineService service(data);
  for (const auto& [members, status, message] : cases) {
    const Answer answer = AskIds(service, Replace(members, "%1", std::to_string(now)));
    EXPECT_EQ(answer.status, status) << members;
    EXPECT_THAT(answer.Error(), HasSubstr(message)) << members;
  }
  const WellField traditional(Registration::VersionedWithArchiving);
  OfflineService other(traditional);
  EXPECT_THAT(AskIds(other, Format(R"("serverGens": [%d])", traditional->GetMoment())).Error(),
              HasSubstr("only supported for branched versioned or non-versioned archive enabled tables"));
}

TEST(ExtractChanges, RefusesClientsThatKnowMoreThanTheBackupThatWasPutBack) {
  WellField data;
  OfflineService service(data);
  const auto since = [&](const Answer& answer) {
    return AskIds(service, Format(R"("layers": [0], "layerServerGens": %s)", answer.At("layerServerGens")));
  };
  const String lasting = R"("syncModel": "none", "dataFormat": "json", "replicaOptions": {"returnDurableUrl": true})";
  // Asked before the backup is made, so this generation belongs to the past that the file and its
  // backup share, and it must stay usable after the backup is put back.
  const Answer start = AskIds(service, Format(R"("layers": [0], "serverGens": [%d])", data->GetMoment()));
  const path backup = data.Folder() / "backup.gpkg";
  data.Sql("VACUUM INTO " + QuoteText(backup.native()));
  service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "1"})");
  const Answer later = since(start);
  EXPECT_EQ(later.At("edits/0/objectIds/deletes"), "[1]");
  // Row 1 is gone by now, so the lasting file is made without Near. The end of the test expects
  // Near again, which a file kept from before the swap would not have.
  EXPECT_THAT(service.BytesAt(service.FileOf(service.CreateReplica(lasting))), Not(HasSubstr("Near")));

  rename(backup, data.Path());
  LookAtServedFiles();
  // Others may edit the file before the service opens it.
  data.Sql("UPDATE wells SET a = 9 WHERE name = 'Other'");
  const Answer again = since(start);
  EXPECT_EQ(again.At("edits/0/objectIds"), R"({"adds":[],"updates":[2],"deletes":[]})");
  // The second round follows a new edit, which moves the geodatabase on but must not make a
  // generation from the lost past acceptable again.
  for (int times = 0; times < 2; ++times) {
    const Answer refused = since(later);
    EXPECT_EQ(refused.status, 400);
    EXPECT_THAT(refused.body, HasSubstr("replaced by a backup"));
    service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "2"})");
  }
  EXPECT_EQ(since(again).At("edits/0/objectIds/deletes"), "[2]");
  EXPECT_THAT(service.BytesAt(service.FileOf(service.CreateReplica(lasting))), HasSubstr("Near"));
}

// No file is replaced here; only the link leads elsewhere. The backup was taken before row 1 was
// deleted, so it lacks an edit that the client's moment covers. The same moment is accepted while
// the link still leads to the edited file.
TEST(ExtractChanges, RefusesThemAlsoWhenALinkWasTurnedToTheBackup) {
  WellField data;
  const path backup = data.Folder() / "backup.gpkg", link = data.Folder() / "link.gpkg";
  data.Sql("VACUUM INTO " + QuoteText(backup.native()));
  create_symlink(path(data.Path()), link);
  TestService service(link);
  Delete(data.wells, 1);
  const String since = Format(
      R"({"layers": [0], "returnIdsOnly": true, "layerServerGens": [{"id": 0, "serverGen": %d}]})", data->GetMoment());
  EXPECT_EQ(service.Ask("", "extractChanges", since).status, 200);
  remove(link);
  create_symlink(backup, link);
  EXPECT_THAT(service.Ask("", "extractChanges", since).body, HasSubstr("replaced by a backup"));
}

TEST(ExtractChanges, GivesRowsAndAttachmentsAsTheyWereAtTheSecondMoment) {
  WellField data;
  OfflineService service(data);
  const String deleted = Rows(data.wells, "global_id")[1];
  const Moment from = data->GetMoment();
  data.AddWell("New", 50, 1, 2, "ada");
  Update(data.wells, 1, {{"name", "Renamed"}});
  Delete(data.wells, 2);
  // The second moment is taken before the two edits below. New must therefore appear although row
  // 5 is deleted when the request is made, and row 1 must be called Renamed, not Too late.
  const String range = Format(R"("layers": [0], "serverGens": [%d, %d])", from, data->GetMoment());
  Update(data.wells, 1, {{"name", "Too late"}});
  Delete(data.wells, 5);

  const auto [status, document] = AskRows(service, range + R"(, "outSR": 4326)");
  EXPECT_EQ(status.At("responseType"), "kelvoDataChangesResponseTypeEdits");
  EXPECT_EQ(KeysOf(document.json), "edits,layerServerGens,transportType");
  EXPECT_EQ(document.At("edits/0/features/adds/*/attributes/name"), "New");
  // A degree along the equator is about 111319.49 metres long, so x = 50 becomes 50 / 111319.49 =
  // 0.000449158 degrees.
  EXPECT_NEAR(std::stod(document.At("edits/0/features/adds/0/geometry/coordinates/0")), 0.000449158, 1e-9);
  EXPECT_EQ(document.At("edits/0/features/updates/*/attributes/name"), "Renamed");
  EXPECT_EQ(document.At("edits/0/features/deleteIds/*"), deleted);
  EXPECT_EQ(document.At("edits/0/attachments/adds/*/data"), EncodeBase64(WellField::PhotoOf("New")));

  const Answer whole =
      AskRows(service, range + R"(, "returnDeletedFeatures": true, "returnDeletes": false, "returnInserts": false,
                                    "returnUpdates": false, "dataFormat": "json")")
          .second;
  EXPECT_EQ(whole.At("edits/0/features/adds"), "absent");
  EXPECT_EQ(whole.At("edits/0/features/deletes/*/attributes/name"), "Other");
  EXPECT_EQ(service.BytesAt(service.FileAt(whole.At("edits/0/attachments/deletes/0/url"))),
            WellField::PhotoOf("Other"));

  // Edits lie in the range, but none of their kinds is wanted: the job still completes, with a
  // response type of its own and no generations.
  const auto [nothing, empty] =
      AskRows(service, range + R"(, "returnDeletes": false, "returnInserts": false, "returnUpdates": false)");
  EXPECT_EQ(nothing.At("responseType"), "kelvoDataChangesResponseTypeNoEdits");
  EXPECT_EQ(empty.At("layerServerGens"), "[]");
}

// Row 1 returns under a new object id with its old global id. It counts as added and must not
// stand in deleteIds as well, or a client that applies both lists could lose it. The same holds
// for its photo.
TEST(ExtractChanges, ARowThatWasGivenBackIsNotAmongTheDeletedOnes) {
  WellField data;
  OfflineService service(data);
  const ComPtr<ITable> files = data->OpenTable("wells_attachments");
  const std::vector<String> ids = Rows(data.wells, "global_id"), photos = Rows(files, "global_id");
  const String range = Format(R"("layers": [0], "serverGens": [%d])", data->GetMoment());
  for (const int64_t id : {1, 2}) Delete(data.wells, id);
  const int64_t back = Insert(data.wells, {{"global_id", ids[0]}, {"name", "Back"}, {"b", 2}, {"shape", Point(1, 1)}});
  Insert(files, {{"global_id", photos[0]}, {"parent_global_id", ids[0]}, {"parent_object_id", back}, {"name", "Back"}});
  const Answer document = AskRows(service, range).second;
  EXPECT_EQ(document.At("edits/0/features/adds/*/attributes/name"), "Back");
  EXPECT_EQ(document.At("edits/0/features/deleteIds/*"), ids[1]);
  EXPECT_EQ(document.At("edits/0/attachments/adds/*/name"), "Back");
  EXPECT_EQ(document.At("edits/0/attachments/deleteIds/*"), photos[1]);
}

TEST(ExtractChanges, TellsNothingThatAQueryWouldNot) {
  WellField data;
  OfflineService service(data, OnlyOwnRows());
  const String range = Format(R"("layers": [0], "serverGens": [%d], "returnDeletedFeatures": true)", data->GetMoment());
  data.AddWell("Of ben", 5, 1, 2, "ben");
  data.AddWell("Outside", 5, 1, 0, "ada");
  Delete(data.wells, 2);
  Update(data.wells, 3, {{"a", 9}});
  // This caller gets none of the four edits, neither as ids nor as rows, so a change cannot give
  // away a row that a query would hide.
  EXPECT_EQ(AskIds(service, range).At("edits/0/objectIds"), R"({"adds":[],"updates":[],"deletes":[]})");
  EXPECT_EQ(AskRows(service, range).first.At("responseType"), "kelvoDataChangesResponseTypeNoEdits");

  service.caller = {.user = "ben"};
  const Answer document = AskRows(service, range).second;
  EXPECT_EQ(document.At("edits/0/attachments/adds/*/name"), "Of ben.png");
  EXPECT_EQ(document.At("edits/0/attachments/deletes/*/name"), "Other.png");
  EXPECT_THAT(document.body, Not(HasSubstr("hush")));
}

// A row that stops matching the layer's definition is told as deleted, one that starts to match as
// added. Setting b to 0 takes rows 1 and 2 out, setting it to 2 brings row 3 in. Row 2 is then
// deleted as well, yet counts once.
TEST(ExtractChanges, FollowsRowsIntoAndOutOfTheDefinitionWithTheirAttachments) {
  WellField data;
  OfflineService service(data);
  const String range = Format(R"("layers": [0], "serverGens": [%d], "returnDeletedFeatures": true,
                                 "layerQueries": {"0": {"queryOption": "all"}})",
                              data->GetMoment());
  Update(data.wells, 1, {{"b", 0}, {"name", "hushed up"}});
  Update(data.wells, 2, {{"b", 0}, {"name", "hushed up"}});
  Delete(data.wells, 2);
  Update(data.wells, 3, {{"b", 2}});
  Update(data.wells, 4, {{"a", 9}});
  EXPECT_EQ(AskIds(service, range).At("edits/0/objectIds"), R"({"adds":[3],"updates":[4],"deletes":[1,2]})");

  const Answer document = AskRows(service, range).second;
  EXPECT_EQ(document.At("edits/0/features/adds/*/attributes/name"), "Unshown");
  // Deleted rows appear as they were when last shown. Their later name, hushed up, belongs to a
  // state outside the definition.
  EXPECT_EQ(document.At("edits/0/features/deletes/*/attributes/name"), "Near,Other");
  EXPECT_EQ(document.At("edits/0/attachments/adds/*/name"), "Unshown.png");
  EXPECT_EQ(document.At("edits/0/attachments/deletes/*/name"), "Near.png,Other.png");
  EXPECT_THAT(document.body, Not(HasSubstr("hush")));
}

TEST(ExtractChanges, ReadsTheVersionThatIsNamed) {
  const WellField data;
  const ComPtr<IVersion> version = query<IVersion>(data.Get())->CreateVersion({"draft", 0});
  version->SetOwner("ada");
  OfflineService service(data);
  const String range = Format(R"("layers": [0], "serverGens": [%d])", data->GetMoment());
  service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "1", "gdbVersion": "draft"})");
  EXPECT_EQ(AskIds(service, range).At("edits/0/objectIds/deletes"), "[]");
  const String inDraft = range + R"(, "gdbVersion": "draft", "returnDeletedFeatures": true)";
  EXPECT_EQ(AskIds(service, inDraft).At("edits/0/objectIds/deletes"), "[1]");
  EXPECT_EQ(AskRows(service, inDraft).second.At("edits/0/attachments/deletes/*/name"), "Near.png");
  service.caller = {.user = "ben"};
  EXPECT_GE(AskIds(service, inDraft).status, 400);
}

TEST(ExtractChanges, RefusesClientsWhoseVersionHasAnotherPastByNow) {
  const WellField data;
  const ComPtr<IVersion> version = query<IVersion>(data.Get())->CreateVersion({"draft", 0});
  version->SetAccess(static_cast<int32_t>(VersionAccess::Public));
  const auto session = query<IBranchSessions>(version);
  session->Start(NewGuid());
  session->StartSessionEditing();
  const ComPtr<ITable> wells = query<IWorkspace>(version)->OpenTable("wells");
  OfflineService service(data);
  const auto changesSince = [&](Moment generation) {
    return AskIds(service, Format(R"("layers": [0], "gdbVersion": "draft", "serverGens": [%d])", generation));
  };
  Update(wells, 1, {{"a", 7}});
  const Moment kept = data->GetMoment();
  Delete(wells, 1);
  const Moment lost = data->GetMoment();
  EXPECT_EQ(changesSince(lost).At("edits/0/objectIds/updates"), "[]");
  // Undoing to kept takes back the delete but not the update. A client at kept has seen nothing
  // that vanished and may go on; one at lost knows of a delete that is no longer in the history.
  session->UndoTo(kept);
  EXPECT_EQ(changesSince(kept).At("edits/0/objectIds/updates"), "[]");
  const Answer refused = changesSince(lost);
  EXPECT_EQ(refused.status, 400);
  EXPECT_THAT(refused.Error(), HasSubstr("Query layer 0 anew."));

  const Moment before = data->GetMoment();
  EditGuard guard(query<IWorkspace>(version));
  // The edit that follows joins the operation before it, so its moment is earlier than the one
  // just taken. Comparing moments alone would miss it, and the client would be told that nothing
  // changed.
  session->ContinueOperation();
  guard.Start();
  const auto operation = query<IUnitOfWork>(version);
  operation->StartOperation();
  Delete(wells, 2);
  operation->StopOperation();
  guard.Commit();
  EXPECT_EQ(changesSince(before).status, 400) << "the edit carries an earlier moment";

  const Moment after = data->GetMoment();
  // Passing false discards the edits of the session, the first update included, so even a
  // generation taken just before is out of date.
  session->StopSessionEditing(false);
  EXPECT_EQ(changesSince(after).status, 400) << "it knew the update, which is gone too";
  EXPECT_EQ(changesSince(data->GetMoment()).At("edits/0/objectIds/updates"), "[]");
  EXPECT_EQ(AskIds(service, Format(R"("serverGens": [%d])", lost)).status, 200) << "DEFAULT has lost nothing";
}

}  // namespace
}  // namespace kelvo::test
