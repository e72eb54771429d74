/*
 * Runs an edit as one unit of work on the version that the client named, and runs it anew when the
 * version was redefined before the save. The checks and the choice of version are made once;
 * session, guard, tracking, work and save belong to an attempt and are repeated with it. What
 * outsiders learn, the service edits and the webhook events, comes after the save, so an undone
 * attempt announces nothing. A layer's single operation is wrapped as such work, and its outcome
 * is recorded for the announcement.
 */
#include "edit/engine.h"

#include <unistd.h>

#include <algorithm>

#include "base/caller.h"
#include "base/enum_values.h"
#include "base/process.h"
#include "edit/edit_parameters.h"
#include "geodatabase/edits.h"
#include "geodatabase/table.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "host/environment.h"
#include "module/diagnostic_texts.h"
#include "module/log.h"
#include "module/results.h"
#include "request/sessions.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kPerformEdit[] = "GraphicOrvane::PerformEdit";
// Retries, not attempts: the first attempt comes on top, so the work may be called up to 20 times.
constexpr int kMostRetries = 19;
// The wait doubles up to its limit: 128, 256, 512, 1024, 2048, then 3000 each time. The 19 waits
// add up to 45,968 milliseconds, about 46 seconds in which the request is held.
constexpr int64_t kFirstWaitMilliseconds = 128, kLongestWaitMilliseconds = 3000;

// The events are 0 for ApplyEdits and Append, whose kind does not say what happens to the rows.
struct KindFacts {
  const char* name;
  uint64_t events;
};

// In the order of EditOperationKind.
constexpr KindFacts kKinds[] = {
    {"Add", kRowsCreated},
    {"AddAttachments", kAttachmentsAdded},
    {"Delete", kRowsDeleted},
    {"DeleteAttachments", kAttachmentsDeleted},
    {"DeleteByID", kRowsDeleted},
    {"Update", kRowsChanged},
    {"UpdateAttachments", kAttachmentsChanged},
    {"ApplyEdits", 0},
    {"Calculate", kRowsChanged},
    {"Append", 0},
};
// Catches an entry that is missing or left over, but not two that have changed places: a new kind
// must be put at the same position in both lists.
static_assert(std::size(kKinds) == ValueCount<EditOperationKind>());

// The index is not checked, so the kind must be one of the enumerators.
const KindFacts& FactsOf(EditOperationKind kind) { return kKinds[static_cast<size_t>(kind)]; }

// Serves one call of PerformEdit. It refers to the request and the work, which must outlive it,
// but copies the options, because the steps below change them while the request stays as the
// client sent it.
class Edit {
 public:
  Edit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work)
      : m_service(service), m_request(request), m_work(work), m_options(request.options) {}

  // The order matters: SettleRollback and OpenVersion use what CheckLayers found out about the
  // layers, and UndoLeftover needs the workspace that OpenVersion has chosen.
  PerformEditResults Perform() {
    CheckLayers();
    SettleRollback();
    OpenVersion();
    UndoLeftover();
    return AttemptUntilSaved();
  }

 private:
  void CheckLayers();
  void SettleRollback();
  void OpenVersion();
  void UndoLeftover();
  PerformEditResults AttemptUntilSaved();
  PerformEditResults Attempt();
  void JoinSession(const ServerSideSession& session);
  void ResumeSession(const ServerSideSession& session);
  void StartEditing(EditGuard& guard);
  void StartTracking(EditTracker& tracker);
  void TakePreviousMoment();
  void RunWork(EditSession& session);
  void Save(EditGuard& guard);
  void Announce(const EditSession& session, Moment moment);

  // Tells the log lines of one edit from those of others that run at the same time.
  const String& Tag() {
    // Made at the first use and then kept, so the lines of repeated attempts carry the same tag.
    if (m_tag.empty()) m_tag = Format("RequestId: %d %s %s", gettid(), DateText(Now()), GuidText(NewGuid()));
    return m_tag;
  }
  // The tag is the format's first argument.
  void Trace(const char* format, const auto&... arguments) {
    // The level is asked first, so that no tag is made for a line that will not be logged.
    if (WillLog(kLogEverything)) LogTrace(kPerformEdit, format, Tag(), arguments...);
  }
  // Its failure stands in the trace.
  void Step(const char* failure, const auto& step) {
    // The exception goes on unchanged, so the caller still sees the result code of the step;
    // AttemptUntilSaved decides by it.
    try {
      step();
    } catch (...) {
      Trace(failure);
      throw;
    }
  }
  const char* Name() const { return FactsOf(m_request.kind).name; }

  GraphicOrvane& m_service;
  const PerformEditRequest& m_request;
  const EditWork& m_work;
  EditOptions m_options;
  String m_tag;
  // After CheckLayers it holds for all layers of the request, since a mixture is refused.
  bool m_isVersioned = false;
  // Cleared by the first layer that does not support the parameter, and never set again.
  bool m_rowsMayFailAlone = true;
  ComPtr<IWorkspace> m_version;
};

void Edit::CheckLayers() {
  const bool decidesByTable =
      m_request.kind == EditOperationKind::ApplyEdits || m_request.kind == EditOperationKind::Append;
  bool hasNonVersioned = false;
  for (const int32_t id : m_request.layerIds) {
    const GraphicFeatureLayer& layer = GetDataTable(m_service, id, kPerformEdit);
    if (!decidesByTable && !IsLayerExternallyEditable(layer)) {
      Fail(E_LAYER_NOT_EDITABLE, "Layer/ Table is not editable.");
    }
    (layer.versioning.isDataVersioned ? m_isVersioned : hasNonVersioned) = true;
    // One such layer binds the whole edit: with three layers of which one lacks the support, the
    // rows of the other two may not fail alone either.
    m_rowsMayFailAlone &= layer.versioning.supportsRollbackOnFailureParameter;
  }
  if (m_request.layerIds.empty()) Fail(E_FAIL, "No layer or table to edit was specified.");
  // The whole edit runs on one workspace, and OpenVersion chooses it by a single flag.
  if (m_isVersioned && hasNonVersioned) Fail(E_FAIL, "Cannot edit versioned and non-versioned data in one operation.");
}

// The correction comes before the refusal. A client that asks for service edits with
// rollbackOnFailure = false is refused where the layers support that value; where one does not,
// the value has become true by then and the request passes.
void Edit::SettleRollback() {
  if (!m_rowsMayFailAlone && !m_options.rollbackOnFailure) {
    m_options.rollbackOnFailure = true;
    Trace(
        "%s Parameter: rollbackOnFailure not honored due to the type of data in layer(s). Using value: "
        "rollbackOnFailure = true.");
  }
  if (m_options.rollbackOnFailure || !m_request.readServiceEdits) return;
  Fail(LogAndRefuse(E_FAIL, kPerformEdit, Msg::CombinationNotSupported,
                    "rollbackOnFailure = false & returnServiceEditsOption = originalAndCurrentFeatures", "applyEdits"));
}

void Edit::OpenVersion() {
  const DataFacts& data = m_service.data;
  m_options.userName = CurrentCaller().user;
  // Filled in for non-versioned data too, so the work finds a name in its options in either case.
  if (m_options.gdbVersion.empty()) m_options.gdbVersion = data.versionName;
  m_version = data.workspace;
  // Non-versioned data stays on the service's own workspace, whatever version was named. For
  // versioned data a name that differs from the published one only in case means the same version.
  if (!m_isVersioned || EqualNoCase(m_options.gdbVersion, data.versionName)) return;

  const auto published = query<IVersion>(data.workspace);
  if (!published) Fail(E_POINTER);
  const ComPtr<IVersion> version = published->FindVersion(m_options.gdbVersion);
  m_version = query<IWorkspace>(version);
}

// What an earlier request left open is half of an edit whose client was never told that it succeeded.
void Edit::UndoLeftover() {
  // A workspace without this interface counts as having nothing open.
  const auto unit = query<IUnitOfWork>(m_version);
  const bool isOpen = unit && unit->IsOpen();
  Trace("%s. InTransaction = %s.", BoolText(isOpen));
  if (!isOpen) return;
  LogError(kPerformEdit, "%s. Found an open transaction, which is rolled back.", Tag());
  unit->Stop(false);
}

// A save that fails has undone the edit, so there is nothing to reconcile: it is made anew on the newer version.
PerformEditResults Edit::AttemptUntilSaved() {
  int64_t pause = kFirstWaitMilliseconds;
  for (int retries = 0;; ++retries) {
    PerformEditResults results;
    // Turns an exception into a result code, so that a conflict can be told from other failures.
    // The results are declared inside the loop, and nothing of a failed attempt gets into the
    // next.
    const HRESULT result = GuardedOut(&results, [&] { return Attempt(); });
    // Done after success and failure alike. On success Announce has already sent its message
    // within the attempt.
    m_service.webhooks.Clear();
    if (Succeeded(result)) {
      if (retries > 0) Trace("%s StopEditing (save) succeeded after %d attempt(s).", retries);
      return results;
    }
    // Other failures would not be cured by waiting, so they end the edit at once.
    if (result != E_VERSION_REDEFINED) Fail(result);
    if (retries == kMostRetries) {
      Fail(Logged(result, kPerformEdit,
                  "%s Error: %s. Made %d failed attempt(s) to reconcile and save edits. Performing StopEditing "
                  "(without save).",
                  Tag(), HResultToString(result), retries));
    }
    Trace("%s Version: %s. Will make attempt# %d to reconcile and save edits in %d Milliseconds.", m_options.gdbVersion,
          retries + 1, pause);
    SleepFor(pause);
    pause = std::min(2 * pause, kLongestWaitMilliseconds);
    // Otherwise the words of this conflict could be taken for those of a later failure.
    ClearErrorInfo();
  }
}

// Also where rows may fail alone it is one unit of work: one commit instead of one for each row, and nobody can change
// a row between our reading and our writing it. Until it is saved, the guard undoes it on every way out.
PerformEditResults Edit::Attempt() {
  // Declared before the guard and therefore destroyed after it: an unsaved unit is undone while
  // the session is still there.
  const ServerSideSession clientsSession(query<IVersion>(m_version));
  JoinSession(clientsSession);
  EditGuard guard(m_version);
  StartEditing(guard);
  EditTracker tracker(m_version);
  // Where the service cannot tell service edits, the edit is made all the same and the results say
  // that they are missing.
  const bool tracks = m_request.readServiceEdits && m_service.info.supportsReturnServiceEditsOption;
  if (tracks) StartTracking(tracker);
  PerformEditResults results;
  results.serviceEditsMissing = m_request.readServiceEdits && !tracks;

  if (m_request.usePreviousEditMoment) TakePreviousMoment();
  // New for each attempt. Generations, events and attachment bytes of an attempt that was undone
  // must not be counted again.
  EditSession session{m_options};
  RunWork(session);
  // Read before the save, while the unit that wrote the rows is still open.
  const Moment moment = m_version->GetMoment();
  Save(guard);

  if (m_request.returnEditMoment) results.editMoment = moment;
  // The edit is saved by now, so a failure here must not leave this method: AttemptUntilSaved
  // would report a failed edit, or on E_VERSION_REDEFINED make the same edit twice. It becomes a
  // flag, and its error text is cleared so that it does not accompany a success.
  if (tracks && Failed(Guarded([&] { m_request.readServiceEdits(m_version); }))) {
    Trace("%s Failed to generate Service Edits Response with option originalAndCurrentFeatures.");
    ClearErrorInfo();
    results.serviceEditsMissing = true;
  }
  Announce(session, moment);
  return results;
}

// The two wishes differ where the data has no sessions: a session id is then ignored, but
// usePreviousEditMoment fails, because there is no earlier edit to continue.
void Edit::JoinSession(const ServerSideSession& session) {
  if (session && !m_request.sessionId.empty()) Step("%s Failed to ResumeSession.", [&] { ResumeSession(session); });
  if (!m_request.usePreviousEditMoment) return;
  Step("%s Failed to ContinuePreviousEditOperation", [&] {
    if (!session) Fail(E_POINTER, "The data has no sessions whose edit could be continued.");
    session->ContinueOperation();
  });
}

void Edit::ResumeSession(const ServerSideSession& session) {
  // A text that is no GUID is refused here, before the session is asked.
  const std::optional<Guid> id = GuidOf(m_request.sessionId);
  if (!id) Fail(E_INVALIDARG);
  const HRESULT resumed = Guarded([&] { session->Resume(*id, true); });
  if (Failed(resumed) && WillLog(kLogEverything)) {
    LogTrace("BranchVersionSessionHelper::ResumeSession",
             "Failed to ResumeServerSideSession for service: %s and sessionId: %s.", ServiceName(),
             m_request.sessionId);
  }
  ThrowIfFailed(resumed);
}

// Its time is that of the wait for the write lock.
void Edit::StartEditing(EditGuard& guard) {
  const TimedLine timer(kLogEverything, kPerformEdit, LogCode::Trace, "Start multi-user editing");
  if (const HRESULT started = Guarded([&] { guard.Start(); }); Failed(started)) {
    Fail(Logged(started, kPerformEdit, "%s. StartMultiuserEditing failed.", Tag()));
  }
  Trace("%s. StartMultiuserEditing succeeded.");
}

void Edit::StartTracking(EditTracker& tracker) {
  const TimedLine timer(kLogEverything, kPerformEdit, LogCode::Trace, "Enable edit delta tracking");
  // Comes after the unit is started and before the work runs, since changes made earlier would not
  // be tracked.
  Step("%s. StartEditDeltaTracking failed.", [&] { tracker.Start(); });
}

// The unit has a moment of its own, and needs an operation only to take over that of the session's last edit. None
// stays open round the work: it would keep a copy of every page for every row that is written.
void Edit::TakePreviousMoment() {
  const auto unit = query<IUnitOfWork>(m_version);
  unit->StartOperation();
  unit->StopOperation();
}

void Edit::RunWork(EditSession& session) {
  // The net value is only logged: asked 6 and supported 3 give 2, but the work still receives 6 in
  // its options.
  if (const int64_t asked = m_options.utilityNetworkOptions; asked > 0 && WillLog(kLogEverything)) {
    const int64_t supported = m_service.info.utilityNetworkOptions;
    Trace(
        "%s ApplyEditsOptions.UtilityNetworkOptions %d provided. Supported Utility Network Options: %d. Net Utility "
        "Network Options: %d",
        asked, supported, asked & supported);
  }
  // Nothing is undone at this place. The exception leaves Attempt, and the guard undoes the unit
  // on the way out.
  try {
    m_work(session);
  } catch (...) {
    Trace("%s Error while Performing Edits for GraphicOrvane::%s.", Name());
    Trace("%s Performed StopEditing (without save).");
    throw;
  }
}

void Edit::Save(EditGuard& guard) {
  const TimedLine timer(kLogSummary, kPerformEdit, LogCode::Detail, "Stop edit operation");
  // What the work may have left behind must not be read as the reason of a failed commit.
  ClearErrorInfo();
  const HRESULT saved = Guarded([&] { guard.Commit(); });
  if (Failed(saved) && WillLog(kLogEverything)) {
    Trace("%s Error (%s) in StopEditing (save) for GraphicOrvane::%s.", HResultToString(saved), Name());
    // A redefined version is no error yet, as AttemptUntilSaved may still succeed with it.
    if (saved != E_VERSION_REDEFINED) {
      LogError(kPerformEdit, "%s Performing StopEditing (without save) for GraphicOrvane::%s.", Tag(), Name());
    }
  }
  ThrowIfFailed(saved);
}

void Edit::Announce(const EditSession& session, Moment moment) {
  // Without a recorded generation no event goes out, but the attachment bytes are counted in
  // either case.
  if (!session.editedGenerations.empty()) {
    const bool keepsMoments = m_service.data.hasBranchVersionedData || m_service.data.hasNonVersionedArchivedData;
    m_service.webhooks.SetEditEvents(session.webhookEvents);
    // Data that keeps no moments sends -1 in place of one.
    m_service.webhooks.SendEventMessageToServerQueue(session.editedGenerations, keepsMoments ? moment : -1);
  }
  AddEditedObjectCount(m_service, session.attachmentBytes);
}

}  // namespace

// Takes over what every edit has in common. A caller that wants utilityNetworkOptions or service
// edits sets them on the returned request.
PerformEditRequest RequestFrom(const EditParameters& parameters, EditOperationKind kind,
                               std::vector<int32_t> layerIds) {
  return {.kind = kind,
          .layerIds = std::move(layerIds),
          .options = {.gdbVersion = parameters.gdbVersion,
                      .rollbackOnFailure = parameters.rollbackOnFailure,
                      .trueCurveClient = parameters.trueCurveClient},
          .sessionId = parameters.sessionId,
          .usePreviousEditMoment = parameters.usePreviousEditMoment,
          .returnEditMoment = parameters.returnEditMoment};
}

void EditSession::Record(const EditOutcome& outcome, uint64_t events) {
  attachmentBytes += outcome.dataBytes;
  // A negative moment adds neither generation nor event, though the bytes above are counted.
  // Operations that share a moment make one generation, because it is a set.
  if (outcome.editMoment < 0) return;
  editedGenerations.insert(outcome.editMoment);
  webhookEvents.SetEventBit(events);
}

PerformEditResults PerformEdit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work) {
  const TimedLine timer(kLogSummary, kPerformEdit, LogCode::Detail, "");
  return Edit(service, request, work).Perform();
}

PerformEditResults PerformLayerEdit(GraphicOrvane& service, const PerformEditRequest& request,
                                    const LayerOperation& operation, EditOutcome& outcome) {
  return PerformEdit(service, request, [&](EditSession& session) {
    // The work may be called again after a conflict; without this the rows of the undone attempt
    // would stand beside the new ones. As the outcome belongs to the caller, it can still be read
    // after a failure.
    outcome = {};
    operation(session.options, outcome);
    session.Record(outcome, FactsOf(request.kind).events);
  });
}

// Needs both a table and a workspace that can open a unit of work, without which the engine could
// neither save nor undo.
bool IsLayerExternallyEditable(const GraphicFeatureLayer& layer) {
  if (layer.source.table && query<IUnitOfWork>(layer.source.workspace)) return true;
  LogStep("GraphicOrvane::IsLayerExternallyEditable", "%s is not editable.", layer.DataSourceTypeAndName());
  return false;
}

}  // namespace orvane
