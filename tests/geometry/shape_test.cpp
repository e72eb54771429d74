/*
 * Checks the in-memory shapes first and then the COM objects that wrap them. The shape tests build
 * values from JSON, change them and compare the encoded text, mainly to see that arc indices,
 * holes and dimensions stay with the right vertices. The object tests use MakeGeometry and the
 * interfaces to check type limits, nesting, and copies made by stream, SOAP message and clone.
 */
#include "com/class_table.h"
#include "com/persist.h"
#include "geometry/geometry.h"
#include "geometry/shapes.h"
#include "support/stream_copy.h"
#include "xml/message.h"

namespace kelvo::test {
namespace {

TEST(Shape, AnArcIsOneSegmentAndBulgesBeyondItsVertices) {
  // An arc is given by the index of its middle vertex: 2 means from (5,0) through (3,4) to (-4,3),
  // on a circle of radius 5 around the origin. Five vertices thus make three segments. The arc
  // passes (0,5), so the bounds reach 5 although the highest vertex lies at 4.
  const Shape line = Line("[[6,0],[5,0],[3,4],[-4,3],[-9,3]]", R"(,"arcs":[2])");
  const std::vector<Segment> segments = line.Segments(0);
  ASSERT_EQ(segments.size(), 3u);
  EXPECT_EQ(segments[1].kind, kArcSegment);
  EXPECT_NEAR(segments[1].Length(), 5 * std::atan2(3, -4), 1e-12);
  EXPECT_EQ(segments[2].from.x, -4);
  EXPECT_NEAR(line.Bounds().yMax, 5, 1e-12);
  EXPECT_EQ(line.Bounds().yMin, 0);
}

TEST(Shape, ArcsFollowTheirVerticesWhenPartsAreTurnedAndCopied) {
  Shape lines = Line("[[0,0],[1,0]]");
  // Arc indices count vertices across the parts. Behind the two vertices of the first part, index
  // 1 becomes 3; reversing the six vertices moves it to 5 - 3 = 2.
  lines.AddPart(Line("[[2,0],[3,1],[4,0],[5,0]]", R"(,"arcs":[1])"));
  lines.Reverse();
  EXPECT_EQ(TextOf(lines), Json("MultiLineString", "[[[5,0],[4,0],[3,1],[2,0]],[[1,0],[0,0]]]", R"(,"arcs":[2])"));
  EXPECT_EQ(TextOf(lines.PartAt(1)), Json("LineString", "[[1,0],[0,0]]"));
}

TEST(Shape, APolygonComesWithItsHoles) {
  // The second ring runs the opposite way round and is a hole of the first. With the box added the
  // parts are ring, hole, ring, and PolygonOf at the index of a hole is empty.
  Shape polygons = Polygon("[[[0,0],[9,0],[9,9],[0,0]],[[5,1],[8,4],[8,1],[5,1]]]");
  polygons.AddPart(Box(20, 0, 21, 1));
  EXPECT_EQ(polygons.OuterRingCount(), 2u);
  EXPECT_EQ(polygons.PolygonOf(0).PartCount(), 2u);
  EXPECT_TRUE(polygons.PolygonOf(1).IsEmpty());
  EXPECT_EQ(TextOf(polygons.PolygonOf(2)), TextOf(Box(20, 0, 21, 1)));
}

TEST(Shape, DimensionsAreAddedAndDroppedWithoutMixingThemUp) {
  // With `hasZ` false the third number is a measure. Adding z must put the 0 in front of it and
  // not take the 3 for a height.
  Shape line = Line("[[1,2,3],[4,5,6]]", R"(,"hasZ":false)");
  line.SetDimensions(true, true, 0);
  EXPECT_EQ(TextOf(line), Json("LineString", "[[1,2,0,3],[4,5,0,6]]"));
  line.SetDimensions(true, false);
  EXPECT_EQ(TextOf(line), Json("LineString", "[[1,2,0],[4,5,0]]"));
}

TEST(Shape, TypeTextsAreReadWithAndWithoutPrefix) {
  EXPECT_EQ(GeometryTypeOf("RING"), GeometryType::Polygon);
  EXPECT_EQ(GeometryTypeOf(""), std::nullopt);
  EXPECT_EQ(SpatialRelationOf("kelvospatialrelwithin"), SpatialRelation::Within);
}

TEST(GeometryObject, AnswersAndTakesOnlyItsOwnType) {
  ComPtr<IGeometry> polygon;
  ASSERT_EQ(CreateObject(kPolygonClassId, polygon.Out()), S_OK);
  EXPECT_TRUE(query<IGeometry>(polygon, kPolygonIid));
  EXPECT_FALSE(query<IGeometry>(polygon, kPointIid));
  EXPECT_FALSE(query<IEnvelope>(polygon));
  EXPECT_EQ(Guarded([&] { polygon->Put(Line("[[0,0],[1,1]]")); }), E_INVALIDARG);
  // The corners are given in the wrong order; the larger y still becomes yMax.
  EXPECT_EQ(query<IEnvelope>(MakeGeometry(ShapeOf("3,4,1,2")))->Box().yMax, 4);
}

TEST(GeometryObject, ABagCannotHoldItself) {
  const auto outer = MakeGeometry({.type = GeometryType::Bag}), inner = MakeGeometry({.type = GeometryType::Bag});
  // The loop closes over two bags, so comparing a bag with its new member alone would miss it. A
  // walk through the members would then never end.
  outer->AddMember(inner);
  EXPECT_EQ(Guarded([&] { inner->AddMember(outer); }), E_INVALIDARG);
}

TEST(GeometryObject, LeavesItsReferenceOutOfXmlFromTheOptionOn) {
  const auto point = MakeGeometry(ShapeOf("1,2", 25832));
  SoapMessage message("Call");
  ASSERT_EQ(message.parameters->Add("Before", point), S_OK);
  // The option counts at the time of Add: what was added earlier keeps its reference, though it is
  // read back later.
  ASSERT_EQ(message.parameters->SetOption(kNoSpatialReference, true), S_OK);
  ASSERT_EQ(message.parameters->Add("After", point), S_OK);
  for (const auto& [name, hasReference] : {std::pair{"Before", true}, {"After", false}}) {
    ComPtr<IUnknown> read;
    ASSERT_EQ(GetXMLObject(message.parameters, name, "Geometry", read.Out()), S_OK);
    EXPECT_EQ(static_cast<bool>(query<IGeometry>(read)->Get().reference), hasReference) << name;
  }
}

TEST(GeometryObject, SurvivesCloneStreamAndXml) {
  const auto bag = MakeGeometry({.type = GeometryType::Bag});
  for (const String& json : Specimens()) bag->AddMember(MakeGeometry(ShapeOf(json, 25832)));
  // Kept in a variable so that it can be changed below, after the comparisons that need the bag
  // unchanged.
  const auto member = MakeGeometry(ShapeOf("5,5", 25832));
  bag->AddMember(member);
  bag->AddMember(MakeGeometry(ShapeOf("1,2,3,4")));

  ComPtr<IUnknown> loaded, read, cloned;
  ASSERT_EQ(CopyByStream(bag, loaded.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(bag, loaded));

  SoapMessage sent("Call"), received;
  String xml;
  ASSERT_EQ(sent.parameters->Add("Where", bag), S_OK);
  ASSERT_EQ(WriteSoap(sent, &xml), S_OK);
  ASSERT_EQ(ReadSoap(xml, &received), S_OK);
  ASSERT_EQ(GetXMLObject(received.parameters, "Where", "Geometry", read.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(bag, read));

  ASSERT_EQ(CloneOrShare(bag, cloned.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(bag, cloned));
  // Changing a member of the bag must not reach the clone, which proves that the members were
  // copied and not shared.
  member->Put(ShapeOf("7,7", 25832));
  EXPECT_FALSE(EqualObjects(bag, cloned));
}

}  // namespace
}  // namespace kelvo::test
