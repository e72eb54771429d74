#pragma once

#include <sys/types.h>

#include <atomic>
#include <optional>
#include <utility>

#include "com/hresult.h"

// SQLite finds the log of a database by the file's name. When another file is moved to that name, a backup for one, the
// old log would be taken for its own, and ruin it. So this process knows whose logs it has open, and removes them as
// soon as their name belongs to another file. The old connections keep theirs open, without a name.
namespace kelvo {

// Which file a name leads to, if any.
using FileIdentity = std::optional<std::pair<dev_t, ino_t>>;
FileIdentity IdentityOf(const String& file);

// The database that one connection has open in WAL mode, for as long as this lives.
class ServedFile {
 public:
  // Before a database is opened. Refuses one that has lost its log while it is still open, or that came back so.
  static void ClearName(const String& file);

  // When the connection has read from the file, so that its log is there.
  explicit ServedFile(String file);
  ServedFile(const ServedFile&) = delete;
  ServedFile& operator=(const ServedFile&) = delete;
  ~ServedFile();

  // Whether the name leads to another file by now, or to none. In the first case the log has gone afterwards.
  bool IsDisplaced();
  // Somebody may have deleted the log or its index. This connection goes on with them, and others would begin new ones:
  // each would undo what the other has saved.
  void LookForLog();
  // Fails when the last look has missed them. Costs nothing, so that every request can ask.
  void CheckLog() const;

 private:
  void RemoveLog();

  const String m_file;
  const FileIdentity m_database, m_log, m_logIndex;
  std::atomic<bool> m_hasLostLog{false}, m_isLogDeleted{false};
};

// Looks at all served files of the process, also those whose threads have nothing to do.
void LookAtServedFiles();

}  // namespace kelvo
