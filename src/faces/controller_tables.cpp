/*
 * Translates between the one membership a layer stores, a controller type with a role, and the
 * numbers that each controller type uses for its roles. A single table serves both directions:
 * reading looks up the row by role, writing looks it up by number within the controller's column.
 * A layer reads as 0 for each controller other than the one in its membership.
 */
#include "faces/controller_tables.h"

#include <algorithm>

#include "layer/membership.h"

namespace orvane {
namespace {

using enum ClassRole;

// The order here is the column order of kRoles, so the two must change together.
constexpr DatasetType kControllers[] = {DatasetType::UtilityNetwork, DatasetType::TraceNetwork, DatasetType::Topology,
                                        DatasetType::NetworkDataset, DatasetType::ParcelFabric};

// The kind that stands for a role in each of them; 0 where there is none.
struct RoleKinds {
  ClassRole role;
  int32_t kinds[std::size(kControllers)];
};
// Columns left out are 0: DirtyAreas is 4, 3, 1 and 1, and 0 for ParcelFabric. Within a column a
// number other than 0 must occur once, or PutKind would find the wrong role.
constexpr RoleKinds kRoles[] = {
    {PointErrors, {1, 1, 4}},
    {LineErrors, {2, 2, 3}},
    {PolygonErrors, {3, 0, 2}},
    {DirtyAreas, {4, 3, 1, 1}},
    {SystemJunctions, {0, 4, 0, 2}},
    {Associations, {5, 5}},
    {Subnetworks, {6}},
    {Rules, {7}},
    {DiagramEdges, {8, 6}},
    {DiagramJunctions, {9, 7}},
    {DiagramContainers, {10, 8}},
    {TemporaryDiagramEdges, {11, 9}},
    {TemporaryDiagramJunctions, {12, 10}},
    {TemporaryDiagramContainers, {13, 11}},
    {DirtyObjects, {14}},
    {Records, {0, 0, 0, 0, 1}},
};

int32_t KindOf(const RoleKinds& row, DatasetType controller) {
  return row.kinds[std::ranges::find(kControllers, controller) - kControllers];
}

}  // namespace

bool IsMemberOf(const GraphicFeatureLayer& layer, DatasetType controller) {
  return layer.source.table && FindController(layer.source.table, controller);
}

int32_t KindIn(const GraphicFeatureLayer& layer, DatasetType controller) {
  const auto row = std::ranges::find(kRoles, layer.membership.role, &RoleKinds::role);
  return layer.membership.controller == controller && row != std::end(kRoles) ? KindOf(*row, controller) : 0;
}

void PutKind(GraphicFeatureLayer& layer, DatasetType controller, int32_t kind) {
  // Without a role here it may have one in another dataset.
  if (kind == KindIn(layer, controller)) return;
  // For 0 this finds a row that merely lacks a number, such as SystemJunctions for UtilityNetwork,
  // so the role below is taken from the row only when `kind` is not 0.
  const auto row = std::ranges::find(kRoles, kind, [&](const RoleKinds& known) { return KindOf(known, controller); });
  if (kind != 0 && row == std::end(kRoles)) Fail(E_INVALIDARG);
  PutMembership(layer, {.controller = controller, .role = kind == 0 ? PlainMember : row->role});
}

}  // namespace orvane
