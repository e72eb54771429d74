#pragma once

#include <memory>

#include "geometry/projection.h"

namespace kelvo::parcels {

// Round a place that is given in degrees, in metres.
ComPtr<ISpatialReference> LocalPlaneAt(const Vertex& place, ISpatialReference* reference);

// The plane in which directions and distances are surveyed, in metres from the middle of a box: that of a projected
// reference, and for degrees the local one of that place.
class SurveyPlane {
 public:
  SurveyPlane(ISpatialReference* reference, const Envelope& box);

  // Of a surveyed distance.
  double MetresOfUnit() const { return m_metresOfUnit; }
  Vertex ToPlane(const Vertex& place) const;
  // Where a place of the reference lies after it was moved in the plane.
  Vertex Moved(const Vertex& place, const Vertex& inPlane) const;

 private:
  Vertex FromPlane(const Vertex& place) const;

  double m_metresOfUnit;
  Vertex m_middle;
  std::shared_ptr<const Projector> m_there, m_back;
};

}  // namespace kelvo::parcels
