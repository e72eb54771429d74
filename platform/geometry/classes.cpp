/*
 * Registers the geometry classes and the spatial reference, pairing each class id with a function
 * that makes an instance.
 */
#include "com/class_table.h"
#include "geometry/detail/creation.h"
#include "geometry/geometry.h"

namespace kelvo {
namespace {

// A creation function receives only the interface id and the output pointer, so the geometry type
// is a template argument and each type gets a function of its own.
template <GeometryType kType>
HRESULT CreateEmpty(const Guid& iid, void** object) {
  return geo::CreateEmptyGeometry(kType, iid, object);
}

// Line creates an empty Polyline too, and the general Geometry entry passes None as its type.
constexpr ClassInfo kClasses[] = {
    {kPointClassId, "Point", nullptr, nullptr, true, CreateEmpty<GeometryType::Point>},
    {kMultipointClassId, "Multipoint", nullptr, nullptr, true, CreateEmpty<GeometryType::Multipoint>},
    {kPolylineClassId, "Polyline", nullptr, nullptr, true, CreateEmpty<GeometryType::Polyline>},
    {kLineClassId, "Line", nullptr, nullptr, true, CreateEmpty<GeometryType::Polyline>},
    {kPolygonClassId, "Polygon", nullptr, nullptr, true, CreateEmpty<GeometryType::Polygon>},
    {kMultiPatchClassId, "MultiPatch", nullptr, nullptr, true, CreateEmpty<GeometryType::MultiPatch>},
    {kGeometryBagClassId, "GeometryBag", nullptr, nullptr, true, CreateEmpty<GeometryType::Bag>},
    {kEnvelopeClassId, "Envelope", nullptr, nullptr, true, CreateEmpty<GeometryType::Envelope>},
    {geo::kAnyGeometryClassId, "Geometry", nullptr, "Geometry", true, CreateEmpty<GeometryType::None>},
    {kSpatialReferenceClassId, "SpatialReference", nullptr, "SpatialReference", true, geo::CreateReferenceInstance},
};
// Constructed during static initialization; the table is constexpr and so is filled before that.
const ClassRegistration kRegistration(kClasses);

}  // namespace
}  // namespace kelvo
