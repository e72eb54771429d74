#include <gmock/gmock.h>

#include "base/hash.h"
#include "routes/all_routes.h"
#include "support/plans.h"
#include "support/running_program.h"

// Every parameter of every operation, from the tables that the operations read by. New ones join by themselves.
namespace kelvo::test {
namespace {

// On which every server starts.
constexpr char kPlan[] = R"({"history": "branches", "sharedTemplates": true, "validation": true,
  "tables": [{"name": "wells", "geometry": "Point", "attachments": true}],
  "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

constexpr char kId[] = "{0B0C1D2E-AAAA-4BBB-8CCC-0123456789AB}";

// What an operation wants before it looks at the others.
const std::map<String, String> kWanted = {
    {"sessionId", kId},       {"gdbVersion", "DVN.DEFAULT"}, {"versionName", "mine"},
    {"evaluationType", "[]"}, {"category", "validation"},
};

// Of these an object is readable as such; what must stand in it is for the operation to say.
constexpr char kObjects[] =
    "applyEditsOptions appendSourceInfo assetMaps attachment attachments attributeOverrides classificationDef "
    "fieldsToCompare layerQueries quantizationParameters replicaOptions";
// Free texts: SQL, names and lists of names.
constexpr char kTexts[] =
    "analyticWhere appendItemId appendUploadId assetHashes attachmentTypes attachmentsDefinitionExpression cimVersion "
    "definitionExpression description editsUploadId exifInfo formatOf3DObjects gdbVersion groupByFieldsForStatistics "
    "having keywords lockOwnerFilter name nameFilter orderByFields outFields ownerFilter ownerName replicaName "
    "replicaVersion sourceTableName sql tags targetFormat targetParcelType units updateField uploadId "
    "upsertMatchingField versionName versionNameFilter versionOwnerFilter where writeAttribute";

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
    HttpClient server = program.Service("open", route.type);
    for (const String& name : names) {
      if (std::ranges::count(lenient, name) > 0) continue;
      for (const auto& [value, readable] : {std::pair{R"({"unknown": 1})", kObjects}, {"no such value", kTexts}}) {
        if (IsAmong(readable, name)) continue;
        Parameters form = {{"f", "json"}, {"token", "ida"}};
        for (const auto& [other, wanted] : kWanted) {
          if (other != name && std::ranges::count(names, other) > 0) form.emplace_back(other, wanted);
        }
        form.emplace_back(name, value);
        const HttpResult answer = server.Post(route.Address("0"), form);
        EXPECT_EQ(answer.status, 400) << route.type << route.Address("0") << " " << name << "=" << value;
        EXPECT_THAT(answer.body, testing::HasSubstr(name)) << route.type << route.Address("0") << " " << value;
      }
    }
  }
}

}  // namespace
}  // namespace kelvo::test
