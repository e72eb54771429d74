#include "geometry/detail/geos.h"
#include "geometry/overlay.h"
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

}  // namespace

struct SpatialTest::State {
  // What the boxes alone can tell.
  std::optional<bool> Decide(const Envelope& box) const {
    if (!bounds.Intersects(box)) return false;
    if (relation == SpatialRelation::EnvelopeIntersects) return true;
    if (relation == SpatialRelation::Intersects && isRectangle && bounds.Contains(box)) return true;
    if (relation == SpatialRelation::Contains && !bounds.Contains(box)) return false;
    if (relation == SpatialRelation::Within && !box.Contains(bounds)) return false;
    return std::nullopt;
  }

  // Most windows are decided by boxes, so the filter waits for the first row that needs it.
  void Prepare() {
    for (const auto& [code, function] : kPredicates) {
      if (code == relation) predicate = function;
    }
    if (!predicate) throw HResultError(E_INVALIDARG, "The spatial relation is unknown.");
    geometry = geo::Mended(geo::ToGeos(filter), true);
    prepared = geo::Prepare(geometry);
  }

  bool Relates() {
    if (!prepared) Prepare();
    geo::Geom other = geo::ToGeos(row);
    const char answer = predicate(geo::Geos(), prepared.get(), other.get());
    if (answer != 2) return answer == 1;
    // Stored shapes need not be valid, and one that is not must not end the query.
    return geo::IsTrue(predicate(geo::Geos(), prepared.get(), geo::Mended(std::move(other), true).get()));
  }

  Shape filter;
  SpatialRelation relation;
  Envelope bounds = filter.Bounds();
  bool isRectangle = IsRectangle(filter, bounds);
  Predicate predicate = nullptr;
  geo::Geom geometry;
  geo::Prepared prepared;
  Shape row;
};

SpatialTest::SpatialTest(const Shape& filter, SpatialRelation relation) : m_state(new State{filter, relation}) {}
SpatialTest::SpatialTest(SpatialTest&&) noexcept = default;
SpatialTest& SpatialTest::operator=(SpatialTest&&) noexcept = default;
SpatialTest::~SpatialTest() = default;

const Envelope& SpatialTest::Bounds() const { return m_state->bounds; }

HRESULT SpatialTest::Matches(std::string_view stored, bool* matches) noexcept {
  if (!matches) return E_POINTER;
  *matches = false;
  if (stored.empty()) return S_OK;
  return Guarded([&] {
    Envelope box;
    RETURN_IF_FAILED(StoredEnvelope(stored, &box));
    const std::optional<bool> decided = m_state->Decide(box);
    if (!decided) RETURN_IF_FAILED(ReadStored(stored, m_state->filter.reference, &m_state->row));
    *matches = decided ? *decided : m_state->Relates();
    return S_OK;
  });
}

}  // namespace kelvo
