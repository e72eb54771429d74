#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "geometry/detail/geos.h"
#include "geometry/detail/outline.h"
#include "geometry/detail/seam.h"
#include "geometry/detail/structure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/chord_index.h"
#include "geometry/snapping.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

using geo::Geos;
using geo::ToGeos;

struct Relation {
  SpatialRelation code;
  char (*prepared)(GEOSContextHandle_t, const GEOSPreparedGeometry*, const GEOSGeometry*);
  char (*plain)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
};

constexpr Relation kRelations[] = {
    {SpatialRelation::Intersects, GEOSPreparedIntersects_r, GEOSIntersects_r},
    {SpatialRelation::Contains, GEOSPreparedContains_r, GEOSContains_r},
    {SpatialRelation::Within, GEOSPreparedWithin_r, GEOSWithin_r},
    {SpatialRelation::Touches, GEOSPreparedTouches_r, GEOSTouches_r},
    {SpatialRelation::Overlaps, GEOSPreparedOverlaps_r, GEOSOverlaps_r},
    {SpatialRelation::Crosses, GEOSPreparedCrosses_r, GEOSCrosses_r},
};

// Of boxes it is the same as any other that meets.
const Relation& FindRelation(SpatialRelation code) {
  if (code == SpatialRelation::EnvelopeIntersects) code = SpatialRelation::Intersects;
  for (const Relation& relation : kRelations) {
    if (relation.code == code) return relation;
  }
  Fail(E_INVALIDARG, "The spatial relation is unknown.");
}

// GEOS compares each vertex of the one with each of the other. For two long outlines the mesh is quicker.
constexpr double kMostPairs = 1e6;

// The boxes of which a filter consists; none when a part is anything else.
std::vector<Envelope> RectanglesOf(const Shape& shape) {
  if (shape.type == GeometryType::Envelope) return {geo::PlainBounds(shape)};
  std::vector<Envelope> boxes;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    const size_t begin = shape.PartBegin(part);
    if (shape.parts[part].kind != PartKind::outerRing || shape.parts[part].end - begin != 5 || shape.HasArcs())
      return {};
    Envelope& box = boxes.emplace_back();
    for (size_t i = begin; i < begin + 4; ++i) box.Include(shape.VertexAt(i).x, shape.VertexAt(i).y);
    unsigned corners = 0;
    for (size_t i = begin; i < begin + 4; ++i) {
      const Vertex a = shape.VertexAt(i), b = shape.VertexAt(i + 1);
      if ((a.x == b.x) == (a.y == b.y)) return {};
      corners |= 1u << ((a.x == box.xMax) + 2 * (a.y == box.yMax));
    }
    if (corners != 15) return {};
  }
  return boxes;
}

Envelope ExtentOf(const GEOSGeometry* geometry) {
  Envelope box;
  if (GEOSGeom_getXMin_r(Geos(), geometry, &box.xMin) && GEOSGeom_getXMax_r(Geos(), geometry, &box.xMax) &&
      GEOSGeom_getYMin_r(Geos(), geometry, &box.yMin) && GEOSGeom_getYMax_r(Geos(), geometry, &box.yMax)) {
    return box;
  }
  return {};
}

// A long geometry relates to a small one as that part of it does which lies round the small one. The parts are halves
// of halves, each cut out once.
class Surroundings {
 public:
  explicit Surroundings(geo::Geom whole) : m_whole(std::move(whole)) {}

  const GEOSGeometry* Of(const Envelope& box) {
    Part* part = &m_whole;
    while (part->vertices > kFewVertices) {
      Part* half = HalfWith(box, part);
      // A relation also asks whether there is anything outside the other.
      if (!half || half->extent.IsEmpty() || box.Contains(half->extent)) break;
      part = half;
    }
    return part->geometry.get();
  }

 private:
  static constexpr int kFewVertices = 64;
  // More than a half, so that most rows lie wholly in one, and no share at which a map sheet is cut.
  static constexpr double kShareOfHalf = 0.618;

  struct Part {
    explicit Part(geo::Geom own) : geometry(std::move(own)) {}

    geo::Geom geometry;
    Envelope extent = ExtentOf(geometry.get());
    int vertices = GEOSGetNumCoordinates_r(Geos(), geometry.get());
    std::unique_ptr<Part> lower, upper;
  };

  static Part* HalfWith(const Envelope& box, Part* part) {
    const bool isWide = part->extent.Width() > part->extent.Height();
    const double length = std::max(part->extent.Width(), part->extent.Height());
    double Envelope::* const low = isWide ? &Envelope::xMin : &Envelope::yMin;
    double Envelope::* const high = isWide ? &Envelope::xMax : &Envelope::yMax;
    Envelope area = part->extent.Widened(length);
    const double end = part->extent.*low + kShareOfHalf * length, begin = part->extent.*high - kShareOfHalf * length;
    std::unique_ptr<Part>* half = nullptr;
    if (box.*high < end) {
      area.*high = end;
      half = &part->lower;
    } else if (box.*low > begin) {
      area.*low = begin;
      half = &part->upper;
    } else {
      return nullptr;
    }
    if (!*half) {
      geo::Geom cut =
          geo::Own(GEOSClipByRect_r(Geos(), part->geometry.get(), area.xMin, area.yMin, area.xMax, area.yMax));
      *half = std::make_unique<Part>(geo::Mended(std::move(cut), true));
    }
    return half->get();
  }

  Part m_whole;
};

// A filter and rows that lie in one plane.
class PlaneTest {
 public:
  PlaneTest(Shape filter, double tolerance) : m_filter(std::move(filter)), m_tolerance(tolerance) {}

  const Shape& Filter() const { return m_filter; }

  // To the last bit.
  bool Holds(const Relation& relation, const Shape& row) {
    // Most windows are decided by boxes, so the filter waits for the first row that needs it.
    if (!m_prepared) m_prepared = geo::Prepare(Geometry());
    geo::Geom other = ToGeos(row);
    const char answer = relation.prepared(Geos(), m_prepared.get(), other.get());
    if (answer != 2) return answer == 1;
    // Stored shapes need not be valid, and one that is not must not end the query.
    return geo::IsTrue(relation.prepared(Geos(), m_prepared.get(), geo::Mended(std::move(other), true).get()));
  }

  // Where no vertex of the one is near an edge of the other, the tolerance changes nothing.
  bool IsAtOutline(const Shape& row) { return Outline().Touches(row, m_tolerance); }
  // Else all of the box lies on one side.
  bool OutlineMeets(const Envelope& box) { return Outline().Meets(box, m_tolerance); }
  bool Holds(const Vertex& place) {
    if (!m_prepared) m_prepared = geo::Prepare(Geometry());
    return geo::IsTrue(GEOSPreparedIntersects_r(Geos(), m_prepared.get(), geo::PointToGeos(place).get()));
  }

  // Both meet exactly where they nearly do.
  bool HoldsWithin(const Relation& relation, const Shape& row) {
    if (!m_surroundings) m_surroundings.emplace(geo::Own(GEOSGeom_clone_r(Geos(), Geometry().get())));
    // The cuts must stay clear of what is judged.
    const double margin = 10 * m_tolerance;
    Surroundings ofRow(ToGeos(row));
    const GEOSGeometry* filter = m_surroundings->Of(geo::PlainBounds(row).Widened(margin));
    const GEOSGeometry* other = ofRow.Of(geo::PlainBounds(m_filter).Widened(margin));
    geo::Geom snapped, snappedRow;
    const double pairs = 1.0 * GEOSGetNumCoordinates_r(Geos(), filter) * GEOSGetNumCoordinates_r(Geos(), other);
    if (pairs <= kMostPairs || !geo::HasSegments(m_filter.type) || !geo::HasSegments(row.type)) {
      snapped = geo::Own(GEOSSnap_r(Geos(), filter, other, m_tolerance));
      snappedRow = geo::Own(GEOSSnap_r(Geos(), other, snapped.get(), m_tolerance));
    } else {
      const std::vector<Shape> both =
          SnapTogether(std::array<const Shape*, 2>{&m_filter, &row}, m_tolerance / TolerancesOf(m_filter.reference).xy);
      snapped = geo::Mended(ToGeos(both[0]), true);
      snappedRow = geo::Mended(ToGeos(both[1]), true);
    }
    const char answer = relation.plain(Geos(), snapped.get(), snappedRow.get());
    if (answer != 2) return answer == 1;
    snapped = geo::Mended(std::move(snapped), true);
    snappedRow = geo::Mended(std::move(snappedRow), true);
    return geo::IsTrue(relation.plain(Geos(), snapped.get(), snappedRow.get()));
  }

 private:
  const geo::ChordIndex& Outline() {
    if (!m_outline) m_outline.emplace(m_filter);
    return *m_outline;
  }
  const geo::Geom& Geometry() {
    if (!m_geometry) m_geometry = geo::Mended(ToGeos(m_filter), true);
    return m_geometry;
  }

  Shape m_filter;
  double m_tolerance;
  geo::Geom m_geometry;
  geo::Prepared m_prepared;
  std::optional<geo::ChordIndex> m_outline;
  std::optional<Surroundings> m_surroundings;
};

}  // namespace

// The filter goes to the rows' reference where it arrives whole. One that does not (a map of the world over the layer
// of a town, a box round the pole) stays where it is, and each row is brought to it.
//
// What comes within the tolerance of the rows meets: a shape that was read in another reference comes back a nanometre
// beside itself. With long edges it comes back further off, since it was served by its vertices alone. So a row that
// has a vertex on the outline of the filter as `served` is judged by that.
struct SpatialTest::State {
  State(Shape filter, SpatialRelation code, const Envelope& rows)
      : reference(rows.reference),
        relation(FindRelation(code)),
        byBoxes(code == SpatialRelation::EnvelopeIntersects),
        tolerance(TolerancesOf(reference).xy) {
    if (byBoxes) filter = EnvelopeShape(filter.Bounds());
    geo::RefuseTangle(filter);
    const std::shared_ptr<const Projector> toRows = Projector::Create(filter.reference, reference);
    if (!toRows->MovesNothing()) {
      // Else it would lie upon itself in the other reference.
      if (filter.Bounds().Width() > WorldSpanOf(filter.reference).Width()) WrapAroundWorld(&filter);
      Shape followed;
      if (!geo::ProjectUnwrapped(filter, *toRows, &followed)) {
        if (filter.type != GeometryType::Point) StayInOwnReference(std::move(filter), rows);
        return;
      }
      if (geo::HasSegments(filter.type)) AddServed(std::move(filter), *toRows, followed.Bounds());
      filter = std::move(followed);
    }
    Take(std::move(filter));
    bounds = outer;
  }

  // At the ends of the world its vertices alone do not tell the shape.
  void AddServed(Shape filter, const Projector& toRows, const Envelope& followed) {
    if (!toRows.Apply(&filter)) return;
    const Envelope box = filter.Bounds();
    if (box.Width() <= 2 * followed.Width() && box.Height() <= 2 * followed.Height()) {
      served.emplace(std::move(filter), tolerance);
    }
  }

  void StayInOwnReference(Shape filter, const Envelope& rows) {
    constexpr double kEndless = std::numeric_limits<double>::max();
    bounds = {-kEndless, -kEndless, kEndless, kEndless};
    toFilter = Projector::Create(reference, filter.reference);
    around = filter.Bounds();
    around.Project(reference);
    // The edges of the box are bent there.
    around = around.Widened((around.Width() + around.Height()) / 100);
    tolerance *= geo::UnitsOfMetre(filter.reference) / geo::UnitsOfMetre(reference);
    Take(std::move(filter));
    const bool takesAllInside =
        relation.code == SpatialRelation::Intersects || relation.code == SpatialRelation::Contains;
    Shape usual;
    if (takesAllInside && !rows.IsEmpty() && geo::ProjectWhole(PolygonShape(rows), *toFilter, &usual) &&
        plane->Holds({{}, GEOSPreparedContainsProperly_r, nullptr}, usual)) {
      inside = rows;
    }
  }

  void Take(Shape filter) {
    // A row holds the filter once.
    relation.code == SpatialRelation::Within ? WrapAroundWorld(&filter) : RepeatAroundWorld(&filter);
    inner = outer = filter.Bounds();
    if (served) {
      const Envelope other = served->Filter().Bounds();
      outer.Union(other);
      inner = {std::max(inner.xMin, other.xMin), std::max(inner.yMin, other.yMin), std::min(inner.xMax, other.xMax),
               std::min(inner.yMax, other.yMax)};
    } else {
      // Whatever lies in one of these meets the filter, and what stays clear of its outline is contained.
      const bool meets = relation.code == SpatialRelation::Intersects;
      if (meets || relation.code == SpatialRelation::Contains) rectangles = RectanglesOf(filter);
      for (Envelope& rectangle : rectangles) rectangle = rectangle.Widened(meets ? tolerance : -2 * tolerance);
    }
    if (!outer.IsEmpty()) outer = outer.Widened(tolerance);
    plane.emplace(std::move(filter), tolerance);
  }

  // What the boxes alone can tell.
  std::optional<bool> Decide(const Envelope& box) const {
    if (!outer.Intersects(box)) return false;
    for (const Envelope& rectangle : rectangles) {
      if (rectangle.Contains(box) || (byBoxes && rectangle.Intersects(box))) return true;
    }
    if (relation.code == SpatialRelation::Contains && !outer.Contains(box)) return false;
    if (relation.code == SpatialRelation::Within && !box.Widened(tolerance).Contains(inner)) return false;
    return std::nullopt;
  }

  // Most rows that the boxes leave open lie away from every edge of the filter.
  std::optional<bool> DecideBySide(const Envelope& box) {
    if (plane->OutlineMeets(box) || (served && served->OutlineMeets(box))) return std::nullopt;
    const bool takesAllInside =
        relation.code == SpatialRelation::Intersects || relation.code == SpatialRelation::Contains;
    return takesAllInside && plane->Holds(Vertex{box.xMin, box.yMin});
  }

  bool Judge(const Shape& row) {
    PlaneTest& outline = served ? *served : *plane;
    // Whatever else they do, shapes that come so near each other meet.
    if (relation.code == SpatialRelation::Intersects) return plane->Holds(relation, row) || outline.IsAtOutline(row);
    return outline.IsAtOutline(row) ? outline.HoldsWithin(relation, row) : plane->Holds(relation, row);
  }

  void BringToFilter() {
    const bool isCut = row.type == GeometryType::Polygon && geo::LiesOnBothEnds(row, WorldSpanOf(reference));
    if (!geo::ProjectWhole(row, *toFilter, &row)) {
      // What reaches to where the filter's reference has no place would lie round all that it has, as that of the south
      // pole round the Arctic.
      if (geo::HasSegments(row.type) && !around.IsEmpty()) {
        const geo::Geom whole = geo::Mended(ToGeos(row), true);
        TakeRow(geo::Own(GEOSClipByRect_r(Geos(), whole.get(), around.xMin, around.yMin, around.xMax, around.yMax)));
      }
      if (!geo::ProjectWhole(row, *toFilter, &row)) toFilter->Apply(&row);
    }
    // Parts that met where the map of the rows ends are one.
    if (isCut) TakeRow(geo::Mended(ToGeos(row), true));
  }

  void TakeRow(const geo::Geom& geometry) {
    const ComPtr<ISpatialReference> own = row.reference;
    row = geo::FromGeos(geometry.get(), row.type);
    row.reference = own;
  }

  bool Matches(std::string_view stored) {
    if (!plane) return false;
    Envelope box = StoredEnvelope(stored);
    if (toFilter) {
      if (inside.Contains(box)) return true;
      if (box.IsEmpty()) return false;
      ReadStored(stored, reference, &row);
      BringToFilter();
      box = row.Bounds();
    }
    std::optional<bool> decided = Decide(box);
    if (!decided) decided = DecideBySide(box);
    if (decided) return *decided;
    if (byBoxes) {
      row = PolygonShape(box);
    } else if (!toFilter) {
      ReadStored(stored, reference, &row);
    }
    return Judge(row);
  }

  ComPtr<ISpatialReference> reference;
  const Relation& relation;
  const bool byBoxes;
  double tolerance;
  // None when no row can match.
  std::optional<PlaneTest> plane, served;
  // Every row that matches meets the outer box, also one to which the filter is brought; within that, a row that holds
  // the filter holds the inner one.
  Envelope bounds, outer, inner;
  // A row whose box lies in one of them matches.
  std::vector<Envelope> rectangles;
  // Set when the rows are brought to the filter; those in `inside` match without that.
  std::shared_ptr<const Projector> toFilter;
  Envelope inside, around;
  Shape row;
};

SpatialTest::SpatialTest(const Shape& filter, SpatialRelation relation, const Envelope& rows)
    : m_state(std::make_unique<State>(filter, relation, rows)) {}
SpatialTest::SpatialTest(SpatialTest&&) noexcept = default;
SpatialTest& SpatialTest::operator=(SpatialTest&&) noexcept = default;
SpatialTest::~SpatialTest() = default;

const Envelope& SpatialTest::Bounds() const { return m_state->bounds; }

bool SpatialTest::Matches(std::string_view stored) { return !stored.empty() && m_state->Matches(stored); }

}  // namespace kelvo
