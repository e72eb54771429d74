/*
 * Adjusts the places of stations to observed distances and directions by repeated linear least
 * squares. Each step of Adjust gathers all observations, and the starting place of each station,
 * into fresh NormalEquations, solves them for corrections and moves the stations that are not
 * held. Observations name stations by their position in the list, and Unknowns maps that position
 * to columns of the equations.
 */
#include "networks/parcels/least_squares.h"

#include <cmath>
#include <eigen3/Eigen/SparseCholesky>
#include <numbers>

#include "base/deadline.h"

namespace kelvo::parcels {
namespace {

constexpr int kMostSteps = 50;
// Negative, so that it can never be the index of an unknown; Add leaves out terms that carry it.
constexpr int kHeld = -1;

// The lower half of the normal equations, gathered row by row of the linearised observations.
class NormalEquations {
 public:
  // The slope of an observation by one unknown, which may be kHeld.
  struct Term {
    int unknown;
    double slope;
  };

  explicit NormalEquations(int unknowns) : m_right(Eigen::VectorXd::Zero(unknowns)) {}

  // The residual enters with a minus, as the solution is the correction that takes it away. The
  // accuracy must not be zero: 0.5 gives a weight of 4, and 0.1 one of 100.
  void Add(std::initializer_list<Term> terms, double residual, double accuracy) {
    const double weight = 1 / (accuracy * accuracy);
    for (const Term& row : terms) {
      if (row.unknown == kHeld) continue;
      m_right[row.unknown] -= weight * row.slope * residual;
      for (const Term& column : terms) {
        // The matrix is symmetric and the solver reads its lower half by default, so the upper
        // entries are left out.
        if (column.unknown == kHeld || column.unknown > row.unknown) continue;
        m_entries.emplace_back(row.unknown, column.unknown, weight * row.slope * column.slope);
      }
    }
  }

  std::optional<Eigen::VectorXd> Solve() const {
    Eigen::SparseMatrix<double> matrix(m_right.size(), m_right.size());
    // Entries for the same row and column are summed here, which is what adds up the observations.
    matrix.setFromTriplets(m_entries.begin(), m_entries.end());
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
    if (solver.info() != Eigen::Success) return std::nullopt;
    return solver.solve(m_right).eval();
  }

 private:
  std::vector<Eigen::Triplet<double>> m_entries;
  Eigen::VectorXd m_right;
};

// The unknowns of a station's x and y.
struct Unknowns {
  int x = kHeld, y = kHeld;
};

void AddObservation(const Observation& observation, std::span<const Vertex> places, std::span<const Unknowns> unknowns,
                    NormalEquations* equations) {
  const Vertex &a = places[observation.from], &b = places[observation.to];
  const double dx = b.x - a.x, dy = b.y - a.y, length = std::hypot(dx, dy);
  const bool isDistance = observation.kind == Observation::Kind::Distance;
  // The slopes at the far end; the near end has the same with the opposite sign. From (0, 0) to
  // (3, 4) a distance has 0.6 and 0.8, a direction 4/25 = 0.16 and -3/25 = -0.12. The two places
  // must differ, as both kinds divide by the length.
  const double byX = isDistance ? dx / length : dy / (length * length);
  const double byY = isDistance ? dy / length : -dx / (length * length);
  const Unknowns &from = unknowns[observation.from], &to = unknowns[observation.to];
  equations->Add({{from.x, -byX}, {from.y, -byY}, {to.x, byX}, {to.y, byY}}, observation.Residual(places),
                 observation.accuracy);
}

}  // namespace

double Observation::Residual(std::span<const Vertex> places) const {
  const double dx = places[to].x - places[from].x, dy = places[to].y - places[from].y;
  // The remainder brings the difference of two directions to within half a turn: 3.1 computed and
  // -3.1 observed differ by about -0.08, not 6.2.
  return kind == Kind::Distance ? std::hypot(dx, dy) - value
                                : std::remainder(std::atan2(dx, dy) - value, 2 * std::numbers::pi);
}

std::optional<std::vector<Vertex>> Adjust(std::span<const Station> stations, std::span<const Observation> observations,
                                          double convergence) {
  std::vector<Vertex> places;
  std::vector<Unknowns> unknowns;
  int count = 0;
  for (const Station& station : stations) {
    places.push_back(station.place);
    unknowns.push_back(station.isHeld ? Unknowns() : Unknowns{count, count + 1});
    if (!station.isHeld) count += 2;
  }
  if (count == 0) return places;
  for (int step = 0; step < kMostSteps; ++step) {
    CheckDeadline();
    NormalEquations equations(count);
    for (size_t i = 0; i < stations.size(); ++i) {
      // Measured from the starting place, not from the last step, so that a station is drawn back
      // to where it began however many steps are made.
      equations.Add({{unknowns[i].x, 1}}, places[i].x - stations[i].place.x, stations[i].accuracy);
      equations.Add({{unknowns[i].y, 1}}, places[i].y - stations[i].place.y, stations[i].accuracy);
    }
    for (const Observation& observation : observations) AddObservation(observation, places, unknowns, &equations);
    const std::optional<Eigen::VectorXd> corrections = equations.Solve();
    if (!corrections) break;
    bool hasSettled = true;
    for (size_t i = 0; i < stations.size(); ++i) {
      if (stations[i].isHeld) continue;
      const double dx = (*corrections)[unknowns[i].x], dy = (*corrections)[unknowns[i].y];
      places[i].x += dx;
      places[i].y += dy;
      // The corrections are already applied when they are tested, so the places returned include
      // the last one.
      hasSettled = hasSettled && std::hypot(dx, dy) <= convergence;
    }
    if (hasSettled) return places;
  }
  return std::nullopt;
}

}  // namespace kelvo::parcels
