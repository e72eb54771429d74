// The steps of a divide, for programs in the process.

#include "geodatabase/controllers.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "module/com_object.h"
#include "module/object_map.h"
#include "networks/windows.h"
#include "parcelfabric/interfaces.h"

namespace orvane::parcelfabric {
namespace {

// Sets how finely a polygon is densified before it is cut: a length of 400 with 5 vertices gives
// Densify a step of 400 / (10 * 5) = 8.
constexpr double kDensity = 10;

// Empty for a row that is passed over.
Shape ChosenPolygon(IRow* row, size_t position, const PolygonsToDivide& what) {
  Shape polygon = ShapeIn(row);
  // With one outer ring there is nothing to choose, and an index given for that row is not read.
  // Without part indexes, a polygon of several rings is passed on whole.
  if (polygon.OuterRingCount() > 1 && !what.partIndexes.empty()) {
    // The index is looked up by row, so the list must reach to the last row that has several outer
    // rings.
    if (position >= what.partIndexes.size()) Fail(E_INVALIDARG, "A polygon lacks its part index.");
    polygon = polygon.PolygonOf(what.partIndexes[position]);
  }
  if (what.reference) Project(&polygon, what.reference);
  return polygon;
}

// None where a line does not cross the polygon in one stretch.
std::optional<DividedPolygon> DividePolygon(const Shape& polygon, const PolygonsToDivide& what) {
  if (!what.computeLines) return DividedPolygon{{}, polygon};
  // Only the copy that is cut gets the extra vertices; the result holds the polygon as it came in.
  Shape dense = polygon;
  if (what.densify && !polygon.HasArcs())
    Densify(&dense, Length(polygon) / (kDensity * static_cast<double>(polygon.VertexCount())), 0);
  std::optional<parcels::Division> division = parcels::ComputeDivideLines(dense, what.values);
  return division ? std::optional(DividedPolygon{std::move(*division), polygon}) : std::nullopt;
}

constexpr ClassIdentity kClass = {kEditingServerFunctionsClassId, "EditingServerFunctions"};

// Checks the arguments and hands the work to the functions of the parcels namespace. The methods
// are noexcept, so the work runs in Guarded, which gives a thrown error back as a result code.
// There are no fields: what a step needs comes in with each call.
class EditingServerFunctions final : public ComObject<IEditingServerFunctions> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kClass; }

  HRESULT CalculateDivideLinesForPolygons(ITable* parcels, const PolygonsToDivide& what, IMap* map,
                                          bool* missedCrossing,
                                          std::vector<DividedPolygon>* results) noexcept override {
    if (!parcels) return E_INVALIDARG;
    if (!missedCrossing || !results) return E_POINTER;
    *missedCrossing = false;
    results->clear();
    return Guarded([&] {
      // Copied, since `what` is const and the map's reference has to replace the one in it.
      PolygonsToDivide chosen = what;
      if (map) chosen.reference = map->GetSpatialReference();
      std::vector<Shape> polygons;
      // The number of polygons so far is the position of the row in partIndexes, so empty ones
      // stay in the list until the reading is done.
      ForEachRow(parcels, {.ids = chosen.objectIds},
                 [&](IRow* row) { polygons.push_back(ChosenPolygon(row, polygons.size(), chosen)); });
      std::erase_if(polygons, &Shape::IsEmpty);
      std::vector<DividedPolygon> divided;
      for (const Shape& polygon : polygons) {
        std::optional<DividedPolygon> result = DividePolygon(polygon, chosen);
        *missedCrossing = !result;
        if (!result) break;
        divided.push_back(std::move(*result));
      }
      *results = std::move(divided);
      // S_FALSE for a missed crossing still hands over the polygons divided before it.
      return results->empty() || *missedCrossing ? S_FALSE : S_OK;
    });
  }

  HRESULT AddParcelsFromGeometries(IParcelFabric* fabric, IFeatureClass* parcelClass, std::span<const Shape> polygons,
                                   const Guid& record, IRow* parent,
                                   std::vector<ComPtr<IRow>>* newParcels) noexcept override {
    if (!fabric || !parcelClass) return E_INVALIDARG;
    if (!newParcels) return E_POINTER;
    // The list is replaced only once the parcels are made; after an error the caller's is as it
    // was.
    return Guarded([&] { *newParcels = parcels::AddParcelsFromGeometries(parcelClass, polygons, record, parent); });
  }

  HRESULT AddParcelLinesAndPoints(const Shape& lines, IParcelFabric* fabric, const Guid& record, IRow* parent,
                                  double direction, double referenceAngle) noexcept override {
    if (!fabric || !parent) return E_INVALIDARG;
    return EditInProcess(fabric, [&](const parcels::Ledger& ledger) {
      parcels::AddParcelLinesAndPoints(ledger, lines, record, parent, direction, referenceAngle);
    });
  }

  HRESULT RetireParcelFeature(IRow* parcel, const Guid& record) noexcept override {
    if (!parcel) return E_INVALIDARG;
    return Guarded([&] { parcels::RetireParcelFeature(parcel, record); });
  }

  HRESULT RetireAndCopyParcelFeature(IRow* parcel, const Guid& record, IRow** copy) noexcept override {
    if (!parcel) return E_INVALIDARG;
    if (!copy) return E_POINTER;
    // CopyTo gives the caller a reference of his own, which he has to release.
    return Guarded([&] { return parcels::RetireAndCopyParcelFeature(parcel, record).CopyTo(copy); });
  }

  HRESULT UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> newParcels, IRow* extraParcel,
                     const parcels::DivideValues& values, int32_t partAreaUnit) noexcept override {
    if (!parent) return E_INVALIDARG;
    return Guarded([&] {
      std::vector<ComPtr<IRow>> parts(newParcels.begin(), newParcels.end());
      // The extra parcel goes last into the same list, so it takes part in the sharing out like
      // the others.
      if (extraParcel) parts.emplace_back(extraParcel);
      parcels::UpdateArea(parent, parts, values, partAreaUnit);
    });
  }
};

constexpr ObjectMapEntry kEditingClasses[] = {EntryOf<EditingServerFunctions>(kClass)};
const ObjectMapRegistration kEditingRegistration(kEditingClasses);

}  // namespace

HRESULT EditInProcess(IParcelFabric* fabric, const Work<void(const parcels::Ledger&)>& work) noexcept {
  // Guarded stands outermost, so that an exception passes through AllOrNothing as an exception,
  // and not as a normal return, before it becomes a result code. The fabric must not be null here;
  // the caller checks it.
  return Guarded([&] { AllOrNothing(fabric->GetWorkspace(), [&] { parcels::Edit(fabric, work); }); });
}

}  // namespace orvane::parcelfabric
