#pragma once

#include "networks/network.h"

// Reads the attributes that a client sends for a row of a network's own tables.
namespace kelvo::network {

// Those of the columns that an update may change. Throws E_INVALIDARG for a value of the wrong kind.
void ReadChangeableColumns(IPropertySet* row, Association* association);

}  // namespace kelvo::network
