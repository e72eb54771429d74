/*
 * Registers a copy of SQLite's own file system whose Open treats files by kind. A statement
 * journal gets a memory buffer in front of its real file, and a nameless file opened while a
 * SortingLimit is set gets a counter of the bytes written. Both wrappers share one allocation with
 * the real sqlite3_file and hand on the calls they do not treat themselves. Main databases go to
 * GuardMapping, and the rest keeps SQLite's own methods.
 */
#include "base/sqlite_file_system.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "base/disk_room.h"
#include "base/sqlite_mapping.h"

namespace kelvo {
namespace {

// Must not be smaller than one write: Write copies all of it in right after a flush, without
// checking the room again.
constexpr sqlite3_int64 kBufferBytes = 1 << 20;
// SQLite's own files take less than 128 KB at once.
constexpr sqlite3_int64 kLargestWrite = 64 << 10;
// How much is sorted between two looks at the disk.
constexpr sqlite3_int64 kLookInterval = 1 << 20;

sqlite3_vfs* OwnFileSystem() {
  static sqlite3_vfs* const own = sqlite3_vfs_find(nullptr);
  return own;
}

// The real file lies behind it, in the room that SQLite gives for both.
struct Journal : sqlite3_file {
  sqlite3_file* File() { return reinterpret_cast<sqlite3_file*>(this + 1); }

  // After a failure the bytes stay, so that nobody reads what the file held before them.
  int Flush() {
    for (sqlite3_int64 done = 0; done < size; done += kLargestWrite) {
      const int piece = static_cast<int>(std::min(size - done, kLargestWrite));
      if (const int result = File()->pMethods->xWrite(File(), &buffer[done], piece, start + done)) return result;
    }
    // `start` may stay: the next write either lands there or moves it.
    size = 0;
    return SQLITE_OK;
  }

  std::unique_ptr<char[]> buffer{new (std::nothrow) char[kBufferBytes]};
  // The stretch of the file that the buffer stands for.
  sqlite3_int64 start = 0, size = 0;
};

// `count` is at most a page.
int Write(sqlite3_file* file, const void* bytes, int count, sqlite3_int64 offset) {
  Journal& journal = *static_cast<Journal*>(file);
  // The buffer holds one stretch without gaps. With start 0 and size 1000, a write at 1000 extends
  // it and one at 500 overwrites, but one at 1001 would leave a byte that nobody wrote. So the
  // stretch is flushed and a new one begins at 1001.
  if (offset < journal.start || offset > journal.start + journal.size ||
      offset + count > journal.start + kBufferBytes) {
    if (const int result = journal.Flush()) return result;
    journal.start = offset;
  }
  std::memcpy(&journal.buffer[offset - journal.start], bytes, count);
  // Overwriting the middle of the stretch must not shorten it.
  journal.size = std::max(journal.size, offset - journal.start + count);
  return SQLITE_OK;
}

int CloseJournal(sqlite3_file* file) {
  auto* journal = static_cast<Journal*>(file);
  // Bytes still in the buffer are dropped unwritten, as a statement journal is of no use once
  // closed.
  const int result = journal->File()->pMethods->xClose(journal->File());
  // SQLite frees the room without running destructors, so the buffer has to go here.
  std::destroy_at(&journal->buffer);
  return result;
}

// What SQLite sorts, or keeps for one statement. The real file lies behind it here too.
struct SortingFile : sqlite3_file {
  sqlite3_file* File() { return reinterpret_cast<sqlite3_file*>(this + 1); }

  sqlite3_int64 writtenSinceLook = 0;
};

int WriteWithinLimit(sqlite3_file* file, const void* bytes, int count, sqlite3_int64 offset) {
  SortingFile& sorting = *static_cast<SortingFile*>(file);
  // With writes of 64 KB the sixteenth reaches 1 MB and asks the limit. If that strikes, the write
  // is refused and the statement fails; the count starts again either way.
  if ((sorting.writtenSinceLook += count) >= kLookInterval) {
    sorting.writtenSinceLook = 0;
    if (SortingLimit::Strikes()) return SQLITE_FULL;
  }
  return sorting.File()->pMethods->xWrite(sorting.File(), bytes, count, offset);
}

// The arguments are deduced from the field that the function is assigned to, so one template fits
// every signature.
template <class Kind, auto kMethod, class... Arguments>
int PassOn(sqlite3_file* file, Arguments... arguments) {
  sqlite3_file* real = static_cast<Kind*>(file)->File();
  return (real->pMethods->*kMethod)(real, arguments...);
}

// The file must have the buffered bytes before it is read, cut, synced or measured. If they cannot
// be written, the caller gets that error and the call itself is not made.
template <auto kMethod, class... Arguments>
int FlushAndPassOn(sqlite3_file* file, Arguments... arguments) {
  const int flushed = static_cast<Journal*>(file)->Flush();
  return flushed == SQLITE_OK ? PassOn<Journal, kMethod>(file, arguments...) : flushed;
}

template <class Kind>
constexpr sqlite3_io_methods PassAllOn() {
  // Version 1 keeps SQLite from calling the shared-memory and mapping methods, which stay null
  // here.
  return {
      .iVersion = 1,
      .xClose = PassOn<Kind, &sqlite3_io_methods::xClose>,
      .xRead = PassOn<Kind, &sqlite3_io_methods::xRead>,
      .xWrite = PassOn<Kind, &sqlite3_io_methods::xWrite>,
      .xTruncate = PassOn<Kind, &sqlite3_io_methods::xTruncate>,
      .xSync = PassOn<Kind, &sqlite3_io_methods::xSync>,
      .xFileSize = PassOn<Kind, &sqlite3_io_methods::xFileSize>,
      .xLock = PassOn<Kind, &sqlite3_io_methods::xLock>,
      .xUnlock = PassOn<Kind, &sqlite3_io_methods::xUnlock>,
      .xCheckReservedLock = PassOn<Kind, &sqlite3_io_methods::xCheckReservedLock>,
      .xFileControl = PassOn<Kind, &sqlite3_io_methods::xFileControl>,
      .xSectorSize = PassOn<Kind, &sqlite3_io_methods::xSectorSize>,
      .xDeviceCharacteristics = PassOn<Kind, &sqlite3_io_methods::xDeviceCharacteristics>,
  };
}

constexpr sqlite3_io_methods kJournalMethods = [] {
  sqlite3_io_methods methods = PassAllOn<Journal>();
  methods.xClose = CloseJournal;
  methods.xRead = FlushAndPassOn<&sqlite3_io_methods::xRead>;
  methods.xWrite = Write;
  methods.xTruncate = FlushAndPassOn<&sqlite3_io_methods::xTruncate>;
  methods.xSync = FlushAndPassOn<&sqlite3_io_methods::xSync>;
  methods.xFileSize = FlushAndPassOn<&sqlite3_io_methods::xFileSize>;
  return methods;
}();

constexpr sqlite3_io_methods kSortingMethods = [] {
  sqlite3_io_methods methods = PassAllOn<SortingFile>();
  methods.xWrite = WriteWithinLimit;
  return methods;
}();

int OpenSortingFile(sqlite3_vfs* own, sqlite3_file* file, int flags, int* givenFlags) {
  auto* sorting = new (file) SortingFile();
  const int result = own->xOpen(own, nullptr, sorting->File(), flags, givenFlags);
  if (result == SQLITE_OK) sorting->pMethods = &kSortingMethods;
  return result;
}

int Open(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* givenFlags) {
  sqlite3_vfs* own = OwnFileSystem();
  if (!(flags & SQLITE_OPEN_SUBJOURNAL)) {
    // The limit is looked for only at this moment: a file opened before one is set is not counted.
    if (!name && SortingLimit::IsSet()) return OpenSortingFile(own, file, flags, givenFlags);
    const int opened = own->xOpen(own, name, file, flags, givenFlags);
    // The guard replaces the methods that xOpen has just set, so it has to come second.
    if (opened == SQLITE_OK && (flags & SQLITE_OPEN_MAIN_DB)) GuardMapping(file, name);
    return opened;
  }
  auto* journal = new (file) Journal();
  const int result = journal->buffer ? own->xOpen(own, name, journal->File(), flags, givenFlags) : SQLITE_NOMEM;
  if (result == SQLITE_OK) {
    journal->pMethods = &kJournalMethods;
  } else {
    // pMethods is still null, so SQLite will not call xClose, which would otherwise free the
    // buffer.
    journal->buffer.reset();
  }
  return result;
}

}  // namespace

const char* SqliteFileSystem() {
  // Runs once, even if several threads ask at the same time. The copy is static because SQLite
  // keeps a pointer to it.
  static const char* const name = [] {
    static sqlite3_vfs system = *OwnFileSystem();
    system.zName = "kelvo";
    // Journal is the larger wrapper, so this also covers a SortingFile, and the pointer that
    // GuardMapping puts behind the file.
    system.szOsFile += sizeof(Journal);
    system.xOpen = Open;
    // Not as the default: sqlite3_vfs_find(nullptr) must go on giving SQLite's own, which the
    // guard for mappings looks up too.
    sqlite3_vfs_register(&system, false);
    return system.zName;
  }();
  return name;
}

}  // namespace kelvo
