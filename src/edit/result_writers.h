#pragma once

#include <optional>
#include <span>

#include "module/table_edit.h"

// The members of the answers to edits, each into the object that the writer has open.
namespace orvane {

class GraphicOrvane;

// An array with an object for each row; nothing when there is none.
void WriteEditResults(JSONWriter& writer, const char* key, const EditResults& results, bool withGlobalId);

void WriteEditMoment(JSONWriter& writer, std::optional<Moment> moment);

enum class EmptyLists { Written, LeftOut };

// "addResults", "updateResults", "deleteResults", and "splitResults" and "attachments" where there are any. The rows of
// several tables share one array. A list that an operation failed to make shows as an error entry.
void WriteTableEditResults(JSONWriter& writer, const GraphicOrvane& service, std::span<const TableEditResult> tables,
                           EmptyLists emptyLists);

}  // namespace orvane
