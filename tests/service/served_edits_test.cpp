/*
 * Follows edits from the client's side: which are refused by the kind of workspace, the
 * capabilities or the content of a field, and what an accepted or undone edit leaves behind. The
 * tests send operations to a service and then look into the table itself, since an answer alone
 * doesn't show what was stored. Within a test the rows of earlier steps stay, and the expected
 * lists include them.
 */
#include "faces/interfaces.h"
#include "geodatabase/attachments.h"
#include "geodatabase/history.h"
#include "module/results.h"
#include "service/fixtures.h"
#include "sibling/rights.h"

// What the start decided, as a client that edits meets it.
namespace orvane::test {
namespace {

String Adds(std::string_view attributes) { return Format(R"({"adds": [{"attributes": %s}]})", attributes); }

TEST(ServedEditsTest, AGeodatabaseFolderIsReadOnlyWhateverTheCapabilities) {
  const TempFolder folder;
  const path place = folder.Path() / "town.gdb";
  const ComPtr<IWorkspace> workspace = CreateWorkspace(kFolderGeodatabaseFactory, place.string());
  const ComPtr<ITable> visits = workspace->CreateClass(Class("visits").Text("note").info, nullptr);
  // Written through the workspace itself, which does take rows. The refusal below is the
  // service's.
  Insert(visits, {{"note", "First"}});
  // Gives the version server a table with branch versions, so that its refusal isn't owed to the
  // lack of one.
  MakeHistory(workspace, "visits", Registration::BranchVersioned);

  TestService service(place, {.siblings = {kVersionManagementServer}});
  EXPECT_EQ(service.Ask("layers/0", "applyEdits", Adds(R"({"note": "Second"})")).result, E_CAPABILITY_NOT_SUPPORTED);
  EXPECT_EQ(service.AskSibling(kVersionManagementServer.type, "", "create", R"({"versionName": "plan"})").result,
            E_OPERATION_NOT_ENABLED);
  // Reading still works, and shows that the refused row wasn't added.
  const Answer answer = service.Ask("layers/0", "query", R"({"where": "1=1", "outFields": "note"})");
  EXPECT_EQ(answer.At("features/*/attributes/note"), "First") << answer.body;
}

TEST(ServedEditsTest, AnOperationNeedsItsCapability) {
  TestGeodatabase town;
  const auto visits = town.Create(Class("visits").Text("note"));
  Insert(visits, {{"note", "First"}});
  const Answer refused = TestService(town, {.capabilities = "Query"})
                             .Ask("layers/0", "addFeatures", R"({"features": [{"attributes": {"note": "Second"}}]})");
  EXPECT_EQ(refused.result, E_CAPABILITY_NOT_SUPPORTED);
  EXPECT_THAT(refused.body, HasSubstr("The requested capability is not supported."));

  TestService updating(town, {.capabilities = "Query,Update"});
  // Only the update is covered by the capabilities. The add must leave no row, or a second one
  // would appear beside Changed.
  updating.Ask("layers/0", "applyEdits", Adds(R"({"note": "Second"})"));
  updating.Ask("layers/0", "applyEdits", R"({"updates": [{"attributes": {"object_id": 1, "note": "Changed"}}]})");
  EXPECT_THAT(Rows(visits, "note"), ElementsAre("Changed"));

  EXPECT_EQ(TestService(town, {.capabilities = ""}).Ask("", "queryDomains", R"({"layers": [0]})").result, S_OK);
}

TEST(ServedEditsTest, ANullElementOfAListAddsNoRow) {
  TestGeodatabase town;
  const auto visits = town.Create(Class("visits").Text("note"));
  const TestService service(town);
  const auto list = ToObject(DataObjectArray{});
  // The list now has a null in front of a real element. The null is passed over without a result
  // of its own, hence the count of 1.
  Must(query<IXMLObjectArrayImpl>(list)->AddElement(nullptr));
  list->Value().push_back({.properties = MakePropertySet({{"note", "Seen"}})});

  ComPtr<IEditResults> results;
  ASSERT_OK(query<IGraphicOrvane>(&service.Service())->Add(0, ToFace(DataObjects{list->Value()}), results.Out()));
  EXPECT_EQ(results->Count(), 1);
  EXPECT_THAT(Rows(visits, "note"), ElementsAre("Seen"));
}

TEST(ServedEditsTest, MarkupIsTakenOnlyInTrustedFields) {
  TestGeodatabase town;
  const auto roads = town.Create(Class("Roads").Text("NAME").Text("NOTE"));
  // The two fields are sent in separate calls, so refusing one can't take the other with it. The
  // table is shared by the three calls, and its rows add up.
  const auto addBoth = [&](const Settings& properties) {
    TestService service(town, {.properties = properties});
    service.Ask("layers/0", "applyEdits", Adds(R"({"NAME": "<script>"})"));
    service.Ask("layers/0", "applyEdits", Adds(R"({"NOTE": "<script>"})"));
    return Rows(roads, "NAME, NOTE");
  };
  EXPECT_THAT(addBoth({}), IsEmpty());
  // NOTE alone is trusted in Roads, so one of the two adds gets through. With the prevention
  // turned off both do, which makes three rows in the end.
  EXPECT_THAT(addBoth({{"xssTrustedFields", R"({"Roads": "NOTE"})"}}), ElementsAre("null|<script>"));
  EXPECT_THAT(addBoth({{"xssPreventionEnabled", "false"}}),
              ElementsAre("null|<script>", "<script>|null", "null|<script>"));
}

TEST(ServedEditsTest, AnEditThatIsUndoneTellsNoSubscriber) {
  TestGeodatabase town;
  // The limit of 5 lets Fine in and refuses Far too long, and rollbackOnFailure then has to undo
  // the first as well.
  const auto visits = town.Create(Class("visits").Text("note", 5).History(Registration::ArchivingOnly));
  const int64_t file =
      town.EnableAttachments(visits)->Add(Insert(visits, {{"note", "First"}}), {.name = "a.txt", .data = "a"});
  TestService service(town, {.webhookEvents = "rowsCreated,attachmentsDeleted"});

  service.Ask("layers/0", "applyEdits", R"({"rollbackOnFailure": true,
      "adds": [{"attributes": {"note": "Fine"}}, {"attributes": {"note": "Far too long"}}]})");
  // Without a real rollback there would be nothing to keep quiet about, so the test ends here if a
  // row was left.
  ASSERT_THAT(Rows(visits, "note"), ElementsAre("First"));
  const Answer answer =
      service.Ask("layers/0/features/1", "deleteAttachments", Format(R"({"attachmentIds": "%d"})", file));

  const auto messages = service.QueuedWebhooks();
  // The deletion is sent as usual. A trace of the undone row would show up as another message or
  // as rowsCreated in this one.
  ASSERT_EQ(messages.size(), 1u) << answer.body;
  EXPECT_EQ(JsonAt(messages[0], "events/*"), "attachmentsDeleted");
}

TEST(ServedEditsTest, ItsOwnEditsDoNotHaveTheServiceBuiltAnew) {
  TestGeodatabase town;
  town.Create(Class("visits").Text("note").History(Registration::BranchVersioned));
  const auto foreign = TestGeodatabase::Foreign(ForeignTable("visits", "note TEXT"));
  // The list needs elements of one type, and `foreign` is const, so `town` is taken as const too.
  for (const TestGeodatabase* data : {&std::as_const(town), &foreign}) {
    TestService service(*data);
    const ComPtr<GraphicOrvane> first = &service.Service();
    // The second request comes after the first has changed the file. A service that took its own
    // edit for somebody else's would be replaced there.
    for (int round = 0; round < 2; ++round) service.Ask("layers/0", "applyEdits", Adds(R"({"note": "Seen"})"));
    EXPECT_THAT(Rows(data->Open("visits"), "note"), ElementsAre("Seen", "Seen"));
    EXPECT_EQ(&service.Service(), first.Get());
  }
}

}  // namespace
}  // namespace orvane::test
