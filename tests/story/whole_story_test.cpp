// One file from its making to its export, through every capability in turn; and a file in use that gets a new plan.

#include "office.h"
#include "support/gdal.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using ::testing::ThrowsMessage;
using Story = Office;

// Sorted by depth, so the result does not depend on the row numbers in the copy. A well reads like
// "one|11".
std::vector<String> Wells(const FieldCopy& copy) { return copy.Rows("SELECT name, depth FROM wells ORDER BY depth"); }

TEST_F(Story, LeadsFromAFileOfGdalThroughFieldAndVersionToAnExport) {
  constexpr int kPointErrors = 2;
  // Must exist before Serve, whose configuration contains its address.
  const Subscriber subscriber;
  MakeWells();
  Prepare(R"("history": "branches", "validation": true, "tables": [{"name": "wells", "tracking": true,
      "rules": [{"name": "shallow", "kind": "Validation", "expression": "depth < 100", "message": "Too deep."}]}])");
  Serve({}, Format(R"(, "webhooks": [{"url": "%s", "events": "rowsCreated,versionPosted"}])", subscriber.Url()));

  // Ann measures one well in the field, and finds a new one.
  FieldCopy copy = TakeReplica();
  // The copy is edited by GDAL, as any other program would do it, and nothing reaches the service
  // before Synchronise.
  EditWithGdal(copy.Path(), "UPDATE wells SET depth = 11 WHERE name = 'one'");
  GdalScript(copy.Path(), R"py(
wells = data.GetLayerByName("wells")
found = ogr.Feature(wells.GetLayerDefn())
found["name"], found["depth"] = "four", 40
found.SetGeometry(ogr.CreateGeometryFromWkt("POINT (4 4)"))
wells.CreateFeature(found)
)py");
  Synchronise(copy);
  // Wells 1 and 4 came with Ann's upload and name her as the editor. Wells 2 and 3 were not
  // touched and have none.
  EXPECT_EQ(Values(0, "depth"), "11,20,30,40");
  EXPECT_EQ(Values(0, "editor"), "ann,null,null,ann");
  EXPECT_NE(subscriber.Await("rowsCreated"), "");
  // Taken after Ann's first upload, so that her edits up to here are not among the changes that
  // are asked for later.
  const Parameters generations = Generations();

  // Bob works in a version, where validation finds his slip.
  user = "bob";
  const Draft draft = StartDraft("drilling");
  const auto setDepth = [&](int depth) {
    Edit(0, draft.in + Parameters{{"updates", Format(R"([{"attributes": {"fid": 2, "depth": %d}}])", depth)}});
  };
  // Evaluates only what the draft has changed, and returns the messages of the errors in it. An
  // empty text means that there are none.
  const auto validate = [&] {
    const Parameters rules = {{"evaluationType", R"(["validationRules"])"}, {"changesInVersion", "true"}};
    Done(Ask(kValidation, "/evaluate", draft.in + rules));
    return Values(kPointErrors, "ErrorMessage", draft.in);
  };
  const char* const five = R"([{"attributes": {"name": "five", "depth": 50},
                                "geometry": {"type": "Point", "coordinates": [5, 5]}}])";
  Edit(0, draft.in + Parameters{{"adds", five}, {"deletes", "[3]"}});
  // 220 breaks the rule of less than 100, and the error shows in the draft but not in the default
  // version. With 22 the next evaluation removes it again.
  setDepth(220);
  EXPECT_EQ(validate(), "Too deep.");
  EXPECT_EQ(Values(kPointErrors, "ErrorMessage"), "");
  setDepth(22);
  EXPECT_EQ(validate(), "");

  // Ann sees none of it yet, and goes on.
  user = "ann";
  EXPECT_EQ(ChangesSince(generations).At("edits/0/features/adds"), "[]");
  EditWithGdal(copy.Path(), "UPDATE wells SET depth = 44 WHERE name = 'four'");
  Synchronise(copy);
  // Ann's copy still has "two" with 20 and the well "three", which Bob has changed and deleted in
  // his draft.
  EXPECT_THAT(Wells(copy), ElementsAre("one|11", "two|20", "three|30", "four|44"));

  user = "bob";
  // Post returns its moment, and the message to the subscriber must carry the same one.
  const String posted = Post(draft);
  EXPECT_THAT(subscriber.Await("versionPosted"), HasSubstr(R"("editMoment":)" + posted));

  user = "ann";
  // The changes join what Bob has posted with what Ann has uploaded meanwhile: 22 is his, 44 is
  // hers. The added "five" and the deleted "three" come from the draft.
  const HttpResult changes = ChangesSince(generations);
  EXPECT_EQ(All(changes, "edits/0/features/adds/*/attributes/name"), "five");
  EXPECT_EQ(All(changes, "edits/0/features/updates/*/attributes/depth"), "22,44");
  EXPECT_EQ(All(changes, "edits/0/features/deletes/*/attributes/name"), "three");
  Synchronise(copy);
  EXPECT_THAT(Wells(copy), ElementsAre("one|11", "two|22", "four|44", "five|50"));

  // The export is read back by ogr2ogr, which writes the points as X and Y, so one comparison
  // covers geometry, names and depths of all four wells.
  const String exported = Gdal({"ogr2ogr", "-f", "CSV", "/vsistdout/", Export("geojson"), "-select", "name,depth",
                                "-lco", "GEOMETRY=AS_XY", "-lco", "STRING_QUOTING=IF_NEEDED"});
  EXPECT_EQ(exported, "X,Y,name,depth\n1,1,one,11\n2,2,two,22\n4,4,four,44\n5,5,five,50\n");
  // Serving ends first, so that GDAL checks the file as the service leaves it behind.
  StopServing();
  EXPECT_EQ(GdalComplaints(data), "");
  EXPECT_EQ(GdalComplaints(copy.Path()), "");
}

TEST_F(Story, GoesOnWhenAFileWithVersionsAndReplicasGetsAnotherPlan) {
  const auto plan = [](const char* members) {
    return Format(R"("history": "branches", "tables": [{"name": "wells", %s}])", members);
  };
  MakeWells();
  Prepare(plan(R"("tracking": true)"));
  Serve();
  FieldCopy copy = TakeReplica();
  // This edit is left in the copy and the next one in the draft, so both are still open when the
  // plan changes.
  EditWithGdal(copy.Path(), "UPDATE wells SET depth = 11 WHERE name = 'one'");
  const Draft draft = StartDraft("drilling");
  Edit(0, draft.in + Parameters{{"updates", R"([{"attributes": {"fid": 2, "name": "the second", "depth": 22}}])"}});
  StopServing();

  EXPECT_THAT(Prepare(plan(R"("tracking": true)")), StartsWith("Nothing changed"));
  // The names "one", "two" and "three" fit into 5 characters, but "the second" in the draft has
  // 10. So the plan fails on the version alone, and the message says which version and row. The
  // next plan allows 10, which is just enough.
  EXPECT_THAT([&] { Prepare(plan(R"("fields": [{"name": "name", "length": 5}])")); },
              ThrowsMessage<std::runtime_error>(HasSubstr("in the version ann.drilling: In row 2")));
  Prepare(plan(R"("attachments": true,
                  "fields": [{"name": "name", "length": 10}, {"name": "colour", "type": "String", "default": "red"}])"));
  Serve();

  // The default of the new field reaches the rows of a draft that was started before the field
  // existed.
  EXPECT_EQ(Values(0, "colour", draft.in), "red,red,red");
  Edit(0, draft.in + Parameters{{"updates", R"([{"attributes": {"fid": 3, "colour": "blue"}}])"}});
  Attach(2, "log.txt", draft.in);
  EXPECT_EQ(AttachmentNames(), "");
  Post(draft);
  // The copy was taken under the first plan. It still uploads its 11 and gets the posted "the
  // second|22" in return.
  Synchronise(copy);
  EXPECT_THAT(Wells(copy), ElementsAre("one|11", "the second|22", "three|30"));
  EXPECT_EQ(Values(0, "depth"), "11,22,30");
  EXPECT_EQ(Values(0, "colour"), "red,red,blue");
  EXPECT_EQ(AttachmentNames(), "log.txt");
}

}  // namespace
}  // namespace kelvo::test
