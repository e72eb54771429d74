/*
 * Applies the edits of a request that spans several tables, one table after the other as the feed
 * hands them over. PerformMultipleTableEdits opens a result for the table, passes over a layer
 * that cannot be edited, and otherwise lets a TableEditor check the rights and run the operations.
 * The operations share the session, which records the outcome of those that succeed, and they
 * write their lists into the table's result. The functions before it prepare what it takes: the
 * feed, the caller's rights and the models converted ahead. A failure ends the request by
 * exception, unless Step may turn it into a missing list.
 */
#include "edit/table_edits.h"

#include <algorithm>

#include "assets3d/asset_map_edits.h"
#include "base/caller.h"
#include "edit/rows/attachment_edits.h"
#include "edit/rows/network_edits.h"
#include "edit/rows/row_edits.h"
#include "edit/rows/split.h"
#include "geodatabase/objects3d.h"
#include "layer/graphic_feature_layer.h"
#include "module/log.h"
#include "module/results.h"
#include "request/refusals.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kPerformMultipleTableEdits[] = "GraphicOrvane::PerformMultipleTableEdits";

// Null for one that is missing or empty.
ComPtr<IJSONArray> FilledArray(IJSONObject* object, std::string_view key) {
  const auto array = Member<ComPtr<IJSONArray>>(object, key);
  // The first test is for the member, the second for its count. As an empty list becomes null, it
  // counts as not asked for and needs no rights.
  return array && (*array)->Count() > 0 ? *array : nullptr;
}

std::vector<String> GlobalIdsIn(IJSONArray* array) {
  std::vector<String> ids;
  for (int32_t i = 0; i < array->Count(); ++i) {
    // Null entries are skipped, so a list of three with one null gives two ids, and the results
    // then do not line up with the positions in the array.
    if (array->Kind(i) == JSONKind::null) continue;
    if (!array->Get(i, &ids.emplace_back())) Fail(E_INVALIDARG, "Attachments are deleted by their global ids.");
  }
  return ids;
}

// Edits one table. CheckRights has to come before Run, which does not check the rights for row
// edits, splits or attachments itself. The changes must name a layer, as the constructor
// dereferences it.
class TableEditor {
 public:
  TableEditor(const GraphicOrvane& service, const TableChanges& changes, EditSession& session, TableEditResult& result)
      : m_service(service),
        m_changes(changes),
        m_layer(*changes.layer),
        m_session(session),
        m_options(session.options),
        m_result(result) {
    // Attachments are edited by global id only. Without useGlobalIds the three lists stay null,
    // and neither the rights check nor EditAttachments acts on them.
    if (!m_options.useGlobalIds) return;
    m_fileAdds = FilledArray(changes.attachments, c_adds);
    m_fileUpdates = FilledArray(changes.attachments, c_updates);
    m_fileDeletes = FilledArray(changes.attachments, "deletes");
  }

  void CheckRights(const EditRights& rights) const;

  // The order shows in the data: a split cuts rows as the updates before it left them, and
  // attachments can go to rows that were added in the same call.
  void Run(const EditRights& rights, ConvertedModels& models) {
    EditRows();
    Split();
    EditNetwork();
    EditAttachments();
    PerformAssetMapsEdits(rights, models);
  }

 private:
  // Global ids win if the option is set and there are some; otherwise the object ids are used,
  // even with useGlobalIds.
  bool DeletesByGlobalId() const { return m_options.useGlobalIds && !m_changes.deletesGlobalIds.empty(); }
  bool HasDeletes() const { return DeletesByGlobalId() || !m_changes.deletes.empty(); }

  void EditRows();
  void Split();
  void EditNetwork();
  void EditAttachments();
  void PerformAssetMapsEdits(const EditRights& rights, ConvertedModels& models);
  void Step(bool wanted, EditEvent event, std::optional<EditResults>& results,
            const Work<void(EditOutcome&)>& operation);

  const GraphicOrvane& m_service;
  const TableChanges& m_changes;
  const GraphicFeatureLayer& m_layer;
  EditSession& m_session;
  const EditOptions& m_options;
  TableEditResult& m_result;
  ComPtr<IJSONArray> m_fileAdds, m_fileUpdates, m_fileDeletes;
  // These initialisers read m_changes, which works because it is declared, and so initialised,
  // before them.
  const ComPtr<IJSONArray> m_assetAdds = FilledArray(m_changes.assetMaps, c_adds);
  const ComPtr<IJSONArray> m_assetUpdates = FilledArray(m_changes.assetMaps, c_updates);
};

void TableEditor::CheckRights(const EditRights& rights) const {
  const bool mayEditRows =
      (!HasDeletes() || rights.remove) && (!m_changes.updates || rights.update) && (!m_changes.adds || rights.create);
  // The right to update covers every attachment edit, while the right to create covers adds alone.
  // A caller with only create may send adds, but is refused once a delete comes with them. Asset
  // maps follow the same rule.
  const bool mayEditFiles = rights.update || (!m_fileUpdates && !m_fileDeletes && (!m_fileAdds || rights.create));
  const bool mayEditAssets = rights.update || (!m_assetUpdates && (!m_assetAdds || rights.create));
  if (!mayEditRows || !mayEditFiles || !mayEditAssets) {
    LogMessage(kLogFailure, kPerformMultipleTableEdits, LogCode::UnsupportedRequestName, Msg::UnsupportedRequestName);
    Fail(E_FAIL, Message(Msg::UnsupportedRequestName));
  }
  // These operations both make and change rows, so they need both rights; a split needs the right
  // to delete as well.
  const bool mayRework = rights.create && rights.update;
  const struct {
    bool isAsked, isAllowed;
    const char *name, *plural;
  } reworks[] = {
      {!m_changes.splits.empty(), mayRework && rights.remove, "Split", "splits"},
      {!m_changes.divides.empty(), mayRework, "Divide", "divides"},
      {!m_changes.combines.empty(), mayRework, "Combine", "combines"},
      {!m_changes.associationDeletes.empty(), mayRework, "Delete associations", "delete associations"},
  };
  for (const auto& edit : reworks) {
    if (!edit.isAsked) continue;
    // Checked before the rights. These operations have no way to let a single item fail, so they
    // are refused unless a failure undoes the request.
    if (!m_options.rollbackOnFailure) {
      Fail(LogAndRefuse(E_FAIL, kPerformMultipleTableEdits, "%s operation requires rollbaokOnFailure set to true.",
                        edit.name));
    }
    if (!edit.isAllowed)
      Fail(LogAndRefuse(E_FAIL, kPerformMultipleTableEdits, "Insufficient capabilities for %s.", edit.plural));
  }
}

// Where rows may fail alone, so may a whole operation, as long as it has written nothing and its input was sound. Its
// list is then left missing, which the answer shows as an error.
void TableEditor::Step(bool wanted, EditEvent event, std::optional<EditResults>& results,
                       const Work<void(EditOutcome&)>& operation) {
  EditOutcome outcome;
  // Exceptions become a code here, so that the results gathered before the failure can still be
  // looked at below. A step that is not wanted succeeds with an empty list, which differs from the
  // missing list of one that was passed over.
  const HRESULT result = Guarded([&] {
    if (wanted) operation(outcome);
  });
  if (Succeeded(result)) m_session.Record(outcome, event);
  // A failure is passed over only if all four hold: it failed, rollback is off, the code is not
  // E_ANSWERED, and no row has a result yet. One result is enough to make the failure end the
  // request.
  const bool isPassedOver =
      Failed(result) && !m_options.rollbackOnFailure && result != E_ANSWERED && outcome.results.empty();
  if (isPassedOver) return Ignore(LogFailure(result, kPerformMultipleTableEdits));
  // The list is handed over before the throw, so the row that failed is in the table's result when
  // the exception leaves.
  results = std::move(outcome.results);
  ThrowIfFailed(result);
}

// Deletes come first, then updates, then adds, so an update cannot reach a row that the same call
// deletes. An operation that was not asked for leaves an empty list, hence the failure at the end
// is reached only if all three were asked for and passed over.
void TableEditor::EditRows() {
  Step(HasDeletes(), kRowsDeleted, m_result.deleteResults, [&](EditOutcome& outcome) {
    DeletesByGlobalId() ? DeleteByGlobalID(m_layer, m_changes.deletesGlobalIds, m_options, outcome)
                        : DeleteByID(m_layer, m_changes.deletes, nullptr, m_options, outcome);
  });
  Step(m_changes.updates != nullptr, kRowsChanged, m_result.updateResults, [&](EditOutcome& outcome) {
    // The source may have been read before, and Update starts where it stands.
    m_changes.updates->Rewind();
    Update(m_layer, *m_changes.updates, m_options, outcome);
  });
  Step(m_changes.adds != nullptr, kRowsCreated, m_result.addResults, [&](EditOutcome& outcome) {
    m_changes.adds->Rewind();
    Add(m_layer, *m_changes.adds, m_options, outcome);
  });
  // Without any list the table would pass for one of which nothing was asked.
  if (!m_result.deleteResults && !m_result.updateResults && !m_result.addResults) Fail(E_FAIL);
}

void TableEditor::Split() {
  if (m_changes.splits.empty()) return;
  // SplitFeatures writes the new ids into the edits it is given, so it works on a copy in the
  // result and leaves the changes as they came.
  m_result.splitResults = m_changes.splits;
  EditOutcome outcome;
  SplitFeatures(m_layer, m_result.splitResults, m_options, outcome);
  for (const SplitEdit& split : m_result.splitResults) {
    // An unset list is how SplitFeatures marks a feature that is not there or may not be updated.
    // One such feature fails the whole call, even if the others were split.
    if (split.results) continue;
    LogError(kPerformMultipleTableEdits, "Missing split results array for objectID %lld", split.objectId);
    FailWithDetail(Refuse(E_POINTER, "GraphicOrvane:PerformEdit() missing split results."),
                   Format("Object %d does not exist or may not be updated.", split.objectId));
  }
  m_session.Record(outcome, kRowsCreated | kRowsChanged);
}

// These run outside Step, so a failure goes straight up and is not passed over. All three are
// called even if their lists are empty. Divide and Combine fill in copies held by the result, as
// Split does.
void TableEditor::EditNetwork() {
  m_result.divideGroupedObjectResults = m_changes.divides;
  m_result.combineGroupedObjectResults = m_changes.combines;
  const auto run = [&](const Work<void(EditOutcome&)>& operation) {
    EditOutcome outcome;
    operation(outcome);
    m_session.Record(outcome, kRowsCreated | kRowsChanged);
  };
  run([&](EditOutcome& outcome) {
    Divide(m_layer, m_service.layers.GetDataObjectTables(), m_result.divideGroupedObjectResults, m_options, outcome);
  });
  run([&](EditOutcome& outcome) { Combine(m_layer, m_result.combineGroupedObjectResults, m_options, outcome); });
  run([&](EditOutcome& outcome) { DeleteAssociations(m_layer, m_changes.associationDeletes, m_options, outcome); });
}

void TableEditor::EditAttachments() {
  if (!m_options.useGlobalIds || !m_changes.attachments) return;
  // With rollback, attachment edits on a layer without attachments fail at once. Without it they
  // go on to the steps below, which may pass over a failure.
  if (!m_layer.attachments.hasAttachments && (m_fileAdds || m_fileUpdates || m_fileDeletes) &&
      m_options.rollbackOnFailure) {
    Fail(E_INVALIDARG, Message(Msg::AttachmentsNotSupported, m_layer.id));
  }
  // Made even if all three lists turn out null, so a table that was sent attachments gets this
  // part in its answer.
  AttachmentEditsResults& results = m_result.attachmentEditsResults.emplace();
  Step(m_fileDeletes, kAttachmentsDeleted, results.deleteResults, [&](EditOutcome& outcome) {
    DeleteAttachmentsByGlobalIDs(m_layer, GlobalIdsIn(m_fileDeletes), m_options, outcome);
  });
  Step(m_fileUpdates, kAttachmentsChanged, results.updateResults,
       [&](EditOutcome& outcome) { UpdateAttachments2(m_layer, m_fileUpdates, m_options, outcome); });
  Step(m_fileAdds, kAttachmentsAdded, results.addResults,
       [&](EditOutcome& outcome) { AddAttachments2(m_layer, m_fileAdds, m_options, outcome); });
}

void TableEditor::PerformAssetMapsEdits(const EditRights& rights, ConvertedModels& models) {
  if (!m_changes.assetMaps) return;
  if (!Is3DObjectClass(m_layer.source.table)) {
    // Only real adds or updates are refused on such a layer. An asset map without either returns
    // quietly and leaves no result.
    if (m_assetAdds || m_assetUpdates)
      Fail(LogAndRefuse(E_INVALIDARG, kPerformMultipleTableEdits, Msg::Not3DObjectLayer));
    return;
  }
  const auto apply = [&](IJSONArray* edits, std::optional<EditResults>& results) {
    Step(edits != nullptr, kRowsChanged, results, [&](EditOutcome& outcome) {
      // The outcome is assigned as a whole, so if the call throws, no result is there and Step may
      // pass it over when rollback is off. The right to update goes along because CheckRights lets
      // adds through on the right to create alone.
      outcome = ApplyAssetMapsEdits(m_layer, edits, rights.update, m_options, models);
    });
  };
  AssetMapsEditsResults& results = m_result.assetMapsEditsResults.emplace();
  apply(m_assetUpdates, results.updateResults);
  apply(m_assetAdds, results.addResults);
}

// Without rollback this returns, and the table keeps a result that holds only its id. With
// rollback the request fails.
void PassOver(const GraphicFeatureLayer& layer, const EditOptions& options) {
  const String name = layer.DataSourceTypeAndName();
  const String reason = Format("%s is not editable.", name);
  LogStep(kPerformMultipleTableEdits, "%s Skipping edits for non-editable %s.", reason, name);
  if (options.rollbackOnFailure) Fail(E_LAYER_NOT_EDITABLE, reason);
}

}  // namespace

ChangeFeed FeedOf(std::vector<TableChanges> tables) {
  // The list sits behind a shared pointer, so copies of the feed share it and keep it alive. A run
  // does not use it up, which allows one pass for the models and another for the edits.
  return [all = std::make_shared<std::vector<TableChanges>>(std::move(tables))](const ChangeVisitor& visit) {
    for (const TableChanges& changes : *all) visit(changes);
  };
}

EditRights RightsOfCaller(const GraphicOrvane& service, std::optional<std::string_view> capabilities,
                          RequestOrigin origin) {
  // The owner, or a call without capabilities, gets a default EditRights, and nothing is resolved.
  if (!capabilities || CurrentCaller().isOwner) return {};
  const AllowedOperations allowed =
      ResolveAllowedCapabilities(service, ServiceCapabilities(*capabilities), origin).user;
  return {allowed.create, allowed.update, allowed.remove, allowed.query};
}

ConvertedModels ConvertModelsAhead(const GraphicOrvane& service, std::span<const int32_t> layerIds,
                                   const ChangeFeed& feed) {
  ConvertedModels models;
  const auto holdsModels = [&](int32_t id) { return Is3DObjectClass(service.layers.GetLayer(id)->source.table); };
  // The feed is not run at all if none of the layers holds 3D objects. Each id must name a layer,
  // since the result is dereferenced.
  if (std::ranges::none_of(layerIds, holdsModels)) return models;
  feed([&](const TableChanges& changes) {
    // These are the same two lists that PerformAssetMapsEdits applies later, from the models
    // gathered here.
    for (const char* list : {c_updates, c_adds}) {
      if (const auto edits = FilledArray(changes.assetMaps, list)) {
        models.ConvertAhead(changes.layer->source.table, edits);
      }
    }
  });
  return models;
}

void PerformMultipleTableEdits(const GraphicOrvane& service, const ChangeFeed& feed, const EditRights& rights,
                               ConvertedModels& models, EditSession& session, TableEditResults& results) {
  // Results from an earlier run are dropped, so the list holds only the tables of this feed.
  results.clear();
  feed([&](const TableChanges& changes) {
    const GraphicFeatureLayer& layer = *changes.layer;
    TableEditResult& result = results.emplace_back();
    result.layerOrTableId = layer.id;
    if (!layer.source.isEditable || !IsLayerExternallyEditable(layer)) return PassOver(layer, session.options);

    TableEditor editor(service, changes, session, result);
    // Only the rights check is inside the try. A failure in Run leaves the results in place, and
    // with them the entry of the row that caused it.
    try {
      editor.CheckRights(rights);
    } catch (...) {
      // Rows that failed in earlier tables are not why the request does.
      results.clear();
      throw;
    }
    editor.Run(rights, models);
  });
}

}  // namespace orvane
