/*
 * Adds a client's objects as rows of a layer. Add reads the first object to see whether there is
 * work at all, and hands classes that the network writes to other functions. Otherwise an Adder is
 * opened once, takes each object through validation, the id checks and the insert, and is finished
 * with a flush and the edit moment. Open must succeed before the first Add, and Finish is called
 * only when the loop was not broken off.
 */
#include "com/error_info.h"
#include "layer/edits/client_rows.h"
#include "layer/edits/edit_steps.h"
#include "layer/edits/network_edits.h"
#include "layer/edits/row_edits.h"
#include "layer/versioned_table.h"

namespace orvane {
namespace {

constexpr std::string_view kMethod = "GraphicFeatureLayer::Add2";

// One cursor and one row serve all inputs of a call.
class Adder {
 public:
  Adder(const GraphicFeatureLayer& layer, const EditOptions& options)
      : m_layer(layer), m_options(options), m_client(layer, ClientRows::Purpose::Add) {}

  HRESULT Open(const EditSource& source) {
    RETURN_IF_FAILED(CheckEditable(m_layer, EditKind::Create));
    RETURN_IF_FAILED(GetTableInVersionAndMoment(m_layer, kMethod, m_options.gdbVersion, -1, m_table.Out()));
    m_info = m_table->Info();
    // Found out before the insert cursor opens, since in these modes each row has to bring a
    // global id.
    if (KeepsGlobalIds() && !m_layer.HasGlobalIDField()) {
      LogStep(kMethod, "Missing global ID field for %s: %s.", m_layer.KindWord(), m_layer.name);
      return E_FAIL;
    }
    RETURN_IF_FAILED(m_client.Init(kMethod, m_table, source, m_options));
    if (const HRESULT opened = m_table->OpenInsert(m_options.rollbackOnFailure, m_cursor.Out()); Failed(opened)) {
      LogStep(kMethod, "Error while creating Insert Cursor for %s: %s.", m_layer.KindWord(), m_layer.name);
      return LogFailure(opened, kMethod);
    }
    return m_table->CreateRow(m_row.Out());
  }

  HRESULT Add(DataObject object, EditResult* result) {
    // Validation gets a pointer and may change the object, so the ids are read after it, from this
    // call's own copy.
    RETURN_IF_FAILED(Fill(&object, result));
    String globalId;
    if (KeepsGlobalIds()) RETURN_IF_FAILED(ReadGlobalId(object, &globalId, result));
    // With useObjectIdsForAdds an id of 42 is kept, and one of 0 is refused, unless
    // kNewIdWhereMissing lets the store make a new one. Without the option the client's id is not
    // read, and -1 asks for a new one.
    int64_t objectId = m_options.useObjectIdsForAdds ? GetObjectIdValue(m_layer, object) : -1;
    if (m_options.useObjectIdsForAdds && objectId < 1 &&
        !(m_options.editingOptions & EditOptions::kNewIdWhereMissing)) {
      *result = FailedEdit(EditErrorKind::ObjectIdMissing, E_INVALIDARG);
      return Refuse(E_INVALIDARG, result->description);
    }
    // Takes objectId as the wanted id and leaves the final one in it, which the result then
    // reports.
    if (const HRESULT inserted = Insert(globalId, &objectId); Failed(inserted)) {
      *result = FailedStore(EditErrorKind::NotAdded, inserted, -1, std::move(globalId));
      LogStep(kMethod, "Error while adding an object to %s: %s.", m_layer.KindWord(), m_layer.name);
      return LogFailure(inserted, kMethod);
    }
    *result = EditResult::Success(objectId, GlobalIdOfRow(m_row, m_info->globalId));
    LogStep(kMethod, "Added an object with id: %lld (and globalId: %s) to %s: %s.", objectId, result->globalId,
            m_layer.KindWord(), m_layer.name);
    return S_OK;
  }

  HRESULT Finish(EditOutcome* outcome) {
    // The flush can fail after every insert has reported success. No single row can be blamed
    // then, so all successes are marked as undone.
    if (const HRESULT flushed = m_cursor->Flush(); Failed(flushed)) {
      MarkUndone(&outcome->results, EditErrorKind::NotWritten);
      return LogFailure(flushed, kMethod);
    }
    outcome->editMoment = GetEditMoment(m_table);
    return S_OK;
  }

 private:
  // Adds with given object ids keep the client's global ids as well, so they fail where one is
  // missing.
  bool KeepsGlobalIds() const { return m_options.useGlobalIds || m_options.useObjectIdsForAdds; }

  HRESULT Fill(DataObject* object, EditResult* result) {
    EditError error;
    // Validate and Write share the code and the error: Write runs only after a validation that
    // passed, and whichever fails supplies the result.
    HRESULT filled = m_client.Validate(object, nullptr, &error);
    if (Failed(filled)) {
      Ignore(LogFailure(filled, kMethod));
      LogStep(kMethod,
              "Validation failed while Adding feature/object in Layer/ Table: %s. Error code: %d Description: %s",
              m_layer.name, error.code, error.text);
    } else if (Failed(filled = m_client.Write(*object, m_row, &error))) {
      LogError(kMethod, Msg::EditNotApplied, m_layer.id);
    }
    if (Failed(filled)) *result = EditResult::Failure(std::move(error));
    return filled;
  }

  HRESULT ReadGlobalId(const DataObject& object, String* globalId, EditResult* result) const {
    // A missing id and an unreadable one differ in both the result and the returned code. A valid
    // one is written anew from the parsed value, so different spellings give the same text.
    const std::string_view text = GetGlobalIdValue(m_layer, object);
    if (const std::optional<Guid> given = GuidOf(text)) {
      *globalId = GuidText(*given);
      return S_OK;
    }
    *result = text.empty() ? FailedEdit(EditErrorKind::GlobalIdMissing, E_INVALIDARG) : InvalidGlobalId(text);
    return Refuse(text.empty() ? E_NO_GLOBAL_ID : E_INVALIDARG, result->description);
  }

  // The store makes the ids that are not given.
  HRESULT Insert(const String& globalId, int64_t* objectId) {
    if (!globalId.empty()) RETURN_IF_FAILED(m_row->PutValue(m_info->globalId, globalId));
    // Without a usable id the store makes one and returns it. A given id has to be in the row
    // before InsertWithId, which hands none back.
    if (*objectId < 1) return m_cursor->Insert(m_row, objectId);
    RETURN_IF_FAILED(m_row->PutRaw(m_info->objectId, *objectId));
    return m_cursor->InsertWithId(m_row);
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  ClientRows m_client;
  ComPtr<ITable> m_table;
  TableInfoPtr m_info;
  ComPtr<IInsertCursor> m_cursor;
  ComPtr<IRow> m_row;
};

}  // namespace

HRESULT Add(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome* outcome) {
  const ElapsedTimeLogger timer(kMethod, "", kLogSummary, LogCode::Detail);
  *outcome = {};
  DataObject object;
  HRESULT read = rows.Next(&object);
  // An empty source is a success with no results.
  if (read != S_OK) return Failed(read) ? read : S_OK;
  if (IsWrittenByNetwork(layer)) {
    // The first object is already taken, and these functions read the source themselves.
    RETURN_IF_FAILED(rows.Rewind());
    const bool areSources = layer.membership.role == ClassRole::Subnetworks;
    return (areSources ? AddSubnetSources : AddAssociations)(layer, rows, options, outcome);
  }

  Adder adder(layer, options);
  RETURN_IF_FAILED(adder.Open(rows));
  for (; read == S_OK; read = rows.Next(&object)) {
    // The entry is made before the add, so a failed input has its result too and the order is that
    // of the input.
    const HRESULT added = adder.Add(object, &outcome->results.emplace_back());
    if (Succeeded(added)) continue;
    if (options.rollbackOnFailure) {
      // From here a failed add ends like a failed read: the successes are marked as undone and
      // Finish is skipped.
      read = added;
      break;
    }
    // The failure is kept in the result of its input. Error info left behind could be taken for
    // that of a call that goes on.
    ClearErrorInfo();
  }
  if (Succeeded(read)) return adder.Finish(outcome);
  MarkUndone(&outcome->results);
  return read;
}

}  // namespace orvane
