#pragma once

#include "edit/table_edits.h"

// The members of an applyEdits entry that only a utility network can carry out, and their results.
namespace kelvo {
class JSONWriter;
}

namespace orvane {

// "divideGroupedObjects", "combineGroupedObjects" and "DeleteAssociations". A text that is no GUID names no row.
void ReadNetworkEdits(IJSONObject* entry, TableChanges& changes);

// Of the elements of these lists.
extern const ParameterName kDivideNames[2], kCombineNames[1], kAssociationNames[8];

// Each list only when it has entries.
void WriteNetworkResults(JSONWriter& writer, const TableEditResult& table);

}  // namespace orvane
