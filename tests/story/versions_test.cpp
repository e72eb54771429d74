// What hangs on a row follows it through versions: attachments, and the model of a 3D object.

#include "office.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;

// Picks object 1 of layer 0 for the steps that work on chosen rows. In the tests of models that is
// house 1.
const Parameters kFirstRow = {{"rows", R"([{"layerId": 0, "objectIds": [1]}])"}};

using AttachmentsInVersions = Office;

TEST_F(AttachmentsInVersions, StayThereUntilThePostAndThenReachReplicasAndChanges) {
  MakeWells();
  Prepare(R"("history": "branches", "tables": [{"name": "wells", "attachments": true}])");
  Serve();
  // Attached before the generations and the replica are taken: so it is in the copy from the start
  // and not among the changes that are asked for at the end.
  Attach(2, "old.txt");
  const Parameters generations = Generations();
  FieldCopy copy = TakeReplica();
  // Synchronises before it reads, so each call tells what the default version offers a replica at
  // that moment.
  const auto filesInCopy = [&] {
    Synchronise(copy);
    return copy.Rows("SELECT name FROM wells_attachments");
  };

  const Draft draft = StartDraft("photos");
  Attach(1, "new.txt", draft.in);
  // Well 2 goes in the draft and takes old.txt with it there, while the default version keeps
  // both.
  Edit(0, draft.in + Parameters{{"deletes", "[2]"}});
  // new.txt has the id 2 because old.txt was the first. The same address without the version must
  // answer 404, as the file is not posted yet.
  EXPECT_EQ(Ask(kFeatures, "/0/1/attachments/2", draft.in).body, "new.txt");
  EXPECT_EQ(Ask(kFeatures, "/0/1/attachments/2").status, 404);
  EXPECT_EQ(AttachmentNames(draft.in), "new.txt");
  EXPECT_EQ(AttachmentNames(), "old.txt");
  EXPECT_THAT(filesInCopy(), ElementsAre("old.txt"));

  Post(draft);
  EXPECT_EQ(AttachmentNames(), "new.txt");
  EXPECT_THAT(filesInCopy(), ElementsAre("new.txt"));
  // The first file added since the generations is new.txt, and its address must work without
  // naming the draft.
  EXPECT_EQ(Fetch(ChangesSince(generations).At("edits/0/attachments/adds/0/url")).body, "new.txt");
}

// House 1 has the model of size 1, and house 2 has none.
class ModelsInVersions : public Office {
 protected:
  ModelsInVersions() {
    Prepare(R"("spatialReference": 25832, "history": "branches",
               "tables": [{"name": "houses", "geometry": "MultiPatch", "objects3d": true}])");
    Serve();
    // The global ids are given by the test, so that SetModel can name a house by its number.
    // Adding house 1 first also gives it the object id 1, on which kFirstRow relies.
    for (const int house : {1, 2}) {
      Edit(0, {{"useGlobalIds", "true"},
               {"adds",
                Format(R"([{"attributes": {"global_id": "%s", "kelvo3do_ox": 0, "kelvo3do_oy": 0}}])", Id(house))}});
    }
    SetModel(1);
  }

  // A triangle that reaches `size` metres to the east, in a file named after that.
  void SetModel(int size, const Parameters& in = {}, int house = 1) const {
    // For size 2 the corners are (0, 0, 0), (2, 0, 0) and (0, 1, -1), so the box reaches 2 to the
    // east. The house has its origin at 0, and the extent then shows the size itself.
    const String model = EncodeBase64(Format("v 0 0 0\nv %d 0 0\nv 0 1 -1\nf 1 2 3\n", size));
    const String assets = Format(R"([{"assetType": "3D_obj", "assetData": "%s"}])", model);
    // The upload comes first, as its hash is what the asset map refers to. It names no version:
    // only the map, added with `in`, belongs to one.
    const String hash = Done(Ask(kFeatures, "/0/uploadAssets", {{"assets", assets}})).At("uploadResults/0/assetHash");
    const String maps =
        Format(R"({"adds": [{"globalId": "%s", "parentGlobalId": "%s", "assetName": "%d.obj", "assetHash": "%s"}]})",
               GuidText(NewGuid()), Id(house), size, hash);
    Edit(0, in + Parameters{{"useGlobalIds", "true"}, {"assetMaps", maps}});
  }

  // The files of all houses, and how far their boxes reach.
  String Model(const Parameters& in = {}) const {
    const auto query = [&](const Parameters& more) {
      return Done(Ask(kFeatures, "/0/query", in + more + Parameters{{"where", "1=1"}}));
    };
    // With one model of size 1 this gives "1.obj,1.glb to 1": the uploaded file, the glb that is
    // offered beside it, and the eastern end of the extent. Files and box are compared in one
    // text, so a box left from an older model shows up.
    return All(query({{"formatOf3DObjects", "any"}}), "assetMaps/*/assetName") + " to " +
           query({{"returnExtentOnly", "true"}}).At("extent/bbox/2");
  }
};

TEST_F(ModelsInVersions, ConflictAsAWholeAndAreRestoredAsAWhole) {
  const Draft draft = StartDraft("higher");
  // The draft gets model 2 and the default version model 3, which makes a conflict in the same
  // house. The draft keeps its 2 after the reconcile, until restoreRows brings the 3 with its
  // files and its box.
  SetModel(2, draft.in);
  EXPECT_EQ(Model(), "1.obj,1.glb to 1");
  SetModel(3);
  EXPECT_EQ(Done(Ask(kVersions, draft.address + "reconcile", draft.in)).At("hasConflicts"), "true");
  EXPECT_EQ(Model(draft.in), "2.obj,2.glb to 2");
  Done(Ask(kVersions, draft.address + "restoreRows", draft.in + kFirstRow));
  EXPECT_EQ(Model(draft.in), "3.obj,3.glb to 3");

  // Both sides change once more, and this time the post lets the draft's 4 replace the 5.
  SetModel(4, draft.in);
  SetModel(5);
  Post(draft);
  EXPECT_EQ(Model(), "4.obj,4.glb to 4");
}

// Its box is that of the model which it had.
TEST_F(ModelsInVersions, StayWithARowThatStaysInAConflict) {
  const Draft draft = StartDraft("deeper");
  // The draft changes only the height of the house, never its model. When the other side then
  // changes the model or deletes the row, the row of the draft stays, and its model 1 has to stay
  // with it. Each call takes another depth, so that the draft has something new to conflict.
  const auto reconcile = [&](int depth, const std::function<void()>& meanwhile) {
    Edit(0,
         draft.in + Parameters{{"updates", Format(R"([{"attributes": {"object_id": 1, "kelvo3do_oz": %d}}])", depth)}});
    meanwhile();
    EXPECT_EQ(Done(Ask(kVersions, draft.address + "reconcile", draft.in)).At("hasConflicts"), "true");
    EXPECT_EQ(Model(draft.in), "1.obj,1.glb to 1");
  };
  reconcile(-1, [&] { SetModel(3); });
  // Posting the row turns the default version back from model 3 to model 1, though the draft never
  // touched the model.
  Post(draft);
  EXPECT_EQ(Model(), "1.obj,1.glb to 1");
  // Here the other side has no row left at all, and the draft still shows the house with its
  // model.
  reconcile(-2, [&] { Edit(0, {{"deletes", "[1]"}}); });
}

TEST_F(ModelsInVersions, GoWithAChosenRowThatIsPostedOrBroughtBack) {
  const Draft draft = StartDraft("higher");
  const auto withFirstRow = [&](const char* step) { Done(Ask(kVersions, draft.address + step, draft.in + kFirstRow)); };
  const auto deleteFirstRow = [&] { Edit(0, draft.in + Parameters{{"deletes", "[1]"}}); };
  // The deletion takes the model away in the draft, and restoring the row must bring back both.
  deleteFirstRow();
  withFirstRow("restoreRows");
  EXPECT_EQ(Model(draft.in), "1.obj,1.glb to 1");

  SetModel(2, draft.in);
  // House 2 gets a model that is not among the chosen rows. After the partial post the default
  // version has model 2 of house 1 and nothing of this one.
  SetModel(3, draft.in, 2);
  withFirstRow("partialPost");
  EXPECT_EQ(Model(), "2.obj,2.glb to 2");

  deleteFirstRow();
  withFirstRow("post");
  // Posting the deletion of house 1 removes its maps as well, and the model of house 2 waits in
  // the draft. So the table for the default version is empty, while the draft still shows 3.
  EXPECT_THAT(RowsOfFile(data, "SELECT count(*) FROM houses__assetmaps"), ElementsAre("0"));
  EXPECT_EQ(Model(draft.in), "3.obj,3.glb to 3");
}

}  // namespace
}  // namespace kelvo::test
