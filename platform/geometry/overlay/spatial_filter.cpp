#include "geometry/detail/geos.h"
#include "geometry/detail/outline.h"
#include "geometry/overlay.h"
#include "geometry/overlay/chord_index.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

using Predicate = char (*)(GEOSContextHandle_t, const GEOSPreparedGeometry*, const GEOSGeometry*);

constexpr std::pair<SpatialRelation, Predicate> kPredicates[] = {
    {SpatialRelation::Intersects, GEOSPreparedIntersects_r}, {SpatialRelation::Contains, GEOSPreparedContains_r},
    {SpatialRelation::Within, GEOSPreparedWithin_r},         {SpatialRelation::Touches, GEOSPreparedTouches_r},
    {SpatialRelation::Overlaps, GEOSPreparedOverlaps_r},     {SpatialRelation::Crosses, GEOSPreparedCrosses_r},
};

bool IsRectangle(const Shape& shape, const Envelope& bounds) {
  if (shape.type == GeometryType::Envelope) return true;
  if (shape.type != GeometryType::Polygon || shape.VertexCount() != 5 || shape.HasArcs()) return false;
  unsigned corners = 0;
  for (size_t i = 0; i < 4; ++i) {
    const Vertex a = shape.VertexAt(i), b = shape.VertexAt(i + 1);
    if ((a.x == b.x) == (a.y == b.y)) return false;
    corners |= 1u << ((a.x == bounds.xMax) + 2 * (a.y == bounds.yMax));
  }
  return corners == 15;
}

// A filter and rows that lie in one plane.
class PlaneTest {
 public:
  PlaneTest(Shape filter, SpatialRelation relation) : m_filter(std::move(filter)), m_relation(relation) {}

  const Envelope& Bounds() const { return m_bounds; }

  // What the boxes alone can tell.
  std::optional<bool> Decide(const Envelope& box) {
    if (!m_bounds.Intersects(box)) return false;
    if (m_isRectangle && m_relation == SpatialRelation::EnvelopeIntersects) return true;
    if (m_isRectangle && m_relation == SpatialRelation::Intersects && m_bounds.Contains(box)) return true;
    if (m_relation == SpatialRelation::EnvelopeIntersects) return Holds(GEOSPreparedIntersects_r, PolygonShape(box));
    if (m_relation == SpatialRelation::Contains && !m_bounds.Contains(box)) return false;
    if (m_relation == SpatialRelation::Within && !box.Contains(m_bounds)) return false;
    return std::nullopt;
  }

  bool Relates(const Shape& row) {
    for (const auto& [relation, predicate] : kPredicates) {
      if (relation == m_relation) return Holds(predicate, row);
    }
    throw HResultError(E_INVALIDARG, "The spatial relation is unknown.");
  }

  bool Holds(Predicate predicate, const Shape& row) {
    // Most windows are decided by boxes, so the filter waits for the first row that needs it.
    if (!m_prepared) {
      m_geometry = geo::Mended(geo::ToGeos(m_filter), true);
      m_prepared = geo::Prepare(m_geometry);
    }
    geo::Geom other = geo::ToGeos(row);
    const char answer = predicate(geo::Geos(), m_prepared.get(), other.get());
    if (answer != 2) return answer == 1;
    // Stored shapes need not be valid, and one that is not must not end the query.
    return geo::IsTrue(predicate(geo::Geos(), m_prepared.get(), geo::Mended(std::move(other), true).get()));
  }

 private:
  Shape m_filter;
  SpatialRelation m_relation;
  Envelope m_bounds = m_filter.Bounds();
  bool m_isRectangle = IsRectangle(m_filter, m_bounds);
  geo::Geom m_geometry;
  geo::Prepared m_prepared;
};

}  // namespace

// The filter goes to the rows' reference where it arrives whole. One that does not (a map of the world over the layer
// of a town, a box round the pole) stays where it is, and each row is brought to it.
struct SpatialTest::State {
  State(Shape filter, SpatialRelation relation, const Envelope& rows) : reference(rows.reference), relation(relation) {
    if (relation == SpatialRelation::EnvelopeIntersects) filter = EnvelopeShape(filter.Bounds());
    geo::RefuseTangle(filter);
    std::shared_ptr<const Projector> toRows;
    ThrowIfFailed(Projector::Create(filter.reference, reference, &toRows));
    if (!toRows->MovesNothing()) {
      // Else it would lie upon itself in the other reference.
      if (filter.Bounds().Width() > geo::WorldSpanOf(filter.reference).Width()) geo::WrapAroundWorld(&filter);
      if (!geo::ProjectWhole(filter, *toRows, &filter)) {
        if (filter.type != GeometryType::Point) {
          StayInOwnReference(std::move(filter), rows);
          return;
        }
        filter.Clear();
      }
    }
    bounds = plane.emplace(std::move(filter), relation).Bounds();
  }

  void StayInOwnReference(Shape filter, const Envelope& rows) {
    constexpr double kEndless = std::numeric_limits<double>::max();
    bounds = {-kEndless, -kEndless, kEndless, kEndless};
    ThrowIfFailed(Projector::Create(reference, filter.reference, &toFilter));
    geo::WrapAroundWorld(&filter);
    plane.emplace(std::move(filter), relation);
    const bool takesAllInside = relation == SpatialRelation::Intersects || relation == SpatialRelation::Contains ||
                                relation == SpatialRelation::EnvelopeIntersects;
    Shape usual;
    if (takesAllInside && !rows.IsEmpty() && geo::ProjectWhole(PolygonShape(rows), *toFilter, &usual) &&
        plane->Holds(GEOSPreparedContainsProperly_r, usual)) {
      inside = rows;
    }
  }

  HRESULT Matches(std::string_view stored, bool* matches) {
    Envelope box;
    RETURN_IF_FAILED(StoredEnvelope(stored, &box));
    if (toFilter) {
      *matches = inside.Contains(box);
      if (*matches || box.IsEmpty()) return S_OK;
      RETURN_IF_FAILED(ReadStored(stored, reference, &row));
      if (!geo::ProjectWhole(row, *toFilter, &row)) RETURN_IF_FAILED(toFilter->Apply(&row));
      box = row.Bounds();
    }
    const std::optional<bool> decided = plane->Decide(box);
    if (!decided && !toFilter) RETURN_IF_FAILED(ReadStored(stored, reference, &row));
    *matches = decided ? *decided : plane->Relates(row);
    return S_OK;
  }

  ComPtr<ISpatialReference> reference;
  SpatialRelation relation;
  std::optional<PlaneTest> plane;
  Envelope bounds;
  // Set when the rows are brought to the filter; those in `inside` match without that.
  std::shared_ptr<const Projector> toFilter;
  Envelope inside;
  Shape row;
};

SpatialTest::SpatialTest(const Shape& filter, SpatialRelation relation, const Envelope& rows)
    : m_state(std::make_unique<State>(filter, relation, rows)) {}
SpatialTest::SpatialTest(SpatialTest&&) noexcept = default;
SpatialTest& SpatialTest::operator=(SpatialTest&&) noexcept = default;
SpatialTest::~SpatialTest() = default;

const Envelope& SpatialTest::Bounds() const { return m_state->bounds; }

HRESULT SpatialTest::Matches(std::string_view stored, bool* matches) noexcept {
  if (!matches) return E_POINTER;
  *matches = false;
  if (stored.empty()) return S_OK;
  return Guarded([&] { return m_state->Matches(stored, matches); });
}

}  // namespace kelvo
