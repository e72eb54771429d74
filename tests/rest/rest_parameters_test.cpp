/*
 * Checks how the JSON of a request becomes the typed fields of ZRNRestParameters, and how lists of
 * ids and layer definitions are parsed. A value can meet three fates, which the tests keep apart:
 * it is taken, it is passed over so that the default stays, or the whole request is refused with
 * the key named in the error text. Read serves the first two and insists on success; refusals call
 * ReadParameters directly to compare its code, and then take the error text.
 */
#include "rest/rest_parameters.h"

#include <gmock/gmock.h>

#include "layer/query_filter.h"
#include "query/layer_definitions.h"
#include "request/request_values.h"
#include "support/published_wells.h"

namespace orvane {
namespace {

using ::testing::ElementsAre;

// Returns the parameters by value, so a test can read a field straight from the call; the
// temporary lives until the end of that statement.
ZRNRestParameters Read(std::string_view json) {
  ZRNRestParameters parameters;
  test::Must(parameters.ReadParameters(json));
  return parameters;
}

// A null array gives "none", which keeps a missing array apart from an empty one, "[]".
String TextOf(IJSONArray* array) {
  String text = "none";
  if (array) test::Must(array->ToText(&text));
  return text;
}

TEST(RestParameters, ReadsEachKindOfKey) {
  // The object also holds a key that nobody knows, which must not disturb the others.
  const auto read = Read(R"({"layerMappings": [1], "where": "a = '<script>'", "returnGeometry": false, "objectIds": 7,
      "historicMoment": 1700000000000, "distance": 2.5, "quantizationParameters": {"mode": "edit"}, "unknown": 1,
      "editsUploadFormat": "pbf", "applyEditsOptions": {"editingOptions": 4}, "outSR": 4326,
      "sessionId": "0b0c1d2e-aaaa-4bbb-8ccc-0123456789ab", "usePreviousEditMoment": true})");
  EXPECT_FALSE(read.returnGeometry);
  // A bare number is accepted where a list is expected as text.
  EXPECT_EQ(read.objectIds, "7");
  EXPECT_EQ(read.where, "a = '<script>'");
  EXPECT_EQ(read.historicMoment, 1700000000000);
  EXPECT_EQ(read.distance, 2.5);
  EXPECT_EQ(read.GetQuantizationMode(), "edit");
  EXPECT_EQ(read.editsUploadFormat, EditsUploadFormat::PBF);
  EXPECT_EQ(read.editingOptions, 4);
  EXPECT_EQ(read.outSR->Code(), 4326);
  // The id is brought into one form, upper case in braces, however the request writes it.
  EXPECT_EQ(read.sessionId, "{0B0C1D2E-AAAA-4BBB-8CCC-0123456789AB}");
  EXPECT_EQ(TextOf(read.layerMappings), "[1]");
  // Accepted only because a sessionId comes along; alone, the key is refused further down.
  EXPECT_TRUE(read.timeReference);
}

TEST(RestParameters, TakesWhatAFormLeftAsText) {
  EXPECT_EQ(Read(R"({"featureEncoding": "KELVOCompressedShapeBuffer"})").featureEncoding,
            FeatureEncoding::CompressedShapeBuffer);
  // The word "null" counts as no moment and gives -1, while a date as text is refused.
  EXPECT_EQ(Read(R"({"historicMoment": "null"})").historicMoment, -1);
  const auto read = Read(R"({"rollbackOnFailure": "True", "distance": "0.50", "resultRecordCount": "010"})");
  EXPECT_TRUE(read.rollbackOnFailure);
  EXPECT_EQ(read.distance, 0.5);
  // Leading zeros do not make the number octal: "010" is 10, not 8.
  EXPECT_EQ(read.resultRecordCount, 10);
}

TEST(RestParameters, PassesOverWhatIsOptionalAndLeavesNoErrorBehind) {
  // Error text left by an earlier test would be taken for one of this test, so it is cleared
  // before the values are read.
  ClearErrorInfo();
  const auto read = Read(R"({"returnGeometry": "perhaps", "resultOffset": -5, "relationshipId": 5000000000,
      "outSR": "nowhere", "geometryType": "blob", "geometry": "1,x", "time": "null,null", "datumTransformation": "x",
      "resultType": "<script>", "featureEncoding": "other", "sqlFormat": "Native", "sqlType": "Statement",
      "returnServiceEditsOption": "", "sessionId": "", "outFields": null})");
  EXPECT_TRUE(read.returnGeometry);
  EXPECT_EQ(read.resultOffset, -1);
  // 5000000000 is above the 32-bit limit of 2147483647. For this key it is passed over, but the
  // same number as resultOffset is refused.
  EXPECT_EQ(read.relationshipId, -1);
  // A value that cannot be read leaves its pointer null. The time "null,null" has no bound on
  // either side, so it gives no time at all.
  EXPECT_FALSE(read.outSR || read.geometry || read.time || read.datumTransformation);
  EXPECT_EQ(read.sqlFormat, SqlFormat::None);
  EXPECT_EQ(read.sqlType, SqlKind::Where);
  EXPECT_EQ(read.featureEncoding, FeatureEncoding::Default);
  EXPECT_EQ(TakeErrorText(), "");
}

TEST(RestParameters, RefusalsNameTheirKey) {
  // Some rows are about limits: 49711 days are 4295030400 seconds, more than the 4294967295 that
  // fit into 32 unsigned bits. Units are matched by case, so "Days" fails where "days" passes. The
  // last row has two bad keys and must name spatialRel, although sessionId comes first in the
  // request.
  const struct {
    const char* json;
    HRESULT code;
    const char* key;
  } cases[] = {
      {R"j({"outFields": "<script>alert(1)</script>"})j", E_FAIL, "outFields"},
      {R"({"useObjectIdsForAdds": true})", E_FAIL, "useObjectIdsForAdds"},
      {R"({"usePreviousEditMoment": true})", E_FAIL, "usePreviousEditMoment"},
      {R"({"sessionId": "{00000000-0000-0000-0000-000000000000}"})", E_PARAMETER_VALUE, "sessionId"},
      {R"({"sessionId": "mine"})", E_PARAMETER_VALUE, "sessionId"},
      {R"({"returnServiceEditsOption": "all"})", E_UNEXPECTED, "returnServiceEditsOption"},
      {R"({"multipatchOption": ""})", E_FAIL, "multipatchOption"},
      {R"({"spatialRel": "near"})", E_INVALIDARG, "spatialRel"},
      {R"({"historicMoment": "2020-01-01"})", E_INVALIDARG, "historicMoment"},
      {R"({"time": "2000-01-01,2010-01-01"})", E_INVALIDARG, "time"},
      {R"({"time": [2000, 1000]})", E_INVALIDARG, "time"},
      {R"({"time": {"start": 1000}})", E_INVALIDARG, "time"},
      {R"({"distance": "5 m"})", E_INVALIDARG, "distance"},
      {R"({"units": []})", E_INVALIDARG, "units"},
      {R"({"resultOffset": 5000000000})", E_INVALIDARG, "resultOffset"},
      {R"({"transportType": "pigeon"})", E_INVALIDARG, "transportType"},
      {R"({"retentionPeriodUnits": "Days"})", E_INVALIDARG, "retentionPeriodUnits"},
      {R"({"retentionPeriod": 49711, "retentionPeriodUnits": "days"})", E_INVALIDARG, "retentionPeriod"},
      {R"({"sessionId": "mine", "spatialRel": "near"})", E_INVALIDARG, "spatialRel"},
  };
  for (const auto& refused : cases) {
    // Each case gets new parameters, so nothing carries over from the refusal before it.
    EXPECT_EQ(ZRNRestParameters().ReadParameters(refused.json), refused.code) << refused.json;
    EXPECT_EQ(TakeErrorText(), Format("Invalid value for parameter: %s.", refused.key));
  }
  // Broken JSON has no key to name, so only the code is compared.
  EXPECT_EQ(ZRNRestParameters().ReadParameters("{"), E_INVALIDARG);
}

TEST(RestParameters, TheOrderOfTheRequestDoesNotCount) {
  // useObjectIdsForAdds needs useGlobalIds, which follows it here. The rule can therefore be
  // checked only after all keys have been read.
  EXPECT_TRUE(Read(R"({"useObjectIdsForAdds": true, "useGlobalIds": true})").useObjectIdsForAdds);
  // An explicit option wins over the EmbedMaterials that glb brings along by itself, as the next
  // check shows.
  EXPECT_EQ(Read(R"({"multipatchOption": "EXTENT", "formatOf3DObjects": "glb"})").multipatchOption,
            MultipatchOption::Extent);
  EXPECT_EQ(Read(R"({"formatOf3DObjects": "glb"})").multipatchOption, MultipatchOption::EmbedMaterials);
  // An offset normally leads to a precision derived from it, but a precision given in the request
  // stays, even when it is -1.
  EXPECT_EQ(Read(R"({"geometryPrecision": -1, "maxAllowableOffset": 0.01})").geometryPrecision, -1);
  EXPECT_GT(Read(R"({"maxAllowableOffset": 0.01})").geometryPrecision, 0);
  EXPECT_EQ(TextOf(Read(R"({"assets": ["a"], "assetHashes": "b"})").assets), R"(["a"])");
  // Two days of 86400 seconds each, worked out although the unit comes after the number.
  EXPECT_EQ(Read(R"({"retentionPeriod": 2, "retentionPeriodUnits": "days"})").retentionPeriodSeconds, 172800);
}

TEST(RestParameters, KeysWithTwoForms) {
  // Text and array land in different fields, so whoever reads deletes has to look at both.
  EXPECT_EQ(Read(R"({"deletes": "1,2"})").deletes, "1,2");
  EXPECT_EQ(TextOf(Read(R"({"deletes": [1,2]})").deletesArray), "[1,2]");
  // The text is split at its commas; parts that are numbers become numbers and the rest stay text.
  EXPECT_EQ(TextOf(Read(R"({"layers": "0,3,x"})").layers), R"([0,3,"x"])");
  EXPECT_EQ(TextOf(Read(R"({"assetHashes": "b"})").assets), R"(["b"])");
  EXPECT_FALSE(Read(R"({"time": ""})").time);
  EXPECT_TRUE(Read(R"({"time": 1000})").time->IsInstant());
  // A range that is open at one end is still a range, not an instant.
  EXPECT_FALSE(Read(R"({"time": "1000,null"})").time->IsInstant());
}

TEST(RestParameters, AGeometryTakesInSrUnlessItHasAReference) {
  // A point as bare text cannot state a reference, so it gets the one of inSR. The geometry below
  // brings its own, which wins.
  const auto plain = Read(R"({"inSR": 4326, "geometry": "1,2", "geometryType": "kelvoGeometryPoint"})");
  ASSERT_TRUE(plain.geometry);
  EXPECT_EQ(plain.geometry->Type(), GeometryType::Point);
  EXPECT_EQ(plain.geometry->Get().reference->Code(), 4326);
  const auto own =
      Read(R"({"inSR": 4326, "geometry": {"type": "Point", "coordinates": [1, 2], "spatialReference": 3857}})");
  ASSERT_TRUE(own.geometry);
  EXPECT_EQ(own.geometry->Get().reference->Code(), 3857);
}

TEST(RequestValues, IdListsKeepWhatIsNoId) {
  // Order is kept and blanks are trimmed. Ids may exceed 32 bits, and what is no number goes to
  // the rejected ones instead of failing the list.
  const ObjectIdList text = ParseObjectIdList(nullptr, "3, 1,x,5000000000");
  EXPECT_THAT(text.ids, ElementsAre(3, 1, 5000000000));
  EXPECT_THAT(text.rejected, ElementsAre("x"));
  // Given both, the array is used and the text "9" ignored. Within an array a quoted "5" is
  // rejected rather than converted, and null is in neither list.
  const ObjectIdList array = ParseObjectIdList(Read(R"({"deletes": [4, "5", null]})").deletesArray, "9");
  EXPECT_THAT(array.ids, ElementsAre(4));
  EXPECT_THAT(array.rejected, ElementsAre("5"));

  const GlobalIdList global =
      ParseGlobalIdSet(std::vector<String>{"0b0c1d2e-aaaa-4bbb-8ccc-0123456789ab", "') OR 1=1"});
  // Bad global ids are told by their position, counted from zero, so 1 is the second entry.
  EXPECT_THAT(global.ids, ElementsAre("{0B0C1D2E-AAAA-4BBB-8CCC-0123456789AB}"));
  EXPECT_THAT(global.invalidPositions, ElementsAre(1));
}

TEST(LayerDefinitions, ComeInThreeForms) {
  // The expected text holds the count and then id, where and outFields of each layer. In the
  // array, layer 1 occurs twice, so the count is 2 for one layer. In the text form only the first
  // colon ends the id, which keeps '12:30' whole; 4294967296 would be layer 0 if cut to 32 bits,
  // but its clause stands under -1. An empty layerDefs gives way to layerDefinitions.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"layerDefs": {"3": "a=1", "0": "b=2"}})", "2: 0 b=2 *; 3 a=1 *;"},
      {R"({"layerDefs": [{"where": "x"}, {"layerId": 1, "outFields": "a"}, {"layerId": 1}, 7]})", "2: 1  a;"},
      {R"({"layerDefs": "0:t='12:30'; :x; a=1; x:b=2; 4294967296:c=3"})", "3: -1 c=3 *; 0 t='12:30' *;"},
      {R"({"layerDefs": "", "layerDefinitions": [{"layerId": 2, "where": "a=1"}]})", "1: 2 a=1 *;"},
      {R"({"layerDefs": null})", "0:"},
  };
  for (const auto& [json, expected] : cases) {
    LayerDefinitions definitions;
    ASSERT_OK(ParseLayerDefs(Json(json), &definitions));
    String told = Format("%d:", definitions.count);
    // The layers come out ordered by id, not in the order of the request: 0 before 3 in the first
    // case.
    for (const auto& [id, layer] : definitions.byLayer) told += Format(" %d %s %s;", id, layer.where, layer.outFields);
    EXPECT_EQ(told, expected);
  }
  LayerDefinitions definitions;
  EXPECT_EQ(ParseLayerDefs(Json(R"({"layerDefs": {"0": 1}})"), &definitions), E_INVALIDARG);
}

}  // namespace
}  // namespace orvane
