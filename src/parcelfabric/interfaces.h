#pragma once

#include "com/work.h"
#include "map/map.h"
#include "module/platform.h"
#include "networks/parcel_division.h"

// Dividing parcels, for callers in the same process. All of it writes in the caller's edit. A missing object is
// E_INVALIDARG, a missing out value E_POINTER.
namespace orvane::parcelfabric {

inline constexpr Guid kParcelFabricServerClassId = "4CA2E744-B796-4F49-B3DA-A13D03A6EF2D"_guid;
inline constexpr Guid kEditingServerFunctionsClassId = "A32E4D1B-0F91-4C1A-8038-6BAE27DD16AB"_guid;

// Only marks the server.
struct IParcelFabricServer : IUnknown {
  static constexpr Guid kIids[] = {"9FD4FDB7-EA01-437F-950B-D7DFFE1A4870"_guid};
};

struct IParcelServerFunctions : IUnknown {
  static constexpr Guid kIids[] = {"6BA1FFEA-374F-4DF0-99B7-1424AB614247"_guid};

  // The arguments are those of DivideParams; `option` is a parcels::DivideMethod, and any other number divides by
  // width. There is no map here that knows layer ids, so `layerIsClassName` must be true.
  virtual HRESULT DivideParcel(IParcelFabric* fabric, const ParcelReference& parcel, const Guid& record, int32_t option,
                               int32_t numberOfParts, double partAreaOrWidth, double cogoLineBearing,
                               double lineBearing, bool leftSide, int32_t defaultAreaUnit, bool distributeRemainder,
                               bool divideAssociatedLines, bool layerIsClassName) noexcept = 0;
};

struct PolygonsToDivide {
  IdSet objectIds;
  // For the rows in ascending order: where one has several areas, the outer ring of that to divide. Without any, such
  // a polygon is refused.
  std::vector<int32_t> partIndexes;
  // False: the polygons are only read.
  bool computeLines = true;
  parcels::DivideValues values;
  // A polygon without arcs gets ten times its vertices first.
  bool densify = false;
  // In which they are divided and given out; null for the table's.
  ComPtr<ISpatialReference> reference;
};

struct DividedPolygon : parcels::Division {
  Shape polygon;
};

// The steps of a divide, one by one. The functions of the same names in networks/parcel_division.h tell what they do.
struct IEditingServerFunctions : IUnknown {
  static constexpr Guid kIids[] = {"35E987F6-F9E4-465D-B2A9-F032278CF021"_guid};

  // A result for each row that has a polygon. S_FALSE when there is none, and when a line does not cross its polygon in
  // one stretch: that ends the list. The reference of a map, where one is given, stands in place of the one in `what`.
  virtual HRESULT CalculateDivideLinesForPolygons(ITable* parcels, const PolygonsToDivide& what, IMap* map,
                                                  bool* missedCrossing,
                                                  std::vector<DividedPolygon>* results) noexcept = 0;
  virtual HRESULT AddParcelsFromGeometries(IParcelFabric* fabric, IFeatureClass* parcelClass,
                                           std::span<const Shape> polygons, const Guid& record, IRow* parent,
                                           std::vector<ComPtr<IRow>>* newParcels) noexcept = 0;
  virtual HRESULT AddParcelLinesAndPoints(const Shape& lines, IParcelFabric* fabric, const Guid& record, IRow* parent,
                                          double direction, double referenceAngle) noexcept = 0;
  virtual HRESULT RetireParcelFeature(IRow* parcel, const Guid& record) noexcept = 0;
  virtual HRESULT RetireAndCopyParcelFeature(IRow* parcel, const Guid& record, IRow** copy) noexcept = 0;
  // `extraParcel` may be null.
  virtual HRESULT UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> newParcels, IRow* extraParcel,
                             const parcels::DivideValues& values, int32_t partAreaUnit) noexcept = 0;
};

// Work on a fabric for such a caller: in his edit, and where he has none, in one of its own.
HRESULT EditInProcess(IParcelFabric* fabric, const Work<void(const parcels::Ledger&)>& work) noexcept;

}  // namespace orvane::parcelfabric
