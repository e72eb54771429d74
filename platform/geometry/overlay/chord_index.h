#pragma once

#include <span>
#include <vector>

#include "geometry/shape.h"

namespace kelvo::geo {

// The chords that GEOS was given for some shapes, to find again where a place of its result came from.
class ChordIndex {
 public:
  struct Chord {
    Vertex from, to;
    uint32_t segment;  // among Segments()
  };

  // A point counts as a segment without length.
  explicit ChordIndex(std::span<const Shape* const> shapes);
  explicit ChordIndex(const Shape& shape) : ChordIndex(std::initializer_list<const Shape*>{&shape}) {}

  // Of all parts of all shapes, in their order.
  const std::vector<Segment>& Segments() const { return m_segments; }
  // Null when none lies within the reach.
  const Chord* Nearest(const Vertex& point, double reach = std::numeric_limits<double>::infinity()) const;
  // Whether a chord comes within the reach of the box.
  bool Meets(const Envelope& box, double reach) const;
  // Whether a vertex of the shape comes within the reach of a chord, or an end of a chord within that of the shape.
  bool Touches(const Shape& shape, double reach) const;

  // Whether the chords cross each other, or share their boxes, far more often than those of any real shape.
  bool IsTangled() const;

 private:
  struct Box {
    double xMin, yMin, xMax, yMax;
  };
  struct Search;
  struct Meetings;

  void Add(const Shape& shape);
  void Build(size_t node, size_t begin, size_t end);
  void Descend(size_t node, size_t begin, size_t end, Search* search) const;
  // Whether `fits` is true of a chord whose box meets that one.
  template <class Fits>
  bool AnyMeeting(const Box& box, size_t node, size_t begin, size_t end, const Fits& fits) const;
  void Meet(size_t chord, size_t node, size_t begin, size_t end, Meetings* meetings) const;

  std::vector<Segment> m_segments;
  std::vector<Chord> m_chords;
  // A binary tree over halves of m_chords; the children of node n are 2n and 2n + 1.
  std::vector<Box> m_boxes;
};

// GEOS works out every crossing, and a few thousand edges can have millions: minutes and gigabytes, in steps that
// cannot be interrupted. So what comes from a client is counted first. Throws E_INVALIDARG.
void RefuseTangle(const Shape& shape);

}  // namespace kelvo::geo
