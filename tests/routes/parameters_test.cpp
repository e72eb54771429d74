#include <gmock/gmock.h>

#include "base/hash.h"
#include "routes/all_routes.h"
#include "support/plans.h"
#include "support/running_program.h"

// Every parameter of every operation of all servers, from the tables that the operations read by. New ones join by
// themselves.
namespace kelvo::test {
namespace {

// On which every server starts.
constexpr char kPlan[] = R"({"history": "branches", "sharedTemplates": true, "validation": true,
  "tables": [{"name": "wells", "geometry": "Point", "attachments": true}],
  "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

// Of these an object is readable as such; what must stand in it is for the operation to say.
constexpr char kObjects[] =
    "appendSourceInfo applyEditsOptions assetMaps attachment attachments attributeOverrides exifInfo fieldsToCompare "
    "layerQueries quantizationParameters replicaOptions transferParcelFeature";
// Free texts: SQL, names, lists of names, ids whose refusal has words of its own, and words of which any other has a
// meaning too.
constexpr char kTexts[] =
    "analysisType analyticWhere appendItemId appendUploadId assetHashes clipOption divideOption divideParcelType "
    "attachmentTypes "
    "attachmentsDefinitionExpression cimVersion "
    "definitionExpression description editsUploadId exifInfo formatOf3DObjects gdbVersion globalIds globalids "
    "groupByFieldsForStatistics having keywords lockOwnerFilter nameFilter orderByFields outFields ownerFilter "
    "ownerName replicaID replicaName replicaVersion requestUploadId sourceTableName sql tags targetFormat "
    "targetParcelType units updateField uploadId upsertMatchingField versionName versionNameFilter "
    "versionOwnerFilter where writeAttribute";

// An operation stops at the first parameter that it lacks, so a request has all of these that the operation knows.
constexpr char kGuid[] = "{11111111-2222-4333-8444-555555555555}", kNone[] = "[]";
const Parameters kNeeded = {
    {"layers", "0"},
    {"layer", R"({"id": 0})"},
    {"geometry", "0,0,1,1"},
    {"outAnalytics", R"([{"analyticType": "rowNumber", "name": "n"}])"},
    {"gdbVersion", "DVN.DEFAULT"},
    {"sessionId", kGuid},
    // Of versions and validation.
    {"versionName", "none"},
    {"saveEdits", "false"},
    {"moment", "1"},
    {"rows", R"([{"layerId": 0, "objectIds": [1]}])"},
    {"layerIds", "0"},
    {"evaluationType", R"(["validationRules"])"},
    {"category", "features"},
    {"errors", kNone},
    {"errorFeatures", kNone},
    // Of parcels.
    {"record", kGuid},
    {"sourceRecord", kGuid},
    {"targetRecord", kGuid},
    {"parcels", kNone},
    {"parentParcels", kNone},
    {"parcelFeatures", kNone},
    {"clippingParcels", kNone},
    {"targetParcelFeatures", kNone},
    {"transferParcelFeature", Format(R"({"layerId": 0, "id": "%s"})", kGuid)},
    {"targetParcelType", "1"},
    {"targetParcelSubtype", "0"},
    {"divideParcelGuid", kGuid},
    {"divideParcelType", "1"},
    {"divideOption", "EqualWidth"},
    {"divideNumberOfParts", "2"},
    {"dividePartAreaOrWidth", "1"},
    {"divideLineBearing", "0"},
    {"divideLeftSide", "true"},
    {"divideDistributeRemainder", "true"},
    {"defaultAreaUnit", "109404"},
    {"writeAttribute", "createdByRecord"},
    {"setAsHistoric", "true"},
    {"analysisType", "CONSISTENCY_CHECK"},
    {"convergenceTolerance", "1"},
    {"movementTolerance", "1"},
    {"points", kNone},
    {"updateFeatures", "false"},
    {"removeLines", "false"},
    {"extent", "0,0,1,1"},
};

bool IsAmong(const char* names, const String& name) { return std::ranges::count(Split(names, " "), name) > 0; }

TEST(OperationParameters, AreRefusedByNameWhenTheyCannotBeRead) {
  const PlannedGeodatabase data(kPlan);
  const path file = data.Folder() / "host.json";
  WriteWholeFile(file, Format(R"({"workers": 1,
      "accounts": [{"user": "ida", "tokenSha256": "%s", "administrator": true}],
      "services": [{"name": "open", "map": "test.gpkg"}]})",
                              Sha256Hex("ida")));
  const RunningProgram program({file});
  for (const RouteOfServer& route : AllRoutes()) {
    const std::vector<String> names = Split(route.parameters, ","), lenient = Split(route.lenient, ",");
    HttpClient server = program.Service("open", route.type);
    for (const String& name : names) {
      if (std::ranges::count(lenient, name) > 0) continue;
      for (const auto& [value, readable] : {std::pair{R"({"unknown": false})", kObjects}, {"no such value", kTexts}}) {
        if (IsAmong(readable, name)) continue;
        Parameters form = {{"f", "json"}, {"token", "ida"}, {name, value}};
        for (const auto& needed : kNeeded) {
          if (needed.first != name && std::ranges::count(names, needed.first) > 0) form.push_back(needed);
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
