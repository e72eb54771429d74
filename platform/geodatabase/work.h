#pragma once

#include "com/unknown.h"

namespace kelvo {

class IWorkspace;

// All of an edit or nothing; one for all versions of a store. Outside of it every row change commits by itself.
// Asked of a workspace: files that may not be written and past moments do not answer it.
struct IUnitOfWork : IUnknown {
  static constexpr Guid kIids[] = {"995D5C92-15C6-11D2-89ED-006097AFF44E"_guid,
                                   "861573B8-DE0E-465A-90A9-1E5ABD99A8B5"_guid};

  // Takes the write lock (E_DATA_LOCKED after 30 s) and asks whether the caller may write this version. E_UNEXPECTED
  // when a unit is open already.
  virtual void Start() = 0;
  // However it ends, nothing stays open or locked: a failed save is undone. Only a save can fail.
  virtual void Stop(bool save) = 0;

  // An undoable stretch with a moment of its own. E_NOT_EDITING without a unit.
  virtual void StartOperation() = 0;
  virtual void StopOperation() = 0;
  virtual void AbortOperation() = 0;

  virtual bool IsOpen() noexcept = 0;
};

// Undoes the unit of work that it started on every way out but Commit, and keeps the error information while it does.
class EditGuard {
 public:
  explicit EditGuard(IWorkspace* workspace);
  EditGuard(const EditGuard&) = delete;
  EditGuard& operator=(const EditGuard&) = delete;
  ~EditGuard();

  // E_NO_PERMISSION for a workspace that cannot be edited.
  void Start();
  void Commit();

 private:
  ComPtr<IUnitOfWork> m_work;
  bool m_started = false;
};

}  // namespace kelvo
