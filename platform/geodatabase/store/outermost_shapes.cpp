#include "geodatabase/store/outermost_shapes.h"

#include <bit>
#include <cmath>

#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geometry/shape.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

// A node of an R-tree begins with its depth and its count of cells; a cell is an id and four floats. All big-endian.
constexpr size_t kCountAt = 2, kCellsAt = 4, kIdBytes = 8, kCellBytes = 24;

// The index rounds outwards to floats, by a few parts in ten million.
constexpr double kRounding = 1e-6;

uint32_t BigEndian(std::string_view bytes) {
  uint32_t number = 0;
  for (const unsigned char byte : bytes) number = number << 8 | byte;
  return number;
}

// SQL has no way to ask for it but to read the whole index.
HRESULT ReadIndexBounds(Store& store, const String& index, Envelope* bounds) {
  CachedStatement root;
  RETURN_IF_FAILED(store.Prepare("SELECT data FROM " + QuoteName(index + "_node") + " WHERE nodeno = 1", &root));
  if (const HRESULT found = root->Step(); found != S_OK) return found;
  const std::string_view node = root->Blob(0);
  const size_t end = node.size() < kCellsAt ? 0 : kCellsAt + kCellBytes * BigEndian(node.substr(kCountAt, 2));
  for (size_t cell = kCellsAt; cell < end && end <= node.size(); cell += kCellBytes) {
    const auto side = [&](size_t at) {
      return std::bit_cast<float>(BigEndian(node.substr(cell + kIdBytes + 4 * at, 4)));
    };
    bounds->Include(side(0), side(2));
    bounds->Include(side(1), side(3));
  }
  return S_OK;
}

double Margin(double value) { return std::abs(value) * kRounding; }

}  // namespace

HRESULT AppendOutermostRows(Store& store, const DatasetEntry& entry, SqlText* sql) {
  Envelope bounds;
  *sql << " FROM " << QuoteName(entry.tableName);
  if (!entry.spatialIndex.empty()) RETURN_IF_FAILED(ReadIndexBounds(store, entry.spatialIndex, &bounds));
  if (bounds.IsEmpty() || !std::isfinite(bounds.Width() + bounds.Height())) return S_OK;
  const std::pair<const char*, double> sides[] = {{"minx <= ", bounds.xMin + Margin(bounds.xMin)},
                                                  {"miny <= ", bounds.yMin + Margin(bounds.yMin)},
                                                  {"maxx >= ", bounds.xMax - Margin(bounds.xMax)},
                                                  {"maxy >= ", bounds.yMax - Margin(bounds.yMax)}};
  SqlText outermost;
  for (const auto& [side, limit] : sides) {
    outermost.Separate(" UNION ALL ") << "SELECT id FROM " << QuoteName(entry.spatialIndex) << " WHERE " << side
                                      << Cell::OfReal(limit);
  }
  *sql << " WHERE " << QuoteName(entry.table->fields[entry.table->objectId].name) << " IN (" << outermost << ")";
  return S_OK;
}

}  // namespace kelvo
