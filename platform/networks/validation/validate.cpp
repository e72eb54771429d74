/*
 * Checks the dirty part of a topology and writes what its rules find. Validate fits the area to
 * the topology's plane, TakeDirtyAreas cuts it out of the stored dirty areas, and CheckAreas
 * groups the pieces into windows and runs every rule at one Site for each. The dirty rows are
 * changed before the checks run, so the work relies on the caller's savepoint to bring them back
 * if a check throws.
 */
#include "networks/validation/validate.h"

#include <algorithm>

#include "base/text.h"
#include "geometry/areas.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "networks/validation/error_rows.h"
#include "networks/windows.h"

namespace kelvo::validation {
namespace {

// A valid polygon in the topology's reference. One without extent must not pass for "everything".
void FitArea(ISpatialReference* reference, Shape* area) {
  if (area->type != GeometryType::Polygon && area->type != GeometryType::Envelope)
    Fail(E_INVALIDARG, "The area to validate is a polygon or an envelope.");
  Project(area, reference);
  if (area->type == GeometryType::Envelope) *area = PolygonShape(area->Bounds());
  area->reference = reference;
  // Comes before the test for emptiness, as an envelope without width still has coordinates until
  // then.
  Simplify(area);
  if (area->IsEmpty()) Fail(E_INVALIDARG, "The area to validate covers nothing of the topology's plane.");
}

// A row whose coordinates are too large for any overlay has left a dirty area that is too large as well.
Shape WithinReach(Shape dirty) {
  constexpr double kMostCells = 1e17;
  const double reach = TolerancesOf(dirty.reference).xyResolution * kMostCells;
  Envelope box = dirty.Bounds();
  if (std::max({-box.xMin, -box.yMin, box.xMax, box.yMax}) < reach) return dirty;
  // At a resolution of 0.0001 the reach is 1e13: x from 0 to 1e20 becomes 0 to 1e13, while a box
  // from 2e13 to 3e13 shrinks to no width and gives an empty shape.
  for (double* edge : {&box.xMin, &box.yMin, &box.xMax, &box.yMax}) *edge = std::clamp(*edge, -reach, reach);
  return box.Width() > 0 && box.Height() > 0 ? PolygonShape(box) : Shape();
}

// Cuts the area (empty: everything) out of the dirty areas, and gives what it has cut.
std::vector<Shape> TakeDirtyAreas(ITable* table, const Shape& area) {
  const Envelope bounds = area.Bounds();
  const bool isBox = SameCoordinates(area, PolygonShape(bounds));
  std::vector<Shape> taken;
  IdSet clean;
  ForEachRow(table, area.IsEmpty() ? QueryFilter() : InBox(bounds), [&](IRow* row) {
    Shape dirty = WithinReach(ShapeIn(row)), outside;
    if (dirty.IsEmpty()) return clean.Add(row->Id());
    // Dirty areas within a rectangular area are taken whole, without an overlay.
    if (!area.IsEmpty() && !(isBox && bounds.Contains(dirty.Bounds()))) {
      Shape inside = Intersect(dirty, area, kAreaDimension);
      // Only the boxes meet, so the row stays as it is.
      if (inside.IsEmpty()) return;
      // What is thinner lies within the reach of the check.
      outside = Gather(ThickPieces(Difference(dirty, area)));
      dirty = std::move(inside);
    }
    taken.push_back(std::move(dirty));
    if (outside.IsEmpty()) return clean.Add(row->Id());
    // The row keeps the rest: of a dirty area with x from 0 to 10 and an area that ends at 4, 0 to
    // 4 is taken and 4 to 10 stays dirty.
    row->PutShape(outside);
    row->Store();
  });
  if (!clean.IsEmpty()) table->DeleteRows({.ids = std::move(clean)});
  return taken;
}

void CheckAreas(ITopology* topology, std::vector<Shape> areas) {
  const ComPtr<IWorkspace> workspace = topology->GetWorkspace();
  const ControlPtr control = topology->GetControl();
  std::vector<Envelope> boxes;
  for (const Shape& area : areas) boxes.push_back(area.Bounds());
  for (const Window& window : GroupIntoWindows(boxes)) {
    std::vector<Shape> own;
    // Each area is in just one window, so it can be moved out; the boxes were copied before.
    for (const size_t i : window.members) own.push_back(std::move(areas[i]));
    Site site(workspace, std::move(own));
    std::vector<Verdict> verdicts;
    for (const TopologyRule& rule : control->rules) verdicts.push_back(Check(rule, site));
    WriteErrors(topology, site, verdicts);
  }
}

}  // namespace

Envelope Validate(ITopology* topology, Shape area) {
  if (!topology->IsEnabled()) Fail(E_TOPOLOGY_DISABLED, Format("The topology '%s' is switched off.", topology->Name()));
  const ComPtr<ITable> dirtyAreas = topology->GetClass(ClassRole::DirtyAreas);
  if (!dirtyAreas) Fail(E_FAIL, Format("The topology '%s' lacks its dirty areas.", topology->Name()));
  if (!area.IsEmpty()) FitArea(dirtyAreas->GetSpatialReference(), &area);
  // An empty area here is the caller's own, since FitArea refuses one that becomes empty.
  const Envelope extent = area.IsEmpty() ? topology->GetExtent() : area.Bounds();
  CheckAreas(topology, TakeDirtyAreas(dirtyAreas, area));
  return extent;
}

}  // namespace kelvo::validation
