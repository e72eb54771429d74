#include <unistd.h>

#include <algorithm>
#include <future>
#include <list>
#include <thread>

#include "base/log.h"
#include "base/process.h"
#include "base/served_file.h"
#include "base/text.h"
#include "base/url_text.h"
#include "com/error_info.h"
#include "host/host_log.h"
#include "host/jobs.h"
#include "host/service_instance.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr int64_t kPollMilliseconds = 20;
// Whoever only looks whether a worker runs holds the lock for a moment.
constexpr int64_t kLockMilliseconds = 500;
// A job stands in line behind other jobs that write the same file, and nobody waits for its answer.
constexpr TimeLimits kJobLimits = {.milliseconds = 0, .lockMilliseconds = kMillisecondsPerDay};
// How many jobs run side by side on a machine with fewer cores.
constexpr unsigned kFewestPlaces = 4;
constexpr char kResultUrl[] = "resultUrl";

// They change no data, so a second run does no harm.
constexpr char kReadingOperations[] =
    "'query', 'queryanalytic', 'queryrelatedrecords', 'extractchanges', 'differences', 'conflicts'";

struct Job {
  String id;
  JobRequest request;
  String context;
  String configuration;
};

struct RunningJob {
  SqliteConnection* database = nullptr;
  const String* id = nullptr;
};

thread_local RunningJob t_job;

// With the lock in our hands, whatever is still executing has lost its worker. Once more is enough: the job itself
// may be what ends workers.
HRESULT RecoverJobs(SqliteConnection& database) {
  RETURN_IF_FAILED(
      database.Execute(Format("UPDATE job SET state = ? WHERE state = ? AND attempts < 2 AND lower(operation) IN (%s)",
                              kReadingOperations),
                       JobStatus::Submitted, JobStatus::Executing));
  return database.Execute(
      Format("UPDATE job SET state = ?, updated = ?, context = NULL, error = 'The job was interrupted.' || "
             "iif(lower(operation) IN (%s), '', ' Its edits may have been saved.') WHERE state = ?",
             kReadingOperations),
      JobStatus::Failed, PresentMoment(), JobStatus::Executing);
}

// The oldest job that may begin; S_FALSE when there is none. A service gets half of the places, so that its long jobs
// hold up nobody else.
HRESULT Claim(SqliteConnection& database, Job* job) {
  const int64_t places = std::max(kFewestPlaces, std::thread::hardware_concurrency());
  {
    SqliteStatement row;
    RETURN_IF_FAILED(database.Prepare(
        "SELECT id, extension, operation, resource, input, capabilities, context, configuration FROM job "
        "WHERE state = ?1 AND (SELECT count(*) FROM job WHERE state = ?2) < ?3 "
        "AND service NOT IN (SELECT service FROM job WHERE state = ?2 GROUP BY service HAVING count(*) >= ?3 / 2) "
        "ORDER BY submitted, rowid LIMIT 1",
        &row, JobStatus::Submitted, JobStatus::Executing, places));
    if (const HRESULT found = row.Step(); found != S_OK) return found;
    const auto text = [&](int column) { return String(row.Text(column)); };
    *job = {text(0), {text(1), text(2), text(3), text(4), text(5)}, text(6), text(7)};
  }
  return database.Execute("UPDATE job SET state = ?, worker = ?, updated = ?, attempts = attempts + 1 WHERE id = ?",
                          JobStatus::Executing, getpid(), PresentMoment(), job->id);
}

HRESULT RestoreEnvironment(const Job& job, const String& service, IPropertySet** environment) {
  ComPtr<IJSONObject> json;
  RETURN_IF_FAILED(ParseJSON(job.context, json.Out()));
  RETURN_IF_FAILED(CreatePropertySet(environment));
  RETURN_IF_FAILED(FromJSON(json, nullptr, *environment));
  const String base = Property<String>(*environment, c_requestContextUrl).value_or("");
  RETURN_IF_FAILED((*environment)->SetProperty(c_serviceNameInproc, service));
  return (*environment)->SetProperty(c_serviceUrlInproc, base + ServiceUrlPath(service, job.request.extension));
}

// An operation may name its result by its file, or by its address without the base.
String PublicUrl(const String& url, const HostConfiguration& host, const String& service, const String& base) {
  const String folder = host.OutputFolder(service).string() + "/";
  if (url.starts_with(folder)) return base + OutputUrlPath(service) + PercentEncode(url.substr(folder.size()), "/");
  return url.starts_with(OutputUrlPath(service)) ? base + url : url;
}

HRESULT Execute(HostConfiguration host, const Job& job, String* result, String* error) {
  ComPtr<IJSONObject> json;
  host.services.clear();
  host.timeLimits = kJobLimits;
  RETURN_IF_FAILED(ParseJSON(job.configuration, json.Out()));
  RETURN_IF_FAILED(HostConfiguration::Read(json, {}, &host));
  if (host.logLevel) SetLogLevel(*host.logLevel);
  const ServiceDefinition& service = host.services.at(0);
  ComPtr<IPropertySet> environment;
  RETURN_IF_FAILED(RestoreEnvironment(job, service.name, environment.Out()));
  std::unique_ptr<ServiceInstance> instance;
  RETURN_IF_FAILED(ServiceInstance::Create(host, service, &instance));

  const JobRequest& request = job.request;
  const auto properties = MakeJSONObject();
  RestResponse response;
  instance->Handle(request.extension, {{}, request.resource, request.operation, request.input, "json", properties},
                   environment, &response);
  RETURN_IF_FAILED(ParseJSON(response.body.Bytes(), json.Out()));
  if (const auto refusal = Member<ComPtr<IJSONObject>>(json, c_error)) return (*refusal)->ToText(error);
  // Replicas and synchronisations call the address of their file "URL".
  if (const auto url = Member<String>(json, json->Kind(kResultUrl) == JSONKind::absent ? "URL" : kResultUrl)) {
    const String base = Property<String>(environment, c_requestContextUrl).value_or("");
    RETURN_IF_FAILED(json->Add(kResultUrl, PublicUrl(*url, host, service.name, base)));
  }
  return json->ToText(result);
}

HRESULT Run(const HostConfiguration& host, const Job& job) {
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(host), &database));
  String result, error;
  t_job = {database, &job.id};
  const HRESULT executed = Guarded([&] { return Execute(host, job, &result, &error); });
  t_job = {};
  if (Failed(executed)) error = TakeFailureText(executed);
  FormattingLogger(kLogNotable, "RunJobs", kHostInformationCode)
      .Log("Job %s (%s) %s", job.id, job.request.operation, error.empty() ? "succeeded." : "failed: " + error);
  // The context holds the caller's token.
  return database->Execute("UPDATE job SET state = ?, result = ?, error = ?, updated = ?, context = NULL WHERE id = ?",
                           error.empty() ? JobStatus::Succeeded : JobStatus::Failed, result, error, PresentMoment(),
                           job.id);
}

// Forgets the jobs that have ended. Fails for one whose end could not be stored.
HRESULT CollectEnded(std::list<std::future<HRESULT>>& running) {
  for (auto job = running.begin(); job != running.end();) {
    if (job->wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
      ++job;
      continue;
    }
    RETURN_IF_FAILED(job->get());
    job = running.erase(job);
  }
  return S_OK;
}

// On every way out it waits for the jobs that run.
HRESULT RunUntilIdle(const HostConfiguration& host, SqliteConnection& database, int64_t idleMilliseconds,
                     pid_t parent) {
  RETURN_IF_FAILED(RecoverJobs(database));
  std::list<std::future<HRESULT>> running;
  for (int64_t lastWork = MonotonicMilliseconds();;) {
    Job job;
    RETURN_IF_FAILED(CollectEnded(running));
    const HRESULT claimed = Claim(database, &job);
    RETURN_IF_FAILED(claimed);
    if (claimed == S_OK) {
      running.push_back(std::async(std::launch::async, Run, std::cref(host), std::move(job)));
      continue;
    }
    if (!running.empty()) {
      lastWork = MonotonicMilliseconds();
    } else if (MonotonicMilliseconds() - lastWork >= idleMilliseconds || getppid() != parent) {
      return S_OK;
    }
    RemoveLogsOfReplacedFiles();
    SleepFor(kPollMilliseconds);
  }
}

}  // namespace

void ReportJobProgress(int percent, std::string_view text) {
  if (!t_job.id) return;
  // The operation's own failure must stay as it is.
  std::optional<ErrorInfo> info = TakeErrorInfo();
  WarnIfFailed(t_job.database->Execute("UPDATE job SET percent = ?, progress = ?, updated = ? WHERE id = ?",
                                       std::clamp(percent, -1, 100), text, PresentMoment(), *t_job.id),
               "The progress of a job was not stored");
  if (info) SetErrorInfo(std::move(*info));
}

HRESULT RunJobs(const HostConfiguration& configuration, int64_t idleMilliseconds) {
  const pid_t parent = getppid();
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(configuration), &database));
  // A job that came while we were letting go of the lock has started no worker.
  for (int64_t open = 1; open > 0;) {
    NamedLock lock;
    if (const HRESULT taken = lock.Take(JobWorkerLockName(configuration), kLockMilliseconds); taken != S_OK)
      return taken;
    RETURN_IF_FAILED(RunUntilIdle(configuration, *database, idleMilliseconds, parent));
    lock.Release();
    RETURN_IF_FAILED(CountOpenJobs(*database, &open));
  }
  return S_OK;
}

}  // namespace kelvo
