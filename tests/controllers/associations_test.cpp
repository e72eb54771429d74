/*
 * Tests the associations and subnetwork sources of a utility network through the edit requests of
 * its service, and the rows that these leave behind. Requests are built as JSON and sent with
 * Associate, Edit or Service().Ask, and the tests then compare the answer with what Rows reads
 * from the tables. Later tests edit in a branch version as well as in the default one, then
 * reconcile and post, to show that associations follow the features they name. The last ones cover
 * access by owner and the dirty areas.
 */
#include "../geodatabase/version_helpers.h"
#include "com/error_info.h"
#include "water.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// The network allows connectivity only between valves and pipes, and containment only of strands
// in pipes. Tests of refused links depend on these being the only rules.
class Associations : public WaterNetwork {
 protected:
  Associations()
      : WaterNetwork(R"(, "rules": [{"type": "connectivity", "from": "valves", "to": "pipes"},
                                    {"type": "containment", "from": "pipes", "to": "strands"}])") {}

  // The arguments are the association type, then source and feature number of the from end and of
  // the to end. Type 1 is connectivity, 2 containment and 3 attachment.
  const String kValveToPipe = Link(1, kValveSource, 1, kPipeSource, 3);
  const String kStrandInPipe = Link(2, kPipeSource, 3, kStrandSource, 5);
};

TEST_F(Associations, AreStoredAsSentAndReportTheIdsThatTheyHave) {
  // The first link runs from pipe to valve, against the direction of its rule, and is accepted
  // because connectivity works both ways. Its GLOBALID is sent without useGlobalIds, so the row
  // gets another id and the answer must report that one. The second spells a field name in mixed
  // case.
  const Answer added = Associate({Link(1, kPipeSource, 3, kValveSource, 1,
                                       Format(R"(, "GLOBALID": "%s", "TOTERMINALID": 2, "TOFIRSTUNIT": 4,
                                                   "TOLASTUNIT": 7, "PERCENTALONG": 0.5)",
                                              Id(77))),
                                  Link(2, kPipeSource, 3, kStrandSource, 5, R"(, "IsContentVisible": 1)")});
  ASSERT_EQ(added.At("items/0/addResults/*/success"), "true,true") << added.body;
  EXPECT_EQ(added.At("items/0/addResults/*/globalId"), Join(Rows(associations, "GLOBALID"), ","));
  // Values that were not sent are stored as null, except ISCONTENTVISIBLE, which becomes 0.
  EXPECT_THAT(
      Rows(associations, "ASSOCIATIONTYPE, TOTERMINALID, TOFIRSTUNIT, TOLASTUNIT, PERCENTALONG, ISCONTENTVISIBLE"),
      ElementsAre("1|2|4|7|0.5|0", "2|null|null|null|null|1"));

  const String own = Link(1, kValveSource, 2, kPipeSource, 3, Format(R"(, "GLOBALID": "%s")", Id(77)));
  // With useGlobalIds the sent id is kept, which works only because the first request did not use
  // it. Sending the same id again fails, so three rows remain.
  EXPECT_EQ(Associate({own}, R"(, "useGlobalIds": true)").At("items/0/addResults/0/globalId"), Id(77));
  EXPECT_NE(Associate({own}, R"(, "useGlobalIds": true)").Error(), "absent");
  EXPECT_THAT(Rows(associations, "GLOBALID"), SizeIs(3));
}

TEST_F(Associations, OneThatTheNetworkRefusesUndoesAllAndSaysWhy) {
  // Each entry pairs one bad association with a part of the message it must cause. Containment has
  // a direction, so a strand that contains a pipe matches no rule. Unit ranges must ascend and
  // stay within the 1 to 10 of the feature, and PERCENTALONG is a fraction, not a percentage.
  const std::pair<String, String> cases[] = {
      {Link(7, kValveSource, 1, kPipeSource, 3), "The association type is not valid."},
      {Link(1, -1, 1, kPipeSource, 3), "cannot be read. FROMNETWORKSOURCEID must be given."},
      {Replace(kValveToPipe, Id(3), "the pipe"), "cannot be read. TOGLOBALID must be a GUID."},
      {Link(1, 9, 1, kPipeSource, 3), "The connectivity association could not be added. The network has no source 9."},
      {Link(1, kValveSource, 3, kPipeSource, 3), "valves has no feature " + Id(3)},
      {Link(2, kStrandSource, 5, kPipeSource, 3), "containment association could not be added. No rule allows"},
      {Link(3, kValveSource, 1, kPipeSource, 3), "No rule allows attachment from valves to pipes."},
      {Link(1, kValveSource, 1, kPipeSource, 3, R"(, "TOTERMINALID": 1)"), "pipes has no terminal 1."},
      {Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 3, "FROMLASTUNIT": 2)"), "3 to 2 are no range"},
      {Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 9, "FROMLASTUNIT": 12)"),
       "has the units 1 to 10, not 9 to 12."},
      {Link(1, kValveSource, 1, kPipeSource, 3, R"(, "PERCENTALONG": 50)"), "between 0 and 1"},
  };
  // More good ones than the network takes at once, so that some are stored when the bad one comes.
  const String good = Join(std::vector(260, kValveToPipe), ",");
  for (const auto& [bad, reason] : cases) {
    // The entry at index 4, with the feature that does not exist, is recognised by its address, so
    // the loop must bind by reference: a copy would never match. Moving entries changes which one
    // gets the 260 good links in front. The others follow a single good link.
    const Answer refused = Associate({&bad == &cases[4].first ? good : kValveToPipe, bad});
    EXPECT_THAT(refused.body, HasSubstr(reason));
    // The good links sent along must be gone as well, including those already stored.
    EXPECT_THAT(Rows(associations, "GLOBALID"), IsEmpty()) << reason;
  }
}

TEST_F(Associations, InBulkFeaturesAndRulesAreNotLookedAt) {
  // The text starts with a comma because it is appended inside a request body that already has a
  // member.
  constexpr char kBulk[] = R"(, "applyEditsOptions": {"utilityNetworkOptions": 1})";
  // Neither feature 8 nor 9 exists and no rule allows attachment, yet the bulk option lets it in.
  // An unknown source is still refused, and the message counts from 1, so the second link is
  // number 2.
  EXPECT_EQ(Associate({Link(3, kValveSource, 8, kPipeSource, 9)}, kBulk).At("items/0/addResults/0/success"), "true");
  EXPECT_THAT(Associate({kValveToPipe, Link(1, 9, 1, kPipeSource, 3)}, kBulk).body,
              AllOf(HasSubstr("no source 9"), HasSubstr("Number 2 of the list")));
  const Answer added =
      Service().Ask(Format("layers/%d", kAssociations), "addFeatures",
                    Format(R"({"features": [%s]%s})", Link(2, kValveSource, 8, kPipeSource, 9), kBulk));
  // The link through addFeatures is stored too, although no rule lets valves contain pipes. The
  // refused pair before it has left no row.
  EXPECT_THAT(Rows(associations, "ASSOCIATIONTYPE"), ElementsAre("3", "2")) << added.body;
}

TEST_F(Associations, AnUpdateChangesOnlyWhatMayChangeAndIsChecked) {
  const String id = Associate({kValveToPipe}).At("items/0/addResults/0/globalId");
  // The second argument is raw JSON placed after the first update, so that one request can carry
  // two.
  const auto update = [&](const String& first, std::string_view second = "") {
    return Edit(kAssociations, Format(R"("updates": [{"attributes": {"GLOBALID": "%s", %s}}%s])", id, first, second));
  };
  // The new TOGLOBALID is passed over without an error: the final check still finds pipe 3 as the
  // to end.
  EXPECT_EQ(update(Format(R"("FROMTERMINALID": 2, "ISCONTENTVISIBLE": 1, "TOGLOBALID": "%s")", Id(9)))
                .At("items/0/updateResults/0/success"),
            "true");
  EXPECT_THAT(update(R"("FROMTERMINALID": 3)").body, HasSubstr("could not be updated. valves has no terminal 3."));
  // The second update names no association, so the request fails as a whole. The first one, which
  // would set the terminal to 1, must not remain, and the next check finds 2.
  EXPECT_THAT(update(R"("FROMTERMINALID": 1)", R"(, {"attributes": {"FROMTERMINALID": 2}})").body,
              HasSubstr("incomplete"));
  EXPECT_THAT(Rows(associations, "FROMTERMINALID, ISCONTENTVISIBLE, TOGLOBALID"), ElementsAre("2|1|" + Id(3)));
}

TEST_F(Associations, AnUpdateMayNameItByItsObjectId) {
  ASSERT_EQ(Associate({Link(1, kValveSource, 1, kPipeSource, 3)}).Error(), "absent");
  const auto update = [&](int id) {
    // The name of the object id field comes from the table's own description, so the test does not
    // depend on how it is spelled.
    return Service().Ask(Format("layers/%d", kAssociations), "updateFeatures",
                         Format(R"({"features": [{"attributes": {"%s": %d, "FROMTERMINALID": 2}}]})",
                                associations->Info()->fields[associations->Info()->objectId].name, id));
  };
  EXPECT_EQ(update(1).At("updateResults/0/objectId"), "1") << update(1).body;
  EXPECT_THAT(Rows(associations, "FROMTERMINALID"), ElementsAre("2"));
  EXPECT_THAT(update(99).body, HasSubstr("Object 99"));
}

TEST_F(Associations, AreDeletedByIdOrByEndsAndAllOrNone) {
  const Answer added = Associate({kValveToPipe, kStrandInPipe, Link(1, kValveSource, 2, kPipeSource, 3)});
  const String second = added.At("items/0/addResults/1/globalId"), third = added.At("items/0/addResults/2/globalId");
  // Names the first association from its pipe end, the reverse of how it was stored, and must
  // still find it. A terminal of -1 stands for an end stored without one.
  const String reversed = Format(R"({"associationType": "connectivity", "fromGlobalId": "%s", "fromSourceId": 2,
      "fromTerminalId": -1, "toGlobalId": "%s", "toSourceId": 1, "toTerminalId": -1})",
                                 Id(3), Id(1));
  // Sends the valid reversed deletion together with another one. If the other is refused, the
  // first must not take effect either.
  const auto remove = [&](const String& other, int layer = kAssociations) {
    return Edit(layer, Format(R"("DeleteAssociations": [%s, %s])", reversed, other));
  };
  const String bySecondId = Format(R"({"globalId": "%s"})", second);
  // In turn: an id that does not exist, the right ends with the wrong type, the right ends beside
  // an unreadable id, and ends that are incomplete.
  for (const String& unknown :
       {Format(R"({"globalId": "%s"})", Id(9)), Replace(reversed, "connectivity", "attachment"),
        Replace(reversed, "{\"ass", R"({"globalId": "none", "ass)"), String(R"({"fromSourceId": 1})")}) {
    EXPECT_EQ(remove(unknown).status, 400) << unknown;
  }
  // The same deletions that succeed below are refused when sent to the layer of the valves.
  EXPECT_EQ(remove(bySecondId, kValves).status, 400);
  const auto byGlobalIds = [&](const String& ids) {
    return Edit(kAssociations, Format(R"("deletes": [%s])", ids), R"(, "useGlobalIds": true)");
  };
  // The third association exists, but the unknown id beside it makes the request fail, so all
  // three rows are still there afterwards.
  EXPECT_THAT(byGlobalIds(Format(R"("%s", "%s")", third, Id(9))).body, HasSubstr("The object does not exist."));
  ASSERT_THAT(Rows(associations, "GLOBALID"), SizeIs(3));

  EXPECT_EQ(remove(bySecondId).Error(), "absent");
  // The deletion by ends took the first association and the one by id the second.
  EXPECT_THAT(Rows(associations, "GLOBALID"), ElementsAre(third));
  EXPECT_EQ(byGlobalIds('"' + third + '"').At("items/0/deleteResults/0/success"), "true");
  EXPECT_THAT(Rows(associations, "GLOBALID"), IsEmpty());
}

TEST_F(Associations, GoWithTheirFeaturesInEachVersionAndAtAReconcile) {
  // Stored before the branch is created, so both the draft and the default version start with this
  // association.
  ASSERT_EQ(Associate({kValveToPipe}).Error(), "absent");
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft");
  const String inDraft = Format(R"(, "gdbVersion": "%s")", draft.Info().name);
  const auto ends = [](ITable* table) { return Rows(table, "FROMGLOBALID, TOGLOBALID"); };
  ASSERT_EQ(Edit(kValves, R"("deletes": [1])", inDraft).Error(), "absent");
  // Valve 1 is deleted only in the draft, so the draft refuses a new link to it while the default
  // version still has both.
  EXPECT_THAT(Associate({kValveToPipe}, inDraft).body, HasSubstr("valves has no feature"));
  ASSERT_EQ(Associate({kStrandInPipe, Link(1, kValveSource, 2, kPipeSource, 3)}, inDraft).Error(), "absent");
  // The old association went with valve 1, so only the two new ones are left in the draft. The
  // default version keeps its own.
  EXPECT_THAT(ends(draft.Open("water_associations")), ElementsAre(Id(3) + "|" + Id(5), Id(2) + "|" + Id(3)));
  EXPECT_THAT(ends(associations), ElementsAre(Id(1) + "|" + Id(3)));

  // Each side binds a feature that the other deletes.
  ASSERT_EQ(Associate({kValveToPipe}).Error(), "absent");
  // Strand 5 is the feature with object id 1 here, and the draft has an association that names it.
  ASSERT_EQ(Edit(kStrands, R"("deletes": [1])").Error(), "absent");
  EXPECT_FALSE(draft.Reconcile());
  draft->Post(kDefaultVersionName);
  // Only valve 2 with pipe 3 still has both ends. The links of valve 1 are gone, even the one
  // added to the default version after the draft had deleted the valve, and so is the link to the
  // strand.
  EXPECT_THAT(ends(associations), ElementsAre(Id(2) + "|" + Id(3)));
}

TEST_F(Associations, ThatAVersionHasChangedGoWithTheFeatureThatDefaultDeletes) {
  ASSERT_EQ(Associate({kValveToPipe}).Error(), "absent");
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft");
  // The change gives the draft its own state of the row, so the deletion in the default version
  // has to reach an edited row. It goes with its valve, and Reconcile still returns false.
  Update(draft.Open("water_associations"), 1, {{"ISCONTENTVISIBLE", 1}});
  Delete(valves, 1);
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(Rows(draft.Open("water_associations"), "GLOBALID"), IsEmpty());
}

TEST_F(Associations, NoValveBecomesTheSourceOfTwoSubnetworks) {
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft");
  // The assertion inside leaves only this lambda, not the test, so later steps run even if a
  // declaration fails.
  const auto declare = [&](const char* subnetwork, int terminal, const String& more = "") {
    const Answer declared = Edit(kSubnetworks,
                                 Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": 1,
        "FEATUREGLOBALID": "%s", "TERMINALID": %d, "SOURCENAME": "well", "SUBNETWORKNAME": "%s"}}])",
                                        Id(1), terminal, subnetwork),
                                 more);
    ASSERT_EQ(declared.Error(), "absent") << declared.body;
  };
  // North in the draft and south in the default version both claim terminal 1 of the same valve,
  // which neither side can notice by itself. West uses terminal 2 and is in nobody's way.
  declare("north", 1, R"(, "gdbVersion": "draft")");
  declare("south", 1);
  declare("west", 2);
  // Posting before a reconcile is refused, since that step is where the two claims meet.
  EXPECT_EQ(Guarded([&] { draft->Post(kDefaultVersionName); }), E_NOT_RECONCILED);
  // Here the result is true, unlike in the tests where rows merely followed a deleted feature. The
  // draft's claim wins, so south is gone after posting, and west stays.
  EXPECT_TRUE(draft.Reconcile());
  draft->Post(kDefaultVersionName);
  EXPECT_THAT(Rows(data.Open("water_subnetworks"), "SUBNETWORKNAME"), ElementsAre("north", "west"));
}

TEST_F(Associations, ArePostedAndRestoredWithTheirFeatures) {
  ASSERT_EQ(Associate({kValveToPipe}).Error(), "absent");
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft");
  const auto planned = draft.Open("valves"), links = draft.Open("water_associations");
  // The association disappears with the valve, so the draft now holds two deletions that belong
  // together.
  Delete(planned, 1);
  // Posting the valve alone would leave the default version with an association that lacks an end.
  // The refusal names the row that has to come along.
  EXPECT_EQ(Guarded([&] { draft->PostRows({{"valves", {1}}}); }), E_INVALIDARG);
  EXPECT_THAT(ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo())), HasSubstr("Row 1 of water_associations"));
  // Restoring the row in either table must bring back the other as well. The valve is deleted
  // again at the end of each pass, so the next pass and the final posting start from both
  // deletions.
  for (const auto& restored : {planned, links}) {
    RestoreRows(restored, {1});
    EXPECT_THAT(Rows(links, "FROMGLOBALID"), ElementsAre(Id(1)));
    EXPECT_THAT(Rows(planned, "global_id"), ElementsAre(Id(1), Id(2)));
    Delete(planned, 1);
  }
  draft->PostRows({{"valves", {1}}, {"water_associations", {1}}});
  EXPECT_THAT(Rows(associations, "GLOBALID"), IsEmpty());
}

TEST_F(Associations, AreAsPrivateAsTheFeaturesThatTheyName) {
  options.properties = {
      {"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}, {"allowOthersToUpdate", "false"}};
  // Both layers are cached, and the counts are asked as ann, then bob, then ann again, so an
  // answer kept for one user must not reach the other.
  options.mapProperties = {{"layerCache", Format(R"([{"id": %d}, {"id": %d}])", kAssociations, kSubnetworks)}};
  options.caller.user = "ann";
  const String own = Link(1, kValveSource, 4, kPipeSource, 3);
  const auto declare = [&] {
    return Edit(kSubnetworks, Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": 1, "FEATUREGLOBALID": "%s",
        "SOURCENAME": "well", "SUBNETWORKNAME": "north"}}])",
                                     Id(4)));
  };
  const auto count = [&](int layer) {
    return Service()
        .Ask(Format("layers/%d", layer), "query", R"({"where": "1=1", "returnCountOnly": true})")
        .At("count");
  };
  const auto remove = [&](int layer) { return Edit(layer, R"("deletes": [1])").At("items/0/deleteResults/0/success"); };
  // With useGlobalIds the new valve keeps the id that the association and the subnetwork source
  // refer to.
  ASSERT_EQ(
      Edit(kValves, Format(R"("adds": [{"attributes": {"global_id": "%s"}}])", Id(4)), R"(, "useGlobalIds": true)")
          .Error(),
      "absent");
  ASSERT_EQ(Associate({own}).Error(), "absent");
  ASSERT_EQ(declare().Error(), "absent");
  // The counts are texts put side by side, so "11" means one row in each layer, not eleven.
  EXPECT_EQ(count(kAssociations) + count(kSubnetworks), "11");

  Service().caller.user = "bob";
  // To bob the valve looks as if it did not exist: the message is the one for an unknown feature,
  // and he can neither link it nor declare it a source.
  EXPECT_THAT(Associate({own}).body, HasSubstr("valves has no feature " + Id(4)));
  EXPECT_THAT(declare().body, HasSubstr("valves has no feature " + Id(4)));
  EXPECT_EQ(count(kAssociations) + count(kSubnetworks), "00");
  // The row is hidden from bob, and deleting it by its number must fail too. Ann, who owns the
  // valve, can still delete it at the end.
  EXPECT_NE(remove(kSubnetworks), "true");
  Service().caller.user = "ann";
  EXPECT_EQ(count(kAssociations) + count(kSubnetworks), "11");
  EXPECT_EQ(remove(kSubnetworks), "true");
}

TEST_F(Associations, ASubnetworkSourceNeedsItsFeatureAndMarksItDirty) {
  const auto subnetworks = data.Open("water_subnetworks"), dirty = data.Open("water_dirty_areas");
  const auto declare = [&](int feature, std::string_view name = "north") {
    return Edit(kSubnetworks, Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": 1, "FEATUREGLOBALID": "%s",
        "TERMINALID": 2, "SOURCENAME": "well", "SUBNETWORKNAME": "%s"}}])",
                                     Id(feature), name));
  };
  // Dirty areas may exist from the setup, so the test compares with their number at the start.
  const size_t before = Rows(dirty, "object_id").size();
  const String id = declare(1).At("items/0/addResults/0/globalId");
  EXPECT_THAT(Rows(subnetworks, "GLOBALID, SUBNETWORKNAME"), ElementsAre(id + "|north"));
  // The same valve and terminal cannot be a source twice. The next two fail for an unknown feature
  // and for an empty name.
  EXPECT_THAT(declare(1).body, HasSubstr("could not be added. " + Id(1) + " is a subnetwork source"));
  EXPECT_THAT(declare(9).body, HasSubstr("valves has no feature"));
  EXPECT_THAT(declare(2, "").body, HasSubstr("incomplete"));
  EXPECT_EQ(Edit(kSubnetworks, R"("deletes": [1])").At("items/0/deleteResults/0/success"), "true");
  // One area comes from the successful declaration and one from its deletion. The refused requests
  // in between add none.
  EXPECT_THAT(Rows(dirty, "object_id"), SizeIs(before + 2));

  // Markup in a name is refused, and the message tells which field it was.
  EXPECT_THAT(declare(2, "<script>x()</script>").body, HasSubstr("SUBNETWORKNAME"));
  ASSERT_EQ(declare(1).Error(), "absent");
  // Deleting the valve takes its subnetwork source along, just as it does with associations.
  ASSERT_EQ(Edit(kValves, R"("deletes": [1, 2])").Error(), "absent");
  EXPECT_THAT(Rows(subnetworks, "GLOBALID"), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
