/*
 * Adds, updates and deletes rows of the associations and subnetworks tables through the utility
 * network, with one result per edit. A run opens the table and network first, then visits the
 * client's rows one by one until the source ends or a row is refused. New associations are
 * collected and written in batches; the other rows are handled at once. A refusal adds a failed
 * result and stops the run, after which the successes gathered so far are marked as undone. The
 * results go straight into the caller's outcome.
 */
#include "com/error_info.h"
#include "layer/edits/client_rows.h"
#include "layer/edits/edit_steps.h"
#include "layer/edits/network_edits.h"

namespace orvane {
namespace {

// The network searches once for the features of so many associations, and holds one savepoint over them.
constexpr size_t kBatchSize = 250;

// One edit of the associations or the subnetworks table.
class NetworkRows {
 public:
  NetworkRows(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
              EditOutcome* outcome)
      : m_timer(kLogEverything, method, LogCode::Trace, "Executed method"),
        m_method(method),
        m_layer(layer),
        m_options(options),
        m_outcome(*outcome),
        m_results(outcome->results) {}

  HRESULT AddAssociations(EditSource& rows) {
    const auto take = [&](DataObject& row) {
      RETURN_IF_FAILED(TakeAssociation(row));
      // Writes as soon as the batch is full: 600 rows make two batches of 250 here, and the
      // remaining 100 are written after the loop.
      return m_batch.size() < kBatchSize ? S_OK : WriteBatch();
    };
    RETURN_IF_FAILED(Open(EditKind::Create));
    HRESULT result = ForEach(rows, take);
    if (Succeeded(result)) result = WriteBatch();
    // A failed bulk load reports its failures alone. This must come before Finish, which would
    // turn the successes into failures and so keep them in the list.
    if (Failed(result) && IsBulk()) std::erase_if(m_results, [](const EditResult& one) { return one.succeeded; });
    return Finish(result);
  }

  HRESULT AddSubnetSources(EditSource& rows) {
    RETURN_IF_FAILED(Open(EditKind::Create));
    ClientRows client(m_layer, ClientRows::Purpose::Add);
    RETURN_IF_FAILED(client.Init(m_method, m_table, rows, m_options));
    return Finish(ForEach(rows, [&](DataObject& row) { return AddSubnetSource(row, client); }));
  }

  HRESULT UpdateAssociations(EditSource& rows) {
    RETURN_IF_FAILED(Open(EditKind::Update));
    return Finish(ForEach(rows, [&](DataObject& row) { return UpdateAssociation(row); }));
  }

  // The network hears of each row that goes.
  HRESULT Delete(std::span<const String> globalIds) {
    RETURN_IF_FAILED(Open(EditKind::Delete));
    const bool areSources = m_layer.membership.role == ClassRole::Subnetworks;
    IdSet ids;
    // All the ids must be found and in reach before the first row is deleted.
    HRESULT deleted = FindNamedRows(m_layer, m_options, Access::Delete, m_table, globalIds, &ids);
    if (Succeeded(deleted)) deleted = m_table->DeleteRows(MakeFilter({.ids = std::move(ids)}));
    if (Failed(deleted)) {
      const EditErrorKind kind = areSources                 ? EditErrorKind::SubnetworkSourceNotDeleted
                                 : deleted == E_NO_SUCH_ROW ? EditErrorKind::NotFound
                                                            : EditErrorKind::AssociationNotDeleted;
      // The whole call gets one failed result under the first id, even if another was at fault;
      // the words from the error info tell which. Successes are added only after the delete, so
      // this path has none of its own to undo.
      return Refused(kind, deleted, globalIds.front());
    }
    for (const String& id : globalIds) m_results.push_back(EditResult::Success(-1, id));
    return Finish(S_OK);
  }

  bool IsBulk() const { return m_options.utilityNetworkOptions & EditOptions::kUncheckedAssociations; }

 private:
  // Fills m_network and m_table, on which the other steps rely, so each public operation calls it
  // first.
  HRESULT Open(EditKind kind) {
    RETURN_IF_FAILED(CheckEditable(m_layer, kind));
    return GetVersionedUtilityNetworkCore(m_layer, m_options, &m_network, &m_table);
  }

  template <class Visit>
  HRESULT ForEach(EditSource& rows, const Visit& visit) {
    DataObject row;
    HRESULT read = S_OK;
    // Any code but S_OK ends the loop. A success code that marks the end of the rows is passed on
    // as it is, and Finish turns it into S_OK.
    while ((read = rows.Next(&row)) == S_OK) {
      DataObject own = row;
      RETURN_IF_FAILED(own.properties ? visit(own) : Refused(EditErrorKind::NoAttributes, E_INVALIDARG, {}));
    }
    return read;
  }

  HRESULT Finish(HRESULT result) {
    // Marks all the successes in the outcome, since one failure undoes the whole run.
    if (Failed(result)) MarkUndone(&m_results);
    if (Succeeded(result)) m_outcome.editMoment = GetEditMoment(m_table);
    return Failed(result) ? result : S_OK;
  }

  // The network's own words say which feature or rule it was.
  HRESULT Refused(EditErrorKind kind, HRESULT cause, String globalId) {
    // The result is added before the error info is read, and the words found there are then
    // appended to its description. The same full text goes to the log and to the caller.
    EditResult& result = m_results.emplace_back(FailedEdit(kind, cause, -1, std::move(globalId)));
    const std::optional<ErrorInfo> reason = TakeErrorInfo();
    if (reason && reason->iid == kEditErrorId) result.description += " " + reason->description;
    return LogAndRefuse(cause, m_method, result.description);
  }

  // The text that a failure reports: none for an id that the client does not know.
  String SettleId(Guid* id, bool keep) const {
    // With `keep`, an id from the client stays and is returned as text. A null id, or any id
    // without `keep`, is replaced by a new one, and the empty text stops a failure from quoting an
    // id that the client never sent.
    if (keep && *id != kNullGuid) return GuidText(*id);
    *id = NewGuid();
    if (keep) {
      LogTrace(
          m_method,
          "The input feature does not have globalId value. Generated globalId: %s for the new feature in table: %s.",
          GuidText(*id), m_layer.name);
    }
    return {};
  }

  // What was taken before a bad one is written first, since it may hold an earlier failure.
  HRESULT TakeAssociation(const DataObject& row) {
    Association association;
    const HRESULT read = ReadAssociation(row.properties, &association);
    if (Succeeded(read) && IsValid(association.type)) {
      // Both lists grow together, so that a position in the batch also finds the id to report.
      m_givenIds.push_back(SettleId(&association.id, m_options.useGlobalIds || IsBulk()));
      m_batch.push_back(association);
      return S_OK;
    }
    // Taken out before the batch is written, because that step may use the error info itself, and
    // put back for Refused. If the write fails, its failure is the one reported and this row gets
    // no result.
    std::optional<ErrorInfo> reason = TakeErrorInfo();
    RETURN_IF_FAILED(WriteBatch());
    if (reason) SetErrorInfo(std::move(*reason));
    return Refused(Failed(read) ? EditErrorKind::AttributesUnreadable : EditErrorKind::InvalidAssociationType,
                   E_INVALIDARG, String(GetGlobalIdValue(m_layer, row)));
  }

  HRESULT WriteBatch() {
    // The members are emptied before the work starts, so no association can be written twice, even
    // after a failure.
    const std::vector<Association> batch = std::exchange(m_batch, {});
    const std::vector<String> givenIds = std::exchange(m_givenIds, {});
    std::vector<int64_t> objectIds;
    size_t end = 0;
    std::vector<NamedFeature> ends;
    for (const Association& one : batch) {
      for (const AssociationEnd& named : {one.from, one.to}) ends.push_back({named.sourceId, named.id});
    }
    HRESULT added = CheckVisible(m_layer, m_table, ends, &end);
    // Two ends were listed for each association, so half the index finds the association: end 5 is
    // the `to` of association 2.
    end /= 2;
    // Bulk loads pass false here to skip the validations. On failure `end` tells which association
    // was refused.
    if (Succeeded(added) && !batch.empty()) added = m_network->AddAssociations(batch, !IsBulk(), &objectIds, &end);
    if (Succeeded(added)) end = batch.size();
    // Pads with -1 where there are no object ids, as when the visibility check failed before
    // anything was added.
    objectIds.resize(end, -1);
    // If association 1 of 3 is refused, association 0 gets a success, 1 the failure below, and 2
    // no result. The success does not last, since the failure leads to Finish.
    for (size_t i = 0; i < end; ++i) m_results.push_back(EditResult::Success(objectIds[i], GuidText(batch[i].id)));
    if (Succeeded(added)) return S_OK;
    const AssociationType type = batch[end].type;
    return Refused(type == AssociationType::Containment  ? EditErrorKind::ContainmentNotAdded
                   : type == AssociationType::Attachment ? EditErrorKind::AttachmentAssociationNotAdded
                                                         : EditErrorKind::ConnectivityNotAdded,
                   added, givenIds[end]);
  }

  HRESULT AddSubnetSource(DataObject& row, ClientRows& client) {
    SubnetworkSource source;
    EditError error;
    const HRESULT screened = client.Validate(&row, nullptr, &error);
    // Refused looks for words in the error info alone, so the text of the validation is placed
    // there.
    if (Failed(screened)) SetErrorInfo({.description = error.text, .iid = kEditErrorId});
    if (Failed(screened) || Failed(ReadSubnetworkSource(row.properties, &source)) || source.source.empty() ||
        source.subnetwork.empty()) {
      return Refused(EditErrorKind::AttributesUnreadable, E_INVALIDARG, String(GetGlobalIdValue(m_layer, row)));
    }
    // An id from the client is kept here whatever the options say; only a missing one is
    // generated.
    String givenId = SettleId(&source.id, true);
    int64_t objectId = -1;
    size_t hidden = 0;
    const NamedFeature feature{source.sourceId, source.feature};
    HRESULT added = CheckVisible(m_layer, m_table, {&feature, 1}, &hidden);
    if (Succeeded(added)) added = m_network->AddSubnetworkSource(source, &objectId);
    if (Failed(added)) return Refused(EditErrorKind::SubnetworkSourceNotAdded, added, std::move(givenId));
    m_results.push_back(EditResult::Success(objectId, GuidText(source.id)));
    return S_OK;
  }

  HRESULT UpdateAssociation(const DataObject& row) {
    String text(GetGlobalIdValue(m_layer, row));
    // A global id takes precedence, and the object id is consulted only when there is none. The
    // success result then has -1 as its object id.
    const int64_t objectId = text.empty() ? GetObjectIdValue(m_layer, row) : -1;
    if (objectId >= 0) {
      ComPtr<IRow> stored;
      if (const HRESULT found = m_table->GetRow(objectId, stored.Out()); Failed(found)) {
        // The returned code is ignored so that the object id can be set on the result just added;
        // `found` is returned in its place.
        Ignore(Refused(EditErrorKind::AssociationNotUpdated, found, {}));
        m_results.back().objectId = objectId;
        return found;
      }
      text = GlobalIdOfRow(stored, m_table->Info()->globalId);
    }
    // Only logs. The empty text then fails to parse and is refused below.
    if (text.empty()) LogError(m_method, "An input association does not have a globalId value.");
    const std::optional<Guid> id = GuidOf(text);
    if (!id) return Refused(EditErrorKind::AttributesUnreadable, E_INVALIDARG, text);
    IdSet inReach;
    HRESULT updated = FindNamedRows(m_layer, m_options, Access::Update, m_table, {&text, 1}, &inReach);
    if (Succeeded(updated)) updated = m_network->UpdateAssociation(*id, row.properties);
    if (Failed(updated)) return Refused(EditErrorKind::AssociationNotUpdated, updated, GuidText(*id));
    m_results.push_back(EditResult::Success(objectId, GuidText(*id)));
    return S_OK;
  }

  // Declared first and so destroyed last, which makes the timed span cover the release of the
  // table and network.
  const TimedLine m_timer;
  const std::string_view m_method;
  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  EditOutcome& m_outcome;
  // Refers to the list inside m_outcome. New results are appended to what the caller left there.
  EditResults& m_results;
  ComPtr<INetwork> m_network;
  ComPtr<ITable> m_table;
  // Read, and not yet written.
  std::vector<Association> m_batch;
  // Runs parallel to m_batch; an empty text stands for an id that was generated.
  std::vector<String> m_givenIds;
};

}  // namespace

HRESULT AddAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                        EditOutcome* outcome) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::AddAssociations";
  NetworkRows edit(layer, kMethod, options, outcome);
  if (edit.IsBulk()) {
    LogTrace(kMethod,
             "applyEditsOptions.utilityNetworkOptions bit: '0' is set. Using AddBulkAssociations(...) which skips "
             "association validations.");
  }
  return edit.AddAssociations(rows);
}

HRESULT AddSubnetSources(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                         EditOutcome* outcome) {
  return NetworkRows(layer, "GraphicFeatureLayer::AddSubnetSources", options, outcome).AddSubnetSources(rows);
}

HRESULT UpdateAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                           EditOutcome* outcome) {
  return NetworkRows(layer, "GraphicFeatureLayer::UpdateAssociations", options, outcome).UpdateAssociations(rows);
}

// Serves both tables. The layer's role does not change the steps, only the kind of error that a
// failure reports.
HRESULT DeleteSourcesOrAssociations(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                    const EditOptions& options, EditOutcome* outcome) {
  return NetworkRows(layer, "GraphicFeatureLayer::DeleteSourcesOrAssociations", options, outcome).Delete(globalIds);
}

}  // namespace orvane
