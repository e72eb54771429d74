/*
 * Updates rows of a layer from the objects that a client sent. Update first reads the keys of the
 * inputs and rewinds the source, then hands rows that the network writes to UpdateAssociations and
 * the others to an Updater. That settles which rows are within reach, enters failures for the
 * rest, and reads the inputs a second time to store them one by one. Keys, inputs and results
 * share one index, so the source must give the same inputs in the same order both times.
 */
#include "com/error_info.h"
#include "edit/rows/client_rows.h"
#include "edit/rows/edit_steps.h"
#include "edit/rows/network_edits.h"
#include "edit/rows/row_edits.h"
#include "layer/editor_tracking.h"

namespace orvane {
namespace {

constexpr std::string_view kUpdate2 = "GraphicFeatureLayer::Update2";

// The rows that the inputs name, in their order.
struct Keys {
  // Negative where an input names none.
  std::vector<int64_t> objectIds;
  // As they were sent; only with useGlobalIds.
  std::vector<String> globalIds;
};

Keys ReadKeys(const GraphicFeatureLayer& layer, EditSource& rows, bool useGlobalIds) {
  Keys keys;
  DataObject object;
  while (rows.NextKeys(&object)) {
    // With useGlobalIds the -1 only holds the place until the Updater's constructor has mapped the
    // global ids.
    keys.objectIds.push_back(useGlobalIds ? -1 : GetObjectIdValue(layer, object));
    if (useGlobalIds) keys.globalIds.emplace_back(GetGlobalIdValue(layer, object));
  }
  // Both ways of updating read the source again from its first input.
  rows.Rewind();
  return keys;
}

// Made for one Run, since the count of updated rows is not reset.
class Updater {
 public:
  // Who may be updated is settled before the first store, which could change the answer.
  Updater(const GraphicFeatureLayer& layer, const EditOptions& options, Keys keys, const EditSource& source)
      : m_layer(layer), m_options(options), m_keys(std::move(keys)) {
    CheckEditable(layer, EditKind::Update);
    m_table = OpenTable(layer, kUpdate2, options);
    m_globalIdField = m_table->Info()->globalId;
    // The client needs the opened table, which is not there yet when the members are initialised;
    // hence the optional.
    m_client.emplace(layer, ClientRows::Purpose::Update, kUpdate2, m_table, source, options);
    // The mapped ids must match the texts one for one, as Run pairs them with inputs by index. A
    // negative id stands for a text without a row.
    if (options.useGlobalIds) m_keys.objectIds = MapGlobalIdsToObjectIds(m_table, m_keys.globalIds);
    m_updatable = FindUpdatableIds(layer, kUpdate2, options, m_keys.objectIds);
  }

  void Run(EditSource& rows, EditOutcome& outcome) {
    EditResults& results = outcome.results;
    results.resize(m_keys.objectIds.size());
    // These failures are entered before anything is stored. They close their results, and
    // ApplyInputs then skips the inputs.
    for (size_t input = 0; input < results.size(); ++input) {
      if (!m_updatable.Contains(m_keys.objectIds[input])) results[input] = OutOfReach(input);
    }
    try {
      ApplyInputs(rows, results);
    } catch (...) {
      // If the second of four inputs fails under rollback, the third and fourth are still open and
      // are entered here as rolled back. They must be filled before MarkUndone gets the list.
      for (size_t input = 0; input < results.size(); ++input) {
        // Its turn never came.
        if (IsOpen(results[input])) {
          results[input] = FailedEdit(EditErrorKind::RolledBack, E_FAIL, m_keys.objectIds[input]);
        }
      }
      MarkUndone(&results);
      throw;
    }
    if (m_updated > 0) outcome.editMoment = GetEditMoment(m_table);
  }

 private:
  void ApplyInputs(EditSource& rows, EditResults& results) {
    DataObject object;
    for (size_t input = 0; input < results.size(); ++input) {
      // The input is read before the check for a closed result, so that skipped inputs are
      // consumed too and the source stays in step with the index. A source that ends early fails
      // the call.
      if (!rows.Next(&object)) Fail(E_UNEXPECTED);
      if (!IsOpen(results[input])) continue;
      const HRESULT applied = Apply(m_keys.objectIds[input], object, &results[input]);
      if (Failed(applied) && m_options.rollbackOnFailure) FailAsUndone(applied, results);
      // Without rollback the loop goes on after a failure, whose error information must not be
      // taken for that of a later row.
      ClearErrorInfo();
    }
    // Failures while applying have already left the loop, so what is missing from the count here
    // are inputs out of reach. With three inputs and one of them out of reach, m_updated is 2, and
    // the call fails after two stores.
    if (m_options.rollbackOnFailure && m_updated < results.size()) FailAsUndone(E_FAIL, results);
  }

  HRESULT Apply(int64_t id, DataObject object, EditResult* result) {
    ComPtr<IRow> row;
    // The row is fetched anew for each input, so a second input for the same id starts from what
    // the first one stored.
    const HRESULT found = Guarded([&] { row = m_table->GetRow(id); });
    if (Failed(found)) return NotStored(found, id, {}, result);
    if (m_options.useGlobalIds) LogOverruledId(object, id);
    // Read before Fill changes the row, so the result names the id that was stored.
    String globalId = GlobalIdOfRow(row, m_globalIdField);
    EditError error;
    if (const HRESULT filled = Fill(&object, row, &error); Failed(filled)) {
      *result = EditResult::Failure(std::move(error), id, std::move(globalId));
      return filled;
    }
    const HRESULT stored = Guarded([&] { row->Store(); });
    if (Failed(stored)) return NotStored(stored, id, std::move(globalId), result);
    LogStep(kUpdate2, "Updated Feature/ Object with ObjectID: %lld in %s: %s.", id, m_layer.KindWord(), m_layer.name);
    *result = EditResult::Success(id, std::move(globalId));
    ++m_updated;
    return S_OK;
  }

  // Only logs. If an input says object id 5 but its global id belongs to row 8, row 8 is updated
  // and the trace tells of the change from 5 to 8.
  void LogOverruledId(const DataObject& object, int64_t id) const {
    if (!WillLog(kLogEverything)) return;
    const int64_t given = GetObjectIdValue(m_layer, object);
    if (given == id) return;
    LogTrace("GraphicFeatureLayer::EnsureObjectID", "%s: %s# Changed GraphicFeature's oid from %lld to %lld.",
             m_layer.KindWord(), m_layer.name, given, id);
  }

  // Values are written into the row only after they have passed validation, and nothing is stored
  // until Apply calls Store. On failure `error` holds what the result will say.
  HRESULT Fill(DataObject* object, IRow* row, EditError* error) {
    if (const HRESULT checked = m_client->Validate(object, row, error); Failed(checked)) {
      LogStep(kUpdate2,
              "Validation failed while updating feature/object with ObjectID: %lld in %s: %s. Error code: %d "
              "Description: %s",
              row->Id(), m_layer.KindWord(), m_layer.name, error->code, error->text);
      return LogFailure(checked, kUpdate2);
    }
    const HRESULT written = m_client->Write(*object, row, error);
    return Failed(written) ? Logged(written, kUpdate2, Msg::EditOfObjectNotApplied, row->Id(), m_layer.id) : S_OK;
  }

  HRESULT NotStored(HRESULT failure, int64_t id, String globalId, EditResult* result) const {
    *result = FailedStore(EditErrorKind::NotUpdated, failure, id, std::move(globalId));
    LogStep(kUpdate2, "Error while updating GraphicFeature with ObjectID: %lld in %s: %s.", id, m_layer.KindWord(),
            m_layer.name);
    return LogFailure(failure, kUpdate2);
  }

  // It does not tell a row that is missing from one that is out of the user's reach.
  EditResult OutOfReach(size_t input) const {
    EditErrorKind kind = AllowOthersToUpdate(m_layer) ? EditErrorKind::NotFound : EditErrorKind::NotFoundOrNotOwned;
    if (m_layer.settings.enforceDefinitionQueryDuringEdit) kind = EditErrorKind::NotAccessible;
    // A known object id is reported even if the input was named by global id. Below this the input
    // has no usable object id, and the cases run from a missing key to a global id that is well
    // formed but names no row, or one that cannot be parsed.
    if (const int64_t id = m_keys.objectIds[input]; id >= 0) return FailedEdit(kind, E_FAIL, id);
    if (!m_options.useGlobalIds) return FailedEdit(EditErrorKind::ObjectIdMissing, E_INVALIDARG);
    const String& text = m_keys.globalIds[input];
    if (text.empty()) return FailedEdit(EditErrorKind::GlobalIdMissing, E_INVALIDARG);
    return GuidOf(text) ? FailedEdit(kind, E_FAIL, -1, text) : InvalidGlobalId(text);
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  Keys m_keys;
  std::optional<ClientRows> m_client;
  ComPtr<ITable> m_table;
  int m_globalIdField = -1;
  IdSet m_updatable;
  size_t m_updated = 0;
};

}  // namespace

void Update(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome& outcome) {
  if (options.useGlobalIds && !layer.HasGlobalIDField()) Fail(E_FAIL);
  const ElapsedTimeLogger timer(kUpdate2, "", kLogSummary, LogCode::Detail);
  Keys keys = ReadKeys(layer, rows, options.useGlobalIds);
  // Returns before the layer is checked, so an update without input passes on a layer that cannot
  // be edited.
  if (keys.objectIds.empty()) return;
  if (IsWrittenByNetwork(layer)) return UpdateAssociations(layer, rows, options, outcome);
  Updater(layer, options, std::move(keys), rows).Run(rows, outcome);
}

}  // namespace orvane
