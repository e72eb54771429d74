/*
 * Compares pairs of query answers. The first test asks once with and once without each parameter
 * in a table and expects the answers to differ, then checks that the table and a list of
 * exceptions cover all names in kQueryParameters. The second sends the same criteria as a count
 * and as a statistic and expects the same number. The sample rows and map limits are chosen to fit
 * the table, so a change to one of them can take away the difference that an entry relies on.
 */
#include <set>

#include "geometry/encoding.h"
#include "geometry/geometry.h"
#include "map/query_parameters.h"
#include "query/wells.h"

// For each parameter of a query a value that must change the answer, so that none is read and then forgotten.
namespace kelvo::test {
namespace {

struct Effect {
  // The value is raw JSON, so a text carries its own quotes inside the literal.
  const char *name, *value;
  // Members that the parameter needs to count.
  const char* beside = "";
  const char* format = "json";
  // Layer 0 holds lines; an entry that needs a surface or an area asks layer 1 instead.
  const char* layer = "layers/0";
};

// The box holds the whole second road and the start of the first, which runs on to x = 20, and
// leaves out the third at 400.
constexpr char kCorner[] = R"("geometry": "-1,-1,12,12")";
constexpr char kCount[] = R"("outStatistics": [{"statisticType": "count", "name": "n"}])";
// The depths 10, 20 and 20 form groups of one and two rows, so having n > 1 drops one group.
constexpr char kCounts[] =
    R"("outStatistics": [{"statisticType": "count", "name": "n"}], "groupByFieldsForStatistics": "depth")";

// An entry must move the answer away from what the sample rows give by default. The third road
// lies about 549 metres from the corner of the box: a distance of 900 reaches it, and so does 1 in
// kilometres but not 1 in metres. The factor 2 raises the limit from 2 to 4 rows, so all three
// roads fit.
constexpr Effect kEffects[] = {
    {"objectIds", "[1]"},
    {"where", R"("depth > 15")"},
    {"time", "[0, 1000]"},
    {"fullText", R"([{"searchTerms": "old"}])"},
    {"geometryType", R"("kelvoGeometryPoint")", kCorner},
    {"geometry", R"("-1,-1,12,12")"},
    {"inSR", "4326", kCorner},
    {"spatialRel", R"("kelvoSpatialRelTouches")", kCorner},
    {"distance", "900", R"("geometry": "-1,-1,12,12", "returnCountOnly": true)"},
    {"units", R"("kelvoKilometers")", R"("geometry": "-1,-1,12,12", "distance": 1, "returnCountOnly": true)"},
    {"gdbVersion", R"("nobody's")"},
    {"historicMoment", "5"},
    {"orderByFields", R"("depth DESC")"},
    {"resultOffset", "1"},
    {"resultRecordCount", "1"},
    {"outSR", "4326"},
    {"datumTransformation", "1672"},
    {"maxAllowableOffset", "50"},
    {"geometryPrecision", "0"},
    {"returnZ", "true"},
    {"returnM", "true"},
    {"returnTrueCurves", "true"},
    {"multipatchOption", R"("stripMaterials")", "", "json", "layers/1"},
    {"outFields", R"("name")"},
    {"returnGeometry", "false"},
    {"returnCentroid", "true", "", "json", "layers/1"},
    {"returnEnvelope", "true"},
    {"returnIdsOnly", "true"},
    {"returnCountOnly", "true"},
    {"returnExtentOnly", "true"},
    {"returnDistinctValues", "true", R"("outFields": "depth", "returnGeometry": false)"},
    {"outStatistics", R"([{"statisticType": "count", "name": "n"}])"},
    {"groupByFieldsForStatistics", R"("depth")", kCount},
    {"having", R"("n > 1")", kCounts},
    {"lod", "3"},
    {"resultType", R"("tile")"},
    {"maxRecordCountFactor", "2"},
    {"returnExceededLimitFeatures", "false", R"("resultType": "tile")"},
    {"quantizationParameters", R"({"mode": "view", "tolerance": 10, "extent": {"bbox": [0, 0, 500, 500]}})"},
    {"featureEncoding", R"("kelvoCompressedShapeBuffer")", "", "pbf"},
    {"sqlFormat", R"("native")"},
};

// These need what no plain layer has, or change no answer by design.
const std::set<std::string_view> kElsewhere = {"formatOf3DObjects", "timeReferenceUnknownClient", "cacheHint",
                                               "applyVCSProjection"};

Variant Shaped(std::string_view json) { return Variant(MakeGeometry(ParseShape(json, GeometryType::Any))); }

TEST(EveryParameter, OfAQueryChangesItsAnswer) {
  TestGeodatabase town;
  // The columns serve single parameters: the text index fullText, the date time, and the versioned
  // history gdbVersion and historicMoment.
  const auto roads = town.Create(Class("roads")
                                     .Shapes(GeometryType::Polyline, kTestReference, true, true)
                                     .Text("name")
                                     .FullText()
                                     .Integer("depth")
                                     .Date("seen")
                                     .History(Registration::BranchVersioned));
  // The first road has a curve, a bend 10 high that an offset of 50 flattens, and a start at 0.25
  // that rounding to whole numbers moves. The z and m values are there for returnZ and returnM.
  const char* const shapes[] = {
      R"({"type": "LineString", "coordinates": [[0.25,0,1,5],[10,10,1,6],[20,0,1,7]], "arcs": [1]})",
      R"({"type": "LineString", "coordinates": [[1,1,1,5],[5,5.5,1,6],[9,9,1,7]]})",
      R"({"type": "LineString", "coordinates": [[400,400,1,5],[410,410,1,6]]})"};
  for (int i = 0; i < 3; ++i) {
    // The date is a count of days, 43831 for the first of January 2020, far outside the entry for
    // time, which ends one second into 1970.
    Insert(roads, {{"name", i == 0 ? "old" : "new"},
                   {"depth", i == 0 ? 10 : 20},
                   {"seen", Variant::FromDate(43831)},
                   {"shape", Shaped(shapes[i])}});
  }
  Insert(town.Create(Class("roofs").Shapes(GeometryType::MultiPatch, kTestReference, true)),
         {{"shape", Shaped(R"({"type": "MultiPatch", "coordinates": [[[[0,0,0],[4,0,0],[4,2,5],[0,0,0]]]]})")}});
  // With three roads and a limit of 2 the plain answer is cut short, and as a tile it is cut to
  // one row. The factor needs a maximum above 1 to have an effect.
  TestService service(town, {.map = R"({"maxRecordCount": 2, "standardMaxRecordCount": 2, "tileMaxRecordCount": 1,
      "maxRecordCountFactor": 3, "layers": [{"id": 0, "source": "roads", "time": {"start": "seen"}},
                                            {"id": 1, "source": "roofs"}]})"});

  // The exceptions count as covered from the start.
  std::set<std::string_view> covered = kElsewhere;
  for (const auto& [name, value, beside, format, layer] : kEffects) {
    covered.insert(name);
    const auto ask = [&](bool withIt) {
      const ComPtr<IJSONObject> input =
          ParseJSON(Format(R"({"where": "1=1", "outFields": "*"%s%s})", *beside ? ", " : "", beside));
      // The base request already has where and outFields, so for these two the added value must
      // win over the member that is there.
      if (withIt) input->AddRaw(name, value);
      const String text = input->ToText();
      return service.Ask(layer, "query", text, format);
    };
    const Answer without = ask(false);
    // The request without the parameter must succeed, or a mistake in the base would pass for an
    // effect. The other answer may have any status and only has to differ.
    EXPECT_EQ(without.status, 200) << name << without.body;
    EXPECT_NE(ask(true).body, without.body) << name;
  }
  // A new parameter fails here until it gets an entry in kEffects or a place among the exceptions.
  for (const ParameterName& row : kQueryParameters.names) EXPECT_TRUE(covered.contains(row.name)) << row.name;
}

// A map in degrees over data in metres, and a layer without an index.
TEST(EveryParameter, ChoosesTheSameRowsForStatistics) {
  TestGeodatabase town;
  for (const char* name : {"trees", "plain"}) {
    Class trees = Class(name).Shapes(GeometryType::Point, kTestReference).Text("name");
    // The view makes this a comparison of texts; two plain pointers would be compared by address.
    if (name == std::string_view("trees")) trees.FullText();
    trees.Integer("height").Date("seen");
    const auto table = town.Create(trees);
    // The trees stand 111320 metres apart, about one degree at the equator, so tree i lies near
    // the longitude i. Its date is i days after the start of 1970.
    for (int i = 0; i < 6; ++i) {
      Insert(table, {{"name", i % 2 ? "old oak" : "elm"},
                     {"height", i},
                     {"seen", Variant::FromDate(25569 + i)},
                     {"shape", Shaped(Format(R"({"type": "Point", "coordinates": [%d, 5000]})", 111320 * i))}});
    }
  }
  TestService service(town, {.map = R"({"spatialReference": 4326, "layers": [
      {"id": 0, "source": "trees", "time": {"start": "seen"}}, {"id": 1, "source": "plain"}]})"});
  // Both boxes without a distance or a relation run from 0.5 to 2.5 degrees, as 55660 / 111320 =
  // 0.5, and hold trees 1 and 2. The box from 1.1 misses tree 1 by about 11 kilometres, which the
  // distance of 20 bridges. The time ends after some 28 hours and takes in trees 0 and 1.
  constexpr const char* kCriteria[] = {
      R"("objectIds": [1, 2])",
      R"("where": "height > 2")",
      R"("time": [0, 100000000])",
      R"("fullText": [{"searchTerms": "oak"}])",
      R"("fullText": [{"searchTerms": "oak", "onFields": ["name"]}])",
      R"("geometry": "0.5,-1,2.5,1")",
      R"("geometry": "55660,-1,278300,9999", "inSR": 3857)",
      R"("geometry": "1.1,0,1.2,0.1", "distance": 20, "units": "kelvoKilometers")",
      R"("geometry": "1.1,0,1.2,0.1", "spatialRel": "kelvoSpatialRelContains")",
      R"("where": "height > 2", "sqlFormat": "native")",
  };
  for (const char* layer : {"layers/0", "layers/1"}) {
    for (const char* criterion : kCriteria) {
      const Answer count = service.Ask(layer, "query", Format(R"({%s, "returnCountOnly": true})", criterion));
      const Answer statistics = service.Ask(layer, "query", Format("{%s, %s}", criterion, kCount));
      // A layer may refuse a criterion, for example where it has no index, but then both questions
      // must be refused with the same status; there is no number left to compare.
      EXPECT_EQ(statistics.status, count.status) << layer << criterion << statistics.body << count.body;
      if (count.status != 200) continue;
      EXPECT_EQ(statistics.At("features/0/attributes/n"), count.At("count")) << layer << criterion;
    }
  }
}

}  // namespace
}  // namespace kelvo::test
