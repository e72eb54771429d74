#pragma once

// The edits that a client sends as JSON become a delta, so that every upload is applied and judged in one way.

#include <map>

#include "geodatabase/sync.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// The tables that a document has edits for, by layer id and "is its attachment table": whether it has updates.
using UploadedTables = std::map<std::pair<int32_t, bool>, bool>;

// Refuses edits that would not be stored, naming "edits" and the reason: those in another form, say that of applyEdits,
// and those of a layer that does not upload. The client would drop its own copy of them.
void CheckUploadedEdits(std::span<const SyncLayer> layers, IJSONArray* edits);

// Of edits that were checked. Rows that cannot even be written are refused in the delta's results. A failure leaves no
// file.
UploadedTables DeserializeJSONToDeltaGdb(const GraphicOrvane& service, const Replica& replica,
                                         std::span<const SyncLayer> layers, IJSONArray* edits, const path& file);

}  // namespace orvane
