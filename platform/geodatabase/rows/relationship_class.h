#pragma once

#include "geodatabase/schema/catalogue.h"

namespace kelvo {

class Workspace;

// A new object, which is a Table too when the entry has one.
ComPtr<IDataset> MakeRelationshipClass(Workspace& workspace, const DatasetEntryPtr& entry);

}  // namespace kelvo
