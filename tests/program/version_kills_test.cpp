// The program is killed inside reconcile, post and evaluate, asked at once and as jobs.

#include <gmock/gmock.h>

#include "program/kills.h"
#include "program/outside.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

constexpr int kKillsOfVersions = 5, kVersionRows = 200;

HttpResult Succeeded(HttpResult answer) {
  if (answer.At("statusUrl") != "absent") answer = AwaitJob(answer.At("statusUrl"));
  if (answer.At("error") != "absent") throw std::runtime_error(answer.body);
  return answer;
}

int64_t Count(const RunningProgram& program, int layer, const String& where, Parameters in = {}) {
  in.insert(in.end(), {{"where", where}, {"returnCountOnly", "true"}});
  return LeadingInteger(Succeeded(program.Service("data").Get(Format("/layers/%d/query", layer), in)).At("count"));
}

void Calculate(const RunningProgram& program, int layer, const String& where, int round, Parameters in = {}) {
  in.insert(in.end(), {{"where", where}, {"calcExpression", Format(R"([{"field": "round", "value": %d}])", round)}});
  Succeeded(program.Service("data").Post(Format("/layers/%d/calculate", layer), in));
}

// The parameter is "async".
class Killed : public ::testing::TestWithParam<const char*> {
 protected:
  int round = 0;
};

// In each round the version writes the round's number into all wells and half of the pipes, and DEFAULT into the other
// half.
class KilledInAVersion : public Killed {
 protected:
  KilledInAVersion() {
    const auto wells = data.Create(Class("wells").Points().Integer("round").History(Registration::BranchVersioned));
    const auto pipes = data.Create(Class("pipes").Integer("round").History(Registration::BranchVersioned));
    for (int i = 0; i < kVersionRows; ++i) {
      Insert(wells, {{"shape", Point(i, i)}});
      Insert(pipes, {});
    }
    file = UnopenedCopy(data, "data.gpkg");
  }

  HttpResult Ask(const RunningProgram& program, const String& operation, Parameters form = {}) const {
    form.emplace_back("sessionId", session);
    return Succeeded(program.Service("data", "VersionManagementServer")
                         .Post(operation.empty() ? version : version + "/" + operation, form));
  }

  void EditBothSides(const RunningProgram& program) {
    if (++round == 1) {
      version =
          "/versions/" + Ask(program, "create", {{"versionName", "plan"}}).At("versionInfo/versionGuid").substr(1, 36);
      Ask(program, "startReading");
      Ask(program, "startEditing");
    }
    Calculate(program, 0, "1=1", round, inVersion);
    Calculate(program, 1, Format("object_id <= %d", kVersionRows / 2), round, inVersion);
    Calculate(program, 1, Format("object_id > %d", kVersionRows / 2), round);
  }

  // How many rows of the round DEFAULT and the version see.
  String Seen(const RunningProgram& program) const {
    const String where = Format("round = %d", round);
    return Format("%d %d", Count(program, 0, where) + Count(program, 1, where),
                  Count(program, 0, where, inVersion) + Count(program, 1, where, inVersion));
  }

  const String apart = Format("%d %d", kVersionRows / 2, kVersionRows * 3 / 2),
               reconciled = Format("%d %d", kVersionRows / 2, kVersionRows * 2),
               posted = Format("%d %d", kVersionRows * 2, kVersionRows * 2);
  TestGeodatabase data;
  String file, version;
  const String session = GuidText(NewGuid());
  const Parameters inVersion = {{"gdbVersion", "plan"}, {"sessionId", session}};
};

TEST_P(KilledInAVersion, PostBringsAllOrNothing) {
  KillInside({.file = file,
              .ready =
                  [&](const RunningProgram& program) {
                    EditBothSides(program);
                    Ask(program, "reconcile");
                  },
              .work = [&](const RunningProgram& program) { Ask(program, "post", {{"async", GetParam()}}); },
              .judge =
                  [&](const RunningProgram& program) {
                    const String seen = Seen(program);
                    EXPECT_THAT(seen, ::testing::AnyOf(reconciled, posted));
                    EXPECT_EQ(Ask(program, "differences").At("differences/0") == "absent", seen == posted);
                    return seen == posted;
                  }},
             kKillsOfVersions);
}

// Every well is a conflict, so the reconcile writes more than its moment.
TEST_P(KilledInAVersion, ReconcileBringsAllOrNothing) {
  KillInside({.file = file,
              .ready =
                  [&](const RunningProgram& program) {
                    EditBothSides(program);
                    Calculate(program, 0, "1=1", -round);
                    Ask(program, "inspectConflicts", {{"inspectAll", "true"}});
                  },
              .work = [&](const RunningProgram& program) { Ask(program, "reconcile", {{"async", GetParam()}}); },
              .judge =
                  [&](const RunningProgram& program) {
                    const String seen = Seen(program);
                    EXPECT_THAT(seen, ::testing::AnyOf(apart, reconciled));
                    EXPECT_EQ(Ask(program, "").At("hasUninspectedConflicts") == "true", seen == reconciled);
                    return seen == reconciled;
                  }},
             kKillsOfVersions);
}

INSTANTIATE_TEST_SUITE_P(AtOnceAndAsAJob, KilledInAVersion, ::testing::Values("false", "true"));

// Lots are layer 0. In each round all get its number, which a calculation doubles, a rule forbids when it is odd, and
// which moves them so that pairs overlap when it is odd.
class KilledInEvaluate : public Killed {
 protected:
  KilledInEvaluate() {
    for (int i = 0; i < kVersionRows; ++i) Insert(data.Open("lots"), {});
    file = UnopenedCopy(data, "data.gpkg");
  }

  void NextRound(const RunningProgram& program) {
    ++round;
    std::vector<String> updates;
    for (int i = 0; i < kVersionRows; ++i) {
      updates.push_back(Format(R"({"attributes": {"object_id": %1, "round": %2}, "geometry": {"type": "Polygon",
                                   "coordinates": [[[%3, 0], [%4, 0], [%4, 5], [%3, 5], [%3, 0]]]}})",
                               i + 1, round, 10 * i, 10 * i + (i % 2 == 0 && round % 2 == 1 ? 12 : 10)));
    }
    Succeeded(program.Service("data").Post("/layers/0/applyEdits", {{"updates", "[" + Join(updates, ",") + "]"}}));
  }

  int64_t CountIn(const RunningProgram& program, const char* table, const String& where = "1=1") const {
    return Count(program, data.Open(table)->Id() - 1, where);
  }

  void Kill(const char* types, const std::function<bool(const RunningProgram&)>& judge) {
    const auto evaluate = [&](const RunningProgram& program) {
      Succeeded(program.Service("data", "ValidationServer")
                    .Post("/evaluate", {{"evaluationType", types}, {"async", GetParam()}}));
    };
    KillInside({.file = file,
                .ready = [&](const RunningProgram& program) { NextRound(program); },
                .work = evaluate,
                .judge = judge},
               kKillsOfVersions);
  }

  // Whether the last run that was stored saw an odd round.
  bool HasErrors(bool stored) const { return (round - !stored) % 2 == 1; }

  const PlannedGeodatabase data{R"plan({"history": "branches", "validation": true, "tables": [{"name": "lots",
    "geometry": "Polygon", "fields": [{"name": "round", "type": "Integer"}, {"name": "twice", "type": "Integer"}],
    "rules": [{"name": "twice", "kind": "Calculation", "field": "twice", "expression": "2 * round", "events": ["insert"]},
              {"name": "even", "kind": "Validation", "expression": "MOD(round, 2) = 0"}]}],
    "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})plan"};
  String file;
};

TEST_P(KilledInEvaluate, CalculationsAndErrorsAreThereTogetherOrNotAtAll) {
  Kill(R"(["calculationRules", "validationRules"])", [&](const RunningProgram& program) {
    const int64_t calculated = CountIn(program, "lots", Format("twice = %d", 2 * round));
    EXPECT_THAT(calculated, ::testing::AnyOf(0, kVersionRows));
    EXPECT_EQ(CountIn(program, "GDB_ValidationPolygonErrors"), HasErrors(calculated > 0) ? kVersionRows : 0);
    return calculated > 0;
  });
}

TEST_P(KilledInEvaluate, NoDirtyAreaGoesWithoutItsErrors) {
  Kill(R"(["topology"])", [&](const RunningProgram& program) {
    const bool isClean = CountIn(program, "land_dirty_areas") == 0;
    EXPECT_EQ(CountIn(program, "land_polygon_errors"), HasErrors(isClean) ? kVersionRows / 2 : 0);
    return isClean;
  });
}

INSTANTIATE_TEST_SUITE_P(AtOnceAndAsAJob, KilledInEvaluate, ::testing::Values("false", "true"));

}  // namespace
}  // namespace kelvo::test
