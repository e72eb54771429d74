#pragma once

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "geometry/shape.h"

// Finding neighbours among many things in memory. Things go by the number of their adding, from 0; adding and asking
// may take turns.
namespace kelvo {

// Belongs to the thread that made it.
class BoxIndex {
 public:
  BoxIndex();
  BoxIndex(BoxIndex&&) noexcept;
  BoxIndex& operator=(BoxIndex&&) noexcept;
  ~BoxIndex();

  // An empty box takes a number and is never found.
  void Add(const Envelope& box);
  // Those within the reach of the box, ascending.
  std::vector<size_t> Meeting(const Envelope& box, double reach) const;

 private:
  struct Box {
    double xMin, yMin, xMax, yMax;
  };
  class Tree;

  size_t IndexedCount() const;
  void IndexNewBoxes() const;

  std::vector<Box> m_boxes;
  // Each holds the boxes behind those of the one before it, and at most half as many.
  mutable std::vector<std::unique_ptr<Tree>> m_trees;
};

class PlaceIndex {
 public:
  explicit PlaceIndex(double tolerance) : m_tolerance(tolerance) {}

  size_t Add(const Vertex& place);
  const std::vector<Vertex>& Places() const { return m_places; }
  // Those within the tolerance in x and y, the nearest first.
  std::vector<size_t> Near(const Vertex& place) const;
  std::optional<size_t> Nearest(const Vertex& place) const;

 private:
  using Cell = std::pair<double, double>;
  struct CellHash {
    size_t operator()(const Cell& cell) const;
  };

  Cell CellOf(double x, double y) const;

  double m_tolerance;
  std::vector<Vertex> m_places;
  std::unordered_multimap<Cell, size_t, CellHash> m_cells;
};

}  // namespace kelvo
