#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <list>
#include <thread>

#include "base/disk_room.h"
#include "base/log.h"
#include "base/process.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/url_text.h"
#include "com/error_info.h"
#include "geodatabase/following.h"
#include "geodatabase/workspace.h"
#include "host/host_log.h"
#include "host/jobs.h"
#include "host/service_environment.h"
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
constexpr int64_t kWholeTablesMilliseconds = 5'000;
constexpr char kResultUrl[] = "resultUrl";

struct Job {
  String id;
  JobRequest request;
  String context;
  String configuration;
  bool isByReader;
  Moment begun;
};

struct RunningJob {
  SqliteConnection* database = nullptr;
  const String* id = nullptr;
};

thread_local RunningJob t_job;

// What is kept of the input of a job that has ended: its status tells that name.
constexpr char kKeptInput[] = "json_object('replicaName', coalesce(json_extract(input, '$.replicaName'), ''))";

// Held by a worker as long as it lives.
String LifeLockName(const HostConfiguration& host, const String& worker) {
  return JobWorkerLockName(host) + "-" + worker;
}

// Its reading jobs begin once more, and only once: the job itself may be what ends workers.
void RecoverJobsOf(SqliteConnection& database, const String& worker) {
  database.Execute(
      "UPDATE job SET state = ? WHERE state = ? AND attempts < 2 AND only_reads AND coalesce(worker, '') = ?",
      JobStatus::Submitted, JobStatus::Executing, worker);
  database.Execute(
      Format("UPDATE job SET state = ?, updated = ?, context = NULL, configuration = NULL, input = %s, "
             "error = 'The job was interrupted.' || iif(only_reads, '', ' Its edits may have been saved.') "
             "WHERE state = ? AND coalesce(worker, '') = ?",
             kKeptInput),
      JobStatus::Failed, NowMoment(), JobStatus::Executing, worker);
}

// Those whose workers were killed. A worker whose server has gone may still be writing.
void RecoverJobs(const HostConfiguration& host, SqliteConnection& database) {
  std::vector<String> workers;
  for (SqliteStatement row(database, "SELECT DISTINCT coalesce(worker, '') FROM job WHERE state = ?",
                           JobStatus::Executing);
       row.Next();) {
    workers.emplace_back(row.Text(0));
  }
  for (const String& worker : workers) {
    NamedLock lock;
    if (lock.Take(LifeLockName(host, worker), 0)) RecoverJobsOf(database, worker);
  }
}

// Jobs of that kind never get the last place, nor the last of their service.
String LeavesAPlace(std::string_view kind) {
  return Replace(
      "NOT ($kind AND ((SELECT count(*) FROM job WHERE state = ?2 AND $kind) >= ?3 - 1 OR service IN "
      "(SELECT service FROM job WHERE state = ?2 AND $kind GROUP BY service HAVING count(*) >= ?3 / 2 - 1)))",
      "$kind", kind);
}

// The oldest job that may begin. A service gets half of the places, so that its long jobs hold up nobody else. Those
// that yield leave one to editors, and editors' own that may wait for the write lock leave one to reading. A client who
// has none running gets one beyond these places, up to as many again.
std::optional<Job> FindNext(SqliteConnection& database) {
  static const String find =
      "SELECT id, extension, operation, resource, input, capabilities, context, configuration, only_reads, by_reader, "
      "coalesce(begun, ?4) FROM job WHERE state = ?1 AND ((SELECT count(*) FROM job WHERE state = ?2) < ?3 "
      "AND service NOT IN (SELECT service FROM job WHERE state = ?2 GROUP BY service HAVING count(*) >= ?3 / 2) "
      "AND " +
      LeavesAPlace("yields") + " AND " + LeavesAPlace("NOT yields") +
      " OR client NOT IN (SELECT client FROM job WHERE state = ?2) "
      "AND (SELECT count(*) FROM job WHERE state = ?2) < 2 * ?3) ORDER BY submitted, rowid LIMIT 1";
  const int64_t places = std::max(kFewestPlaces, std::thread::hardware_concurrency());
  SqliteStatement row(database, find, JobStatus::Submitted, JobStatus::Executing, places, NowMoment());
  if (!row.Next()) return std::nullopt;
  const auto text = [&](int column) { return String(row.Text(column)); };
  return Job{text(0),
             {text(1), text(2), text(3), text(4), text(5), row.Integer(8) != 0},
             text(6),
             text(7),
             row.Integer(9) != 0,
             row.Integer(10)};
}

std::optional<Job> Claim(SqliteConnection& database, const String& worker) {
  std::optional<Job> job = FindNext(database);
  if (job) {
    database.Execute(
        "UPDATE job SET state = ?, worker = ?, updated = ?, begun = ?, attempts = attempts + 1 WHERE id = ?",
        JobStatus::Executing, worker, NowMoment(), job->begun, job->id);
  }
  return job;
}

ComPtr<IPropertySet> RestoreEnvironment(const Job& job, const String& service) {
  const ComPtr<IPropertySet> environment = MakePropertySet({});
  FromJSON(ParseJSON(job.context), environment);
  const String base = Property<String>(environment, c_requestContextUrl).value_or("");
  ThrowIfFailed(environment->SetProperty("serviceNameInproc", service));
  ThrowIfFailed(environment->SetProperty(c_serviceUrlInproc, base + ServiceUrlPath(service, job.request.extension)));
  return environment;
}

// An operation may name its result by its file, or by its address without the base.
String PublicUrl(const String& url, const HostConfiguration& host, const String& service, const String& base) {
  const String folder = host.OutputFolder(service).string() + "/";
  if (url.starts_with(folder)) return base + OutputUrlPath(service) + PercentEncode(url.substr(folder.size()), "/");
  return url.starts_with(OutputUrlPath(service)) ? base + url : url;
}

constexpr char kFullDisk[] = "The disk of the data is nearly full: its last tenth is kept free for edits.";

bool IsOnFullDisk(const String& file) { return ReachesLastTenth(path(file).parent_path(), RoomForLog(file)); }

// A job that only reads ends with its server. One of a caller who may not edit has a day, and ends when the disk of the
// data is nearly full: while it reads, the log beside the data only grows.
class JobWatch final : public WorkWatch {
 public:
  JobWatch(const Job& job, const std::atomic<bool>& serverHasGone) : m_job(job), m_serverHasGone(serverHasGone) {}

  bool MayGoOn(int64_t now) noexcept override {
    m_isGivenBack = m_isGivenBack || (m_job.request.onlyReads && m_serverHasGone);
    if (m_job.isByReader && !m_objection && now >= m_nextLook) {
      m_nextLook = now + kLookMilliseconds;
      Ignore(Guarded([&] { m_objection = FindObjection(); }));
    }
    return !m_isGivenBack && !m_objection;
  }

  bool IsGivenBack() const { return m_isGivenBack; }
  // Why it was ended; null for one that was not.
  const char* Objection() const { return m_objection; }

 private:
  static constexpr int64_t kLookMilliseconds = 100;

  const char* FindObjection() const {
    if (NowMoment() > m_job.begun + kMillisecondsPerDay) return "The job took more than a day.";
    return std::ranges::any_of(OpenFiles(), IsOnFullDisk) ? kFullDisk : nullptr;
  }

  const Job& m_job;
  const std::atomic<bool>& m_serverHasGone;
  int64_t m_nextLook = 0;
  bool m_isGivenBack = false;
  const char* m_objection = nullptr;
};

struct Outcome {
  String result;
  String error;
};

// The server may be about to take in a layer that another program has just saved, and nobody waits for the answer.
void AwaitWholeTables(const String& database) {
  const int64_t end = MonotonicMilliseconds() + kWholeTablesMilliseconds;
  // The service itself tells what is wrong with the data.
  Ignore(Guarded([&] {
    const ComPtr<IWorkspace> workspace = OpenWorkspace(kNullGuid, database);
    const auto look = [&] {
      workspace->Refresh();
      CheckAllIsWhole(workspace);
    };
    while (Guarded(look) == E_DATA_LOCKED && MonotonicMilliseconds() < end) SleepFor(kPollMilliseconds);
  }));
  ClearErrorInfo();
}

Outcome Execute(HostConfiguration host, const Job& job, WorkWatch* watch) {
  host.services.clear();
  host.timeLimits = kJobLimits;
  host.timeLimits.watch = watch;
  host.Read(ParseJSON(job.configuration), {});
  if (host.logLevel) SetLogLevel(*host.logLevel);
  const ServiceDefinition& service = host.services.at(0);
  // Already to open the data would hold its log.
  if (job.isByReader && IsOnFullDisk(service.map)) Fail(E_ABORT, kFullDisk);
  const ComPtr<IPropertySet> environment = RestoreEnvironment(job, service.name);

  const JobRequest& request = job.request;
  const auto properties = MakeJSONObject();
  const std::unique_ptr<ServiceInstance> instance = ServiceInstance::Create(host, service);
  for (const String& database : instance->Databases()) AwaitWholeTables(database);
  const RestResponse response = instance->Handle(
      request.extension, {{}, request.resource, request.operation, request.input, "json", properties}, environment);
  Outcome outcome;
  const ComPtr<IJSONObject> json = ParseJSON(response.body.Bytes());
  if (const auto refusal = Member<ComPtr<IJSONObject>>(json, c_error)) {
    outcome.error = (*refusal)->ToText();
    if (json->Kind(kResultUrl) == JSONKind::absent) return outcome;
    json->Remove(c_error);
  }
  // Replicas and synchronisations call the address of their file "URL".
  if (const auto url = Member<String>(json, json->Kind(kResultUrl) == JSONKind::absent ? "URL" : kResultUrl)) {
    const String base = Property<String>(environment, c_requestContextUrl).value_or("");
    json->Put(kResultUrl, PublicUrl(*url, host, service.name, base));
  }
  outcome.result = json->ToText();
  return outcome;
}

void Run(const HostConfiguration& host, const Job& job, const std::atomic<bool>& serverHasGone) {
  SqliteConnection& database = OpenHostDatabase(HostDatabaseFile(host));
  Outcome outcome;
  JobWatch watch(job, serverHasGone);
  t_job = {&database, &job.id};
  const HRESULT executed = Guarded([&] { outcome = Execute(host, job, &watch); });
  t_job = {};
  if (watch.IsGivenBack()) {
    ClearErrorInfo();
    return database.Execute("UPDATE job SET state = ?, attempts = attempts - 1, percent = -1 WHERE id = ?",
                            JobStatus::Submitted, job.id);
  }
  auto& [result, error] = outcome;
  if (Failed(executed)) error = TakeFailureText(executed);
  if (watch.Objection()) error = watch.Objection();
  FormattingLogger(kLogNotable, "RunJobs", kHostInformationCode)
      .Log("Job %s (%s) %s", job.id, job.request.operation, error.empty() ? "succeeded." : "failed: " + error);
  // The context holds the caller's token.
  database.Execute(
      Format("UPDATE job SET state = ?, result = ?, error = ?, updated = ?, context = NULL, configuration = NULL, "
             "input = %s WHERE id = ?",
             kKeptInput),
      error.empty() ? JobStatus::Succeeded : JobStatus::Failed, result, error, NowMoment(), job.id);
}

class JobWorker {
 public:
  explicit JobWorker(const HostConfiguration& host) : m_host(host) {}
  JobWorker(const JobWorker&) = delete;

  void Start() { m_life.Take(LifeLockName(m_host, m_name), -1); }
  void RunUntilIdle(int64_t idleMilliseconds);
  // Not without a server, nor when the locks have gone with the state folder: another worker may have the new one.
  bool MayBegin() {
    if (getppid() != m_server) m_serverHasGone = true;
    return !m_serverHasGone && std::filesystem::exists(LifeLockName(m_host, m_name));
  }

 private:
  void CollectEnded();

  const HostConfiguration& m_host;
  const pid_t m_server = getppid();
  const String m_name = NewRandomId();
  NamedLock m_life;
  std::atomic<bool> m_serverHasGone = false;
  // On every way out the worker waits for them.
  std::list<std::future<void>> m_running;
};

// Forgets the jobs that have ended. Fails for one whose end could not be stored.
void JobWorker::CollectEnded() {
  for (auto next = m_running.begin(); next != m_running.end();) {
    const auto job = next++;
    if (job->wait_for(std::chrono::seconds(0)) != std::future_status::ready) continue;
    std::future<void> ended = std::move(*job);
    m_running.erase(job);
    ended.get();
  }
}

void JobWorker::RunUntilIdle(int64_t idleMilliseconds) {
  int64_t lastWork = MonotonicMilliseconds(), nextRecovery = 0;
  SqliteConnection& database = OpenHostDatabase(HostDatabaseFile(m_host));
  while (MayBegin()) {
    CollectEnded();
    if (MonotonicMilliseconds() >= nextRecovery) {
      RecoverJobs(m_host, database);
      nextRecovery = MonotonicMilliseconds() + kRecoveryMilliseconds;
    }
    if (std::optional<Job> job = Claim(database, m_name)) {
      m_running.push_back(
          std::async(std::launch::async, Run, std::cref(m_host), std::move(*job), std::cref(m_serverHasGone)));
      continue;
    }
    if (!m_running.empty()) {
      lastWork = MonotonicMilliseconds();
    } else if (MonotonicMilliseconds() - lastWork >= idleMilliseconds) {
      return;
    }
    SleepFor(kPollMilliseconds);
  }
}

}  // namespace

void ReportJobProgress(int percent, std::string_view text) {
  if (!t_job.id) return;
  // The operation's own failure must stay as it is.
  std::optional<ErrorInfo> info = TakeErrorInfo();
  const HRESULT stored = Guarded([&] {
    t_job.database->Execute("UPDATE job SET percent = ?, progress = ?, updated = ? WHERE id = ?",
                            std::clamp(percent, -1, 100), text, NowMoment(), *t_job.id);
  });
  WarnIfFailed(stored, "The progress of a job was not stored");
  if (info) SetErrorInfo(std::move(*info));
}

void RunJobs(const HostConfiguration& configuration, int64_t idleMilliseconds) {
  const ReplacedFilesWatch replacedFiles;
  const path file = HostDatabaseFile(configuration);
  OpenHostDatabase(file);
  JobWorker worker(configuration);
  worker.Start();
  // A job that came while we were letting go of the lock has started no worker.
  while (worker.MayBegin()) {
    NamedLock lock;
    if (!lock.Take(JobWorkerLockName(configuration), kLockMilliseconds)) return;
    worker.RunUntilIdle(idleMilliseconds);
    // Without a server, the next one's worker need not wait for what still runs here.
    lock.Release();
    // To look into a folder that has gone would make it anew.
    if (!worker.MayBegin() || CountOpenJobs(OpenHostDatabase(file)) == 0) return;
  }
}

}  // namespace kelvo
