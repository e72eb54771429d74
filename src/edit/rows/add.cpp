/*
 * Inserts the rows of an EditSource into the table of a layer and records one result per row. Add
 * takes the first row, passes layers written by the network on to their own functions, and
 * otherwise sets up an Adder with one cursor and one row for the whole call. Each object is
 * validated, written into that row, checked for its ids and inserted. Finish flushes the cursor
 * last, and only then is the edit moment read.
 */
#include "com/error_info.h"
#include "edit/rows/client_rows.h"
#include "edit/rows/edit_steps.h"
#include "edit/rows/network_edits.h"
#include "edit/rows/row_edits.h"

namespace orvane {
namespace {

constexpr std::string_view kAdd2 = "GraphicFeatureLayer::Add2";

// One cursor and one row serve all inputs of a call.
class Adder {
 public:
  Adder(const GraphicFeatureLayer& layer, const EditOptions& options, const EditSource& source)
      : m_layer(layer), m_options(options) {
    CheckEditable(layer, EditKind::Create);
    m_table = OpenTable(layer, kAdd2, options);
    m_info = m_table->Info();
    // Holds for adds with given object ids too, because KeepsGlobalIds covers both options.
    if (KeepsGlobalIds() && !layer.HasGlobalIDField()) {
      LogStep(kAdd2, "Missing global ID field for %s: %s.", layer.KindWord(), layer.name);
      Fail(E_FAIL);
    }
    // Needs the open table, which is why the member is optional and filled here rather than in the
    // initializer list.
    m_client.emplace(layer, ClientRows::Purpose::Add, kAdd2, m_table, source, options);
    const HRESULT opened = Guarded([&] { m_cursor = m_table->OpenInsert(options.rollbackOnFailure); });
    if (Failed(opened)) {
      LogStep(kAdd2, "Error while creating Insert Cursor for %s: %s.", layer.KindWord(), layer.name);
      Fail(LogFailure(opened, kAdd2));
    }
    m_row = m_table->CreateRow();
  }

  HRESULT Add(DataObject object, EditResult* result) {
    RETURN_IF_FAILED(Fill(&object, result));
    String globalId;
    if (KeepsGlobalIds()) RETURN_IF_FAILED(ReadGlobalId(object, &globalId, result));
    int64_t objectId = m_options.useObjectIdsForAdds ? GetObjectIdValue(m_layer, object) : -1;
    // An id below 1 counts as missing. With kNewIdWhereMissing it is let through: an id of 0
    // reaches Insert, which takes the store's new id, and that one is reported.
    if (m_options.useObjectIdsForAdds && objectId < 1 &&
        !(m_options.editingOptions & EditOptions::kNewIdWhereMissing)) {
      *result = FailedEdit(EditErrorKind::ObjectIdMissing, E_INVALIDARG);
      return Refuse(E_INVALIDARG, result->description);
    }
    // `objectId` goes in as the given id and comes out as the one stored, so it is right for the
    // result only after this call.
    if (const HRESULT inserted = Guarded([&] { Insert(globalId, &objectId); }); Failed(inserted)) {
      *result = FailedStore(EditErrorKind::NotAdded, inserted, -1, std::move(globalId));
      LogStep(kAdd2, "Error while adding an object to %s: %s.", m_layer.KindWord(), m_layer.name);
      return LogFailure(inserted, kAdd2);
    }
    *result = EditResult::Success(objectId, GlobalIdOfRow(m_row, m_info->globalId));
    LogStep(kAdd2, "Added an object with id: %lld (and globalId: %s) to %s: %s.", objectId, result->globalId,
            m_layer.KindWord(), m_layer.name);
    return S_OK;
  }

  void Finish(EditOutcome& outcome) {
    if (const HRESULT flushed = Guarded([&] { m_cursor->Flush(); }); Failed(flushed)) {
      // Rows already recorded as added are turned into failures, since their success depended on
      // the flush.
      MarkUndone(&outcome.results, EditErrorKind::NotWritten);
      Fail(LogFailure(flushed, kAdd2));
    }
    outcome.editMoment = GetEditMoment(m_table);
  }

 private:
  bool KeepsGlobalIds() const { return m_options.useGlobalIds || m_options.useObjectIdsForAdds; }

  HRESULT Fill(DataObject* object, EditResult* result) {
    EditError error;
    HRESULT filled = m_client->Validate(object, nullptr, &error);
    if (Failed(filled)) {
      // Only the logging matters here; the caller gets `filled` itself.
      Ignore(LogFailure(filled, kAdd2));
      LogStep(kAdd2,
              "Validation failed while Adding feature/object in Layer/ Table: %s. Error code: %d Description: %s",
              m_layer.name, error.code, error.text);
    } else if (Failed(filled = m_client->Write(*object, m_row, &error))) {
      LogError(kAdd2, Msg::EditNotApplied, m_layer.id);
    }
    if (Failed(filled)) *result = EditResult::Failure(std::move(error));
    return filled;
  }

  HRESULT ReadGlobalId(const DataObject& object, String* globalId, EditResult* result) const {
    const std::string_view text = GetGlobalIdValue(m_layer, object);
    // The id is stored in the form that GuidText gives it, whatever form the client sent.
    if (const std::optional<Guid> given = GuidOf(text)) {
      *globalId = GuidText(*given);
      return S_OK;
    }
    *result = text.empty() ? FailedEdit(EditErrorKind::GlobalIdMissing, E_INVALIDARG) : InvalidGlobalId(text);
    return Refuse(text.empty() ? E_NO_GLOBAL_ID : E_INVALIDARG, result->description);
  }

  // The store makes the ids that are not given.
  void Insert(const String& globalId, int64_t* objectId) {
    // Empty unless the options keep global ids, and then the store makes one.
    if (!globalId.empty()) m_row->PutValue(m_info->globalId, globalId);
    if (*objectId < 1) {
      *objectId = m_cursor->Insert(m_row);
    } else {
      // An insert with a given id takes it from the row, so it must be put there first.
      m_row->PutRaw(m_info->objectId, *objectId);
      m_cursor->InsertWithId(m_row);
    }
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  std::optional<ClientRows> m_client;
  ComPtr<ITable> m_table;
  TableInfoPtr m_info;
  ComPtr<IInsertCursor> m_cursor;
  ComPtr<IRow> m_row;
};

}  // namespace

void Add(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome& outcome) {
  const ElapsedTimeLogger timer(kAdd2, "", kLogSummary, LogCode::Detail);
  DataObject object;
  // Without rows the call ends before the layer is checked or its table opened.
  if (!rows.Next(&object)) return;
  if (IsWrittenByNetwork(layer)) {
    // The first row has already been taken, and the functions below read from the start.
    rows.Rewind();
    const bool areSources = layer.membership.role == ClassRole::Subnetworks;
    return (areSources ? AddSubnetSources : AddAssociations)(layer, rows, options, outcome);
  }

  Adder adder(layer, options, rows);
  MarkingUndone(outcome.results, [&] {
    // The first row is already in `object`, so the loop adds before it reads on.
    do {
      // The result is appended before the add, so there is an entry even if the add throws. The
      // pointer serves this call only, as the next append may move the results.
      SettleRow(adder.Add(object, &outcome.results.emplace_back()), options);
    } while (rows.Next(&object));
    adder.Finish(outcome);
  });
}

}  // namespace orvane
