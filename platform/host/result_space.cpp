/*
 * Sees to it that results do not fill the disk. A ResultSpace is the current one of its thread
 * while it lives, and MayGoOn, asked during an operation, looks at the disk from time to time.
 * When room is short, MakeRoom deletes older results, first those of the same client.
 * ClaimResultSpace announces what will be written, and KeepResult notes whose a file is, which
 * decides the order of deletion.
 */
#include "host/result_space.h"

#include <sys/stat.h>

#include <algorithm>
#include <limits>
#include <vector>

#include "base/disk_room.h"
#include "base/log.h"
#include "base/process.h"
#include "com/error_info.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/state/databases.h"
#include "host/stores.h"

namespace kelvo {
namespace {

constexpr int64_t kLookMilliseconds = 100;
constexpr int64_t kSpaceLockMilliseconds = 10'000;

thread_local ResultSpace* t_space = nullptr;

struct ResultFile {
  path file;
  uint64_t size;
  Moment written;
  bool isOwn;
};

// Those that may go for this client, in the order in which they go.
std::vector<ResultFile> FindDispensable(const HostConfiguration& host, const String& client) {
  std::vector<ResultFile> files;
  SqliteConnection& database = OpenHostDatabase(HostDatabaseFile(host));
  // Files that are not this client's can go only after an hour; its own can go at any age.
  const Moment limit = NowMoment() - 60 * kMillisecondsPerMinute;
  std::error_code error;
  for (std::filesystem::recursive_directory_iterator entry(host.OutputFolder(""), error), end; entry != end;
       entry.increment(error)) {
    // Lasting addresses, and what other requests are writing.
    if (entry->path().filename() == kDurableFolder || entry->path().filename() == kWorkFolder) {
      // Without this the iterator would still descend into the folder that is being skipped.
      entry.disable_recursion_pending();
      continue;
    }
    struct stat facts{};
    // lstat does not follow links, so a link is no regular file and is passed over, as is a file
    // that has vanished meanwhile.
    if (lstat(entry->path().c_str(), &facts) != 0 || !S_ISREG(facts.st_mode)) continue;
    const bool isOwn = QueryNumber(database, "SELECT 1 FROM result_file WHERE path = ? AND client = ?",
                                   entry->path().native(), client) != 0;
    const Moment written = Moment{facts.st_mtim.tv_sec} * 1000 + facts.st_mtim.tv_nsec / 1'000'000;
    if (isOwn || written < limit) {
      // The size is that of the allocated blocks, which deleting frees, and not the length of the
      // file.
      files.push_back({entry->path(), static_cast<uint64_t>(facts.st_blocks) * 512, written, isOwn});
    }
  }
  // False sorts before true, so own files come first, and within each group the oldest.
  std::ranges::sort(files, {}, [](const ResultFile& file) { return std::pair(!file.isOwn, file.written); });
  return files;
}

// What the next result may need: who has made large ones makes another, and while it is finished it lies there twice.
uint64_t ExpectedSize(const std::vector<ResultFile>& files) {
  uint64_t largest = 0;
  for (const ResultFile& file : files) largest = std::max(largest, file.isOwn ? file.size : 0);
  return 2 * largest;
}

// False when there is not enough. Before a result is begun it looks ahead, once the disk is rather full.
bool MakeRoom(const HostConfiguration& host, const String& client, bool isBeginning, uint64_t wanted) {
  const path folder = host.OutputFolder("");
  if (!ShortageOf(folder, isBeginning ? 2 : 1, wanted)) return true;
  // Holders of the same lock clear up one after another. The shortage is measured again
  // afterwards, since the one before may have freed enough.
  NamedLock lock;
  lock.Take("results:" + folder.native(), kSpaceLockMilliseconds);
  const std::vector<ResultFile> files = FindDispensable(host, client);
  DiskShortage lacking = ShortageOf(folder, 1, wanted + (isBeginning ? ExpectedSize(files) : 0));
  size_t removed = 0;
  for (; removed < files.size() && lacking; ++removed) {
    std::error_code error;
    if (!std::filesystem::remove(files[removed].file, error)) continue;
    // The minimum keeps the unsigned number from wrapping: if 5 bytes are lacking and the file had
    // 8, then 0 remain.
    lacking.bytes -= std::min(lacking.bytes, files[removed].size);
    lacking.files -= std::min<uint64_t>(lacking.files, 1);
  }
  if (removed > 0) {
    FormattingLogger(kLogDegraded, "ResultSpace", kHostWarningCode)
        .Log("The disk is nearly full: %d result files went before their time.", removed);
  }
  // Measured afresh instead of trusting the tally, and without the expected size: missing room for
  // looking ahead does not stop the work by itself.
  return !ReachesLastTenth(folder, wanted);
}

}  // namespace

ResultSpace::ResultSpace(const HostConfiguration& host, IPropertySet* environment, WorkWatch* outer)
    : m_host(host),
      m_client(Property<String>(environment, kClientKey).value_or("")),
      m_outer(outer),
      m_outerSpace(std::exchange(t_space, this)) {}

// Spaces on one thread must end in the reverse order of their making, or t_space would point to
// one that is gone.
ResultSpace::~ResultSpace() { t_space = m_outerSpace; }

bool ResultSpace::MayGoOn(int64_t now) noexcept {
  if (now < m_nextLook) return true;
  // ClaimResultSpace sets 0, so a fresh claim is treated as a beginning and looked at without
  // delay.
  const bool isBeginning = m_nextLook == 0;
  // Looking may take a while, and asks again on its way.
  m_nextLook = std::numeric_limits<int64_t>::max();
  if (m_outer && !m_outer->MayGoOn(now)) return false;
  if (m_writes && !m_isUsedUp) {
    // The words of the running operation must stay as they are.
    std::optional<ErrorInfo> info = TakeErrorInfo();
    // The claim counts for one look only, as later looks see what was written on the disk itself.
    // If the look fails, m_isUsedUp stays false and the work goes on with a warning.
    WarnIfFailed(Guarded([&] { m_isUsedUp = !MakeRoom(m_host, m_client, isBeginning, std::exchange(m_claimed, 0)); }),
                 "The room for results is unknown");
    if (info) SetErrorInfo(std::move(*info));
  }
  // The clock is read again, since looking may have taken longer than the interval.
  m_nextLook = MonotonicMilliseconds() + kLookMilliseconds;
  return !m_isUsedUp;
}

void ClaimResultSpace(uint64_t bytes) {
  if (!t_space) return;
  t_space->m_writes = true;
  t_space->m_claimed = bytes;
  t_space->m_nextLook = 0;
  CheckDeadline();
}

void KeepResult(std::string_view file) {
  // Without a client there is no owner to note, and the file then goes by its age alone.
  if (!t_space || t_space->m_client.empty()) return;
  const HRESULT noted = Guarded([&] {
    OpenHostDatabase(HostDatabaseFile(t_space->m_host))
        .Execute("INSERT OR REPLACE INTO result_file VALUES(?, ?, ?)",
                 std::filesystem::weakly_canonical(PathOf(file)).native(), t_space->m_client, NowMoment());
  });
  // A failure here does not spoil the result; the file merely counts as someone else's when room
  // is made.
  WarnIfFailed(noted, "The owner of a result was not noted");
}

}  // namespace kelvo
