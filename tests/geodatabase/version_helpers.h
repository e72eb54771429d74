/*
 * Helpers that the version tests share. One object swaps the current caller for a scope, and
 * another holds a version together with its workspace and session interfaces, so that a test can
 * open tables, reconcile and edit through one value. Failures of the calls in here pass through to
 * the test, except in the insert helper, which turns them into a result code.
 */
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
  // The former caller is saved before the body sets the new one. Nested scopes end in reverse
  // order, so each puts back the caller it found.
  explicit As(Caller caller) : m_before(CurrentCaller()) { SetCaller(std::move(caller)); }
  explicit As(const char* user) : As(Caller{.user = user}) {}
  ~As() { SetCaller(m_before); }

 private:
  Caller m_before;
};

inline const Caller kAdministrator{.user = "root", .isOwner = true};

inline ComPtr<ITable> TableAt(ITable* table, std::string_view version, Moment moment = -1) {
  return OpenTableAt(table, version, moment);
}

// One version with all that it answers.
struct Branch {
  explicit Branch(const ComPtr<IVersion>& found)
      : version(found), workspace(query<IWorkspace>(found)), sessions(query<IBranchSessions>(found)) {}

  static Branch Create(IWorkspace* parent, std::string_view name, VersionAccess access = VersionAccess::Public,
                       Moment at = -1) {
    const ComPtr<IVersion> made = query<IVersion>(parent)->CreateVersion({name, at});
    made->SetAccess(static_cast<int32_t>(access));
    return Branch(made);
  }

  static Branch Find(IWorkspace* workspace, std::string_view name) {
    const ComPtr<IVersion> found = query<IVersion>(workspace)->FindVersion(name);
    return Branch(found);
  }

  IVersion* operator->() const { return version; }

  ComPtr<ITable> Open(std::string_view name) const { return workspace->OpenTable(name); }

  VersionInfo Info() const { return version->GetInfo(); }

  SessionState State() const { return sessions->GetState(); }

  // Whether there were conflicts.
  bool Reconcile(bool byColumn = true) const { return version->Reconcile(kDefaultVersionName, false, byColumn); }

  // In a new session; gives its id.
  Guid StartEditing() const {
    // Start comes first and does not need the write lock; StartSessionEditing asks for it and
    // fails while another session holds it. The id lets another connection resume the session.
    const Guid session = NewGuid();
    sessions->Start(session);
    sessions->StartSessionEditing();
    return session;
  }

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;
  ComPtr<IBranchSessions> sessions;
};

// What storing a new row with default values answers.
inline HRESULT TryInsert(ITable* table) {
  // Creating and storing are both inside the guard, so a refusal at either step becomes the
  // answer.
  return Guarded([&] { table->CreateRow()->Store(); });
}

}  // namespace kelvo::test
