/*
 * Divides a parcel of a fabric into parts, and offers single steps of that work to callers that
 * hold rows. Divide has lines and pieces computed before it changes a row, then retires the
 * parent, stores the pieces as parcels, adds lines and points, and shares out the stated area. The
 * retired parent goes on serving as the source of floor, shape and stated area. The begin callback
 * is told of each step ahead of its work, so a failure can be tied to the step under way.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/snapping.h"
#include "networks/parcel_division.h"
#include "networks/parcels/boundaries.h"
#include "networks/parcels/measures.h"

namespace kelvo::parcels {
namespace {

constexpr FieldType kTypesNotCopied[] = {FieldType::Blob, FieldType::Raster};

std::optional<Feature> FindParent(const Ledger& ledger, const ParcelReference& named) {
  for (const FabricClass* polygons : ledger.Classes({ClassRole::ParcelPolygons})) {
    if (!EqualNoCase(polygons->table->Name(), named.layer)) continue;
    const Features found = ledger.FindPresent(*polygons, {&named.id, 1});
    if (!found.empty()) return found.front();
  }
  return std::nullopt;
}

DivideValues ValuesOf(const Ledger& ledger, const DivideParams& how) {
  DivideValues values{.method = how.divideOption,
                      .count = how.divideNumberOfParts,
                      .leftSide = how.divideLeftSide,
                      .distributeRemainder = how.divideDistributeRemainder};
  // Parts of one area that share the rest among them are proportional ones.
  if (values.method == DivideMethod::EqualArea && values.distributeRemainder)
    values.method = DivideMethod::ProportionalArea;
  // The method is settled before the size is converted, since the factor depends on it: squared
  // for an area, plain for a width. With a foot of 0.3048 metres, a width of 50 becomes 15.24 and
  // an area of 1000 about 92.9. Proportional parts do not use the size.
  const Unit unit = ledger.Reference()->LinearUnit();
  values.size = how.dividePartAreaOrWidth * (values.method == DivideMethod::EqualArea ? SquareOf(unit) : unit).factor;
  values.angle = BearingToAngle(how.divideLineBearing);
  return values;
}

// A class that need not belong to a fabric. E_UNEXPECTED when it lacks one of the columns.
FabricClass ParcelClass(ITable* table, std::initializer_list<std::string_view> columns) {
  const TableInfoPtr info = table->Info();
  for (const std::string_view column : columns) {
    if (info->fields.Find(column) < 0) Fail(E_UNEXPECTED, Format("'%s' lacks the field '%s'.", info->name, column));
  }
  return {table, ClassRole::ParcelPolygons};
}

ComPtr<ITable> TableOf(IRow* row) {
  const ComPtr<ITable> table = row->GetTable();
  if (!table) Fail(E_FAIL, "The row belongs to no table.");
  return table;
}

void CopyFloor(IRow* parent, const Feature& to) {
  // The parent may be null or lack the field, and an empty floor is no integer; in those cases the
  // new row is left alone.
  const auto has = [](IRow* row) { return row && row->GetFields().Find(kFloorOrder) >= 0; };
  if (!has(parent) || !has(to.row)) return;
  if (const Variant floor = ValueIn(parent, kFloorOrder); floor.IsInteger()) to.Put(kFloorOrder, floor);
}

// Snapped first: a line that ends a hair outside a slanting boundary would else lose far more than that hair.
std::vector<Shape> PiecesIn(const Shape& parcel, const Shape& lines) {
  const std::vector<Shape> snapped = SnapTogether(std::array{&parcel, &lines});
  std::vector<Shape> pieces;
  // Each part is cut by itself. A line across a parcel with a notch may leave two pieces with a
  // gap between them, and a line outside leaves none.
  for (size_t line = 0; line < snapped[1].PartCount(); ++line) {
    const Shape inside = Intersect(snapped[1].PartAt(line), snapped[0], kLineDimension);
    for (size_t part = 0; part < inside.PartCount(); ++part) pieces.push_back(inside.PartAt(part));
  }
  return pieces;
}

struct StatedArea {
  double area = 0;
  int32_t unit = 0;
};

// In square metres, as the parts were cut: on the map, and in degrees on the globe.
double AreaAsDivided(const Shape& polygon) {
  if (!polygon.reference || polygon.reference->Kind() == ReferenceKind::Geographic) return AreaInSquareMetres(polygon);
  return Area(polygon) * SquareOf(polygon.reference->LinearUnit()).factor;
}

// The one that is least like a part. The stated rest would be no guide: stated and measured areas may differ by more.
size_t FindRemainder(const Features& parcels, double partArea) {
  // With parts of 500 and areas of 500, 500 and 320 the differences are 0, 0 and 180, so the index
  // is 2. A rest larger than a part is found the same way. The list must not be empty.
  const auto difference = [&](const Feature& parcel) { return std::abs(AreaAsDivided(parcel.shape) - partArea); };
  return std::ranges::max_element(parcels, {}, difference) - parcels.begin();
}

std::vector<std::optional<StatedArea>> SharesOf(IRow* parent, const Features& parcels, const DivideValues& values,
                                                int32_t partAreaUnit) {
  std::vector<std::optional<StatedArea>> shares(parcels.size());
  const Variant area = ValueIn(parent, kStatedArea), code = ValueIn(parent, kStatedAreaUnit);
  const bool isKnown = area.IsDouble() && code.IsInteger();
  if (!isKnown || shares.empty() || values.count < 1 || values.method == DivideMethod::EqualWidth) return shares;
  const double whole = area.Number();
  const auto unit = static_cast<int32_t>(code.Integer());
  if (values.method == DivideMethod::ProportionalArea) {
    // A stated 1200 with a count of 3 gives 400 each, in the parent's own unit.
    std::ranges::fill(shares, StatedArea{whole / values.count, unit});
    return shares;
  }
  const std::optional<Unit> partUnit = AreaUnitOf(partAreaUnit);
  if (!partUnit || whole == 0) return shares;
  std::ranges::fill(shares, StatedArea{values.size / partUnit->factor, partAreaUnit});
  if (values.distributeRemainder) return shares;
  // All parcels but one are full parts, and what they leave of the stated area goes to the
  // remainder in the parent's unit. With 0.3 hectares stated and two parts of 1000 square metres,
  // that is 0.3 - 2000 / 10000 = 0.1 hectares. A rest below zero means the parts take more than
  // was stated, so the remainder gets no stated area.
  const double inParts = static_cast<double>(shares.size() - 1) * values.size;
  const double rest = whole - inParts / AreaUnitOf(code).value_or(Unit()).factor;
  shares[FindRemainder(parcels, values.size)] = rest < 0 ? std::nullopt : std::optional(StatedArea{rest, unit});
  return shares;
}

}  // namespace

void Divide(const Ledger& ledger, const DivideParams& how, const Work<void(DivideStep)>& begin) {
  const std::optional<Feature> parent = FindParent(ledger, how.divideParcel);
  // A parcel that is not found ends the call quietly, before any step begins.
  if (!parent) return;
  if (!IsCurrent(*parent)) FailRequest(E_INVALIDARG, "The parcel %s is retired.", how.divideParcel.id);
  if (!IsParcel(*parent)) FailRequest(E_INVALIDARG, "%s is a seed.", how.divideParcel.id);
  const DivideValues values = ValuesOf(ledger, how);

  begin(DivideStep::CalculateLines);
  const std::optional<Division> division = ComputeDivideLines(parent->shape, values);
  if (!division || division->pieces.empty()) {
    // The step moves on first, so the failure falls under AddParcels and not under CalculateLines.
    begin(DivideStep::AddParcels);
    FailRequest(E_INVALIDARG, division ? "These values do not divide the parcel."
                                       : "A dividing line would not cross the parcel in one stretch.");
  }
  begin(DivideStep::RetireParcel);
  ledger.CheckRecord(how.record, true);

  if (how.divideAssociatedLines) {
    begin(DivideStep::SplitLines);
    SplitLines(ledger, {how.divideParcel}, division->lines, how.record);
    // Announced again because SplitLines had its own step in between. The lines are split before
    // this function retires the parent.
    begin(DivideStep::RetireParcel);
  }
  Retire(*parent, how.record);
  begin(DivideStep::AddParcels);
  const std::vector<ComPtr<IRow>> parts =
      AddParcelsFromGeometries(parent->of->table, division->pieces, how.record, parent->row);
  begin(DivideStep::AddLinesAndPoints);
  AddParcelLinesAndPoints(ledger, division->lines, how.record, parent->row, how.divideCogoLineBearing, values.angle);
  begin(DivideStep::UpdateArea);
  UpdateArea(parent->row, parts, values, how.defaultAreaUnit);
}

std::vector<ComPtr<IRow>> AddParcelsFromGeometries(ITable* parcelClass, std::span<const Shape> polygons,
                                                   const Guid& record, IRow* parent) {
  const FabricClass of = ParcelClass(parcelClass, {kCreatedByRecord, kIsSeed});
  std::vector<ComPtr<IRow>> parcels;
  for (const Shape& polygon : polygons) {
    const Feature parcel = Draft(of, polygon, record);
    CopyFloor(parent, parcel);
    parcel.Store();
    parcels.push_back(parcel.row);
  }
  return parcels;
}

void AddParcelLinesAndPoints(const Ledger& ledger, const Shape& lines, const Guid& record, IRow* parent,
                             double direction, double referenceAngle) {
  if (lines.type != GeometryType::Polyline) FailRequest(E_INVALIDARG, "The lines of a parcel are a polyline.");
  const FabricClass* polygons = ledger.ClassOf(TableOf(parent));
  const FabricClass* of = polygons ? ledger.Partner(*polygons) : nullptr;
  Shape parcel = ShapeIn(parent), drawn = lines;
  // Without a record, a partner class for the lines or a shape of the parent there is nothing to
  // draw, and the call ends without an error.
  if (record == kNullGuid || !of || parcel.IsEmpty()) return;
  for (Shape* shape : {&parcel, &drawn}) {
    Project(shape, ledger.Reference());
    if (shape->IsEmpty()) FailRequest(E_INVALIDARG, "A shape has no place in the fabric.");
  }
  Features made;
  for (Shape& piece : PiecesIn(parcel, drawn)) {
    // A negative cosine means more than 90 degrees off the reference. A piece at 200 degrees
    // against a reference of 10 is 190 off and is reversed to 20, so that the lines agree with the
    // one direction written to them.
    if (std::cos(Angle(piece) - referenceAngle) < 0) piece.Reverse();
    const Feature& line = made.emplace_back(Draft(*of, std::move(piece), record));
    CopyFloor(parent, line);
    if (!std::isnan(direction)) line.Put(kDirection, direction);
    line.Store();
  }
  EnsurePoints(ledger, EndsOf(made), record);
}

void RetireParcelFeature(IRow* parcel, const Guid& record) {
  if (record == kNullGuid) FailRequest(E_INVALIDARG, "A record is needed.");
  const FabricClass of = ParcelClass(TableOf(parcel), {kRetiredByRecord});
  Retire({&of, parcel}, record);
}

ComPtr<IRow> RetireAndCopyParcelFeature(IRow* parcel, const Guid& record) {
  if (record == kNullGuid) FailRequest(E_INVALIDARG, "A record is needed.");
  const FabricClass of =
      ParcelClass(TableOf(parcel), {kCreatedByRecord, kRetiredByRecord, kIsSeed, kStatedArea, kStatedAreaUnit,
                                    kCalculatedArea, kMiscloseRatio, kMiscloseDistance});
  // The copy is drafted before Retire marks the former row, so it does not take over that
  // retirement.
  const Feature former{&of, parcel, ShapeIn(parcel)}, copy = Draft(of, former.shape, record, {&former});
  copy.Put(kIsSeed, former[kIsSeed]);
  for (const Field& field : copy.row->GetFields()) {
    if (std::ranges::count(kTypesNotCopied, field.type) > 0) copy.Put(field.name, nullptr);
  }
  copy.Store();
  Retire(former, record);
  return copy.row;
}

void UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> parcels, const DivideValues& values, int32_t partAreaUnit) {
  // The parent's table stands for the parcels too, so they have to be rows of the same class.
  const FabricClass of = ParcelClass(TableOf(parent), {kStatedArea, kStatedAreaUnit, kCalculatedArea});
  Features parts;
  for (IRow* parcel : parcels) {
    if (!parcel) Fail(E_UNEXPECTED, "One of the new parcels is missing.");
    parts.push_back({&of, parcel, ShapeIn(parcel)});
  }
  const std::vector<std::optional<StatedArea>> shares = SharesOf(parent, parts, values, partAreaUnit);
  for (size_t i = 0; i < parts.size(); ++i) {
    // Area and unit are written or cleared together, so that neither is left beside a value it
    // does not belong to. The calculated area is put either way.
    parts[i].Put(kStatedArea, shares[i] ? Variant(shares[i]->area) : Variant::Null());
    parts[i].Put(kStatedAreaUnit, shares[i] ? Variant(shares[i]->unit) : Variant::Null());
    PutCalculatedArea(parts[i]);
    parts[i].Store();
  }
}

}  // namespace kelvo::parcels
