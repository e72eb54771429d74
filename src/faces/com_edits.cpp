/*
 * Carries out the edit calls on a service and reports each as an HRESULT. A call on a single layer
 * is a Method constant plus a lambda: EditLayer times it, checks the layer, runs the lambda
 * through PerformLayerEdit and hands over the results, also after a failure. ApplyEdits instead
 * gathers the changes of all its tables first, prepares the 3D models, and then writes everything
 * in one PerformEdit session. Added and updated rows are not gathered but read through CallersRows
 * while they are written.
 */
#include "faces/com_edits.h"

#include "edit/rows/attachment_edits.h"
#include "edit/rows/edit_steps.h"
#include "edit/rows/row_edits.h"
#include "edit/table_edits.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// What tells one edit method from another in the shared code: the kind goes into the request, the
// name and codes into the log and the timer. The initializers below are positional, so kDeleteByID
// must spell out needsAttachments to reach the level behind it.
struct Method {
  EditOperationKind kind;
  const char* name;
  int32_t beginCode, endCode;
  // Makes EditLayer refuse a layer without attachments, and it does so before it asks whether the
  // layer is editable.
  bool needsAttachments = false;
  int32_t level = kLogStep;
};

using Kind = EditOperationKind;
constexpr Method kAdd = {Kind::Add, "Add", LogCode::AddBegin, LogCode::AddEnd};
constexpr Method kUpdate = {Kind::Update, "Update", LogCode::UpdateBegin, LogCode::UpdateEnd};
constexpr Method kDelete = {Kind::Delete, "Delete", LogCode::DeleteBegin, LogCode::DeleteEnd};
constexpr Method kDeleteByID = {Kind::DeleteByID,       "DeleteByID", LogCode::DeleteByIDBegin,
                                LogCode::DeleteByIDEnd, false,        kLogSummary};
constexpr Method kApplyEdits = {Kind::ApplyEdits, "ApplyEdits", LogCode::ApplyEditsBegin, LogCode::ApplyEditsEnd};
constexpr Method kAddAttachments = {Kind::AddAttachments, "AddAttachments", LogCode::AddAttachmentsBegin,
                                    LogCode::AddAttachmentsEnd, true};
constexpr Method kUpdateAttachments = {Kind::UpdateAttachments, "UpdateAttachments", LogCode::UpdateAttachmentsBegin,
                                       LogCode::UpdateAttachmentsEnd, true};
constexpr Method kDeleteAttachments = {Kind::DeleteAttachments, "DeleteAttachments", LogCode::DeleteAttachmentsBegin,
                                       LogCode::DeleteAttachmentsEnd, true};

String QualifiedName(const Method& method) { return Format("GraphicOrvane::%s", method.name); }

// Leaves before the string of ids is built, both when kLogEverything is off and for the two
// deletes.
void LogResults(const Method& method, const EditResults& results) {
  if (!WillLog(kLogEverything) || method.kind == Kind::Delete || method.kind == Kind::DeleteByID) return;
  const bool isStep = method.kind == Kind::AddAttachments;
  LogMessage(isStep ? kLogStep : kLogEverything, QualifiedName(method), isStep ? LogCode::Detail : LogCode::Trace,
             "Result IDs Information: %s", OidArrayToString(results));
}

// These callers have always known curves.
PerformEditRequest RequestOf(const Method& method, const ComEditOptions& options, std::vector<int32_t> layerIds) {
  return {.kind = method.kind,
          .layerIds = std::move(layerIds),
          .options = {.gdbVersion = String(options.gdbVersion),
                      .rollbackOnFailure = options.rollbackOnFailure,
                      .trueCurveClient = true}};
}

// `operation` is called with the layer, the options and the outcome.
HRESULT EditLayer(GraphicOrvane& service, const Method& method, const ComEditOptions& options, int32_t layerId,
                  EditResults* results, const auto& operation) {
  // The timer is made before the results pointer is checked, so a call that is refused with
  // E_POINTER here is timed as well.
  const String name = QualifiedName(method);
  const OperationTimeLogger timer(name, method.name, method.beginCode, method.endCode, method.level);
  if (!results) return E_POINTER;
  return Guarded([&] {
    const GraphicFeatureLayer& layer = GetDataTable(service, layerId, name);
    if (method.needsAttachments && !layer.attachments.hasAttachments) {
      return RefuseLayerWithoutAttachments(service, layerId);
    }
    if (!layer.source.isEditable) return RefuseLayerNotEditable(service, {}, name);

    EditOutcome outcome;
    // This inner guard turns an exception of the edit into an HRESULT, so that the next statement
    // still runs and the rows tried so far reach the caller. With the outer guard alone, a throw
    // would skip that statement and the results would be lost.
    const HRESULT result = Guarded([&] {
      // std::bind_front stores copies of its arguments; std::cref makes it keep a reference to the
      // layer instead. PerformLayerEdit then supplies the other two arguments, the options and the
      // outcome.
      PerformLayerEdit(service, RequestOf(method, options, {layerId}), std::bind_front(operation, std::cref(layer)),
                       outcome);
    });
    *results = std::move(outcome.results);
    if (Failed(result)) return LogFailure(result, name);
    LogResults(method, *results);
    return S_OK;
  });
}

// The null element of a caller's list is an object without anything. It gets neither a row nor a result.
class CallersRows final : public EditSource {
 public:
  // The rows come through m_all, but the engine is handed this object, so the references that hold
  // for the whole list must be set here too.
  explicit CallersRows(const DataObjects& rows) : m_all(rows) {
    spatialReference = rows.spatialReference;
    timeReference = rows.timeReference;
  }

  bool Next(DataObject* row) override {
    // For a list of row, null, row this returns true twice and then false. The third element
    // therefore gets the second result, and positions in the results match those in the list only
    // when it has no null elements. A row with just a geometry, or just properties, counts.
    while (m_all.Next(row)) {
      if (row->properties || row->geometry) return true;
    }
    return false;
  }
  // This class keeps no position of its own, so rewinding m_all is enough for a second pass to
  // give the same rows.
  void Rewind() override { m_all.Rewind(); }

 private:
  DataObjectsSource m_all;
};

// Gets the list as the caller gave it, not filtered by CallersRows, so it can be longer than the
// list of results.
void LogInput(const Method& method, const GraphicFeatureLayer& layer, const DataObjects& rows) {
  if (!WillLog(kLogEverything)) return;
  LogTrace(QualifiedName(method), "Input Features Information: %s",
           LayerOidArrayToString(layer.id, layer.fields.oidPropName, rows.objects));
}

// A missing or empty list gives null, as TableChanges expects. A list of nothing but null elements
// still gives a source, whose first Next returns false.
std::unique_ptr<EditSource> SourceOf(const std::optional<DataObjects>& rows) {
  return rows && !rows->objects.empty() ? std::make_unique<CallersRows>(*rows) : nullptr;
}

}  // namespace

HRESULT Add(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, const DataObjects& features,
            EditResults* results) {
  return EditLayer(service, kAdd, options, layerId, results, [&](auto& layer, auto& how, EditOutcome& outcome) {
    LogInput(kAdd, layer, features);
    CallersRows rows(features);
    // The four arguments select the engine's Add, not the function around it. The source is made
    // inside the lambda, so each run of the lambda starts at the first row.
    Add(layer, rows, how, outcome);
  });
}

HRESULT Update(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, const DataObjects& updates,
               EditResults* results) {
  return EditLayer(service, kUpdate, options, layerId, results, [&](auto& layer, auto& how, EditOutcome& outcome) {
    LogInput(kUpdate, layer, updates);
    CallersRows rows(updates);
    Update(layer, rows, how, outcome);
  });
}

HRESULT Delete(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, std::string_view whereClause,
               IQueryFilter* filter) {
  // Checked before EditLayer because the lambda dereferences the filter. No timer exists yet, so
  // this refusal is not timed.
  if (!filter) return E_POINTER;
  // EditLayer refuses a null results pointer, but this method has no results to give back. The
  // local takes them and is dropped.
  EditResults none;
  return EditLayer(service, kDelete, options, layerId, &none, [&](auto& layer, auto& how, EditOutcome& outcome) {
    Delete(layer, whereClause, filter->Value(), how, outcome);
  });
}

HRESULT DeleteByID(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                   std::span<const int64_t> objectIds, EditResults* results) {
  return EditLayer(service, kDeleteByID, options, layerId, results, [&](auto& layer, auto& how, EditOutcome& outcome) {
    DeleteByID(layer, objectIds, nullptr, how, outcome);
  });
}

HRESULT ApplyEdits(GraphicOrvane& service, const ComEditOptions& options, std::optional<std::string_view> capabilities,
                   const TableEdits& edits, TableEditResults* results) {
  const String name = QualifiedName(kApplyEdits);
  const OperationTimeLogger timer(name, kApplyEdits.name, kApplyEdits.beginCode, kApplyEdits.endCode,
                                  kApplyEdits.level);
  if (!results) return E_POINTER;
  // One guard is enough here, unlike in EditLayer: the results are written straight into the
  // caller's object, so those written before a failure stay there.
  return Guarded([&] {
    std::vector<TableChanges> tables;
    std::vector<int32_t> layerIds;
    for (const TableEdit& edit : edits) {
      // Every table is looked up in this loop, before PerformEdit starts, so an id that fails
      // stops the call before any table is written.
      const GraphicFeatureLayer& layer = GetDataTable(service, edit.layerOrTableId, name);
      layerIds.push_back(layer.id);
      tables.push_back({.layer = &layer,
                        .adds = SourceOf(edit.adds),
                        .updates = SourceOf(edit.updates),
                        .deletes = edit.deletes.value_or(std::vector<int64_t>()),
                        .splits = edit.splits,
                        .divides = edit.divideGroupedObjects,
                        .combines = edit.combineGroupedObjects,
                        .assetMaps = edit.assetMaps});
      // An association that yields no IPropertySet fails the whole call, again before anything is
      // written. The table must already be in the vector, since back() has to be the one of this
      // edit.
      for (const DeleteAssociationEdit& named : edit.deleteAssociations) {
        const auto association = query<IPropertySet>(named.association);
        if (!association) Fail(E_POINTER);
        tables.back().associationDeletes.push_back(ReadAssociation(association));
      }
    }
    const ChangeFeed feed = FeedOf(std::move(tables));
    const EditRights rights = RightsOfCaller(service, capabilities, RequestOrigin::Message);
    // Must come before the next statement, which moves layerIds away. The feed is read here and
    // again in the session, which works because it starts from the first table each time.
    ConvertedModels models = ConvertModelsAhead(service, layerIds, feed);
    const PerformEditRequest request = RequestOf(kApplyEdits, options, std::move(layerIds));
    LogFailureOf(name, [&] {
      PerformEdit(service, request, [&](EditSession& session) {
        PerformMultipleTableEdits(service, feed, rights, models, session, *results);
      });
    });
  });
}

HRESULT AddAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                       std::span<const Attachment> attachments, EditResults* results) {
  return EditLayer(
      service, kAddAttachments, options, layerId, results,
      [&](auto& layer, auto& how, EditOutcome& outcome) { AddAttachments(layer, attachments, how, outcome); });
}

HRESULT UpdateAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                          std::vector<Attachment> attachments, EditResults* results) {
  // Many clients send 0 for a parent that they leave out.
  for (Attachment& file : attachments) {
    // So 0 becomes -1, while a real parent such as 7 stays. The vector is taken by value, so the
    // caller's own list does not change.
    if (file.parentId == 0) file.parentId = -1;
  }
  return EditLayer(
      service, kUpdateAttachments, options, layerId, results,
      [&](auto& layer, auto& how, EditOutcome& outcome) { UpdateAttachments(layer, attachments, how, outcome); });
}

HRESULT DeleteAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                          std::span<const int64_t> attachmentIds, EditResults* results) {
  // The lambda captures by reference, which is sound because EditLayer is done with it before it
  // returns. If the layer has no attachments, it is not run at all.
  return EditLayer(
      service, kDeleteAttachments, options, layerId, results,
      [&](auto& layer, auto& how, EditOutcome& outcome) { DeleteAttachments(layer, attachmentIds, -1, how, outcome); });
}

}  // namespace orvane
