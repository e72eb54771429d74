// The operations on shared templates and on 3D objects, fed with garbage.
#include <gmock/gmock.h>

#include "assets3d/models.h"
#include "base/hash.h"
#include "program/garbage.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::AnyOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

String Id(int number) { return Format("{AAAAAAAA-0000-0000-0000-%012d}", number); }

// Clients know these refusals by the status 500.
void ExpectClientsFault(const HttpResult& answer) {
  if (answer.status < 500) return;
  EXPECT_THAT(answer.At("error/message"), AnyOf(HasSubstr("Parser error"), HasSubstr("No edits ("),
                                                HasSubstr("not a JSON object"), HasSubstr("Invalid GUID format")));
}

class Fed : public ::testing::Test {
 protected:
  explicit Fed(std::string_view plan) : data(plan) { feeder.judge = ExpectClientsFault; }
  void TearDown() override { EXPECT_EQ(program.Stop(), 0); }

  // Only an administrator cleans up.
  String MakeHost() const {
    const path host = data.Folder() / "host.json";
    WriteWholeFile(host, R"({"accounts": [{"user": "", "administrator": true}],
        "services": [{"name": "test", "map": "test.gpkg"}]})");
    return host;
  }

  PlannedGeodatabase data;
  RunningProgram program{{"--log-level", "0", MakeHost()}};
  HttpClient client = program.Service("test");
  GarbageFeeder feeder{program, "test", "Orvane", data.Path()};
};

// The wells are layer 0, their visits table 1.
class TemplateGarbage : public Fed {
 protected:
  TemplateGarbage()
      : Fed(R"({"sharedTemplates": true, "spatialReference": 25832,
      "tables": [{"name": "wells", "geometry": "Point", "fields": [{"name": "name", "type": "String"}]},
                 {"name": "visits", "fields": [{"name": "well", "type": "GUID"}]}],
      "relationships": [{"name": "visited", "origin": "wells", "destination": "visits", "foreignKey": "well"}]})") {}

  static Request Adding(int number, std::string_view type, int layer, std::string_view members) {
    const String one = Format(
        R"([{"globalId": "%s", "name": "n", "type": "%s", "visible": true, "status": "protected", "layerId": %d, %s}])",
        Id(number), type, layer, members);
    return {"/sharedTemplates/add", {{"useGlobalIds", "true"}, {"sharedTemplates", one}}};
  }
  void Add(const Request& request) {
    const HttpResult added = client.Post(request.address, request.form);
    ASSERT_EQ(added.status, 200) << added.body;
  }
};

TEST_F(TemplateGarbage, IsRefusedOrLeavesTemplatesThatCanBeListed) {
  constexpr char kPlain[] = R"("definition": {})";
  const String group = Format(R"("definition": {"basePart": "%s", "parts": [{"template": "%s", "dataset": "%s",
      "attributes": {"name": "x"}, "geometry": {"type": "Point", "coordinates": [500000, 5700000]}}]})",
                              Id(1), Id(1), GuidText(data.Open("wells")->CatalogId()));
  const String related = Format(R"("subtype": 1, "tags": "a", "thumbnail": "AQID", "defaultTool": "%s",
      "definition": {"relationships": [{"relationshipId": %s, "template": "%s"}]})",
                                Id(9), client.Get("/").At("relationships/0/id"), Id(2));
  Add(Adding(1, "feature", 0, kPlain));
  Add(Adding(2, "feature", 1, kPlain));
  Add(Adding(3, "group", 0, group));

  int last = 10;
  feeder.Feed([&] { return Adding(++last, "group", 0, group); });
  feeder.Feed([&] { return Adding(++last, "feature", 0, related); });
  feeder.Feed({"/sharedTemplates/update", {{"sharedTemplates", Format(R"([{"globalId": "%s", %s}])", Id(3), group)}}});
  feeder.Feed([&] {
    Add(Adding(++last, "feature", 0, kPlain));
    return Request{"/sharedTemplates/delete", {{"globalIds", Format(R"(["%s"])", Id(last))}}};
  });
  feeder.Feed({"/sharedTemplates/query", {{"layers", "[0, 1]"}, {"templateIds", "[1, 3]"}, {"tags", R"(["a"])"}}});
  feeder.Feed({"/sharedTemplates/templates", {{"ids", "[1, 3]"}, {"outSR", R"({"code": 4326})"}}});
  EXPECT_THAT(feeder.OperationsNotFed(), Not(Contains(HasSubstr("sharedTemplates"))));

  const std::vector<String> ids = data.Sql("SELECT rowid FROM GDB_EditingTemplates ORDER BY 1");
  const HttpResult listed = client.Post("/sharedTemplates/templates", {{"ids", Join(ids, ",")}, {"outSR", "4326"}});
  EXPECT_EQ(listed.At(Format("templates/%d/templateId", ids.size() - 1)), ids.back()) << listed.body.substr(0, 300);
  EXPECT_THAT(data.Sql(R"(SELECT DestID FROM GDB_EditingTemplateRelationships WHERE Type = 1
      UNION SELECT OriginID FROM GDB_EditingTemplateRelationships EXCEPT SELECT GlobalId FROM GDB_EditingTemplates)"),
              IsEmpty());
}

class ModelGarbage : public Fed {
 protected:
  ModelGarbage()
      : Fed(R"({"history": "branches", "tables": [{"name": "houses", "geometry": "MultiPatch", "objects3d": true}]})") {
    Insert(data.Open("houses"), {{"global_id", Id(1)}, {"kelvo3do_ox", 100.0}, {"kelvo3do_oy", 200.0}});
  }
};

TEST_F(ModelGarbage, IsRefusedOrLeavesEveryAssetMapItsAsset) {
  const String hash = Sha256Hex(kTent), hashes = Format(R"(["%s"])", hash);
  const String named = Format(R"("assetName": "tent.obj", "assetHash": "%s")", hash);
  const String upload = client.PostFile("/uploads/upload", {"file", "wall.png", "", kWallPicture}).At("item/itemID");
  feeder.Feed({"/layers/0/uploadAssets",
               {{"assets",
                 Format(R"([{"assetType": "3D_obj", "assetData": "%s"}, {"assetType": "png", "assetUploadId": "%s"}])",
                        EncodeBase64(kTent), upload)}}});
  feeder.Feed({"/layers/0/hasAssets", {{"assetHashes", hashes}}});
  feeder.Feed({"/layers/0/queryAssets", {{"assetHashes", hashes}, {"transportType", "kelvoTransportTypeEmbedded"}}});
  feeder.Feed({"/layers/0/convert3D", {{"targetFormat", "3D_glb"}, {"assets", "[{" + named + "}]"}}});
  feeder.Feed({"/layers/0/cleanupAssets", {{"retentionPeriod", "1"}, {"retentionPeriodUnits", "days"}}});
  feeder.Feed({"/layers/0/assets/" + hash, {}});
  EXPECT_THAT(feeder.OperationsNotFed(), Not(Contains(AnyOf(HasSubstr("Assets"), HasSubstr("convert3D")))));

  // The other parameters of applyEdits are fed elsewhere, and each would cost a conversion here.
  const String maps =
      Format(R"({"updates": [{"globalId": "%s", "parentGlobalId": "%s", %s, "assetType": "3D_obj", "flags": 32}]})",
             Id(2), Id(1), named);
  std::vector<String> spoilt = SpoiltDocuments(maps);
  for (const String& name : HostileValues()) spoilt.push_back(Replace(maps, "tent", Replace(name, "\"", "")));
  for (const String& value : spoilt) {
    SCOPED_TRACE(value.substr(0, 300));
    ExpectClientsFault(client.Post("/layers/0/applyEdits", {{"assetMaps", value}}));
  }
  const HttpResult tied = client.Post("/layers/0/applyEdits", {{"assetMaps", maps}});
  EXPECT_EQ(tied.At("assetMaps/updateResults/0/success"), "true") << tied.body;
  EXPECT_THAT(data.Sql("SELECT AssetName FROM houses__assetmaps ORDER BY 1"), ElementsAre("tent.glb", "tent.obj"));
  EXPECT_THAT(data.Sql("SELECT AssetHash FROM houses__assetmaps EXCEPT SELECT AssetHash FROM houses__assets"),
              IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
