#include "networks/parcels/former_land.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "base/deadline.h"
#include "geodatabase/row_histories.h"
#include "geodatabase/unsent_rows.h"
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
  Shape shape;
};

// The states of rows of one class, by object id and then in their order.
class Past {
 public:
  Past() = default;
  Past(const FabricClass& of, const IdSet& rows) {
    const Choice isCurrent = of.role == ClassRole::ParcelPolygons ? IsParcel : IsCurrent;
    for (const PastState& state : ReadRowHistories(of.table, rows)) {
      m_states.push_back(
          {state.objectId, state.from, !state.isDeleted && isCurrent({&of, state.row}), ShapeIn(state.row)});
      m_index.Add(m_states.back().shape.Bounds());
    }
  }
  // Of those that were ever in the area.
  Past(const FabricClass& of, const Envelope& area) : Past(of, GetRowsThatMet(of.table, InBox(area))) {}

  const std::vector<State>& States() const { return m_states; }
  std::vector<size_t> Near(const Envelope& box, double reach) const { return m_index.Meeting(box, reach); }

  bool IsFirst(size_t i) const { return i == 0 || m_states[i - 1].objectId != m_states[i].objectId; }
  // When the row ceased to be as in this state.
  std::optional<Moment> EndOf(size_t i) const {
    const bool isLast = i + 1 == m_states.size() || m_states[i + 1].objectId != m_states[i].objectId;
    return isLast ? std::nullopt : std::optional(m_states[i + 1].from);
  }
  bool EndsRetired(size_t i) const { return EndOf(i) && m_states[i].isCurrent && !m_states[i + 1].isCurrent; }
  // None for a row that has not changed since the history began.
  std::span<const State> StatesOf(int64_t objectId) const {
    const auto [first, end] = std::ranges::equal_range(m_states, objectId, {}, &State::objectId);
    return {first, end};
  }
  const State* FirstOf(int64_t objectId) const {
    const std::span<const State> states = StatesOf(objectId);
    return states.empty() ? nullptr : &states.front();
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
      if (!claim.land->Bounds().Widened(m_tolerance).Intersects(area)) continue;
      reach.Union(claim.seed->shape.Bounds());
      m_claims.push_back(claim);
      m_claimIndex.Add(claim.land->Bounds());
    }
    m_parcels = Past(polygons, reach.Widened(m_tolerance));
    const FabricClass& ofLines = *ledger.Partner(polygons);
    IdSet ids;
    for (const Feature& line : lines.All()) ids.Add(line.row->Id());
    m_unsent = GetUnsentRows(ofLines.table, ids);
    if (!IsAllNew()) m_drawn = Past(ofLines, area.Widened(m_tolerance));
  }

  // Where never was a parcel. But a copy may lack those that the office has there.
  bool IsAllNew() const { return !m_unsent && m_retired.empty() && m_parcels.States().empty(); }

  // Whether no line of the loop was drawn since a parcel was there, or at all; in a copy, by the crew.
  bool Holds(const Shape& loop) const {
    const std::optional<Moment> left = LastLeft(WidePlaceIn(loop));
    return std::ranges::none_of(m_lines.Along(loop), [&](const Feature* line) {
      if (m_unsent && !m_unsent->Contains(line->row->Id())) return false;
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
    // An adjustment may have moved both since.
    const std::span<const State> states = m_drawn.StatesOf(line.objectId);
    Envelope box;
    for (const State& state : states) box.Union(state.shape.Bounds());
    const auto runsAlong = [&](const Shape& land) {
      return std::ranges::any_of(states,
                                 [&](const State& state) { return !StretchesAlong(state.shape, land).empty(); });
    };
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
                    (std::ranges::any_of(m_ledger.Around(polygons, {box}, IsAny), runsAlong, &Feature::shape) ||
                     std::ranges::any_of(Past(*polygons, box).States(), runsAlong, &State::shape));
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
  std::optional<IdSet> m_unsent;
};

}  // namespace

std::vector<Shape> WithoutFormerLand(const Ledger& ledger, const FabricClass& polygons, const LineSet& lines,
                                     std::span<const Claim> claims, std::vector<Shape> loops) {
  if (loops.empty()) return loops;
  Envelope area;
  for (const Shape& loop : loops) area.Union(loop.Bounds());
  const FormerLand former(ledger, polygons, lines, claims, area);
  if (former.IsAllNew()) return loops;
  std::erase_if(loops, [&](const Shape& loop) {
    CheckDeadline();
    return former.Holds(loop);
  });
  return loops;
}

Features LandOfSeeds(const Ledger& ledger, const FabricClass& polygons, const Boxes& boxes) {
  Features lands;
  for (const Window& window : GroupIntoWindows(boxes)) {
    // Most places have a long past and no seed.
    const IdSet rows = GetRowsThatMet(polygons.table, InBox(window.bounds.Widened(ledger.Tolerance())));
    const Features seeds = ledger.Search(polygons, {.where = Format("%s <> 0", kIsSeed), .ids = rows}, IsCurrent);
    IdSet ids;
    for (const Feature& seed : seeds) ids.Add(seed.row->Id());
    const Past past(polygons, ids);
    for (const Feature& seed : seeds) {
      const auto states = past.StatesOf(seed.row->Id()) | std::views::reverse;
      const auto land = std::ranges::find(states, true, &State::isCurrent);
      if (land != states.end()) lands.push_back({&polygons, seed.row, land->shape});
    }
  }
  return lands;
}

}  // namespace kelvo::parcels
