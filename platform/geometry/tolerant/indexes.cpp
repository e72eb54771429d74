/*
 * Finds the stored boxes that meet a given box, and the stored places within the tolerance of a
 * given one, both by the number in which they were added. BoxIndex keeps new boxes loose and moves
 * them into GEOS trees once a question finds too many of them; the trees cover consecutive ranges
 * of numbers, and the loose boxes follow the last range. PlaceIndex hashes places into square
 * cells much wider than the tolerance, so a question looks into four cells at most.
 */
#include "geometry/indexes.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"

namespace kelvo {
namespace {

using geo::Geos;

// So few are compared one by one.
constexpr size_t kMostLooseBoxes = 48;
constexpr size_t kNodeCapacity = 10;
// Wide enough that most questions need one cell.
constexpr double kTolerancesOfCell = 64;

}  // namespace

class BoxIndex::Tree {
 public:
  Tree(const std::vector<Box>& boxes, size_t first) : begin(first), end(boxes.size()) {
    if (!m_tree) throw std::bad_alloc();
    for (size_t i = begin; i < end; ++i) {
      // An inverted or NaN box stays out of the tree but keeps its number, so the later ones still
      // match m_boxes.
      if (!(boxes[i].xMin <= boxes[i].xMax)) continue;
      // Stored one higher, so that box 0 does not become a null pointer; Find takes the one off
      // again.
      GEOSSTRtree_insert_r(Geos(), m_tree.get(), Rectangle(boxes[i]).get(), reinterpret_cast<void*>(i + 1));
    }
  }

  void Find(const Box& box, std::vector<size_t>* found) const {
    const auto take = [](void* item, void* list) {
      static_cast<std::vector<size_t>*>(list)->push_back(reinterpret_cast<size_t>(item) - 1);
    };
    GEOSSTRtree_query_r(Geos(), m_tree.get(), Rectangle(box).get(), take, found);
  }

  const size_t begin, end;

 private:
  struct Deleter {
    void operator()(GEOSSTRtree* tree) const { GEOSSTRtree_destroy_r(Geos(), tree); }
  };

  static geo::Geom Rectangle(const Box& box) {
    return geo::Own(GEOSGeom_createRectangle_r(Geos(), box.xMin, box.yMin, box.xMax, box.yMax));
  }

  std::unique_ptr<GEOSSTRtree, Deleter> m_tree{GEOSSTRtree_create_r(Geos(), kNodeCapacity)};
};

// These are defined here because destroying the trees needs the complete Tree.
BoxIndex::BoxIndex() = default;
BoxIndex::BoxIndex(BoxIndex&&) noexcept = default;
BoxIndex& BoxIndex::operator=(BoxIndex&&) noexcept = default;
BoxIndex::~BoxIndex() = default;

void BoxIndex::Add(const Envelope& box) { m_boxes.push_back({box.xMin, box.yMin, box.xMax, box.yMax}); }

size_t BoxIndex::IndexedCount() const { return m_trees.empty() ? 0 : m_trees.back()->end; }

// A tree of GEOS takes nothing more once it was asked, so small ones are built anew with what has come since.
void BoxIndex::IndexNewBoxes() const {
  size_t begin = IndexedCount();
  // A tree less than twice as large as all that follows it is merged into the new one, which keeps
  // the trees few. With 49 boxes added before each question there is a tree of 49, then one of 98,
  // then 98 and 49, then one of 196.
  while (!m_trees.empty() && m_trees.back()->end - m_trees.back()->begin < 2 * (m_boxes.size() - begin)) {
    begin = m_trees.back()->begin;
    m_trees.pop_back();
  }
  m_trees.push_back(std::make_unique<Tree>(m_boxes, begin));
}

std::vector<size_t> BoxIndex::Meeting(const Envelope& box, double reach) const {
  std::vector<size_t> found;
  if (box.IsEmpty()) return found;
  if (m_boxes.size() - IndexedCount() > kMostLooseBoxes) IndexNewBoxes();
  const Box wide{box.xMin - reach, box.yMin - reach, box.xMax + reach, box.yMax + reach};
  for (const auto& tree : m_trees) tree->Find(wide, &found);
  // The trees answer in no promised order. Loose boxes have higher numbers than indexed ones, so
  // appending them keeps the result ascending, and Linework leaves its loops early because of
  // that.
  std::ranges::sort(found);
  for (size_t i = IndexedCount(); i < m_boxes.size(); ++i) {
    const Box& loose = m_boxes[i];
    if (loose.xMin <= wide.xMax && wide.xMin <= loose.xMax && loose.yMin <= wide.yMax && wide.yMin <= loose.yMax) {
      found.push_back(i);
    }
  }
  return found;
}

size_t PlaceIndex::CellHash::operator()(const Cell& cell) const {
  // Rounding may give -0.0, which equals 0.0 as a cell; std::hash must hash equal values alike, so
  // both find the same entries.
  return 31 * std::hash<double>()(cell.first) + std::hash<double>()(cell.second);
}

PlaceIndex::Cell PlaceIndex::CellOf(double x, double y) const {
  const double size = kTolerancesOfCell * m_tolerance;
  return {std::round(x / size), std::round(y / size)};
}

// Looks for no place already there; a caller that wants no duplicates asks Nearest first.
size_t PlaceIndex::Add(const Vertex& place) {
  m_cells.emplace(CellOf(place.x, place.y), m_places.size());
  m_places.push_back(place);
  return m_places.size() - 1;
}

std::vector<size_t> PlaceIndex::Near(const Vertex& place) const {
  // The corners of the square around the place tell the cells. With a tolerance of 1 the cells are
  // 64 wide, and x = 31.5 reaches from 30.5 in cell 0 to 32.5 in cell 1.
  const Cell low = CellOf(place.x - m_tolerance, place.y - m_tolerance);
  const Cell high = CellOf(place.x + m_tolerance, place.y + m_tolerance);
  std::vector<size_t> found;
  const auto look = [&](const Cell& cell) {
    for (auto [entry, end] = m_cells.equal_range(cell); entry != end; ++entry) {
      if (geo::Separation(m_places[entry->second], place) <= m_tolerance) found.push_back(entry->second);
    }
  };
  look(low);
  if (high != low) look(high);
  if (high.first != low.first && high.second != low.second) {
    look({low.first, high.second});
    look({high.first, low.second});
  }
  // Equal distances go by number, so the order does not depend on the hash table and Nearest can
  // take the front.
  std::ranges::sort(found, {}, [&](size_t i) { return std::pair(geo::Separation(m_places[i], place), i); });
  return found;
}

std::optional<size_t> PlaceIndex::Nearest(const Vertex& place) const {
  const std::vector<size_t> near = Near(place);
  return near.empty() ? std::nullopt : std::optional(near.front());
}

}  // namespace kelvo
