#pragma once

#include "com/work.h"
#include "networks/parcel_operations.h"

// Dividing a parcel by parallel straight lines.
namespace kelvo::parcels {

enum class DivideMethod : int32_t {
  // So many parts of one area.
  ProportionalArea,
  // So many parts of the given area, as far as the land goes, and the rest.
  EqualArea,
  // So many strips of the given width, as far as the land goes, and the rest.
  EqualWidth,
};

struct DivideValues {
  DivideMethod method = DivideMethod::ProportionalArea;
  int32_t count = 0;
  double size = 0;   // square metres or metres
  double angle = 0;  // of the lines: radians, counter-clockwise from east
  // The first part lies on the left of that direction.
  bool leftSide = false;
  // A rest that is no wider than a strip joins the last one.
  bool distributeRemainder = false;
};

// In the polygon's reference, and empty where nothing is to be cut.
struct Division {
  // A polyline with a part for each line, in the order of cutting. They run in the direction of the angle and end on
  // the boundary.
  Shape lines;
  // One more than lines: the rest comes last. They add up to the polygon.
  std::vector<Shape> pieces;
  double remainingArea = kNoOrdinate;  // of the last piece, in square metres
};

// Of a polygon of one area, which may have holes. None when a line would not cross it in one stretch: a part would then
// consist of several areas.
std::optional<Division> ComputeDivideLines(const Shape& polygon, const DivideValues& values);

struct DivideParams {
  ParcelReference divideParcel;
  Guid record;
  DivideMethod divideOption = DivideMethod::ProportionalArea;
  int32_t divideNumberOfParts = -1;
  // In the unit of the fabric's coordinates, or its square; in metres where that is degrees.
  double dividePartAreaOrWidth = 0;
  // Degrees clockwise from north: the first places the lines, the second is written as their surveyed direction.
  double divideLineBearing = 0, divideCogoLineBearing = kNoOrdinate;
  bool divideLeftSide = false, divideDistributeRemainder = false;
  // The parcel's own lines are split where the new ones meet them.
  bool divideAssociatedLines = false;
  int32_t defaultAreaUnit = kCommonAreaUnit;
};

enum class DivideStep { CalculateLines, SplitLines, RetireParcel, AddParcels, AddLinesAndPoints, UpdateArea };

// Retires the parcel by the record, which creates its parts with their lines, points and stated areas. For a parcel
// that the fabric does not have nothing happens. Whatever speaks against the division is found before the first write.
// `begin` is told of each step.
void Divide(const Ledger& ledger, const DivideParams& how, const Work<void(DivideStep)>& begin);

// The steps that write, one by one, for rows that a caller holds.

// A parcel for each polygon, in their order. Of the parent, which may be null, they take only the floor.
std::vector<ComPtr<IRow>> AddParcelsFromGeometries(ITable* parcelClass, std::span<const Shape> polygons,
                                                   const Guid& record, IRow* parent);
// Makes a line of the parent's type from each piece of `lines` that lies in the parent, and the points at their ends.
// `direction` is written as surveyed; lines are turned to run along `referenceAngle`; either may be NaN. Without a
// record, or a class for the lines, nothing is written.
void AddParcelLinesAndPoints(const Ledger& ledger, const Shape& lines, const Guid& record, IRow* parent,
                             double direction, double referenceAngle);
void RetireParcelFeature(IRow* parcel, const Guid& record);
// The same, and the record creates a copy without areas, misclose and blobs.
ComPtr<IRow> RetireAndCopyParcelFeature(IRow* parcel, const Guid& record);
// Shares out the parent's stated area, which is a legal value and never measured anew: evenly, or so that each part has
// the area that was asked for, in `partAreaUnit`, and one parcel the rest. Strips get none, and neither does anybody
// where the parent has none or that unit is unknown. All get their calculated area.
void UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> parcels, const DivideValues& values, int32_t partAreaUnit);

}  // namespace kelvo::parcels
