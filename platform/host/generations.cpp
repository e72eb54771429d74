#include "host/generations.h"

#include "base/log.h"
#include "geodatabase/told.h"
#include "geodatabase/workspace.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/state/databases.h"

namespace kelvo {
namespace {

// What this host has told of one file.
class ToldOfFile {
 public:
  explicit ToldOfFile(IWorkspace* workspace) : m_workspace(workspace) {}

  // False outside of a host and, unless `make`, where neither that nor the file has noted anything.
  bool Open(bool make) {
    const HostConfiguration* host = RequestScope::Host();
    if (!host) return false;
    m_inFile = GetToldMoments(m_workspace);
    if (!make && m_inFile.empty() && !std::filesystem::exists(HostDatabaseFile(*host))) return false;
    // By the name that clients know it under: a link may lead to another file tomorrow.
    m_file = m_workspace->GetPath();
    m_state = &OpenHostDatabase(HostDatabaseFile(*host));
    return true;
  }

  // False where nothing is noted.
  bool OpenToTell() {
    bool isOpen = false;
    WarnIfFailed(Guarded([&] { isOpen = Open(true); }), "It is not noted what clients know");
    if (isOpen) NoticeBackup();
    return isOpen;
  }

  void NoticeBackup() {
    constexpr std::string_view kFind = "SELECT server FROM told WHERE file = ? AND moment > 0";
    if (const auto server = m_state->QueryValue<String>(kFind, m_file)) {
      m_server = *server;
      const Moment told = ToldBy(m_server);
      if (told <= m_inFile[m_server] || !NoteGap(m_workspace, m_server, told)) return;
      FormattingLogger(kLogDegraded, "Host", kHostWarningCode)
          .Log("%s knows less than its clients: a backup was put back. They are told so when they ask for changes.",
               m_file);
    } else if (!m_inFile.empty()) {
      NoticeArrival();
    }
  }

  bool HasTold(Moment generation) const {
    const auto own = m_inFile.find(m_server);
    return own != m_inFile.end() && own->second >= generation;
  }

  // First in the file, since a file that is behind is a backup.
  Moment Tell() {
    NeedServer();
    Moment now = 0;
    if (!TellMoment(m_workspace, m_server, &now)) return now;
    const HRESULT noted =
        Guarded([&] { m_state->Execute("UPDATE told SET moment = max(moment, ?) WHERE file = ?", now, m_file); });
    WarnIfFailed(noted, "It was not noted what clients know of " + m_file);
    return now;
  }

 private:
  void NeedServer() {
    if (!m_server.empty()) return;
    m_state->Execute("INSERT OR IGNORE INTO told VALUES(?, ?, 0)", m_file, NewRandomId());
    m_server = m_state->QueryValue<String>("SELECT server FROM told WHERE file = ?", m_file).value_or("");
  }

  Moment ToldBy(const String& server) const {
    return QueryNumber(*m_state, "SELECT moment FROM told WHERE server = ?", server);
  }

  // A file from another machine, or under a new name, may be a backup. What it has not told until now, it never will.
  void NoticeArrival() {
    NeedServer();
    Moment until = PresentMoment();
    // The clock may have run ahead.
    for (const auto& [server, moment] : m_inFile) until = std::max(until, ToldBy(server));
    NoteGap(m_workspace, m_server, until);
    Tell();
  }

  IWorkspace* const m_workspace;
  String m_file, m_server;  // and the name that stands for this host in it
  std::map<String, Moment> m_inFile;
  SqliteConnection* m_state = nullptr;
};

}  // namespace

Moment TellGeneration(IWorkspace* workspace) {
  ToldOfFile told(workspace);
  return told.OpenToTell() ? told.Tell() : workspace->GetMoment();
}

void NoteToldGeneration(IWorkspace* workspace, Moment generation) {
  ToldOfFile told(workspace);
  if (told.OpenToTell() && !told.HasTold(generation)) told.Tell();
}

void NoticeBackup(IWorkspace* workspace) {
  ToldOfFile told(workspace);
  if (told.Open(false)) told.NoticeBackup();
}

void NoticeOtherRows(IWorkspace* workspace, const std::map<int32_t, String>& shown) {
  const HostConfiguration* host = RequestScope::Host();
  if (!host) return;
  SqliteConnection& state = OpenHostDatabase(HostDatabaseFile(*host));
  const String service = ServiceName();
  bool isNew = false, showsOthers = false;
  for (const auto& [layer, rows] : shown) {
    const auto before =
        state.QueryValue<String>("SELECT rows FROM shown WHERE service = ? AND layer = ?", service, layer);
    isNew |= before != rows;
    showsOthers |= before && before != rows;
  }
  if (showsOthers && NoteOtherRows(workspace)) {
    FormattingLogger(kLogNotable, "Host", kHostInformationCode)
        .Log("%s shows other rows than at its last start. Who asks for changes is told to query anew.", service);
  }
  if (!isNew) return;
  SqliteTransaction change(state);
  for (const auto& [layer, rows] : shown) {
    state.Execute("INSERT OR REPLACE INTO shown VALUES(?, ?, ?)", service, layer, rows);
  }
  change.Commit();
}

}  // namespace kelvo
