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

  // S_FALSE outside of a host and, unless `make`, where that has never stored anything.
  HRESULT Open(bool make) {
    const HostConfiguration* host = RequestScope::Host();
    if (!host || (!make && !std::filesystem::exists(HostDatabaseFile(*host)))) return S_FALSE;
    String place;
    RETURN_IF_FAILED(m_workspace->GetPath(&place));
    m_file = std::filesystem::weakly_canonical(place).native();
    return OpenHostDatabase(HostDatabaseFile(*host), &m_state);
  }

  // S_FALSE where nothing is noted.
  HRESULT OpenToTell() {
    const HRESULT opened = Open(true);
    WarnIfFailed(opened, "It is not noted what clients know");
    return opened == S_OK ? NoticeBackup() : S_FALSE;
  }

  HRESULT NoticeBackup() {
    RETURN_IF_FAILED(GetToldMoments(m_workspace, &m_inFile));
    const HRESULT known =
        m_state->QueryValue("SELECT server FROM told WHERE file = ? AND moment > 0", &m_server, m_file);
    RETURN_IF_FAILED(known);
    if (known == S_OK) return Compare(m_server, m_inFile[m_server]);
    // One that has come from another place brings what was told of it there.
    for (const auto& [other, moment] : m_inFile) RETURN_IF_FAILED(Compare(other, moment));
    return S_OK;
  }

  bool HasTold(Moment generation) const {
    const auto own = m_inFile.find(m_server);
    return own != m_inFile.end() && own->second >= generation;
  }

  // First in the file, since a file that is behind is a backup.
  HRESULT Tell(Moment* now) {
    if (m_server.empty()) {
      RETURN_IF_FAILED(m_state->Execute("INSERT OR IGNORE INTO told VALUES(?, ?, 0)", m_file, NewRandomId()));
      RETURN_IF_FAILED(m_state->QueryValue("SELECT server FROM told WHERE file = ?", &m_server, m_file));
    }
    const HRESULT noted = TellMoment(m_workspace, m_server, now);
    if (noted != S_OK) return noted;
    WarnIfFailed(m_state->Execute("UPDATE told SET moment = max(moment, ?) WHERE file = ?", *now, m_file),
                 "It was not noted what clients know of " + m_file);
    return S_OK;
  }

 private:
  HRESULT Compare(const String& server, Moment inFile) {
    Moment told = 0;
    RETURN_IF_FAILED(m_state->QueryValue("SELECT moment FROM told WHERE server = ?", &told, server));
    if (told <= inFile) return S_OK;
    const HRESULT noted = NoteGap(m_workspace, server, told);
    if (noted != S_OK) return Failed(noted) ? noted : S_OK;
    FormattingLogger(kLogDegraded, "Host", kHostWarningCode)
        .Log("%s knows less than its clients: a backup was put back. They are told so when they ask for changes.",
             m_file);
    return S_OK;
  }

  IWorkspace* const m_workspace;
  String m_file, m_server;  // and the name that stands for this host in it
  std::map<String, Moment> m_inFile;
  SqliteConnection* m_state = nullptr;
};

}  // namespace

HRESULT TellGeneration(IWorkspace* workspace, Moment* now) {
  return Guarded([&] {
    ToldOfFile told(workspace);
    const HRESULT opened = told.OpenToTell();
    return opened == S_OK ? told.Tell(now) : Failed(opened) ? opened : workspace->GetMoment(now);
  });
}

HRESULT NoteToldGeneration(IWorkspace* workspace, Moment generation) {
  return Guarded([&] {
    ToldOfFile told(workspace);
    const HRESULT opened = told.OpenToTell();
    Moment now = 0;
    return opened != S_OK || told.HasTold(generation) ? opened : told.Tell(&now);
  });
}

HRESULT NoticeBackup(IWorkspace* workspace) {
  return Guarded([&] {
    ToldOfFile told(workspace);
    const HRESULT opened = told.Open(false);
    return opened == S_OK ? told.NoticeBackup() : opened;
  });
}

}  // namespace kelvo
