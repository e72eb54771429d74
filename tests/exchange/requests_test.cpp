// synchronizeReplica: who may, what it takes as JSON, and what it answers.

#include "base/archive.h"
#include "exchange/synced_service.h"
#include "geodatabase/versions.h"
#include "host/jobs.h"
#include "xml/namespaces.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// The attributes follow a comma, so at least one must be given; more is put in as it stands and
// has to bring its own leading comma, as kAtFive does.
String Feature(std::string_view globalId, std::string_view attributes, std::string_view more = "") {
  return Format(R"({"attributes": {"global_id": "%s", %s}%s})", globalId, attributes, more);
}

constexpr char kAtFive[] = R"(, "geometry": {"type": "Point", "coordinates": [5, 5]})";

String KeysAt(const Answer& answer, std::string_view path) {
  const ComPtr<IJSONObject> object = ParseJSON(answer.At(path));
  return KeysOf(object);
}

TEST(JSONSync, AppliesEachListAndAnswersWithWhatTheClientLacks) {
  WellField data;
  SyncedService service(data);
  const FieldCopy copy = service.TakeOffline();
  // Both changes come after the copy was taken, so they are what the client lacks in the answer.
  data.AddWell("Theirs", 6, 1, 2, "ben");
  Update(data.wells, 1, {{"a", 7}});
  // Takes the id out of its braces, 36 characters from the second on, and in lower case. The
  // updates must find the well by this form too, while deleteIds uses the form with braces.
  const String near = ToLower(GlobalIdOf(data.wells, 1).substr(1, 36));
  // Two entries name layer 0, and both count. The attachment hangs on the well that the first
  // entry adds, so features have to go in before attachments. YWJj is base64 for the three bytes
  // abc.
  const String edits =
      Format(R"([{"id": 0, "features": {"adds": [%s], "updates": [%s, %s], "deleteIds": ["%s"]}},
      {"id": 0, "attachments": {"adds": [{"globalId": "%s", "parentGlobalId": "%s", "name": "a.txt", "data": "YWJj"}]}}])",
             Feature(Id(1), R"("name": "Mine", "b": 2, "secret": "forged", "creator": "ben")", kAtFive),
             Feature(near, R"("name": "Nearer")"), Feature(near, R"("name": "Second")"), GlobalIdOf(data.wells, 2),
             Id(2), Id(1));
  const Answer answer =
      service.Exchange(copy, edits, R"("returnIdsForAdds": true, "returnAttachmentsDataByUrl": false)");

  // Of two updates to one well the first stands, so the name is Nearer. The 7 that the server has
  // set stays, as the update does not name that field. The secret and the creator that the client
  // sends are not taken: the new well has no secret and belongs to the caller.
  EXPECT_THAT(
      Rows(data.wells, "name, a, creator, secret", "b = 2"),
      ElementsAre("Nearer|7|ada|hushNear", "Far|1|ada|hushFar", "Theirs|1|ben|hushTheirs", "Mine|null|ada|null"));
  // Four wells were there and Theirs became 5, so Mine is 6.
  EXPECT_THAT(data.Sql("SELECT parent_object_id, size FROM wells_attachments WHERE name = 'a.txt'"),
              ElementsAre("6|3"));
  EXPECT_THAT(Rows(data.trees, "name"), ElementsAre("Oak"));

  ASSERT_EQ(KeysOf(answer.json), "transportType,replicaID,replicaServerGen,responseType,edits") << answer.body;
  EXPECT_EQ(answer.At("edits/*/id"), "0,3");
  EXPECT_EQ(KeysAt(answer, "edits/0/features"), "adds,updates,addResults,updateResults");
  EXPECT_EQ(answer.At("edits/0/features/adds/*/attributes/name"), "Theirs");
  EXPECT_EQ(answer.At("edits/0/features/adds/0/geometry/coordinates"), "[6,6]");
  // Of its own new well the client lacks what the server has filled.
  EXPECT_EQ(answer.At("edits/0/features/updates/*/attributes/name"), "Nearer,Mine");
  EXPECT_EQ(answer.At("edits/0/features/updates/*/attributes/creator"), "ada,ada");
  // returnIdsForAdds brings entries for rows that went in as well; without it, as in the next test
  // but one, only the refused ones are listed.
  EXPECT_EQ(answer.At("edits/0/features/addResults"),
            Format(R"([{"objectId":6,"globalId":"%s","success":true}])", Id(1)));
  // The file is in the answer itself, as returnAttachmentsDataByUrl is false. The client's own
  // a.txt is not sent back.
  EXPECT_EQ(answer.At("edits/0/attachments/adds/*/data"), EncodeBase64(WellField::PhotoOf("Theirs")));
  // That of the well which the client deleted.
  EXPECT_EQ(answer.At("edits/0/attachments/deleteIds/*"),
            copy.Value("SELECT global_id FROM wells_attachments WHERE name = 'Other.png'"));
  EXPECT_THAT(answer.body, testing::Not(HasSubstr("hush")));

  // Sending back the generation of the last answer says that it has arrived, so nothing is left to
  // send. The members have the same names as before, but come in another order.
  const Answer next = service.Exchange(copy, "[]", Format(R"("replicaServerGen": %s)", answer.At("replicaServerGen")));
  EXPECT_EQ(KeysOf(next.json), "replicaID,transportType,responseType,replicaServerGen,edits");
  EXPECT_EQ(next.At("responseType") + next.At("edits"), "kelvoReplicaResponseTypeNoEdits[]");
}

// The last hours of the calendar in New York lie behind it in UTC.
TEST(JSONSync, TakesADateThatMeansWithoutEnd) {
  TestGeodatabase data;
  const ComPtr<ITable> wells =
      data.Create(Class("wells").Points().Date("closed").History(Registration::BranchVersioned));
  Insert(wells, {{"shape", Point(1, 1)}});
  SyncedService service(data, {{"dateFieldsTimezoneID", "America/New_York"}}, kOfflineCapabilities,
                        R"({"layers": [{"id": 0, "source": "wells"}]})");
  const FieldCopy copy(service.FileOf(service.CreateReplica()));
  // Milliseconds since 1970: 253402318799 s is 9999-12-31 23:59:59 UTC plus 18000 s, the five
  // hours by which New York is behind in winter. Read as UTC it would fall into the year 10000, so
  // the time zone has to be applied before the date is stored.
  const String update = Feature(GlobalIdOf(wells, 1), R"("closed": 253402318799000)");
  const Answer answer = service.Exchange(copy, Format(R"([{"id": 0, "features": {"updates": [%s]}}])", update));
  EXPECT_THAT(Rows(wells, "closed"), ElementsAre("9999-12-31 23:59:59")) << answer.body;
}

TEST(JSONSync, ReportsRefusedRowsAlsoWhenTheServerHasNoChanges) {
  WellField data(kPerLayer);
  SyncedService service(data);
  const FieldCopy copy = service.TakeOffline();
  const String good = Feature(Id(1), R"("name": "Good", "b": 2)", kAtFive);
  // The second good row repeats an id, the empty object has none, the next has text with quotes
  // for an id, and the last has a word for a number. Each is refused by itself, and the good row
  // still goes in.
  const Answer answer = service.Exchange(
      copy,
      Format(R"([{"id": 0,
      "features": {"adds": [%s, %s, {}, %s, %s], "updates": [%s]},
      "attachments": {"adds": [{"globalId": "%s", "data": ""}, {"globalId": "%s", "parentGlobalId": "%s", "uploadId": "http://x/y"},
                               {"globalId": "%s", "parentGlobalId": "%s", "data": ""}]}}])",
             good, good, Feature("x') OR ('1'='1", R"("a": 1)"), Feature(Id(2), R"("a": "many")"),
             Feature(GlobalIdOf(data.wells, 1), R"("name": "<script>x</script>")"), Id(5), Id(6), Id(1), Id(7), Id(2)));

  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Near", "Other", "Unshown", "Far", "Good"));
  EXPECT_EQ(answer.At("edits/0/features/addResults/*/error/description"),
            "Duplicate row.,The globalId is missing or cannot be read.,The globalId is empty.,"
            "The value for the field 'a' does not fit its type.")
      << answer.body;
  // Only refused rows are listed here: Id(2), the fifth in the request, stands at index 3 because
  // the first went in.
  EXPECT_EQ(answer.At("edits/0/features/addResults/3/globalId"), Id(2));
  EXPECT_EQ(answer.At("edits/0/features/updateResults/*/success"), "false");
  // Each fails for another reason: the first names no parent, the second has a parent that went in
  // but an address where an upload is expected, and the third hangs on Id(2), which was refused
  // above.
  EXPECT_EQ(answer.At("edits/0/attachments/addResults/*/error/description"),
            "Missing parent globalId.,Failed to get attachment from upload item.,"
            "The parentGlobalId is missing or invalid, or its feature does not exist.");
}

TEST(JSONSync, GivesALayerOneObjectForItsRowsAndItsAttachments) {
  WellField data(kPerLayer);
  SyncedService service(data);
  const FieldCopy copy = service.TakeOffline();
  data.photos->Add(1, {.name = "new.txt", .contentType = "text/plain", .data = "abc"});
  const Answer onlyFiles = service.Exchange(copy, "[]");
  EXPECT_EQ(KeysAt(onlyFiles, "edits/0"), "id,serverGen,features,attachments");
  EXPECT_EQ(onlyFiles.At("edits/*/features") + onlyFiles.At("layerServerGens/*/id"), "{}0");
  EXPECT_EQ(service.BytesAt(service.FileAt(onlyFiles.At("edits/0/attachments/adds/0/url"))), "abc");

  Update(data.wells, 1, {{"a", 7}});
  // Nothing has told the server that the first answer arrived, so new.txt is due again, now beside
  // the changed row and in the same object.
  const Answer byAddress = service.Request(copy, R"("dataFormat": "json")");
  EXPECT_EQ(KeysOf(byAddress.json), "transportType,responseType,URL");
  const Answer both = service.DocumentAt(service.FileOf(byAddress));
  EXPECT_EQ(both.At("edits/*/features/updates/0/attributes/a") + both.At("edits/*/attachments/adds/0/name"),
            "7new.txt");
}

TEST(Sync, TakesEachLayerInItsOwnDirectionAndFromItsOwnGeneration) {
  WellField data(kPerLayer);
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  const Moment first = copy.Generation();
  copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'; UPDATE visits SET note = 'mine' WHERE note = 'at Near'");
  Update(data.wells, 2, {{"a", 9}});
  Update(data.visits, 2, {{"note", "theirs"}});
  // Layer 0 only sends, so its generation is not needed and may be unreadable; layer 3 only
  // receives, from the given generation on.
  service.Synchronize(copy, Format(R"("syncLayers": [{"id": 0, "syncDirection": "upload", "serverGen": "?"},
                                                     {"id": 3, "syncDirection": "download", "serverGen": %d}])",
                                   first));
  EXPECT_THAT(data.Sql("SELECT a FROM wells WHERE object_id = 1 UNION ALL SELECT note FROM visits WHERE object_id = 1"),
              ElementsAre("5", "at Near"));
  // The copy still lacks the server's 9 for its second well, and its own note has not been sent
  // but is kept.
  EXPECT_THAT(copy.Rows("SELECT a FROM wells UNION ALL SELECT note FROM visits"),
              ElementsAre("5", "0", "mine", "theirs"));
  // Only the layer that received moves on. Had layer 0 moved too, the next synchronization would
  // not bring the 9.
  EXPECT_THAT(copy.Rows(Format("SELECT layer_id, server_gen > %d FROM kelvo_delta_table WHERE parent = ''", first)),
              ElementsAre("0|0", "3|1"));

  service.Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT a FROM wells"), ElementsAre("5", "9"));
  EXPECT_EQ(Rows(data.visits, "note").at(0), "mine");
}

TEST(Sync, WarnsTheOperatorOfDroppedEdits) {
  const WellField data;
  SyncedService service(data, {{"enableOwnershipBasedAccessControl", "true"}});
  FieldCopy copy = service.TakeOffline();
  // With no edits there is nothing to drop. This has to be checked first, as the log keeps its
  // messages.
  service.Synchronize(copy);
  const auto warns = testing::Contains("Dropping data/ changes to honor Feature Service settings.");
  EXPECT_THAT(service.log.Texts(kLogDegraded), testing::Not(warns));
  // Also hits a well that the caller does not own, whose deletion is dropped.
  copy.Run("DELETE FROM wells");
  service.Synchronize(copy);
  EXPECT_THAT(service.log.Texts(kLogDegraded), warns);
}

TEST(Sync, RefusesWhatTheCallerMayNotOrTheRequestDoesNotSay) {
  const WellField branched, layered(kPerLayer);
  // Public, so that edits for it are refused because the copy goes into another version, and not
  // for want of access.
  query<IVersion>(branched.Get())->CreateVersion({"draft", -1})->SetAccess(static_cast<int32_t>(VersionAccess::Public));
  // These services are gone at the end of the line, but the registered replicas stay with the
  // data, where the services made for the cases find them.
  const FieldCopy whole = SyncedService(branched).TakeOffline(), perLayer = SyncedService(layered).TakeOffline();
  const FieldCopy inOwnVersion =
      SyncedService(branched, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}}).TakeOffline();
  const FieldCopy ofServer =
      SyncedService(layered).TakeOffline(R"("targetType": "server", "syncDirection": "download")");
  const FieldCopy withoutFiles = SyncedService(layered).TakeOffline(R"("returnAttachments": false)");
  // A replica created without a user belongs to nobody; its case below expects the caller to be
  // told to register the copy.
  SyncedService withoutAccounts(layered);
  withoutAccounts.caller = {};
  const FieldCopy ofNobody = withoutAccounts.TakeOffline();
  const Settings strict = {{"invalidLayerSyncDirectionPolicy", "failSyncOperation"}};
  const Settings ignoring = {{"invalidLayerSyncDirectionPolicy", "ignoreLayersWithInvalidSyncDirections"}};
  const char* const sideways = R"("syncLayers": [{"id": 0, "syncDirection": "sideways"}])";
  // Cases give the members in this order and leave off what is as usual: ada calls, with the
  // offline capabilities and no settings. Some come in pairs that differ in one point. Thus
  // gdbVersion draft alone passes with 200, but with an entry in edits it is a 400; and features
  // whose adds are null pass as no edits, while an unknown list with a row in it is refused.
  const struct {
    const FieldCopy& copy;
    const char* members;
    int32_t status;
    const char* words;
    const char* capabilities = kOfflineCapabilities;
    TestCaller caller = {.user = "ada"};
    Settings properties = {};
  } cases[] = {
      {whole, R"("syncDirection": "download")", 403, "not supported", "Query,Update"},
      {whole, "", 403, "privileges", "Query,Sync"},
      {whole, "", 403, "privileges", kOfflineCapabilities, {.user = "ada", .privileges = ""}},
      {whole, "", 403, "not supported", "Query,Sync", {.user = "ada", .isOwner = true}},
      {whole,
       "",
       200,
       "NoEdits",
       "Query,Sync",
       {.user = "ada", .isOwner = true},
       {{"allowSyncUploadToServiceOwner", "true"}}},
      {whole, R"("syncDirection": "download")", 200, "NoEdits", "Query,Sync"},
      {perLayer, R"("syncDirection": "download", "syncLayers": [{"id": 0, "syncDirection": "upload"}])", 403,
       "privileges", "Query,Sync"},
      {whole, "", 401, "No permission to sync replica", kOfflineCapabilities, {.user = "ben"}},
      {ofNobody, "", 401, "Register the copy as your own", kOfflineCapabilities, {.user = "ben"}},
      {whole, R"("replicaID": "{00000000-0000-0000-0000-000000000001}")", 400, "does not exist on the server"},
      {whole, R"("replicaID": "7")", 400, "Invalid GUID format : 7"},
      {whole, R"("replicaServerGen": -5)", 400, "replicaServerGen is invalid"},
      {whole, R"("replicaServerGen": null)", 400, "replicaServerGen = -1 is invalid"},
      {whole, R"("edits": [{"id": 9}])", 500, "Layer: 9 not found"},
      {whole, R"("edits": [{"features": {}}])", 400, "Invalid value for parameter: edits."},
      {whole, R"("edits": [{"id": 0, "adds": [{"attributes": {"name": "New"}}]}])", 400, "belongs into"},
      {whole, R"("edits": [{"id": 0, "edits": {"adds": [{"attributes": {"name": "New"}}]}}])", 400, "belong into"},
      {whole, R"("edits": [{"id": 0, "features": null, "edits": {"adds": [{}]}}])", 400, "belong into"},
      {whole, R"("edits": [{"id": 0, "features": {"adds": null, "inserts": [{}]}}])", 400, "are listed under"},
      {whole, R"("edits": [{"id": 0, "name": "Wells", "adds": []}])", 200, "NoEdits"},
      {whole, R"("edits": [{"id": 0, "features": {"adds": null}}], "gdbVersion": "DEFAULT")", 200, "NoEdits"},
      {whole, R"("edits": [{"id": 0}], "gdbVersion": "draft")", 400, "go into the version DVN.DEFAULT, not into"},
      {whole, R"("editsUploadId": "7", "gdbVersion": "draft")", 400, "go into the version DVN.DEFAULT, not into"},
      {whole, R"("gdbVersion": "draft")", 200, "NoEdits"},
      {inOwnVersion, R"("edits": [{"id": 0}], "gdbVersion": "DVN.DEFAULT")", 200, "NoEdits"},
      {inOwnVersion, R"("edits": [{"id": 0}], "gdbVersion": "draft")", 400, "go into the version ada."},
      {whole, R"("edits": [{"id": "0", "features": {}}])", 400, "needs the"},
      {whole, R"("edits": [{"id": 0, "features": {"deleteIds": "{00000000-0000-0000-0000-000000000001}"}}])", 400,
       "must be a list"},
      {whole, R"("edits": [{"id": 9, "features": {"adds": [{"attributes": {"name": "New"}}]}}])", 400, "layer 9"},
      {whole, R"("edits": "[{")", 400, "edits"},
      {whole, R"("syncDirection": "download", "edits": [{"id": 0, "features": {"adds": [{}]}}])", 400,
       R"(takes no \"features\" of layer 0)"},
      {whole, R"("syncDirection": "download", "editsUploadId": "7")", 400, "takes no edits"},
      {whole, R"("edits": [{"id": 0}], "editsUploadId": "7")", 400, "cannot be given together"},
      {withoutFiles, R"("edits": [{"id": 0, "attachments": {"adds": [{}]}}])", 400,
       R"(takes no \"attachments\" of layer 0)"},
      {ofServer, R"("syncDirection": "upload")", 400,
       "Replica syncDirection is download, which doesn't support requested syncDirection upload."},
      {perLayer, R"("rollbackOnFailure": true)", 400,
       "rollbackOnFailure parameter set to true. Service does not support rollbackOnFailure."},
      {perLayer, R"("syncLayers": null)", 400, "Missing syncLayers."},
      {perLayer, R"("syncLayers": [])", 400, "Empty syncLayers."},
      {perLayer, R"("syncLayers": [{"id": 9}])", 400, "Invalid Layer or Table ID: 9."},
      {perLayer, R"("syncLayers": [{"id": 0, "serverGen": "x"}])", 400, "In Layer 0, serverGen is unreadable."},
      {perLayer,
       sideways,
       400,
       "Direction sideways is invalid. Failed to process Layer 0.",
       kOfflineCapabilities,
       {.user = "ada"},
       strict},
      {perLayer, sideways, 400, "No valid layers to process.", kOfflineCapabilities, {.user = "ada"}, ignoring},
  };
  for (const auto& [copy, members, status, words, capabilities, caller, properties] : cases) {
    // Told by address, which is why the cases hold references. A further copy of the branched data
    // has to be added here, or its case would run against the layered data, where its replica is
    // not registered.
    const bool isBranched = &copy == &whole || &copy == &inOwnVersion;
    SyncedService service(isBranched ? branched : layered, properties, capabilities);
    service.caller = caller;
    const Answer answer = service.Request(copy, members);
    EXPECT_EQ(answer.status, status) << members << answer.body;
    EXPECT_THAT(answer.body, HasSubstr(words)) << members;
  }
}

TEST(Sync, OfDataWithoutHistoryOnlyUploadsAndRollsBackWhenAsked) {
  const WellField data(Registration::NotVersioned);
  SyncedService service(data);
  // The replica takes the id given as refReplicaId, so the uploads below can name it without a
  // copy in hand.
  const Answer registered =
      service.CreateReplica(Format(R"("transportType": "kelvoTransportTypeEmbedded", "dataFormat": "json",
      "targetType": "server", "syncDirection": "upload", "replicaOptions": {"registerReplicaForServer": {"refReplicaId": "%s"}})",
                                   Id(9)));
  ASSERT_EQ(registered.status, 200) << registered.body;
  const auto upload = [&](bool rollsBack) {
    return service.Ask(
        "", "synchronizeReplica",
        Format(R"({"replicaID": "%s", "rollbackOnFailure": %s, "edits": [{"id": 0, "features": {"adds": [%s, %s]}}]})",
               Id(9), rollsBack ? "true" : "false", Feature(Id(1), R"("name": "Good")"),
               Feature(Id(2), R"("a": "x")")));
  };
  EXPECT_EQ(upload(true).Error(), "Failed to import changes.");
  // The good row has gone with the bad one: the four wells of the start remain.
  EXPECT_EQ(Rows(data.wells, "name").size(), 4u);
  // Without the rollback the request succeeds despite the refused row. The second time Id(1) is
  // already there, so it must not become a second Good.
  for (int repeated = 0; repeated < 2; ++repeated) EXPECT_EQ(upload(false).status, 200);
  EXPECT_THAT(Rows(data.wells, "name", "object_id > 4"), ElementsAre("Good"));
}

TEST(Sync, AsAJobDoesItsWorkThoughTheUploadedRequestAsksForAJob) {
  WellField data;
  SyncedService service(data);
  const FieldCopy copy = service.TakeOffline();
  const path request = data.Folder() / "request.json";
  // The async member stands in the uploaded document. The first request obeys it, as the statusUrl
  // shows; the job then has to pass over it, or it would only start another job.
  WriteWholeFile(request, Format(R"({"async": true, "replicaID": "%s", "syncDirection": "upload",
      "edits": [{"id": 0, "features": {"deleteIds": ["%s"]}}]})",
                                 copy.Id(), GlobalIdOf(data.wells, 1)));
  const String statusUrl =
      service.Ask("", "synchronizeReplica", Format(R"({"requestUploadId": "%s"})", service.Upload(request)))
          .At("statusUrl");
  RunJobs(service.Host(), 0);
  EXPECT_EQ(service.Ask(statusUrl.substr(statusUrl.find("jobs/"))).At("status"), "Completed");
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Other", "Unshown", "Far"));
}

TEST(Sync, TellsSubscribersOfAnUploadThatStands) {
  WellField data;
  const FieldCopy copy = SyncedService(data).TakeOffline();
  TestService service(data, {.map = WellField::kMap,
                             .capabilities = kOfflineCapabilities,
                             .caller = {.user = "ada"},
                             .webhookEvents = "rowsCreated,rowsChanged,rowsDeleted"});
  const auto upload = [&](std::string_view features) {
    return service.Ask("", "synchronizeReplica",
                       Format(R"({"replicaID": "%s", "syncDirection": "upload", "edits": [{"id": 0, "features": %s}]})",
                              copy.Id(), features));
  };
  // The first row is good, but the second fails the whole upload, so no event may be queued for
  // either.
  EXPECT_EQ(upload(Format(R"({"adds": [%s, %s]})", Feature(Id(1), R"("a": 1)"), Feature(Id(2), R"("a": "x")"))).status,
            400);
  EXPECT_THAT(service.QueuedWebhooks(), IsEmpty());
  // A deletion alone: of the three events asked for, only rowsDeleted may be named.
  EXPECT_TRUE(upload(Format(R"({"deleteIds": ["%s"]})", GlobalIdOf(data.wells, 1))).meter.edited);
  ASSERT_EQ(service.QueuedWebhooks().size(), 1u);
  EXPECT_EQ(JsonAt(service.QueuedWebhooks()[0], "events"), R"(["rowsDeleted"])");
}

// Sends the copy's edits and fetches the server's in two separate XML calls, where
// synchronizeReplica can do both in one. Import packs the edits that the copy has at that moment;
// Export answers with a package that changes the copy only once a test applies it. The tests vary
// that order to imitate lost and late packages.
class PackageSync : public ::testing::Test {
 protected:
  String Send(std::string_view name, std::string_view elements) {
    return m_service
        .Send(Format(R"(<Envelope xmlns:xsi="i"><Body><%1 xmlns="%3">%2</%1></Body></Envelope>)", name, elements,
                     PresentNamespace()))
        .body;
  }
  String Import(std::string_view policy) {
    return Send("ImportReplicaDataChanges",
                Format("<SourceType>kelvoReplicaImportSourceDeltaFileGdb</"
                       "SourceType><ReconcilePolicy>kelvoReconcilePolicy%s</ReconcilePolicy>"
                       "<Data><TransportType>0</TransportType><EmbeddedData>%s</EmbeddedData></Data>",
                       policy, EncodeBase64(m_service.BytesAt(m_copy.MakeUpload()))));
  }
  String Export(std::string_view transport = "Url", std::string_view compressed = "false",
                std::string_view name = "north") {
    return Send("ExportReplicaDataChanges",
                Format("<ReplicaName>%s</ReplicaName><ExportOptions><Compressed>%s</Compressed></ExportOptions>"
                       "<TransportType>kelvoGDSTransportType%s</TransportType>",
                       name, compressed, transport));
  }
  path FileOf(std::string_view answer) const {
    // Takes the text between the URL tag and the next bracket, so the answer must be one that has
    // a URL and not a fault.
    return m_service.FileAt(SplitOnce(SplitOnce(answer, "<URL>").second, '<').first);
  }

  WellField m_data;
  SyncedService m_service{m_data, {{"enableOwnershipBasedAccessControl", "true"}}};
  // Last, since the copy is taken through the service, which needs the data. The name is the one
  // Export asks for by default.
  FieldCopy m_copy = m_service.TakeOffline(R"("replicaName": "north")");
};

TEST_F(PackageSync, ImportsTheCallersEditsAndExportsTheServersChanges) {
  // Near is the caller's and goes; the deletion of Other is dropped, so it stays on the server.
  m_copy.Run("DELETE FROM wells; INSERT INTO visits(note) VALUES('new')");
  m_data.AddWell("Theirs", 6, 1, 2, "ben");
  EXPECT_THAT(Import("None"), HasSubstr("<Result>false</Result>"));
  EXPECT_THAT(Rows(m_data.wells, "name"), ElementsAre("Other", "Unshown", "Far", "Theirs"));
  m_copy.Apply(FileOf(Export()));
  // Other is left out here because the package puts it back; the next test looks at that.
  EXPECT_THAT(m_copy.Rows("SELECT name FROM wells WHERE name <> 'Other'"), ElementsAre("Theirs"));
  EXPECT_THAT(m_copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());

  EXPECT_THAT(Export("Embedded"), HasSubstr("Fault"));
  m_service.caller.user = "ben";
  EXPECT_THAT(Export(), HasSubstr("No permission"));
  EXPECT_THAT(Import("None"), HasSubstr("No permission"));
}

TEST_F(PackageSync, PutsDroppedEditsRightUntilTheClientHasHeardOfIt) {
  const auto sent = [&](const path& file) {
    // The underscore is escaped, as LIKE takes a bare one for any character. An empty list stands
    // for a package that brings nothing.
    return RowsOfFile(file, "SELECT name FROM sqlite_master WHERE name LIKE 'T\\_%' ESCAPE '\\'");
  };
  // Ben's wells.
  m_data.AddWell("Theirs", 6, 1, 2, "ben");
  m_copy.Apply(FileOf(Export()));
  m_copy.Run("UPDATE wells SET a = 9 WHERE name = 'Other'; DELETE FROM wells WHERE name = 'Theirs'");
  Import("None");
  // This one is lost on its way.
  Export();
  // Nothing since the lost package has told the server what the client has, so this one must carry
  // the corrections again: a back from 9 to 0 for Other, and Theirs restored.
  m_copy.Apply(FileOf(Export()));
  EXPECT_THAT(m_copy.Rows("SELECT name, a FROM wells ORDER BY name"), ElementsAre("Near|1", "Other|0", "Theirs|1"));
  EXPECT_THAT(m_copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());

  // Applying a package tells the server nothing, so the corrections come once more. The next
  // Import does tell it, even without new edits, and after that nothing is sent.
  EXPECT_THAT(sent(FileOf(Export())), Not(IsEmpty()));
  Import("None");
  EXPECT_THAT(sent(FileOf(Export())), IsEmpty());
}

TEST_F(PackageSync, TakesAwayRowsThatItHasBroughtFromOutside) {
  m_copy.Run("UPDATE wells SET b = 0 WHERE name = 'Near'");
  Import("None");
  m_copy.Apply(FileOf(Export()));
  EXPECT_THAT(m_copy.Rows("SELECT name FROM wells"), ElementsAre("Near", "Other"));
  // Near stayed in the copy after its b had changed, so its deletion has to reach the copy as
  // well.
  Delete(m_data.wells, 1);
  m_copy.Apply(FileOf(Export()));
  EXPECT_THAT(m_copy.Rows("SELECT name FROM wells"), ElementsAre("Other"));
}

TEST_F(PackageSync, ACopyKeepsItsEditsWhateverItsOriginalHasImported) {
  // Taken before the edit, so the twin does not have the 5, but it bears the same replica id as
  // the original.
  const FieldCopy twin(m_copy.Path());
  m_copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  Import("None");
  const Answer registered = m_service.Ask("", "createReplica",
                                          Format(R"({"replicaName": "south",
      "transportType": "kelvoTransportTypeEmbedded", "replicaOptions": {"registerExistingData": {"refReplicaId": "%s"}}})",
                                                 twin.Id()));
  // The twin has to bear the new id before it takes a package for south, or it would go on as
  // north.
  twin.Run(Format("UPDATE kelvo_delta SET replica = '%s'; UPDATE wells SET name = 'Mine' WHERE name = 'Near'",
                  registered.At("replicaID")));
  twin.Apply(FileOf(Export("Url", "false", "south")));
  // The 5 that the original has sent arrives, while the twin's own name is kept. The two meet in
  // one row field by field, and only the name stays listed as an edit to send.
  EXPECT_THAT(twin.Rows("SELECT name, a FROM wells WHERE object_id = 1"), ElementsAre("Mine|5"));
  EXPECT_THAT(twin.Rows("SELECT field FROM kelvo_change"), ElementsAre("name"));
}

TEST_F(PackageSync, TakesAndGivesArchives) {
  m_copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  const TempFolder folder;
  const path upload = m_copy.MakeUpload(), archive = folder.Path() / "up.zip";
  Zip(archive, {&upload, 1});
  // Import above embeds its package; here it is zipped and given by address, so the transport and
  // the Compressed member change together.
  EXPECT_THAT(Send("ImportReplicaDataChanges",
                   Format("<SourceType>kelvoReplicaImportSourceDeltaFileGdb</SourceType>"
                          "<ReconcilePolicy>kelvoReconcilePolicyNone</ReconcilePolicy><Data><Compressed>true</"
                          "Compressed><TransportType>2</TransportType><URL>%s</URL></Data>",
                          m_service.Upload(archive))),
              HasSubstr("<Result>false</Result>"));
  EXPECT_EQ(Rows(m_data.wells, "a").at(0), "5");

  const TempFolder unpacked;
  Unzip(FileOf(Export("Url", "true")), unpacked.Path(), 1 << 24);
  // Takes the first entry that the folder yields, in no set order, so the archive has to hold a
  // single file.
  m_copy.Apply(*std::filesystem::directory_iterator(unpacked.Path()));
  EXPECT_THAT(m_copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());
}

TEST_F(PackageSync, LetsThePolicySayWhoWinsAConflict) {
  m_copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  Update(m_data.wells, 1, {{"a", 7}});
  // The copy applies no export in between, so the same edit is sent both times. The order matters:
  // with the client first the server would already have 5, and ServerWins could no longer show 7.
  for (const auto& [policy, value] : {std::pair("ServerWins", "7"), std::pair("ClientWins", "5")}) {
    // True says that there was a conflict, whoever wins it; the imports without one above answer
    // false.
    EXPECT_THAT(Import(policy), HasSubstr("<Result>true</Result>"));
    EXPECT_EQ(Rows(m_data.wells, "a").at(0), value);
  }
}

}  // namespace
}  // namespace kelvo::test
