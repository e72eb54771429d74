// Random shapes, and what relates them in any reference. The judges are GEOS on whole coordinates, where it makes no
// error, and geodesics.
#include <geodesic.h>

#include <cmath>
#include <numbers>
#include <random>

#include "base/text.h"
#include "geometry/areas.h"
#include "geometry/detail/geos.h"
#include "geometry/linework.h"
#include "geometry/long_shape.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/shapes.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using enum SpatialRelation;
using std::numbers::pi;

// Slanting lots with corners on their neighbours' sides, yards with houses, pipes along the sides and their valves.
// `unit` says how many metres of EPSG:25832 a step of the drawing has.
class Land {
 public:
  // Lots have random widths, so the corners of one row fall in the middle of the sides of the
  // next. The three rings added last lie across the lots at random and come both as areas and as
  // lines.
  Land(unsigned seed, double unit) : m_random(seed), m_unit(unit) {
    for (int row = 0; row < 3; ++row) {
      // Lots follow each other without a gap. The last one may reach past 24, up to 23 + 9 = 32.
      for (int from = 0, to = 0; from < 24; from = to) {
        to = from + Pick(3, 9);
        AddLot(from, 8 * row, to, 8 * row + 8);
      }
      AddPipe(8 * row);
    }
    for (int i = 0; i < 3; ++i) {
      const int x = Pick(0, 20), y = Pick(0, 16);
      AddRing(x, y, x + Pick(2, 9), y + Pick(2, 9));
      shapes.push_back(Boundary(shapes.back()));
    }
  }

  // The helpers below write to the last shape in this list, so a shape has to be pushed before its
  // paths are added.
  std::vector<Shape> shapes;

 private:
  int Pick(int low, int high) { return std::uniform_int_distribution(low, high)(m_random); }
  // Turns the drawing by about 18 degrees and stretches it by the root of 10, so a step is 3.16
  // units long. With a whole unit the coordinates stay whole: (1,0) becomes (500003, 5600001) at
  // unit 1. Corners on a neighbour's slanting side are thus exactly on it here, and slightly off
  // once projected.
  Vertex At(int x, int y) const { return {500000 + m_unit * (3 * x - y), 5600000 + m_unit * (x + 3 * y)}; }

  void AddPath(PartKind kind, std::initializer_list<std::pair<int, int>> places) {
    shapes.back().StartPart(kind);
    for (const auto& [x, y] : places) shapes.back().AddVertex(At(x, y));
  }
  void AddRing(int x, int y, int toX, int toY) {
    shapes.push_back({.type = GeometryType::Polygon, .reference = Reference(25832)});
    AddPath(PartKind::outerRing, {{x, y}, {toX, y}, {toX, toY}, {x, toY}, {x, y}});
  }

  void AddLot(int x, int y, int toX, int toY) {
    AddRing(x, y, toX, toY);
    // The house fills its hole, stands at the side of the lot, or apart.
    const int side = Pick(0, 2);
    // The hole must be added before the house, since AddRing pushes a new last shape. Its corners
    // run clockwise, against the ring around it.
    if (side == 0)
      AddPath(PartKind::hole, {{x + 1, y + 2}, {x + 1, y + 5}, {x + 2, y + 5}, {x + 2, y + 2}, {x + 1, y + 2}});
    // For side 1 the house begins at the lot's own side, otherwise one step in. Lots are at least
    // 3 wide, so the house ends before the far side.
    AddRing(x + (side != 1), y + 2, x + 2, y + 5);
  }

  void AddPipe(int y) {
    Shape pipe{.type = GeometryType::Polyline, .reference = Reference(25832)};
    // The pipe may start up to two steps before the first lot, and each of its vertices on the
    // side gets a valve.
    for (int x = Pick(-2, 3); x < 24; x += Pick(2, 8)) {
      pipe.AddVertex(At(x, y));
      shapes.push_back(PointShape(At(x, y), Reference(25832)));
    }
    // The last stretch leaves the side and runs through the inside of a lot, so that lines which
    // cross areas occur as well.
    pipe.AddVertex(At(25, y + 3));
    shapes.push_back(pipe);
  }

  std::mt19937 m_random;
  double m_unit;
};

// The judges take the filter first and the row second, in the same order as SpatialTest.
constexpr std::pair<SpatialRelation, char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*)>
    kRelations[] = {{Intersects, GEOSIntersects_r}, {Contains, GEOSContains_r}, {Within, GEOSWithin_r},
                    {Touches, GEOSTouches_r},       {Overlaps, GEOSOverlaps_r}, {Crosses, GEOSCrosses_r}};

// The shape is taken by value, so the caller's drawing stays in its own reference.
Shape In(int32_t code, Shape shape) {
  EXPECT_TRUE(Project(&shape, Reference(code)));
  return shape;
}

TEST(RandomShapes, EachRelationFindsTheSameRowsInEveryReference) {
  // Long sides run elsewhere in another reference, so such land is stored in its own.
  const std::tuple<double, int32_t, int32_t> cases[] = {{1, 25832, 25832},  {1, 3857, 25832},  {1, 4326, 25832},
                                                        {1, 25832, 4326},   {1, 3857, 4326},   {1, 4326, 3857},
                                                        {300, 3857, 25832}, {300, 4326, 25832}};
  for (const auto& [unit, filterCode, rowCode] : cases) {
    SCOPED_TRACE(Format("%g m, %d to %d", unit, filterCode, rowCode));
    const Land land(Seed(filterCode + rowCode), unit);
    std::vector<String> rows;
    std::vector<geo::Geom> exact;
    for (const Shape& shape : land.shapes) {
      // Rows go through projection and storage, while the judge gets the drawing with its whole
      // coordinates. Whatever rounding does to the row must not change the answer.
      rows.push_back(Stored(In(rowCode, shape)));
      exact.push_back(geo::ToGeos(shape));
    }
    for (const auto& [relation, judge] : kRelations) {
      int found = 0, wrong = 0;
      String first;
      for (size_t i = 0; i < rows.size(); ++i) {
        // The filter is prepared once and then tried on all rows. The options tell it the
        // reference the rows are stored in.
        SpatialTest test(In(filterCode, land.shapes[i]), relation, {.reference = Reference(rowCode)});
        for (size_t j = 0; j < rows.size(); ++j) {
          const bool matches = test.Matches(rows[j]);
          // GEOS answers 1 for yes, 0 for no and 2 for an error, so an error does not pass as a
          // yes.
          const bool expected = judge(geo::Geos(), exact[i].get(), exact[j].get()) == 1;
          found += expected;
          if (matches == expected) continue;
          if (++wrong == 1) first = TextOf(land.shapes[i]) + " and " + TextOf(land.shapes[j]);
        }
      }
      // Guards against a drawing in which the relation never occurs, where agreement would prove
      // nothing.
      EXPECT_GT(found, 0);
      EXPECT_EQ(wrong, 0) << "of " << found << ' ' << TypeText(relation) << ": " << first;
    }
  }
}

TEST(RandomShapes, LongOutlinesMeetTheirNeighboursInEveryReference) {
  constexpr int kCorners = 1500;
  const auto at = [](int corner, double radius) {
    // The remainder brings the last corner back to exactly the first, which an angle of a full
    // turn would miss by rounding.
    const double angle = 2 * pi * (corner % kCorners) / kCorners;
    return Vertex{500000 + radius * std::cos(angle), 5600000 + radius * std::sin(angle)};
  };
  // The land is a square of 20 km whose hole has the very vertices of the disc, so the two share
  // their border along its whole length. The sides of the disc are about 21 m long.
  Shape disc{.type = GeometryType::Polygon, .reference = Reference(25832)}, land = disc;
  land.AddPart(PolygonShape({490000, 5590000, 510000, 5610000}));
  disc.StartPart(PartKind::outerRing);
  land.StartPart(PartKind::hole);
  for (int i = 0; i <= kCorners; ++i) {
    disc.AddVertex(at(i, 5000));
    land.AddVertex(at(i, 5000));
  }
  const auto holds = [](const Shape& filter, SpatialRelation relation, const Shape& row) {
    // The filter takes the detour over another reference while the row stays put, so shared
    // borders no longer agree to the last digit.
    return SpatialTest(In(3857, filter), relation, {.reference = Reference(25832)}).Matches(Stored(row));
  };
  EXPECT_TRUE(holds(disc, Contains, disc) && holds(disc, Touches, land) && holds(land, Touches, disc));
  EXPECT_FALSE(holds(disc, Overlaps, land) || holds(disc, Overlaps, disc) || holds(land, Contains, disc));
  for (int i = 0; i < kCorners; i += 97) {
    // A lot at the border.
    Shape lot{.type = GeometryType::Polygon, .reference = disc.reference};
    lot.StartPart(PartKind::outerRing);
    // A sliver on one side of the disc, reaching 10 m inwards. It shares that side with both
    // shapes: it belongs to the disc and merely touches the land.
    for (const Vertex& corner : {at(i, 5000), at(i + 1, 5000), at(i, 4990), at(i, 5000)}) lot.AddVertex(corner);
    EXPECT_TRUE(holds(disc, Contains, lot) && holds(land, Touches, lot) && holds(lot, Within, disc)) << i;
    EXPECT_FALSE(holds(disc, Overlaps, lot) || holds(land, Overlaps, lot) || holds(lot, Overlaps, disc)) << i;
  }
}

// A line or polygon that comes back to itself, with vertices on its straight edges.
Shape Loop(std::mt19937& random, int kind) {
  std::uniform_real_distribution<double> jitter(0, 0.3);
  // Each call draws a new jitter of up to 30 m, so a place that is to be met again has to be kept,
  // as start is.
  const auto at = [&](double x, double y) {
    return Vertex{500000 + 100 * (x + jitter(random)), 5600000 + 100 * (y + jitter(random))};
  };
  Shape loop{.type = kind == 0 ? GeometryType::Polygon : GeometryType::Polyline, .reference = Reference(25832)};
  loop.StartPart(kind == 0 ? PartKind::outerRing : PartKind::path);
  const Vertex start = at(0, 0);
  std::vector<Vertex> corners;
  if (kind <= 1) corners = {start, at(2, 0), at(2, 1), at(1, 2), at(0, 2), start};                // a ring
  if (kind == 2) corners = {start, at(2, 0), start};                                              // and back
  if (kind == 3) corners = {start, at(1, 0), at(1, 1), start, at(-1, 0), at(-1, -1), start};      // an 8
  if (kind == 4) corners = {at(-2, -1), start, at(1, 0), at(1, 1), at(0, 1), start, at(-1, -2)};  // a lasso
  for (size_t i = 0; i + 1 < corners.size(); ++i) {
    const Vertex &a = corners[i], &b = corners[i + 1];
    // Adds the start and three points between for each side. The end is left to the next side, and
    // the last one is added after the loop. The ring with its 5 sides gets 5 * 4 + 1 = 21
    // vertices.
    for (int n = 0; n < 4; ++n) loop.AddVertex({a.x + (b.x - a.x) * n / 4, a.y + (b.y - a.y) * n / 4});
  }
  loop.AddVertex(corners.back());
  return loop;
}

TEST(RandomShapes, ADistanceReachesAsFarRoundEveryShape) {
  geod_geodesic earth;
  // The ellipsoid of WGS 84, matching the degrees that the places are turned into below.
  geod_init(&earth, 6378137, 1 / 298.257223563);
  std::mt19937 random(Seed(5));
  for (int round = 0; round < 25; ++round) {
    // Remainder and quotient of the round pair each of the five kinds with each of the five
    // distances once.
    const int kind = round % 5;
    const double metres = std::array{0.1, 20.0, 90.0, 1000.0, 300e3}[round / 5];
    SCOPED_TRACE(Format("%d, %g m", kind, metres));
    const Shape loop = Loop(random, kind);
    Shape dense = Boundary(loop);
    // Vertices no more than 20 m apart keep the straight sides of the grid and the pieces between
    // projected vertices practically the same.
    Densify(&dense, 20, 0);
    dense = In(kWgs84, dense);
    SpatialTest test(Buffer(loop, metres), Intersects, {.reference = loop.reference});
    const Envelope box = loop.Bounds();
    std::uniform_real_distribution<double> x(box.xMin - 1.5 * metres, box.xMax + 1.5 * metres),
        y(box.yMin - 1.5 * metres, box.yMax + 1.5 * metres);
    int wrong = 0;
    for (int i = 0; i < 60; ++i) {
      // Some close to the line itself.
      Vertex place{x(random), y(random)};
      if (i % 2 == 0) place = loop.VertexAt(static_cast<size_t>(i) % loop.VertexCount());
      // Scattered over the box, hardly a point would come near a limit of 0.1 m. So half of them
      // start from a vertex and move sideways by up to one and a half distances.
      if (i % 2 == 0) place.x += std::uniform_real_distribution<double>(-1.5, 1.5)(random) * metres;
      const Shape point = PointShape(place, loop.reference);
      const Vertex onGlobe = In(kWgs84, point).VertexAt(0);
      // Round the point, distances and directions to both ends of a short piece give the distance to the piece.
      Shape around = dense;
      for (size_t v = 0; v < dense.VertexCount(); ++v) {
        double away = 0, azimuth = 0;
        // The library takes latitude before longitude, so y goes first.
        geod_inverse(&earth, onGlobe.y, onGlobe.x, dense.VertexAt(v).y, dense.VertexAt(v).x, &away, &azimuth, nullptr);
        // Azimuths count clockwise from north, so the sine gives east and the cosine north. A
        // vertex 100 m due east has azimuth 90 and lands at (100, 0), with the point itself at the
        // origin.
        around.PutVertex(v, {away * std::sin(azimuth * pi / 180), away * std::cos(azimuth * pi / 180)});
      }
      // The dense copy is only the boundary, from which a point inside the polygon would seem to
      // be some way off.
      const bool isInside = kind == 0 && Distance(loop, point) == 0;
      const double distance = isInside ? 0 : Distance(around, PointShape({0, 0}));
      const bool matches = test.Matches(Stored(point));
      // Points too close to the limit are not judged. At 1000 m that is a strip of 2.0011 m to
      // either side.
      wrong += std::abs(distance - metres) > 2e-3 * metres + 0.0011 && matches != (distance < metres);
    }
    EXPECT_EQ(wrong, 0);
  }
}

// A clockwise triangle between the middle and one side of the ring.
void AddLake(const Vertex& middle, size_t side, Shape* island) {
  const Vertex first = island->VertexAt(side), second = island->VertexAt(side + 1);
  island->StartPart(PartKind::hole);
  // Both weights are at least 0.2 and add up to 0.7 at most, which keeps the lake clear of the
  // middle and of the side.
  for (const auto& [a, b] : {std::pair(0.2, 0.2), {0.2, 0.5}, {0.5, 0.2}, {0.2, 0.2}}) {
    island->AddVertex({middle.x + a * (first.x - middle.x) + b * (second.x - middle.x),
                       middle.y + a * (first.y - middle.y) + b * (second.y - middle.y), 7});
  }
}

// Without a reference there is but one plane, in which GEOS knows the answer.
TEST(RandomShapes, HolesShrinkByTheDistance) {
  std::mt19937 random(Seed(5));
  std::uniform_real_distribution<double> side(3, 60);
  for (int round = 0; round < 20; ++round) {
    Shape land = Box(0, 0, 700, 700);
    Shape islands = land.EmptyCopy();
    // Holes stand 100 apart and are at most 60 wide, so at least 40 lie between them. The distance
    // is at most 20, so some holes shrink and narrow ones close up entirely.
    for (int hole = 0; hole < 49; ++hole) {
      const double x = 100.0 * (hole % 7) + 20, y = 100.0 * (hole / 7) + 20, width = side(random),
                   height = side(random);
      land.AddPart(Box(x, y, x + width, y + height));
      // A box is added as an outer ring, so its kind is changed afterwards.
      land.parts.back().kind = PartKind::hole;
      // Every fifth hole gets an island. It grows while the hole around it shrinks, and the two
      // may meet.
      if (hole % 5 == 0) islands.AddPart(Box(x + width / 3, y + height / 3, x + width / 2, y + height / 2));
    }
    land.AddPart(islands);
    const double metres = side(random) / 3;
    // GEOS draws a quarter turn in 32 straight pieces, so the results cannot be identical. What is
    // limited is the area that belongs to one of them alone.
    const geo::Geom expected = geo::Own(GEOSBuffer_r(geo::Geos(), geo::ToGeos(land).get(), metres, 32));
    const geo::Geom found = geo::ToGeos(Buffer(land, metres));
    double area = 0;
    GEOSArea_r(geo::Geos(), geo::Own(GEOSSymDifference_r(geo::Geos(), expected.get(), found.get())).get(), &area);
    EXPECT_LT(area, 0.5) << metres << TextOf(land);
  }
}

// On the meridian of 180 degrees, in Fiji's own grid.
Shape Island(std::mt19937& random, GeometryType type) {
  std::uniform_real_distribution<double> away(20, 30e3);
  Shape island{.type = type, .hasZ = true, .reference = Reference(3460)};
  for (int part = 0; part < 2; ++part) {
    // The middles lie on the meridian itself, one degree or about 111 km apart. With radii up to
    // 30 km the two parts do not meet.
    const Vertex middle = In(3460, PointShape({180, -17.0 - part}, Reference(kWgs84))).VertexAt(0);
    const int corners = std::uniform_int_distribution(4, 12)(random);
    island.StartPart(type == GeometryType::Polygon ? PartKind::outerRing : PartKind::path);
    for (int i = 0; i < corners; ++i) {
      // The angles go once round in equal steps, so however the radii vary the ring does not cross
      // itself and holds its middle.
      const double angle = 2 * pi * i / corners, radius = away(random);
      island.AddVertex({middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle), 1.0 * i});
    }
    // Paths stay open and have no lakes.
    if (type != GeometryType::Polygon) continue;
    // Taken before the lake is added, while the outer ring is still the last part.
    const size_t begin = island.PartBegin(island.PartCount() - 1);
    island.AddVertex(island.VertexAt(begin));
    AddLake(middle, begin + std::uniform_int_distribution(0, corners - 1)(random), &island);
  }
  return island;
}

// Round the north pole, with a lake there or none.
Shape Arctic(std::mt19937& random, bool hasLake) {
  Shape land{.type = GeometryType::Polygon, .reference = Reference(3413)};
  for (const double size : {900e3, 200e3}) {
    if (size == 200e3 && !hasLake) break;
    const int corners = std::uniform_int_distribution(5, 12)(random);
    // The pole is the origin of this grid, so the outer ring always goes round it. A lake takes
    // the pole itself out of the land.
    land.StartPart(size == 900e3 ? PartKind::outerRing : PartKind::hole);
    for (int i = 0; i <= corners; ++i) {
      const double angle = 2 * pi * (i % corners) / corners, radius = size * (1 + 0.3 * (i % corners % 2));
      // The minus sign mirrors the lake, which makes it run clockwise.
      land.AddVertex({radius * std::cos(angle), (size == 900e3 ? 1 : -1) * radius * std::sin(angle)});
    }
  }
  return land;
}

// How far a place of the one lies from the other.
double Deviation(const Shape& a, const Shape& b) {
  double farthest = 0;
  GEOSHausdorffDistance_r(geo::Geos(), geo::ToGeos(Boundary(a)).get(), geo::ToGeos(Boundary(b)).get(), &farthest);
  return farthest;
}

TEST(RandomShapes, WhatIsReadInAnyReferenceComesBackAsItWas) {
  std::mt19937 random(Seed(7));
  for (int round = 0; round < 60; ++round) {
    const Shape island = Island(random, round % 3 == 0 ? GeometryType::Polyline : GeometryType::Polygon);
    for (const int32_t code : {4326, 3857, 3832, 32760}) {
      SCOPED_TRACE(code);
      Shape served = In(code, island);
      const Envelope box = served.Bounds();
      if (island.type == GeometryType::Polygon) {
        // Area hardly depends on the reference, so a half lost at the meridian or a ring that goes
        // the wrong way round the globe would show here.
        EXPECT_NEAR(AreaInSquareMetres(served) / AreaInSquareMetres(island), 1, 0.01);
        EXPECT_EQ(GEOSisValid_r(geo::Geos(), geo::ToGeos(served).get()), 1);
      }
      if (code == 4326) {
        // The island is cut at the meridian, which puts one half at each end of the range of
        // degrees.
        EXPECT_EQ(std::pair(box.xMin, box.xMax), std::pair(-180.0, 180.0));
      }
      // The shape goes out as text and is read again, so the way back starts from what the text
      // holds.
      served = ShapeOf(TextOf(served), code);
      const Shape back = In(3460, served);
      EXPECT_EQ(back.PartCount(), island.PartCount());
      // Vertices added where the island was cut must be gone again, otherwise the count would grow
      // with each trip.
      EXPECT_EQ(back.VertexCount(), island.VertexCount());
      EXPECT_LT(Deviation(back, island), 0.0001) << TextOf(island);
    }
  }
}

TEST(RandomShapes, LandRoundAPoleReachesIt) {
  std::mt19937 random(Seed(3));
  for (int round = 0; round < 20; ++round) {
    const Shape land = Arctic(random, round % 2 == 0);
    const Envelope inDegrees = In(kWgs84, land).Bounds();
    // Odd rounds have no lake, so there the land covers the pole and its box must reach 90
    // although no vertex lies there.
    EXPECT_EQ(inDegrees.yMax == 90, round % 2 == 1) << TextOf(land);
    // Land round the pole spans all longitudes, with a lake or without.
    EXPECT_EQ(inDegrees.Width(), 360);
    // Maps whose poles are far away, lines and points.
    for (const int32_t code : {kWgs84, 3857, 8857, 8859, 54009}) {
      SCOPED_TRACE(code);
      const Shape served = In(code, land);
      EXPECT_EQ(GEOSisValid_r(geo::Geos(), geo::ToGeos(served).get()), 1) << TextOf(land);
      const Shape back = In(3413, ShapeOf(TextOf(served), code));
      EXPECT_EQ(back.PartCount(), land.PartCount()) << TextOf(served);
      EXPECT_LT(Deviation(back, land), 0.0001) << TextOf(served) << TextOf(back);
    }
  }
}

// A band that winds round its start, and a plate with round holes.
std::vector<Shape> LongOutlines(std::mt19937& random) {
  const auto pick = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
  const auto at = [](double angle, double radius) {
    return Vertex{500000 + radius * std::cos(angle), 5600000 + radius * std::sin(angle)};
  };
  Shape band{.type = GeometryType::Polygon, .reference = Reference(25832)}, plate = band;
  const int turns = 5, corners = 30 * turns;
  std::vector<Vertex> inner;
  for (int i = 0; i <= corners; ++i) {
    // The radius grows by 3 * 2 pi, almost 19, with each turn, and the inner edge lies at most 9
    // further in. So neighbouring turns of the band stay about 10 apart.
    const double angle = 2 * pi * i / 30, radius = 10 + 3 * angle;
    // The arc passes through this corner and ends 0.1 further round. That is less than the 0.21 to
    // the next corner, and 3 * 0.1 = 0.3 keeps its end on the spiral.
    i % 4 == 1 && i < corners ? band.AddArc(at(angle, radius), at(angle + 0.1, radius + 0.3))
                              : band.AddVertex(at(angle, radius));
    inner.push_back(at(angle, radius - pick(1, 9)));
  }
  // Back along the inner edge, so that both edges form one ring.
  for (auto corner = inner.rbegin(); corner != inner.rend(); ++corner) band.AddVertex(*corner);
  band.AddVertex(band.VertexAt(0));
  plate.AddPart(PolygonShape({499890, 5599890, 500110, 5600110}));
  for (int i = 0; i < 100; ++i) {
    // Centres are 22 apart and radii at most 10, so holes keep 2 m from each other and 1 m from
    // the border.
    const Vertex center{499901.0 + 22 * (i % 10), 5599901.0 + 22 * (i / 10)};
    const double radius = pick(1, 10);
    plate.StartPart(PartKind::hole);
    plate.AddVertex({center.x + radius, center.y});
    // Two half circles from east over south to west and over north back, clockwise as the other
    // holes.
    plate.AddArc({center.x, center.y - radius}, {center.x - radius, center.y});
    plate.AddArc({center.x, center.y + radius}, {center.x + radius, center.y});
  }
  return {band, plate};
}

TEST(RandomShapes, ALongShapeIsTheSameWithinEachBox) {
  std::mt19937 random(Seed(11));
  const auto pick = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
  for (const Shape& whole : LongOutlines(random)) {
    const Shape boundary = Boundary(whole);
    // Each is built once from the whole and then asked for many boxes.
    const LongShape area(whole), line(boundary);
    constexpr int kBoxes = 30;
    size_t vertices = 0;
    for (int i = 0; i < kBoxes; ++i) {
      const double x = pick(499880, 500110), y = pick(5599880, 5600110);
      const Envelope box{x, y, x + pick(0.1, 20), y + pick(0.1, 20), whole.reference};
      const Shape near = area.Around(box), nearLine = line.Around(box), window = PolygonShape(box);
      SCOPED_TRACE(TextOf(window) + " of " + TextOf(near));
      Shape expected = Intersect(whole, window, kAreaDimension), found = Intersect(near, window, kAreaDimension);
      // Where their arcs differ by micrometres, those of the strip between them would bulge.
      for (Shape* piece : {&expected, &found}) Densify(piece, 0, 0.0001);
      // The two differences together are the area in which the results disagree, whichever of them
      // has too much.
      EXPECT_NEAR(Area(Difference(expected, found)) + Area(Difference(found, expected)), 0, 0.01);
      const Shape lines = Intersect(boundary, window, kLineDimension);
      EXPECT_NEAR(Length(lines), Length(Intersect(nearLine, window, kLineDimension)), 0.001);
      // Equal length alone would let a stretch lie in the wrong place.
      EXPECT_TRUE(StretchesOff(lines, nearLine).empty());
      vertices += near.VertexCount();
    }
    // Around could pass the checks above by returning the whole shape. On average it has to leave
    // out more than two thirds of the vertices.
    EXPECT_LT(vertices / kBoxes, whole.VertexCount() / 3);
  }
}

}  // namespace
}  // namespace kelvo::test
