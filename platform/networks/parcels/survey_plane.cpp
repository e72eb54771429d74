#include "networks/parcels/survey_plane.h"

namespace kelvo::parcels {
namespace {

Vertex Projected(const Projector& projector, const Vertex& place) {
  Shape point = PointShape({place.x, place.y});
  ThrowIfFailed(projector.Apply(&point));
  if (point.IsEmpty()) Fail(E_FAIL, "A point of the fabric has no place on the globe.");
  return point.VertexAt(0);
}

}  // namespace

ComPtr<ISpatialReference> LocalPlaneAt(const Vertex& place, ISpatialReference* reference) {
  ComPtr<ISpatialReference> globe, local;
  std::shared_ptr<const Projector> there;
  ThrowIfFailed(FindReference(kWgs84, 0, globe.Out()));
  ThrowIfFailed(Projector::Create(reference, globe, &there));
  const Vertex onGlobe = Projected(*there, place);
  ThrowIfFailed(LocalReference(onGlobe.x, onGlobe.y, local.Out()));
  return local;
}

SurveyPlane::SurveyPlane(ISpatialReference* reference, const Envelope& box)
    : m_metresOfUnit(reference->LinearUnit().factor), m_middle(box.Center()) {
  if (reference->Kind() != ReferenceKind::Geographic) return;
  const ComPtr<ISpatialReference> local = LocalPlaneAt(m_middle, reference);
  ThrowIfFailed(Projector::Create(reference, local, &m_there));
  ThrowIfFailed(Projector::Create(local, reference, &m_back));
}

Vertex SurveyPlane::ToPlane(const Vertex& place) const {
  if (m_there) return Projected(*m_there, place);
  return {(place.x - m_middle.x) * m_metresOfUnit, (place.y - m_middle.y) * m_metresOfUnit};
}

Vertex SurveyPlane::FromPlane(const Vertex& place) const {
  if (m_back) return Projected(*m_back, place);
  return {m_middle.x + place.x / m_metresOfUnit, m_middle.y + place.y / m_metresOfUnit};
}

// As a difference, since a projection there and back is off by a good part of the tolerance.
Vertex SurveyPlane::Moved(const Vertex& place, const Vertex& inPlane) const {
  const Vertex from = FromPlane(ToPlane(place)), to = FromPlane(inPlane);
  return {place.x + (to.x - from.x), place.y + (to.y - from.y)};
}

}  // namespace kelvo::parcels
