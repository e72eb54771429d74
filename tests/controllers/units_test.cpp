/*
 * Tests rows that stand for a range of units, such as a valve bank with units 1 to 10: how they
 * are divided and combined, and how associations and subnetwork sources follow the units. Many
 * tests use the fixture's helpers, which send edit requests and read the tables back as text with
 * a bar between values. Some let two versions change the same rows, then reconcile and post. A
 * random test calls the network directly and compares the bindings after each step. An association
 * that names no units on a side stands for the whole row there.
 */
#include <map>
#include <random>
#include <set>

#include "../geodatabase/version_helpers.h"
#include "networks/network.h"
#include "support/seed.h"
#include "water.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;

class Units : public WaterNetwork {
 protected:
  // The counts go into the request as they are, so a test can also send values that are no valid
  // counts. The text in more adds members to the request, such as gdbVersion for another version.
  Answer Divide(const String& id, std::string_view counts, int layer = kValves, std::string_view more = "") {
    return Edit(layer, Format(R"("divideGroupedObjects": [{"globalId": "%s", "numUnits": [%s]}])", id, counts), more);
  }
  // Ids between commas.
  Answer Combine(const String& ids, std::string_view more = "") {
    // Each comma is replaced by quote, comma, quote, which turns one text into a list of strings.
    return Edit(kValves, Format(R"("combineGroupedObjects": [{"globalIds": ["%s"]}])", Replace(ids, ",", R"(",")")),
                more);
  }
  static String Parts(const Answer& divided, std::string_view key = "dividedGlobalIds") {
    return divided.At(Format("items/0/divideGroupedObjectResults/0/%s/*", key));
  }

  std::vector<String> Valves() { return Rows(valves, "global_id, name, shape, FIRSTUNIT, LASTUNIT"); }
  std::vector<String> Links() {
    // The association's own GLOBALID is included, so equal lists before and after mean the same
    // associations and not just similar ones.
    return Rows(associations,
                "GLOBALID, FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT, TOGLOBALID, TOFIRSTUNIT, TOLASTUNIT");
  }
  std::vector<String> RangesOf(const String& from) {
    return Rows(associations, "ASSOCIATIONTYPE, FROMFIRSTUNIT, FROMLASTUNIT, TOFIRSTUNIT, TOLASTUNIT",
                Format("FROMGLOBALID = '%s'", from));
  }
};

TEST_F(Units, ARowThatIsDividedAndCombinedAgainIsAsBefore) {
  ASSERT_EQ(Associate({Link(3, kValveSource, 1, kPipeSource, 3),
                       Link(1, kValveSource, 1, kStrandSource, 5,
                            R"(, "FROMFIRSTUNIT": 3, "FROMLASTUNIT": 7, "TOFIRSTUNIT": 5, "TOLASTUNIT": 9)"),
                       Link(1, kValveSource, 1, kValveSource, 2, R"(, "FROMFIRSTUNIT": 6, "FROMLASTUNIT": 7)"),
                       Link(1, kValveSource, 1, kValveSource, 2, R"(, "FROMFIRSTUNIT": 8, "FROMLASTUNIT": 9)"),
                       Link(2, kPipeSource, 3, kValveSource, 1)})
                .Error(),
            "absent");
  const std::vector<String> valvesBefore = Valves(), linksBefore = Links();

  const Answer divided = Divide(Id(1), "4, 6");
  const std::vector<String> parts = Split(Parts(divided), ",");
  ASSERT_THAT(parts, ElementsAre(Id(1), ::testing::_)) << divided.body;
  EXPECT_EQ(divided.At("items/0/divideGroupedObjectResults/0/connectedEdgeGlobalIds"), "absent");
  EXPECT_THAT(Rows(valves, "name, FIRSTUNIT, LASTUNIT", "name = 'bank'"), ElementsAre("bank|1|4", "bank|5|10"));
  // The cut falls after unit 4. Units 3 to 7 bound to 5 to 9 become 3 to 4 bound to 5 to 6 here,
  // and 5 to 7 bound to 7 to 9 on the second part. The association without units goes to both
  // parts, and the ranges 6 to 7 and 8 to 9 move whole.
  EXPECT_THAT(RangesOf(parts[0]), ElementsAre("3|null|null|null|null", "1|3|4|5|6"));
  EXPECT_THAT(RangesOf(parts[1]),
              ElementsAre("1|6|7|null|null", "1|8|9|null|null", "3|null|null|null|null", "1|5|7|7|9"));
  EXPECT_THAT(Rows(associations, "TOGLOBALID", "ASSOCIATIONTYPE = 2"), ElementsAre(parts[0], parts[1]));

  const Answer combined = Combine(Parts(divided));
  EXPECT_EQ(combined.At("items/0/combineGroupedObjectResults/0/combinedGlobalId"), Id(1)) << combined.body;
  EXPECT_EQ(combined.At("items/0/combineGroupedObjectResults/0/deletedGlobalIds/*"), parts[1]);
  EXPECT_EQ(Valves(), valvesBefore);
  EXPECT_EQ(Links(), linksBefore);
}

TEST_F(Units, WhatHeldForOnePartKeepsToItsUnitsAfterCombining) {
  Insert(valves, {{"global_id", Id(4)}, {"FIRSTUNIT", 11}, {"LASTUNIT", 12}});
  ASSERT_EQ(Associate({Link(1, kValveSource, 4, kPipeSource, 3)}).Error(), "absent");
  ASSERT_EQ(Combine(Id(1) + "," + Id(4)).Error(), "absent");
  // Left without units, the association would now bind the whole row, 1 to 12, so it gets the
  // range that it stood for before.
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("1|11|12|null|null"));
}

TEST_F(Units, WhatOneAssociationCannotSayStaysApart) {
  Insert(valves, {{"global_id", Id(4)}, {"FIRSTUNIT", 11}, {"LASTUNIT", 12}});
  ASSERT_EQ(Associate({Link(1, kValveSource, 4, kStrandSource, 5, R"(, "TOFIRSTUNIT": 8, "TOLASTUNIT": 9)")}).Error(),
            "absent");
  ASSERT_EQ(Combine(Id(1) + "," + Id(4)).Error(), "absent");
  // A whole valve bound to a range means all to all: 11 and 12 each to 8 and 9. Written as 11 to
  // 12 with 8 to 9, two ranges of equal length, it would mean 11 with 8 and 12 with 9, so one
  // association per valve unit is needed.
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("1|11|11|8|9", "1|12|12|8|9"));
  const std::vector<String> parts = Split(Parts(Divide(Id(1), "11, 1")), ",");
  EXPECT_THAT(RangesOf(parts[0]), ElementsAre("1|11|11|8|9"));
  EXPECT_THAT(RangesOf(parts[1]), ElementsAre("1|12|12|8|9"));
}

// There a whole end goes unit by unit too.
TEST_F(Units, WhatBindsAllToAllAtTheEndOfAnEdgeKeepsItsUnits) {
  constexpr char kUnits[] = R"(, "FROMFIRSTUNIT": 4, "FROMLASTUNIT": 5, "TOFIRSTUNIT": 1, "TOLASTUNIT": 3)";
  ASSERT_EQ(Associate({Link(6, kValveSource, 1, kStrandSource, 5, kUnits)}).Error(), "absent");
  ASSERT_EQ(Divide(Id(5), "2, 8", kStrands).Error(), "absent");
  // Units 4 to 5 against 1 to 3 bind all to all. The cut after unit 2 would leave 4 to 5 against 1
  // to 2, which reads as a pairing, so the strand's units are named one by one.
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("6|4|5|1|1", "6|4|5|2|2", "6|4|5|3|3"));
}

TEST_F(Units, WhatBindsAllToAllIsNoPairingThatGoesOn) {
  for (const auto& [id, first, last] : {std::tuple(4, 11, 12), {6, 13, 13}})
    Insert(valves, {{"global_id", Id(id)}, {"FIRSTUNIT", first}, {"LASTUNIT", last}});
  ASSERT_EQ(Associate({Link(1, kValveSource, 4, kStrandSource, 5, R"(, "TOFIRSTUNIT": 8, "TOLASTUNIT": 9)"),
                       Link(1, kValveSource, 6, kStrandSource, 5, R"(, "TOFIRSTUNIT": 10, "TOLASTUNIT": 10)")})
                .Error(),
            "absent");
  ASSERT_EQ(Combine(Id(4) + "," + Id(6)).Error(), "absent");
  // Joined as 11 to 13 with 8 to 10, these would turn into three pairs and lose 11 with 9 and 12
  // with 8. The all-to-all part is split instead, and 13 with 10 stays as it is.
  EXPECT_THAT(RangesOf(Id(4)), ElementsAre("1|11|11|8|9", "1|13|13|10|10", "1|12|12|8|9"));
}

TEST_F(Units, StayWithTheRowWhoseAssociationsBindThem) {
  ASSERT_EQ(Associate({Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 6, "FROMLASTUNIT": 7)")}).Error(),
            "absent");
  const auto update = [&](int last) {
    return Edit(kValves, Format(R"("updates": [{"attributes": {"object_id": 1, "LASTUNIT": %d}}])", last));
  };
  // The last unit may go down to 7 but not to 6, since the association needs unit 7; a last unit
  // of 0 is no range at all.
  EXPECT_THAT(update(6).body, HasSubstr("An association binds the units 6 to 7 of this row."));
  EXPECT_THAT(update(0).body, HasSubstr("The units 1 to 0 are no range."));
  EXPECT_EQ(update(7).Error(), "absent");
}

TEST_F(Units, ThatAnotherProgramTakesAwayAreNoLongerBound) {
  ASSERT_EQ(Associate({Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 6, "FROMLASTUNIT": 8)"),
                       Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 8, "FROMLASTUNIT": 9)")})
                .Error(),
            "absent");
  const size_t dirty = Rows(data.Open("water_dirty_areas"), "object_id").size();
  data.Sql(
      "UPDATE valves SET LASTUNIT = 7, shape = (SELECT shape FROM valves WHERE object_id = 2) WHERE object_id = 1");
  // The SQL statement changes the table without the network's edits. By the time the rows are read
  // after this call, the range 6 to 8 is cut to 6 to 7 and the one from 8 to 9 is gone.
  data->GetMoment();
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("1|6|7|null|null"));
  EXPECT_THAT(Rows(data.Open("water_dirty_areas"), "object_id"), SizeIs(dirty + 1));
}

TEST_F(Units, ThatAVersionConnectsFollowADivisionThatAnotherHasPosted) {
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft"), office = Branch::Create(data.Get(), "office");
  const auto in = [](const Branch& version) { return Format(R"(, "gdbVersion": "%s")", version.Info().name); };
  ASSERT_EQ(
      Associate({Link(1, kValveSource, 1, kPipeSource, 3, R"(, "FROMFIRSTUNIT": 4, "FROMLASTUNIT": 7)")}, in(draft))
          .Error(),
      "absent");
  const std::vector<String> parts = Split(Parts(Divide(Id(1), "4, 6", kValves, in(office))), ",");
  office->Post(kDefaultVersionName);
  // After this the draft has the office's division, and its own association is cut to match: unit
  // 4 stays with the first part, and units 5 to 7 go to the second.
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(Rows(draft.Open("water_associations"), "FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT"),
              ElementsAre(parts.at(0) + "|4|4", parts.at(1) + "|5|7"));
}

TEST_F(Units, StayConnectedWhoeverDividesOrCombinesTheirRowsMeanwhile) {
  const As owner(kAdministrator);
  for (const bool isDividedInDefault : {true, false}) {
    // Ids 11 to 13 serve the first round and 21 to 23 the second, so the rounds do not meet. The
    // rows first and second are to be combined, whole is to be divided.
    const int first = isDividedInDefault ? 11 : 21, second = first + 1, whole = first + 2;
    for (const auto& [id, from, to] : {std::tuple(first, 1, 4), {second, 5, 10}, {whole, 1, 10}})
      Insert(valves, {{"global_id", Id(id)}, {"shape", Point(id, 1)}, {"FIRSTUNIT", from}, {"LASTUNIT", to}});
    const Branch draft = Branch::Create(data.Get(), Format("draft%d", first));
    const String inDraft = Format(R"(, "gdbVersion": "%s")", draft.Info().name);
    // An empty text means the default version. One side divides and combines while the other makes
    // the associations, and the second round swaps them. Each reference keeps its temporary string
    // alive to the end of the loop body.
    const String &divider = isDividedInDefault ? String() : inDraft, &binder = isDividedInDefault ? inDraft : String();

    ASSERT_EQ(Associate({Link(1, kValveSource, whole, kPipeSource, 3)}, binder).Error(), "absent");
    const std::vector<String> parts = Split(Parts(Divide(Id(whole), "4, 6", kValves, divider)), ",");
    EXPECT_EQ(Guarded([&] { draft->Post(kDefaultVersionName); }), E_NOT_RECONCILED);

    ASSERT_EQ(Associate({Link(1, kValveSource, first, kPipeSource, 3),
                         Link(1, kValveSource, second, kStrandSource, 5, R"(, "TOFIRSTUNIT": 1, "TOLASTUNIT": 6)")},
                        binder)
                  .Error(),
              "absent");
    ASSERT_EQ(Edit(kSubnetworks,
                   Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": %d, "FEATUREGLOBALID": "%s",
        "SOURCENAME": "a", "SUBNETWORKNAME": "b"}}])",
                          +kValveSource, Id(second)),
                   binder)
                  .Error(),
              "absent");
    ASSERT_EQ(Combine(Id(first) + "," + Id(second), divider).Error(), "absent");

    EXPECT_FALSE(draft.Reconcile());
    draft->Post(kDefaultVersionName);
    // Both parts of whole are bound to the pipe. In the combined row, units 5 to 10 against 1 to 6
    // would read as pairs, so unit 5 is named apart: lengths 1 and 5 against 6 cannot be paired.
    for (const String& part : parts) EXPECT_THAT(RangesOf(part), ElementsAre("1|null|null|null|null")) << part;
    // Six units are bound to all of six others, not each to one.
    EXPECT_THAT(RangesOf(Id(first)), ElementsAre("1|1|4|null|null", "1|5|5|1|6", "1|6|10|1|6"));
    EXPECT_THAT(Rows(data.Open("water_subnetworks"), "FEATUREGLOBALID", Format("FEATUREGLOBALID = '%s'", Id(first))),
                SizeIs(1));
  }
}

TEST_F(Units, OfADeletedRowAreNotThoseThatAnotherDeviceGetsInTheSamePost) {
  const As owner(kAdministrator);
  enum { kLow = 11, kHigh, kGone };
  const auto combine = [](int first, int second) {
    return Format(R"("combineGroupedObjects": [{"globalIds": ["%s", "%s"]}])", Id(first), Id(second));
  };
  // In each case a surviving row gains units that the deleted row has too. In the first, low gains
  // 3 to 4 while the deleted row has 1 to 3, so unit 3 overlaps. The number is the deleted row's
  // last unit.
  const std::tuple<const char*, int, String> cases[] = {
      {"low", 3, combine(kLow, kHigh)},
      {"high", 2, combine(kHigh, kLow)},
      {"grown", 3, Format(R"("updates": [{"attributes": {"global_id": "%s", "LASTUNIT": 3}}])", Id(kLow))}};
  for (const auto& [name, lastOfGone, edit] : cases) {
    valves->DeleteRows({.where = "object_id > 2"});
    for (const auto& [id, x, first, last] :
         {std::tuple(kLow, 9, 1, 2), {kHigh, 9, 3, 4}, {kGone, 500, 1, lastOfGone}}) {
      // The deleted row stands at x 500 and the others at x 9, so the place shows that the gained
      // units did not come from it.
      Insert(valves, {{"global_id", Id(id)}, {"shape", Point(x, 1)}, {"FIRSTUNIT", first}, {"LASTUNIT", last}});
    }
    const Branch draft = Branch::Create(data.Get(), Format("draft %s", name));
    const Branch office = Branch::Create(data.Get(), Format("office %s", name));
    const auto in = [](const Branch& version) {
      return Format(R"(, "useGlobalIds": true, "gdbVersion": "%s")", version.Info().name);
    };
    ASSERT_EQ(Associate({Link(1, kValveSource, kGone, kPipeSource, 3)}, in(draft)).Error(), "absent");
    ASSERT_EQ(Edit(kValves, Format(R"("deletes": ["%s"])", Id(kGone)), in(office)).Error(), "absent");
    ASSERT_EQ(Edit(kValves, edit, in(office)).Error(), "absent");
    office->Post(kDefaultVersionName);
    EXPECT_FALSE(draft.Reconcile());
    EXPECT_THAT(Rows(draft.Open("water_associations"), "FROMGLOBALID"), ::testing::IsEmpty()) << name;
  }
}

TEST_F(Units, OfAPartAreFoundThoughTheRowWasMovedBeforeItWasDivided) {
  const As owner(kAdministrator);
  const Branch draft = Branch::Create(data.Get(), "draft");
  const String inDraft = Format(R"(, "gdbVersion": "%s")", draft.Info().name);
  ASSERT_EQ(
      Edit(kValves,
           R"("updates": [{"attributes": {"object_id": 1}, "geometry": {"type": "Point", "coordinates": [2, 1]}}])",
           inDraft)
          .Error(),
      "absent");
  const std::vector<String> parts = Split(Parts(Divide(Id(1), "4, 6", kValves, inDraft)), ",");
  // Object 1 is the part with units 1 to 4, since the first part stays in the divided row. With it
  // gone, the association made in default can only go on to the second part, units 5 to 10.
  ASSERT_EQ(Edit(kValves, R"("deletes": [1])", inDraft).Error(), "absent");
  ASSERT_EQ(Associate({Link(1, kValveSource, 1, kPipeSource, 3)}).Error(), "absent");
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(Rows(draft.Open("water_associations"), "FROMGLOBALID"), ElementsAre(parts.at(1)));
}

TEST_F(Units, ThatARowGetsDoNotChangeWhatIsPaired) {
  Insert(valves, {{"global_id", Id(4)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 2}});
  // Neither association names units. Valve 1 and the strand both have ten and are paired one to
  // one; valve 4 has two units against ten, so these are bound all to all.
  ASSERT_EQ(Associate({Link(4, kValveSource, 1, kStrandSource, 5), Link(4, kValveSource, 4, kStrandSource, 5)}).Error(),
            "absent");
  for (const int last : {11, 12}) {
    ASSERT_EQ(Edit(kStrands, Format(R"("updates": [{"attributes": {"object_id": 1, "LASTUNIT": %d}}])", last)).Error(),
              "absent");
  }
  ASSERT_EQ(Edit(kValves, R"("updates": [{"attributes": {"object_id": 3, "LASTUNIT": 12}}])").Error(), "absent");
  // When the strand grows to 12, the pairing is fixed as 1 to 10. When valve 4 grows to 12 as
  // well, its association is fixed as 1 to 2, or the two equal lengths would become a pairing.
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("4|1|10|1|10"));
  EXPECT_THAT(RangesOf(Id(4)), ElementsAre("4|1|2|1|12"));
}

TEST_F(Units, ASubnetworkSourceGoesWhereTheUnitsOfItsRowHaveGone) {
  const As owner(kAdministrator);
  for (const auto& [id, from, to] : {std::tuple(11, 1, 2), {12, 3, 5}})
    Insert(valves, {{"global_id", Id(id)}, {"shape", Point(1, 1)}, {"FIRSTUNIT", from}, {"LASTUNIT", to}});
  const Branch draft = Branch::Create(data.Get(), "draft");
  ASSERT_EQ(Edit(kSubnetworks,
                 Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": %d, "FEATUREGLOBALID": "%s",
      "SOURCENAME": "a", "SUBNETWORKNAME": "b"}}])",
                        +kValveSource, Id(12)),
                 Format(R"(, "gdbVersion": "%s")", draft.Info().name))
                .Error(),
            "absent");
  // Combining gives row 11 the units 1 to 5, and the division leaves it unit 1 and gives 2 to 5 to
  // a new row. The source was set on units 3 to 5, so it belongs on the new row.
  ASSERT_EQ(Combine(Id(11) + "," + Id(12)).Error(), "absent");
  const String parts = Parts(Divide(Id(11), "1, 4"));
  EXPECT_FALSE(draft.Reconcile());
  draft->Post(kDefaultVersionName);
  EXPECT_THAT(Rows(data.Open("water_subnetworks"), "FEATUREGLOBALID"), ElementsAre(SplitOnce(parts, ",").second));
}

TEST_F(Units, AnEdgeThatIsBoundUnitByUnitIsDividedAlike) {
  ASSERT_EQ(Associate({Link(4, kValveSource, 1, kStrandSource, 5), Link(6, kValveSource, 2, kStrandSource, 5)}).Error(),
            "absent");
  // The strand is bound to the bank unit by unit, so it is cut at the same places: after 2 and
  // after 5. The association of type 6 from valve 2 is repeated for each of the three strand
  // parts.
  const Answer divided = Divide(Id(1), "2, 3, 5");
  const auto strands = data.Open("strands");
  EXPECT_THAT(Rows(strands, "FIRSTUNIT, LASTUNIT"), ElementsAre("1|2", "3|5", "6|10"));
  EXPECT_EQ(Parts(divided, "connectedEdgeGlobalIds"), Join(Rows(strands, "global_id"), ","));
  EXPECT_EQ(Join(Rows(associations, "FROMGLOBALID", "ASSOCIATIONTYPE = 4"), ","), Parts(divided));
  for (const char* type : {"ASSOCIATIONTYPE = 4", "ASSOCIATIONTYPE = 6"}) {
    EXPECT_EQ(Rows(associations, "TOGLOBALID", type), Rows(strands, "global_id"));
  }
}

TEST_F(Units, APairingAtAnEdgeOutlastsWhatBecomesOfEitherRow) {
  for (const auto& [id, first, last] : {std::tuple(4, 11, 12), {6, 13, 14}})
    Insert(valves, {{"global_id", Id(id)}, {"FIRSTUNIT", first}, {"LASTUNIT", last}});
  ASSERT_EQ(Associate({Link(4, kValveSource, 1, kStrandSource, 5),
                       Link(6, kValveSource, 4, kStrandSource, 5, R"(, "TOFIRSTUNIT": 1, "TOLASTUNIT": 2)")})
                .Error(),
            "absent");
  ASSERT_EQ(Combine(Id(4) + "," + Id(6)).Error(), "absent");
  // At an edge's end a whole row of equal length is already a pairing, so units 11 to 12 against 1
  // to 2 fit in one association, unlike an association of type 1.
  EXPECT_THAT(RangesOf(Id(4)), ElementsAre("6|11|12|1|2"));
  ASSERT_EQ(Divide(Id(5), "4, 6", kStrands).Error(), "absent");
  EXPECT_THAT(RangesOf(Id(1)), ElementsAre("4|1|4|1|4", "4|5|10|5|10"));
}

TEST_F(Units, AnEdgeIsDividedAlongOnlyIfItsLayerAllowsIt) {
  ASSERT_EQ(Associate({Link(4, kValveSource, 1, kStrandSource, 5)}).Error(), "absent");
  const std::vector<String> valvesBefore = Valves(), linksBefore = Links();
  const auto divideWith = [&](std::string_view tables) {
    options.map = Format(R"({"layers": [{"id": 0, "source": "valves"}], "tables": [%s]})", tables);
    options.properties = {{"enforceDefinitionQueryDuringEdit", "true"}};
    return TestService(data, options)
        .Ask("", "applyEdits",
             Format(R"({"edits": [{"id": 0, "divideGroupedObjects": [{"globalId": "%s", "numUnits": [4, 6]}]}]})",
                    Id(1)));
  };
  // The strand ends at unit 10, so this definition hides it. With the strands hidden or missing
  // from the map the division is refused as a whole; a second layer that shows the row is enough
  // to allow it.
  const String hiding = R"({"id": 1, "source": "strands", "definition": "LASTUNIT < 10"})";
  for (const String& tables : {hiding, String()}) {
    EXPECT_THAT(divideWith(tables).body, HasSubstr("may not be edited")) << tables;
    EXPECT_EQ(Valves(), valvesBefore);
    EXPECT_EQ(Links(), linksBefore);
  }
  EXPECT_EQ(divideWith(hiding + R"(, {"id": 2, "source": "strands", "definition": "LASTUNIT = 10"})").Error(),
            "absent");
  EXPECT_THAT(Rows(data.Open("strands"), "FIRSTUNIT, LASTUNIT"), ElementsAre("1|4", "5|10"));
}

TEST_F(Units, WrongInputIsTheClientsFault) {
  const String guid = Format(R"("%s")", Id(1));
  const String inputs[] = {
      R"("divideGroupedObjects": [{}])",
      Format(R"("divideGroupedObjects": [{"globalId": %s, "numUnits": ["x"]}])", guid),
      Format(R"("divideGroupedObjects": [{"globalId": %s, "numUnits": [1, 2]}])", guid),
      Format(R"("divideGroupedObjects": [{"globalId": %s, "numUnits": []}])", guid),
      Format(R"("divideGroupedObjects": [{"globalId": %s, "numUnits": [-1, 11]}])", guid),
      Format(R"("divideGroupedObjects": [{"globalId": "%s", "numUnits": [4, 6]}])", Id(99)),
      R"("divideGroupedObjects": [5])",
      R"("combineGroupedObjects": [{}])",
      R"("combineGroupedObjects": [{"globalIds": [5]}])",
      R"("combineGroupedObjects": [{"globalIds": []}])",
      R"("combineGroupedObjects": [{"globalIds": ["x"]}])",
      Format(R"("combineGroupedObjects": [{"globalIds": [%s]}])", guid),
      Format(R"("combineGroupedObjects": [{"globalIds": [%s, "%s"]}])", guid, Id(99)),
  };
  const std::vector<String> before = Valves();
  for (const String& input : inputs) {
    const Answer answer = Edit(kValves, input);
    EXPECT_EQ(answer.status, 400) << input << answer.body;
    EXPECT_EQ(Valves(), before) << input;
  }
}

TEST(UnitsOfAFixedSource, AreNotDividedAlong) {
  // The plan is changed by its text, so this test builds its own data. With source type 9 the
  // strand may not follow the valve's division, and the request is refused.
  const PlannedGeodatabase data(
      Replace(WaterPlan(), R"("table": "strands",)", R"("table": "strands", "sourceType": 9,)"));
  Insert(data.Open("valves"), {{"global_id", Id(1)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 2}});
  Insert(data.Open("strands"), {{"global_id", Id(5)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 2}});
  Insert(data.Open("water_associations"), {{"ASSOCIATIONTYPE", 4},
                                           {"FROMNETWORKSOURCEID", 1},
                                           {"FROMGLOBALID", Id(1)},
                                           {"TONETWORKSOURCEID", 3},
                                           {"TOGLOBALID", Id(5)}});
  const Answer answer = TestService(data).Ask(
      "", "applyEdits",
      Format(R"({"edits": [{"id": 0, "divideGroupedObjects": [{"globalId": "%s", "numUnits": [1, 1]}]}]})", Id(1)));
  EXPECT_THAT(answer.body, HasSubstr("may not be edited"));
  EXPECT_THAT(Rows(data.Open("strands"), "LASTUNIT"), ElementsAre("2"));
}

TEST_F(Units, AnEdgeOfAnotherOwnerIsNotDividedAlong) {
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToUpdate", "false"}};
  options.caller.user = "ann";
  ASSERT_EQ(Edit(kValves,
                 Format(R"("adds": [{"attributes": {"global_id": "%s", "FIRSTUNIT": 1, "LASTUNIT": 10},
      "geometry": {"type": "Point", "coordinates": [2, 2]}}])",
                        Id(4)),
                 R"(, "useGlobalIds": true)")
                .Error(),
            "absent");
  // Dividing the strand reaches what ann added, so bob is refused although he names only the
  // strand.
  ASSERT_EQ(Associate({Link(4, kStrandSource, 5, kValveSource, 4)}).Error(), "absent");
  Service().caller.user = "bob";
  EXPECT_THAT(Divide(Id(5), "4, 6", kStrands).body, HasSubstr("may not be edited"));
  Service().caller.user = "ann";
  EXPECT_EQ(Divide(Id(5), "4, 6", kStrands).Error(), "absent");
}

TEST_F(Units, CombiningNeitherLosesNorMakesUpAPairing) {
  const auto link = [](int type, int first, int last) {
    return Link(type, kValveSource, 1, kStrandSource, 5,
                Format(R"(, "FROMFIRSTUNIT": %d, "FROMLASTUNIT": %d, "TOFIRSTUNIT": 1, "TOLASTUNIT": 4)", first, last));
  };
  // The cut after unit 4 puts three things to the test. Merging 1 to 4 and 5 to 8, each paired
  // with 1 to 4, would bind all to all. Merging 3 to 4 and 5 to 6 would make 3 to 6 against 1 to 4
  // a pairing. Cutting 1 to 10 leaves 1 to 4 against 1 to 4, which must not turn into a pairing
  // either.
  ASSERT_EQ(Associate({link(1, 1, 4), link(1, 5, 8), link(2, 3, 4), link(2, 5, 6), link(3, 1, 10)}).Error(), "absent");
  const std::vector<String> before = Links();
  ASSERT_EQ(Combine(Parts(Divide(Id(1), "4, 6"))).Error(), "absent");
  EXPECT_EQ(Links(), before);
}

using UnitRange = std::pair<int64_t, int64_t>;

// The parts of the bank or of the strand, by their first units.
std::vector<std::pair<String, UnitRange>> PartsIn(ITable* table) {
  std::vector<std::pair<String, UnitRange>> parts;
  for (const String& row : Rows(table, "global_id, FIRSTUNIT, LASTUNIT", "LASTUNIT > 0")) {
    const std::vector<String> values = Split(row, "|");
    parts.emplace_back(values[0], UnitRange(LeadingInteger(values[1]), LeadingInteger(values[2])));
  }
  // The order lets the random test take neighbours in the list as parts that join.
  std::ranges::sort(parts, {}, &std::pair<String, UnitRange>::second);
  return parts;
}

// Which unit of the bank is bound to which of the strand: ranges of equal length go unit by unit, others all to all. At
// the start of an edge that holds also for those that are not named.
std::set<std::pair<int64_t, int64_t>> Bindings(ITable* valves, ITable* strands, ITable* associations) {
  // Holds the range of units of each valve and strand by global id; an association that names no
  // units takes its range from here. The lookup throws if such an end is no valve or strand with
  // units.
  std::map<String, UnitRange> whole;
  for (ITable* const table : {valves, strands}) {
    for (const auto& [id, units] : PartsIn(table)) whole[id] = units;
  }
  std::set<std::pair<int64_t, int64_t>> bindings;
  for (const String& row : Rows(associations,
                                "FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT, TOGLOBALID, TOFIRSTUNIT, TOLASTUNIT, "
                                "ASSOCIATIONTYPE")) {
    const std::vector<String> values = Split(row, "|");
    const auto range = [&](size_t at) {
      return values[at + 1] == "null" ? whole.at(values[at])
                                      : UnitRange(LeadingInteger(values[at + 1]), LeadingInteger(values[at + 2]));
    };
    const UnitRange from = range(0), to = range(3);
    const bool namesBoth = values[1] != "null" && values[4] != "null";
    // For example, 3 to 4 against 5 to 6 gives the pairs 3 with 5 and 4 with 6, while 3 to 4
    // against 5 to 7 gives six pairs.
    const bool goesByUnit = (namesBoth || values[6] == "4") && from.second - from.first == to.second - to.first;
    for (int64_t unit = from.first; unit <= from.second; ++unit) {
      for (int64_t other = to.first; other <= to.second; ++other) {
        // A set keeps each pair once, so the same bindings compare equal however many associations
        // they are spread over.
        if (!goesByUnit || unit - from.first == other - to.first) bindings.emplace(unit, other);
      }
    }
  }
  return bindings;
}

TEST_F(Units, KeepTheirBindingsThroughAnyDivisionsAndCombinations) {
  const ComPtr<IDataset> dataset = data->OpenDataset(DatasetType::UtilityNetwork, "water");
  const auto network = query<INetwork>(dataset);
  const ComPtr<ITable> strands = data.Open("strands");
  std::mt19937 random(Seed(7));
  const auto below = [&](int count) { return static_cast<int32_t>(random() % count); };
  for (int round = 0; round < 30 && !HasFailure(); ++round) {
    // One that is longer than the other, or as long.
    associations->DeleteRows({.where = "1 = 1"});
    // Object 1 is the whole strand at the start of each round, because the round before ends with
    // one part and combining keeps the first row. Its last unit becomes 8 to 12, against ten in
    // the bank.
    const ComPtr<IRow> strand = strands->GetRow(1);
    strand->PutValue(strands->Info()->fields.Find("LASTUNIT"), 8 + below(5));
    strand->Store();
    for (int i = 0; i < 3; ++i) {
      const auto anyRange = [&](AssociationEnd* end, int64_t last) {
        // About half of the ends name no units. For the others the last unit falls between the
        // first and the given last, so the range is never empty.
        if (below(2) == 0) return;
        end->firstUnit = 1 + below(static_cast<int>(last));
        end->lastUnit = end->firstUnit + below(static_cast<int>(last + 1 - end->firstUnit));
      };
      Association one{.type = below(2) ? AssociationType::Connectivity : AssociationType::EdgeStart,
                      .from = {*GuidOf(Id(1)), kValveSource},
                      .to = {*GuidOf(Id(5)), kStrandSource}};
      anyRange(&one.from, 10);
      anyRange(&one.to, PartsIn(strands).back().second.second);
      network->AddAssociations({&one, 1}, true);
    }
    const auto before = Bindings(valves, strands, associations);
    // After eight steps nothing is divided any more, and the loop goes on until both sides are one
    // part again. A step that picks the last part then changes nothing, and the next step picks
    // anew.
    for (int step = 0; step < 8 || PartsIn(valves).size() > 1 || PartsIn(strands).size() > 1; ++step) {
      const bool isStrand = below(2) == 0;
      const int source = isStrand ? kStrandSource : kValveSource;
      const auto parts = PartsIn(isStrand ? strands : valves);
      const size_t at = below(static_cast<int>(parts.size()));
      const auto& [id, units] = parts[at];
      const auto count = static_cast<int32_t>(units.second - units.first + 1);
      if (step < 8 && below(3) > 0 && count > 1) {
        const int32_t first = 1 + below(count - 1), counts[] = {first, count - first};
        network->Divide(source, *GuidOf(id), counts, [](int32_t, int64_t) { return true; });
      } else if (at + 1 < parts.size()) {
        const Guid joined[] = {*GuidOf(id), *GuidOf(parts[at + 1].first)};
        network->Combine(source, joined);
      }
      ASSERT_EQ(Bindings(valves, strands, associations), before) << round << " " << step;
    }
  }
}

TEST_F(Units, AFeatureOfAnotherSourceWithTheSameGlobalIdIsLeftAlone) {
  // This valve has the global id of the pipe 3, so a global id alone does not tell whose
  // association or subnetwork source is meant; the source id has to be compared too.
  Insert(valves, {{"global_id", Id(3)}, {"FIRSTUNIT", 11}, {"LASTUNIT", 14}});
  ASSERT_EQ(Associate({Link(1, kValveSource, 2, kPipeSource, 3), Link(2, kPipeSource, 3, kStrandSource, 5)}).Error(),
            "absent");
  for (const int source : {kPipeSource, kValveSource}) {
    ASSERT_EQ(Edit(kSubnetworks, Format(R"("adds": [{"attributes": {"NETWORKSOURCEID": %d, "FEATUREGLOBALID": "%s",
        "SOURCENAME": "a", "SUBNETWORKNAME": "b"}}])",
                                        source, Id(3)))
                  .At("items/0/addResults/0/success"),
              "true");
  }
  const std::vector<String> before = Links();
  const String parts = Parts(Divide(Id(3), "2, 2"));
  EXPECT_EQ(Links(), before);
  // This deletes the valve 3.
  ASSERT_EQ(Combine(Id(1) + "," + parts).Error(), "absent");
  EXPECT_EQ(Links(), before);
  EXPECT_THAT(Rows(data.Open("water_subnetworks"), "NETWORKSOURCEID, FEATUREGLOBALID"),
              ElementsAre("2|" + Id(3), "1|" + Id(1)));
}

TEST_F(Units, WhatDoesNotFitChangesNothing) {
  Insert(valves, {{"global_id", Id(4)}, {"FIRSTUNIT", 12}, {"LASTUNIT", 13}});
  const std::vector<String> before = Valves();
  // The requests are sent while the array is filled and judged afterwards. The sum 4294967306 is 2
  // to the power of 32 plus 10, which in 32 bits would pass for the bank's ten units.
  const std::pair<Answer, String> cases[] = {
      {Divide(Id(1), "4, 5"), "has 10 units, but the parts add up to 9"},
      {Divide(Id(1), "2147483647, 2147483647, 12"), "add up to 4294967306"},
      {Divide(Id(1), "11, -1"), "at least one unit"},
      {Divide(Id(2), "1, 1"), "has no range of units"},
      {Divide(Id(9), "1, 1"), "valves has no row"},
      {Divide("no id", "4, 6"), "A divide needs a globalId"},
      {Divide(Id(3), "1, 1", kPipes), "The rows of pipes have no units"},
      {Divide(Id(3), "1, 1", kZones), "This layer does not belong to a utility network: zones."},
      {Combine(Id(1) + "," + Id(4)), "The units 1 to 10 and 12 to 13 do not join"},
      {Combine(Id(1) + "," + Id(1)), "two features or more"},
      {Combine(Id(1) + ",no id"), "valves has no row"},
  };
  for (const auto& [answer, reason] : cases) EXPECT_THAT(answer.body, HasSubstr(reason));
  EXPECT_EQ(Valves(), before);
}

TEST_F(Units, RowsOfOtherOwnersAreOutOfReach) {
  options.properties = {
      {"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToUpdate", "true"}, {"allowOthersToDelete", "false"}};
  options.caller.user = "ann";
  // The new part belongs to ann. Combining would delete it, which others may not do, so for bob
  // the row does not exist.
  const String parts = Parts(Divide(Id(1), "4, 6"));
  Service().caller.user = "bob";
  EXPECT_THAT(Combine(parts).body, HasSubstr("valves has no row"));
  EXPECT_THAT(Valves(), SizeIs(3));
  Service().caller.user = "ann";
  EXPECT_EQ(Combine(parts).Error(), "absent");
}

TEST_F(Units, DividingTakesTheRightToCreate) {
  // Create is missing here; Update and Delete do not make up for it, since a division adds a row.
  options.capabilities = "Query,Update,Delete";
  EXPECT_THAT(Divide(Id(1), "4, 6").body, HasSubstr("Insufficient capabilities for divides."));
}

}  // namespace
}  // namespace kelvo::test
