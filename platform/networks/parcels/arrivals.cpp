/*
 * Settles what is double or lost after the rows of two sides have come together. ReceiveRows takes
 * arrived rows of one class, has ReceivePoints or ReceiveLines pick those that others already
 * stand for, deletes them and lets TakeOver pass their values on. KeepSides and KeepCorner work
 * the other way and put back lines and points that something current still leans on. KeepSides and
 * BringBackPoints ask the row histories what was there before, so that they do not add what never
 * existed. New rows are made with the null record, with which a piece keeps the creating record of
 * its line.
 */
#include "networks/parcels/arrivals.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <ranges>
#include <set>

#include "base/deadline.h"
#include "geodatabase/row_histories.h"
#include "geometry/measure.h"
#include "networks/parcels/boundaries.h"

namespace kelvo::parcels {
namespace {

// What each of the two says for itself, as for the direction in which it runs.
constexpr std::string_view kOfEachRow[] = {kCreatedByRecord, kRetiredByRecord, kLabelPosition, kFloorOrder};

// A row that is not needed, and the one that says what it alone has said; none where that stands for more or less.
struct Needless {
  Feature feature;
  std::optional<Feature> heir;
};

// A value is taken where the heir has none or just the default of its subtype. With a default of
// 0, a 5 replaces a 0 or an empty value, but a 7 in the heir stays. Measurements are left out
// because they belong to the line that was measured.
void TakeOver(const Feature& from, const Feature& to) {
  const TableInfoPtr info = to.of->table->Info();
  const auto subtype = static_cast<int32_t>(
      info->subtypeField < 0 ? -1 : to[info->fields[info->subtypeField].name].AsInteger().value_or(-1));
  bool hasTaken = false;
  for (int field = 0; field < info->fields.Count(); ++field) {
    const String& name = info->fields[field].name;
    const auto isThis = [&](std::string_view column) { return EqualNoCase(column, name); };
    if (field == info->shape || !info->fields[field].editable || info->IsFilled(field)) continue;
    if (std::ranges::any_of(kOfEachRow, isThis) || std::ranges::any_of(kMeasurements, isThis)) continue;
    const String said = from[name].AsText(), known = to[name].AsText();
    const bool isSet = !known.empty() && known != info->DefaultOf(field, subtype).AsText();
    if (said.empty() || said == known || isSet) continue;
    to.Put(name, from[name]);
    hasTaken = true;
  }
  // An heir that gains nothing is not stored, so it does not count as changed.
  if (hasTaken) to.Store();
}

// Both give those that are not needed.
std::vector<Needless> ReceivePoints(const Ledger& ledger, const Features& arrived) {
  // The points around include the arrived ones, which are already in the table. Hence the test for
  // the point itself, and for those in `gone`: if A and B arrive at one bare corner, A goes in
  // favour of B, and B then finds only A and itself and stays.
  Corners corners(ledger);
  const Features points = ledger.Around(arrived.front().of, BoxesOf(arrived), IsCurrent);
  for (const Feature& point : points) corners.Add(point.shape.VertexAt(0));
  std::vector<Needless> needless;
  std::set<int64_t> gone;
  for (const Feature& point : arrived) {
    for (const size_t i : corners.At(point.shape.VertexAt(0))) {
      if (points[i].Is(point) || gone.contains(points[i].row->Id())) continue;
      if (!RelationshipsOf(ledger, point).empty()) break;
      needless.push_back({point, points[i]});
      gone.insert(point.row->Id());
      break;
    }
  }
  return needless;
}

// Whether the line has a measurement that the other lacks, or has otherwise for the same side.
bool IsMeasuredAnew(const Feature& line, const Feature& other) {
  // The slack is an angle in radians and a share of the length at once. With a tolerance of 0.001
  // and two lines of 100, it is 0.00002: about 0.0011 degrees, or 0.002 in the distance.
  const double length = Length(line.shape), otherLength = Length(other.shape);
  // By which the ends of both may be off.
  const double slack = TolerancesOf(line.shape.reference).xy * (1 / length + 1 / otherLength);
  const auto differs = [&](std::string_view column, const auto& areEqual) {
    const std::optional<double> own = line.Number(column), others = other.Number(column);
    return own && !(others && areEqual(*own, *others));
  };
  return differs(kDirection,
                 [&](double a, double b) {
                   // The remainder by 180 lets a line match one drawn the other way: 10 and 190
                   // degrees differ by 0. Distances are compared below by their ratio to the drawn
                   // length, so that a piece can match the whole line.
                   return std::abs(std::remainder(a - b, 180)) <= slack * 180 / std::numbers::pi;
                 }) ||
         differs(kDistance, [&](double a, double b) { return std::abs(a / length * otherLength / b - 1) <= slack; });
}

// Those that there were. What somebody draws by hand gets its points when it is built.
void BringBackPoints(const Ledger& ledger, const Features& lines) {
  // An end gets a point if it has no current one and the point class once had a row there.
  const std::vector<Vertex> ends = EndsOf(lines);
  PlaceIndex present(ledger.Tolerance());
  for (const Feature& point : PointsAt(ledger, ends, IsCurrent)) present.Add(point.shape.VertexAt(0));
  std::vector<Vertex> bare;
  for (const Vertex& end : ends) {
    const QueryFilter here = InBox(BoxesOf({&end, 1}).front().Widened(ledger.Tolerance()));
    const bool isBare =
        !present.Nearest(end) && !GetRowsThatMet(ledger.Class(ClassRole::ParcelPoints).table, here).IsEmpty();
    if (isBare) bare.push_back(end);
  }
  EnsurePoints(ledger, bare, kNullGuid);
}

// An arrived line goes if others of its floor lie along it and it has no measurement of its own to
// add. Suppose A and B arrive, both from 0 to 100, beside a line from 0 to 60, without
// measurements. A goes because B and the short line cover it. B then no longer counts A, and
// leaves its piece from 60 to 100.
std::vector<Needless> ReceiveLines(const Ledger& ledger, const Features& arrived) {
  const FabricClass& of = *arrived.front().of;
  const LineSet lines(ledger, ledger.Around(&of, BoxesOf(arrived), IsCurrent));
  std::vector<Needless> needless;
  Features kept;
  std::set<int64_t> gone;
  for (const Feature& line : arrived) {
    CheckDeadline();
    Features others;
    for (const Feature* other : lines.Along(line.shape)) {
      const bool counts = !other->Is(line) && !gone.contains(other->row->Id()) && FloorOf(*other) == FloorOf(line);
      if (counts && !IsMeasuredAnew(line, *other)) others.push_back(*other);
    }
    if (others.empty() || !RelationshipsOf(ledger, line).empty()) {
      kept.push_back(line);
      continue;
    }
    Linework known(ledger.Tolerance());
    for (const Feature& other : others) known.Add(other.shape);
    for (Shape& bare : known.Uncovered(line.shape)) {
      kept.push_back(PieceOf(line, std::move(bare), of, kNullGuid));
      kept.back().Store();
    }
    // Only a single line over exactly the same stretch inherits. Values of a line do not hold for
    // one that is longer or shorter.
    const bool isSame = others.size() == 1 && known.Uncovered(line.shape).empty() &&
                        StretchesOff(others.front().shape, line.shape).empty();
    needless.push_back({line, isSame ? std::optional(others.front()) : std::nullopt});
    gone.insert(line.row->Id());
  }
  BringBackPoints(ledger, kept);
  return needless;
}

}  // namespace

std::vector<Guid> ReceiveRows(const Ledger& ledger, const FabricClass& of, const IdSet& rows) {
  std::vector<Guid> gone;
  if (of.role != ClassRole::ParcelPoints && of.role != ClassRole::ParcelLines) return gone;
  Features arrived = ledger.Search(of, {.ids = rows}, IsCurrent);
  std::erase_if(arrived, [](const Feature& feature) { return feature.shape.IsEmpty(); });
  if (arrived.empty()) return gone;
  // The choice is complete before the first row is deleted, because the loop evaluates its range
  // once.
  const auto receive = of.role == ClassRole::ParcelPoints ? ReceivePoints : ReceiveLines;
  for (const auto& [needless, heir] : receive(ledger, arrived)) {
    gone.push_back(needless.GlobalId());
    // First: a value may be unique.
    needless.row->Delete();
    if (heir) TakeOver(needless, *heir);
  }
  return gone;
}

void KeepSides(const Ledger& ledger, const FabricClass& polygons, const IdSet& changed) {
  const FabricClass* of = ledger.Partner(polygons);
  if (!of) return;
  // Every past state of a changed parcel counts, not just the last. This also finds the neighbours
  // along a boundary that it had before it was reshaped or deleted.
  Boxes boxes;
  for (const PastState& state : ReadRowHistories(polygons.table, changed)) {
    if (const Shape shape = ShapeIn(state.row); !shape.IsEmpty()) boxes.push_back(shape.Bounds());
  }
  const Features parcels = ledger.Around(&polygons, boxes, IsParcel);
  const LineSet present = LinesAround(ledger, polygons, parcels);
  Features bare, models;
  for (const Feature& parcel : parcels) {
    CheckDeadline();
    Linework drawn(ledger.Tolerance()), former(ledger.Tolerance());
    for (const Feature* line : present.Along(parcel.shape)) drawn.Add(line->shape);
    // For each stretch without a current line, the lines that once ran there are looked up. Only
    // what they covered is drawn again; a side that never had a line stays bare.
    for (const Shape& gap : drawn.Uncovered(parcel.shape)) {
      const std::vector<PastState> states = ReadRowHistories(of->table, GetRowsThatMet(of->table, InBox(gap.Bounds())));
      // The last one knows the measurements.
      for (const PastState& state : states | std::views::reverse) {
        former.Add(models.emplace_back(Feature{of, state.row, ShapeIn(state.row)}).shape);
      }
      // Each bare side poses as a parcel with the shape of just that side, so that EnsureLines
      // fills it and leaves the rest of the boundary alone.
      for (Shape& side : former.Covered(gap)) bare.push_back({&polygons, parcel.row, std::move(side)});
    }
  }
  if (!bare.empty()) EnsureLines(ledger, polygons, bare, models, kNullGuid);
}

void KeepCorner(const Ledger& ledger, const Vertex& place) {
  if (!PointsAt(ledger, {&place, 1}, IsCurrent).empty()) return;
  PlaceIndex corner(ledger.Tolerance());
  corner.Add(place);
  Features lines;
  for (const FabricClass* of : ledger.Classes({ClassRole::ParcelLines, ClassRole::Connections})) {
    Append(ledger.Around(of, BoxesOf({&place, 1}), IsCurrent), &lines);
  }
  std::vector<Vertex> ends = EndsOf(lines);
  // Lines near the place also bring their far ends, and some only pass by. Without this those
  // would get points too. If no line ends here, nothing is made.
  std::erase_if(ends, [&](const Vertex& end) { return !corner.Nearest(end); });
  EnsurePoints(ledger, ends, kNullGuid);
}

}  // namespace kelvo::parcels
