#pragma once

#include <optional>

#include "geometry/linework.h"
#include "networks/parcels/ledger.h"

// Keeps lines and points in step with the parcels.
namespace kelvo::parcels {

// Lines, to be found by where they run. A parcel is bounded by those of its own floor, and where that has none, by
// those of others.
class LineSet {
 public:
  LineSet(const Ledger& ledger, Features lines);

  void Add(Feature line);
  const Features& All() const { return m_lines; }
  std::vector<const Feature*> Along(const Shape& shape) const;
  // The places in All of those that bound the parcel, ascending.
  std::vector<size_t> Bounding(const Feature& parcel) const;
  // Each once, in their order.
  Features Along(const Features& parcels) const;
  // Where none of that floor runs along the shape. One that merely touches it may go with other parcels.
  std::vector<Shape> Gaps(const Shape& shape, int64_t floor) const;
  // Whether some run along all of the shape, of whichever floors.
  bool Close(const Shape& shape) const;
  // The sides of the parcel that have no line of its own floor.
  std::vector<Shape> SidesLeftToOtherFloors(const Feature& parcel) const;
  // Whether some of the line runs along others of its floor.
  bool Touches(const Feature& line) const;

 private:
  // Those of that floor, or of all, that run along the shape.
  Linework OnFloor(const Shape& shape, std::optional<int64_t> floor) const;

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

// The places of points. One that lies within the XY tolerance of another, and as high, is the same corner.
class Corners {
 public:
  explicit Corners(const Ledger& ledger) : m_ledger(ledger), m_places(ledger.Tolerance()) {}

  // By the order of their adding.
  std::vector<size_t> At(const Vertex& place) const;
  bool Has(const Vertex& place) const { return !At(place).empty(); }
  void Add(const Vertex& place) { m_places.Add(place); }

 private:
  const Ledger& m_ledger;
  PlaceIndex m_places;
};

// A point wherever no current one lies within the tolerances.
void EnsurePoints(const Ledger& ledger, std::span<const Vertex> places, const Guid& record);

inline constexpr std::string_view kMeasurements[] = {kDirection, kDistance, kRadius, kDirectionAccuracy,
                                                     kDistanceAccuracy};
enum class Inheritance { Everything, Measurements };

// A stretch of the line as a new line of that class. Of a straight one it has the direction and its share of the
// distance; of any other, unless it is all but the whole, no measurements. Without a record it has that of the line.
Feature PieceOf(const Feature& line, Shape stretch, const FabricClass& of, const Guid& record,
                Inheritance inheritance = Inheritance::Everything);

// Covers the boundaries of these parcels, and of no other land, with lines of that type: with pieces of the models
// where no line is, and with new lines where none of those is either. Gives the current lines around them.
LineSet EnsureLines(const Ledger& ledger, const FabricClass& polygons, const Features& parcels, const Features& models,
                    const Guid& record, Inheritance inheritance = Inheritance::Everything);

// A line that nothing needs any more, or not all of it.
struct Surplus {
  Feature line;
  std::vector<Shape> needed;
};
// Those of the lines that bound none of the chosen parcels of their type, and no land that a seed is to get back. Where
// one does in part, what bounded the former parcels alone is not needed: left inside others, it would cut them in two
// when they are built again.
std::vector<Surplus> FindSurplus(const Ledger& ledger, const Features& lines, const Features& former,
                                 Choice parcels = IsParcel);
// Retires these lines, puts pieces in the place of what is needed, and retires the points that only they used: those
// without a chosen line or connection, but no fixed ones.
void RetireSurplus(const Ledger& ledger, const std::vector<Surplus>& surplus, const Guid& record,
                   Choice users = IsCurrent);

}  // namespace kelvo::parcels
