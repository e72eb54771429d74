// The program is killed inside reconcile, post and evaluate, asked at once and as jobs.

#include <gmock/gmock.h>

#include "program/kills.h"
#include "program/outside.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

constexpr int kKills = 8, kRows = 200;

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
    for (int i = 0; i < kRows; ++i) {
      Insert(wells, {{"shape", Point(i, i)}});
      Insert(pipes, {});
    }
    file = UnopenedCopy(data, "data.gpkg");
  }

  HttpResult Ask(const RunningProgram& program, const String& operation, Parameters form = {}) const {
    form.emplace_back("sessionId", session);
    return Succeeded(program.Service("data", "VersionManagementServer").Post(version + "/" + operation, form));
  }

  void EditBothSides(const RunningProgram& program) {
    if (++round == 1) {
      version =
          "/versions/" + Ask(program, "create", {{"versionName", "plan"}}).At("versionInfo/versionGuid").substr(1, 36);
      Ask(program, "startReading");
      Ask(program, "startEditing");
    }
    Calculate(program, 0, "1=1", round, inVersion);
    Calculate(program, 1, Format("object_id <= %d", kRows / 2), round, inVersion);
    Calculate(program, 1, Format("object_id > %d", kRows / 2), round);
  }

  // How many rows of the round DEFAULT and the version see.
  String Seen(const RunningProgram& program) const {
    const String where = Format("round = %d", round);
    return Format("%d %d", Count(program, 0, where) + Count(program, 1, where),
                  Count(program, 0, where, inVersion) + Count(program, 1, where, inVersion));
  }

  const String apart = Format("%d %d", kRows / 2, kRows * 3 / 2), reconciled = Format("%d %d", kRows / 2, kRows * 2),
               posted = Format("%d %d", kRows * 2, kRows * 2);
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
              .work =
                  [&](const RunningProgram& program) {
                    Ask(program, "post", {{"async", GetParam()}});
                  },
              .judge =
                  [&](const RunningProgram& program) {
                    const String seen = Seen(program);
                    EXPECT_THAT(seen, ::testing::AnyOf(reconciled, posted));
                    EXPECT_EQ(Ask(program, "differences").At("differences/0") == "absent", seen == posted);
                    return seen == posted;
                  }},
             kKills);
}

INSTANTIATE_TEST_SUITE_P(AtOnceAndAsAJob, KilledInAVersion, ::testing::Values("false", "true"));

}  // namespace
}  // namespace kelvo::test
