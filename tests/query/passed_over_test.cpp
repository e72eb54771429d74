// Parameters that, passed over, would give a wrong answer that looks like a right one.
#include "query/wells.h"

namespace kelvo::test {
namespace {

using PassedOverTest = WellsTest;

TEST_F(PassedOverTest, TheServiceQueryTakesTheFiltersOfALayersQuery) {
  TestService service = Start();
  const auto ask = [&](const char* filter) {
    return service.Ask("", "query",
                       Format(R"({"layerDefs": {"0": "1=1", "1": "1=1"}, "returnCountOnly": true, %s})", filter));
  };
  EXPECT_EQ(ask(R"("geometry": "0,0", "distance": 0.1, "units": "kelvoKilometers")").At("layers/*/count"), "2,2");
  EXPECT_EQ(ask(R"("geometry": "0.0001,0.0001,1,1", "inSR": 4326, "spatialRel": "contains")").At("layers/*/count"),
            "2,2");
  EXPECT_EQ(ask(R"("geometry": "{\"bbox\": [0, 0,")").status, 400);
}

TEST_F(PassedOverTest, WhatCannotBeHeededIsRefused) {
  const auto foreign =
      TestGeodatabase::Foreign(ForeignTable("notes", "text TEXT") + "; INSERT INTO notes(text) VALUES('a');");
  TestService service(foreign);
  const String words = AllRows(R"("fullText": [{"searchTerms": "b"}])");
  EXPECT_EQ(service.Ask("layers/0", "query", words).status, 400);
  EXPECT_EQ(service.Ask("layers/0", "deleteFeatures", words).status, 400);
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(R"("outStatistics": "[{\"statisticType\": \"co")")).status, 400);
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(R"("outStatistics": "", "outFields": "*")"))
                .At("features/*/attributes/text"),
            "a");
}

TEST_F(PassedOverTest, AListMayBeAnArrayButNothingElse) {
  TestService service = Start();
  const struct {
    const char *resource, *operation;
    String input;
    const char *path, *value;
  } cases[] = {
      {"layers/0", "query", AllRows(R"("outFields": ["name", "depth"], "orderByFields": ["depth DESC", "name"])"),
       "features/0/attributes", R"({"name":"Dry","depth":20})"},
      {"layers/0", "query", AllRows(R"("orderByFields": {"name": "DESC"})"), "error/message",
       "Invalid value for parameter: orderByFields."},
      {"", "query", R"({"layerDefs": [{"layerId": 0, "where": "1=1", "outFields": ["depth"]}]})",
       "layers/0/features/0/attributes", R"({"depth":10})"},
      {"", "query", R"({"layerDefs": [{"layerId": 0, "where": ["depth = 10"]}], "geometry": "0,0,100,100"})",
       "error/message", "Invalid value for parameter: layerDefs."},
      {"", "getEstimates", R"({"layers": {"id": 0}})", "error/message", "Invalid value for parameter: layers."},
  };
  for (const auto& [resource, operation, input, path, value] : cases) {
    EXPECT_EQ(service.Ask(resource, operation, input).At(path), value) << input;
  }
}

TEST_F(PassedOverTest, ARefusalSaysWhatWouldBeValid) {
  TestService service = Start();
  const std::pair<const char*, const char*> cases[] = {
      {R"("returnGeometry": "yes")", "It must be true or false."},
      {R"("resultRecordCount": "all")", "It must be a whole number."},
      {R"("outStatistics": {"statisticType": "count"})", "It must be a JSON array: [...]"},
      {R"("outStatistics": [{"statisticType": "mean", "field": "depth"}])",
       "It must be one of: count, sum, min, max, avg, stddev, var, percentile, exceedslimit."},
      {R"("groupByFieldsForStatistics": "depth")", "It goes with outStatistics."},
      {R"("orderByFields": "dept")", "Field 'dept' does not exist."},
      {R"("geometry": {"x": 1, "y": 2})", "The object is no geometry."},
      // Only of the value that is refused.
      {R"("resultType": "large", "geometry": "1 2")", R"(A geometry is JSON, "x,y" or "xmin,ymin,xmax,ymax".)"},
  };
  for (const auto& [parameter, detail] : cases) {
    EXPECT_EQ(service.Ask("layers/0", "query", AllRows(parameter)).At("error/details/*"), detail) << parameter;
  }
  EXPECT_EQ(service.Ask("layers/0", "query", R"({"where": "name = \"Old\""})").Error(),
            "Field 'Old' does not exist. A text stands in single quotes.");
}

TEST_F(PassedOverTest, ADynamicLayerIsQueriedLikeThePublishedOne) {
  TestService service = Start();
  for (const char* more :
       {R"("outFields": "name", "outSR": 4326)", R"("returnIdsOnly": true)", R"("returnExtentOnly": true)",
        R"("returnIdsOnly": true, "returnDistinctValues": true, "geometry": "-1,-1,200,200")"}) {
    const Answer dynamic =
        service.Ask("dynamicLayer", "query", Format(R"({"layer": {"id": 0, "definition": "depth = 20"}, %s})", more));
    EXPECT_EQ(dynamic.body, service.Ask("layers/0", "query", Format(R"({"where": "depth = 20", %s})", more)).body);
    EXPECT_EQ(dynamic.status, 200) << dynamic.body;
  }
}

TEST_F(PassedOverTest, BlanksAndCapitalsDoNotMatter) {
  TestService service = Start();
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(R"("outFields": " * ")")).At("features/0/attributes/depth"), "10");
  const char* distinct =
      R"({"layer": {"id": 0}, "outFields": "depth", "returnDistinctValues": "True", "returnCountOnly": "TRUE"})";
  EXPECT_EQ(service.Ask("dynamicLayer", "query", distinct).At("count"), "2");
}

}  // namespace
}  // namespace kelvo::test
