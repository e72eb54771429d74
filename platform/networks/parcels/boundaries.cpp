/*
 * Works out from geometry which lines and points belong to which parcels, adds those that are
 * missing and retires those that are no longer needed. A LineSet pairs lines with a Linework of
 * their shapes and answers what runs along a boundary and what is bare. EnsureLines lets
 * CoverBoundary fill the gaps of one parcel after the other and then has EnsurePoints set the
 * corners. FindSurplus compares lines with the parcels that still use them and gives the stretches
 * to keep; RetireSurplus carries that out, pieces first, then lines, then points. Floors matter
 * throughout: a line of another floor bounds a parcel only where its own floor has none.
 */
#include "networks/parcels/boundaries.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/deadline.h"
#include "geometry/areas.h"
#include "geometry/measure.h"
#include "networks/parcels/former_land.h"

namespace kelvo::parcels {
namespace {

PlaceIndex IndexOf(const Ledger& ledger, std::span<const Vertex> places) {
  PlaceIndex index(ledger.Tolerance());
  for (const Vertex& place : places) index.Add(place);
  return index;
}

// Models come first, as their pieces bring measurements along; what they leave bare is drawn from
// the parcel, one line for each segment. Each new line joins `lines` at once, so that the next
// parcel finds a shared side already covered and does not draw it twice.
void CoverBoundary(const FabricClass& of, const Feature& parcel, const LineSet& models, const Guid& record,
                   Inheritance inheritance, LineSet* lines) {
  CheckDeadline();
  const int64_t floor = FloorOf(parcel);
  const auto add = [&](Feature line) {
    line.Put(kFloorOrder, parcel[kFloorOrder]);
    line.Store();
    lines->Add(std::move(line));
  };
  std::vector<Shape> gaps = lines->Gaps(parcel.shape, floor);
  const size_t present = lines->All().size();
  for (const Shape& bare : gaps) {
    Linework gap(TolerancesOf(bare.reference).xy);
    gap.Add(bare);
    for (const Feature* model : models.Along(bare)) {
      for (Shape& stretch : gap.Covered(model->shape)) {
        // Several models may lie along the same gap. Once one has closed the stretch, the others
        // are passed over.
        if (!lines->Gaps(stretch, floor).empty()) add(PieceOf(*model, std::move(stretch), of, record, inheritance));
      }
    }
  }
  // The gaps were taken before the models were used, so they are out of date if a model added a
  // line.
  if (lines->All().size() > present) gaps = lines->Gaps(parcel.shape, floor);
  for (const Shape& bare : gaps) {
    for (Shape& piece : SegmentsOf(bare)) add(Draft(of, std::move(piece), record));
  }
}

// Vertices between the ends do no harm as long as they lie on the chord. PieceOf needs this to
// know whether a share of the length is also a share of the distance.
bool IsStraight(const Shape& line) {
  Shape chord = line.EmptyCopy();
  chord.AddVertex(line.VertexAt(0));
  chord.AddVertex(line.VertexAt(line.VertexCount() - 1));
  return line.PartCount() == 1 && StretchesOff(line, chord).empty();
}

// Fixed ones stay.
Features UnusedPoints(const Ledger& ledger, const Features& lines, Choice choice) {
  // Gives the points at the ends of these lines that nothing holds any more. Lines are read from
  // the ledger again, so the ones that went must be retired or deleted by then.
  Features points = PointsAt(ledger, EndsOf(lines), choice), users;
  for (const FabricClass* of : ledger.Classes({ClassRole::ParcelLines, ClassRole::Connections})) {
    Append(ledger.Around(of, BoxesOf(points), choice), &users);
  }
  // A retired line needs a current point only where it has kept none.
  const auto retired = std::ranges::partition(users, IsCurrent);
  // partition has put the current lines first, and `retired` begins where they end.
  const PlaceIndex used = IndexOf(ledger, EndsOf(Features(users.begin(), retired.begin()))),
                   formerlyUsed = IndexOf(ledger, EndsOf(Features(retired.begin(), retired.end())));
  PlaceIndex kept(ledger.Tolerance());
  for (const Feature& point : points) {
    if (IsRetired(point)) kept.Add(point.shape.VertexAt(0));
  }
  // For a current point where only retired lines end, it depends on whether a retired point stands
  // there too: if so the current one can go, otherwise it stays for those lines.
  std::erase_if(points, [&](const Feature& point) {
    const Vertex place = point.shape.VertexAt(0);
    return point.IsSet(kIsFixed) || used.Nearest(place) ||
           (formerlyUsed.Nearest(place) && (IsRetired(point) || !kept.Nearest(place)));
  });
  return points;
}

// An end at which a line is cut off goes to the corner that it is cut at, and meets the other lines there.
void DrawToCorners(const Shape& line, const PlaceIndex& corners, Shape* stretch) {
  // An end that is the line's own is left where it is. A cut end takes x and y of the corner
  // within the tolerance, but keeps its own height and measure.
  for (const size_t end : {size_t{0}, stretch->VertexCount() - 1}) {
    const Vertex place = stretch->VertexAt(end);
    if (std::ranges::any_of(EndsOf(line), [&](const Vertex& own) { return Distance(own, place) == 0; })) continue;
    const std::optional<size_t> corner = corners.Nearest(place);
    if (corner) stretch->PutVertex(end, {corners.Places()[*corner].x, corners.Places()[*corner].y, place.z, place.m});
  }
}

// Sides too short for a line to run along them. But without one the parcel does not close when it is built again.
std::vector<Segment> ShortSidesOf(const Features& parcels, double tolerance) {
  // With a tolerance of 0.001 these are the sides up to 0.002 long.
  std::vector<Segment> sides;
  for (const Feature& parcel : parcels) {
    for (size_t part = 0; part < parcel.shape.PartCount(); ++part) {
      std::ranges::copy_if(parcel.shape.Segments(part), std::back_inserter(sides),
                           [&](const Segment& side) { return side.Length() <= 2 * tolerance; });
    }
  }
  return sides;
}

// It is not enough that both ends are near the line. If the side lies across the line's end, both
// are located at the same spot, and the distance along is 0 instead of more than half the side.
bool RunsAlong(const Segment& side, const Shape& line) {
  const Position from = Locate(line, side.from), to = Locate(line, side.to);
  return std::max(from.distance, to.distance) <= TolerancesOf(line.reference).xy &&
         std::abs(from.along - to.along) > side.Length() / 2;
}

// Of lines like each other, with the parcels that they bound and the land that was left.
void FindSurplus(const Ledger& ledger, const Features& lines, const Features& users, const Linework& left,
                 std::vector<Surplus>* surplus) {
  // `used` holds the boundaries that still need lines, `corners` the places at which a line may be
  // cut, and `needed` the lines that run along at least one user.
  Linework used(ledger.Tolerance());
  PlaceIndex corners(ledger.Tolerance());
  for (const Feature& parcel : users) {
    used.Add(parcel.shape);
    for (size_t i = 0; i < parcel.shape.VertexCount(); ++i) corners.Add(parcel.shape.VertexAt(i));
  }
  std::vector<Segment> shortSides = ShortSidesOf(users, ledger.Tolerance());
  const LineSet set(ledger, lines);
  std::set<int64_t> needed;
  for (const Feature& parcel : users) {
    CheckDeadline();
    for (const Feature* line : set.Along(parcel.shape)) needed.insert(line->row->Id());
  }
  // Those that have a line which stays whole need no piece of another.
  std::erase_if(shortSides, [&](const Segment& side) {
    return std::ranges::any_of(lines, [&](const Feature& line) {
      return needed.contains(line.row->Id()) && RunsAlong(side, line.shape) && used.Uncovered(line.shape).empty();
    });
  });
  // A line along no user goes as a whole. One that is needed loses just the stretches that no user
  // has and that bounded the land left. Take a line from 0 to 100, a user from 60 to 100 and left
  // land from 0 to 30: 0 to 30 is dropped, 30 to 100 stays.
  for (const Feature& line : lines) {
    Linework dropped(ledger.Tolerance());
    Surplus rest{line};
    if (needed.contains(line.row->Id())) {
      bool hasDropped = false;
      for (const Shape& bare : used.Uncovered(line.shape)) {
        for (const Shape& stretch : left.Covered(bare)) {
          dropped.Add(stretch);
          hasDropped = true;
        }
      }
      // Nothing is cut off, so the line stays whole and is not reported.
      if (!hasDropped) continue;
      rest.needed = dropped.Uncovered(line.shape);
      for (Shape& stretch : rest.needed) DrawToCorners(line.shape, corners, &stretch);
    } else {
      dropped.Add(line.shape);
    }
    // A short side on a dropped stretch gets a piece of its own, unless a piece that stays already
    // runs along it.
    for (const Segment& side : shortSides) {
      const auto covers = [&](const Shape& known) { return RunsAlong(side, known); };
      if (!covers(line.shape) || dropped.Near(side.from).empty() || dropped.Near(side.to).empty()) continue;
      if (std::ranges::any_of(rest.needed, covers)) continue;
      Shape& stretch = rest.needed.emplace_back(line.shape.EmptyCopy());
      stretch.AddVertex(side.from);
      stretch.AddVertex(side.to);
    }
    surplus->push_back(std::move(rest));
  }
}

}  // namespace

// Position i in m_linework is the line m_lines[i]. The lookups below depend on this, so lines must
// enter both in the same order.
LineSet::LineSet(const Ledger& ledger, Features lines) : m_lines(std::move(lines)), m_linework(ledger.Tolerance()) {
  for (const Feature& line : m_lines) m_linework.Add(line.shape);
}

void LineSet::Add(Feature line) {
  // The shape has to be read before the line is moved away.
  m_linework.Add(line.shape);
  m_lines.push_back(std::move(line));
}

// The pointers lead into m_lines and must not be used after Add, which may move the lines in
// memory.
std::vector<const Feature*> LineSet::Along(const Shape& shape) const {
  std::vector<const Feature*> along;
  for (const size_t i : m_linework.ShapesAlong(shape)) along.push_back(&m_lines[i]);
  return along;
}

// Without a floor, lines of all floors count, as Close needs it. Gaps asks for one floor.
Linework LineSet::OnFloor(const Shape& shape, std::optional<int64_t> floor) const {
  Linework along(TolerancesOf(shape.reference).xy);
  for (const Feature* line : Along(shape)) {
    if (!floor || FloorOf(*line) == floor) along.Add(line->shape);
  }
  return along;
}

std::vector<Shape> LineSet::Gaps(const Shape& shape, int64_t floor) const { return OnFloor(shape, floor).Gaps(shape); }

bool LineSet::Close(const Shape& shape) const { return OnFloor(shape, std::nullopt).Gaps(shape).empty(); }

std::vector<Shape> LineSet::SidesLeftToOtherFloors(const Feature& parcel) const {
  return OnFloor(parcel.shape, FloorOf(parcel)).Uncovered(parcel.shape);
}

bool LineSet::Touches(const Feature& line) const {
  return !OnFloor(line.shape, FloorOf(line)).Covered(line.shape).empty();
}

// Lines of the parcel's own floor are taken as they are, others only where that floor leaves a
// side bare. A parcel on floor 2 with lines of floor 2 on three sides, and separate lines of floor
// 1 on all four, gets the three and the fourth side's line of floor 1.
std::vector<size_t> LineSet::Bounding(const Feature& parcel) const {
  std::vector<size_t> along = m_linework.ShapesAlong(parcel.shape);
  const auto isOfOther = [&](size_t i) { return FloorOf(m_lines[i]) != FloorOf(parcel); };
  if (std::ranges::none_of(along, isOfOther)) return along;
  Linework left(TolerancesOf(parcel.shape.reference).xy);
  for (const Shape& side : SidesLeftToOtherFloors(parcel)) left.Add(side);
  std::erase_if(along, [&](size_t i) { return isOfOther(i) && left.Covered(m_lines[i].shape).empty(); });
  return along;
}

Features LineSet::Along(const Features& parcels) const {
  // Marks instead of a list, so that a line between two of the parcels is given once, in the order
  // of the set.
  std::vector<bool> along(m_lines.size());
  for (const Feature& parcel : parcels) {
    CheckDeadline();
    for (const size_t i : Bounding(parcel)) along[i] = true;
  }
  Features selected;
  for (size_t i = 0; i < m_lines.size(); ++i) {
    if (along[i]) selected.push_back(m_lines[i]);
  }
  return selected;
}

LineSet LinesAround(const Ledger& ledger, const FabricClass& polygons, const Features& parcels) {
  return {ledger, ledger.Around(ledger.Partner(polygons), BoxesOf(parcels), IsCurrent)};
}

// Each parcel is matched with the line class of its own type. A line of another type on the same
// boundary is not given.
Features LinesOf(const Ledger& ledger, const Features& parcels, Choice choice) {
  Features lines;
  for (const auto& [polygons, own] : ByClass(parcels)) {
    Append(LineSet(ledger, ledger.Around(ledger.Partner(*polygons), BoxesOf(own), choice)).Along(own), &lines);
  }
  return lines;
}

// A corner at which two lines meet comes twice. EnsurePoints copes with that.
std::vector<Vertex> EndsOf(const Features& lines) {
  std::vector<Vertex> ends;
  for (const Feature& line : lines) std::ranges::copy(EndsOf(line.shape), std::back_inserter(ends));
  return ends;
}

Features PointsAt(const Ledger& ledger, std::span<const Vertex> places, Choice choice) {
  // The boxes bring points that are merely close; the index keeps those within the tolerance of a
  // place.
  const PlaceIndex index = IndexOf(ledger, places);
  Features points = ledger.Around(&ledger.Class(ClassRole::ParcelPoints), BoxesOf(places), choice);
  std::erase_if(points, [&](const Feature& point) { return !index.Nearest(point.shape.VertexAt(0)); });
  return points;
}

// Places above each other are corners of their own once their heights differ by more than the z
// tolerance, such as those of two storeys.
std::vector<size_t> Corners::At(const Vertex& place) const {
  std::vector<size_t> found = m_places.Near(place);
  // A height that is not set differs from none.
  std::erase_if(found, [&](size_t i) {
    return std::abs(m_places.Places()[i].z - place.z) > m_ledger.Reference()->Tolerance().z;
  });
  return found;
}

void EnsurePoints(const Ledger& ledger, std::span<const Vertex> places, const Guid& record) {
  const FabricClass& points = ledger.Class(ClassRole::ParcelPoints);
  const TableInfoPtr info = points.table->Info();
  Corners present(ledger);
  for (const Feature& point : ledger.Around(&points, BoxesOf(places), IsCurrent)) present.Add(point.shape.VertexAt(0));
  for (Vertex place : places) {
    // Where the class has no heights, the place must not bring one, or it would be compared by a
    // height that the stored points cannot have.
    if (!info->fields[info->shape].hasZ) place.z = kNoOrdinate;
    if (present.Has(place)) continue;
    Draft(points, PointShape(place, ledger.Reference()), record).Store();
    // Added at once, so that the same place further on in the list does not get a second point.
    present.Add(place);
  }
}

// Gives a draft that the caller has to store. With the null record the piece keeps the creating
// record of the line, as though it had been there all along.
Feature PieceOf(const Feature& line, Shape stretch, const FabricClass& of, const Guid& record,
                Inheritance inheritance) {
  // Both lengths are taken before the stretch is moved into the draft. A stretch shorter by no
  // more than the tolerance counts as the whole line and keeps its shape and measurements.
  const double whole = Length(line.shape), part = Length(stretch);
  const bool isWhole = whole - part <= TolerancesOf(line.shape.reference).xy;
  const bool inheritsAll = inheritance == Inheritance::Everything;
  Feature piece =
      Draft(of, isWhole ? line.shape : std::move(stretch), record, {.source = inheritsAll ? &line : nullptr});
  if (!inheritsAll) CopyColumns(line, piece, kMeasurements);
  if (record == kNullGuid) piece.Put(kCreatedByRecord, line[kCreatedByRecord]);
  if (isWhole) return piece;
  // The direction, distance and radius of a bent line do not hold for a part of it. A piece of a
  // straight one keeps the direction.
  if (!IsStraight(line.shape)) {
    for (const std::string_view column : {kDirection, kDistance, kRadius}) piece.Put(column, nullptr);
  } else if (const std::optional<double> distance = line.Number(kDistance)) {
    piece.Put(kDistance, *distance * part / whole);
  }
  return piece;
}

LineSet EnsureLines(const Ledger& ledger, const FabricClass& polygons, const Features& parcels, const Features& models,
                    const Guid& record, Inheritance inheritance) {
  LineSet lines = LinesAround(ledger, polygons, parcels);
  const FabricClass* of = ledger.Partner(polygons);
  if (!of) return lines;
  const LineSet modelSet(ledger, models);
  // Lines from this position on are new.
  const auto present = std::ssize(lines.All());
  for (const Feature& parcel : parcels) CoverBoundary(*of, parcel, modelSet, record, inheritance, &lines);
  Features own = lines.Along(parcels);
  // New lines are added by position as well, because one on a very short side may not count as
  // running along the parcel. Ends that come twice do no harm.
  own.insert(own.end(), lines.All().begin() + present, lines.All().end());
  EnsurePoints(ledger, EndsOf(own), record);
  return lines;
}

std::vector<Surplus> FindSurplus(const Ledger& ledger, const Features& lines, const Features& former, Choice parcels) {
  std::vector<Surplus> surplus;
  for (const auto& [of, ofClass] : ByClass(lines)) {
    const FabricClass* polygons = ledger.Partner(*of);
    Linework left(ledger.Tolerance());
    for (const Feature& parcel : former) {
      // Only parcels of the lines' own type leave land here, since lines of other types are judged
      // in their own round.
      if (parcel.of == polygons) left.Add(parcel.shape);
    }
    std::map<std::pair<int64_t, bool>, Features> groups;
    // Lines of different floors, or current and retired ones, do not stand in for each other, so
    // each kind is judged by itself.
    for (const Feature& line : ofClass) groups[{FloorOf(line), IsCurrent(line)}].push_back(line);
    Features around = ledger.Around(polygons, BoxesOf(ofClass), parcels);
    if (polygons && parcels != IsRetired) Append(LandOfSeeds(ledger, *polygons, BoxesOf(ofClass)), &around);
    // Those of another floor, and retired ones, have lines of their own on most sides.
    std::optional<LineSet> present, retired;
    std::vector<std::optional<Shape>> openSides(around.size());
    for (const auto& [likeness, own] : groups) {
      const auto& [floor, isCurrent] = likeness;
      Features users;
      for (size_t i = 0; i < around.size(); ++i) {
        const Feature& parcel = around[i];
        // A parcel of the same floor uses these lines with its whole boundary, except that a
        // retired parcel does not hold current lines in this way.
        if (FloorOf(parcel) == floor && !(IsRetired(parcel) && isCurrent)) {
          users.push_back(parcel);
          continue;
        }
        if (!present) {
          const Boxes boxes = BoxesOf(around);
          present.emplace(ledger, ledger.Around(of, boxes, parcels == IsParcel ? IsCurrent : parcels));
          retired.emplace(ledger, ledger.Around(of, boxes, IsRetired));
        }
        // The open sides do not depend on the group, so they are worked out once for a parcel and
        // used again for later groups.
        if (!openSides[i]) {
          openSides[i] = Gather((IsRetired(parcel) ? *retired : *present).SidesLeftToOtherFloors(parcel));
        }
        // Such a parcel holds a line only where it has none of its own floor, so just those sides
        // are handed on as its shape.
        if (!openSides[i]->IsEmpty()) users.push_back({parcel.of, parcel.row, *openSides[i]});
      }
      FindSurplus(ledger, own, users, left, &surplus);
    }
  }
  return surplus;
}

// The order matters. Pieces are made while the line still has its old values, and the points are
// judged last, when the lines that went no longer hold them and the stored pieces do.
void RetireSurplus(const Ledger& ledger, const std::vector<Surplus>& surplus, const Guid& record, Choice users) {
  Features gone, pieces;
  for (const auto& [line, needed] : surplus) {
    for (const Shape& stretch : needed) {
      const Feature& piece = pieces.emplace_back(PieceOf(line, stretch, *line.of, record));
      // A piece of a retired line stays retired by the same record. After Retire, this would read
      // the new value.
      piece.Put(kRetiredByRecord, line[kRetiredByRecord]);
      piece.Store();
    }
    Retire(line, record);
    gone.push_back(line);
  }
  // EnsurePoints makes current points, which the ends of retired pieces do not call for.
  std::erase_if(pieces, IsRetired);
  EnsurePoints(ledger, EndsOf(pieces), record);
  for (const Feature& point : UnusedPoints(ledger, gone, users)) Retire(point, record);
}

}  // namespace kelvo::parcels
