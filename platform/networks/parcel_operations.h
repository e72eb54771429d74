#pragma once

#include <span>
#include <vector>

#include "base/property_set.h"
#include "com/work.h"
#include "networks/parcels.h"

// What can be done with the parcels of a fabric.
//
// A GUID or class name that matches nothing is E_NOT_FOUND, the null GUID E_INVALIDARG. What is replaced is retired by
// the record, and deleted where the record is null. New parcels get the lines and points that they lack; lines and
// points that nothing current needs any more go with their parcels. Where land would come to lie on a parcel of
// another type or floor than it had, the call is refused. Stated areas are added and shared out, never measured anew.
// A subtype below 0 is the default one; overrides may be null. All of these throw HResultError.
namespace kelvo::parcels {

// The rows of a fabric.
class Ledger;

// Runs operations on a fabric: all or nothing. Outside a unit of work they give their results and are undone.
void Edit(IParcelFabric* fabric, const Work<void(const Ledger&)>& work);

// No narrower strip is cut off. Both its sides may be snapped by the XY tolerance, and it would then be lost among its
// neighbours.
inline constexpr double kTolerancesOfNarrowestStrip = 3;

// As an area unit: the one that the sources have in common.
inline constexpr int32_t kCommonAreaUnit = -1;

// Each loop of current lines that lies wholly in the area (null: anywhere) becomes a parcel: its seed, else a new one,
// unless a parcel is there, or has left land behind that nobody has drawn a line round since.
void Build(const Ledger& ledger, const Envelope* area, const Guid& record);
// Build for the loops that hold a seed. Gives their number.
int32_t ReconstructFromSeeds(const Ledger& ledger, const Envelope& area);
// A seed in each loop without a parcel, also on land that was retired.
void CreateSeeds(const Ledger& ledger, const Envelope* area, const Guid& record);
void ShrinkToSeed(const Ledger& ledger, const Parcels& named);

struct Merger {
  Parcels parents;
  Guid record;
  String targetClass;
  // The parent whose values the union takes; null: the largest.
  Guid into;
  int32_t areaUnit = kCommonAreaUnit;
  ComPtr<IPropertySet> overrides;
};
void Merge(const Ledger& ledger, const Merger& how);

inline constexpr int32_t kKeepInside = 0, kKeepOutside = 1, kKeepBoth = 2;
// By the clippers and the polygon together, which follow a side that they miss by a few tolerances. Each connected
// piece that is kept becomes a parcel.
struct Clipping {
  Parcels parents;
  Guid record;
  Parcels clippers;
  std::optional<Shape> polygon;
  int32_t option = kKeepBoth;
  int32_t areaUnit = kCommonAreaUnit;
};
void Clip(const Ledger& ledger, const Clipping& how);

// The parcel's land leaves the sources and joins the target with which it shares the longest boundary.
struct Transfer {
  ParcelReference parcel;
  Parcels sources, targets;
  Guid record;
  int32_t areaUnit = kCommonAreaUnit;
};
void TransferParcel(const Ledger& ledger, const Transfer& how);

// The parents' lines and a seed for each parent, ready for Build.
struct LineCopy {
  Parcels parents;
  Guid record;
  String targetClass;
  int32_t subtype = -1;
  bool retireParents = false, lineAttributes = false, polygonAttributes = false;
  ComPtr<IPropertySet> overrides;
};
void CopyLinesToParcelType(const Ledger& ledger, const LineCopy& how);

// Global ids and records are kept. E_FAIL where the move would delete attachments, composite children or pairs, or lose
// a value for which the target has no column.
void ChangeParcelType(const Ledger& ledger, const Parcels& named, std::string_view targetClass, int32_t subtype);

// `updateField` (empty: none) of copy i is start + i * increment. Needs a record.
struct Duplication {
  Parcels parcels;
  Guid record;
  String targetClass;
  int32_t subtype = -1, count = 1;
  String updateField;
  int32_t start = 1, increment = 1;
  std::vector<FieldMapEntry> fields;
};
void DuplicateParcels(const Ledger& ledger, const Duplication& how);
// With the lines and points that nothing else uses, be it current or retired.
void DeleteParcels(const Ledger& ledger, const Parcels& named);

// Of just these parcels, lines, points or connections.
void AssignFeaturesToRecord(const Ledger& ledger, const Parcels& named, const Guid& record, bool retired);
void ReassignFeaturesToRecord(const Ledger& ledger, const Guid& source, const Guid& target, bool deleteSource);
// Retires them by the record, or makes them current again; a parcel takes its lines and points along. What is so
// already stays as it is. E_INVALIDARG where another parcel has its land by now.
void UpdateParcelHistory(const Ledger& ledger, const Parcels& named, bool historic, const Guid& record);

// The first finds bad measurements, the second holds the fixed points.
inline constexpr int32_t kFreeAdjustment = 0, kWeightedAdjustment = 1;
// Adjusts the directions and distances of these parcels, lines and connections (none: of all), and replaces the rows of
// the adjustment classes. `convergence` is in metres.
void AnalyzeByLeastSquares(const Ledger& ledger, const Parcels& named, int32_t type, double convergence);
// Moves the points whose vectors are longer than `movement` metres. What lay on a line lies on it afterwards.
void ApplyLeastSquares(const Ledger& ledger, double movement, bool updateAttributes);

struct PointMerger {
  std::vector<Guid> points;
  // That which they become (null: the first), and the point at whose place (null: its own).
  Guid preserve, location;
  ComPtr<IPropertySet> overrides;
  // Those that lose their length. Whatever else would collapse or be corrupted fails all but a preview.
  bool removeLines = false;
  bool preview = false;
};
struct ChangedShape {
  ComPtr<ITable> table;
  int64_t objectId = -1;
  Shape shape;
};
struct MergedPoints {
  std::vector<ChangedShape> shapes;  // of the rows that stay
  bool collapsed = false;            // something loses its extent
  bool corrupted = false;            // a ring crosses itself
};
MergedPoints MergeParcelPoints(const Ledger& ledger, const PointMerger& how);

// LabelPosition 1 left, 2 right: the side on which the parcel lies; of two, the one named first.
void SetParcelLineLabelPositions(const Ledger& ledger, const Parcels& named);
// The current lines of the parcels are replaced by their pieces between the cutters.
void SplitLines(const Ledger& ledger, const Parcels& named, const Shape& cutters, const Guid& record);

}  // namespace kelvo::parcels
