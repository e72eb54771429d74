#include "networks/parcels/former_land.h"

#include <algorithm>

#include "base/deadline.h"
#include "geodatabase/row_histories.h"
#include "geometry/areas.h"
#include "geometry/measure.h"

namespace kelvo::parcels {
namespace {

// One state of a parcel or a line.
struct State {
  int64_t objectId;
  Moment from;
  // A parcel, or a line that was not retired.
  bool isCurrent;
  ComPtr<IRow> seed;  // null for any other
  Shape shape;
};

// The rows of one class that were ever in an area, by object id and then in their order.
class Past {
 public:
  Past() = default;
  Past(const FabricClass& of, const Envelope& area) {
    const Choice isCurrent = of.role == ClassRole::ParcelPolygons ? IsParcel : IsCurrent;
    for (const PastState& state : ReadRowHistories(of.table, InBox(area))) {
      const Feature feature{&of, state.row};
      const bool isSeed = of.role == ClassRole::ParcelPolygons && IsCurrent(feature) && feature.IsSet(kIsSeed);
      m_states.push_back({state.objectId, state.from, !state.isDeleted && isCurrent(feature),
                          !state.isDeleted && isSeed ? state.row : nullptr, ShapeIn(state.row)});
      m_index.Add(m_states.back().shape.Bounds());
    }
  }

  const std::vector<State>& States() const { return m_states; }
  std::vector<size_t> Near(const Envelope& box, double reach) const { return m_index.Meeting(box, reach); }

  bool IsFirst(size_t i) const { return i == 0 || m_states[i - 1].objectId != m_states[i].objectId; }
  // When the row ceased to be as in this state.
  std::optional<Moment> EndOf(size_t i) const {
    const bool isLast = i + 1 == m_states.size() || m_states[i + 1].objectId != m_states[i].objectId;
    return isLast ? std::nullopt : std::optional(m_states[i + 1].from);
  }
  bool EndsRetired(size_t i) const { return EndOf(i) && m_states[i].isCurrent && !m_states[i + 1].isCurrent; }
  // Null for a row that has not changed since the history began.
  const State* FirstOf(int64_t objectId) const {
    const auto first = std::ranges::lower_bound(m_states, objectId, {}, &State::objectId);
    return first != m_states.end() && first->objectId == objectId ? &*first : nullptr;
  }

 private:
  std::vector<State> m_states;
  BoxIndex m_index;
};

class FormerLand {
 public:
  FormerLand(const Ledger& ledger, const FabricClass& polygons, const LineSet& lines, std::span<const Claim> claims,
             const Envelope& area)
      : m_ledger(ledger),
        m_polygons(polygons),
        m_lines(lines),
        m_tolerance(ledger.Tolerance()),
        m_retired(ledger.Around(&polygons, {area}, IsRetired)) {
    Envelope reach = area;
    for (const Claim& claim : claims) {
      if (!Widened(claim.land->Bounds(), m_tolerance).Intersects(area)) continue;
      reach.Union(claim.seed->shape.Bounds());
      m_claims.push_back(claim);
      m_claimIndex.Add(claim.land->Bounds());
    }
    m_parcels = Past(polygons, Widened(reach, m_tolerance));
    if (HasParcels()) m_drawn = Past(*ledger.Partner(polygons), Widened(area, m_tolerance));
  }

  // Where never was one, all land is new.
  bool HasParcels() const { return !m_retired.empty() || !m_parcels.States().empty(); }

  // Whether no line of the loop was drawn since a parcel was there, or at all.
  bool Holds(const Shape& loop) const {
    const std::optional<Moment> left = LastLeft(WidePlaceIn(loop));
    return std::ranges::none_of(m_lines.Along(loop), [&](const Feature* line) {
      const State* first = m_drawn.FirstOf(line->row->Id());
      const bool isOlderThanHistory = !first || first->from == 0;
      return isOlderThanHistory ? !left : IsDrawnAfter(left.value_or(0), *first);
    });
  }

 private:
  // When the last parcel left the place; none where there never was one.
  std::optional<Moment> LastLeft(const Vertex& place) const {
    std::optional<Moment> left;
    const auto holds = [&](const Shape& shape) { return !shape.IsEmpty() && Contains(shape, place); };
    for (const size_t i : m_parcels.Near({place.x, place.y, place.x, place.y}, 0)) {
      const State& state = m_parcels.States()[i];
      if (!(state.isCurrent || m_parcels.IsFirst(i)) || !holds(state.shape)) continue;
      const Moment end = state.isCurrent ? m_parcels.EndOf(i).value_or(state.from) : state.from;
      left = std::max(left.value_or(0), end);
    }
    const auto lay = [&](const Feature& parcel) { return !parcel.IsSet(kIsSeed) && holds(parcel.shape); };
    return left || std::ranges::none_of(m_retired, lay) ? left : 0;
  }

  // The piece of a line that was split is as old as that line, and one that came with its parcel tells nothing of the
  // land beyond. Nor does one that only closes a gap between others.
  bool IsDrawnAfter(Moment moment, const State& first) const {
    if (first.from <= moment || Length(first.shape) <= 2 * m_tolerance) return false;
    bool isPiece = false;
    for (const size_t i : m_drawn.Near(first.shape.Bounds(), m_tolerance)) {
      const State& former = m_drawn.States()[i];
      const bool isReplaced = m_drawn.EndsRetired(i) && m_drawn.EndOf(i) == first.from;
      if (!isReplaced || StretchesAlong(first.shape, former.shape).empty()) continue;
      isPiece = true;
      if (IsDrawnAfter(moment, *m_drawn.FirstOf(former.objectId))) return true;
    }
    return !isPiece && !CameWithParcel(first);
  }

  bool CameWithParcel(const State& line) const {
    const Envelope box = line.shape.Bounds();
    const auto runsAlong = [&](const Shape& land) { return !StretchesAlong(line.shape, land).empty(); };
    const auto cameThen = [&](int64_t parcel) {
      const State* came = m_parcels.FirstOf(parcel);
      return came && came->from == line.from;
    };
    bool cameWithSeed = false;
    for (const size_t i : m_parcels.Near(box, m_tolerance)) {
      const State& parcel = m_parcels.States()[i];
      if (!parcel.isCurrent || !runsAlong(parcel.shape)) continue;
      if (parcel.from == line.from) return true;
      cameWithSeed = cameWithSeed || cameThen(parcel.objectId);
    }
    for (const size_t i : m_claimIndex.Meeting(box, m_tolerance)) {
      cameWithSeed = cameWithSeed || (cameThen(m_claims[i].seed->row->Id()) && runsAlong(*m_claims[i].land));
    }
    // Drawn together with a seed it may be meant for a parcel on either side. Copied with one it is not.
    return cameWithSeed && std::ranges::any_of(m_ledger.Classes({ClassRole::ParcelPolygons}), [&](auto* polygons) {
             return polygons != &m_polygons &&
                    std::ranges::any_of(m_ledger.Around(polygons, {box}, IsAny), runsAlong, &Feature::shape);
           });
  }

  const Ledger& m_ledger;
  const FabricClass& m_polygons;
  const LineSet& m_lines;
  double m_tolerance;
  Features m_retired;
  std::vector<Claim> m_claims;
  BoxIndex m_claimIndex;
  Past m_parcels, m_drawn;
};

}  // namespace

std::vector<Shape> WithoutFormerLand(const Ledger& ledger, const FabricClass& polygons, const LineSet& lines,
                                     std::span<const Claim> claims, std::vector<Shape> loops) {
  if (loops.empty()) return loops;
  Envelope area;
  for (const Shape& loop : loops) area.Union(loop.Bounds());
  const FormerLand former(ledger, polygons, lines, claims, area);
  if (!former.HasParcels()) return loops;
  std::erase_if(loops, [&](const Shape& loop) {
    CheckDeadline();
    return former.Holds(loop);
  });
  return loops;
}

Features LandOfSeeds(const Ledger& ledger, const FabricClass& polygons, const Boxes& boxes) {
  Features lands;
  for (const Window& window : GroupIntoWindows(boxes)) {
    const Past past(polygons, Widened(window.bounds, ledger.Tolerance()));
    const State* land = nullptr;
    for (size_t i = 0; i < past.States().size(); ++i) {
      const State& state = past.States()[i];
      if (past.IsFirst(i)) land = nullptr;
      if (state.isCurrent) land = &state;
      if (land && state.seed && !past.EndOf(i)) lands.push_back({&polygons, state.seed, land->shape});
    }
  }
  return lands;
}

}  // namespace kelvo::parcels
