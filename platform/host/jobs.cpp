#include "host/jobs.h"

#include <map>
#include <mutex>

#include "base/caller.h"
#include "base/process.h"
#include "base/text.h"
#include "com/error_info.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "json/document.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// Nobody waits for the answer of a job, so it cannot carry data.
HRESULT InputForLater(std::string_view given, String* input) {
  ComPtr<IJSONObject> json;
  RETURN_IF_FAILED(ParseJSON(given, json.Out()));
  ThrowIfFailed(json->Remove(c_async));
  String key;
  Variant value;
  for (int32_t i = 0; i < json->Count(); ++i) {
    RETURN_IF_FAILED(json->GetAt(i, &key, &value));
    if (EqualNoCase(value.Text(), names::kelvoTransportType::Embedded)) {
      RETURN_IF_FAILED(json->Add(key, names::kelvoTransportType::Url));
    }
  }
  return json->ToText(input);
}

HRESULT ContextText(const HostConfiguration& host, String* context) {
  const auto json = MakeJSONObject();
  RETURN_IF_FAILED(ToJSON(RequestScope::Current()->Properties(), nullptr, json));
  // The token reaches the disk only where the job may have to show it to another server.
  if (host.portalUrl.empty() && host.downloadHosts.empty()) ThrowIfFailed(json->Remove(c_requestContextToken));
  return json->ToText(context);
}

bool MayEdit(const Caller& caller) {
  return !caller.hasPrivileges || caller.mayEdit || caller.mayEditFully || caller.isOwner;
}

}  // namespace

String JobWorkerLockName(const HostConfiguration& host) { return "jobs:" + HostDatabaseFile(host).string(); }

HRESULT CountOpenJobs(SqliteConnection& database, int64_t* count) {
  return database.QueryValue("SELECT count(*) FROM job WHERE state IN (?, ?)", count, JobStatus::Submitted,
                             JobStatus::Executing);
}

HRESULT SeeToJobWorker(const HostConfiguration& host) {
  if (host.jobWorker.empty()) return S_FALSE;
  static std::mutex mutex;
  static std::map<path, std::vector<Process>> workersByState;
  std::lock_guard lock(mutex);
  std::vector<Process>& workers = workersByState[host.StateFolder()];
  std::erase_if(workers, [](Process& worker) { return worker.Wait(0) != S_FALSE; });
  if (const HRESULT free = NamedLock().Take(JobWorkerLockName(host), 0); free != S_OK) return free;
  // Those that were started a moment ago may not have the lock yet.
  constexpr size_t kMostStarting = 4;
  if (workers.size() >= kMostStarting) return S_FALSE;
  return StartProcess(host.jobWorker, &workers.emplace_back());
}

HRESULT SubmitJob(const JobRequest& request, String* id) {
  const HostConfiguration* host = nullptr;
  RETURN_IF_FAILED(GetCurrentHost(&host));
  const ServiceDefinition* service = RequestScope::Service();
  if (!service) return Refuse(E_UNEXPECTED, "A job needs a service.");
  String input, context;
  RETURN_IF_FAILED(InputForLater(request.input, &input));
  RETURN_IF_FAILED(ContextText(*host, &context));

  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(*host), &database));
  const String newId = NewRandomId();
  const Moment now = PresentMoment();
  RETURN_IF_FAILED(database->Execute(
      "INSERT INTO job(id, service, extension, operation, resource, input, capabilities, context, configuration, "
      "state, submitted, updated, only_reads, yields) VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      newId, service->name, request.extension, request.operation, request.resource, input, request.capabilities,
      context, host->TextForService(*service), JobStatus::Submitted, now, now, request.onlyReads,
      request.onlyReads || !MayEdit(CurrentCaller())));
  // The job is stored, and housekeeping tries again.
  WarnIfFailed(SeeToJobWorker(*host), "The job worker did not start");
  *id = newId;
  return S_OK;
}

HRESULT GetJob(std::string_view id, JobInfo* job) {
  const HostConfiguration* host = nullptr;
  SqliteConnection* database = nullptr;
  SqliteStatement row;
  RETURN_IF_FAILED(GetCurrentHost(&host));
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(*host), &database));
  RETURN_IF_FAILED(database->Prepare(
      "SELECT extension, operation, resource, input, capabilities, state, result, error, progress, percent, submitted, "
      "updated FROM job WHERE id = ? AND service = ? AND extension = coalesce(?, extension) COLLATE NOCASE",
      &row, id, ServiceName(), Property<String>(RequestScope::Current()->Properties(), kExtensionTypeKey)));
  const HRESULT found = row.Step();
  RETURN_IF_FAILED(found);
  if (found == S_FALSE) return Refuse(E_NOT_FOUND, Format("There is no job '%s'.", id));
  const auto text = [&](int column) { return String(row.Text(column)); };
  *job = {.id = String(id),
          .request = {text(0), text(1), text(2), text(3), text(4)},
          .status = static_cast<JobStatus>(row.Integer(5)),
          .result = text(6),
          .error = text(7),
          .progress = text(8),
          .percent = static_cast<int>(row.Integer(9)),
          .submitted = row.Integer(10),
          .updated = row.Integer(11)};
  return S_OK;
}

}  // namespace kelvo
