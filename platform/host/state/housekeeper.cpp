/*
 * Deletes what has outlived its time in a host's state folder, and sets up the chores that do so,
 * see to job workers and deliver webhooks. A sweep takes database rows first, then the files of
 * uploads and outputs, then job locks and cached answers, all measured against one moment. The
 * chores look for the database anew at each run, so one that is made later is found without a
 * restart.
 */
#include "host/state/housekeeper.h"

#include <sys/stat.h>

#include <set>

#include "base/process.h"
#include "base/url_text.h"
#include "host/jobs.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "host/state/webhook_queue.h"
#include "host/stores.h"

namespace kelvo {
namespace {

constexpr int64_t kFileLifetime = kMillisecondsPerDay;
constexpr int64_t kJobLifetime = 7 * kMillisecondsPerDay;

// Null for a host that never stored anything: housekeeping makes no databases.
SqliteConnection* FindHostDatabase(const HostConfiguration& host) {
  const path file = HostDatabaseFile(host);
  return std::filesystem::exists(file) ? &OpenHostDatabase(file) : nullptr;
}

// A link is judged by its own time, not by its target's. What cannot be examined counts as young
// and so stays.
bool IsOlder(const path& file, Moment limit) {
  struct stat facts{};
  return lstat(file.c_str(), &facts) == 0 && Moment{facts.st_mtime} * 1000 < limit;
}

// The last parts of all addresses and paths in the results of jobs.
using FileNames = std::set<String, std::less<>>;

FileNames NamesInResults(SqliteConnection& database) {
  FileNames names;
  for (SqliteStatement row(database, "SELECT result FROM job WHERE result LIKE '%/%'"); row.Next();) {
    const std::string_view result = row.Text(0);
    for (size_t slash = result.find('/'); slash != result.npos; slash = result.find('/', slash + 1)) {
      const std::string_view name = result.substr(slash + 1, result.find_first_of("/\"?\\", slash + 1) - slash - 1);
      if (!name.empty()) names.emplace(name);
    }
  }
  return names;
}

bool IsNamed(const FileNames& names, const path& file) {
  const String name = file.filename().string();
  return names.contains(name) || names.contains(PercentEncode(name));
}

// It goes when it is let go of, unless somebody holds it.
void SweepLock(const path& file) {
  try {
    NamedLock().Take(file.native(), 0);
  } catch (const HResultError&) {
    // Another user's must not keep the rest from being swept.
  }
}

// Folders stay as far as services may be named after them.
void SweepFolder(const path& folder, int keptLevels, Moment limit, const FileNames& results) {
  // With two levels kept, folders in the root and one level below stay even when empty; deeper
  // ones go once they are old and empty.
  if (!std::filesystem::is_directory(folder)) return;
  const std::vector<path> entries = ListFolder(folder);
  for (const path& entry : entries) {
    // Asked before the descent, because removing what is inside renews the folder's own time and
    // would make it look young.
    const bool isOld = IsOlder(entry, limit) && !IsNamed(results, entry);
    if (folder.filename() == kWorkFolder && entry.extension() == ".lock") {
      if (isOld) SweepLock(entry);
      continue;
    }
    if (std::filesystem::is_directory(std::filesystem::symlink_status(entry))) {
      // Below the kept levels, a folder that is young or named in a result is not even entered, so
      // its files stay with it.
      if (entry.filename() == kDurableFolder || (keptLevels <= 0 && !isOld)) continue;
      SweepFolder(entry, keptLevels - 1, limit, results);
      if (keptLevels > 0 || !std::filesystem::is_empty(entry)) continue;
    }
    if (isOld) RemoveTree(entry);
  }
}

// SQLite keeps them for itself.
void GiveBackPages(SqliteConnection& database) {
  constexpr int64_t kFewPages = 1000;
  const int64_t spare = QueryNumber(database, "PRAGMA freelist_count");
  // VACUUM cannot run inside a transaction, so callers must have none open. With 3000 spare pages
  // it runs for a file of 5000 pages, but not for one of 8000.
  if (spare > kFewPages && spare > QueryNumber(database, "PRAGMA page_count") / 2)
    database.Execute("VACUUM; PRAGMA wal_checkpoint(TRUNCATE)");
}

void SweepRows(SqliteConnection& database, Moment now) {
  database.Execute("DELETE FROM job WHERE state IN (?, ?) AND updated < ?", JobStatus::Succeeded, JobStatus::Failed,
                   now - kJobLifetime);
  database.Execute("DELETE FROM upload WHERE created < ?", now - kFileLifetime);
  database.Execute("DELETE FROM result_file WHERE created < ?", now - kJobLifetime);
  database.Execute("DELETE FROM webhook_message WHERE created < ?", now - kWebhookLifetime);
  GiveBackPages(database);
}

// Those of workers that were killed go when they are let go of.
void SweepLocks(const path& folder, Moment limit) {
  if (!std::filesystem::is_directory(folder)) return;
  for (const path& file : ListFolder(folder)) {
    if (IsOlder(file, limit)) SweepLock(file);
  }
}

void SweepCache(const HostConfiguration& host, Moment now) {
  const path file = CacheDatabaseFile(host);
  if (!std::filesystem::exists(file)) return;
  // Stored at 50,000 with a policy of 30 seconds, an answer goes from 80,001 on. Without a policy
  // it has 0 seconds and goes at the next sweep.
  OpenCacheDatabase(file).Execute(
      "DELETE FROM answer WHERE stored + 1000 * coalesce((SELECT seconds FROM policy p "
      "WHERE p.service = answer.service AND p.layer = answer.layer), 0) < ?",
      now);
}

}  // namespace

void SweepState(const HostConfiguration& host, Moment now) {
  SqliteConnection* database = FindHostDatabase(host);
  if (database) SweepRows(*database, now);
  SweepFolder(host.UploadFolder(), 0, now - kFileLifetime, {});
  // The names are read after SweepRows has removed old jobs: a file outlives its day while a
  // remaining job names it, and loses that protection with the job.
  SweepFolder(host.OutputFolder(""), 2, now - kFileLifetime, database ? NamesInResults(*database) : FileNames());
  SweepLocks(JobLockFolder(host), now - kFileLifetime);
  SweepCache(host, now);
}

Housekeeper::Housekeeper(const HostConfiguration& host)
    : m_jobs("Open jobs got no worker", 5'000,
             [&host] {
               SqliteConnection* database = FindHostDatabase(host);
               if (database && CountOpenJobs(*database) > 0) SeeToJobWorker(host);
             }),
      m_sweep("The state folder was not swept", 10 * kMillisecondsPerMinute,
              [&host] { SweepState(host, NowMoment()); }) {}

// The chore reads m_isStopping, which is declared before it and so outlives it. The host is held
// by reference and must outlive this object; the service is kept alive by the chore.
WebhookDelivery::WebhookDelivery(const HostConfiguration& host, std::shared_ptr<const ServiceDefinition> service)
    : m_chore("Webhooks were not delivered", 200, [this, &host, service = std::move(service)] {
        if (SqliteConnection* database = FindHostDatabase(host))
          DeliverWebhooks(*database, *service, NowMoment(), m_isStopping);
      }) {}

}  // namespace kelvo
