#pragma once

#include "geometry/linework.h"
#include "networks/parcels/ledger.h"

// Keeps lines and points in step with the parcels.
namespace kelvo::parcels {

// Lines, to be found by where they run.
class LineSet {
 public:
  LineSet(const Ledger& ledger, Features lines);

  void Add(Feature line);
  const Features& All() const { return m_lines; }
  std::vector<const Feature*> Along(const Shape& shape) const;
  // Each once, in their order.
  Features Along(const Features& parcels) const;
  Features NotAlong(const Features& parcels) const;
  std::vector<Shape> Gaps(const Shape& shape) const { return m_linework.Gaps(shape); }

 private:
  Features Select(const Features& parcels, bool isAlong) const;

  Features m_lines;
  Linework m_linework;
};

// The current lines of their type around these parcels, which are of that class.
LineSet LinesAround(const Ledger& ledger, const FabricClass& polygons, const Features& parcels);
// Those of each parcel's type that run along its boundary, each once.
Features LinesOf(const Ledger& ledger, const Features& parcels, Choice choice = IsCurrent);
std::vector<Vertex> EndsOf(const Features& lines);
// The points at these places.
Features PointsAt(const Ledger& ledger, std::span<const Vertex> places, Choice choice);

// A point wherever no current one lies within the tolerances.
void EnsurePoints(const Ledger& ledger, std::span<const Vertex> places, const Guid& record);
// Covers the boundaries of these parcels, which are of that class: with copies of the models where no line is, and with
// new lines where none of those is either. Gives the current lines around them.
LineSet EnsureLines(const Ledger& ledger, const FabricClass& polygons, const Features& parcels, const Features& models,
                    const Guid& record);

// Those of the lines that bound none of the chosen parcels of their type.
Features UnusedLines(const Ledger& ledger, const Features& lines, Choice parcels);
// The chosen points at the ends of these lines on which no chosen line or connection ends, without the fixed ones.
Features UnusedPoints(const Ledger& ledger, const Features& lines, Choice choice);
// Retires those of the lines that bound no current parcel, and the points that only they used.
void RetireUnused(const Ledger& ledger, const Features& lines, const Guid& record);

}  // namespace kelvo::parcels
