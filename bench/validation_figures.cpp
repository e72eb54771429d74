// Attribute rules cost about what it costs the database to find the rows that break them.

#include <benchmark/benchmark.h>

#include "figure.h"
#include "hosted_service.h"
#include "plan/plan.h"
#include "site_file.h"

namespace kelvo::bench {
namespace {

// About one site in 2000 breaks it.
constexpr char kRule[] = "visitors >= 100";

// The plan takes its expression from kRule, the same text that the counting query negates, so both
// sides judge the rows alike.
void AddRule(const SiteFile& file) {
  constexpr char kPlan[] = R"({"kelvoPlan": 1, "validation": true,
    "tables": [{"name": "sites", "rules": [{"name": "visited", "kind": "Validation", "expression": "%s"}]}]})";
  const ComPtr<IWorkspace> workspace = OpenWorkspace(kGeoPackageFactory, file.Path());
  ApplyPlan(workspace, Format(kPlan, kRule));
}

Reading RulesOverAMillionRows(benchmark::State& rounds) {
  const SiteFile file(bare::kSites, {.fillsSpatialIndex = false});
  AddRule(file);
  const HostedService service(file.Map());
  bare::Database database(file.Path());
  int64_t broken = 0;
  // Leaves its result in `broken`, which evaluate compares with the number the service reports.
  // Preparing the statement is part of the time. One step is enough, as count(*) without groups
  // gives exactly one row.
  const auto count = [&] {
    const bare::Statement rows = database.Prepare(Format("SELECT count(*) FROM sites WHERE NOT (%s)", kRule).c_str());
    database.Check(sqlite3_step(rows.get()));
    broken = sqlite3_column_int64(rows.get(), 0);
  };
  const auto evaluate = [&] {
    const RestResponse answer = service.Evaluate(R"({"evaluationType": ["validationRules"]})");
    Require(answer.body.Bytes().ends_with(Format(R"("errorsIdentified":%d})", broken)), answer.body.Bytes());
  };
  // Needed before the rounds, because evaluateAnew may run before the first timed count and would
  // then expect 0 errors.
  count();
  // Each round writes all its errors.
  const auto evaluateAnew = [&] {
    // Clearing the errors of the round before is not timed.
    database.Execute("DELETE FROM GDB_ValidationPointErrors");
    return ProcessorTime(evaluate);
  };
  return RunInTurn(rounds, evaluateAnew, [&] { return ProcessorTime(count); }).Ratio();
}

const Figures kValidationFigures = {{"validation/rules", Bound::atMost, 3, "times", RulesOverAMillionRows, 5}};

}  // namespace
}  // namespace kelvo::bench
