#include "com/error_info.h"
#include "layer/editor_tracking.h"
#include "layer/edits/client_rows.h"
#include "layer/edits/edit_steps.h"
#include "layer/edits/network_edits.h"
#include "layer/edits/row_edits.h"
#include "layer/versioned_table.h"

namespace orvane {
namespace {

constexpr std::string_view kMethod = "GraphicFeatureLayer::Update2";

// The rows that the inputs name, in their order.
struct Keys {
  // Negative where an input names none.
  std::vector<int64_t> objectIds;
  // As they were sent; only with useGlobalIds.
  std::vector<String> globalIds;
};

HRESULT ReadKeys(const GraphicFeatureLayer& layer, EditSource& rows, bool useGlobalIds, Keys* keys) {
  DataObject object;
  HRESULT read = S_OK;
  while ((read = rows.NextKeys(&object)) == S_OK) {
    keys->objectIds.push_back(useGlobalIds ? -1 : GetObjectIdValue(layer, object));
    if (useGlobalIds) keys->globalIds.emplace_back(GetGlobalIdValue(layer, object));
  }
  return Failed(read) ? read : rows.Rewind();
}

class Updater {
 public:
  Updater(const GraphicFeatureLayer& layer, const EditOptions& options, Keys keys)
      : m_layer(layer), m_options(options), m_keys(std::move(keys)), m_client(layer, ClientRows::Purpose::Update) {}

  // Who may be updated is settled before the first store, which could change the answer.
  HRESULT Open(const EditSource& source) {
    RETURN_IF_FAILED(CheckEditable(m_layer, EditKind::Update));
    RETURN_IF_FAILED(GetTableInVersionAndMoment(m_layer, kMethod, m_options.gdbVersion, -1, m_table.Out()));
    m_globalIdField = m_table->Info()->globalId;
    RETURN_IF_FAILED(m_client.Init(kMethod, m_table, source, m_options));
    if (m_options.useGlobalIds) RETURN_IF_FAILED(MapGlobalIdsToObjectIds(m_table, m_keys.globalIds, &m_keys.objectIds));
    return FindUpdatableIds(m_layer, kMethod, m_options, m_keys.objectIds, &m_updatable);
  }

  HRESULT Run(EditSource& rows, EditOutcome* outcome) {
    EditResults& results = outcome->results;
    results.resize(m_keys.objectIds.size());
    const HRESULT applied = ApplyInputs(rows, &results);
    if (m_updated > 0) outcome->editMoment = GetEditMoment(m_table);
    for (size_t input = 0; input < results.size(); ++input) {
      if (IsOpen(results[input])) results[input] = NotUpdated(input);
    }
    if (m_options.rollbackOnFailure && m_updated < results.size() && !m_sourceFailed) {
      return RefuseAsUndone(Failed(applied) ? applied : E_FAIL, &results);
    }
    if (Failed(applied)) MarkUndone(&results);
    return applied;
  }

 private:
  HRESULT ApplyInputs(EditSource& rows, EditResults* results) {
    DataObject object;
    for (size_t input = 0; input < results->size(); ++input) {
      if (const HRESULT read = rows.Next(&object); read != S_OK) {
        m_sourceFailed = true;
        return Failed(read) ? read : E_UNEXPECTED;
      }
      if (!m_updatable.Contains(m_keys.objectIds[input])) continue;
      const HRESULT applied = Apply(m_keys.objectIds[input], object, &(*results)[input]);
      if (Succeeded(applied)) continue;
      if (m_options.rollbackOnFailure) return applied;
      ClearErrorInfo();
    }
    return S_OK;
  }

  HRESULT Apply(int64_t id, DataObject object, EditResult* result) {
    ComPtr<IRow> row;
    if (const HRESULT found = m_table->GetRow(id, row.Out()); Failed(found)) return NotStored(found, id, {}, result);
    if (m_options.useGlobalIds) LogOverruledId(object, id);
    String globalId = GlobalIdOfRow(row, m_globalIdField);
    EditError error;
    if (const HRESULT filled = Fill(&object, row, &error); Failed(filled)) {
      *result = EditResult::Failure(std::move(error), id, std::move(globalId));
      return filled;
    }
    if (const HRESULT stored = row->Store(); Failed(stored)) return NotStored(stored, id, std::move(globalId), result);
    LogStep(kMethod, "Updated Feature/ Object with ObjectID: %lld in %s: %s.", id, m_layer.KindWord(), m_layer.name);
    *result = EditResult::Success(id, std::move(globalId));
    ++m_updated;
    return S_OK;
  }

  void LogOverruledId(const DataObject& object, int64_t id) const {
    if (!WillLog(kLogEverything)) return;
    const int64_t given = GetObjectIdValue(m_layer, object);
    if (given == id) return;
    LogTrace("GraphicFeatureLayer::EnsureObjectID", "%s: %s# Changed GraphicFeature's oid from %lld to %lld.",
             m_layer.KindWord(), m_layer.name, given, id);
  }

  HRESULT Fill(DataObject* object, IRow* row, EditError* error) {
    if (const HRESULT checked = m_client.Validate(object, row, error); Failed(checked)) {
      LogStep(kMethod,
              "Validation failed while updating feature/object with ObjectID: %lld in %s: %s. Error code: %d "
              "Description: %s",
              row->Id(), m_layer.KindWord(), m_layer.name, error->code, error->text);
      return LogFailure(checked, kMethod);
    }
    const HRESULT written = m_client.Write(*object, row, error);
    return Failed(written) ? Logged(written, kMethod, Msg::EditOfObjectNotApplied, row->Id(), m_layer.id) : S_OK;
  }

  HRESULT NotStored(HRESULT failure, int64_t id, String globalId, EditResult* result) const {
    *result = FailedStore(EditErrorKind::NotUpdated, failure, id, std::move(globalId));
    LogStep(kMethod, "Error while updating GraphicFeature with ObjectID: %lld in %s: %s.", id, m_layer.KindWord(),
            m_layer.name);
    return LogFailure(failure, kMethod);
  }

  // It does not tell a row that is missing from one that is out of the user's reach.
  EditResult NotUpdated(size_t input) const {
    // Its turn never came.
    if (m_updatable.Contains(m_keys.objectIds[input])) {
      return FailedEdit(EditErrorKind::RolledBack, E_FAIL, m_keys.objectIds[input]);
    }
    EditErrorKind kind = AllowOthersToUpdate(m_layer) ? EditErrorKind::NotFound : EditErrorKind::NotFoundOrNotOwned;
    if (m_layer.settings.enforceDefinitionQueryDuringEdit) kind = EditErrorKind::NotAccessible;
    if (const int64_t id = m_keys.objectIds[input]; id >= 0) return FailedEdit(kind, E_FAIL, id);
    if (!m_options.useGlobalIds) return FailedEdit(EditErrorKind::ObjectIdMissing, E_INVALIDARG);
    const String& text = m_keys.globalIds[input];
    if (text.empty()) return FailedEdit(EditErrorKind::GlobalIdMissing, E_INVALIDARG);
    return GuidOf(text) ? FailedEdit(kind, E_FAIL, -1, text) : InvalidGlobalId(text);
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  Keys m_keys;
  ClientRows m_client;
  ComPtr<ITable> m_table;
  int m_globalIdField = -1;
  IdSet m_updatable;
  size_t m_updated = 0;
  bool m_sourceFailed = false;
};

}  // namespace

HRESULT Update(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome* outcome) {
  *outcome = {};
  if (options.useGlobalIds && !layer.HasGlobalIDField()) return E_FAIL;
  const ElapsedTimeLogger timer(kMethod, "", kLogSummary, LogCode::Detail);
  Keys keys;
  RETURN_IF_FAILED(ReadKeys(layer, rows, options.useGlobalIds, &keys));
  if (keys.objectIds.empty()) return S_OK;
  if (IsWrittenByNetwork(layer)) return UpdateAssociations(layer, rows, options, outcome);
  Updater updater(layer, options, std::move(keys));
  RETURN_IF_FAILED(updater.Open(rows));
  return updater.Run(rows, outcome);
}

}  // namespace orvane
