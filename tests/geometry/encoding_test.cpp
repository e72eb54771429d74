/*
 * Sends shapes through their written forms and back, and checks what the readers refuse. Encoded
 * turns a shape into its stored form and lets a ShapeEncoder write it as JSON, GeoJSON, PBF or the
 * compact form; the options of ShapeOutput decide about z, m, curves, rounding, projection and
 * grid. On a grid the first vertex of a line or ring is written as a cell and the others as
 * differences from the one before. Errors are expected as E_INVALIDARG.
 */
#include <numbers>

#include "geometry/geometry.pb.h"
#include "geometry/measure.h"
#include "geometry/projection.h"
#include "geometry/shapes.h"
#include "json/document.h"

namespace kelvo::test {
namespace {

using kelvoPBuffer::KelvoTypes_Geometry;

String Encoded(const ShapeOutput& output, const Shape& shape) {
  String out;
  ShapeEncoder(output).Append(Stored(shape), &out);
  return out;
}

// The parameters are read against reference 25832, whose unit is the metre.
Grid GridFrom(const char* parameters) { return ReadGrid(ParseJSON(parameters), Reference(25832)); }

TEST(Encoding, EveryKindReadsBackFromEveryFormat) {
  for (const String& json : Specimens()) {
    const Shape shape = ShapeOf(json);
    // Asks for just the ordinates the shape has, and for curves, so that nothing is lost and the
    // texts can be compared whole.
    ShapeOutput output{.z = shape.hasZ, .m = shape.hasM, .curves = true};
    EXPECT_EQ(Encoded(output, shape), json);

    KelvoTypes_Geometry message;
    output.format = ShapeFormat::Pbf;
    ASSERT_TRUE(message.ParseFromString(Encoded(output, shape)));
    // The caller tells the decoder whether there are z and m; DecodeCompact below gets along with
    // the bytes alone.
    EXPECT_EQ(TextOf(DecodePbf(message, GridOf(nullptr), shape.hasZ, shape.hasM)), json);

    output.format = ShapeFormat::Compact;
    EXPECT_EQ(TextOf(DecodeCompact(Encoded(output, shape))), json);
  }
}

TEST(Encoding, OptionsShapeTheJson) {
  const Shape wall = ShapeOf(Json("MultiPatch", "[[[[0,0,0],[2,0,0],[2,1,5],[0,0,0]]]]"));
  // Asking for m alone turns [1,2,3,4] into [1,2,4], and hasZ false tells that the third number is
  // no height. In GeoJSON z is left out of the whole line where one vertex has none. An offset of
  // 0.5 drops [5,0.4], which strays 0.4 from the straight line. Outer rings come out
  // counterclockwise in GeoJSON and holes clockwise, however they were given.
  const std::tuple<ShapeOutput, Shape, String> cases[] = {
      {{.m = true}, Line("[[1,2,3,4],[5,6,7,8]]"), Json("LineString", "[[1,2,4],[5,6,8]]", R"(,"hasZ":false)")},
      {{.z = true, .decimals = 1}, ShapeOf("1.26,2.04"), Json("Point", "[1.3,2]")},
      {{.format = ShapeFormat::GeoJson, .z = true, .m = true},
       Line("[[1,2,3,4],[5,6,null,8]]"),
       Json("LineString", "[[1,2],[5,6]]")},
      {{.offset = 0.5}, Line("[[0,0],[5,0.4],[10,0],[10,9]]"), Json("LineString", "[[0,0],[10,0],[10,9]]")},
      {{.offset = 0.5, .grid = Grid{}}, Line("[[1,1],[1,1],[2,1]]"), Json("LineString", "[[1,1],[0,0],[1,0]]")},
      {{.format = ShapeFormat::GeoJson}, wall, Json("MultiPolygon", "[[[[0,0],[2,0],[2,1],[0,0]]]]")},
      {{.format = ShapeFormat::GeoJson},
       Polygon("[[[0,0],[9,9],[9,0],[0,0]],[[5,1],[8,1],[8,4],[5,1]]]"),
       Json("Polygon", "[[[0,0],[9,0],[9,9],[0,0]],[[5,1],[8,4],[8,1],[5,1]]]")},
      {{.multipatchOption = 4}, wall, TextOf(Box(0, 0, 2, 1))},
  };
  for (const auto& [output, shape, json] : cases) EXPECT_EQ(Encoded(output, shape), json);
  // The triangle seen from above has a base of 2 and a height of 1, hence an area of 1.
  EXPECT_EQ(Area(ShapeOf(Encoded({.multipatchOption = 1}, wall))), 1);
  EXPECT_EQ(ShapeOf(Encoded({.z = true, .multipatchOption = 5}, wall)).PartCount(), 6u);
}

TEST(Encoding, ChordsAreFineButNeverMillions) {
  // GeoJSON knows no arcs, so chords are written even though curves are asked for.
  const Shape chords = ShapeOf(Encoded({.format = ShapeFormat::GeoJson, .curves = true}, Circle()));
  EXPECT_FALSE(chords.HasArcs());
  // The point lies on the circle of radius 10, since 36 + 64 = 100. Chords that stray at most
  // 0.0005 from it number about 314, so the limit of 400 leaves little to waste.
  EXPECT_LE(Locate(chords, {6, 8}).distance, 0.0005);
  EXPECT_LT(chords.VertexCount(), 400u);

  Shape giant = Line("[]");
  giant.AddVertex({0, 0});
  // At a radius near 1e12 the same tolerance would take some hundred million chords for a full
  // circle. The encoder has to cap them: 1000 arcs may give fewer than 250 vertices each on
  // average.
  for (int i = 0; i < 1000; ++i) giant.AddArc({1e12, 1e12}, {i + 1e6, 1e6 * (i % 2)});
  KelvoTypes_Geometry message;
  ASSERT_TRUE(message.ParseFromString(Encoded({.format = ShapeFormat::Pbf}, giant)));
  EXPECT_LT(message.coords_size() / 2, 250'000);
}

TEST(Encoding, ProjectsAndLeavesOutWhatHasNoPlace) {
  const ShapeOutput output{.decimals = 0, .projector = Projector::Create(Reference(4326), Reference(3857))};
  ShapeEncoder encoder(output);
  String out;
  // Latitude 95 does not exist and cannot be projected, so null is written; the empty shape after
  // it gives null as well.
  encoder.Append(Stored(ShapeOf("9,95")), &out);
  encoder.Append(std::string_view(), &out);
  // The centroid is [1,0], and one degree on the equator is 111319.49 metres in 3857, rounded to
  // 111319 with no decimals.
  encoder.AppendCentroid(Stored(Box(0, -1, 2, 1)), &out);
  encoder.AppendEnvelope(Stored(Line("[[0,0],[1,0]]")), &out);
  EXPECT_EQ(out, "nullnull" + Json("Point", "[111319,0]") + R"({"bbox":[0,0,111319,0]})");
}

TEST(Encoding, PbfHasExactlyTheOrdinatesOfItsHeader) {
  ShapeEncoder encoder({.format = ShapeFormat::Pbf, .z = true, .grid = Grid{}});
  String out;
  encoder.AppendField(2, Stored(Line("[[5,7],[4,9]]")), &out);
  // The key of a PBF field is its number shifted by three bits, joined with the wire type, here 2
  // for a value with a length. The length fits in one byte because the message is shorter than 128
  // bytes.
  EXPECT_EQ(out[0], 2 << 3 | 2);
  EXPECT_EQ(static_cast<size_t>(out[1]), out.size() - 2);
  KelvoTypes_Geometry message;
  ASSERT_TRUE(message.ParseFromString(out.substr(2)));
  // The header promises z, so the line without heights still gets three numbers for each vertex. A
  // lacking z is written as minus 2 to the power of 53, and as the same value again it gives the
  // difference 0.
  EXPECT_EQ(std::vector(message.coords().begin(), message.coords().end()),
            (std::vector<int64_t>{5, 7, -(int64_t{1} << 53), -1, 2, 0}));
  // A number too large for a 64-bit integer is refused instead of being cut.
  EXPECT_EQ(Guarded([&] { encoder.Append(Stored(ShapeOf("1e300,0")), &out); }), E_INVALIDARG);
}

TEST(Grid, AViewDropsWhatFallsIntoOneCell) {
  const Grid grid = GridFrom(R"({"extent":{"bbox":[100,0,200,100]},"tolerance":10})");
  String transform;
  AppendTransform(grid, &transform);
  // The origin is the upper left corner and y runs down: [110,90] becomes (110-100)/10 = 1 and
  // (90-100)/-10 = 1.
  EXPECT_EQ(transform, R"({"scale":[10,-10],"translate":[100,100]})");
  // [111,91] falls into the cell of [110,90] and is dropped, with its arc if it was the middle of
  // one. [130,50] is cell [3,5], written as the difference [2,4] in a line but as it is in a
  // multipoint. Of rings that all shrink to one cell the first is kept with four vertices, so that
  // the shape does not vanish.
  const std::pair<Shape, String> cases[] = {
      {Line("[[110,90],[111,91],[130,50]]"), Json("LineString", "[[1,1],[2,4]]")},
      {Line("[[110,90],[111,91],[130,50]]", R"(,"arcs":[1])"), Json("LineString", "[[1,1],[2,4]]")},
      {ShapeOf(Json("MultiPoint", "[[110,90],[130,50]]")), Json("MultiPoint", "[[1,1],[3,5]]")},
      {ShapeOf(Json("MultiPolygon", "[[[[110,90],[111,90],[111,91],[110,90]]],[[[150,9],[151,9],[151,8],[150,9]]]]")),
       Json("Polygon", "[[[1,1],[0,0],[0,0],[0,0]]]")},
  };
  for (const auto& [shape, json] : cases) EXPECT_EQ(Encoded({.curves = true, .grid = grid}, shape), json);
}

TEST(Grid, NeedsASizeUnlessItIsForEditing) {
  for (const char* wrong : {"{}", R"({"tolerance":0})", R"({"tolerance":1,"extent":{"bbox":[1,1,1,1]}})"}) {
    EXPECT_EQ(Guarded([&] { GridFrom(wrong); }), E_INVALIDARG) << wrong;
  }
  // Without a tolerance the width is split into 4096 cells, here of size 1. From the lower left, y
  // grows upwards and its scale is positive.
  EXPECT_EQ(GridFrom(R"({"extent":{"bbox":[0,0,4096,1]},"originPosition":"lowerLeft"})").scale[1], 1);
  const Grid grid = GridFrom(R"({"mode":"edit"})");
  EXPECT_EQ(grid.scale[0], 0.0001);
  EXPECT_FALSE(grid.view);
}

TEST(Reading, RefusesWhatIsNoShape) {
  // An arc is named by the index of its middle vertex, so of these three vertices only index 1 can
  // be one.
  const String line = "[[0,0],[1,1],[2,0]]";
  // The last ones fail for their geometry: a curve after the last vertex has no end, and an
  // ellipse around [50,50] with a major axis of 1 passes through neither end of its segment.
  const String cases[] = {
      "",
      "1,2,3",
      "NaN,1",
      "{}",
      R"({"bbox":[1,2,3]})",
      Json("Point", "[1e999,2]"),
      Json("Point", R"([1,"2"])"),
      Json("Point", "[1,null]"),
      Json("Point", "[1,2,3,4,5]"),
      Json("Point", "[1,2]", R"(,"spatialReference":{"code":-1})"),
      Json("Point", "[1,2]", R"(,"crs":{"type":"link","properties":{"href":"x"}})"),
      Json("LineString", "[[0,0]]"),
      Json("LineString", "[[0,0],[1,1,1]]"),
      Json("LineString", "[[[0,0],[1,1]]]"),
      Json("Polygon", "[[[0,0],[1,0],[1,1],[0,1]]]"),
      Json("Polygon", "[[[0,0],[1,0],[0,0]]]"),
      Json("MultiPolygon", "[[]]"),
      Json("MultiPoint", line, R"(,"arcs":[1])"),
      Json("LineString", line, R"(,"arcs":[2])"),
      Json("LineString", line, R"(,"arcs":[1,1])"),
      Json("LineString", line, R"(,"arcs":[2000000000])"),
      Json("LineString", line, R"(,"curves":[{"after":2,"bezier":[[0,1],[1,1]]}])"),
      Json("LineString", line, R"(,"curves":[{"after":0,"ellipse":{"center":[50,50],"major":1}}])"),
  };
  for (const String& text : cases) {
    EXPECT_EQ(Guarded([&] { ShapeOf(text); }), E_INVALIDARG) << text;
  }
}

TEST(Reading, HeedsWhatGeoJsonSaysOfItsPlace) {
  const Envelope fiji = ShapeOf(R"({"bbox":[177,-20,-178,-15]})").Bounds(),
                 box = ShapeOf(R"({"bbox":[9,3,1,2]})").Bounds();
  // A west of 177 and an east of -178 mean a box over the 180th meridian, so 360 is added to the
  // east. The other box merely has its corners swapped.
  EXPECT_EQ(std::pair(fiji.xMin, fiji.xMax), std::pair(177.0, 182.0));
  EXPECT_EQ(ParseShape("177,-20,-178,-15", GeometryType::Any).Bounds().xMax, 182);
  EXPECT_EQ(std::pair(box.xMin, box.xMax), std::pair(1.0, 9.0));
  const char* const crs = R"(,"crs":{"type":"name","properties":{"name":"urn:ogc:def:crs:EPSG::25832"}})";
  EXPECT_TRUE(SameReference(ShapeOf(Json("Point", "[1,2]", crs)).reference, Reference(25832)));
}

TEST(Reading, TheTypeMustFitInOnePartOrMany) {
  // One point may become a multipoint of one, but two points do not fit in a point, nor a polygon
  // in a polyline.
  const Shape shape = ParseShape(Json("Point", "[1,2]", R"(,"spatialReference":4326)"), GeometryType::Multipoint);
  EXPECT_EQ(shape.type, GeometryType::Multipoint);
  EXPECT_EQ(shape.reference->Code(), 4326);
  EXPECT_EQ(Guarded([] { ParseShape(Json("MultiPoint", "[[1,2],[3,4]]"), GeometryType::Point); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([] { ParseShape(TextOf(Circle()), GeometryType::Polyline); }), E_INVALIDARG);
}

TEST(Reading, CurvesBecomeArcsWithinTheTolerance) {
  const Shape bezier = Line("[[0,0],[100,0]]", R"(,"curves":[{"after":0,"bezier":[[0,100],[100,100]]}])");
  EXPECT_LT(bezier.arcs.size(), 100u);
  for (double t = 0; t < 1; t += 0.013) {
    // The Bézier formula worked out for these control points: at t = 0.5 the curve passes through
    // [50,75].
    EXPECT_LE(Locate(bezier, {100 * t * t * (3 - 2 * t), 300 * t * (1 - t)}).distance, 0.0005) << t;
  }
  // The ring starts and ends at the same vertex, so the ellipse makes a full turn. Rotated by 90
  // degrees, its half axes are 10 along x and 20 along y, which gives an area of 200 pi.
  const Shape ellipse =
      Polygon("[[[0,20],[0,20]]]",
              R"(,"curves":[{"after":0,"ellipse":{"center":[0,0],"major":20,"ratio":0.5,"rotation":90}}])");
  EXPECT_NEAR(Area(ellipse), std::numbers::pi * 200, 0.01);
  EXPECT_NEAR(ellipse.Bounds().xMax, 10, 0.0005);
}

TEST(Reading, FalseCountsInBinaryFormsAreRefused) {
  using namespace std::string_view_literals;
  // A well-formed value comes first, to show that the ones below are refused for their faults. The
  // sv suffix keeps the zero bytes, at which a plain C string would end.
  EXPECT_EQ(DecodeCompact("\x03\x00\x01\x08\x02\x02\x02\x02"sv).VertexCount(), 2u);
  for (const auto bytes :
       {""sv, "\x33\x00"sv, "\x03\x00\xFF\xFF\xFF\xFF\x0F\x08"sv, "\x03\x00\x01\x08\x02\x02\x02"sv,
        "\x03\x00\x01\xFC\xFF\xFF\xFF\x0F\x02\x02"sv, "\x43\x00\x01\x08\x01\x07\x02\x02\x02\x02"sv}) {
    EXPECT_EQ(Guarded([&] { DecodeCompact(bytes); }), E_INVALIDARG);
  }
  KelvoTypes_Geometry message;
  message.set_type(3);
  message.add_parts(2 * 4);
  // Ordinates after the first vertex are differences, and adding two of these would overflow the
  // 64-bit integer.
  for (int i = 0; i < 4; ++i) message.add_coords(INT64_MAX);
  EXPECT_EQ(Guarded([&] { DecodePbf(message, Grid(), false, false); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo::test
