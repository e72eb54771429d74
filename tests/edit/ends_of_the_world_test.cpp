// Shapes that clients send beyond 180 degrees or beyond a pole.
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "base/text.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

constexpr int32_t kDegrees = 4326, kMercator = 3857, kNewZealand = 2193;

// The tables are served as layers 0, 1 and 2 in the order in which they are created here, and the
// tests pass these numbers to Edit and Count. The data is declared above the service, so it exists
// before the service is built on it and outlives it.
struct Places {
  explicit Places(int32_t reference) : reference(reference) {
    data.Create(Class("trees").Points(reference).Text("name"));
    data.Create(Class("cables").Shapes(GeometryType::Polyline, reference, true).Text("name"));
    data.Create(Class("reefs").Polygons(reference).Text("name"));
    service = std::make_unique<TestService>(data);
  }

  // `places` are longitude, latitude and perhaps a height, the last one given twice closes a ring.
  String Geometry(const char* type, const std::vector<Vertex>& places) const {
    String list;
    for (const Vertex& place : places) {
      constexpr double kRadians = std::numbers::pi / 180, kMetres = 20037508.342789244 / 180;
      const bool inMetres = reference == kMercator;
      // Latitude 0 gives tan 45° = 1, whose logarithm is 0, so the equator stays at 0, while one
      // degree of longitude is about 111319.49 metres. The value grows without bound towards a
      // pole, but it is written out only for a Mercator layer.
      const double north = std::log(std::tan((45 + place.y / 2) * kRadians)) / kRadians * kMetres;
      // The height is 5 whatever the vertex holds, for a test to look for later; 17 digits bring a
      // double back unchanged.
      list += Format("%s[%.17g, %.17g, 5]", list.empty() ? "" : ", ", inMetres ? place.x * kMetres : place.x,
                     inMetres ? north : place.y);
    }
    const char* form = std::string_view(type) == "Polygon" ? "[[%s]]" : places.size() > 1 ? "[%s]" : "%s";
    return Format(R"({"type": "%s", "coordinates": %s, "spatialReference": %d})", type, Format(form, list), reference);
  }
  Answer Edit(int layer, const char* operation, const String& geometry, const char* attributes = "{}") {
    return service->Ask(Format("layers/%d", layer), operation,
                        Format(R"({"features": [{"attributes": %s, "geometry": %s}]})", attributes, geometry));
  }
  // The window is in degrees even if the layer is in metres, so one window serves both references.
  String Count(int layer, const char* window) {
    return service
        ->Ask(Format("layers/%d", layer), "query",
              Format(R"({"geometry": "%s", "inSR": 4326, "returnCountOnly": true})", window))
        .At("count");
  }

  const int32_t reference;
  TestGeodatabase data;
  std::unique_ptr<TestService> service;
};

// The windows use ordinary longitudes: 286.2 - 360 = -73.8 lies between -74 and -73, and -190 +
// 360 = 170 lies between 169 and 171. The line and the area cross 180 and must be found on both
// sides of it, 182 being -178.
TEST(EndsOfTheWorld, WhatLiesBeyondThemIsFoundWhereItBelongs) {
  const struct {
    int layer;
    const char* type;
    std::vector<Vertex> places;
    std::vector<const char*> windows;
  } cases[] = {
      {0, "Point", {{286.2, 40.4}}, {"-74,40,-73,41"}},
      {0, "Point", {{-190, -17}}, {"169,-18,171,-16"}},
      {1, "LineString", {{178, -17}, {182, -17}}, {"178.5,-18,179,-16", "-179,-18,-178.5,-16"}},
      {2,
       "Polygon",
       {{178.5, -17}, {181.5, -17}, {181.5, -16}, {178.5, -17}},
       {"179,-18,180,-16", "-179,-17,-178,-16"}},
  };
  for (const int32_t reference : {kDegrees, kMercator}) {
    Places places(reference);
    for (const auto& [layer, type, vertices, windows] : cases) {
      const Answer added = places.Edit(layer, "addFeatures", places.Geometry(type, vertices));
      EXPECT_EQ(added.At("addResults/0/success"), "true") << added.body;
      for (const char* window : windows) EXPECT_EQ(places.Count(layer, window), "1") << reference << ' ' << window;
    }
    const Shape cable = ShapeOf(ValueOf(places.data.Open("cables"), 1, "shape"));
    // Cutting the line at 180 makes two parts, and the vertices added by the cut need the height
    // as well.
    EXPECT_EQ(cable.PartCount(), 2u);
    for (size_t i = 0; i < cable.VertexCount(); ++i) EXPECT_EQ(cable.VertexAt(i).z, 5);
  }
}

// A longitude may be a turn off, as -190 is above, but -541 is more than a turn and a half away,
// and 70000000 metres come to about 629 degrees. Numbers far too large for degrees are answered
// with a hint at metres instead.
TEST(EndsOfTheWorld, WhatHasNoPlaceIsRefused) {
  Places inDegrees(kDegrees), inMetres(kMercator), inGrid(kNewZealand);
  const struct {
    Places* layer;
    int32_t reference;
    const char *coordinates, *text;
  } cases[] = {
      {&inDegrees, kDegrees, "[1060325, 5964857]", "metres"},
      {&inDegrees, kDegrees, "[10, 95]", "ends of the earth"},
      {&inDegrees, kDegrees, "[-541, 0]", "ends of the earth"},
      {&inMetres, kMercator, "[70000000, 0]", "ends of the earth"},
      // Those of a web map.
      {&inGrid, kNewZealand, "[19405461, -4258697]", "'spatialReference'"},
      {&inGrid, kDegrees, "[-97, 0]", "no place in the spatial reference of trees"},
  };
  for (const auto& [layer, reference, coordinates, text] : cases) {
    const String geometry =
        Format(R"({"type": "Point", "coordinates": %s, "spatialReference": %d})", coordinates, reference);
    EXPECT_THAT(layer->Edit(0, "addFeatures", geometry).At("addResults/0/error/description"), HasSubstr(text));
    // The cases share their layers, so a refused point that was stored all the same would show
    // here.
    EXPECT_EQ(layer->data.Open("trees")->EstimateCount(), 0) << coordinates;
  }
}

// Rounding puts its last vertex beside the map.
TEST(EndsOfTheWorld, AnAreaMayEndOnTheBentSideOfAMap) {
  Places mollweide(54009);
  // The equator of this projection ends at x = 2√2 · 6378137, about 18040095.696, which is the
  // second vertex. The window then looks for the area in the last degree before 180.
  const char* const island = R"({"type": "Polygon", "spatialReference": 54009, "coordinates": [[
      [17000000, -100000], [18040095.696147293, 0], [17000000, 100000], [17000000, -100000]]]})";
  const Answer added = mollweide.Edit(2, "addFeatures", island);
  EXPECT_EQ(added.At("addResults/0/success"), "true") << added.body;
  EXPECT_EQ(mollweide.Count(2, "179,-1,180,1"), "1");
}

TEST(EndsOfTheWorld, WhatIsStoredBeyondThemStaysAsItIs) {
  Places places(kDegrees);
  const ComPtr<ITable> trees = places.data.Open("trees");
  // Goes straight into the table, past the checks of a request. The update then sends the very
  // coordinates that addFeatures refuses and must still succeed, as they are the ones already
  // stored.
  Insert(trees, {{"name", "old"}, {"shape", Point(1060325, 5964857)}});
  const String same = R"({"type": "Point", "coordinates": [1060325, 5964857], "spatialReference": 4326})";
  const Answer updated = places.Edit(0, "updateFeatures", same, R"({"object_id": 1, "name": "new"})");
  EXPECT_EQ(updated.At("updateResults/0/success"), "true") << updated.body;
  Places grid(kNewZealand);
  Insert(grid.data.Open("trees"), {{"shape", Point(19405461, -4258697)}});
  const String lost = R"({"type": "Point", "coordinates": [19405461, -4258697], "spatialReference": 2193})";
  const Answer kept = grid.Edit(0, "updateFeatures", lost, R"({"object_id": 1, "name": "new"})");
  EXPECT_EQ(kept.At("updateResults/0/success"), "true") << kept.body;

  // Longitudes from 0 to 360.
  Places pacific(kDegrees);
  const ComPtr<ITable> buoys = pacific.data.Open("trees");
  // The 290 is in the layer before the request comes, and the new 200 is then kept as it is, not
  // turned into -160.
  for (const double longitude : {1, 290}) Insert(buoys, {{"shape", Point(longitude, 0)}});
  pacific.Edit(0, "addFeatures", pacific.Geometry("Point", {{200, 0}}));
  EXPECT_EQ(ShapeOf(ValueOf(buoys, 3, "shape")).VertexAt(0).x, 200);
}

}  // namespace
}  // namespace kelvo::test
