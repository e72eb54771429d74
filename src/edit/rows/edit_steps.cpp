/*
 * Holds the steps that the edit operations share: they open the table, check that the layer takes
 * the edit, find rows by global id and settle failures. SettleRow decides whether a failed row
 * ends the edit, and FailAsUndone picks the words with which a failed edit is reported.
 */
#include "edit/rows/edit_steps.h"

#include <algorithm>

#include "base/enum_values.h"
#include "com/error_info.h"
#include "layer/queries.h"
#include "layer/versioned_table.h"
#include "module/results.h"

namespace orvane {

ComPtr<ITable> OpenTable(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options) {
  return GetTableInVersionAndMoment(layer, method, options.gdbVersion, -1);
}

void FailUnsupported(const GraphicFeatureLayer& layer, std::string_view operation) {
  Fail(E_OPERATION_NOT_SUPPORTED, Message(Msg::OperationNotSupported, layer.name, operation));
}

void CheckEditable(const GraphicFeatureLayer& layer, EditKind kind) {
  // Indexed by the value of EditKind, so the words must stand in its order; the assertion checks
  // only their number.
  constexpr const char* kWords[] = {"create", "update", "delete", "calculate", "append"};
  static_assert(std::size(kWords) == ValueCount<EditKind>());
  if (!TakesEdits(layer, kind)) FailUnsupported(layer, kWords[static_cast<size_t>(kind)]);
}

IdSet FindNamedRows(const GraphicFeatureLayer& layer, const EditOptions& options, Access access, ITable* table,
                    std::span<const String> globalIds) {
  const std::vector<int64_t> ids = MapGlobalIdsToObjectIds(table, globalIds);
  IdSet existing;
  existing.AddAll(ids);
  IdSet inReach = FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(access), existing);
  for (size_t i = 0; i < ids.size(); ++i) {
    // ids[i] belongs to globalIds[i], so the error names the first one that is not in reach. An
    // empty list passes.
    if (inReach.Contains(ids[i])) continue;
    SetErrorInfo({.description = Format("%s has no row %s.", layer.name, globalIds[i]), .iid = kEditErrorId});
    Fail(E_NO_SUCH_ROW);
  }
  return inReach;
}

String GlobalIdOfRow(IRow* row, int field) { return field >= 0 ? String(row->GetValue(field).Text()) : String(); }

void SettleRow(HRESULT edited, const EditOptions& options) {
  if (Failed(edited) && options.rollbackOnFailure) Fail(edited);
  // Otherwise the words of this row could be taken for the reason of a later failure.
  ClearErrorInfo();
}

void FailAsUndone(HRESULT failure, EditResults& results) {
  const EditError undone = ErrorOf(EditErrorKind::RolledBack);
  const auto isAtFault = [&](const EditResult& result) {
    // Passes over results that are marked as undone already or have no words.
    return !result.succeeded && result.code != undone.code && !result.description.empty();
  };
  const auto reason = std::ranges::find_if(results, isAtFault);
  const String text = reason == results.end() ? undone.text : reason->description;
  MarkUndone(&results);
  Fail(failure, text);
}

}  // namespace orvane
