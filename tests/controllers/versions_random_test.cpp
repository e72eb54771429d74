// Random work in DEFAULT and two versions of a network whose valves have rules, unique codes, parts and units. After
// each step no row stands in any of them that an edit would refuse, and no part without its whole.

#include <random>

#include "../geodatabase/version_helpers.h"
#include "com/error_info.h"
#include "networks/network.h"
#include "support/seed.h"
#include "water.h"

namespace kelvo::test {
namespace {

// Random edits, reconciles, posts and restores run against one geodatabase through three views of
// it: DEFAULT and the versions left and right. For each step Act draws a view's next operation and
// the valve it works on, and some operations may be refused without failing the test. ExpectSound
// then reads the tables of all three views again and tests the rules, the wheels' valves and the
// unit ranges of the associations. One random generator feeds all choices, so an added or moved
// draw changes every step after it.
constexpr char kPlan[] = R"({"history": "branches", "tables": [
    {"name": "valves", "fields": [{"name": "a", "type": "Integer"}, {"name": "b", "type": "Integer"},
       {"name": "total", "type": "Integer"}, {"name": "code", "type": "String"}],
     "rules": [{"name": "sum", "kind": "Calculation", "field": "total", "expression": "a + b"},
               {"name": "most", "kind": "Constraint", "expression": "a + b <= 4"}]},
    {"name": "strands"}, {"name": "wheels", "fields": [{"name": "valve", "type": "GUID"}]}],
  "relationships": [{"name": "valve_wheels", "origin": "valves", "destination": "wheels", "foreignKey": "valve",
                     "composite": true}],
  "networks": [{"name": "water", "sources": [{"table": "valves", "units": true}, {"table": "strands"}]}]})";

class RandomVersions : public ::testing::TestWithParam<int> {
 protected:
  // One version with its tables and network opened through it, so that work through a Side lands
  // in that version.
  struct Side {
    explicit Side(const Branch& version)
        : branch(version),
          valves(version.Open("valves")),
          strands(version.Open("strands")),
          wheels(version.Open("wheels")),
          associations(version.Open("water_associations")) {
      const ComPtr<IDataset> dataset = version.workspace->OpenDataset(DatasetType::UtilityNetwork, "water");
      network = query<INetwork>(dataset);
    }

    Branch branch;
    ComPtr<ITable> valves, strands, wheels, associations;
    ComPtr<INetwork> network;
  };

  RandomVersions() : data(kPlan) {
    data.Sql("CREATE UNIQUE INDEX code_once ON valves(code)");
    // The valves and the strand go into DEFAULT before the versions are created, so both versions
    // start with them. Connect relies on this strand having the object id 1.
    sides.emplace_back(Branch::Find(data.Get(), "DEFAULT"));
    for (int i = 0; i < 3; ++i) AddValve(sides[0]);
    Insert(sides[0].strands, {});
    for (const char* name : {"left", "right"}) sides.emplace_back(Branch::Create(data.Get(), name));
  }

  // Gives 0 to count - 1. The count must not be 0, which is why AnyOf tests for an empty table
  // first.
  int Below(size_t count) { return static_cast<int>(random() % count); }

  // 0 for none.
  int64_t AnyOf(ITable* table) {
    const std::vector<String> ids = Rows(table, "object_id");
    return ids.empty() ? 0 : LeadingInteger(ids[Below(ids.size())]);
  }

  // One that no valve of the side has.
  String FreeCode(const Side& side) {
    const std::vector<String> taken = Rows(side.valves, "code");
    String code;
    // Draws again until a code is free, so it would not end if all twelve codes were taken. The
    // limit in AddValve leaves at least four free there.
    do {
      code = Format("%d", Below(12));
    } while (std::ranges::count(taken, code) > 0);
    return code;
  }

  void AddValve(Side& side) {
    if (Rows(side.valves, "code").size() > 8) return;
    const int a = Below(4);
    // b is at most 4 - a, so the insert keeps the constraint: with a = 3, b is 0 or 1.
    Insert(side.valves, {{"a", a}, {"b", Below(5 - a)}, {"code", FreeCode(side)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 6}});
  }

  // What an edit refuses is no step.
  static void TryUpdate(ITable* table, int64_t id, const Values& values) {
    try {
      Update(table, id, values);
    } catch (const std::exception&) {
      ClearErrorInfo();
    }
  }

  // The new value ignores the other field, so the constraint may refuse it: with a = 3 and b = 1,
  // setting b to 2 would make 5.
  void ChangeValve(Side& side, int64_t id) { TryUpdate(side.valves, id, {{Below(2) ? "a" : "b", Below(4)}}); }

  void ExchangeCodes(Side& side, int64_t id, int64_t other) {
    const Variant code = ValueOf(side.valves, id, "code"), others = ValueOf(side.valves, other, "code");
    // The unique index forbids two valves with one code even between the updates, so the first
    // valve steps aside to a free one. With codes 3 and 7 it takes, say, 5, then the other takes 3
    // and the first takes 7.
    Update(side.valves, id, {{"code", FreeCode(side)}});
    if (id == other) return;
    // DEFAULT may have given one of them to a third valve.
    TryUpdate(side.valves, other, {{"code", code}});
    TryUpdate(side.valves, id, {{"code", others}});
  }

  void Connect(Side& side, int64_t valve) {
    const auto first = static_cast<int32_t>(ValueOf(side.valves, valve, "FIRSTUNIT").Integer());
    const auto last = static_cast<int32_t>(ValueOf(side.valves, valve, "LASTUNIT").Integer());
    // Picks a range that is not empty and lies within the valve's units. For units 1 to 6, a draw
    // of 2 gives from = 3, and to is then 3 to 6.
    const int32_t from = first + Below(last - first + 1), to = from + Below(last - from + 1);
    const auto idOf = [](ITable* table, int64_t id) { return *GuidOf(ValueOf(table, id, "global_id").AsText()); };
    const Association association{.type = AssociationType::Connectivity,
                                  .from = {idOf(side.valves, valve), 1, -1, from, to},
                                  .to = {idOf(side.strands, 1), 2}};
    side.network->AddAssociations({&association, 1}, true);
  }

  void Divide(Side& side, int64_t valve) {
    const auto count = static_cast<int32_t>(ValueOf(side.valves, valve, "LASTUNIT").Integer() -
                                            ValueOf(side.valves, valve, "FIRSTUNIT").Integer() + 1);
    // Both parts need at least one unit, as the counts below are 1 and the rest: six units become
    // 1 and 5.
    if (count < 2 || Rows(side.valves, "code").size() > 8) return;
    // The parts are copies, and the code may stand there once.
    Update(side.valves, valve, {{"code", Variant::Null()}});
    const int32_t counts[] = {1, count - 1};
    side.network->Divide(1, *GuidOf(ValueOf(side.valves, valve, "global_id").AsText()), counts, {});
  }

  void Reconcile(Side& side) {
    side.branch.Reconcile(Below(2));
    if (Below(2)) return;
    // Valves that Divide has touched may have no code, and several of those may stand side by
    // side, so only real codes count as duplicates.
    std::vector<String> codes = Rows(side.valves, "code", "code IS NOT NULL");
    // Sorted because adjacent_find compares neighbours only.
    std::ranges::sort(codes);
    const bool isUnique = std::ranges::adjacent_find(codes) == codes.end();
    const HRESULT posted = Guarded([&] { side.branch->Post(""); });
    // Both versions may have used a code on their own, which shows only once their rows meet. The
    // post must then be refused, and must succeed otherwise.
    ASSERT_EQ(posted, isUnique ? S_OK : E_NOT_POSTED) << Explain(posted);
    if (isUnique) ExpectSameContent(side);
  }

  // After a full post, DEFAULT and the version must show the same rows.
  void ExpectSameContent(const Side& side) {
    const Side& main = sides[0];
    constexpr char kValves[] = "object_id, a, b, total, code, FIRSTUNIT, LASTUNIT";
    EXPECT_EQ(Rows(main.valves, kValves), Rows(side.valves, kValves));
    EXPECT_EQ(Rows(main.wheels, "object_id, valve"), Rows(side.wheels, "object_id, valve"));
    EXPECT_EQ(Rows(main.associations, "object_id, FROMGLOBALID"), Rows(side.associations, "object_id, FROMGLOBALID"));
  }

  // Takes each id from 1 to 59 with an even chance, whether or not a row has it.
  IdSet SomeIds() {
    IdSet ids;
    for (int id = 1; id < 60; ++id) {
      if (Below(2)) ids.Add(id);
    }
    return ids;
  }

  void PostSome(Side& side) {
    const char* const classes[] = {"valves", "wheels", "water_associations"};
    const HRESULT posted = Guarded([&] { side.branch->PostRows({{classes[Below(3)], SomeIds()}}); });
    if (Succeeded(posted)) return;
    // A choice of rows from a single table may not be fit to post alone, so these three refusals
    // are accepted and any other fails the test.
    EXPECT_TRUE(posted == E_NOT_RECONCILED || posted == E_INVALIDARG || posted == E_NOT_POSTED) << Explain(posted);
    ClearErrorInfo();
  }

  void Act(Side& side) {
    // Compared by address, so the caller must pass the element of `sides` itself and not a copy.
    const bool isDefault = &side == &sides[0];
    const int64_t valve = AnyOf(side.valves);
    // Without a valve only adding one makes sense. DEFAULT draws below 12, which leaves out
    // reconciling, posting and restoring.
    const int choice = valve == 0 ? 0 : Below(isDefault ? 12 : 18);
    if (choice < 2) return AddValve(side);
    if (choice < 5) return ChangeValve(side, valve);
    if (choice < 6) return ExchangeCodes(side, valve, AnyOf(side.valves));
    if (choice < 7) return Delete(side.valves, valve);
    if (choice < 8) return void(Insert(side.wheels, {{"valve", ValueOf(side.valves, valve, "global_id")}}));
    if (choice < 10) return Connect(side, valve);
    if (choice < 12) return Divide(side, valve);
    if (choice < 15) return Reconcile(side);
    if (choice < 16) return PostSome(side);
    // A valve is not restored to fewer units than are bound.
    const HRESULT restored = Guarded([&] { RestoreRows(choice < 17 ? side.valves : side.associations, SomeIds()); });
    EXPECT_TRUE(restored == S_OK || restored == E_INVALIDARG) << Explain(restored);
    ClearErrorInfo();
  }

  void ExpectSound(const Side& side) {
    EXPECT_THAT(Rows(side.valves, "a, b, total", "a + b > 4 OR total <> a + b"), ::testing::IsEmpty());
    // First and last unit of each valve by its global id, against which wheels and associations
    // are checked below.
    std::map<String, std::pair<int64_t, int64_t>> units;
    for (const String& row : Rows(side.valves, "global_id, FIRSTUNIT, LASTUNIT")) {
      const std::vector<String> values = Split(row, "|");
      EXPECT_TRUE(units.try_emplace(values[0], LeadingInteger(values[1]), LeadingInteger(values[2])).second) << row;
    }
    for (const String& valve : Rows(side.wheels, "valve")) EXPECT_TRUE(units.contains(valve)) << valve;
    for (const String& row : Rows(side.associations, "FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT")) {
      const std::vector<String> values = Split(row, "|");
      const auto valve = units.find(values[0]);
      ASSERT_NE(valve, units.end()) << row;
      // An association without units needs only its valve to exist.
      if (values[1] == "null") continue;
      // Units 3 to 5 would fail here if the valve had been cut down to 1 to 2.
      EXPECT_GE(LeadingInteger(values[1]), valve->second.first) << row;
      EXPECT_LE(LeadingInteger(values[2]), valve->second.second) << row;
    }
  }

  PlannedGeodatabase data;
  // DEFAULT stands first. Only the constructor adds elements, so references to them stay valid
  // during the steps.
  std::vector<Side> sides;
  std::mt19937 random{Seed(GetParam())};
};

TEST_P(RandomVersions, HoldOnlyRowsThatAnEditMayMake) {
  // Stops at the first failing step, whose number the trace reports.
  for (int step = 0; step < 200 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    Act(sides[Below(sides.size())]);
    // Checks every side, as a post from one version also changes DEFAULT.
    for (const Side& side : sides) ExpectSound(side);
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomVersions, ::testing::Values(1, 2, 43, 50));

}  // namespace
}  // namespace kelvo::test
