/*
 * Converts between the coordinates of a spatial reference and a plane in metres. For a geographic
 * reference it goes through a pair of projectors to and from a local reference; otherwise it
 * shifts to the middle of the box and scales by the unit.
 */
#include "networks/parcels/survey_plane.h"

namespace kelvo::parcels {
namespace {

Vertex Projected(const Projector& projector, const Vertex& place) {
  Shape point = PointShape({place.x, place.y});
  if (!projector.Apply(&point)) Fail(E_FAIL, "A point of the fabric has no place on the globe.");
  return point.VertexAt(0);
}

}  // namespace

ComPtr<ISpatialReference> LocalPlaneAt(const Vertex& place, ISpatialReference* reference) {
  const Vertex onGlobe = Projected(*Projector::Create(reference, FindReference(kWgs84)), place);
  return LocalReference(onGlobe.x, onGlobe.y);
}

SurveyPlane::SurveyPlane(ISpatialReference* reference, const Envelope& box)
    : m_metresOfUnit(reference->LinearUnit().factor), m_middle(box.Center()) {
  // Without projectors the conversions fall back on shift and scale.
  if (reference->Kind() != ReferenceKind::Geographic) return;
  const ComPtr<ISpatialReference> local = LocalPlaneAt(m_middle, reference);
  m_there = Projector::Create(reference, local);
  m_back = Projector::Create(local, reference);
}

Vertex SurveyPlane::ToPlane(const Vertex& place) const {
  if (m_there) return Projected(*m_there, place);
  // With feet of 0.3048 m, a place 100 feet east of the middle gets x = 30.48.
  return {(place.x - m_middle.x) * m_metresOfUnit, (place.y - m_middle.y) * m_metresOfUnit};
}

Vertex SurveyPlane::FromPlane(const Vertex& place) const {
  if (m_back) return Projected(*m_back, place);
  return {m_middle.x + place.x / m_metresOfUnit, m_middle.y + place.y / m_metresOfUnit};
}

// As a difference, since a projection there and back is off by a good part of the tolerance.
Vertex SurveyPlane::Moved(const Vertex& place, const Vertex& inPlane) const {
  // Both take the same way back, so the error of the projection largely cancels out, and a place
  // that was not moved keeps its coordinates.
  const Vertex from = FromPlane(ToPlane(place)), to = FromPlane(inPlane);
  return {place.x + (to.x - from.x), place.y + (to.y - from.y)};
}

}  // namespace kelvo::parcels
