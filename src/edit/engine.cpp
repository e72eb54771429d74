#include "edit/engine.h"

#include <unistd.h>

#include <algorithm>

#include "base/caller.h"
#include "base/process.h"
#include "geodatabase/edits.h"
#include "geodatabase/table.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "module/diagnostic_texts.h"
#include "module/log.h"
#include "module/results.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/rest_parameters.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::PerformEdit";
constexpr int kMostRetries = 19;
constexpr int64_t kFirstWaitMilliseconds = 128, kLongestWaitMilliseconds = 3000;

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

const KindFacts& FactsOf(EditOperationKind kind) { return kKinds[static_cast<size_t>(kind)]; }

// Tells the log lines of one edit from those of others that run at the same time.
String MakeRequestTag() { return Format("RequestId: %d %s %s", gettid(), DateText(Now()), GuidText(NewGuid())); }

// Lets go of the client's session on every way out; the session itself lives on.
class BranchSession {
 public:
  explicit BranchSession(IWorkspace* version) : m_sessions(query<IBranchSessions>(version)) {}
  BranchSession(const BranchSession&) = delete;
  BranchSession& operator=(const BranchSession&) = delete;
  ~BranchSession() {
    if (m_sessions) m_sessions->Detach();
  }

  HRESULT Join(const PerformEditRequest& request) {
    if (m_sessions && !request.sessionId.empty()) {
      Guid id;
      RETURN_IF_FAILED(ParseGuid(request.sessionId, &id));
      RETURN_IF_FAILED(m_sessions->Resume(id, true));
    }
    if (!request.usePreviousEditMoment) return S_OK;
    if (!m_sessions) return Refuse(E_POINTER, "The data has no sessions whose edit could be continued.");
    return m_sessions->ContinueOperation();
  }

 private:
  ComPtr<IBranchSessions> m_sessions;
};

class Edit {
 public:
  Edit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work)
      : m_service(service), m_request(request), m_work(work), m_options(request.options) {}

  HRESULT Perform(PerformEditResults* results) {
    RETURN_IF_FAILED(CheckLayers());
    RETURN_IF_FAILED(SettleRollback());
    RETURN_IF_FAILED(OpenVersion());
    UndoLeftover();
    return AttemptUntilSaved(results);
  }

 private:
  HRESULT CheckLayers();
  HRESULT SettleRollback();
  HRESULT OpenVersion();
  void UndoLeftover();
  HRESULT AttemptUntilSaved(PerformEditResults* results);
  HRESULT Attempt(PerformEditResults* results);
  HRESULT TakePreviousMoment();
  void Announce(const EditSession& session, Moment moment);

  GraphicOrvane& m_service;
  const PerformEditRequest& m_request;
  const EditWork& m_work;
  EditOptions m_options;
  const String m_tag = MakeRequestTag();
  bool m_isVersioned = false;
  bool m_rowsMayFailAlone = true;
  ComPtr<IWorkspace> m_version;
};

HRESULT Edit::CheckLayers() {
  const bool decidesByTable =
      m_request.kind == EditOperationKind::ApplyEdits || m_request.kind == EditOperationKind::Append;
  bool hasNonVersioned = false;
  for (const int32_t id : m_request.layerIds) {
    GraphicFeatureLayer* layer = nullptr;
    RETURN_IF_FAILED(GetDataTable(m_service, id, kMethod, &layer));
    if (!decidesByTable && !IsLayerExternallyEditable(*layer)) {
      return Refuse(E_LAYER_NOT_EDITABLE, "Layer/ Table is not editable.");
    }
    (layer->versioning.isDataVersioned ? m_isVersioned : hasNonVersioned) = true;
    m_rowsMayFailAlone &= layer->versioning.supportsRollbackOnFailureParameter;
  }
  if (m_request.layerIds.empty()) return Refuse(E_FAIL, "No layer or table to edit was specified.");
  if (m_isVersioned && hasNonVersioned) {
    return Refuse(E_FAIL, "Cannot edit versioned and non-versioned data in one operation.");
  }
  return S_OK;
}

HRESULT Edit::SettleRollback() {
  if (!m_rowsMayFailAlone && !m_options.rollbackOnFailure) {
    m_options.rollbackOnFailure = true;
    LogTrace(kMethod,
             "%s Parameter: rollbackOnFailure not honored due to the type of data in layer(s). Using value: "
             "rollbackOnFailure = true.",
             m_tag);
  }
  if (m_options.rollbackOnFailure || !m_request.readServiceEdits) return S_OK;
  return LogAndRefuse(E_FAIL, kMethod, Msg::CombinationNotSupported,
                      "rollbackOnFailure = false & returnServiceEditsOption = originalAndCurrentFeatures",
                      "applyEdits");
}

HRESULT Edit::OpenVersion() {
  const DataFacts& data = m_service.data;
  m_options.userName = CurrentCaller().user;
  if (m_options.gdbVersion.empty()) m_options.gdbVersion = data.versionName;
  m_version = data.workspace;
  if (!m_isVersioned || EqualNoCase(m_options.gdbVersion, data.versionName)) return S_OK;

  const auto published = query<IVersion>(data.workspace);
  if (!published) return E_POINTER;
  ComPtr<IVersion> version;
  RETURN_IF_FAILED(published->FindVersion(m_options.gdbVersion, version.Out()));
  m_version = query<IWorkspace>(version);
  return S_OK;
}

// What an earlier request left open is half of an edit whose client was never told that it succeeded.
void Edit::UndoLeftover() {
  const auto unit = query<IUnitOfWork>(m_version);
  if (!unit || !unit->IsOpen()) return;
  LogError(kMethod, "%s. Found an open transaction, which is rolled back.", m_tag);
  Ignore(unit->Stop(false));
}

// A save that fails has undone the edit, so there is nothing to reconcile: it is made anew on the newer version.
HRESULT Edit::AttemptUntilSaved(PerformEditResults* results) {
  int64_t pause = kFirstWaitMilliseconds;
  for (int retries = 0;; ++retries) {
    const HRESULT result = Guarded([&] { return Attempt(results); });
    m_service.webhooks.Clear();
    if (Succeeded(result)) return S_OK;
    LogTrace(kMethod, "%s Error while Performing Edits for GraphicOrvane::%s.", m_tag, FactsOf(m_request.kind).name);
    if (result != E_VERSION_REDEFINED) return result;
    if (retries == kMostRetries) {
      return Logged(result, kMethod,
                    "%s Error: %s. Made %d failed attempt(s) to reconcile and save edits. Performing StopEditing "
                    "(without save).",
                    m_tag, HResultToString(result), retries);
    }
    LogTrace(kMethod, "%s Version: %s. Will make attempt# %d to reconcile and save edits in %d Milliseconds.", m_tag,
             m_options.gdbVersion, retries + 1, pause);
    SleepFor(pause);
    pause = std::min(2 * pause, kLongestWaitMilliseconds);
    ClearErrorInfo();
  }
}

// Also where rows may fail alone it is one unit of work: one commit instead of one for each row, and nobody can change
// a row between our reading and our writing it.
HRESULT Edit::Attempt(PerformEditResults* results) {
  BranchSession branchSession(m_version);
  RETURN_IF_FAILED(branchSession.Join(m_request));
  EditGuard guard(m_version);
  RETURN_IF_FAILED(guard.Start());
  EditTracker tracker(m_version);
  const bool tracks = m_request.readServiceEdits && m_service.info->supportsReturnServiceEditsOption;
  if (tracks) RETURN_IF_FAILED(tracker.Start());

  if (m_request.usePreviousEditMoment) RETURN_IF_FAILED(TakePreviousMoment());
  EditSession session{m_options};
  RETURN_IF_FAILED(m_work(session));
  Moment moment = -1;
  RETURN_IF_FAILED(m_version->GetMoment(&moment));
  {
    const ElapsedTimeLogger timer(kMethod, "Stop edit operation", kLogSummary, LogCode::Detail);
    ClearErrorInfo();
    RETURN_IF_FAILED(guard.Commit());
  }

  if (m_request.returnEditMoment) results->editMoment = moment;
  if (tracks && Failed(Guarded([&] { return m_request.readServiceEdits(m_version); }))) {
    LogTrace(kMethod, "%s Failed to generate Service Edits Response with option originalAndCurrentFeatures.", m_tag);
    ClearErrorInfo();
    results->serviceEditsMissing = true;
  }
  Announce(session, moment);
  return S_OK;
}

// The unit has a moment of its own, and needs an operation only to take over that of the session's last edit. None
// stays open round the work: it would keep a copy of every page for every row that is written.
HRESULT Edit::TakePreviousMoment() {
  const auto unit = query<IUnitOfWork>(m_version);
  RETURN_IF_FAILED(unit->StartOperation());
  return unit->StopOperation();
}

void Edit::Announce(const EditSession& session, Moment moment) {
  if (!session.editedGenerations.empty()) {
    const bool keepsMoments = m_service.data.hasBranchVersionedData || m_service.data.hasNonVersionedArchivedData;
    Ignore(m_service.webhooks.SetEditEvents(session.webhookEvents));
    Ignore(m_service.webhooks.SendEventMessageToServerQueue(session.editedGenerations, keepsMoments ? moment : -1));
  }
  AddEditedObjectCount(m_service, session.attachmentBytes);
}

}  // namespace

PerformEditRequest RequestFrom(const ZRNRestParameters& parameters, EditOperationKind kind,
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
  if (outcome.editMoment < 0) return;
  editedGenerations.insert(outcome.editMoment);
  webhookEvents.SetEventBit(events);
}

HRESULT PerformEdit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work,
                    PerformEditResults* results) {
  const ElapsedTimeLogger timer(kMethod, "", kLogSummary, LogCode::Detail);
  PerformEditResults unwanted;
  return Edit(service, request, work).Perform(results ? results : &unwanted);
}

HRESULT PerformLayerEdit(GraphicOrvane& service, const PerformEditRequest& request, const LayerOperation& operation,
                         EditOutcome* outcome, PerformEditResults* results) {
  const auto work = [&](EditSession& session) {
    RETURN_IF_FAILED(operation(session.options, outcome));
    session.Record(*outcome, FactsOf(request.kind).events);
    return S_OK;
  };
  return PerformEdit(service, request, work, results);
}

bool IsLayerExternallyEditable(const GraphicFeatureLayer& layer) {
  if (layer.source.table && query<IUnitOfWork>(layer.source.workspace)) return true;
  LogStep("GraphicOrvane::IsLayerExternallyEditable", "%s is not editable.", layer.DataSourceTypeAndName());
  return false;
}

}  // namespace orvane
