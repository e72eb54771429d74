/*
 * Reads the chosen rows into memory, picks one polygon for each, projects it where a reference is
 * given, and then divides them in turn. Results are collected aside and handed over at the end, so
 * a failure leaves the caller's list empty, while a missed crossing still gives out those divided
 * before it.
 */
#include "parcelfabric/divide/stored_polygons.h"

#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "networks/windows.h"
#include "parcelfabric/divide/rows.h"

namespace orvane::parcelfabric {
namespace {

constexpr double kDensity = 10;

// Empty for a row that is passed over.
Shape ChosenPolygon(IRow* row, size_t position, const PolygonsToDivide& what) {
  Shape polygon = ShapeIn(row);
  if (polygon.OuterRingCount() > 1 && !what.partIndexes.empty()) {
    if (position >= what.partIndexes.size()) throw HResultError(E_INVALIDARG, "A polygon lacks its part index.");
    polygon = polygon.PolygonOf(what.partIndexes[position]);
  }
  if (what.reference) ThrowIfFailed(Project(&polygon, what.reference));
  return polygon;
}

}  // namespace

HRESULT CalculateDivideLinesForPolygons(ITable* parcels, const PolygonsToDivide& what, bool* missedCrossing,
                                        std::vector<DividedPolygon>* results) {
  *missedCrossing = false;
  results->clear();
  std::vector<Shape> polygons;
  // An empty polygon is kept here too, so that the size of the list is the position of the row, by
  // which its part index is found.
  for (const ComPtr<IRow>& row : ReadRows(parcels, {.ids = what.objectIds}))
    polygons.push_back(ChosenPolygon(row, polygons.size(), what));
  std::vector<DividedPolygon> divided;
  for (Shape& polygon : polygons) {
    if (polygon.IsEmpty()) continue;
    // Copied before Densify, so the caller gets the polygon without the added vertices.
    DividedPolygon result{.polygon = polygon};
    if (what.densify && !polygon.HasArcs())
      Densify(&polygon, Length(polygon) / (kDensity * static_cast<double>(polygon.VertexCount())), 0);
    const HRESULT computed = what.computeLines ? ComputeDivideLines(polygon, what.values, &result) : S_OK;
    RETURN_IF_FAILED(computed);
    *missedCrossing = computed == S_FALSE;
    if (*missedCrossing) break;
    divided.push_back(std::move(result));
  }
  *results = std::move(divided);
  return results->empty() || *missedCrossing ? S_FALSE : S_OK;
}

}  // namespace orvane::parcelfabric
