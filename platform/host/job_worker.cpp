#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <list>
#include <thread>

#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "base/url_text.h"
#include "com/error_info.h"
#include "host/host_log.h"
#include "host/jobs.h"
#include "host/service_instance.h"
#include "host/state/chore.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr int64_t kPollMilliseconds = 20;
constexpr int64_t kRecoveryMilliseconds = 5'000;
// Whoever only looks whether a worker runs holds the lock for a moment.
constexpr int64_t kLockMilliseconds = 500;
// A job stands in line behind other jobs that write the same file, and nobody waits for its answer.
constexpr TimeLimits kJobLimits = {.milliseconds = 0, .lockMilliseconds = kMillisecondsPerDay};
// How many jobs run side by side on a machine with fewer cores.
constexpr unsigned kFewestPlaces = 4;
constexpr char kResultUrl[] = "resultUrl";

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

// Held by a worker as long as it lives.
String LifeLockName(const HostConfiguration& host, const String& worker) {
  return JobWorkerLockName(host) + ":" + worker;
}

// Its reading jobs begin once more, and only once: the job itself may be what ends workers.
HRESULT RecoverJobsOf(SqliteConnection& database, const String& worker) {
  RETURN_IF_FAILED(database.Execute(
      "UPDATE job SET state = ? WHERE state = ? AND attempts < 2 AND only_reads AND coalesce(worker, '') = ?",
      JobStatus::Submitted, JobStatus::Executing, worker));
  return database.Execute(
      "UPDATE job SET state = ?, updated = ?, context = NULL, error = 'The job was interrupted.' || "
      "iif(only_reads, '', ' Its edits may have been saved.') WHERE state = ? AND coalesce(worker, '') = ?",
      JobStatus::Failed, PresentMoment(), JobStatus::Executing, worker);
}

// Those whose workers were killed. A worker whose server has gone may still be writing.
HRESULT RecoverJobs(const HostConfiguration& host, SqliteConnection& database) {
  std::vector<String> workers;
  {
    SqliteStatement row;
    RETURN_IF_FAILED(
        database.Prepare("SELECT DISTINCT coalesce(worker, '') FROM job WHERE state = ?", &row, JobStatus::Executing));
    HRESULT found;
    while ((found = row.Step()) == S_OK) workers.emplace_back(row.Text(0));
    RETURN_IF_FAILED(found);
  }
  for (const String& worker : workers) {
    NamedLock lock;
    const HRESULT hasEnded = lock.Take(LifeLockName(host, worker), 0);
    RETURN_IF_FAILED(hasEnded);
    if (hasEnded == S_OK) RETURN_IF_FAILED(RecoverJobsOf(database, worker));
  }
  return S_OK;
}

// The oldest job that may begin; S_FALSE when there is none. A service gets half of the places, so that its long jobs
// hold up nobody else, and those that yield never get the last one.
HRESULT Claim(SqliteConnection& database, const String& worker, Job* job) {
  const int64_t places = std::max(kFewestPlaces, std::thread::hardware_concurrency());
  {
    SqliteStatement row;
    RETURN_IF_FAILED(database.Prepare(
        "SELECT id, extension, operation, resource, input, capabilities, context, configuration, only_reads FROM job "
        "WHERE state = ?1 AND (SELECT count(*) FROM job WHERE state = ?2) < ?3 "
        "AND service NOT IN (SELECT service FROM job WHERE state = ?2 GROUP BY service HAVING count(*) >= ?3 / 2) "
        "AND NOT (yields AND ((SELECT count(*) FROM job WHERE state = ?2 AND yields) >= ?3 - 1 OR service IN "
        "(SELECT service FROM job WHERE state = ?2 AND yields GROUP BY service HAVING count(*) >= ?3 / 2 - 1))) "
        "ORDER BY submitted, rowid LIMIT 1",
        &row, JobStatus::Submitted, JobStatus::Executing, places));
    if (const HRESULT found = row.Step(); found != S_OK) return found;
    const auto text = [&](int column) { return String(row.Text(column)); };
    *job = {text(0), {text(1), text(2), text(3), text(4), text(5), row.Integer(8) != 0}, text(6), text(7)};
  }
  return database.Execute("UPDATE job SET state = ?, worker = ?, updated = ?, attempts = attempts + 1 WHERE id = ?",
                          JobStatus::Executing, worker, PresentMoment(), job->id);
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

// A job that only reads ends with its server.
struct ServerWatch final : WorkWatch {
  explicit ServerWatch(const std::atomic<bool>& serverHasGone) : serverHasGone(serverHasGone) {}
  bool MayGoOn(int64_t) noexcept override { return !(hasEnded = hasEnded || serverHasGone); }

  const std::atomic<bool>& serverHasGone;
  bool hasEnded = false;
};

HRESULT Execute(HostConfiguration host, const Job& job, WorkWatch* watch, String* result, String* error) {
  ComPtr<IJSONObject> json;
  host.services.clear();
  host.timeLimits = kJobLimits;
  host.timeLimits.watch = watch;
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
  if (const auto refusal = Member<ComPtr<IJSONObject>>(json, c_error)) {
    RETURN_IF_FAILED((*refusal)->ToText(error));
    if (json->Kind(kResultUrl) == JSONKind::absent) return S_OK;
    RETURN_IF_FAILED(json->Remove(c_error));
  }
  // Replicas and synchronisations call the address of their file "URL".
  if (const auto url = Member<String>(json, json->Kind(kResultUrl) == JSONKind::absent ? "URL" : kResultUrl)) {
    const String base = Property<String>(environment, c_requestContextUrl).value_or("");
    RETURN_IF_FAILED(json->Add(kResultUrl, PublicUrl(*url, host, service.name, base)));
  }
  return json->ToText(result);
}

HRESULT Run(const HostConfiguration& host, const Job& job, const std::atomic<bool>& serverHasGone) {
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(host), &database));
  String result, error;
  ServerWatch watch(serverHasGone);
  t_job = {database, &job.id};
  const HRESULT executed =
      Guarded([&] { return Execute(host, job, job.request.onlyReads ? &watch : nullptr, &result, &error); });
  t_job = {};
  if (watch.hasEnded) {
    ClearErrorInfo();
    return database->Execute("UPDATE job SET state = ?, attempts = attempts - 1, percent = -1 WHERE id = ?",
                             JobStatus::Submitted, job.id);
  }
  if (Failed(executed)) error = TakeFailureText(executed);
  FormattingLogger(kLogNotable, "RunJobs", kHostInformationCode)
      .Log("Job %s (%s) %s", job.id, job.request.operation, error.empty() ? "succeeded." : "failed: " + error);
  // The context holds the caller's token.
  return database->Execute("UPDATE job SET state = ?, result = ?, error = ?, updated = ?, context = NULL WHERE id = ?",
                           error.empty() ? JobStatus::Succeeded : JobStatus::Failed, result, error, PresentMoment(),
                           job.id);
}

class JobWorker {
 public:
  explicit JobWorker(const HostConfiguration& host) : m_host(host) {}
  JobWorker(const JobWorker&) = delete;

  HRESULT Start() { return m_life.Take(LifeLockName(m_host, m_name), -1); }
  HRESULT RunUntilIdle(int64_t idleMilliseconds);
  bool HasServer() {
    if (getppid() != m_server) m_serverHasGone = true;
    return !m_serverHasGone;
  }

 private:
  HRESULT CollectEnded();

  const HostConfiguration& m_host;
  const pid_t m_server = getppid();
  const String m_name = NewRandomId();
  NamedLock m_life;
  std::atomic<bool> m_serverHasGone = false;
  // On every way out the worker waits for them.
  std::list<std::future<HRESULT>> m_running;
};

// Forgets the jobs that have ended. Fails for one whose end could not be stored.
HRESULT JobWorker::CollectEnded() {
  for (auto job = m_running.begin(); job != m_running.end();) {
    if (job->wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
      ++job;
      continue;
    }
    const HRESULT ended = job->get();
    job = m_running.erase(job);
    RETURN_IF_FAILED(ended);
  }
  return S_OK;
}

HRESULT JobWorker::RunUntilIdle(int64_t idleMilliseconds) {
  int64_t lastWork = MonotonicMilliseconds(), nextRecovery = 0;
  while (HasServer()) {
    Job job;
    // Again each time: the state folder may have been deleted, and been made anew by its server.
    SqliteConnection* database = nullptr;
    RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(m_host), &database));
    RETURN_IF_FAILED(CollectEnded());
    if (MonotonicMilliseconds() >= nextRecovery) {
      RETURN_IF_FAILED(RecoverJobs(m_host, *database));
      nextRecovery = MonotonicMilliseconds() + kRecoveryMilliseconds;
    }
    const HRESULT claimed = Claim(*database, m_name, &job);
    RETURN_IF_FAILED(claimed);
    if (claimed == S_OK) {
      m_running.push_back(
          std::async(std::launch::async, Run, std::cref(m_host), std::move(job), std::cref(m_serverHasGone)));
      continue;
    }
    if (!m_running.empty()) {
      lastWork = MonotonicMilliseconds();
    } else if (MonotonicMilliseconds() - lastWork >= idleMilliseconds) {
      return S_OK;
    }
    SleepFor(kPollMilliseconds);
  }
  return S_OK;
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
  const ReplacedFilesWatch replacedFiles;
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(configuration), &database));
  JobWorker worker(configuration);
  RETURN_IF_FAILED(worker.Start());
  // A job that came while we were letting go of the lock has started no worker.
  for (int64_t open = 1; open > 0 && worker.HasServer();) {
    NamedLock lock;
    if (const HRESULT taken = lock.Take(JobWorkerLockName(configuration), kLockMilliseconds); taken != S_OK)
      return taken;
    RETURN_IF_FAILED(worker.RunUntilIdle(idleMilliseconds));
    // Without a server, the next one's worker need not wait for what still runs here.
    lock.Release();
    RETURN_IF_FAILED(OpenHostDatabase(HostDatabaseFile(configuration), &database));
    RETURN_IF_FAILED(CountOpenJobs(*database, &open));
  }
  return S_OK;
}

}  // namespace kelvo
