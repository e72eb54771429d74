#include "host/generations.h"

#include <algorithm>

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
    if (isOpen) NoticeBackup(false);
    return isOpen;
  }

  void NoticeBackup(bool isStart) {
    constexpr std::string_view kFind = "SELECT server FROM told WHERE file = ? AND moment > 0";
    m_server = m_state->QueryValue<String>(kFind, m_file).value_or("");
    if (m_server.empty() && m_inFile.empty()) return;
    const auto own = m_inFile.find(m_server);
    if (own == m_inFile.end()) return NoticeArrival();
    const Moment told = ToldBy(m_server);
    if (told > own->second && NoteGap(m_workspace, m_server, told)) {
      FormattingLogger(kLogDegraded, "Host", kHostWarningCode)
          .Log("%s knows less than its clients: a backup was put back. They are told so when they ask for changes.",
               m_file);
    } else if (isStart && std::ranges::any_of(m_inFile, [&](const auto& each) { return each.second > own->second; })) {
      // Unless another server has the same file open, it has been elsewhere.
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

  // A file from another machine, or under another name, may be a backup. What it has not told until now, it never will.
  void NoticeArrival() {
    NeedServer();
    Moment until = std::max(NowMoment(), ToldBy(m_server));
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

// Until files knew what is shown of them, the state folder did.
std::map<int32_t, String> ReadFormerNotes(const HostConfiguration& host, const String& service) {
  std::map<int32_t, String> shown;
  SqliteStatement notes(OpenHostDatabase(HostDatabaseFile(host)), "SELECT layer, rows FROM shown WHERE service = ?",
                        service);
  while (notes.Next()) shown.emplace(notes.Integer(0), notes.Text(1));
  return shown;
}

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
  if (told.Open(false)) told.NoticeBackup(true);
}

std::map<int32_t, Moment> NoteShownRows(IWorkspace* workspace, const std::map<int32_t, String>& shown) {
  const HostConfiguration* host = RequestScope::Host();
  if (!host) return {};
  const String service = ServiceName();
  std::map<int32_t, Moment> since = FindShown(workspace, service, shown);
  if (since.size() == shown.size()) return since;
  const HRESULT noted = Guarded([&] {
    if (!NoteShown(workspace, service, shown, ReadFormerNotes(*host, service))) return;
    FormattingLogger(kLogNotable, "Host", kHostInformationCode)
        .Log("%s has come to show other rows. Who asks for changes is told to query anew.", service);
  });
  WarnIfFailed(noted, "It is not noted what the map shows");
  return FindShown(workspace, service, shown);
}

}  // namespace kelvo
