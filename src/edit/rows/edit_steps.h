#pragma once

#include "geodatabase/table.h"
#include "layer/edit_call.h"
#include "layer/membership.h"
#include "module/log.h"

// What the operations of this folder share.
namespace orvane {

// Logs the failure of `work` on its way out.
template <class Function>
decltype(auto) LogFailureOf(std::string_view method, Function&& work) {
  try {
    return work();
  } catch (...) {
    Fail(LogFailure(ResultOfException(), method));
  }
}

// The layer's table in the version of the edit.
ComPtr<ITable> OpenTable(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options);

// Both fail with the message that names the operation.
[[noreturn]] void FailUnsupported(const GraphicFeatureLayer& layer, std::string_view operation);
void CheckEditable(const GraphicFeatureLayer& layer, EditKind kind);

// The rows of all these global ids; E_NO_SUCH_ROW when one is missing or out of the user's reach.
IdSet FindNamedRows(const GraphicFeatureLayer& layer, const EditOptions& options, Access access, ITable* table,
                    std::span<const String> globalIds);

// Empty for a row without one; `field` is its position in the row, or -1.
String GlobalIdOfRow(IRow* row, int field);

// A result that no step has filled yet.
inline bool IsOpen(const EditResult& result) { return !result.succeeded && result.code == -1; }

// What became of a single row, which is a value because any number of them may be refused: a failure ends the edit
// only with rollbackOnFailure.
void SettleRow(HRESULT edited, const EditOptions& options);

// Where `edit` fails, the successes so far are marked as undone.
template <class Function>
void MarkingUndone(EditResults& results, Function&& edit) {
  try {
    edit();
  } catch (...) {
    MarkUndone(&results);
    throw;
  }
}

// Marks the successes as undone, and fails with the words of the first edit that was at fault.
[[noreturn]] void FailAsUndone(HRESULT failure, EditResults& results);

}  // namespace orvane
