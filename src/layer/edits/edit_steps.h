#pragma once

#include <span>
#include <unordered_map>

#include "layer/edits/edit_call.h"
#include "layer/edits/failed_edits.h"
#include "layer/membership.h"
#include "layer/query_preparation.h"
#include "module/log.h"

// What the operations of this folder share.
namespace orvane {

LayerRequest LayerRequestOf(const EditOptions& options);

// Both with the message that names the operation.
HRESULT RefuseOperation(const GraphicFeatureLayer& layer, std::string_view operation);
HRESULT CheckEditable(const GraphicFeatureLayer& layer, EditKind kind);

// Those that exist and that the user may update.
HRESULT FindUpdatableIds(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                         std::span<const int64_t> ids, IdSet* updatable);

// An object id for each text: -1 where it is no GUID or names no row. Ownership plays no part yet.
HRESULT MapGlobalIdsToObjectIds(ITable* table, std::span<const String> globalIds, std::vector<int64_t>* objectIds);

// The rows of all these global ids; E_NO_SUCH_ROW when one is missing or out of the user's reach.
HRESULT FindNamedRows(const GraphicFeatureLayer& layer, const EditOptions& options, Access access, ITable* table,
                      std::span<const String> globalIds, IdSet* objectIds);

// Empty for a row without one; `field` is its position in the row, or -1.
String GlobalIdOfRow(IRow* row, int field);

// A result that no step has filled yet.
inline bool IsOpen(const EditResult& result) { return !result.succeeded && result.code == -1; }

// Marks the successes as undone, and fails with the words of the first edit that was at fault.
HRESULT RefuseAsUndone(HRESULT failure, EditResults* results);

}  // namespace orvane
