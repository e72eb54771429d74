/*
 * Keeps a register of the databases open in this process and compares the device and inode noted
 * for each at its construction with what the names lead to now. A ServedFile enters itself when
 * constructed and leaves when destroyed, under the register's mutex. A successor under the name
 * sets m_hasLostLog, a log that is gone or exchanged sets m_isLogDeleted. Neither flag is cleared
 * again, so it holds for the rest of the object's life.
 */
#include "base/served_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <mutex>
#include <vector>

#include "base/log.h"

namespace kelvo {
namespace {

constexpr char kLogSuffix[] = "-wal", kLogIndexSuffix[] = "-shm";

struct Register {
  // Recursive, since looking at all files looks at each.
  std::recursive_mutex mutex;
  std::vector<ServedFile*> files;
};

// Never destroyed: a connection may outlive the statics.
Register& AllFiles() {
  static Register& all = *new Register;
  return all;
}

}  // namespace

void ServedFile::ClearName(const String& file) {
  const FileIdentity present = IdentityOf(file);
  const std::lock_guard lock(AllFiles().mutex);
  for (ServedFile* served : AllFiles().files) {
    // SQLite would join the old index, which it knows by the file, to a new log.
    if (served->m_hasLostLog && served->m_database == present) {
      Fail(E_DATABASE, "The geodatabase was replaced and brought back while it was in use. Restart the server.");
    }
    // The check above goes by identity, whatever the name; from here on only connections opened
    // under this name matter.
    if (served->m_file != file) continue;
    served->IsDisplaced();
    served->LookForLog();
    // Throws what LookForLog has just noted, so it has to come after it.
    served->CheckLog();
  }
}

ServedFile::ServedFile(String file)
    : m_file(std::move(file)),
      m_database(IdentityOf(m_file)),
      m_log(IdentityOf(m_file + kLogSuffix)),
      m_logIndex(IdentityOf(m_file + kLogIndexSuffix)) {
  const std::lock_guard lock(AllFiles().mutex);
  AllFiles().files.push_back(this);
}

ServedFile::~ServedFile() {
  const std::lock_guard lock(AllFiles().mutex);
  std::erase(AllFiles().files, this);
}

bool ServedFile::IsDisplaced() {
  // Holds even if the old file comes back, because its log no longer has a name.
  if (m_hasLostLog) return true;
  const FileIdentity present = IdentityOf(m_file);
  // Without a successor the log harms nobody, and the file may come back.
  if (present && present != m_database) RemoveLog();
  return present != m_database;
}

void ServedFile::LookForLog() {
  // Once the name leads elsewhere, what lies beside it says nothing about this database's log.
  if (m_isLogDeleted || m_hasLostLog || IdentityOf(m_file) != m_database) return;
  const auto isStill = [&](const char* suffix, const FileIdentity& known) {
    // A file that was not there at construction cannot be missed.
    return !known || IdentityOf(m_file + suffix) == known;
  };
  if (isStill(kLogSuffix, m_log) && isStill(kLogIndexSuffix, m_logIndex)) return;
  const std::lock_guard lock(AllFiles().mutex);
  for (ServedFile* served : AllFiles().files) {
    // All connections to one database share its log, so the loss found by one is marked on each.
    if (served->m_database == m_database) served->m_isLogDeleted = true;
  }
}

void ServedFile::CheckLog() const {
  if (!m_isLogDeleted) return;
  Fail(E_DATABASE, Format("The log of %s (-wal, -shm) was deleted while it was in use. Restart the server.", m_file));
}

FileIdentity IdentityOf(const String& file) {
  // A failure of stat for whatever reason counts as no file.
  struct stat facts{};
  return stat(file.c_str(), &facts) == 0 ? FileIdentity({facts.st_dev, facts.st_ino}) : std::nullopt;
}

// The new file may have a log of its own already.
void ServedFile::RemoveLog() {
  const std::lock_guard lock(AllFiles().mutex);
  // Unlinks only while the name still leads to the log noted at construction.
  if (m_log && IdentityOf(m_file + kLogSuffix) == m_log && unlink((m_file + kLogSuffix).c_str()) == 0) {
    FormattingLogger(kLogDegraded, "ServedFile", E_DATABASE)
        .Log("%s was replaced while it was in use. The log of the old file is removed.", m_file);
  }
  if (m_logIndex && IdentityOf(m_file + kLogIndexSuffix) == m_logIndex) unlink((m_file + kLogIndexSuffix).c_str());
  m_hasLostLog = true;
}

void LookAtServedFiles() {
  const std::lock_guard lock(AllFiles().mutex);
  for (ServedFile* served : AllFiles().files) {
    served->IsDisplaced();
    served->LookForLog();
  }
}

}  // namespace kelvo
