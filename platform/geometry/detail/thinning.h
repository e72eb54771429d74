#pragma once

#include <vector>

#include "geometry/shape.h"

namespace kelvo::geo {

// Drops vertices in place. Keeps its working memory from shape to shape.
// In both operations parts that collapse go, except the first, which keeps 2 vertices or, as a ring, 4.
class Thinner {
 public:
  // Douglas-Peucker, for a shape without arcs.
  void Generalise(Shape* shape, double offset);
  // Drops each vertex that has the x and y of the one before; an arc that loses one becomes straight.
  void DropRepeats(Shape* shape);

 private:
  void MarkFarVertices(const Shape& shape, size_t first, size_t last, double offset);
  bool Survives(const Shape& shape, size_t begin, size_t end) const;
  void Compact(Shape* shape);

  std::vector<uint8_t> m_kept;
  std::vector<std::pair<size_t, size_t>> m_pending;
};

}  // namespace kelvo::geo
