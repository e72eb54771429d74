/*
 * Moves the vertices of several shapes at once, so that places they share within the tolerance
 * stay shared. Both entry points build one mesh over all the shapes and redraw them through a pen.
 * SnapTogether leaves the places where the mesh has them, while MoveTogether first works out in
 * Shifts where each one goes. There the order counts: the given moves are entered first, then the
 * polylines as carriers, then Settle runs, and only after that do the new places and corners hold
 * for drawing.
 */
#include "geometry/snapping.h"

#include <algorithm>
#include <complex>

#include "base/deadline.h"
#include "geometry/areas.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/overlay.h"
#include "geometry/tolerant/mesh.h"

namespace kelvo {
namespace {

using geo::Mesh;
// As a complex number, so that a shift with a turn and a scale is one product.
using Vector = std::complex<double>;

constexpr int kMostSweeps = 10'000;
// Of the resolution: a smaller shift is none.
constexpr double kSmallestShift = 0.01;

// How far each place of a mesh goes.
class Shifts {
 public:
  Shifts(const Mesh& mesh, std::span<const PlaceMove> moves, double resolution)
      : m_mesh(mesh), m_resolution(resolution), m_places(mesh.Places()), m_states(m_places.size(), State::Free) {
    // Each move must start at a vertex the mesh was given as one of its first, since PlaceOf
    // expects to find a place there.
    for (const PlaceMove& move : moves) {
      const size_t place = mesh.PlaceOf(move.from);
      // Of two moves from one place the first counts. A move too small to shift anything still
      // marks its place as given, which pins it against being carried by a line.
      if (std::exchange(m_states[place], State::Given) == State::Given) continue;
      if (Distance(m_places[place], move.to) > Smallest()) m_places[place] = move.to;
    }
  }

  const std::vector<Vertex>& NewPlaces() const { return m_places; }
  bool Moves(size_t place) const { return !geo::SamePlace(m_places[place], m_mesh.Places()[place]); }

  // Of two lines through a place the first carries it.
  void AddCarrier(const std::vector<Mesh::Edge>& line) {
    // The places since the last fixed one. A run ends at a given place or at the end of the part:
    // with stops A, B, C, D and C given, B is carried by A and C, and nothing lies between C and
    // D.
    std::vector<size_t> run;
    for (size_t i = 0; i < line.size(); ++i) {
      if (i == 0 || line[i - 1].part != line[i].part) run = {line[i].stops.front().place};
      const bool endsPart = i + 1 == line.size() || line[i + 1].part != line[i].part;
      for (const Mesh::Stop& stop : std::span(line[i].stops).subspan(1)) {
        run.push_back(stop.place);
        if (m_states[stop.place] != State::Given && !(endsPart && &stop == &line[i].stops.back())) continue;
        AddCarried(run);
        run = {stop.place};
      }
    }
  }

  // A carried place may be the end of a line that carries others, also in a circle.
  void Settle() {
    for (int sweep = 0; sweep < kMostSweeps; ++sweep) {
      CheckDeadline();
      bool hasChanged = false;
      // Places are changed within the sweep, so a later entry already follows the new position of
      // an earlier one.
      for (const Carried& carried : m_carried) {
        // Reckoned from the old position in the mesh, not from the current one, so repeated sweeps
        // do not add up shifts.
        const Vertex wanted = Carry(m_mesh.Places()[carried.place], carried.from, carried.to);
        if (Distance(wanted, m_places[carried.place]) <= Smallest()) continue;
        m_places[carried.place] = wanted;
        hasChanged = true;
      }
      if (!hasChanged) return;
    }
    Fail(E_FAIL, "The lines that end on each other do not come to rest.");
  }

  // Where a vertex goes with the two places.
  Vertex Carry(Vertex vertex, size_t from, size_t to) const {
    const Vertex &a = m_mesh.Places()[from], &b = m_mesh.Places()[to];
    // For a at (0,0), b at (10,0) and a vertex at (5,0) the share is 0.5; if only b shifts, by
    // (0,2), the vertex shifts by (0,1). When both ends are one place, as in a closed line, there
    // is no length to divide by and the vertex takes the shift of that place whole.
    const Vector share = from == to ? Vector() : Vector(vertex.x - a.x, vertex.y - a.y) / Vector(b.x - a.x, b.y - a.y);
    const Vector shift = ShiftOf(from) + share * (ShiftOf(to) - ShiftOf(from));
    vertex.x += shift.real();
    vertex.y += shift.imag();
    return vertex;
  }

  // The ends, the places that were moved, and those that would otherwise be left beside the edge.
  std::vector<Mesh::Stop> CornersOf(const Mesh::Edge& edge) const {
    std::vector<Mesh::Stop> corners{edge.stops.front()};
    AddCorners(edge.stops, &corners);
    return corners;
  }

 private:
  // Given places are set by a move, carried ones follow the two ends of a run, and free ones stay
  // where the mesh has them.
  enum class State { Free, Given, Carried };
  struct Carried {
    size_t place, from, to;
  };

  double Smallest() const { return kSmallestShift * m_resolution; }

  Vector ShiftOf(size_t place) const {
    return {m_places[place].x - m_mesh.Places()[place].x, m_places[place].y - m_mesh.Places()[place].y};
  }

  void AddCarried(const std::vector<size_t>& run) {
    for (const size_t place : run) {
      // A closed line meets its own end again, which must not carry itself. Taking only free
      // places also keeps each place to one carrier.
      if (place == run.front() || place == run.back() || m_states[place] != State::Free) continue;
      m_states[place] = State::Carried;
      m_carried.push_back({place, run.front(), run.back()});
    }
  }

  // All behind the first.
  void AddCorners(std::span<const Mesh::Stop> stops, std::vector<Mesh::Stop>* corners) const {
    // Zero stands for no corner, since the first stop is never a candidate.
    size_t corner = 0;
    double farthest = m_resolution;
    for (size_t i = 1; i + 1 < stops.size(); ++i) {
      const size_t place = stops[i].place;
      // Given places that moved are infinitely far and so always become corners. The first of
      // several splits the edge, and the others are found in the recursion.
      const double distance =
          m_states[place] == State::Given && Moves(place)
              ? std::numeric_limits<double>::infinity()
              : Distance(Carry(m_mesh.Places()[place], stops.front().place, stops.back().place), m_places[place]);
      if (distance <= farthest) continue;
      farthest = distance;
      corner = i;
    }
    if (corner == 0) return corners->push_back(stops.back());
    // Both halves share the corner, but it is added once, as the last stop of the first half. Each
    // half has fewer stops than the whole, so the recursion ends.
    AddCorners(stops.first(corner + 1), corners);
    AddCorners(stops.subspan(corner), corners);
  }

  const Mesh& m_mesh;
  double m_resolution;
  // Indexed like the places of the mesh, which keep the old positions; a shift is the difference
  // between the two.
  std::vector<Vertex> m_places;
  std::vector<State> m_states;
  std::vector<Carried> m_carried;
};

bool IsValid(const Shape& polygon) { return geo::IsTrue(GEOSisValid_r(geo::Geos(), geo::ToGeos(polygon).get())); }

void JudgeRings(const Shape& before, MovedShape* moved) {
  // Only a copy is simplified, so the caller gets the shape as it was drawn.
  Shape mended = moved->shape;
  Simplify(&mended);
  if (ThickPieces(mended).empty()) {
    moved->collapsed = true;
    return;
  }
  // A polygon that was already invalid before the move is not reported for that.
  moved->corrupted = !IsValid(moved->shape) && IsValid(before);
  // Once parts are gone, the same index no longer means the same ring, so a collapsed shape is not
  // compared.
  for (size_t part = 0; !moved->collapsed && part < before.PartCount(); ++part) {
    // A ring that turned over changes the sign of its area: 12 before and -3 after give -36.
    if (geo::SignedArea(before, part) * geo::SignedArea(moved->shape, part) < 0) moved->corrupted = true;
  }
}

}  // namespace

// The tolerance is a multiple of that of the first shape's reference, which stands for all: 2 at
// 0.001 makes 0.002.
std::vector<Shape> SnapTogether(std::span<const Shape* const> shapes, double tolerances) {
  if (shapes.empty()) return {};
  const double tolerance = tolerances * TolerancesOf(shapes.front()->reference).xy;
  const Mesh mesh(shapes, {}, tolerance);
  // Arcs that run together get one middle, and so the same chords.
  PlaceIndex middles(tolerance);
  // The first arc drawn sets x and y of the middle for later ones within the tolerance; z and m
  // stay each arc's own.
  const auto sharedMiddle = [&](const Vertex& middle, size_t, size_t) {
    const auto known = middles.Nearest(middle);
    const Vertex place = middles.Places()[known ? *known : middles.Add(middle)];
    return Vertex{place.x, place.y, middle.z, middle.m};
  };
  const Mesh::Pen pen{mesh.Places(), [](const Mesh::Edge& edge) { return edge.stops; }, sharedMiddle};
  std::vector<Shape> snapped;
  for (size_t i = 0; i < shapes.size(); ++i) snapped.push_back(mesh.Draw(i, pen));
  return snapped;
}

std::vector<MovedShape> MoveTogether(std::span<const Shape* const> shapes, std::span<const PlaceMove> moves) {
  if (shapes.empty()) return {};
  const Tolerances& tolerances = TolerancesOf(shapes.front()->reference);
  std::vector<Vertex> given;
  for (const PlaceMove& move : moves) given.push_back(move.from);
  const Mesh mesh(shapes, given, tolerances.xy);
  Shifts shifts(mesh, moves, tolerances.xyResolution);
  // Only polylines carry places; a polygon follows its places but pulls no others along.
  for (size_t i = 0; i < shapes.size(); ++i) {
    if (shapes[i]->type == GeometryType::Polyline) shifts.AddCarrier(mesh.EdgesOf(i));
  }
  shifts.Settle();

  const Mesh::Pen pen{shifts.NewPlaces(), [&](const Mesh::Edge& edge) { return shifts.CornersOf(edge); },
                      [&](const Vertex& middle, size_t from, size_t to) { return shifts.Carry(middle, from, to); }};
  // Asks the corners rather than the shape's own vertices, because an edge also changes when a
  // place it merely passes through has moved.
  const auto changes = [&](const Mesh::Edge& edge) {
    return std::ranges::any_of(shifts.CornersOf(edge), [&](const Mesh::Stop& at) { return shifts.Moves(at.place); });
  };
  std::vector<MovedShape> changed;
  for (size_t i = 0; i < shapes.size(); ++i) {
    if (std::ranges::none_of(mesh.EdgesOf(i), changes)) continue;
    // Starts as a copy of the original, together with its index among the shapes; unchanged shapes
    // are left out of the result.
    MovedShape& moved = changed.emplace_back(MovedShape{i, *shapes[i]});
    if (moved.shape.type == GeometryType::Point) {
      const Vertex own = moved.shape.VertexAt(0), &place = shifts.NewPlaces()[mesh.EdgesOf(i)[0].stops[0].place];
      moved.shape.PutVertex(0, {place.x, place.y, own.z, own.m});
      continue;
    }
    moved.shape = mesh.Draw(i, pen);
    moved.collapsed = moved.shape.PartCount() < shapes[i]->PartCount();
    if (moved.shape.type == GeometryType::Polygon) JudgeRings(*shapes[i], &moved);
  }
  return changed;
}

}  // namespace kelvo
