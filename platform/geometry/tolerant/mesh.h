#pragma once

#include <functional>
#include <span>
#include <vector>

#include "geometry/linework.h"

namespace kelvo::geo {

// The places at which shapes have vertices, each once within the tolerance, and the segments that pass through them.
class Mesh {
 public:
  struct Stop {
    size_t place;
    double fraction;
  };
  // A segment with its stops in their order; the first and the last are its ends.
  struct Edge {
    Segment segment;
    size_t part;
    std::vector<Stop> stops;
  };
  // How a shape is drawn anew: where the places are, at which stops of an edge, and where the middle of an arc between
  // two of them goes.
  struct Pen {
    const std::vector<Vertex>& places;
    std::function<std::vector<Stop>(const Edge&)> stops;
    std::function<Vertex(const Vertex& middle, size_t from, size_t to)> middle;
  };

  // Places lie where `first` has them, then where the earliest shape does. The shapes must outlive the mesh.
  Mesh(std::span<const Shape* const> shapes, std::span<const Vertex> first, double tolerance);

  const std::vector<Vertex>& Places() const { return m_places.Places(); }
  // Of one of `first`.
  size_t PlaceOf(const Vertex& vertex) const { return m_places.Nearest(vertex).value(); }
  // A point has one edge without length.
  const std::vector<Edge>& EdgesOf(size_t shape) const { return m_edges[shape]; }
  // A polyline or polygon; z and m stay its own.
  Shape Draw(size_t shape, const Pen& pen) const;

 private:
  size_t PlaceFor(const Vertex& vertex, size_t shape);
  void AddEdges(size_t shape);
  void AddPassingStops();
  void DrawEdge(const Edge& edge, const Pen& pen, Shape* part) const;

  std::span<const Shape* const> m_shapes;
  double m_tolerance;
  Linework m_linework;
  PlaceIndex m_places;
  std::vector<std::vector<Edge>> m_edges;
};

}  // namespace kelvo::geo
