#pragma once

#include <vector>

#include "geometry/shape.h"

namespace kelvo {

// A line or polygon that many small shapes are compared with, such as the street round all blocks of a town. Each of
// them needs only what lies round it.
class LongShape {
 public:
  // The shape must outlive it.
  explicit LongShape(const Shape& whole);

  // The same shape within the box. No segment is cut: arcs stay arcs, and ends are ends. Beyond the box the shape runs
  // straight past it, and parts that stay clear of it are left out. Throws HResultError.
  Shape Around(const Envelope& box) const;

 private:
  // A few segments in a row, from vertex to vertex.
  struct Stretch {
    size_t from, to;
    Envelope box;
  };
  struct Path {
    Envelope box;
    std::vector<Stretch> stretches;
  };

  const Shape& m_whole;
  std::vector<Path> m_paths;  // by part
};

}  // namespace kelvo
