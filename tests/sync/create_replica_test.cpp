// Who gets which kind of replica, and what a refused or failed request leaves behind.

#include "base/log.h"
#include "geodatabase/store/write_turn.h"
#include "geodatabase/versions.h"
#include "host/jobs.h"
#include "module/results.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

// Asks for the result in the answer itself instead of a file. It has no braces, as it is set among
// other members.
constexpr char kEmbedded[] = R"("transportType": "kelvoTransportTypeEmbedded")";

// In the order of their ids, without their owners. Ids of 0 and below are left out, so data
// without replicas gives an empty list.
std::vector<String> Versions(const TestGeodatabase& data) {
  return data.Sql("SELECT name FROM kelvo_version WHERE id > 0 ORDER BY id");
}

// A refusal gives its message, so one column of expectations can hold directions and errors. The
// direction is read back from the replica's own resource, which shows what was recorded.
String DirectionOf(OfflineService& service, const Answer& created) {
  if (created.status != 200) return created.Error();
  return service.Ask("replicas/" + created.At("replicaID")).At("syncDirection");
}

// Each case is merged over the valid request of CreateReplica, so what it names is the reason for
// the refusal. Messages are compared to the last dot.
TEST(CreateReplica, RefusesWhatItCannotReadOrDo) {
  // The reason follows without a space, and a lone "." stands where none is given. Messages built
  // on `badOptions` end in two dots.
  const String unreadable = "Parser error: Some parameters could not be recognized or have invalid values.";
  const String badOptions = unreadable + "replicaOptions are unreadable.";
  const String badTables = "Failed to create table descriptions from input. ";
  const struct {
    const char* members;
    int32_t status;
    String message;
  } cases[] = {
      {R"("dataFormat": "shapefile")", 400, unreadable + " dataFormat: shapefile is not valid for syncModel: .."},
      {R"("layers": "0,a")", 400, unreadable + "."},
      {R"("layerQueries": {"wells": {"where": "a = 1"}})", 400, unreadable + "."},
      {R"("layerQueries": "0: a = 1")", 400, unreadable + "."},
      {R"("layerQueries": {"0": "a = 1"})", 400, unreadable + "."},
      {R"("layerQueries": {"0": {"where": ["a = 1"]}})", 400, unreadable + "."},
      {R"("layerQueries": {"0": {"useGeometry": "no"}})", 400, unreadable + "."},
      {R"("returnAttachments": "no")", 400, unreadable + "."},
      {R"("attachmentsSyncDirection": "up")", 400, unreadable + "."},
      {R"("transportType": "url")", 400, unreadable + "."},
      {R"("replicaName": "<script>alert(1)</script>")", 400, unreadable + "."},
      {R"("syncDirection": "snapshot")", 400, unreadable + "Direction snapshot is not supported."},
      {R"("returnAttachments": true, "attachmentsSyncDirection": "none")", 400,
       unreadable + "Unsupported combination of returnAttachments and attachmentsSyncDirection values."},
      {R"("replicaOptions": {"registerExistingData": true})", 400, badOptions + "registerExistingData is unreadable.."},
      {R"("replicaOptions": {"registerReplicaForServer": {"refLayerServerGens": [{"id": 0, "serverGen": "new"}]}})",
       400, badOptions + "refLayerServerGens is unreadable.."},
      {R"("replicaOptions": {"registerExistingData": {}})", 400,
       badOptions + "refReplicaId is missing in registerExistingData.."},
      {R"("replicaOptions": {"registerExistingData": {"refReplicaId": "x"}, "registerReplicaForServer": {}})", 400,
       badOptions + "Both registerExistingData and registerReplicaForServer cannot be done together.."},
      {R"("replicaOptions": {"syncDataOptions": "rules"})", 400, badOptions + "syncDataOptions is unreadable.."},
      {R"("replicaOptions": {"registerReplicaForServer": {"refReplicaServerGen": "now"}})", 400,
       badOptions + "refReplicaServerGen is unreadable.."},
      {R"("replicaOptions": {"registerReplicaForServer": {"refLayerServerGens": [{"serverGen": 7}]}})", 400,
       badOptions + "refLayerServerGens is unreadable.."},
      {R"("syncModel": "none", "gdbVersion": "draft")", 400,
       "'gdbVersion' is not supported: replicas and extracts are taken from the published version."},
      {R"("outsr": 4326)", 400, "'outSR' is not known here: 'replicaSR' has the reference of the copy."},
      {R"("layers": null)", 500, "Error in generating Root JSON."},
      {R"("layers": [])", 400, badTables + "Layer list is empty."},
      {R"("layers": [9])", 400, "Failed to create replica. Input layer list is empty."},
      {R"("layers": [0, 0])", 400,
       "Failed to create replica. Multiple layers are referencing a dataset, which is not supported."},
      {R"("geometry": null)", 400, "Failed to parse geometry from input JSON: 'geometry' is missing."},
      {R"("inSR": "nowhere")", 400, "Failed to create inSR from input JSON."},
      {R"("replicaSR": 1)", 400, "Failed to create replicaSR from input JSON."},
      {R"("layerQueries": {"0": {"where": "secret LIKE 'h%'"}})", 400,
       badTables + "Invalid query: Field 'secret' does not exist."},
      {R"j("layerQueries": {"0": {"where": "1=1) OR (1=1"}})j", 400,
       badTables + "Invalid query: The text is not valid SQL. [)]"},
      {R"("syncModel": "perLayer")", 400, "syncModel: perLayer is not supported with this feature service."},
      {R"("replicaOptions": {"registerReplicaForServer": {}})", 400,
       "Register replica for server is not supported when targetType is not server."},
      {R"("syncModel": "none", "layers": [])", 400,
       "Invalid argument to start extracting data. Failed to create table descriptions from input JSON. Layer list is "
       "empty."},
  };
  // Branch versioned data, so "perLayer" is among the refusals, though archived data accepts it.
  // One service takes all cases, so anything that one of them leaves behind shows at the end.
  const WellField data;
  OfflineService service(data);
  for (const auto& [members, status, message] : cases) {
    const Answer answer = service.CreateReplica(members);
    EXPECT_EQ(answer.status, status) << members;
    EXPECT_EQ(answer.Error(), message) << members;
  }
  EXPECT_THAT(service.CreateReplica(R"("syncModel": "perLayer")").At("error/details/0"), HasSubstr("=perReplica"));
  EXPECT_THAT(service.CreateReplica(R"("layers": [9])").At("error/details/0"), HasSubstr("none of these layers"));
  // The list shows callers their own replicas. All cases were sent as ada, so "[]" means that none
  // was recorded for her.
  EXPECT_EQ(service.Ask("replicas").body, "[]");
  EXPECT_THAT(service.OutputFiles(), IsEmpty());
}

// These refusals come from how the data and the map are made, not from unreadable input. Later
// steps add tables to the same data, so their order matters.
TEST(CreateReplica, RefusesLayersThatCouldNotSynchronise) {
  // Starts a new service for each call, so that it meets the tables as they are by then. "absent"
  // means that the request was accepted.
  const auto refusal = [](const TestGeodatabase& data, const String& map, const char* members) {
    return OfflineService(data, {}, kOfflineCapabilities, map).CreateReplica(members).Error();
  };
  const auto hiding = [](const char* ofWells, const char* ofVisits) {
    return Format(R"({"layers": [{"id": 0, "source": "wells", "fields": [{"name": "%s", "visible": false}]}],
                      "tables": [{"id": 3, "source": "visits", "fields": [{"name": "%s", "visible": false}]}]})",
                  ofWells, ofVisits);
  };
  WellField data;
  EXPECT_EQ(refusal(data, hiding("editor", "note"), ""),
            "Failed to create replica. Editor tracking fields must be visible.");
  // "well" holds the global id that ties a visit to its well. Hiding it matters when layers 0 and
  // 3 are asked for, but not with layer 0 alone.
  EXPECT_EQ(refusal(data, hiding("a", "well"), R"("layers": [0, 3])"),
            "Layer id: 3 name: visits does not expose relationship key field: well.");
  EXPECT_EQ(refusal(data, hiding("a", "well"), ""), "absent");

  const auto treesWith = [](const char* table) {
    return Format(R"({"layers": [{"id": 0, "source": "trees"}], "tables": [{"id": 1, "source": "%s"}]})", table);
  };
  // The notes are branch versioned like the trees, so it is the Integer key that is refused and
  // not the registration.
  data.Relate("tree_notes", data.trees,
              data.Create(Class("notes").Integer("tree").History(Registration::BranchVersioned)), "tree");
  EXPECT_THAT(refusal(data, treesWith("notes"), R"("layers": [0, 1])"),
              HasSubstr("ObjectId-based relationships are not supported."));

  data.Create(Class("plain").Text("name"));
  EXPECT_THAT(refusal(data, treesWith("plain"), R"("layers": [0, 1])"),
              HasSubstr("Inconsistent data registration types"));

  // The entry in gpkg_contents lets a map name the view as a table. The request asks for layer 0
  // alone, the trees, and is refused all the same: one such dataset in the service is enough.
  data.Sql("CREATE VIEW named AS SELECT object_id, name FROM wells");
  data.Sql("INSERT INTO gpkg_contents(table_name, data_type, identifier) VALUES('named', 'attributes', 'named')");
  constexpr char kNotReady[] = "Service contains data that is not ready for sync.";
  EXPECT_EQ(refusal(data, treesWith("named"), ""), kNotReady);
  const WellField unprepared(Registration::NotVersioned);
  EXPECT_EQ(refusal(unprepared, WellField::kMap, ""), kNotReady);
  // As a service offers it that is not configured.
  EXPECT_THAT(OfflineService(unprepared, {}, "Query,Extract").CreateReplica().At("error/details"),
              HasSubstr("'orvane prepare'"));
}

// Both layers draw on the wells. The three services differ in their capabilities, from which the
// direction follows, and in the setting that forbids a table twice.
TEST(CreateReplica, OfTraditionalDataMayHaveATableTwiceUnlessItUploads) {
  const WellField data(Registration::Versioned);
  // Of the wells between 0 and 10, a = 0 leaves Other, and b = 2 leaves Near and Other. So Other
  // stands in both tables of the copy.
  constexpr char kTwice[] = R"({"layers": [{"id": 0, "source": "wells", "definition": "a = 0"},
                                           {"id": 1, "source": "wells", "definition": "b = 2"}]})";
  constexpr char kBoth[] = R"("layers": [0, 1])";
  EXPECT_THAT(OfflineService(data, {}, kOfflineCapabilities, kTwice).CreateReplica(kBoth).Error(),
              HasSubstr("Sync Direction: bidirectional (derived from service capabilities) is not supported."));
  EXPECT_THAT(OfflineService(data, {{"allowMultiLayersPerFeatureClassForSync", "false"}}, "Query,Sync", kTwice)
                  .CreateReplica(kBoth)
                  .Error(),
              HasSubstr("Multiple layers are referencing a dataset"));
  OfflineService reading(data, {}, "Query,Sync", kTwice);
  const auto copy = TestGeodatabase::CopyOf(reading.FileOf(reading.CreateReplica(kBoth)));
  EXPECT_THAT(Rows(copy.Open("wells"), "name"), ElementsAre("Other"));
  EXPECT_THAT(Rows(copy.Open("wells_1"), "name"), ElementsAre("Near", "Other"));
}

// A client's direction is derived from the capabilities and the caller, whatever it asks for:
// "download" still becomes "bidirectional". A server gets "download" unless it asks for more, and
// is refused where a client would be given less without an error.
TEST(CreateReplica, UploadsOnlyForThoseWhoMayEdit) {
  // Empty privileges differ from none: the reader may not edit, whereas a caller without
  // privileges set is judged by the capabilities alone.
  const TestCaller reader = {.user = "ben", .privileges = ""}, owner = {.user = "root", .isOwner = true};
  // Opens uploads to the service's owner even when the capabilities lack Update. It takes both:
  // the owner without the setting, or the setting with another caller, gets "download".
  const Settings ownerUploads = {{"allowSyncUploadToServiceOwner", "true"}};
  const char* const forServer = R"("targetType": "server", "syncDirection": "bidirectional")";
  const struct {
    const char* capabilities;
    TestCaller caller;
    Settings properties;
    const char *members, *expected;
  } cases[] = {
      {"Query,Sync,Update", {}, {}, R"("syncDirection": "download")", "bidirectional"},
      {"Query,Sync,Update", reader, {}, "", "download"},
      {"Query,Sync", {}, ownerUploads, R"("syncDirection": "bidirectional")", "download"},
      {"Query,Sync", owner, {}, "", "download"},
      {"Query,Sync", owner, ownerUploads, "", "bidirectional"},
      {"Query,Sync",
       {},
       {{"allowBranchVersionedSync", "false"}},
       "",
       "Branch versioned data is not supported for sync."},
      {"Query,Sync,Update", {}, {}, R"("targetType": "server")", "download"},
      {"Query,Sync,Update", {}, {}, forServer, "bidirectional"},
      {"Query,Sync,Update",
       reader,
       {},
       forServer,
       "The service capabilities do not allow syncDirection: bidirectional."},
      {"Sync,Update", {}, {}, "", "Invalid feature service capabilities configuration for sync."},
      {"Sync,Update", {}, {}, R"("syncModel": "none")", "Invalid feature service capabilities configuration for sync."},
  };
  const WellField data;
  for (const auto& [capabilities, caller, properties, members, expected] : cases) {
    // Capabilities and properties are given when a service starts, so each case has its own. The
    // caller set next replaces "ada", and `{}` makes it a nameless one.
    OfflineService service(data, properties, capabilities);
    service.caller = caller;
    EXPECT_EQ(DirectionOf(service, service.CreateReplica(members)), expected) << capabilities << " " << members;
  }
  OfflineService extracting(data, {}, "Query,Extract");
  EXPECT_EQ(extracting.CreateReplica().result, orvane::E_CAPABILITY_NOT_SUPPORTED);
  EXPECT_EQ(extracting.CreateReplica(R"("syncModel": "none")").status, 200);
}

// Uses archived data, for which "perLayer" is accepted and each layer has a generation of its own.
TEST(CreateReplica, NeedsAFreeNameAndFindsOneForTheNameless) {
  const WellField data(Registration::ArchivingOnly);
  OfflineService service(data);
  const auto named = [&](const char* name) {
    return service.CreateReplica(Format(R"("syncModel": "perLayer", "layers": [0, 3], "replicaName": "%s")", name));
  };
  // The "../" is part of the name and must not lead out of the output folder, which the comparison
  // of the parent path checks.
  const Answer first = named("../north");
  EXPECT_EQ(first.At("layerServerGens/*/id"), "0,3") << first.body;
  EXPECT_EQ(service.FileOf(first).parent_path(), service.Host().OutputFolder("test"));
  // Differs from the first in case alone, and counts as the same name.
  const Answer second = named("../NORTH");
  EXPECT_EQ(second.status, 500);
  EXPECT_EQ(second.Error(), "Replica with same name already exists.");
  // An empty name counts as none. It is asked for twice, as the second request must not be refused
  // as a duplicate of the first.
  EXPECT_THAT(named("").At("replicaName"), MatchesRegex("Opx_Qv.+"));
  EXPECT_THAT(named("").At("replicaName"), MatchesRegex("Opx_Qv.+"));
  EXPECT_THAT(named("rvk_qv").At("replicaName"), MatchesRegex("RVK_QV.+"));
  // Four of the five requests made a file; the refused one left none.
  EXPECT_EQ(service.OutputFiles().size(), 4u);
}

// The version comes with the replica and goes when it is unregistered. A replica that cannot
// upload has none.
TEST(ReplicaVersions, EachDownloadOfTraditionalDataHasOneThatGoesWithIt) {
  const WellField data(Registration::Versioned);
  OfflineService service(data);
  // The version's name takes the first 14 characters, with "_" for ".", then "_t_" and 13 digits,
  // which makes 30. The owner's name in `replicaVersion` is neither cut nor changed.
  service.caller.user = "anna.maria.longname.x";
  const Answer created = service.CreateReplica(R"("replicaName": "north")");
  ASSERT_THAT(Versions(data), ElementsAre(MatchesRegex("anna_maria_lon_t_[0-9]{13}"))) << created.body;
  const Answer listed = service.Ask("replicas", "", R"({"returnVersion": true, "returnLastSyncDate": true})");
  EXPECT_EQ(listed.At("items/*/replicaVersion"), "anna.maria.longname.x." + Versions(data)[0]);
  EXPECT_EQ(listed.At("items/*/lastSyncDate"), data.Sql("SELECT synced FROM kelvo_replica").at(0));

  // The count of versions below covers this refusal and the next request: neither may add one, the
  // second because a server gets "download" by default.
  const Answer again = service.CreateReplica(R"("replicaName": "north")");
  EXPECT_EQ(again.status, 400);
  EXPECT_EQ(again.Error(), "Replica with same name already exists.");
  EXPECT_EQ(service.CreateReplica(R"("replicaName": "reading", "targetType": "server")").status, 200);
  EXPECT_EQ(Versions(data).size(), 1u);

  EXPECT_EQ(service.Ask("", "unregisterReplica", Format(R"({"replicaID": "%s"})", created.At("replicaID"))).status,
            200);
  EXPECT_THAT(Versions(data), IsEmpty());
}

// Under this rule a user's replicas share one version, named like "ada_test", and a later one
// starts from the state it has by then.
TEST(ReplicaVersions, AUsersOwnIsReusedButNeverOneThatOnlyBearsItsName) {
  const WellField data(Registration::Versioned);
  OfflineService service(data, {{"syncVersionCreationRule", "versionPerUser"}});
  const auto namesTaken = [&] {
    return service.CreateReplica(Format(R"("dataFormat": "json", %s)", kEmbedded))
        .At("layers/0/features/*/attributes/name");
  };
  // Has the name and the owner of the version that the service would make, but was not made for a
  // replica. It must be left alone, so the service moves on to "ada_test_2".
  const ComPtr<IVersion> namesake = query<IVersion>(data.Get())->CreateVersion({"ada_test", 0});
  namesake->SetOwner("ada");
  EXPECT_EQ(namesTaken(), "Near,Other");
  EXPECT_THAT(Versions(data), ElementsAre("ada_test", "ada_test_2"));

  // Deletes Other, object id 2, in that version alone. The next replica lacks it, which proves
  // that the version was used again: a new one would have both wells, as ben's does below.
  service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "2", "gdbVersion": "ada.ada_test_2"})");
  EXPECT_EQ(namesTaken(), "Near");
  EXPECT_THAT(service.log.Texts(),
              Contains(MatchesRegex(".* ada.ada_test_2 .Access: private, Description: .*, Parent: DVN.DEFAULT. .*")));
  service.caller.user = "ben";
  EXPECT_EQ(namesTaken(), "Near,Other");
  // With "_test" this would make 34 characters. The request is refused, and no version with a
  // shortened name appears.
  service.caller.user = String(29, 'x');
  EXPECT_EQ(service.CreateReplica().status, 400);
  EXPECT_THAT(Versions(data), ElementsAre("ada_test", "ada_test_2", "ben_test"));
}

// Breaks the request at two late moments, once in the database and once in the file system. The
// rule gives a download a branch version, so that has to be taken back as well.
TEST(CreateReplica, ThatFailsLeavesNoRecordNoVersionAndNoFile) {
  const WellField data;
  OfflineService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
  // Any status from 400 up will do, as what remains is the point. Versions are read from the table
  // itself, not through the service.
  const auto expectNothingLeft = [&](const char* members) {
    EXPECT_GE(service.CreateReplica(members).status, 400) << members;
    EXPECT_EQ(service.Ask("replicas").body, "[]");
    EXPECT_THAT(Versions(data), IsEmpty());
    EXPECT_THAT(service.OutputFiles(), IsEmpty());
  };
  // After the rows and the attachments' files are written, and the version is made.
  data.Sql("CREATE TRIGGER refuse BEFORE UPDATE OF for_replica ON kelvo_version BEGIN SELECT raise(ABORT, 'no'); END");
  expectNothingLeft(R"("dataFormat": "json", "returnAttachments": true)");
  // The trigger is stored in the database. Left there, it would end the next request before that
  // one's own failure is reached.
  data.Sql("DROP TRIGGER refuse");

  // After the registration: the file is gone when it is to be put in its place.
  const CapturedLog everyLevel;
  // The log line serves as a signal: the sink empties the folder when the request writes it.
  // `everyLevel` asks for levels up to 100, so that the line gets through. The lambda refers to
  // `service`, so it must not be called once that is gone.
  SetLogSink([&](std::string_view line) {
    if (line.find("Generating JSON response") == line.npos) return;
    for (const auto& entry : std::filesystem::directory_iterator(service.Host().OutputFolder("test")))
      remove_all(entry);
  });
  expectNothingLeft("");
}

// The request checks the input and answers with the address of a status; RunJobs makes the replica
// later, when the caller's request is long answered.
TEST(CreateReplica, AsAJobIsCheckedAtOnceAndMadeLaterForItsCaller) {
  const WellField data;
  OfflineService service(data, OnlyOwnRows());
  EXPECT_EQ(service.CreateReplica(R"("async": true, "layers": [9])").status, 400);
  const String statusUrl =
      service.CreateReplica(Format(R"("async": true, "replicaName": "north", %s)", kEmbedded)).At("statusUrl");
  // Ask takes a resource below the root, so what stands before "jobs/" is cut off.
  const String job = statusUrl.substr(statusUrl.find("jobs/"));
  EXPECT_THAT(service.Ask(job).body, StartsWith(R"({"resultUrl":"","replicaName":"north","submissionTime")"));
  EXPECT_EQ(service.Ask("replicas").body, "[]");

  // Run by hand, so that the waiting state can be looked at first: an empty "resultUrl" and no
  // replica.
  RunJobs(service.Host(), 0);
  const Answer done = service.Ask(job);
  ASSERT_EQ(done.At("status"), "Completed") << done.body;
  EXPECT_EQ(done.At("targetType"), "client");
  EXPECT_EQ(service.Ask("replicas").At("items/*/replicaID"), done.At("replicaID"));
  // Other is ben's, so Near alone shows that the job chose the rows as for ada, who had asked. The
  // result is a file although the request said embedded.
  EXPECT_THAT(Rows(TestGeodatabase::CopyOf(service.FileAt(done.At("resultUrl"))).Open("wells"), "name"),
              ElementsAre("Near"));
}

// Another user's replica answers 401, one that does not exist 404, and an empty id 400. `caller`
// holds for the requests after it, so the order of the steps matters.
TEST(Replicas, AreSeenAndUnregisteredByTheirOwnersAndTheServicesOwner) {
  const WellField data;
  OfflineService service(data);
  const auto unregister = [&](const String& id) {
    return service.Ask("", "unregisterReplica", Format(R"({"replicaID": "%s"})", id));
  };
  const String ofAda = service.CreateReplica(R"("replicaName": "a")").At("replicaID");
  service.caller = {.user = "ben"};
  const String ofBen = service.CreateReplica(R"("replicaName": "b")").At("replicaID");
  EXPECT_EQ(service.Ask("replicas").At("items/*/replicaName"), "b");
  EXPECT_EQ(service.Ask("replicas/" + ofAda).status, 401);
  EXPECT_EQ(unregister(ofAda).status, 401);
  EXPECT_EQ(unregister("").status, 400);
  EXPECT_EQ(unregister(ofBen).body, R"({"success":true})");
  EXPECT_EQ(unregister(ofBen).status, 404);
  EXPECT_EQ(service.Ask("replicas/" + ofBen).status, 404);

  service.caller = {.user = "root", .isOwner = true};
  EXPECT_EQ(service.Ask("replicas/" + ofAda).At("replicaOwner"), "ada");
  EXPECT_EQ(unregister(ofAda).status, 200);
  EXPECT_EQ(service.Ask("replicas").body, "[]");
}

// A replica's record holds the address of the service. With the setting "false", a different host
// in it is enough for unregistering to be refused with 401.
TEST(Replicas, BelongToTheServiceUnderEveryHostNameUnlessItsSettingsSayOtherwise) {
  const WellField data;
  for (const auto& [ignoresHost, status] : {std::pair{"false", 401}, {"true", 200}}) {
    OfflineService service(data, {{"ignoreServiceDomainForReferenceReplicaValidation", ignoresHost}});
    const String id = service.CreateReplica().At("replicaID");
    // Puts "old." before the host in every record. In the second round this also changes the
    // replica that the first could not unregister, which does not matter, as each round asks for
    // its own id.
    data.Sql("UPDATE kelvo_replica SET service_url = replace(service_url, '://', '://old.')");
    EXPECT_EQ(service.Ask("", "unregisterReplica", Format(R"({"replicaID": "%s"})", id)).status, status);
  }
}

// The test plays the other writer by holding the write turn itself. The first replica has to be
// made before that, since making one needs the turn too.
TEST(Replicas, WaitForOtherWritersAndThenAskToTryAgain) {
  const WellField data;
  OfflineService service(data);
  const Answer created = service.CreateReplica();
  WriteTurn other;
  // With 0 ms the turn must be free at once. If it were not taken here, nothing would block the
  // requests below.
  ASSERT_TRUE(other.Await(data.Path(), std::chrono::milliseconds(0)));
  service.Limits().lockMilliseconds = 50;
  const String replica = Format(R"("replicaID": "%s")", created.At("replicaID"));
  const Answer refused[] = {
      service.CreateReplica(R"("replicaName": "new")"),
      service.Ask("", "synchronizeReplica",
                  Format(R"({%s, "replicaServerGen": %s})", replica, created.At("replicaServerGen"))),
      service.Ask("", "unregisterReplica", Format("{%s}", replica)),
  };
  for (const Answer& answer : refused) {
    EXPECT_EQ(answer.status, 503) << answer.body;
    EXPECT_THAT(answer.body, HasSubstr("Another edit is writing to the geodatabase. Try again later."));
  }
  EXPECT_THAT(service.log.Texts(), Contains("Another edit is writing to the geodatabase. Try again later."));
  other.End();
  // The first replica is still there and is the only one: the refused unregistering removed
  // nothing, and the refused creation added nothing.
  EXPECT_EQ(service.Ask("replicas").At("items/*/replicaID"), created.At("replicaID"));
}

// A copied file stands at the generation of its original. Its registration must begin there, or
// changes made between copying and registering would never reach it.
TEST(Registration, ByReferenceGoesOnFromTheGenerationOfTheCopiedFile) {
  WellField data;
  OfflineService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
  const Answer original = service.CreateReplica();
  // Such a change. The version made for the copy must not have it: the count below is 3, for Near,
  // Other and Far, and Later would make it 4. Far counts because that query has no extent.
  data.AddWell("Later", 5, 1, 2, "ada");
  // Asks directly and not through CreateReplica, which would add its own layers and extent.
  const auto registerCopy = [&](const String& id, const char* more = kEmbedded) {
    return service.Ask("", "createReplica",
                       Format(R"({"replicaOptions": {"registerExistingData": {"refReplicaId": "%s"}}, %s})", id, more));
  };
  service.caller = {.user = "ben"};
  const Answer copy = registerCopy(original.At("replicaID"));
  ASSERT_EQ(copy.status, 200) << copy.body;
  EXPECT_EQ(KeysOf(copy.json), "replicaName,replicaID,transportType,responseType,syncModel,replicaServerGen");
  EXPECT_EQ(copy.At("replicaServerGen"), original.At("replicaServerGen"));
  EXPECT_EQ(service.Ask("replicas").At("items/*/replicaID"), copy.At("replicaID"));
  // Its version is as the file is.
  EXPECT_EQ(service
                .Ask("layers/0", "query",
                     Format(R"({"where": "1=1", "returnCountOnly": true, "gdbVersion": "%s"})", Versions(data).at(1)))
                .At("count"),
            "3");

  const Answer byAddress = registerCopy(original.At("replicaID"), R"("replicaName": "third")");
  EXPECT_EQ(byAddress.At("responseType"), "kelvoReplicaResponseTypeInfo");
  EXPECT_EQ(service.DocumentAt(service.FileOf(byAddress)).At("replicaName"), "third");
  EXPECT_EQ(registerCopy(GuidText(NewGuid())).status, 404);
  // "third" is the name of a replica, but the reference has to be an id.
  EXPECT_EQ(registerCopy("third").status, 404);
}

// With these settings ada's file holds her rows alone, so ben may not register it. User names are
// compared without case, so "ADA" is the same user. A replica made by the service's owner is open
// to ben.
TEST(Registration, ByReferenceRefusesRowsThatWereChosenForAnotherUser) {
  const WellField data;
  OfflineService service(data, {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}});
  const struct {
    TestCaller maker, copier;
    int status;
  } cases[] = {{{.user = "ada"}, {.user = "ben"}, 403},
               {{.user = "ada"}, {.user = "ADA"}, 200},
               {{.user = "chief", .isOwner = true}, {.user = "ben"}, 200}};
  for (const auto& one : cases) {
    service.caller = one.maker;
    const String id = service.CreateReplica().At("replicaID");
    service.caller = one.copier;
    const Answer copy = service.Ask(
        "", "createReplica",
        Format(R"({"replicaOptions": {"registerExistingData": {"refReplicaId": "%s"}}, %s})", id, kEmbedded));
    EXPECT_EQ(copy.status, one.status) << one.maker.user << copy.body;
  }
}

TEST(Registration, PerLayerTakesTheLayersAndGenerationsThatAreNamed) {
  const WellField data(Registration::ArchivingOnly);
  OfflineService service(data);
  const Answer original = service.CreateReplica(R"("syncModel": "perLayer", "layers": [0, 1])");
  // CreateReplica still adds its "layers": "0", yet layer 1 alone is registered: the list in the
  // options decides.
  const auto registerCopy = [&](Moment generation) {
    return service.CreateReplica(Format(R"(%s, "replicaOptions": {"registerExistingData": {"refReplicaId": "%s",
                                           "refLayerServerGens": [{"id": 1, "serverGen": %d}]}})",
                                        kEmbedded, original.At("replicaID"), generation));
  };
  // One less than the original's generation, so the answer shows that the given number is used.
  // Twice that number lies beyond what the data has reached, and is refused.
  const Moment earlier = LeadingInteger(original.At("layerServerGens/1/serverGen")) - 1;
  EXPECT_EQ(registerCopy(earlier).At("layerServerGens"), Format(R"([{"id":1,"serverGen":%d}])", earlier));
  EXPECT_EQ(registerCopy(earlier * 2).Error(), "Failed to register replica on the server.");
}

// The other server brings the id and both generations, and they are recorded as given. The 7 is
// arbitrary and just has to come back unchanged.
TEST(Registration, ForAServerKeepsItsIdAndGenerations) {
  const WellField data;
  OfflineService service(data);
  const Moment now = data->GetMoment();
  const String id = GuidText(NewGuid());
  const String request = Format(R"(%s, "targetType": "server", "replicaOptions": {"registerReplicaForServer":
      {"refReplicaId": "%s", "refReplicaServerGen": %d, "refReplicaServerSibGen": 7}})",
                                kEmbedded, id, now);
  const Answer registered = service.CreateReplica(request);
  EXPECT_EQ(registered.At("replicaID"), id) << registered.body;
  EXPECT_EQ(registered.At("replicaServerGen"), std::to_string(now));
  EXPECT_EQ(registered.At("replicaServerSibGen"), "7");
  EXPECT_THAT(service.CreateReplica(request).Error(), HasSubstr("a replica with this ID cannot be registered"));
  EXPECT_THAT(service.OutputFiles(), IsEmpty());
}

// Each setting closes one direction and must leave the other open, so both are tried under either.
// "absent" stands for an answer without an error.
TEST(Registration, ForAServerGoesOnlyTheWaysThatTheServiceAllows) {
  const WellField data;
  for (const auto& [setting, refused] : {std::pair{"allowOneWayRegisterReplicaForServer", "download"},
                                         {"allowBidirectionalRegisterReplicaForServer", "bidirectional"}}) {
    OfflineService service(data, {{setting, "false"}});
    for (const std::string_view direction : {"download", "bidirectional"}) {
      const Answer answer = service.CreateReplica(
          Format(R"("targetType": "server", "syncDirection": "%s", "replicaOptions": {"registerReplicaForServer": {}})",
                 direction));
      const String refusal =
          Format("Service does not allow syncDirection: %s for register replica for server.", direction);
      EXPECT_EQ(answer.Error(), direction == refused ? refusal : "absent") << setting;
    }
  }
}

}  // namespace
}  // namespace kelvo::test
