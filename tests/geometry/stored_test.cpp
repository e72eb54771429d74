/*
 * Checks the binary form in which shapes are stored: a GeoPackage header followed by well-known
 * binary. Bytes come either from Stored, which writes a shape, or from FromHex, which spells out
 * what other programs write. They are read back and compared as JSON text, or must be refused with
 * E_INVALID_GEOMETRY. The last test damages sound bytes at random and feeds them to the encoders
 * and a spatial filter.
 */
#include <random>

#include "geometry/overlay.h"
#include "geometry/shapes.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// Blanks are dropped first, so they may stand anywhere. The digits must then come in pairs: a lone
// last digit would become a byte of its own.
String FromHex(std::string_view digits) {
  String hex(digits), bytes;
  std::erase(hex, ' ');
  for (size_t i = 0; i < hex.size(); i += 2) bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

const String kHeader = "47500001 00000000 ";
// The numbers 1, 2 and infinity as little-endian doubles. The trailing blank keeps joined pieces
// legible.
const String k1 = "000000000000F03F ", k2 = "0000000000000040 ", kInfinity = "000000000000F07F ";

TEST(Stored, EveryKindReadsBackInBothForms) {
  for (const String& json : Specimens()) {
    Shape shape;
    ReadStored(Stored(ShapeOf(json)), nullptr, &shape);
    EXPECT_EQ(TextOf(shape), json);
    // Reads into the shape that still holds the first result, so reading must replace the contents
    // and not add to them.
    ReadStored(Stored(ShapeOf(json), StoredForm::single), nullptr, &shape);
    EXPECT_EQ(TextOf(shape), json);
  }
}

TEST(Stored, IsWhatOtherProgramsExpect) {
  // E8640000 is 25832 with its lowest byte first. The four numbers behind it are the box in the
  // order x from, x to, y from, y to: 1, 2, 1, 1. Then come the type, the count of two vertices
  // and their coordinates.
  EXPECT_EQ(Stored(Line("[[1,1],[2,1]]"), StoredForm::single),
            FromHex("47500003 E8640000" + k1 + k2 + k1 + k1 + "01 02000000 02000000" + k1 + k1 + k2 + k1));
  // The form decides between the single and the multiple type name, and arcs turn it into a curve
  // type, for which the header reader reports that an extension is needed.
  const std::tuple<Shape, StoredForm, const char*, bool> cases[] = {
      {Box(0, 0, 1, 1), StoredForm::multi, "MULTIPOLYGON", false},
      {ShapeOf("0,0,1,1"), StoredForm::single, "POLYGON", false},
      {Circle(), StoredForm::multi, "MULTISURFACE", true},
      {Boundary(Circle()), StoredForm::single, "COMPOUNDCURVE", true},
  };
  for (const auto& [shape, form, name, needsExtension] : cases) {
    const StoredHeader header = ReadStoredHeader(Stored(shape, form));
    EXPECT_STREQ(header.typeName, name);
    EXPECT_EQ(header.needsExtension, needsExtension);
    EXPECT_EQ(header.srsId, 25832);
  }
}

TEST(Stored, ReadsTheFormsOfOtherPrograms) {
  // The cases differ in byte order, in how z is marked (a high bit or 1000 added to the type), in
  // a box with z in the header, and in a collection whose empty line is passed over.
  const std::pair<String, String> cases[] = {
      {"47500000 00000000 00 00000001 3FF0000000000000 4000000000000000", Json("Point", "[1,2]")},
      {kHeader + "01 01000080" + k1 + k2 + k1, Json("Point", "[1,2,1]")},
      {"47500005 00000000" + k1 + k1 + k2 + k2 + k1 + k1 + "01 E9030000" + k1 + k2 + k1, Json("Point", "[1,2,1]")},
      {kHeader + "01 07000000 02000000 01 02000000 00000000 01 02000000 02000000" + k1 + k2 + k1 + k1,
       Json("LineString", "[[1,2],[1,1]]")},
      // A ring that ends short of its beginning.
      {kHeader + "01 03000000 01000000 03000000" + k1 + k1 + k2 + k1 + k2 + k2,
       Json("Polygon", "[[[1,1],[2,1],[2,2],[1,1]]]")},
  };
  for (const auto& [hex, json] : cases) {
    Shape shape;
    ASSERT_TRUE(TryReadStored(FromHex(hex), nullptr, &shape)) << hex;
    EXPECT_EQ(TextOf(shape), json);
    // Each case is chosen to have its least x at 1 and its greatest y at 2. Only the third has a
    // box in its header; for the others it must come from the coordinates.
    const Envelope box = StoredEnvelope(FromHex(hex));
    EXPECT_EQ(std::pair(box.xMin, box.yMax), std::pair(1.0, 2.0));
  }
}

TEST(Stored, AMixedCollectionKeepsItsHighestDimension) {
  const auto collection = [](std::initializer_list<String> members) {
    // The count is written as one digit, so a collection can have at most nine members here.
    String hex = "01 07000000 0" + std::to_string(members.size()) + "000000 ";
    for (const String& member : members) hex += member;
    return hex;
  };
  const String point = "01 01000000" + k2 + k2, line = "01 02000000 02000000" + k1 + k2 + k1 + k1,
               area = "01 03000000 01000000 04000000" + k1 + k1 + k2 + k1 + k2 + k2 + k1 + k1,
               noArea = "01 03000000 00000000 ";
  // Only the members of the highest dimension remain, nested ones included: one area inside an
  // inner collection displaces both lines. An area without rings does not count, so the point
  // beside it survives.
  const std::pair<String, String> cases[] = {
      {collection({point, line, point, line}), Json("MultiLineString", "[[[1,2],[1,1]],[[1,2],[1,1]]]")},
      {collection({line, collection({point, area}), line}), Json("Polygon", "[[[1,1],[2,1],[2,2],[1,1]]]")},
      {collection({noArea, point, noArea}), Json("MultiPoint", "[[2,2]]")},
  };
  for (const auto& [hex, json] : cases) {
    Shape shape;
    ASSERT_TRUE(TryReadStored(FromHex(kHeader + hex), nullptr, &shape)) << hex;
    EXPECT_EQ(TextOf(shape), json);
  }
}

TEST(Stored, RefusesMalformedBytes) {
  const String nest = "01 07000000 01000000 ";
  // The false counts promise far more than the bytes hold. An arc string needs an odd number of
  // vertices, since each arc adds a middle and an end to the start. Four collections inside one
  // another are too deep, whereas the two levels of the test above are read.
  const std::pair<const char*, String> cases[] = {
      {"no header", "01 01000000" + k1 + k2},
      {"false count of vertices", kHeader + "01 02000000 FFFFFFFF" + k1 + k2},
      {"false count of rings", kHeader + "01 03000000 FFFFFF7F"},
      {"endless coordinate", kHeader + "01 01000000" + kInfinity + k2},
      {"even arc", kHeader + "01 08000000 02000000" + k1 + k1 + k2 + k2},
      {"point among polygons", kHeader + "01 06000000 01000000 01 01000000" + k1 + k2},
      {"damage in a member that is left out",
       kHeader + "01 07000000 02000000 01 02000000 00000000 01 01000000" + kInfinity + k2},
      {"member with z", kHeader + "01 04000000 01000000 01 E9030000" + k1 + k2 + k1},
      {"too deep", kHeader + nest + nest + nest + nest + "01 01000000" + k1 + k2},
  };
  for (const auto& [name, hex] : cases) {
    Shape shape;
    EXPECT_EQ(Guarded([&] { ReadStored(FromHex(hex), nullptr, &shape); }), E_INVALID_GEOMETRY) << name;
    // A refused input must leave no partly read vertices behind.
    EXPECT_TRUE(shape.IsEmpty()) << name;
  }
}

TEST(Stored, RefusesToWriteWhatIsNoShape) {
  // Each shape breaks one rule: an infinite x in the second vertex, a ring whose last y no longer
  // meets its start, and an arc at the last vertex, with none after it to end on. A default Shape
  // is refused too, unlike the empty point and line among the specimens.
  Shape endless = Line("[[0,0],[1,1]]"), open = Box(0, 0, 1, 1), strayArc = Line("[[0,0],[1,1]]");
  endless.ordinates[2] = INFINITY;
  open.ordinates.back() = 0.5;
  strayArc.arcs = {1};
  for (const Shape& shape : {endless, open, strayArc, Shape()}) {
    String bytes;
    EXPECT_EQ(Guarded([&] { WriteStored(shape, 0, &bytes); }), E_INVALID_GEOMETRY);
  }
}

TEST(Stored, DamagedBytesAreRefusedOrServedButNeverHalfWritten) {
  std::mt19937 random(Seed(1));
  // The encoders are kept across the rounds, so anything a failed Append left in them would show
  // in later ones.
  ShapeEncoder encoders[] = {ShapeEncoder({.z = true, .offset = 0.5}),
                             ShapeEncoder({.format = ShapeFormat::Pbf, .curves = true, .grid = Grid{.view = true}})};
  SpatialTest filter(Polygon("[[[0,0],[3,0],[3,3],[0,0]]]"), SpatialRelation::Overlaps);
  for (const String& json : Specimens()) {
    const String sound = Stored(ShapeOf(json));
    // Stops short of the full size: each true prefix must be refused, even one that ends between
    // two coordinates.
    for (size_t size = 0; size < sound.size(); ++size) {
      Shape shape;
      ASSERT_FALSE(TryReadStored(sound.substr(0, size), nullptr, &shape)) << json << size;
    }
    for (int round = 0; round < 100; ++round) {
      String bytes = sound;
      // The new byte may equal the old one or merely move a coordinate, so success is as
      // acceptable as failure.
      bytes[random() % bytes.size()] = static_cast<char>(random());
      for (ShapeEncoder& encoder : encoders) {
        String out = "[";
        const HRESULT result = Guarded([&] { encoder.Append(bytes, &out); });
        // Protocol buffers have nothing to say of a collection.
        const bool mayBeNothing = &encoder != encoders && Succeeded(result);
        // Output must have grown exactly when the call succeeded. A failure that left part of a
        // shape behind the bracket would break the surrounding list. Only the second encoder may
        // succeed without writing.
        EXPECT_TRUE(mayBeNothing || Failed(result) == (out == "["));
      }
      // The answer for damaged bytes does not matter; the call only has to return or fail in a way
      // that Guarded catches.
      Ignore(Guarded([&] { filter.Matches(bytes); }));
    }
  }
}

}  // namespace
}  // namespace kelvo::test
