/*
 * Moves points and carries along what is connected to them, either by adjustment vectors or to
 * merge points into one. Both ways first plan in memory, where a change has the new shape while
 * its row keeps the old one, and widen the plan until no further feature is drawn in. Damage is
 * refused before the first row is stored or deleted. Lines are then stored ahead of the parcels
 * whose misclose is worked out from them.
 */
#include <algorithm>
#include <set>

#include "geometry/snapping.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/measures.h"
#include "networks/parcels/survey_plane.h"

namespace kelvo::parcels {
namespace {

// A feature with the shape that it is to get; its row has the old one still.
struct Change {
  Feature feature;
  bool collapsed, corrupted;
};
using Changes = std::vector<Change>;

bool IsLine(const Feature& feature) { return feature.shape.type == GeometryType::Polyline; }

// A fixed point that is retired holds nothing.
bool IsHeld(const Feature& feature) {
  return feature.of->role == ClassRole::ParcelPoints && IsCurrent(feature) && feature.IsSet(kIsFixed);
}

Changes ChangesAround(const Ledger& ledger, const Boxes& boxes, std::vector<PlaceMove> moves) {
  Features features;
  for (const FabricClass* of : ledger.Classes(
           {ClassRole::ParcelPoints, ClassRole::ParcelLines, ClassRole::Connections, ClassRole::ParcelPolygons})) {
    Append(ledger.Around(of, boxes, IsAny), &features);
  }
  for (const Feature& feature : features) {
    // A move from its place to itself asks MoveTogether to leave the point where it is.
    if (IsHeld(feature)) moves.push_back({feature.shape.VertexAt(0), feature.shape.VertexAt(0)});
  }
  Changes changes;
  for (MovedShape& moved : MoveTogether(ShapesOf(features), moves)) {
    Feature& feature = features[moved.index];
    if (SameCoordinates(feature.shape, moved.shape)) continue;
    if (IsHeld(feature)) FailRequest(E_INVALIDARG, "The point %s is fixed.", feature.Name());
    feature.shape = std::move(moved.shape);
    changes.push_back({std::move(feature), moved.collapsed, moved.corrupted});
  }
  return changes;
}

// A line that moves carries the ends of others, so it reads further until nothing new moves.
Changes PlanMoves(const Ledger& ledger, const std::vector<PlaceMove>& moves) {
  std::vector<Vertex> places;
  for (const PlaceMove& move : moves) places.push_back(move.from);
  Boxes boxes = BoxesOf(places);
  std::set<std::pair<const FabricClass*, int64_t>> followed;
  // Each round starts again from the stored shapes and the same moves, but with more boxes. If a
  // move shifts the end of line A, the next round reads all of A's extent and may find line B
  // ending on it, whose extent is read in the round after. It comes to an end because a feature
  // adds its box just once.
  for (;;) {
    Changes changes = ChangesAround(ledger, boxes, moves);
    const size_t before = boxes.size();
    for (const Change& change : changes) {
      const Feature& feature = change.feature;
      if (feature.of->role == ClassRole::ParcelPoints || !followed.emplace(feature.of, feature.row->Id()).second)
        continue;
      // The shape in the row, not the changed one: the neighbours are still stored where the line
      // used to run.
      boxes.push_back(ShapeIn(feature.row).Bounds());
    }
    if (boxes.size() == before) return changes;
  }
}

void RefuseDamage(const Changes& changes) {
  for (const Change& change : changes) {
    if (change.collapsed) FailRequest(E_FAIL, "%s would lose its extent.", change.feature.Name());
    if (change.corrupted) FailRequest(E_FAIL, "The boundary of %s would cross itself.", change.feature.Name());
  }
}

void Write(const Ledger& ledger, const Changes& changes, bool updateAttributes) {
  Features parcels;
  for (const Change& change : changes) {
    const Feature& feature = change.feature;
    feature.row->PutShape(feature.shape);
    const bool hasMeasures = feature.of->role == ClassRole::ParcelPolygons && !feature.IsSet(kIsSeed);
    // Parcels wait until the loop has stored the lines, from which their misclose is computed.
    // Seeds get no measures and are stored at once.
    if (updateAttributes && hasMeasures) {
      parcels.push_back(feature);
    } else {
      feature.Store();
    }
  }
  for (const auto& [polygons, own] : ByClass(parcels)) {
    const LineSet lines = LinesAround(ledger, *polygons, own);
    for (const Feature& parcel : own) {
      PutCalculatedArea(parcel);
      if (IsCurrent(parcel)) PutMisclose(parcel, lines);
      parcel.Store();
    }
  }
}

PlaceMove MoveOf(const Feature& vector) {
  return {vector.shape.VertexAt(0), vector.shape.VertexAt(vector.shape.VertexCount() - 1)};
}

Features VectorsAbove(const Ledger& ledger, double metres) {
  Features vectors = ledger.Search(ledger.Class(ClassRole::AdjustmentVectors), {});
  std::erase_if(vectors, [](const Feature& vector) { return vector.shape.IsEmpty(); });
  if (vectors.empty()) return vectors;
  // The limit is in metres, whatever unit the coordinates have. The first vector's bounds place
  // the plane, so the list must not be empty here.
  const SurveyPlane plane(ledger.Reference(), vectors.front().shape.Bounds());
  std::erase_if(vectors, [&](const Feature& vector) {
    const PlaceMove move = MoveOf(vector);
    return Distance(plane.ToPlane(move.from), plane.ToPlane(move.to)) <= metres;
  });
  return vectors;
}

Vertex PlaceOf(const Feature& point) {
  if (IsRetired(point) || point.shape.IsEmpty())
    FailRequest(E_INVALIDARG, "The point %s is retired or has no place.", point.Name());
  return point.shape.VertexAt(0);
}

// Takes from the changes those for which `goes` holds.
template <class Goes>
Features Extract(Changes* changes, Goes&& goes) {
  // The condition is asked twice for each change, so it must answer the same both times and alter
  // nothing.
  Features taken;
  for (const Change& change : *changes) {
    if (goes(change)) taken.push_back(change.feature);
  }
  std::erase_if(*changes, goes);
  return taken;
}

MergedPoints Report(const Changes& changes, const Features& removed) {
  // Removed lines are no longer among the changes, but the caller is still told of a collapse.
  MergedPoints merged{.collapsed = !removed.empty() || std::ranges::any_of(changes, &Change::collapsed),
                      .corrupted = std::ranges::any_of(changes, &Change::corrupted)};
  for (const Change& change : changes) {
    merged.shapes.push_back({change.feature.of->table, change.feature.row->Id(), change.feature.shape});
  }
  return merged;
}

}  // namespace

void ApplyLeastSquares(const Ledger& ledger, double movement, bool updateAttributes) {
  // Written this way round, the test refuses NaN too.
  if (!(movement >= 0)) FailRequest(E_INVALIDARG, "The movement tolerance must not be below 0.");
  const Features vectors = VectorsAbove(ledger, movement);
  std::vector<Vertex> starts;
  for (const Feature& vector : vectors) starts.push_back(MoveOf(vector).from);
  std::map<Guid, Vertex> places;
  for (const Feature& point : PointsAt(ledger, starts, IsCurrent)) places[point.GlobalId()] = point.shape.VertexAt(0);
  std::vector<PlaceMove> moves;
  for (const Feature& vector : vectors) {
    const auto point = places.find(vector.GuidIn(kPointId));
    if (point == places.end() || Distance(point->second, MoveOf(vector).from) > ledger.Tolerance()) {
      FailRequest(E_FAIL, "The point %s is no longer where its vector starts. Analyze again.", vector.GuidIn(kPointId));
    }
    // From the point's own place, which may differ from the vector's start by up to the tolerance.
    moves.push_back({point->second, MoveOf(vector).to});
  }
  const Changes changes = PlanMoves(ledger, moves);
  RefuseDamage(changes);
  Write(ledger, changes, updateAttributes);
  // They are used up, and a second call must not apply them again. Vectors that were not above the
  // limit stay.
  for (const Feature& vector : vectors) vector.row->Delete();
}

MergedPoints MergeParcelPoints(const Ledger& ledger, const PointMerger& how) {
  const FabricClass& of = ledger.Class(ClassRole::ParcelPoints);
  // The set counts an id that is given twice as one point.
  if (std::set(how.points.begin(), how.points.end()).size() < 2)
    FailRequest(E_INVALIDARG, "A merge needs two points or more.");
  const Features points = ledger.Find(of, how.points);
  const auto preserved =
      how.preserve == kNullGuid ? points.begin() : std::ranges::find(points, how.preserve, &Feature::GlobalId);
  if (preserved == points.end()) FailRequest(E_NOT_FOUND, "%s is none of the points to merge.", how.preserve);
  const Vertex place = PlaceOf(how.location == kNullGuid ? *preserved : ledger.Find(of, {&how.location, 1}).front());
  // The target moves onto itself, so that the plan also reads what lies around it.
  std::vector<PlaceMove> moves{{place, place}};
  for (const Feature& point : points) moves.push_back({PlaceOf(point), place});

  Changes changes = PlanMoves(ledger, moves);
  // The merged points are handled apart: one is kept and the others are deleted, so those must not
  // be written as moved.
  std::erase_if(changes, [&](const Change& change) {
    return std::ranges::any_of(points, [&](const Feature& point) { return point.Is(change.feature); });
  });
  Feature kept = *preserved;
  kept.shape.PutVertex(0, place);
  if (!SameCoordinates(kept.shape, preserved->shape)) changes.push_back({kept, false, false});
  // Taken out of the changes, these lines are neither refused by RefuseDamage nor stored by Write.
  const Features removed = Extract(&changes, [&](const Change& change) {
    return how.removeLines && IsLine(change.feature) && change.feature.shape.IsEmpty();
  });
  MergedPoints merged = Report(changes, removed);
  // Done ahead of the return, so that a preview fails on the same values as the merge. The preview
  // does not store the row.
  Override(kept, how.overrides);
  if (how.preview) return merged;

  RefuseDamage(changes);
  Features gone = removed;
  std::ranges::copy_if(points, std::back_inserter(gone), [&](const Feature& point) { return !point.Is(kept); });
  // Deleted ahead of Write, whose search for lines must not find the removed ones.
  for (const Feature& feature : gone) {
    RefuseDependents(ledger, feature);
    feature.row->Delete();
  }
  // Stored here for the overrides, since a point that stays in its place is not among the changes.
  kept.Store();
  Write(ledger, changes, true);
  return merged;
}

}  // namespace kelvo::parcels
