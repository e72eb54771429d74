/*
 * Fills in the area and misclose columns of a parcel's row and leaves storing it to the caller.
 * The calculated area takes its unit from the stated one, so that must be put first. For the
 * misclose, the lines on the outer ring become legs, each turned to the ring's direction, and a
 * search joins them into a chain that goes round once. The surveyed vectors of a perfect chain add
 * up to 0; what is left over is the misclose.
 */
#include "networks/parcels/measures.h"

#include <cmath>
#include <complex>
#include <numbers>

#include "geometry/measure.h"
#include "networks/parcel_operations.h"

namespace kelvo::parcels {
namespace {

// Of the sum of the distances: what is less is the rounding of sines.
constexpr double kLeastMisclose = 1e-12;

std::optional<double> StatedAreaIn(const Feature& parcel, const Variant& unit) {
  const std::optional<double> area = parcel.Number(kStatedArea);
  // An equal unit needs no conversion, so the area passes even when its code is no area unit.
  if (!area || parcel[kStatedAreaUnit] == unit) return area;
  const std::optional<Unit> from = AreaUnitOf(parcel[kStatedAreaUnit]), to = AreaUnitOf(unit);
  return from && to ? std::optional(Convert(*area, *from, *to)) : std::nullopt;
}

// The surveyed way round a ring.
class Traverse {
 public:
  struct Sum {
    std::complex<double> way;
    double distance = 0;
  };

  explicit Traverse(Shape ring)
      : m_ring(std::move(ring)), m_length(Length(m_ring)), m_slack(4 * TolerancesOf(m_ring.reference).xy) {}

  void Add(const Feature& line) {
    const std::optional<double> direction = line.Number(kDirection), distance = line.Number(kDistance);
    if (!direction || !distance || line.shape.PartCount() != 1 || !StretchesOff(line.shape, m_ring).empty()) return;
    const auto along = [&](double ratio) { return Locate(m_ring, PointAlong(line.shape, ratio, true)).along; };
    const double start = along(0), end = along(1);
    // Judged a quarter of the way along, since a line may cover more than half the ring. On a ring
    // of 400, a line from 300 by way of 0 to 50 has its quarter at 337.5, which is 37.5 ahead.
    // Drawn the other way it has it at 12.5, which is 362.5 ahead of 50, and so it runs backward.
    const bool isForward = Ahead(start, along(0.25)) < m_length / 2;
    const double angle = *direction * std::numbers::pi / 180, signedDistance = isForward ? *distance : -*distance;
    m_legs.push_back({isForward ? start : end,
                      isForward ? end : start,
                      Length(line.shape),
                      {signedDistance * std::polar(1.0, angle), *distance}});
  }

  // Lines may lie on each other: it takes a chain of them that goes round once.
  std::optional<Sum> Close() const {
    if (m_legs.empty()) return std::nullopt;
    const double mark = m_legs.front().begin + m_legs.front().length / 2;
    for (const Leg& first : m_legs) {
      // A chain that goes round must cover the mark, so it is enough to begin with the legs that
      // do.
      if (Ahead(first.begin, mark) > first.length) continue;
      if (const std::optional<Sum> sum = CloseFrom(first)) return sum;
    }
    return std::nullopt;
  }

 private:
  // In the direction of the ring.
  struct Leg {
    double begin, end, length;
    Sum sum;
  };

  double Ahead(double from, double to) const { return std::fmod(to - from + m_length, m_length); }
  // The shift by the slack lets b begin a little before a ends; without it, a start just behind
  // would count as almost a whole ring ahead.
  bool Joins(const Leg& a, const Leg& b) const { return Ahead(a.end - m_slack, b.begin) <= 2 * m_slack; }

  std::optional<Sum> CloseFrom(const Leg& first) const {
    std::vector<std::pair<const Leg*, Sum>> open{{&first, first.sum}};
    std::vector<bool> isTried(m_legs.size());
    while (!open.empty()) {
      // A copy, since pop_back destroys the element.
      const auto [last, sum] = open.back();
      open.pop_back();
      if (Joins(*last, first)) return sum;
      for (size_t i = 0; i < m_legs.size(); ++i) {
        const Leg& next = m_legs[i];
        // A leg longer than the way left to the start of the first would run into a second round.
        const bool overshoots = next.length > Ahead(next.begin, first.begin) + 2 * m_slack;
        if (isTried[i] || !Joins(*last, next) || overshoots) continue;
        isTried[i] = true;
        open.emplace_back(&next, Sum{sum.way + next.sum.way, sum.distance + next.sum.distance});
      }
    }
    return std::nullopt;
  }

  Shape m_ring;
  double m_length, m_slack;
  std::vector<Leg> m_legs;
};

}  // namespace

std::optional<Unit> AreaUnitOf(const Variant& code) {
  return code.IsInteger() ? FindAreaUnit(static_cast<int32_t>(code.Integer())) : std::nullopt;
}

void PutStatedArea(const Feature& parcel, std::span<const AreaShare> shares, int32_t areaUnit) {
  const Variant unit = areaUnit == kCommonAreaUnit ? (*shares.front().source)[kStatedAreaUnit] : Variant(areaUnit);
  double sum = 0;
  bool isKnown = true;
  for (const AreaShare& share : shares) {
    const std::optional<double> area = StatedAreaIn(*share.source, unit);
    isKnown = isKnown && area && (areaUnit != kCommonAreaUnit || (*share.source)[kStatedAreaUnit] == unit);
    sum += area.value_or(0) * share.factor;
  }
  // Factors may be negative: 500 less 620 gives -120, which is written as null, while 0 stays a
  // known area.
  isKnown = isKnown && sum >= 0;
  parcel.Put(kStatedArea, isKnown ? Variant(sum) : Variant::Null());
  parcel.Put(kStatedAreaUnit, isKnown ? unit : Variant::Null());
}

void PutCalculatedArea(const Feature& parcel) {
  const double area = AreaInSquareMetres(parcel.shape) / AreaUnitOf(parcel[kStatedAreaUnit]).value_or(Unit()).factor;
  parcel.Put(kCalculatedArea, std::isfinite(area) ? Variant(area) : Variant::Null());
}

void PutMisclose(const Feature& parcel, const LineSet& lines) {
  std::optional<Traverse::Sum> sum;
  if (parcel.shape.OuterRingCount() == 1) {
    Traverse traverse(parcel.shape.PartAt(0));
    for (const size_t i : lines.Bounding(parcel)) traverse.Add(lines.All()[i]);
    sum = traverse.Close();
  }
  // A sum within the rounding counts as 0, and the ratio is then null. With a distance of 400 and
  // a misclose of 0.02 the ratio is 20000.
  const double misclose = sum && std::abs(sum->way) > kLeastMisclose * sum->distance ? std::abs(sum->way) : 0;
  parcel.Put(kMiscloseDistance, sum ? Variant(misclose) : Variant::Null());
  parcel.Put(kMiscloseRatio, misclose > 0 ? Variant(sum->distance / misclose) : Variant::Null());
}

}  // namespace kelvo::parcels
