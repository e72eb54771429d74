#include "geodatabase/store/outermost_shapes.h"

#include <bit>
#include <cmath>

#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geometry/shape.h"

namespace kelvo {
namespace {

// A node of an R-tree begins with its depth and its count of cells; a cell is an id and four floats. All big-endian.
constexpr size_t kCountAt = 2, kCellsAt = 4, kIdBytes = 8, kCellBytes = 24;

// The index rounds outwards to floats, by at most 1.6 parts in ten million.
constexpr double kRounding = 2e-7;

uint32_t BigEndian(std::string_view bytes) {
  uint32_t number = 0;
  for (const unsigned char byte : bytes) number = number << 8 | byte;
  return number;
}

// SQL has no way to ask for it but to read the whole index.
Envelope ReadIndexBounds(Store& store, const String& index) {
  Envelope bounds;
  CachedStatement root = store.Prepare("SELECT data FROM " + QuoteName(index + "_node") + " WHERE nodeno = 1");
  if (!root->Next()) return bounds;
  const std::string_view node = root->Blob(0);
  const size_t end = node.size() < kCellsAt ? 0 : kCellsAt + kCellBytes * BigEndian(node.substr(kCountAt, 2));
  for (size_t cell = kCellsAt; cell < end && end <= node.size(); cell += kCellBytes) {
    const auto side = [&](size_t at) {
      return std::bit_cast<float>(BigEndian(node.substr(cell + kIdBytes + 4 * at, 4)));
    };
    bounds.Include(side(0), side(2));
    bounds.Include(side(1), side(3));
  }
  return bounds;
}

struct Edge {
  double WithMargin() const { return limit + inwards * std::abs(limit) * kRounding; }

  const char *reaches, *measure;
  double limit;
  int inwards;
};

// None reaches further than a row whose shape lies exactly there, however many others do. Nothing when no such row is
// among the first.
std::optional<int64_t> FindRowAt(Store& store, const DatasetEntry& entry, const Edge& side) {
  const Fields& fields = entry.table->fields;
  return store.QueryInteger(
      Format(
          "SELECT r.%1 FROM (SELECT id FROM %2 WHERE %3? LIMIT 4) o CROSS JOIN %4 r ON r.%1 = o.id WHERE %5(r.%6) = ?",
          QuoteName(fields[entry.table->objectId].name), QuoteName(entry.spatialIndex), side.reaches,
          QuoteName(entry.tableName), side.measure, QuoteName(fields[entry.table->shape].name)),
      side.WithMargin(), side.limit);
}

}  // namespace

void AppendOutermostRows(Store& store, const DatasetEntry& entry, SqlText* sql) {
  *sql << " FROM " << QuoteName(entry.tableName);
  const Envelope bounds = entry.spatialIndex.empty() ? Envelope() : ReadIndexBounds(store, entry.spatialIndex);
  if (bounds.IsEmpty() || !std::isfinite(bounds.Width() + bounds.Height())) return;
  const Edge sides[] = {{"minx <= ", "ST_MinX", bounds.xMin, 1},
                        {"miny <= ", "ST_MinY", bounds.yMin, 1},
                        {"maxx >= ", "ST_MaxX", bounds.xMax, -1},
                        {"maxy >= ", "ST_MaxY", bounds.yMax, -1}};
  SqlText outermost;
  for (const Edge& side : sides) {
    outermost.Separate(" UNION ALL ") << "SELECT ";
    if (const std::optional<int64_t> row = FindRowAt(store, entry, side)) {
      outermost << std::to_string(*row);
    } else {
      outermost << "id FROM " << QuoteName(entry.spatialIndex) << " WHERE " << side.reaches
                << Cell::OfReal(side.WithMargin());
    }
  }
  *sql << " WHERE " << QuoteName(entry.table->fields[entry.table->objectId].name) << " IN (" << outermost << ")";
}

}  // namespace kelvo
