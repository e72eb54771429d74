// The order of one synchronisation: who takes part, the upload in one unit of work, the registry, the download.

#include <algorithm>

#include "base/time.h"
#include "com/error_info.h"
#include "geodatabase/replicas/client_file.h"
#include "geodatabase/replicas/exchange.h"
#include "geodatabase/replicas/new_file.h"
#include "geodatabase/replicas/sent_rows.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"

namespace kelvo {

using namespace replicas;

namespace {

// A client that never gets one must not fill its record. The oldest then counts as arrived.
constexpr size_t kMostAnswers = 100;

// One exchange from start to end, for a client's synchronisation as for an exported or imported
// package. The generations have to be settled by CheckGenerations before ApplyUpload,
// RegisterExport or WriteChanges, since what a participant has heard and missed is worked out
// there. The record in the registry is moved on before the answer is written to its file.
class Synchronisation {
 public:
  Synchronisation(IWorkspace& workspace, std::string_view replica, const SyncOptions& options)
      : m_options(options),
        m_replica(Read(workspace, replica, options)),
        m_version(OpenOwnVersion(workspace)),
        m_scope(*m_version, WithoutLostDatasets()) {
    // The moment is taken here for the checks of the generations. ApplyUpload takes it again once
    // it holds the edit session.
    CheckNoSessionEdits(*m_version);
    m_moment = m_version->GetMoment();
    m_beginning = QueryNumber(m_version->GetStore().Connection(),
                              "SELECT min(since) FROM kelvo_ancestor WHERE version = ?", m_version->State().branch);
    // Participants keep pointers to these shares, so the scope's list must stay as it is from here
    // on.
    for (Share& share : m_scope.Shares()) Join(share);
  }

  const Replica& GetReplica() const { return m_replica; }

  // For packages, which name their generations in the file or not at all.
  void TakeGenerations(const std::function<Moment(const Participant&)>& generationOf) {
    // Replaces what Join took from the options, so it has to run before CheckGenerations, which
    // derives everything else from the generation.
    for (Participant& participant : m_participants) {
      participant.generation = generationOf(participant);
      participant.namesGeneration = true;
    }
  }

  // Before anything is written.
  void CheckGenerations() {
    // Two passes: strays are forgotten only after the generations of all the participants have
    // passed, so a failure here leaves them alone.
    for (Participant& participant : m_participants) {
      participant.hasMissedSome = HasMissedSome(participant);
      participant.heard = HeardOf(participant);
      // What it has missed comes when the table is whole again.
      participant.since = IsWhole(participant) ? participant.heard : participant.generation;
      // An upload alone may come with a generation that is too old or missing, as nothing is sent
      // back for it. It falls through to the recorded one below.
      if (participant.downloads) CheckGeneration(*participant.share, participant.since, m_moment);
      if (participant.downloads && participant.generation < m_beginning) {
        Fail(E_INVALIDARG,
             "This copy is older than the version of its replica. If it was taken over, register it again and name its "
             "generation as refReplicaServerGen. If it belongs to another replica, it can only hand in its edits, with "
             "syncDirection=upload.");
      }
      // Zero, or a moment that has not come yet, names nothing. With the moment at 120, a
      // generation of 90 counts as named, while 0 and 130 do not.
      participant.namesGeneration &= participant.generation > 0 && participant.generation <= m_moment;
      if (participant.namesGeneration) CheckIsKnown(participant.generation);
      if (participant.namesGeneration) continue;
      // The generation of the record stands in for one that was not named. What was heard hangs on
      // the generation, so it is worked out again.
      participant.generation = DatasetOf(*participant.share).serverGen;
      participant.heard = HeardOf(participant);
    }
    for (Participant& participant : m_participants) {
      if (!participant.hasMissedSome) ForgetStrays(m_scope, participant, DatasetOf(*participant.share).serverGen);
    }
  }

  // False when a refusal has undone all of it.
  bool ApplyUpload(const DeltaReader* delta, std::optional<ReconcilePolicy> package) {
    if (delta && GuidOf(delta->Header().replica) != GuidOf(m_replica.id)) {
      Fail(E_INVALIDARG, "The upload was made by another replica.");
    }
    if (delta) CheckNothingIsLost(*delta, m_replica.description, *m_version->GetStore().GetCatalogue());
    // For a client, the upload's sibling generation is one that this server gave out. Checking it
    // also raises m_named, which lets older answers be dropped from the record.
    if (delta && m_replica.target == SyncTarget::Client) CheckIsKnown(delta->Header().siblingGen);
    // Branch 0 is never reconciled, even when the options ask for it.
    const bool reconciles = m_options.reconcileVersion && m_version->State().branch != 0;
    // With nothing to write to the version, no edit session is opened, but the record still learns
    // which generations the client named.
    if (!delta && !reconciles) {
      Register(false, false);
      return true;
    }
    // A return or an exception before the commit leaves the version without these edits. The
    // moment is read again after the start, since others may have written since the constructor
    // read it.
    EditGuard edit(m_version);
    edit.Start();
    m_moment = m_version->GetMoment();
    // Needs the new moment, and must come before the upload, whose own edits would otherwise count
    // among the contested rows.
    if (package) FindContestedRows();
    ReadWhatClientHad();
    if (delta) {
      m_outcome = Upload(m_scope, m_participants, *delta, m_replica.description.reference, m_options,
                         package == ReconcilePolicy::ServerWins);
    }
    // Leaves before Register, so a refused upload does not touch the record either, and the client
    // may send it again with the same generations.
    if (m_outcome.hasRefusals && m_options.rollbackOnFailure) return false;
    // What was edited in such a row only shows beside what the copy had last heard, so it hears no more until then.
    for (Participant& participant : m_participants) participant.downloads &= !m_outcome.refusesWholeRows;
    // Strays are noted before Register, which copies them into the record.
    for (Participant& participant : m_participants) {
      if (participant.hearsBack) NoteStrays(m_scope, participant, participant.uploaded, m_moment);
    }
    // The summary and m_uploaded keep the moment of the upload itself. A reconcile then moves
    // m_moment on, and NoteAnswer enters both when they differ.
    m_outcome.summary.moment = m_outcome.summary.first = m_outcome.summary.last = m_uploaded = m_moment;
    if (reconciles) Reconcile();
    // Stored ahead of the edit's commit, so that the record does not lag behind rows that are
    // already visible.
    Register(true, package.has_value());
    edit.Commit();
    return true;
  }

  const UploadOutcome& Outcome() const { return m_outcome; }

  // The replica with the generations that the client has afterwards.
  Replica After() const {
    // Works on a copy and stores nothing. A table that downloads gets the current moment, any
    // other keeps its generation: at moment 120, an upload alone that came with 90 stays at 90.
    Replica after = m_replica;
    if (after.handedOut > 0) after.handedOut = std::max(after.handedOut, m_named);
    after.answers.push_back(m_moment);
    const auto downloads = [](const Participant& participant) { return participant.downloads; };
    // The client's own generation is the start, and the moment replaces it as soon as one table
    // downloads.
    if (m_options.serverGen > 0) after.serverGen = m_options.serverGen;
    if (std::ranges::any_of(m_participants, downloads)) after.serverGen = m_moment;
    for (const Participant& participant : m_participants) {
      after.description.datasets[participant.share->dataset].serverGen =
          participant.downloads ? m_moment : participant.generation;
    }
    return after;
  }

  // The strays are registered after the download, which is handed the participants and may change
  // theirs. This also happens when there was nothing to send.
  bool WriteChanges(const path& file) {
    const bool hasChanges = Download(m_scope, m_participants, After(), m_moment, m_options.sendMovedOut, file);
    RegisterStrays();
    return hasChanges;
  }

  // The header repeats the generations that the client came with, so a refused upload does not
  // move it on.
  void WriteRefusals(const path& file) const {
    DeltaWriter delta(file.native(), {m_replica.id, m_options.serverGen, m_options.siblingGen, SyncDirection::Download,
                                      m_replica.target});
    for (const Participant& participant : m_participants) {
      for (const DeltaResult& result : participant.results) {
        if (result.IsRefusal()) delta.AddResult(RecordOf(*participant.share, m_replica), result);
      }
    }
    delta.Close();
  }

  // A line for each row, so that they can all be mended at once.
  String TellRefusals() const {
    // Refusals beyond the limit are still counted: 53 of them give 50 lines and a last one that
    // says 3 more were refused.
    constexpr size_t kMostLines = 50;
    std::vector<String> lines;
    size_t refused = 0;
    for (const Participant& participant : m_participants) {
      for (const DeltaResult& result : participant.results) {
        if (!result.IsRefusal() || ++refused > kMostLines) continue;
        const String row = result.globalId.empty() ? "A row" : "The row " + result.globalId;
        lines.push_back(Format("%s of %s was refused: %s", row, participant.share->entry->name, result.description));
      }
    }
    if (refused > kMostLines) lines.push_back(Format("%d more were refused.", refused - kMostLines));
    // Qualified, because the member Join would hide the function that joins strings.
    return kelvo::Join(lines, "\n");
  }

  // In the record as it is now.
  void RegisterExport() {
    // Read again inside the change, so that what another request has stored meanwhile is not
    // overwritten with the state from the constructor.
    AtomicChange change(m_version->GetStore());
    change.Start();
    Replica stored = ReadReplica(m_version->GetStore(), m_replica.id);
    NoteAnswer(&stored);
    StoreReplica(*m_version, stored);
    change.Commit();
  }

  // An export tells the client how far its imported packages reached, and what became of the edits that were dropped.
  void AcknowledgeImports() {
    // Has to precede RegisterExport: NoteAnswer takes a table with rows to correct as answered,
    // even if it does not download.
    for (Participant& participant : m_participants) {
      const ReplicaDataset& dataset = DatasetOf(*participant.share);
      participant.lastChange = dataset.lastImport;
      participant.toCorrect = {dataset.toCorrect.begin(), dataset.toCorrect.end()};
    }
  }

  // Refers to the copy in memory, not to the stored record. Changes that must last go into a
  // record that is read anew, as in Register.
  ReplicaDataset& DatasetOf(const Share& share) { return m_replica.description.datasets[share.dataset]; }

 private:
  // A reference from the options holds for this exchange alone. The methods that store read the
  // record anew and so do not take it over.
  static Replica Read(IWorkspace& workspace, std::string_view id, const SyncOptions& options) {
    Replica replica = ReadReplica(workspace.GetStore(), id);
    if (options.reference) replica.description.reference = options.reference;
    return replica;
  }

  // Runs while the members are being initialised, so it may use m_replica but nothing that is
  // declared after it. Failures other than a missing version pass through unchanged.
  ComPtr<IWorkspace> OpenOwnVersion(IWorkspace& workspace) const {
    try {
      return OpenVersion(workspace, m_replica.versionId);
    } catch (const HResultError& failure) {
      if (failure.code != E_NO_SUCH_VERSION) throw;
      Fail(failure.code,
           "The replica's version was deleted, or belongs to somebody else. Take a new replica, write its id and the "
           "direction 0 into kelvo_delta of the old one, synchronise that once, and go on with the new one.");
    }
  }

  // Saves a write when neither the strays nor their moment differ from what m_replica holds.
  // Register copies them there too, so after an upload only what the download changed counts.
  void RegisterStrays() {
    const auto hasChanged = [&](const Participant& participant) {
      const ReplicaDataset& known = DatasetOf(*participant.share);
      return participant.strayedAt != known.strayedAt || !std::ranges::equal(participant.strays, known.strays);
    };
    if (std::ranges::none_of(m_participants, hasChanged)) return;
    AtomicChange change(m_version->GetStore());
    change.Start();
    Replica stored = ReadReplica(m_version->GetStore(), m_replica.id);
    for (const Participant& participant : m_participants) {
      KeepStrays(participant, &stored.description.datasets[participant.share->dataset]);
    }
    StoreReplica(*m_version, stored);
    change.Commit();
  }

  static void KeepStrays(const Participant& participant, ReplicaDataset* dataset) {
    dataset->strays = {participant.strays.begin(), participant.strays.end()};
    dataset->strayedAt = participant.strayedAt;
  }

  // A class may have been deleted since the replica was made.
  const ReplicaDescription& WithoutLostDatasets() {
    // A dataset that was already left out stays so, even if its class can be found. The scope is
    // built from the returned description, so the marks must be set first.
    const CataloguePtr catalogue = m_version->GetStore().GetCatalogue();
    for (ReplicaDataset& dataset : m_replica.description.datasets)
      dataset.leaveOut |= !catalogue->Find(dataset.datasetName);
    return m_replica.description;
  }

  // Both the name and the layer's number must fit, as one table may be shown by several layers.
  // The result points into the options, which therefore have to outlive this object.
  const SyncLayer* LayerOf(const Share& share) const {
    const int32_t layerId = m_replica.description.datasets[share.dataset].layerId;
    const auto found = std::ranges::find_if(m_options.layers, [&](const SyncLayer& layer) {
      return EqualNoCase(layer.table, share.entry->name) && layer.layerId == layerId;
    });
    return found == m_options.layers.end() ? nullptr : &*found;
  }

  // What follows rows comes and goes with them. An old record does not know what was shown.
  bool ShowsOthers(const Participant& participant) {
    // A difference counts only when both texts are known. It is passed on through links, but only
    // from participants that have already joined: a share that comes before the one it follows
    // does not see it.
    const String &then = DatasetOf(*participant.share).shown, &now = participant.layer->shown;
    return (!then.empty() && !now.empty() && then != now) ||
           std::ranges::any_of(participant.share->links, [&](const Share::Link& link) {
             const auto other = std::ranges::find(m_participants, link.other, &Participant::share);
             return other != m_participants.end() && other->showsOthers;
           });
  }

  // A table that lacks columns, or may show other rows than before, gets only part of an answer.
  // NoteAnswer then records that the client has missed something.
  static bool IsWhole(const Participant& participant) { return participant.hidden.empty() && !participant.showsOthers; }

  // What the layer shows now holds beside what it showed when the replica was made.
  static void Narrow(Share& share, const SyncLayer& layer, const std::vector<String>& taken,
                     std::vector<String>* hidden) {
    // The copy is taken before KeepFields shortens the list, since the difference between the two
    // is what the layer hides. If the copy has name, height and owner, and the layer leaves name
    // and height, then owner is hidden.
    const Fields inCopy = share.fields;
    share.KeepFields(layer.fields);
    share.filter.where = And(share.filter.where, layer.readable);
    for (const Field& field : inCopy) {
      if (share.fields.Find(field.name) < 0) hidden->push_back(field.name);
    }
    // Their columns may have another name for a while.
    for (const String& name : taken) {
      if (share.Info().fields.Find(name) < 0) hidden->push_back(name);
    }
  }

  // A client that names a generation must have received it. The newest one named raises handedOut
  // in NoteAnswer, and answers up to there need no longer be kept.
  void CheckIsKnown(Moment generation) {
    m_named = std::max(m_named, generation);
    CheckWasGiven(m_replica, generation);
  }

  // The upper end belongs to the stretch: with missedUntil at 70, a client at 70 has still missed
  // some and one at 71 has not. Generation 0 is no generation and misses nothing.
  bool HasMissedSome(const Participant& participant) {
    return participant.generation > 0 && participant.generation <= DatasetOf(*participant.share).missedUntil;
  }

  // Goes back to where the missing began. With a stretch from 40 to 70, a client at 60 has heard
  // up to 40 in full, and one at 80 up to 80.
  Moment HeardOf(const Participant& participant) {
    return HasMissedSome(participant) ? std::min(participant.generation, DatasetOf(*participant.share).missedFrom)
                                      : participant.generation;
  }

  // The client's generation moves on, but not for tables that its answer leaves out, or gives in part.
  void NoteAnswer(Replica* stored) {
    // An old record does not know what it has handed out; nothing of it is later than this.
    stored->handedOut = stored->handedOut > 0 ? std::max(stored->handedOut, m_named) : m_moment;
    // Before a reconcile that has followed.
    if (m_uploaded > 0 && m_uploaded != m_moment) stored->answers.push_back(m_uploaded);
    // Entered before the limit is applied, so the list never keeps more than kMostAnswers.
    stored->answers.push_back(m_moment);
    // With 101 answers the one at place 0 becomes the mark, with 102 the one at place 1. The
    // newest hundred remain.
    if (const size_t count = stored->answers.size(); count > kMostAnswers)
      stored->handedOut = std::max(stored->handedOut, stored->answers[count - kMostAnswers - 1]);
    // Answers up to the mark are covered by it. In a record that had no mark, it has just been set
    // to the present moment, so the answer entered above goes too.
    std::erase_if(stored->answers, [&](Moment answer) { return answer <= stored->handedOut; });
    // Any downloading participant will do for the tables that are absent, since it is only asked
    // when the whole replica has one generation.
    const auto downloading = std::ranges::find_if(m_participants, &Participant::downloads);
    // With a generation for each layer, a table that stays away keeps its own and misses nothing.
    // With a common one, the client moves on for that table as well, without having had its
    // changes.
    const bool leavesOut = m_replica.model != SyncModel::PerLayer && downloading != m_participants.end();
    // Those too whose tables have another name for a while.
    std::vector<ReplicaDataset>& datasets = stored->description.datasets;
    // Goes by place, since a share knows its dataset by its index in this list.
    for (size_t place = 0; place < datasets.size(); ++place) {
      const auto own =
          std::ranges::find_if(m_participants, [&](const auto& each) { return each.share->dataset == place; });
      const bool isThere = own != m_participants.end();
      ReplicaDataset& dataset = datasets[place];
      if (dataset.leaveOut) continue;
      if (isThere && dataset.shown.empty()) dataset.shown = own->layer->shown;
      // An upload alone takes rows away too, where their edits came to nothing and the map hides them.
      const bool isAnswered = isThere && (own->downloads || !own->toCorrect.empty());
      // A table that takes part is skipped when it got no answer or a whole one. One that is
      // absent is skipped unless the common generation has left it behind.
      if (isThere ? !isAnswered || IsWhole(*own) : !leavesOut) continue;
      const Moment generation = (isThere ? own : downloading)->generation;
      // A client still within the old stretch widens it, one beyond it starts anew. With 40 to 70
      // recorded and the moment at 90, generation 60 gives 40 to 90, and generation 80 gives 80 to
      // 90.
      const bool lacksSome = generation <= dataset.missedUntil;
      dataset.missedFrom = lacksSome ? std::min(dataset.missedFrom, generation) : generation;
      dataset.missedUntil = std::max(dataset.missedUntil, m_moment);
    }
  }

  // Settles what a share may do in this exchange. Shares without a layer in the options do not
  // become participants, and attachments also need the layer of the class that owns them.
  void Join(Share& share) {
    Participant participant{.share = &share, .layer = LayerOf(share)};
    const bool isAttachments = share.kind == Share::Kind::Attachments;
    participant.owner = isAttachments ? LayerOf(*share.links[0].other) : participant.layer;
    if (!participant.layer || !participant.owner) return;
    const SyncLayer& layer = *participant.layer;
    // The columns of an attachment table are not the layer's to choose, so it is not narrowed.
    if (!isAttachments) Narrow(share, layer, DatasetOf(share).fields, &participant.hidden);
    share.dates = layer.dates;
    share.filter.where.SetDates(layer.dates);
    participant.uploads = Uploads(layer.direction);
    participant.downloads = Downloads(layer.direction);
    // The replica's setting can only take away from what the layer's direction allows: None stops
    // both ways, Upload stops the way back.
    if (isAttachments) {
      participant.uploads &= m_replica.attachments != AttachmentsSyncDirection::None;
      participant.downloads &= m_replica.attachments != AttachmentsSyncDirection::None &&
                               m_replica.attachments != AttachmentsSyncDirection::Upload;
    }
    // True as well when this exchange only uploads but the replica downloads at other times, since
    // the client will then hear of its rows later.
    participant.hearsBack = Downloads(m_replica.direction) || participant.downloads;
    participant.showsOthers = ShowsOthers(participant);
    // Under the other models the layers' own generations are ignored, and the one of the whole
    // request applies to each table.
    participant.generation = m_replica.model == SyncModel::PerLayer ? layer.serverGen : m_options.serverGen;
    participant.namesGeneration = true;
    const ReplicaDataset& dataset = DatasetOf(share);
    participant.strays = {dataset.strays.begin(), dataset.strays.end()};
    participant.strayedAt = dataset.strayedAt;
    m_participants.push_back(std::move(participant));
  }

  // Gathers what was touched in the version between what the client has heard and now. Upload can
  // then tell an edit that meets another from one that does not.
  void FindContestedRows() {
    for (Participant& participant : m_participants) {
      for (const history::TouchedRow& row : TouchedRows(m_scope, *participant.share, participant.heard, m_moment)) {
        participant.contested.Add(row.objectId);
      }
    }
  }

  // Under the write lock, since another request may have added to them.
  void ReadWhatClientHad() {
    const Replica stored = ReadReplica(m_version->GetStore(), m_replica.id);
    for (Participant& participant : m_participants) {
      const ReplicaDataset& dataset = stored.description.datasets[participant.share->dataset];
      // Rows added up to what the client has heard are passed over. With 50 heard, one added at 60
      // is kept and one added at 40 is not, and Register then drops it from the record.
      for (const WithdrawnRow& row : dataset.withdrawn) {
        if (row.added > participant.heard) participant.withdrawn[row.globalId] = row.added;
      }
      const Share& share = *participant.share;
      // For attachments, the record of what was shown is that of the owning class, since it is the
      // layer's rows that decide which attachments the client got.
      const Share& owner = share.kind == Share::Kind::Attachments ? *share.links[0].other : share;
      // Another server may have a row from a third.
      participant.isKnownWhatItHad = stored.target == SyncTarget::Client && stored.handedOut > 0 &&
                                     participant.hearsBack && !participant.hasMissedSome && IsWhole(participant) &&
                                     !stored.description.datasets[owner.dataset].shown.empty();
      participant.answers = stored.answers;
      participant.handedOut = stored.handedOut;
    }
  }

  // Whoever reviews the version must find its conflicts, so with any of them DEFAULT's changes wait.
  void Reconcile() {
    // The moment is read again, as the version has moved on and the answer should reach up to the
    // reconciled state.
    query<IVersion>(m_version)->Reconcile(kDefaultVersionName, true, true);
    m_moment = m_version->GetMoment();
  }

  // An import has no answer of its own: the next export is that.
  void NoteImport(const Participant& participant, ReplicaDataset* dataset) const {
    // Never goes back, even if packages are imported out of order.
    dataset->lastImport = std::max(dataset->lastImport, participant.lastChange);
    if (participant.toCorrect.empty() || !participant.hearsBack) return;
    // The set joins the new ids with those of earlier imports that no export has settled yet,
    // without doubles.
    std::set<String> all = participant.toCorrect;
    all.insert(dataset->toCorrect.begin(), dataset->toCorrect.end());
    dataset->toCorrect = {all.begin(), all.end()};
    dataset->droppedAt = m_moment;
  }

  // Into the record as it is now: another request may have moved it on, or taken it away.
  void Register(bool hasWritten, bool isImport) {
    // Generations are only ever raised here, so a slow request that carries an older one cannot
    // set the record back.
    Store& store = m_version->GetStore();
    AtomicChange change(store);
    change.Start();
    Replica stored = ReadReplica(store, m_replica.id);
    stored.synced = NowMoment();
    if (stored.target == SyncTarget::Server) stored.siblingGen = std::max(stored.siblingGen, m_options.siblingGen);
    for (const Participant& participant : m_participants) {
      ReplicaDataset& dataset = stored.description.datasets[participant.share->dataset];
      dataset.serverGen = std::max(dataset.serverGen, participant.generation);
      if (stored.target == SyncTarget::Server)
        dataset.siblingGen = std::max(dataset.siblingGen, participant.owner->siblingGen);
      // Once the client shows a generation from the time of the drop or later, it has been told.
      // With a drop at 100, a client that names 105 clears the list. This comes before NoteImport,
      // so that the ids of this import are not cleared with the old ones.
      if (dataset.serverGen >= dataset.droppedAt) dataset.toCorrect.clear();
      if (isImport) NoteImport(participant, &dataset);
      // The participants hold what is still to be kept, so the old list is replaced. Without an
      // upload they never read it, and it has to stay.
      if (hasWritten) dataset.withdrawn.clear();
      for (const auto& [globalId, added] : participant.withdrawn) dataset.withdrawn.push_back({globalId, added});
      stored.serverGen = std::max(stored.serverGen, participant.generation);
      // Copied back, because After starts from m_replica and the client is to be given these
      // values.
      DatasetOf(*participant.share).siblingGen = dataset.siblingGen;
      KeepStrays(participant, &dataset);
      KeepStrays(participant, &DatasetOf(*participant.share));
    }
    NoteAnswer(&stored);
    m_replica.siblingGen = stored.siblingGen;
    StoreReplica(*m_version, stored);
    change.Commit();
  }

  const SyncOptions& m_options;
  // The order of these three matters: the version is opened with the replica's id, and the scope
  // needs both.
  Replica m_replica;
  const ComPtr<IWorkspace> m_version;
  Scope m_scope;
  std::vector<Participant> m_participants;
  // m_uploaded stays 0 until an upload or a reconcile has gone through ApplyUpload, and so an
  // export enters a single answer.
  Moment m_moment = 0, m_uploaded = 0;
  Moment m_beginning = 0;  // of its own version; 0 in DEFAULT
  Moment m_named = 0;      // the newest generation that the client has shown to have
  UploadOutcome m_outcome;
};

void SetDirection(SyncOptions* options, SyncDirection direction) {
  for (SyncLayer& layer : options->layers) layer.direction = direction;
}

}  // namespace

// When refusals have undone the upload, the call fails and still hands out a file, which lists
// them. In that case neither the summary nor the replica afterwards is filled in.
HRESULT GeoDataServer::Synchronize(std::string_view replicaId, const SyncOptions& options, GeoData* changes,
                                   UploadSummary* upload, Replica* after) {
  *changes = {};
  *upload = {};
  return Guarded([&] {
    Synchronisation exchange(NeedWorkspace(m_workspace), replicaId, options);
    exchange.CheckGenerations();
    DeltaReader delta;
    if (!options.deltaPath.empty()) delta.Open(options.deltaPath);
    NewFile file(m_outputFolder, kDeltaExtension);
    const bool isApplied = exchange.ApplyUpload(options.deltaPath.empty() ? nullptr : &delta, std::nullopt);
    if (isApplied) {
      *upload = exchange.Outcome().summary;
      *after = exchange.After();
      // Nothing to send is a success without a file: the summary and the new generations are set,
      // the changes stay empty.
      if (!exchange.WriteChanges(file.Path())) return S_OK;
    } else {
      exchange.WriteRefusals(file.Path());
    }
    *changes = HandOut(file.Path(), false);
    file.Keep();
    return isApplied ? S_OK : Refuse(E_FAIL, exchange.TellRefusals());
  });
}

HRESULT GeoDataServer::ExportChanges(std::string_view replica, SyncOptions options, const ExportOptions& form,
                                     GeoData* changes) {
  *changes = {};
  return Guarded([&] {
    SetDirection(&options, SyncDirection::Download);
    Synchronisation exchange(NeedWorkspace(m_workspace), replica, options);
    // Nobody names a generation for an export, so each table starts from the one in its record.
    exchange.TakeGenerations([&](const Participant& each) { return exchange.DatasetOf(*each.share).serverGen; });
    exchange.CheckGenerations();
    exchange.AcknowledgeImports();
    // Registered before the file is made, and so also when it turns out that there is nothing to
    // send.
    exchange.RegisterExport();
    NewFile file(m_outputFolder, kDeltaExtension);
    if (!exchange.WriteChanges(file.Path())) return S_OK;
    if (form.compressed) file.Compress();
    *changes = HandOut(file.Path(), form.compressed);
    file.Keep();
    return S_OK;
  });
}

HRESULT GeoDataServer::ImportChanges(SyncOptions options, ReconcilePolicy policy, UploadSummary* upload,
                                     bool* conflicts) {
  return Guarded([&] {
    DeltaReader delta;
    delta.Open(options.deltaPath);
    SetDirection(&options, SyncDirection::Upload);
    // A package is taken whole or not at all, whatever the options say.
    options.rollbackOnFailure = true;
    Synchronisation exchange(NeedWorkspace(m_workspace), delta.Header().replica, options);
    exchange.TakeGenerations([&](const Participant& each) {
      // Only a replica with a generation for each layer looks at the table's own. A table that the
      // package does not contain falls back on the one in the header.
      const DeltaTable* record = delta.Find(each.share->name);
      return record && exchange.GetReplica().model == SyncModel::PerLayer ? record->serverGen
                                                                          : delta.Header().serverGen;
    });
    exchange.CheckGenerations();
    // The policy is what marks this as a package, so that contested rows are searched for and the
    // import is noted in the record.
    if (!exchange.ApplyUpload(&delta, policy)) return Refuse(E_FAIL, exchange.TellRefusals());
    *upload = exchange.Outcome().summary;
    *conflicts = exchange.Outcome().hasConflicts;
    return S_OK;
  });
}

}  // namespace kelvo
