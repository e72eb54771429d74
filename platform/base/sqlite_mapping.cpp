#include "base/sqlite_mapping.h"

#include <signal.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "com/error_info.h"

namespace kelvo {
namespace {

constexpr auto kRelaxed = std::memory_order_relaxed;

// Touching one page makes the kernel map all of its stretch, which costs as much as reading ten pages. So a stretch is
// read until that has cost about as much, or until a scan comes to it: an edit in a large file maps next to nothing.
class Stretches {
 public:
  void CountRead(sqlite3_int64 offset) {
    const auto stretch = static_cast<size_t>(offset / kBytes);
    if (stretch < m_reads.size() && m_reads[stretch] < kEnough) ++m_reads[stretch];
  }

  bool IsWorthMapping(sqlite3_int64 offset) {
    const auto stretch = static_cast<size_t>(offset / kBytes);
    if (stretch >= m_reads.size()) return true;
    if (stretch > 0 && m_reads[stretch - 1] == kEnough) m_reads[stretch] = kEnough;
    return m_reads[stretch] == kEnough;
  }

  void Forget() { m_reads.fill(0); }

 private:
  static constexpr sqlite3_int64 kBytes = 64 << 10, kLargestMapping = sqlite3_int64{2} << 30;
  static constexpr uint8_t kEnough = 8;

  std::array<uint8_t, kLargestMapping / kBytes> m_reads{};
};

// SQLite's own file copies even what it "reads" from the mapping. This is the same file once more, never mapped. It
// comes from SQLite's file system, which closes it only when no lock of the process would go with it.
class UnmappedFile {
 public:
  // Null when the name has come to mean another file.
  static std::unique_ptr<UnmappedFile> Open(const char* name, sqlite3_file* mapped) {
    sqlite3_vfs* system = sqlite3_vfs_find(nullptr);
    auto opened = std::make_unique<UnmappedFile>(system->szOsFile);
    int hasMoved = 1;
    if (system->xOpen(system, name, opened->Get(), SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_READONLY, nullptr) == SQLITE_OK) {
      mapped->pMethods->xFileControl(mapped, SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    }
    return hasMoved ? nullptr : std::move(opened);
  }

  explicit UnmappedFile(int size) : m_room(std::make_unique<std::byte[]>(size)) {}
  ~UnmappedFile() {
    if (Get()->pMethods) Get()->pMethods->xClose(Get());
  }

  sqlite3_file* Get() const { return reinterpret_cast<sqlite3_file*>(m_room.get()); }

 private:
  std::unique_ptr<std::byte[]> m_room;
};

// The addresses that one connection has read of its file. They are never freed, so that the signal's handler can walk
// them without a lock.
struct Mapping {
  std::atomic<uintptr_t> begin{0}, end{0};
  std::atomic<bool> isTaken{true}, hasLostPages{false};
  const sqlite3_io_methods* own = nullptr;
  sqlite3_io_methods guarded{};
  Mapping* next = nullptr;
  Stretches stretches;
  // The name is taken with the first page that is mapped, to open the other.
  const char* name = nullptr;
  std::unique_ptr<UnmappedFile> unmapped;
  // 0 while nothing is mapped.
  sqlite3_int64 fileSize = 0;
  // The offset of the page that SQLite was last told to read itself, though the file held it.
  sqlite3_int64 declined = -1;
};

std::atomic<Mapping*> g_mappings{nullptr};
struct sigaction g_formerAction;
uintptr_t g_pageSize = 0;
int g_ownFileSize = 0;
thread_local std::atomic<bool> t_hasReadLostPage{false};

void OnBusError(int, siginfo_t* info, void*) {
  const auto address = reinterpret_cast<uintptr_t>(info->si_addr);
  bool isOurs = false;
  for (Mapping* mapping = g_mappings; mapping && info->si_code == BUS_ADRERR; mapping = mapping->next) {
    if (address >= mapping->begin && address < mapping->end) isOurs = mapping->hasLostPages = true;
  }
  char* page = static_cast<char*>(info->si_addr) - address % g_pageSize;
  if (isOurs && mmap(page, g_pageSize, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED) {
    t_hasReadLostPage = true;
  } else {
    sigaction(SIGBUS, &g_formerAction, nullptr);
    raise(SIGBUS);
  }
}

void SetUp() {
  g_pageSize = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
  g_ownFileSize = sqlite3_vfs_find(nullptr)->szOsFile;
  struct sigaction action{};
  action.sa_sigaction = OnBusError;
  action.sa_flags = SA_SIGINFO;
  sigaction(SIGBUS, &action, &g_formerAction);
}

Mapping* TakeMapping() {
  for (Mapping* mapping = g_mappings; mapping; mapping = mapping->next) {
    if (!mapping->isTaken.exchange(true)) return mapping;
  }
  auto* mapping = new Mapping{.next = g_mappings};
  while (!g_mappings.compare_exchange_weak(mapping->next, mapping)) {
  }
  return mapping;
}

Mapping*& MappingOf(sqlite3_file* file) {
  return *reinterpret_cast<Mapping**>(reinterpret_cast<char*>(file) + g_ownFileSize);
}

// The search for a row hops about its page, and would wait for the memory at each hop in turn.
void Prefetch(const char* page, int size) {
  constexpr int kCacheLine = 64, kUsualPage = 4096, kToRead = 0, kOuterCache = 2;
  for (int at = 0; at < std::min(size, kUsualPage); at += kCacheLine)
    __builtin_prefetch(page + at, kToRead, kOuterCache);
}

// A null page makes SQLite read it from the file.
int Fetch(sqlite3_file* file, sqlite3_int64 offset, int size, void** page) {
  Mapping& mapping = *MappingOf(file);
  *page = nullptr;
  const int result = mapping.hasLostPages.load(kRelaxed) ? SQLITE_OK : mapping.own->xFetch(file, offset, size, page);
  if (!*page) return result;
  // SQLite maps the file anew, perhaps elsewhere, when it has grown.
  const uintptr_t begin = reinterpret_cast<uintptr_t>(*page) - offset, end = begin + offset + size;
  const bool hasMoved = begin != mapping.begin.load(kRelaxed);
  if (hasMoved) mapping.begin.store(begin, kRelaxed);
  if (hasMoved || end > mapping.end.load(kRelaxed)) mapping.end.store(end, kRelaxed);
  if (mapping.fileSize == 0) mapping.own->xFileSize(file, &mapping.fileSize);
  if (mapping.name) {
    Ignore(Guarded([&] {
      mapping.unmapped = UnmappedFile::Open(std::exchange(mapping.name, nullptr), file);
      return S_OK;
    }));
  }
  if (!mapping.unmapped || mapping.stretches.IsWorthMapping(offset)) {
    Prefetch(static_cast<const char*>(*page), size);
    return result;
  }
  mapping.declined = offset;
  return mapping.own->xUnfetch(file, offset, std::exchange(*page, nullptr));
}

// SQLite would take what is missing of a page for zeros.
int Read(sqlite3_file* file, void* bytes, int size, sqlite3_int64 offset) {
  Mapping& mapping = *MappingOf(file);
  const int result = mapping.own->xRead(mapping.unmapped ? mapping.unmapped->Get() : file, bytes, size, offset);
  mapping.stretches.CountRead(offset);
  if (std::exchange(mapping.declined, -1) != offset || result != SQLITE_IOERR_SHORT_READ) return result;
  t_hasReadLostPage = true;
  return SQLITE_IOERR_READ;
}

void ForgetPages(Mapping& mapping) {
  mapping.stretches.Forget();
  mapping.fileSize = 0;
  mapping.declined = -1;
}

// Without a page SQLite wants all unmapped, as it does after each commit of another connection. The mapping shows the
// file as it is, so that is of use only when the size has changed: else every edit would make all readers start cold.
int Unfetch(sqlite3_file* file, sqlite3_int64 offset, void* page) {
  constexpr int kShareReadUnmapped = 16;
  Mapping& mapping = *MappingOf(file);
  if (!page && mapping.fileSize > 0) {
    sqlite3_int64 size = 0;
    const bool isKnown = !mapping.hasLostPages && mapping.own->xFileSize(file, &size) == SQLITE_OK;
    if (isKnown && size >= mapping.fileSize && size - mapping.fileSize <= size / kShareReadUnmapped) return SQLITE_OK;
    ForgetPages(mapping);
  }
  return mapping.own->xUnfetch(file, offset, page);
}

int Close(sqlite3_file* file) {
  Mapping& mapping = *MappingOf(file);
  mapping.end = 0;
  mapping.begin = 0;
  mapping.hasLostPages = false;
  ForgetPages(mapping);
  mapping.unmapped.reset();
  file->pMethods = mapping.own;
  mapping.isTaken = false;
  return file->pMethods->xClose(file);
}

}  // namespace

void GuardMapping(sqlite3_file* file, const char* name) {
  constexpr int kVersionWithFetch = 3;
  if (file->pMethods->iVersion < kVersionWithFetch) return;
  static std::once_flag once;
  std::call_once(once, SetUp);
  Mapping& mapping = *(MappingOf(file) = TakeMapping());
  mapping.name = name;
  mapping.own = file->pMethods;
  mapping.guarded = *mapping.own;
  mapping.guarded.xFetch = Fetch;
  mapping.guarded.xUnfetch = Unfetch;
  mapping.guarded.xRead = Read;
  mapping.guarded.xClose = Close;
  file->pMethods = &mapping.guarded;
}

bool HasReadLostPage() noexcept { return t_hasReadLostPage.load(kRelaxed) && t_hasReadLostPage.exchange(false); }

}  // namespace kelvo
