#include "host/jobs.h"

#include <map>
#include <mutex>

#include "base/caller.h"
#include "base/process.h"
#include "base/text.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/result_space.h"
#include "host/service_environment.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "json/in_place.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// Nobody waits for the answer of a job, so it cannot carry data.
String InputForLater(std::string_view given) {
  const ComPtr<IJSONObject> json = ParseJSONInPlace(given);
  json->Remove(c_async);
  for (auto& [key, node] : json->Members()) {
    if (String text; node.Get(&text) && EqualNoCase(text, "kelvoTransportTypeEmbedded"))
      node = JSONNode::From("kelvoTransportTypeUrl");
  }
  return json->ToText();
}

String ContextText(const HostConfiguration& host) {
  const ComPtr<IJSONObject> json = ToJSON(GetServerEnvironment());
  // The token reaches the disk only where the job may have to show it to another server.
  if (host.portalUrl.empty() && host.downloadHosts.empty()) json->Remove(c_requestContextToken);
  return json->ToText();
}

bool MayEdit(const Caller& caller) {
  return !caller.hasPrivileges || caller.mayEdit || caller.mayEditFully || caller.isOwner;
}

}  // namespace

path JobLockFolder(const HostConfiguration& host) { return host.StateFolder() / "locks"; }

String JobWorkerLockName(const HostConfiguration& host) { return JobLockFolder(host) / "jobs"; }

int64_t CountOpenJobs(SqliteConnection& database) {
  return QueryNumber(database, "SELECT count(*) FROM job WHERE state IN (?, ?)", JobStatus::Submitted,
                     JobStatus::Executing);
}

void SeeToJobWorker(const HostConfiguration& host) {
  if (host.jobWorker.empty()) return;
  static std::mutex mutex;
  static std::map<path, std::vector<Process>> workersByState;
  std::lock_guard lock(mutex);
  std::vector<Process>& workers = workersByState[host.StateFolder()];
  std::erase_if(workers, [](Process& worker) {
    try {
      return worker.Wait(0).has_value();
    } catch (const HResultError&) {
      // Where the system itself buries children, one that has ended cannot be waited for.
      return true;
    }
  });
  if (!NamedLock().Take(JobWorkerLockName(host), 0)) return;
  // Those that were started a moment ago may not have the lock yet.
  constexpr size_t kMostStarting = 4;
  if (workers.size() < kMostStarting) workers.push_back(StartProcess(host.jobWorker));
}

String SubmitJob(const JobRequest& request) {
  const HostConfiguration& host = CurrentHost();
  const ServiceDefinition* service = RequestScope::Service();
  if (!service) Fail(E_UNEXPECTED, "A job needs a service.");
  const String input = InputForLater(request.input), context = ContextText(host), id = NewRandomId();
  const Moment now = NowMoment();
  const bool mayEdit = MayEdit(CurrentCaller());
  const bool isByReader = !mayEdit || std::ranges::none_of(service->extensions, TakesEdits);
  // It lies in the database's log for a while too.
  if (isByReader) ClaimResultSpace(2 * input.size());
  OpenHostDatabase(HostDatabaseFile(host))
      .Execute(
          "INSERT INTO job(id, service, extension, operation, resource, input, capabilities, "
          "context, configuration, state, submitted, updated, only_reads, yields, by_reader, client) "
          "VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
          id, service->name, request.extension, request.operation, request.resource, input, request.capabilities,
          context, host.TextForService(*service), JobStatus::Submitted, now, now, request.onlyReads,
          request.onlyReads || !mayEdit, isByReader, Property<String>(GetServerEnvironment(), kClientKey).value_or(""));
  // The job is stored, and housekeeping tries again.
  WarnIfFailed(Guarded([&] { SeeToJobWorker(host); }), "The job worker did not start");
  return id;
}

std::optional<JobInfo> GetJob(std::string_view id) {
  SqliteStatement row(
      OpenHostDatabase(HostDatabaseFile(CurrentHost())),
      "SELECT extension, operation, resource, input, capabilities, state, result, error, progress, percent, "
      "submitted, updated FROM job WHERE id = ? AND service = ? AND extension = coalesce(?, extension) COLLATE "
      "NOCASE",
      id, ServiceName(), Property<String>(GetServerEnvironment(), kExtensionTypeKey));
  if (!row.Next()) return std::nullopt;
  const auto text = [&](int column) { return String(row.Text(column)); };
  return JobInfo{.id = String(id),
                 .request = {text(0), text(1), text(2), text(3), text(4)},
                 .status = static_cast<JobStatus>(row.Integer(5)),
                 .result = text(6),
                 .error = text(7),
                 .progress = text(8),
                 .percent = static_cast<int>(row.Integer(9)),
                 .submitted = row.Integer(10),
                 .updated = row.Integer(11)};
}

}  // namespace kelvo
