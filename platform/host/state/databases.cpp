#include "host/state/databases.h"

#include <optional>
#include <span>

#include "base/process.h"
#include "base/served_file.h"
#include "base/text.h"
#include "host/configuration.h"
#include "host/environment.h"

namespace kelvo {
namespace {

constexpr int32_t kBusyMilliseconds = 30'000;

constexpr char kFirstHostTables[] = R"(
  CREATE TABLE job(id TEXT PRIMARY KEY, service TEXT, extension TEXT, operation TEXT, resource TEXT, input TEXT,
    capabilities TEXT, context TEXT, configuration TEXT, state INTEGER, submitted INTEGER, updated INTEGER, worker TEXT,
    attempts INTEGER NOT NULL DEFAULT 0, result TEXT, error TEXT, progress TEXT, percent INTEGER NOT NULL DEFAULT -1);
  CREATE INDEX job_by_state ON job(state, submitted);
  CREATE TABLE upload(id TEXT PRIMARY KEY, service TEXT, file_name TEXT, size INTEGER, created INTEGER) WITHOUT ROWID;
  CREATE TABLE webhook_message(id INTEGER PRIMARY KEY, service TEXT NOT NULL, bits INTEGER NOT NULL,
    url TEXT NOT NULL DEFAULT '', body TEXT NOT NULL, created INTEGER NOT NULL, attempts INTEGER NOT NULL DEFAULT 0,
    next_try INTEGER NOT NULL);
  CREATE INDEX webhook_message_due ON webhook_message(service, next_try);)";

// Jobs that change nothing; those that leave a place to others; and whose the result files are.
constexpr char kFairness[] = R"(
  ALTER TABLE job ADD COLUMN only_reads INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE job ADD COLUMN yields INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE result_file(path TEXT PRIMARY KEY, client TEXT NOT NULL, created INTEGER NOT NULL) WITHOUT ROWID;)";

// The newest generation that clients know of each data file, and the name under which the file has noted it.
constexpr char kTold[] =
    "CREATE TABLE told(file TEXT PRIMARY KEY, server TEXT NOT NULL, moment INTEGER NOT NULL) WITHOUT ROWID;";

// What the layers of each service have shown. Data files know that by now, and take it from here once.
constexpr char kShown[] =
    "CREATE TABLE shown(service TEXT, layer INTEGER, rows TEXT NOT NULL, PRIMARY KEY(service, layer)) WITHOUT ROWID;";

// Whose the jobs are; those of callers who may not edit; and when a job was begun for the first time.
constexpr char kJobBounds[] = R"(
  ALTER TABLE job ADD COLUMN client TEXT NOT NULL DEFAULT '';
  ALTER TABLE job ADD COLUMN by_reader INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE job ADD COLUMN begun INTEGER;)";

constexpr char kFirstCacheTables[] = R"(
  CREATE TABLE policy(service TEXT, layer INTEGER, seconds INTEGER, PRIMARY KEY(service, layer)) WITHOUT ROWID;
  CREATE TABLE answer(service TEXT, layer INTEGER, extension TEXT, request TEXT, edited INTEGER, stored INTEGER,
    content_type TEXT, tag TEXT, bytes BLOB, PRIMARY KEY(service, layer, extension, request));)";

// A file with the version n has n of these steps behind it.
constexpr const char* kHostTables[] = {kFirstHostTables, kFairness, kTold, kShown, kJobBounds};
constexpr const char* kCacheTables[] = {kFirstCacheTables};

struct OpenDatabase {
  path file;
  FileIdentity identity;
  SqliteConnection connection;
};

// SQLite does not wait for others when it changes the journal mode, hence the lock.
void MakeTables(const path& file, std::span<const char* const> steps, SqliteConnection& connection) {
  NamedLock lock;
  lock.Take("create:" + file.string(), -1);
  auto version = static_cast<size_t>(QueryNumber(connection, "PRAGMA user_version"));
  if (version == 0) {
    // Stored requests hold their callers' tokens.
    std::filesystem::permissions(file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    connection.Execute("PRAGMA journal_mode = WAL");
  }
  for (; version < steps.size(); ++version) {
    connection.Execute(Format("BEGIN IMMEDIATE; %s PRAGMA user_version = %d; COMMIT", steps[version], version + 1));
  }
}

SqliteConnection& Open(const path& file, std::span<const char* const> tables, OpenDatabase& open) {
  // Somebody may have deleted the folder, and a connection to a file without a name reaches nobody.
  if (!open.connection || open.file != file || open.identity != IdentityOf(file)) {
    SqliteConnection connection;
    CreateFolder(file.parent_path());
    try {
      connection.Open(file.string(), SqliteOpen::create, kBusyMilliseconds);
      MakeTables(file, tables, connection);
      // Large rows that go cost no writing, and leave no long log.
      connection.Execute(
          "PRAGMA synchronous = NORMAL; PRAGMA secure_delete = FAST; PRAGMA journal_size_limit = 1000000");
    } catch (const HResultError& error) {
      Fail(error.code, Format("%s in the state folder cannot be used: %s", file.filename().native(), error.text));
    }
    open = {file, IdentityOf(file), std::move(connection)};
  }
  return open.connection;
}

}  // namespace

path HostDatabaseFile(const HostConfiguration& host) { return host.StateFolder() / "host.sqlite"; }

path CacheDatabaseFile(const HostConfiguration& host) { return host.StateFolder() / "cache.sqlite"; }

SqliteConnection& OpenHostDatabase(const path& file) {
  thread_local OpenDatabase open;
  return Open(file, kHostTables, open);
}

SqliteConnection& OpenCacheDatabase(const path& file) {
  thread_local OpenDatabase open;
  return Open(file, kCacheTables, open);
}

const HostConfiguration& CurrentHost() {
  const HostConfiguration* host = RequestScope::Host();
  if (!host) Fail(E_UNEXPECTED, "This needs a service that runs in a host.");
  return *host;
}

String NewRandomId() { return ToLower(Replace(GuidText(NewGuid(), false), "-", "")); }

}  // namespace kelvo
