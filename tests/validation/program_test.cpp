// What needs the real program: which services get this server, and its jobs. And the plan's member.

#include "support/running_program.h"
#include "validation_service.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Runs the real program over geodatabases on disk and checks which of them are offered the
// validation server, and that asynchronous jobs find the errors that requests find. Requests go
// through the Evaluate helper, a job is followed by its status address, and the results are read
// straight from the files. The last two tests start no program: they apply plans with
// "validation": true and look at the error tables these make or complete.
constexpr char kFabricPlan[] = R"({"history": "branches", "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

// The parameters are taken by value, so the type can be appended without touching the caller's
// list.
HttpResult Evaluate(const RunningProgram& program, const char* service, const char* type, Parameters more = {}) {
  more.emplace_back("evaluationType", Format(R"(["%s"])", type));
  return program.Service(service, kValidationServer.type).Post("/evaluate", more);
}

// The three files differ in what they can validate: "fabric" has a topology but no error tables,
// "plain" has neither, and "rules" has error tables but no history.
TEST(ValidationProgram, IsOfferedWhereTheDataHasErrorTablesOrATopology) {
  const PlannedGeodatabase fabric(kFabricPlan), plain(R"({"history": "branches", "tables": [{"name": "notes"}]})"),
      rules(R"({"validation": true, "tables": [{"name": "notes",
        "rules": [{"name": "never", "kind": "Validation", "expression": "1 = 0"}]}]})");
  // The rule is 1 = 0, which no row meets, so this one row gives exactly one error.
  Insert(rules.Open("notes"), {});
  Insert(fabric.Open("lots"), {{"shape", Box(0, 0, 5, 5)}});
  const path configuration = plain.Folder() / "host.json";
  WriteWholeFile(configuration, Format(R"({"services": [{"name": "fabric", "map": "%s"},
    {"name": "plain", "map": "%s"}, {"name": "rules", "map": "%s"}]})",
                                       fabric.Path(), plain.Path(), rules.Path()));
  const RunningProgram program({configuration});
  EXPECT_EQ(program.Service("plain", kValidationServer.type).Get("/").status, 404);
  EXPECT_EQ(program.Service("rules", kValidationServer.type).Get("/").At("name"), "Validation Server");

  // Without a history the edits cannot be told.
  const HttpResult evaluated = Evaluate(program, "rules", "validationRules", {{"returnEdits", "true"}});
  EXPECT_EQ(evaluated.At("errorsIdentified") + " " + evaluated.At("exceededTransferLimit"), "1 true") << evaluated.body;
  // The topology is reason enough to offer the server, so attribute rules must be refused by the
  // request itself, with a message that tells how to get the tables. The topology of the same file
  // works.
  EXPECT_EQ(Evaluate(program, "fabric", "validationRules").At("error/message"),
            "The data has no error tables: a plan with \"validation\": true makes them.");
  EXPECT_EQ(Evaluate(program, "fabric", "topology").status, 200);
  EXPECT_THAT(Rows(fabric.Open("cadastre_topology_line_errors"), "OriginId"), ElementsAre("1"));
}

TEST(ValidationProgram, JobsFindWhatRequestsFind) {
  const PlannedGeodatabase data(kValidatedPlan);
  // Lots 35 wide stand 20 apart, so each overlaps the next by 15 but not the one after, which
  // starts 40 further on. Five lots thus give the four pairs expected below.
  for (int x = 0; x < 100; x += 20) Insert(data.Open("lots"), {{"shape", Box(x, 0, x + 35, 10)}});
  // Without a name and with depth 0, the well breaks two rules.
  Insert(data.Open("wells"), {{"shape", Point(1, 1)}, {"depth", 0}});
  const RunningProgram program({data.Path()});
  // The first answer only tells where the job can be watched; the result is what the job says when
  // it has ended.
  const auto run = [&](const char* type) {
    return AwaitJob(Evaluate(program, "test", type, {{"async", "true"}}).At("statusUrl"));
  };

  const HttpResult rules = run("validationRules");
  EXPECT_EQ(rules.At("status") + " " + rules.At("errorsIdentified"), "Completed 2") << rules.body;
  EXPECT_EQ(run("topology").At("status"), "Completed");
  EXPECT_THAT(Rows(data.Open("land_polygon_errors"), "OriginId, DestinationId"),
              ::testing::UnorderedElementsAre("1|2", "2|3", "3|4", "4|5"));
  // The run must also use up the dirty areas that the inserts left.
  EXPECT_THAT(Rows(data.Open("land_dirty_areas"), "object_id"), IsEmpty());
}

TEST(ValidationPlan, GivesTheErrorsTheVersionsOfTheFileAndOpensLaterTablesToo) {
  const PlannedGeodatabase data(kFabricPlan);
  Prepare(data, R"({"validation": true})");
  EXPECT_EQ(data.Open(kPointErrors)->Info()->registration, Registration::BranchVersioned);
  EXPECT_THAT(data.Open("cadastre_topology_dirty_areas")->Info()->rules, IsEmpty());
  // Applying the same plan again has nothing to do and reports no steps. A table added later still
  // gets its own.
  EXPECT_THAT(Prepare(data, R"({"validation": true})"), IsEmpty());
  EXPECT_THAT(Prepare(data, R"({"validation": true, "tables": [{"name": "notes"}]})"),
              ::testing::Contains("notes: open to reviewers"));
  // A user's table that already has the name of an error table is refused, not taken over.
  EXPECT_THAT(RefusalOf(PlannedGeodatabase(R"({"tables": [{"name": "GDB_ValidationLineErrors"}]})"),
                        R"({"validation": true, "spatialReference": 3857})"),
              ::testing::HasSubstr("by the name of an error table"));
}

TEST(ValidationPlan, GivesOlderErrorTablesTheCreatorOfTheRowInError) {
  TestGeodatabase data;
  for (const ErrorType type : kErrorTypes) {
    Class older("errors");
    // Copied before tracking and fields are emptied, because the loop below refills the fields
    // from it, leaving out the last one.
    const TableInfo present = older.info = ErrorTableDefinition(type);
    older.info.tracking = {};
    older.info.fields = {};
    for (int i = 0; i + 1 < present.fields.Count(); ++i) older.info.fields.Add(present.fields[i]);
    // Errors of rows without a shape have no geometry, and so no spatial reference.
    older.reference = type == ErrorType::Object ? nullptr : Reference();
    data.Create(older);
  }
  Prepare(data, R"({"validation": true})");
  EXPECT_EQ(data.Open(kPointErrors)->Info()->tracking.creator, "FeatureCreator");
}

}  // namespace
}  // namespace kelvo::test
