#include "geodatabase/store/store.h"

#include <malloc.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>

#include "base/deadline.h"
#include "base/log.h"
#include "base/write_access.h"
#include "geodatabase/following.h"
#include "geodatabase/history/changed_tables.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/history/remade_tables.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/cell_types.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/confinement.h"
#include "geodatabase/store/keeping_error_info.h"
#include "geodatabase/store/other_writers.h"
#include "geodatabase/store/sql_functions.h"
#include "sql/store_functions.h"

namespace kelvo {
namespace {

constexpr int32_t kRetryMilliseconds = 5;
constexpr int32_t kSealWaitMilliseconds = 200;
constexpr std::chrono::seconds kSilentWait{1};
constexpr int kStepsPerLookAtClock = 2000;
constexpr int32_t kWaitToBeAloneMilliseconds = 1000;
constexpr std::chrono::seconds kLongestLine{3};
constexpr char kUsualCache[] = "PRAGMA cache_size = -16000", kCacheForTables[] = "PRAGMA cache_size = -256000";

thread_local std::vector<std::weak_ptr<Store>> t_stores;

String NameOfImmutable(const String& file) {
  return "file:" + Replace(Replace(Replace(file, "%", "%25"), "?", "%3F"), "#", "%23") + "?immutable=1";
}

// Even to read a file that was left in WAL mode SQLite makes files beside it, unless it is told that nothing changes.
String NameForReading(const String& file) {
  const bool hasLog = access((file + "-wal").c_str(), F_OK) == 0 || access((file + "-journal").c_str(), F_OK) == 0;
  return hasLog || !IsFrozen(file) ? file : NameOfImmutable(file);
}

// SQLite only says that it cannot write, though all that was asked of it was to read, or that the file is malformed.
template <class F>
void BlamingSurroundings(const SqliteConnection& connection, const StoreOptions& options, F&& work) {
  try {
    work();
  } catch (const HResultError& failure) {
    const int reason = sqlite3_errcode(connection.Handle()) & 0xFF;
    if (reason == SQLITE_CORRUPT) {
      // Closing would write the log into the file, which may be a backup in the place of the log's own.
      sqlite3_db_config(connection.Handle(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
      const bool hasLog = !options.untrusted && access((options.file + "-wal").c_str(), F_OK) == 0;
      Fail(failure.code, hasLog ? "The file is damaged, or the log beside it (-wal) is that of another file, which a "
                                  "backup has replaced."
                                : "The file is damaged.");
    }
    const String folder = std::filesystem::path(options.file).parent_path();
    const bool cannotWrite = reason == SQLITE_READONLY || reason == SQLITE_CANTOPEN;
    if (options.untrusted || !cannotWrite || access(folder.c_str(), W_OK) == 0) throw;
    Fail(failure.code, Format("The server must be able to write to the folder %s, where the file's log lies.", folder));
  }
}

// To take a big table in writes most pages several times. Those that do not fit go to the disk and back each time.
class CacheForTables {
 public:
  explicit CacheForTables(SqliteConnection& connection) : m_connection(connection) {
    m_connection.Execute(kCacheForTables);
  }
  CacheForTables(const CacheForTables&) = delete;
  CacheForTables& operator=(const CacheForTables&) = delete;
  ~CacheForTables() {
    Ignore(Guarded([&] { m_connection.Execute(kUsualCache); }));
    malloc_trim(0);
  }

 private:
  SqliteConnection& m_connection;
};

// A start opens the file for each layer that it cannot get: after one wait in vain those right behind it do not wait.
class VainWaits {
 public:
  static void Note(const String& file) {
    const std::lock_guard lock(s_mutex);
    s_ends[file] = std::chrono::steady_clock::now();
  }
  static bool IsRecent(const String& file) {
    const std::lock_guard lock(s_mutex);
    const auto now = std::chrono::steady_clock::now();
    std::erase_if(s_ends, [&](const auto& wait) { return now - wait.second > kRemembered; });
    return s_ends.contains(file);
  }

 private:
  static constexpr std::chrono::seconds kRemembered{5};
  static inline std::mutex s_mutex;
  static inline std::map<String, std::chrono::steady_clock::time_point> s_ends;
};

// SQLite waits for some of the locks that a change of the journal mode needs and not for others: so the waiting is
// ours.
void SetJournalMode(SqliteConnection& connection, std::string_view wanted, int32_t waitMilliseconds) {
  const auto start = std::chrono::steady_clock::now();
  const char* file = sqlite3_db_filename(connection.Handle(), "main");
  const SqliteLockWait noWait(connection, 0);
  for (bool hasTold = false;; sqlite3_sleep(kRetryMilliseconds)) {
    CheckDeadline();
    try {
      if (connection.QueryValue<String>("PRAGMA journal_mode = " + String(wanted)) == wanted) return;
      Fail(E_DATABASE, Format("The file does not take the journal mode %s.", wanted));
    } catch (const HResultError& failure) {
      if (failure.code != E_DATA_LOCKED) throw;
    }
    const auto waited = std::chrono::steady_clock::now() - start;
    if (waited >= std::chrono::milliseconds(waitMilliseconds)) {
      Fail(E_DATA_LOCKED, "Another program keeps the geodatabase locked, so its journal mode cannot be set.");
    }
    if (waited > kSilentWait && !std::exchange(hasTold, true)) {
      FormattingLogger(kLogDegraded, "Store", E_DATA_LOCKED)
          .Log("Waiting up to %d seconds for another program to let go of %s.", waitMilliseconds / 1000, file);
    }
  }
}

}  // namespace

std::shared_ptr<Store> Store::Open(const StoreOptions& options) {
  auto opened = std::make_shared<Store>(options);
  BlamingSurroundings(opened->m_connection, options, [&] {
    opened->Connect();
    if (options.create) {
      schema::CreateGeodatabase(opened->m_connection);
      opened->m_history.CreateTables();
    }
    // First the catalogue: a file that is no GeoPackage stays as it is.
    opened->m_catalogue = ReadCatalogue(opened->m_connection);
  });
  if (!opened->m_readOnly && options.alone) {
    // The lock stays. SQLite would else meet a reader in the midst of the work, and wait for him at every page.
    opened->m_connection.Execute("BEGIN EXCLUSIVE; COMMIT");
  } else if (!opened->m_readOnly) {
    opened->PrepareForWriting();
    if (!options.create) {
      opened->Refresh();
      // A start decides what the data allow.
      opened->FollowOthers(nullptr);
    }
  }
  opened->HideLostClaims();
  std::erase_if(t_stores, [](const std::weak_ptr<Store>& known) { return known.expired(); });
  t_stores.push_back(opened);
  return opened;
}

Store::Store(StoreOptions options)
    : m_options(std::move(options)), m_history(*this), m_edits(std::make_unique<ClassEdits>(*this)) {}

// SQLite leaves the log of a file that has moved as it is, though it holds that file's latest edits.
Store::~Store() {
  if (!m_served || !m_served->IsDisplaced()) return;
  const SqliteLockWait noWait(m_connection, 0);
  sqlite3_wal_checkpoint_v2(m_connection.Handle(), nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
}

void Store::Connect() {
  const String& file = m_options.file;
  m_readOnly = m_options.untrusted || !MayWriteDatabase(file);
  const SqliteOpen mode = m_readOnly ? SqliteOpen::readOnly : SqliteOpen::readWrite;
  const String name = m_options.untrusted ? NameOfImmutable(file) : m_readOnly ? NameForReading(file) : file;
  ServedFile::ClearName(file);
  m_connection.Open(name, mode, m_options.alone ? kWaitToBeAloneMilliseconds : LockWaitMilliseconds());
  if (m_options.alone) m_connection.Execute("PRAGMA locking_mode = EXCLUSIVE");
  if (m_options.untrusted) Confine(m_connection, file, &m_stepsLeft);
  RegisterSqlFunctions(m_connection.Handle());
  RegisterStoreFunctions(m_connection.Handle());
  // SQLite checks a damaged file less well when it is mapped into memory.
  if (m_options.untrusted) return;
  sqlite3_progress_handler(
      m_connection.Handle(), kStepsPerLookAtClock, [](void*) -> int { return IsPastDeadline(); }, nullptr);
  m_connection.Execute(m_options.durable ? "PRAGMA synchronous = FULL" : "PRAGMA synchronous = NORMAL");
  // A file that is being prepared is read once and grows all the time: mapping it would only cost.
  if (!m_options.alone) m_connection.Execute("PRAGMA mmap_size = 2147418112");
  m_connection.Execute(kUsualCache);
}

void Store::PrepareForWriting() {
  const int32_t wait = VainWaits::IsRecent(m_options.file) ? 0 : LockWaitMilliseconds();
  try {
    SetJournalMode(m_connection, "wal", wait);
  } catch (const HResultError& failure) {
    if (failure.code == E_DATA_LOCKED && wait > 0) VainWaits::Note(m_options.file);
    throw;
  }
  // The first read opens the log.
  m_connection.Execute("PRAGMA journal_size_limit = 67108864; PRAGMA schema_version");
  // Whoever makes a file in one go does without a log later on.
  if (m_options.durable) m_served.emplace(m_options.file);
}

void Store::CheckInPlace() {
  int hasMoved = 0;
  if (m_served) {
    hasMoved = m_served->IsDisplaced();
    m_served->CheckLog();
  } else if (m_connection) {
    sqlite3_file_control(m_connection.Handle(), "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
  }
  // Workers that open the link later would serve another file than this one.
  std::error_code missing;
  const String& link = m_options.link;
  const String& file = m_options.file;
  if (hasMoved || (!link.empty() && !std::filesystem::equivalent(link, file, missing))) {
    const bool isLocked = std::filesystem::exists(file, missing) && !MayWriteDatabase(file);
    Fail(E_DATABASE, Format("The file of the geodatabase was removed or replaced%s.",
                            isLocked ? ", and the server may not write to the new one" : ""));
  }
  // After a restore by another user somebody has mended that.
  if (m_readOnly && !m_options.untrusted && access(file.c_str(), W_OK) == 0 && MayWriteDatabase(file))
    Fail(E_DATABASE, "The file of the geodatabase may be written by now.");
}

// Every request asks. The first statement stays on its row, so that the two share one read of the file.
bool Store::IsCatalogueCurrent() {
  CachedStatement cookie = Prepare("PRAGMA schema_version");
  cookie->Next();
  m_hasNews = m_hasOtherTables = false;
  if (cookie->Integer(0) != m_catalogue->schemaCookie) return false;
  // Another program may list a table long after it has made it.
  if (QueryInteger("SELECT max(rowid) FROM gpkg_contents") != m_catalogue->lastListed) return false;
  if (const auto written = QueryInteger("PRAGMA data_version"); written != m_dataVersion) {
    m_dataVersion = written;
    schema::FileReader file(m_connection);
    if (schema::HashColumnTables(file) != m_catalogue->columnTables) return false;
  }
  const int64_t namedTypes = m_catalogue->namedTypes;
  if (namedTypes >= 0 && schema::CountNamedTypes(m_connection) != namedTypes) return false;
  if (!m_catalogue->isOurs) return true;
  const bool isOlder = m_catalogue->format < schema::kCatalogueFormat;
  CachedStatement head = Prepare(isOlder ? "SELECT version, 1, 0 FROM kelvo_geodatabase"
                                         : "SELECT version, last_moment > seen, tables_seen FROM kelvo_geodatabase");
  head->Next();
  m_hasOtherTables = head->Integer(2) != m_catalogue->schemaCookie;
  m_hasNews = head->Integer(1) || m_hasOtherTables || (m_catalogue->lacksTriggers && !m_readOnly);
  return head->Integer(0) == m_catalogue->version;
}

void Store::Refresh() {
  if (!m_connection) Fail(E_DATABASE, "The geodatabase is closed.");
  // Another program may write while it is read. Of an old one nobody can say whether its tables are whole.
  constexpr int kMostReads = 10;
  for (int reads = 0; !IsCatalogueCurrent() && reads < kMostReads; ++reads) {
    m_catalogue = ReadCatalogue(m_connection, m_catalogue == m_shown ? m_whole : m_catalogue);
  }
}

void Store::HideLostClaims() {
  if (m_inUnit || m_options.alone || m_options.untrusted || m_catalogue == m_shown) return;
  if (m_catalogue != m_whole) {
    m_shown = history::WithoutLostClaims(m_catalogue);
    m_whole = m_catalogue;
  }
  m_catalogue = m_shown;
}

void Store::ShowLostClaims() {
  if (m_catalogue == m_shown) m_catalogue = m_whole;
}

void Store::ClaimOnlyWhatIs() noexcept {
  Ignore(Guarded([&] {
    HideLostClaims();
    FindTablesInMaking();
  }));
}

std::vector<const DatasetEntry*> Store::FindRemadeTables() const {
  std::vector<const DatasetEntry*> remade;
  for (const DatasetEntryPtr& entry : m_catalogue->datasets) {
    if (m_hasOtherTables && history::IsRemade(*entry)) remade.push_back(entry.get());
  }
  return remade;
}

void Store::CatchUp() noexcept {
  // Whoever saves a layer must meet no lock, however long it writes nothing.
  const auto isUnfinished = [&](const DatasetEntry* entry) { return IsMarkedAsUnfinished(*this, *entry); };
  if (m_hasNews && std::ranges::none_of(FindRemadeTables(), isUnfinished)) FollowNews({});
  ClaimOnlyWhatIs();
}

void Store::FollowOthers(WorkWatch* watch) noexcept {
  assert(!m_inUnit);
  const std::vector<const DatasetEntry*> remade = FindRemadeTables();
  // Until a file of a former release has its triggers, copies by other programs lose their photos.
  const bool isUrgent = m_catalogue->lacksTriggers && remade.empty();
  if (m_hasNews && (isUrgent || HaveOthersFinished(*this, remade))) {
    m_takesTablesIn = true;
    // Clients of this server may edit without a pause.
    FollowNews(kLongestLine, watch);
    m_takesTablesIn = false;
  }
  Ignore(Guarded([&] { KeepNumbers(); }));
  ClaimOnlyWhatIs();
}

// Without our catalogue a table has its number, and the layer its address, by its row in gpkg_contents. A program that
// saves it over itself writes another row.
void Store::KeepNumbers() {
  if (m_catalogue->isOurs || m_readOnly) return;
  std::vector<const DatasetEntry*> moved;
  std::set<int32_t> ids;
  for (const DatasetEntryPtr& entry : m_catalogue->datasets) {
    if (m_numbers.try_emplace(entry->tableName, entry->id).first->second == entry->id) continue;
    moved.push_back(entry.get());
    ids.insert(entry->id);
  }
  if (moved.empty()) return;
  NoteMoved(m_options.file, std::move(ids));
  for (const DatasetEntry* const entry : moved) {
    int32_t& number = m_numbers.at(entry->tableName);
    if (!HaveOthersFinished(*this, {&entry, 1})) return;
    const SqliteLockWait noWait(m_connection, 0);
    Execute("UPDATE OR IGNORE gpkg_contents SET rowid = ? WHERE table_name = ? COLLATE NOCASE", number,
            entry->tableName);
    // Another table has taken it.
    if (sqlite3_changes(m_connection.Handle()) == 0) number = entry->id;
  }
}

void Store::FindTablesInMaking() {
  m_inMaking.clear();
  const String& file = m_options.file;
  if (m_readOnly || m_options.alone || m_options.untrusted) return;
  if (!m_catalogue->isOurs) m_inMaking = FindMoved(file);
  for (const DatasetEntry* entry : FindRemadeTables()) {
    const bool isShown = WasTriedInVain(file, entry->id, m_catalogue->schemaCookie);
    if (!isShown || IsMarkedAsUnfinished(*this, *entry)) m_inMaking.insert(entry->id);
  }
  if (m_catalogue->absent.empty() || IsLogQuiet(file, std::chrono::minutes(1))) return;
  for (const auto& [name, dataset] : m_catalogue->absent) {
    if (!IsLongInMaking(file, dataset)) m_inMaking.insert(dataset);
  }
}

// The next unit of work would do it by itself; this begins one for nothing else.
void Store::FollowNews(std::chrono::milliseconds inLine, WorkWatch* watch) noexcept {
  const bool canWrite = !m_readOnly && !m_inUnit && m_searches.empty() && !m_connection.InTransaction();
  if (!m_hasNews || !canWrite || m_options.alone || m_options.untrusted) return;
  KeepingErrorInfo([&] {
    const int64_t newest = QueryNumber(m_connection, "SELECT last_moment FROM kelvo_geodatabase");
    std::vector<int32_t> finished;
    for (const DatasetEntry* entry : FindRemadeTables()) {
      if (m_takesTablesIn && IsTableFinished(*this, *entry)) finished.push_back(entry->id);
    }
    // A table that was finished since is news, too.
    const auto wasTried = [&](int32_t id) { return WasTriedInVain(m_options.file, id, m_catalogue->schemaCookie); };
    if (std::pair(newest, m_catalogue->schemaCookie) == m_vainNews && std::ranges::all_of(finished, wasTried)) return;
    const auto showAsTheyAre = [&] {
      for (const int32_t id : finished) NoteVainAttempt(m_options.file, id, m_catalogue->schemaCookie);
    };
    // Other programs go on writing.
    const DeadlineScope noWait({.lockMilliseconds = 0, .watch = watch});
    try {
      if (Failed(Guarded([&] { SeeToRoom(); }))) return showAsTheyAre();
      std::optional<CacheForTables> cache;
      if (!finished.empty()) cache.emplace(m_connection);
      std::optional<std::unique_lock<std::mutex>> copying;
      if (m_takesTablesIn) {
        ShowLostClaims();
        copying = history::PrepareToFollow(m_history.State());
        if (!copying) return;
      }
      if (!m_turn.Await(m_options.file, inLine)) return;
      const bool wasFormer = m_catalogue->lacksTriggers;
      StartUnit();
      StopUnit(true);
      if (wasFormer) {
        FormattingLogger(kLogNotable, "Store", 0)
            .Log("A former release has written %s. It was brought up to date.", m_options.file);
      }
    } catch (const HResultError& failure) {
      m_turn.End();
      if (failure.code == E_DATA_LOCKED || IsPastDeadline()) return;
      // What was copied ahead has changed the schema.
      m_vainNews = {newest, m_catalogue->schemaCookie};
      showAsTheyAre();
      FormattingLogger(kLogDegraded, "Store", failure.code)
          .Log("The edits of other programs in %s could not be followed: %s", m_options.file, failure.text);
    }
  });
}

void Store::CheckIsWhole(int32_t dataset, std::string_view name) const {
  if (!IsInMaking(dataset)) return;
  Fail(E_DATA_LOCKED, Format("%s cannot be used yet: another program is writing it. Try again later.", name));
}

void Store::RefreshOnly(std::span<const int32_t> changed) {
  m_catalogue = RereadCatalogue(m_connection, *m_catalogue, changed);
}

ComPtr<IWorkspace> Store::At(RowState state) {
  if (!state.IsPast()) state.moment = RowState().moment;
  const auto found = m_workspaces.find(state);
  return found != m_workspaces.end() ? ComPtr(found->second) : MakeWorkspaceObject(shared_from_this(), state);
}

void Store::EndSearches() noexcept {
  for (RunningSearch* search : std::exchange(m_searches, {})) search->Interrupt();
}

bool Store::IsAvailable() {
  return access(m_options.file.c_str(), R_OK) == 0 &&
         Succeeded(Guarded([&] { QueryInteger("PRAGMA schema_version"); }));
}

void Store::Seal() {
  if (!m_connection) return;
  if (m_inUnit) Fail(E_UNEXPECTED, "A geodatabase cannot be sealed inside a unit of work.");
  EndSearches();
  if (!m_readOnly) {
    m_connection.Execute("PRAGMA synchronous = FULL");
    SetJournalMode(m_connection, "delete", kSealWaitMilliseconds);
  }
  m_served.reset();
  m_statements.Clear();
  m_connection.Close();
}

std::vector<String> OpenFiles() {
  std::vector<String> files;
  for (const std::weak_ptr<Store>& known : t_stores) {
    if (const std::shared_ptr<Store> store = known.lock()) files.push_back(store->Options().file);
  }
  return files;
}

bool SeesTablesInMaking() {
  return std::ranges::any_of(t_stores, [](const std::weak_ptr<Store>& known) {
    const std::shared_ptr<Store> store = known.lock();
    if (!store || store->InUnit() || Failed(Guarded([&] { store->Refresh(); }))) return false;
    store->ClaimOnlyWhatIs();
    return store->HasTablesInMaking();
  });
}

void CountConnections(int32_t* down, int32_t* available) {
  int32_t counts[2] = {};
  for (const std::weak_ptr<Store>& known : t_stores) {
    const std::shared_ptr<Store> store = known.lock();
    if (store && store->Connection()) ++counts[store->IsAvailable()];
  }
  if (down) *down = counts[false];
  if (available) *available = counts[true];
}

}  // namespace kelvo
