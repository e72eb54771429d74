/*
 * Runs edits on a small table of wells and checks what is left in it when they succeed, fail, are
 * repeated or belong to a session. The edits come in three ways: as a function given to
 * PerformEdit, as a request to the service, and as direct calls that take rows or attachments and
 * fill a list of results. A test builds its own wells, which begin with the rows Old and Deep, and
 * then a service on top of them. Reading the names afterwards shows whether a failed edit was
 * undone, and the service's log shows the steps taken.
 */
#include "edit/engine.h"

#include "base/process.h"
#include "faces/com_edits.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using namespace orvane;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// This is the table as the service holds it, so that rows inserted through it take part in the
// unit of work of the service's workspace.
ITable* WellsOf(TestService& service) { return service.Service().layers.GetLayer(0)->source.table; }

TEST(EditEngine, WhatAnEarlierRequestLeftOpenIsUndoneNotSaved) {
  Wells town;
  TestService service(town);
  // Plays a request that began a unit and never ended it. Its row has to be undone before the new
  // edit begins, or it would be saved together with New.
  query<IUnitOfWork>(service.Service().data.workspace)->Start();
  Insert(WellsOf(service), {{"name", "Left over"}});

  PerformEdit(service.Service(), {.layerIds = {0}}, [&](EditSession&) { Insert(WellsOf(service), {{"name", "New"}}); });
  EXPECT_EQ(town.Names(), "Old,Deep,New");
  EXPECT_THAT(service.log.Texts(1), Contains(HasSubstr("rolled back")));
}

// Its failure would be lost, and half an edit saved.
static_assert(!std::is_constructible_v<EditWork, HRESULT (*)(EditSession&)>);

TEST(EditEngine, WorkThatThrowsOrLosesItsUnitIsAFailure) {
  Wells town;
  TestService service(town);
  const auto unit = query<IUnitOfWork>(service.Service().data.workspace);
  // The first mishap throws something that is no HResultError, the second closes the unit without
  // saving while the edit still runs. Both must reach the caller as an HResultError, with the row
  // gone and no unit left open.
  const std::function<void()> mishaps[] = {[] { throw std::bad_alloc(); }, [&] { unit->Stop(false); }};
  for (const auto& mishap : mishaps) {
    const auto work = [&](EditSession&) {
      Insert(WellsOf(service), {{"name", "Lost"}});
      mishap();
    };
    EXPECT_THROW(PerformEdit(service.Service(), {.layerIds = {0}}, work), HResultError);
    EXPECT_FALSE(unit->IsOpen());
    EXPECT_EQ(town.Names(), "Old,Deep");
  }
}

// Takes the place of the clock for as long as it lives and makes waiting free: Sleep only adds to
// a total, which is also the time that Milliseconds reports. The destructor withdraws it, as the
// pointer would dangle otherwise.
struct CountingClock : Clock {
  CountingClock() { SetClock(this); }
  ~CountingClock() override { SetClock(nullptr); }
  int64_t Milliseconds() override { return slept; }
  void Sleep(int64_t milliseconds) override { slept += milliseconds; }

  int64_t slept = 0;
};

TEST(EditEngine, AnEditOfARedefinedVersionIsMadeAgainNineteenTimes) {
  Wells town(Registration::Versioned);
  TestService service(town);
  // The inner lambda holds `failures` by reference, so it counts down over the attempts of one
  // call. With 19 the twentieth attempt is the first to succeed; with 20 the edit gives up after
  // the twentieth, and Guarded hands back the code. A single New at the end shows that the failed
  // attempts left no rows.
  const auto editFailing = [&](int failures) {
    return Guarded([&] {
      PerformEdit(service.Service(), {.layerIds = {0}}, [&](EditSession&) {
        Insert(WellsOf(service), {{"name", "New"}});
        if (failures-- > 0) Fail(E_VERSION_REDEFINED);
      });
    });
  };
  CountingClock clock;
  EXPECT_EQ(editFailing(20), E_VERSION_REDEFINED);
  EXPECT_EQ(clock.slept, 45'968);
  EXPECT_EQ(town.Names(), "Old,Deep");
  EXPECT_OK(editFailing(19));
  EXPECT_EQ(town.Names(), "Old,Deep,New");
  EXPECT_THAT(service.log.Texts(), Contains(HasSubstr("StopEditing (save) succeeded after 19 attempt(s).")));
}

TEST(EditEngine, TheTraceTellsTheStepsOfOneEditUnderOneTag) {
  Wells town;
  TestService service(town);
  const auto traceOf = [&](int depth) {
    service.log.Clear();
    service.Ask(
        "layers/0", "applyEdits",
        Format(R"({"adds": [%s], "rollbackOnFailure": true, "applyEditsOptions": {"utilityNetworkOptions": 3}})",
               Well("New", depth)));
    // Steps are joined in order under the tag that precedes the first brace. If one request wrote
    // under several tags, their number comes back instead and the comparison fails.
    std::map<String, String> byTag;
    for (const String& text : service.log.Texts()) {
      const auto [tag, step] = SplitOnce(text, '}');
      if (tag.starts_with("RequestId: ")) byTag[String(tag)] += step;
    }
    return byTag.size() == 1 ? byTag.begin()->second : Format("%d tags", byTag.size());
  };
  // Of the options 3 none is supported, which leaves 0. A successful edit adds nothing to this
  // text, whereas a depth of -1 is refused and adds the error and the stop without saving.
  const String start =
      ". InTransaction = false.. StartMultiuserEditing succeeded. ApplyEditsOptions.UtilityNetworkOptions 3 provided. "
      "Supported Utility Network Options: 0. Net Utility Network Options: 0";
  EXPECT_EQ(traceOf(1), start);
  EXPECT_EQ(traceOf(-1), start +
                             " Error while Performing Edits for GraphicOrvane::ApplyEdits."
                             " Performed StopEditing (without save).");
}

TEST(EditEngine, ABranchInASessionIsEditedByThatSessionAlone) {
  Wells town(Registration::BranchVersioned);
  // The session holds the branch before the service exists, so a request has to name it to get in:
  // without a sessionId it meets the lock, and with an unknown one it finds no session.
  const Guid session = StartEditSession(town.Branch("plan"));
  TestService service(town);
  const auto add = [&](const char* name, const String& more) {
    return service.Ask("layers/0", "applyEdits",
                       Format(R"({"adds": [%s], "gdbVersion": "plan", "returnEditMoment": true%s})", Well(name), more));
  };
  const String joined = Format(R"(, "sessionId": "%s")", session);
  const Answer first = add("First", joined);
  ASSERT_EQ(first.status, 200) << first.body;
  EXPECT_EQ(add("Outside", "").result, E_LOCK_CONFLICT);
  EXPECT_EQ(add("Unknown", Format(R"(, "sessionId": "%s")", NewGuid())).result, E_NO_SESSION_LOCK);
  EXPECT_THAT(service.log.Texts(), Contains(HasSubstr("Failed to ResumeServerSideSession for service: test and")));
  // Second is filed under the moment of First, while Third, sent without the parameter, gets a
  // later one.
  EXPECT_EQ(add("Second", joined + R"(, "usePreviousEditMoment": true)").At("editMoment"), first.At("editMoment"));
  EXPECT_GT(add("Third", joined).At("editMoment"), first.At("editMoment"));

  const ComPtr<ITable> planned = OpenTableAt(town.wells, "plan", -1);
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("Old", "Deep", "First", "Second", "Third"));
  EXPECT_EQ(town.Names(), "Old,Deep");
}

DataObjects RowsOf(std::initializer_list<Values> rows) {
  DataObjects objects;
  for (const Values& values : rows) {
    DataObject& object = objects.objects.emplace_back();
    Must(CreatePropertySet(object.properties.Out()));
    for (const auto& [name, value] : values) Must(object.properties->SetProperty(name, value));
  }
  return objects;
}

TEST(ComEdits, EditRowsAndAttachments) {
  Wells town;
  town.EnableAttachments(town.wells);
  TestService hosted(town);
  GraphicOrvane& service = hosted.Service();
  EditResults results;
  // The depth of -1 is refused. With rollbackOnFailure the call fails and New is undone too;
  // without it the call succeeds, New stays and its number is in results.at(0).
  const DataObjects goodAndBad = RowsOf({{{"name", "New"}}, {{"depth", -1}}});
  EXPECT_TRUE(Failed(Add(service, {.rollbackOnFailure = true}, 0, goodAndBad, &results)));
  EXPECT_OK(Add(service, {}, 0, goodAndBad, &results));
  EXPECT_OK(
      orvane::Update(service, {}, 0, RowsOf({{{"object_id", results.at(0).objectId}, {"name", "Newer"}}}), &results));
  EXPECT_EQ(town.Names(), "Old,Deep,Newer");

  Attachment file{.parentId = 1, .name = "a.txt", .contentType = "text/plain", .data = "hi"};
  EXPECT_EQ(AddAttachments(service, {}, 1, {&file, 1}, &results), E_INVALIDARG);
  EXPECT_OK(AddAttachments(service, {}, 0, {&file, 1}, &results));
  file.id = results.at(0).objectId;
  EXPECT_OK(UpdateAttachments(service, {.rollbackOnFailure = true}, 0, {file}, &results));
  EXPECT_OK(DeleteAttachments(service, {}, 0, {&file.id, 1}, &results));
  EXPECT_TRUE(results.at(0).succeeded);

  EXPECT_EQ(DeleteByID(service, {}, 7, std::vector<int64_t>{1}, &results), E_INVALIDARG);
  EXPECT_OK(DeleteByID(service, {}, 0, std::vector<int64_t>{1}, &results));
  // Old went by its number just above and Deep goes by its depth. Newer was never given a depth,
  // so the condition does not hold for it.
  EXPECT_OK(orvane::Delete(service, {}, 0, "depth > 50", MakeFilter()));
  EXPECT_EQ(town.Names(), "Newer");
}

TEST(ComEdits, OnlyMessagesAreHeldToCapabilities) {
  Wells town;
  TestService service(town);
  const TableEdits edits = {{.layerOrTableId = 0, .adds = RowsOf({{{"name", "New"}}}), .deletes = {{2}}}};
  TableEditResults results;
  // The capabilities do not cover the delete, so the whole call fails, even the add that Create
  // would allow. With nullopt nothing is held against them, and the new row gets number 3.
  EXPECT_EQ(ApplyEdits(service.Service(), {}, "Create,Editing", edits, &results), E_FAIL);
  EXPECT_EQ(town.Names(), "Old,Deep");
  EXPECT_OK(ApplyEdits(service.Service(), {}, std::nullopt, edits, &results));
  EXPECT_EQ(results.at(0).addResults.value().at(0).objectId, 3);
  EXPECT_EQ(town.Names(), "Old,New");
}

}  // namespace
}  // namespace kelvo::test
