#include "base/caller.h"
#include "layer/orvane_info.h"
#include "support/geodatabase.h"
#include "support/json_keys.h"
#include "test_layers.h"

namespace orvane::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class RootDocument : public LayerTest {
 protected:
  RootDocument() {
    Insert(db.Create(Class("wells").Points()), {{"shape", Point(3, 4)}});
    LoadMap(R"("copyright": "Town", "maxRecordCount": 50, "layers": [{"id": 0, "name": "w", "source": "wells"}])");
    InitOrvaneInfo(info, map);
    ReadExtents(info);
  }

  ComPtr<IJSONObject> Document(std::string_view capabilities) {
    const ComPtr<IJSONObject> json = MakeJSONObject();
    QueryJSON(info, {capabilities, true}, json);
    return json;
  }
  String Text(std::string_view capabilities) { return Document(capabilities)->ToText(); }

  ServiceFacts info;
};

TEST_F(RootDocument, APlainServiceHasTheseMembersInThisOrder) {
  EXPECT_EQ(Replace(KeysOf(Document("Query")), ",", " "),
            "currentVersion serviceDescription hasVersionedData hasArchivedData hasBranchVersionedData "
            "supportsDisconnectedEditing supportsDatumTransformation supportsReturnServiceEditsOption "
            "returnServiceEditsHaveSR supportsQueryDataElements datesInUnknownTimezone supportsRelationshipsResource "
            "syncEnabled supportedExportFormats extractChangesCapabilities supportedQueryFormats maxRecordCount "
            "maxRecordCountFactor capabilities description copyrightText advancedEditingCapabilities spatialReference "
            "initialExtent fullExtent allowGeometryUpdates allowTrueCurvesUpdates "
            "onlyAllowTrueCurveUpdatesByTrueCurveClients supportsApplyEditsWithGlobalIds supportsTrueCurve "
            "supportedCurveTypes supportedTrueCurvePbfFeatureEncodings units supportsQueryDomains "
            "supportsQueryContingentValues layers tables enableZDefaults allowUpdateWithoutMValues "
            "supportsVCSProjection referenceScale supportsAppend supportedAppendFormats");
  for (const char* ofMap : {R"("maxRecordCount":50,)", R"("copyrightText":"Town")", R"("units":"kelvoMeters")",
                            R"("fullExtent":{"bbox":[3,4,3,4],)"}) {
    EXPECT_THAT(Text("Query"), HasSubstr(ofMap));
  }
}

TEST_F(RootDocument, ItsExtentsGoRoundTheRowsThatTheCallerSees) {
  const auto trees = db.Create(Class("trees").Points().Text("owner"));
  Insert(trees, {{"owner", "ann"}, {"shape", Point(1, 2)}});
  Insert(trees, {{"owner", "bob"}, {"shape", Point(5, 6)}});
  LoadMap(R"("layers": [{"id": 0, "source": "trees", "definition": "owner = CURRENT_USER"},
                        {"id": 1, "source": "wells", "definition": "no such field = 1"}])");
  InitOrvaneInfo(info, map);
  for (const auto& [user, box] : {std::pair{"ann", "[1,2,1,2]"}, {"bob", "[5,6,5,6]"}}) {
    SetCaller({.user = user});
    ReadExtents(info);
    for (const char* extent : {"fullExtent", "initialExtent"})
      EXPECT_THAT(Text("Query"), HasSubstr(Format(R"("%s":{"bbox":%s,)", extent, box)));
  }
  SetCaller({});
}

TEST_F(RootDocument, CapabilitiesDecideWhatIsPromised) {
  info.mapDataSupportsSync = info.dataInGdb = true;
  info.utilityNetworkLayerId = 0;
  info.syncDataOptions = 5;
  const std::pair<const char*, const char*> cases[] = {
      {"query,SYNC", R"("syncEnabled":true,"syncCapabilities":{"supportsRegisteringExistingData":true,)"},
      {"query,SYNC", R"("supportedFullUNOptions":["none","perReplicaDownload"],"supportedSyncDataOptions":5})"},
      {"query,SYNC", R"("capabilities":"query,SYNC")"},
      {"Query,Sync,Update", R"("perReplicaDownload","perReplicaBidirectional"])"},
      {"Query", R"("syncEnabled":false,"syncCapabilities":{"supportsRegisterReplicaForServer":true,)"},
      {"Query", R"("supportsExportDomainDescription":true})"},
      {"Extract", R"("supportsExportDomainDescription":true,"supportedSyncDataOptions":5})"},
      {"Create,Update", R"("supportsSplit":false)"},
      {"Create,Update,Delete", R"("supportsSplit":true)"},
      {"", R"("controllerDatasetLayers":{"utilityNetworkLayerId":0},"supportsDynamicLayers":true)"}};
  for (const auto& [capabilities, expected] : cases) EXPECT_THAT(Text(capabilities), HasSubstr(expected));
  info.mapDataSupportsSync = false;
  EXPECT_THAT(Text("Sync"), Not(HasSubstr(R"("syncEnabled":true)")));
}

TEST_F(RootDocument, LayersTablesAndRelationshipsComeByAscendingId) {
  info.layerIdentities = {{.id = 5, .name = "e", .layerType = "Feature Layer", .geometryType = GeometryType::Point},
                          {.id = 0, .name = "a", .defaultVisibility = true, .subLayerIds = {{5, 3}}, .minScale = 9}};
  info.tableIdentities = {{.id = 7, .name = "t"}};
  info.relationships = {{{.id = 2, .name = "main.owns"}, {.id = 1, .name = "has"}}};
  EXPECT_THAT(
      Text("Query"),
      HasSubstr(R"("layers":[{"id":0,"name":"a","parentLayerId":-1,"defaultVisibility":true,"subLayerIds":[5,3],)"
                R"("minScale":9,"maxScale":-1},{"id":5,"name":"e","parentLayerId":-1,"defaultVisibility":false,)"
                R"("subLayerIds":null,"minScale":-1,"maxScale":-1,"type":"Feature Layer",)"
                R"("geometryType":"kelvoGeometryPoint"}],"tables":[{"id":7,"name":"t"}],)"
                R"("relationships":[{"id":1,"name":"has"},{"id":2,"name":"owns"}],)"));
}

}  // namespace
}  // namespace orvane::test
