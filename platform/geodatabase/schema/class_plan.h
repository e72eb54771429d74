#pragma once

#include "geodatabase/schema/catalogue.h"

namespace kelvo::schema {

// Makes a caller's description complete and checks it; E_INVALIDARG with a text for what cannot be built. Missing
// fields are added at the end, so positions keep their meaning. `present` is the class that is being changed, or null.
// `findsMeasures`: fields with the standard names hold the measures of the shapes.
TableInfo PlanClass(const TableInfo& wanted, const DatasetEntry* present, bool findsMeasures);

}  // namespace kelvo::schema
