#include "host/state/housekeeper.h"

#include <sys/stat.h>

#include "base/url_text.h"
#include "host/host_log.h"
#include "host/jobs.h"
#include "host/state/databases.h"
#include "host/state/job_queue.h"
#include "host/state/webhook_queue.h"
#include "host/stores.h"

namespace kelvo {
namespace {

constexpr int64_t kFileLifetime = kMillisecondsPerDay;
constexpr int64_t kJobLifetime = 7 * kMillisecondsPerDay;

// A host that never stored anything has no databases, and housekeeping makes none.
HRESULT OpenExisting(const HostConfiguration& host, SqliteConnection** database) {
  const path file = HostDatabaseFile(host);
  return std::filesystem::exists(file) ? OpenHostDatabase(file, database) : S_FALSE;
}

bool IsOlder(const path& file, Moment limit) {
  struct stat facts {};
  return lstat(file.c_str(), &facts) == 0 && Moment{facts.st_mtime} * 1000 < limit;
}

bool IsResultOfJob(SqliteConnection* database, const path& file) {
  const String name = file.filename().string();
  int64_t found = 0;
  return database && database->QueryValue("SELECT 1 FROM job WHERE instr(result, ?) OR instr(result, ?)", &found, name,
                                          PercentEncode(name)) != S_FALSE;
}

// Folders stay as far as services may be named after them.
HRESULT SweepFolder(const path& folder, int keptLevels, Moment limit, SqliteConnection* database) {
  std::vector<path> entries;
  if (!std::filesystem::is_directory(folder)) return S_FALSE;
  RETURN_IF_FAILED(ListFolder(folder, &entries));
  for (const path& entry : entries) {
    const bool isOld = IsOlder(entry, limit) && !IsResultOfJob(database, entry);
    if (std::filesystem::is_directory(std::filesystem::symlink_status(entry))) {
      if (entry.filename() == kDurableFolder || (keptLevels <= 0 && !isOld)) continue;
      RETURN_IF_FAILED(SweepFolder(entry, keptLevels - 1, limit, database));
      if (keptLevels > 0 || !std::filesystem::is_empty(entry)) continue;
    }
    if (isOld) RETURN_IF_FAILED(RemoveTree(entry));
  }
  return S_OK;
}

HRESULT SweepRows(SqliteConnection& database, Moment now) {
  RETURN_IF_FAILED(database.Execute("DELETE FROM job WHERE state IN (?, ?) AND updated < ?", JobStatus::Succeeded,
                                    JobStatus::Failed, now - kJobLifetime));
  RETURN_IF_FAILED(database.Execute("DELETE FROM upload WHERE created < ?", now - kFileLifetime));
  RETURN_IF_FAILED(database.Execute("DELETE FROM result_file WHERE created < ?", now - kJobLifetime));
  return database.Execute("DELETE FROM webhook_message WHERE created < ?", now - kWebhookLifetime);
}

HRESULT SweepCache(const HostConfiguration& host, Moment now) {
  if (!std::filesystem::exists(CacheDatabaseFile(host))) return S_OK;
  SqliteConnection* cache = nullptr;
  RETURN_IF_FAILED(OpenCacheDatabase(CacheDatabaseFile(host), &cache));
  return cache->Execute(
      "DELETE FROM answer WHERE stored + 1000 * coalesce((SELECT seconds FROM policy p "
      "WHERE p.service = answer.service AND p.layer = answer.layer), 0) < ?",
      now);
}

}  // namespace

HRESULT SweepState(const HostConfiguration& host, Moment now) {
  SqliteConnection* database = nullptr;
  RETURN_IF_FAILED(OpenExisting(host, &database));
  if (database) RETURN_IF_FAILED(SweepRows(*database, now));
  RETURN_IF_FAILED(SweepFolder(host.UploadFolder(), 0, now - kFileLifetime, nullptr));
  RETURN_IF_FAILED(SweepFolder(host.OutputFolder(""), 2, now - kFileLifetime, database));
  return SweepCache(host, now);
}

Housekeeper::Housekeeper(const HostConfiguration& host, ServiceList services)
    : m_host(host),
      m_services(std::move(services)),
      m_webhooks("Webhooks were not delivered", 200, [this] { return DeliverAllWebhooks(); }),
      m_jobs("Open jobs got no worker", 5'000, [this] { return SeeToJobs(); }),
      m_sweep("The state folder was not swept", 10 * kMillisecondsPerMinute,
              [this] { return SweepState(m_host, PresentMoment()); }) {}

Housekeeper::~Housekeeper() { m_isStopping = true; }

HRESULT Housekeeper::DeliverAllWebhooks() {
  for (const auto& service : m_services()) {
    if (service->webhooks.empty()) continue;
    SqliteConnection* database = nullptr;
    if (const HRESULT opened = OpenExisting(m_host, &database); opened != S_OK) return opened;
    RETURN_IF_FAILED(DeliverWebhooks(*database, *service, PresentMoment(), m_isStopping));
  }
  return S_OK;
}

HRESULT Housekeeper::SeeToJobs() {
  SqliteConnection* database = nullptr;
  if (const HRESULT opened = OpenExisting(m_host, &database); opened != S_OK) return opened;
  int64_t open = 0;
  RETURN_IF_FAILED(CountOpenJobs(*database, &open));
  return open > 0 ? SeeToJobWorker(m_host) : S_OK;
}

}  // namespace kelvo
