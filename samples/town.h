#pragma once

#include "geodatabase/table.h"
#include "geodatabase/workspace.h"

// The rows of the sample town, whose tables come from town.plan.json. Every step throws HResultError when it fails.
namespace kelvo::town {

// The plan's subtypes.
enum TreeKind : int32_t { kBroadleaf = 1, kConifer, kFruitTree };
enum StreetKind : int32_t { kMainRoad = 1, kLane, kFootpath };

struct Classes {
  ComPtr<ITable> places, trees, streets, buildings, land, inspections, owners;
  // The table of the relationship between buildings and owners.
  ComPtr<ITable> ownership;
};

void AddRows(IWorkspace* workspace, const Classes& classes);
void AddTemplates(IWorkspace* workspace, const Classes& classes);

}  // namespace kelvo::town
