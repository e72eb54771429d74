#include <gmock/gmock.h>

#include "base/hash.h"
#include "routes/all_routes.h"
#include "support/plans.h"
#include "support/running_program.h"

// Every parameter of every operation of the feature service, from the tables that the operations read by. New ones join
// by themselves. The other servers want so much before they look at a value that their own tests try them.
namespace kelvo::test {
namespace {

// On which every server starts.
constexpr char kPlan[] = R"({"history": "branches", "sharedTemplates": true, "validation": true,
  "tables": [{"name": "wells", "geometry": "Point", "attachments": true}],
  "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

// The map service answers these.
bool IsOfMapService(const RouteOfServer& route) {
  return route.path == "dynamicLayer" || route.operation == "generateRenderer" || route.operation == "queryAnalytic";
}

// Of these an object is readable as such; what must stand in it is for the operation to say.
constexpr char kObjects[] =
    "appendSourceInfo applyEditsOptions assetMaps attachment attachments exifInfo fieldsToCompare layerQueries "
    "quantizationParameters replicaOptions";
// Free texts: SQL, names, lists of names, and ids whose refusal has words of its own.
constexpr char kTexts[] =
    "appendItemId appendUploadId assetHashes attachmentTypes attachmentsDefinitionExpression cimVersion "
    "definitionExpression editsUploadId exifInfo formatOf3DObjects gdbVersion globalIds globalids "
    "groupByFieldsForStatistics having keywords orderByFields outFields replicaID replicaName replicaVersion "
    "requestUploadId sourceTableName sql tags targetFormat units uploadId upsertMatchingField where";

bool IsAmong(const char* names, const String& name) { return std::ranges::count(Split(names, " "), name) > 0; }

TEST(OperationParameters, AreRefusedByNameWhenTheyCannotBeRead) {
  const PlannedGeodatabase data(kPlan);
  const path file = data.Folder() / "host.json";
  Must(WriteWholeFile(file, Format(R"({"workers": 1,
      "accounts": [{"user": "ida", "tokenSha256": "%s", "administrator": true}],
      "services": [{"name": "open", "map": "test.gpkg"}]})",
                                   Sha256Hex("ida"))));
  const RunningProgram program({file});
  for (const RouteOfServer& route : AllRoutes()) {
    const std::vector<String> names = Split(route.parameters, ","), lenient = Split(route.lenient, ",");
    if (route.type != "Orvane" || IsOfMapService(route)) continue;
    HttpClient server = program.Service("open");
    for (const String& name : names) {
      if (std::ranges::count(lenient, name) > 0) continue;
      for (const auto& [value, readable] : {std::pair{R"({"unknown": 1})", kObjects}, {"no such value", kTexts}}) {
        if (IsAmong(readable, name)) continue;
        Parameters form = {{"f", "json"}, {"token", "ida"}, {name, value}};
        // Without these two a replica is refused before its references are looked at.
        for (const auto& [wanted, its] : {std::pair{"layers", "0"}, {"geometry", "0,0,1,1"}}) {
          if (name != wanted) form.emplace_back(wanted, its);
        }
        const HttpResult answer = server.Post(route.Address("0"), form);
        EXPECT_EQ(answer.status, 400) << route.type << route.Address("0") << " " << name << "=" << value;
        EXPECT_THAT(answer.body, testing::HasSubstr(name)) << route.type << route.Address("0") << " " << value;
      }
    }
  }
}

}  // namespace
}  // namespace kelvo::test
