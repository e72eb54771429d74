#pragma once

#include <gmock/gmock.h>

#include "base/caller.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "support/geodatabase.h"

namespace kelvo::test {

using Ids = std::vector<int64_t>;

inline Ids ListOf(const IdSet& ids) { return {ids.begin(), ids.end()}; }

// The caller until the end of the scope.
class As {
 public:
  explicit As(Caller caller) : m_before(CurrentCaller()) { SetCaller(std::move(caller)); }
  explicit As(const char* user) : As(Caller{.user = user}) {}
  ~As() { SetCaller(m_before); }

 private:
  Caller m_before;
};

inline const Caller kAdministrator{.user = "root", .isOwner = true};

inline Moment MomentOf(IWorkspace* workspace) {
  Moment moment = 0;
  Must(workspace->GetMoment(&moment));
  return moment;
}

inline ComPtr<ITable> TableAt(ITable* table, std::string_view version, Moment moment = -1) {
  ComPtr<ITable> opened;
  Must(OpenTableAt(table, version, moment, opened.Out()));
  return opened;
}

// One version with all that it answers.
struct Branch {
  explicit Branch(const ComPtr<IVersion>& found)
      : version(found), workspace(query<IWorkspace>(found)), sessions(query<IBranchSessions>(found)) {}

  static Branch Create(IWorkspace* parent, std::string_view name, VersionAccess access = VersionAccess::Public,
                       Moment at = -1) {
    ComPtr<IVersion> made;
    Must(query<IVersion>(parent)->CreateVersion(name, at, made.Out()));
    Must(made->SetAccess(static_cast<int32_t>(access)));
    return Branch(made);
  }

  static Branch Find(IWorkspace* workspace, std::string_view name) {
    ComPtr<IVersion> found;
    Must(query<IVersion>(workspace)->FindVersion(name, found.Out()));
    return Branch(found);
  }

  IVersion* operator->() const { return version; }

  ComPtr<ITable> Open(std::string_view name) const {
    ComPtr<ITable> table;
    Must(workspace->OpenTable(name, table.Out()));
    return table;
  }

  VersionInfo Info() const {
    VersionInfo info;
    Must(version->GetInfo(&info));
    return info;
  }

  SessionState State() const {
    SessionState state;
    Must(sessions->GetState(&state));
    return state;
  }

  // Whether there were conflicts.
  bool Reconcile(bool byColumn = true) const {
    bool conflicts = false;
    Must(version->Reconcile(kDefaultVersionName, false, byColumn, &conflicts));
    return conflicts;
  }

  // In a new session; gives its id.
  Guid StartEditing() const {
    const Guid session = NewGuid();
    Moment moment = 0;
    Must(sessions->Start(session));
    Must(sessions->StartSessionEditing(&moment));
    return session;
  }

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;
  ComPtr<IBranchSessions> sessions;
};

// What storing a new row with default values answers.
inline HRESULT TryInsert(ITable* table) {
  ComPtr<IRow> row;
  Must(table->CreateRow(row.Out()));
  return row->Store();
}

}  // namespace kelvo::test
