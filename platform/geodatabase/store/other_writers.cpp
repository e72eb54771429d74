/*
 * Judges whether another program is still writing tables of this database, so that the store can
 * wait for it. The evidence is the age of the write-ahead log, the row count that GDAL notes, and
 * what repeated looks at a table's highest row id have shown. Those looks are shared by the whole
 * process, by file and dataset, behind one mutex. Time is measured only between calls, so a table
 * must be asked about again and again before it can count as still.
 */
#include "geodatabase/store/other_writers.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>

#include "base/files.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/store/store.h"

namespace kelvo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kStillness{1}, kLongestWait{60}, kLongestSilence{300};

// `first` is when the watch began, `since` when the schema or the highest row id last changed, and
// `last` the latest look. The -1 in `highest` makes the first look at the rows count as a change,
// even for an empty table.
struct Look {
  int64_t schema = 0, highest = -1, vain = -1;
  Clock::time_point first = Clock::now(), since = first, last = first;
};

class Looks {
 public:
  // Whoever holds it may read and change what was seen of the table.
  struct Locked {
    std::unique_lock<std::mutex> lock;
    Look& look;
  };

  // Never destroyed: a store may outlive the statics.
  static Looks& All() {
    static Looks& looks = *new Looks;
    return looks;
  }

  // What nobody has looked at for long is another case by now.
  Locked At(const String& file, int32_t dataset) {
    std::unique_lock lock(m_mutex);
    Look& look = m_byTable[{file, dataset}];
    const auto now = Clock::now();
    // A gap of more than 60 seconds starts the watch afresh and also forgets a vain attempt.
    if (now - look.last > kLongestWait) look = {};
    look.last = now;
    // The lock goes out with the look and is held until the result is destroyed. Calling Looks
    // again before that would block for ever, because the mutex is not recursive.
    return {std::move(lock), look};
  }

  void Forget(const String& file, int32_t dataset) {
    const std::lock_guard lock(m_mutex);
    m_byTable.erase({file, dataset});
  }

  void NoteMoved(const String& file, std::set<int32_t> datasets) {
    const std::lock_guard lock(m_mutex);
    m_moved[file] = {std::move(datasets), Clock::now()};
  }

  std::set<int32_t> FindMoved(const String& file) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_moved.find(file);
    const bool isRecent = found != m_moved.end() && Clock::now() - found->second.noted < kStillness;
    return isRecent ? found->second.datasets : std::set<int32_t>();
  }

 private:
  struct Moved {
    std::set<int32_t> datasets;
    Clock::time_point noted;
  };

  std::mutex m_mutex;
  std::map<std::pair<String, int32_t>, Look> m_byTable;
  std::map<String, Moved> m_moved;  // by file
};

Look LookAtRows(Store& store, const DatasetEntry& entry) {
  const int64_t schema = store.GetCatalogue()->schemaCookie;
  // The rows are asked before the lock is taken, so that a slow query does not hold up other
  // threads. A table without rows or without row ids counts as 0.
  int64_t highest = 0;
  // Not every table has row ids.
  Ignore(Guarded(
      [&] { highest = store.QueryInteger("SELECT max(rowid) FROM " + QuoteName(entry.tableName)).value_or(0); }));
  const Looks::Locked seen = Looks::All().At(store.Options().file, entry.id);
  // If the highest id is 500 at first, 800 after two seconds and 800 after three, `since` stays at
  // two seconds and the table has stood still for one.
  if (seen.look.schema != schema || seen.look.highest != highest) {
    seen.look.schema = schema;
    seen.look.highest = highest;
    seen.look.since = seen.look.last;
  }
  return seen.look;
}

}  // namespace

bool IsLogQuiet(const String& file, std::chrono::milliseconds time) {
  const path log = file + "-wal";
  std::error_code missing;
  const auto written = std::filesystem::last_write_time(log, missing);
  // Whoever opens a database makes an empty one.
  return missing || std::filesystem::file_size(log, missing) == 0 ||
         std::filesystem::file_time_type::clock::now() - written >= time;
}

bool IsMarkedAsUnfinished(Store& store, const DatasetEntry& entry) {
  // Newer releases of GDAL begin with 0, and write the number as late.
  constexpr std::string_view kFind =
      "SELECT ifnull(feature_count, 0) = 0 FROM gpkg_ogr_contents WHERE table_name = ? COLLATE NOCASE";
  // A missing count and a count of 0 both give 1. A table that GDAL has not listed gives nothing,
  // and so is not marked.
  if (!schema::HasTable(store.Connection(), "gpkg_ogr_contents") || store.QueryInteger(kFind, entry.tableName) != 1)
    return false;
  const Look seen = LookAtRows(store, entry);
  // GDAL never tells the number of a layer without rows.
  return seen.highest != 0 && seen.last - seen.since < kLongestSilence;
}

bool IsTableFinished(Store& store, const DatasetEntry& entry) {
  if (store.Options().alone) return true;
  // Comes before the log is asked: while GDAL is silent the log may be quiet although the layer is
  // not done.
  if (IsMarkedAsUnfinished(store, entry)) return false;
  if (IsLogQuiet(store.Options().file)) return true;
  const Look seen = LookAtRows(store, entry);
  // A table that grows at every look is never still, but passes once it has been watched for 60
  // seconds.
  return seen.last - seen.since >= kStillness || seen.last - seen.first >= kLongestWait;
}

bool HaveOthersFinished(Store& store, std::span<const DatasetEntry* const> remade) {
  const auto isMarked = [&](const DatasetEntry* entry) { return IsMarkedAsUnfinished(store, *entry); };
  const auto isFinished = [&](const DatasetEntry* entry) { return IsTableFinished(store, *entry); };
  // One marked table holds back the whole answer. After that a quiet log is enough, or a single
  // table at rest while the log is still written. With no tables given, only the log counts.
  if (std::ranges::any_of(remade, isMarked)) return false;
  return IsLogQuiet(store.Options().file) || std::ranges::any_of(remade, isFinished);
}

bool IsLongInMaking(const String& file, int32_t dataset) {
  // Asking is itself a look: it begins the watch if there is none, which gives false, and keeps a
  // running one from lapsing.
  const Looks::Locked seen = Looks::All().At(file, dataset);
  return seen.look.last - seen.look.first >= kLongestWait;
}

void NoteVainAttempt(const String& file, int32_t dataset, int64_t schema) {
  Looks::All().At(file, dataset).look.vain = schema;
}

bool WasTriedInVain(const String& file, int32_t dataset, int64_t schema) {
  // Once the schema has another number the attempt no longer counts, and it may be made again.
  return Looks::All().At(file, dataset).look.vain == schema;
}

void NoteMoved(const String& file, std::set<int32_t> datasets) { Looks::All().NoteMoved(file, std::move(datasets)); }

std::set<int32_t> FindMoved(const String& file) { return Looks::All().FindMoved(file); }

void ForgetMaking(const String& file, int32_t dataset) { Looks::All().Forget(file, dataset); }

}  // namespace kelvo
