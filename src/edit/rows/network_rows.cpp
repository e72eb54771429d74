/*
 * Adds, updates and deletes the associations and subnetwork sources of a utility network. The
 * functions at the end build a NetworkRows for one call, which checks that the layer takes the
 * edit, opens the versioned network and runs one operation. Adds and updates read rows one at a
 * time, turn them into what the network takes and append a result for what was written. A refused
 * row appends its own failure and throws, so the rows behind it are not tried. Once the edit has
 * come through, its moment is read from the table.
 */
#include "com/error_info.h"
#include "edit/rows/client_rows.h"
#include "edit/rows/edit_steps.h"
#include "edit/rows/network_edits.h"

namespace orvane {
namespace {

// The network searches once for the features of so many associations, and holds one savepoint over them.
constexpr size_t kBatchSize = 250;

// One edit of the associations or the subnetworks table.
class NetworkRows {
 public:
  // Layer, options and outcome are held by reference and the method name as a view, so they must
  // outlive the object. The functions below use it as a temporary within one statement.
  NetworkRows(const GraphicFeatureLayer& layer, std::string_view method, EditKind kind, const EditOptions& options,
              EditOutcome& outcome)
      : m_timer(kLogEverything, method, LogCode::Trace, "Executed method"),
        m_method(method),
        m_layer(layer),
        m_options(options),
        m_outcome(outcome),
        m_results(outcome.results) {
    CheckEditable(layer, kind);
    m_in = GetVersionedUtilityNetworkCore(layer, options);
  }

  // Rows wait in m_batch until 250 are there, and the call behind the loop writes the rest: 600
  // rows go as 250, 250 and 100. With 500 rows that last call finds an empty batch, for which the
  // network is not asked to add anything.
  void AddAssociations(EditSource& rows) {
    const auto take = [&](DataObject& row) {
      TakeAssociation(row);
      if (m_batch.size() >= kBatchSize) WriteBatch();
    };
    Run([&] {
      try {
        ForEach(rows, take);
        WriteBatch();
      } catch (...) {
        // A bulk add that is refused reports no successes. RefuseRow has put the failure last, so
        // with three successes before it `place` becomes 3, and it still tells the position after
        // the erase has made it the only entry. The place must be set first, since the erase
        // shifts the entries. MarkingUndone wraps this block and so sees the shortened list.
        if (IsBulk() && !m_results.empty()) {
          m_results.back().place = m_results.size() - 1;
          std::erase_if(m_results, [](const EditResult& one) { return one.succeeded; });
        }
        throw;
      }
    });
  }

  // One ClientRows screens all rows of the call. It is built before Run, so a throw from its
  // constructor comes before any row has a result.
  void AddSubnetSources(EditSource& rows) {
    ClientRows client(m_layer, ClientRows::Purpose::Add, m_method, m_in.table, rows, m_options);
    Run([&] { ForEach(rows, [&](DataObject& row) { AddSubnetSource(row, client); }); });
  }

  void UpdateAssociations(EditSource& rows) {
    Run([&] { ForEach(rows, [&](DataObject& row) { UpdateAssociation(row); }); });
  }

  // The network hears of each row that goes.
  void Delete(std::span<const String> globalIds) {
    // The ids are looked up and deleted as one set, so a failure belongs to no single id and is
    // reported under the first. The list must therefore hold at least one id. Successes are
    // appended only after the rows are gone, which is why this method does without Run.
    const HRESULT deleted = Guarded([&] {
      IdSet ids = FindNamedRows(m_layer, m_options, Access::Delete, m_in.table, globalIds);
      m_in.table->DeleteRows({.ids = std::move(ids)});
    });
    if (Failed(deleted)) {
      const bool areSources = m_layer.membership.role == ClassRole::Subnetworks;
      RefuseRow(areSources                 ? EditErrorKind::SubnetworkSourceNotDeleted
                : deleted == E_NO_SUCH_ROW ? EditErrorKind::NotFound
                                           : EditErrorKind::AssociationNotDeleted,
                deleted, globalIds.front());
    }
    // The rows were named by global id alone, so the results carry -1 for the object id. An id
    // that was given twice gets two results.
    for (const String& id : globalIds) m_results.push_back(EditResult::Success(-1, id));
    m_outcome.editMoment = GetEditMoment(m_in.table);
  }

 private:
  // This bit changes three things: the network is told not to validate, a client's association ids
  // are kept even without useGlobalIds, and a failed call drops its successes from the results.
  bool IsBulk() const { return m_options.utilityNetworkOptions & EditOptions::kUncheckedAssociations; }

  void ForEach(EditSource& rows, const auto& visit) {
    DataObject row;
    while (rows.Next(&row)) {
      // The visitor gets an object of its own, which AddSubnetSource lets ClientRows change, while
      // `row` goes back to the source for the next read.
      DataObject own = row;
      if (!own.properties) RefuseRow(EditErrorKind::NoAttributes, E_INVALIDARG, {});
      visit(own);
    }
  }

  // The moment is read after the edit, so an exception that leaves MarkingUndone skips it.
  void Run(const auto& edit) {
    MarkingUndone(m_results, edit);
    m_outcome.editMoment = GetEditMoment(m_in.table);
  }

  // The network's own words say which feature or rule it was.
  [[noreturn]] void RefuseRow(EditErrorKind kind, HRESULT cause, String globalId, int64_t objectId = -1) {
    // The failure is appended before the throw, so it is the last result when the exception
    // arrives. The pending error information is taken here, hence callers must not let another
    // call replace it first. Its text is added only if it carries kEditErrorId.
    EditResult& result = m_results.emplace_back(FailedEdit(kind, cause, objectId, std::move(globalId)));
    const std::optional<ErrorInfo> reason = TakeErrorInfo();
    if (reason && reason->iid == kEditErrorId) result.description += " " + reason->description;
    Fail(LogAndRefuse(cause, m_method, result.description));
  }

  // The text that a failure reports: none for an id that the client does not know.
  String SettleId(Guid* id, bool keep) const {
    // An id survives only if it is to be kept and is not null. With `keep` false even an id that
    // the client sent is replaced, and a later failure then names none.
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
  void TakeAssociation(const DataObject& row) {
    Association association;
    const HRESULT read = GuardedOut(&association, [&] { return ReadAssociation(row.properties); });
    if (Succeeded(read) && IsValid(association.type)) {
      // The two lists grow together: entry i of m_givenIds is what a failure of m_batch[i]
      // reports. An id made here gives an empty text.
      m_givenIds.push_back(SettleId(&association.id, m_options.useGlobalIds || IsBulk()));
      m_batch.push_back(association);
      return;
    }
    // The reason is taken out before WriteBatch, whose own calls could replace it, and put back
    // for RefuseRow to find. If WriteBatch refuses an earlier row it throws, and the row at hand
    // gets no result.
    std::optional<ErrorInfo> reason = TakeErrorInfo();
    WriteBatch();
    if (reason) SetErrorInfo(std::move(*reason));
    RefuseRow(Failed(read) ? EditErrorKind::AttributesUnreadable : EditErrorKind::InvalidAssociationType, E_INVALIDARG,
              String(GetGlobalIdValue(m_layer, row)));
  }

  void WriteBatch() {
    // The members are emptied before anything can throw, so no later call writes the same rows
    // again.
    const std::vector<Association> batch = std::exchange(m_batch, {});
    const std::vector<String> givenIds = std::exchange(m_givenIds, {});
    std::vector<int64_t> objectIds;
    size_t end = 0;
    std::vector<NamedFeature> ends;
    for (const Association& one : batch) {
      for (const AssociationEnd& named : {one.from, one.to}) ends.push_back({named.sourceId, named.id});
    }
    HRESULT added = CheckVisible(m_layer, m_in.table, ends, &end);
    // Two ends stand in the list for one association, so a hidden end at index 5 is the `to` of
    // association 2, and 5 / 2 gives 2.
    end /= 2;
    if (Succeeded(added) && !batch.empty()) {
      added = GuardedOut(&objectIds, [&] { return m_in.network->AddAssociations(batch, !IsBulk(), &end); });
    }
    if (Succeeded(added)) end = batch.size();
    // After a failure `end` is the index of the refused association, and those before it get their
    // results first, which keeps the input's order. If the visibility check refuses association 2,
    // the network was not called and objectIds is empty, so it grows to two entries of -1.
    objectIds.resize(end, -1);
    for (size_t i = 0; i < end; ++i) m_results.push_back(EditResult::Success(objectIds[i], GuidText(batch[i].id)));
    if (Succeeded(added)) return;
    const AssociationType type = batch[end].type;
    RefuseRow(type == AssociationType::Containment  ? EditErrorKind::ContainmentNotAdded
              : type == AssociationType::Attachment ? EditErrorKind::AttachmentAssociationNotAdded
                                                    : EditErrorKind::ConnectivityNotAdded,
              added, givenIds[end]);
  }

  void AddSubnetSource(DataObject& row, ClientRows& client) {
    SubnetworkSource source;
    EditError error;
    const HRESULT screened = client.Validate(&row, nullptr, &error);
    // The text is left as pending error information under kEditErrorId, the one kind that
    // RefuseRow adds to the description. The read that follows is skipped after a failed screening
    // and cannot disturb it.
    if (Failed(screened)) SetErrorInfo({.description = error.text, .iid = kEditErrorId});
    if (Failed(screened) || Failed(GuardedOut(&source, [&] { return ReadSubnetworkSource(row.properties); }))) {
      RefuseRow(EditErrorKind::AttributesUnreadable, E_INVALIDARG, String(GetGlobalIdValue(m_layer, row)));
    }
    // Unlike associations, sources keep the client's id whatever useGlobalIds says.
    String givenId = SettleId(&source.id, true);
    int64_t objectId = -1;
    size_t hidden = 0;
    const NamedFeature feature{source.sourceId, source.feature};
    HRESULT added = CheckVisible(m_layer, m_in.table, {&feature, 1}, &hidden);
    if (Succeeded(added)) added = GuardedOut(&objectId, [&] { return m_in.network->AddSubnetworkSource(source); });
    if (Failed(added)) RefuseRow(EditErrorKind::SubnetworkSourceNotAdded, added, std::move(givenId));
    m_results.push_back(EditResult::Success(objectId, GuidText(source.id)));
  }

  void UpdateAssociation(const DataObject& row) {
    String text(GetGlobalIdValue(m_layer, row));
    // A global id takes precedence, and the object id is looked at only without one. In that case
    // the stored row supplies the global id, since the network updates by it.
    const int64_t objectId = text.empty() ? GetObjectIdValue(m_layer, row) : -1;
    if (objectId >= 0) {
      ComPtr<IRow> stored;
      if (const HRESULT found = Guarded([&] { stored = m_in.table->GetRow(objectId); }); Failed(found)) {
        RefuseRow(EditErrorKind::AssociationNotUpdated, found, {}, objectId);
      }
      text = GlobalIdOfRow(stored, m_in.table->Info()->globalId);
    }
    if (text.empty()) LogError(m_method, "An input association does not have a globalId value.");
    const std::optional<Guid> id = GuidOf(text);
    if (!id) RefuseRow(EditErrorKind::AttributesUnreadable, E_INVALIDARG, text);
    const HRESULT updated = Guarded([&] {
      // The ids found are not used. The call stands before the update so that a throw from it
      // keeps the network from being asked.
      FindNamedRows(m_layer, m_options, Access::Update, m_in.table, {&text, 1});
      m_in.network->UpdateAssociation(*id, row.properties);
    });
    if (Failed(updated)) RefuseRow(EditErrorKind::AssociationNotUpdated, updated, GuidText(*id));
    m_results.push_back(EditResult::Success(objectId, GuidText(*id)));
  }

  // Declared first, so it is constructed before the other members and destroyed after them, and
  // its span takes in opening and releasing the network.
  const TimedLine m_timer;
  const std::string_view m_method;
  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  EditOutcome& m_outcome;
  EditResults& m_results;
  VersionedNetwork m_in;
  // Read, and not yet written.
  std::vector<Association> m_batch;
  std::vector<String> m_givenIds;
};

}  // namespace

void AddAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                     EditOutcome& outcome) {
  constexpr std::string_view kAddAssociations = "GraphicFeatureLayer::AddAssociations";
  // This only writes the trace; NetworkRows reads the same bit through IsBulk.
  if (options.utilityNetworkOptions & EditOptions::kUncheckedAssociations) {
    LogTrace(kAddAssociations,
             "applyEditsOptions.utilityNetworkOptions bit: '0' is set. Using AddBulkAssociations(...) which skips "
             "association validations.");
  }
  NetworkRows(layer, kAddAssociations, EditKind::Create, options, outcome).AddAssociations(rows);
}

void AddSubnetSources(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                      EditOutcome& outcome) {
  NetworkRows(layer, "GraphicFeatureLayer::AddSubnetSources", EditKind::Create, options, outcome)
      .AddSubnetSources(rows);
}

void UpdateAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                        EditOutcome& outcome) {
  NetworkRows(layer, "GraphicFeatureLayer::UpdateAssociations", EditKind::Update, options, outcome)
      .UpdateAssociations(rows);
}

void DeleteSourcesOrAssociations(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                 const EditOptions& options, EditOutcome& outcome) {
  NetworkRows(layer, "GraphicFeatureLayer::DeleteSourcesOrAssociations", EditKind::Delete, options, outcome)
      .Delete(globalIds);
}

}  // namespace orvane
