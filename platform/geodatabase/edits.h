#pragma once

#include <memory>

#include "com/unknown.h"

// Which rows a request has edited, and why a row was refused.
namespace kelvo {

struct EditLog;
struct ICursor;
struct IWorkspace;

// The rows of one dataset that a request edited, by ascending object id. S_FALSE and null when there are none; a row
// that was inserted and deleted in between is in none of them.
struct IEditedDataset : IUnknown {
  static constexpr Guid kIids[] = {"B4E0C1D7-6A52-4F38-9C41-7D2E85A3F016"_guid};

  virtual HRESULT GetInserted(ICursor** rows) noexcept = 0;
  // The same rows in the same order.
  virtual HRESULT GetUpdated(ICursor** original, ICursor** current) noexcept = 0;
  // As they were.
  virtual HRESULT GetDeleted(ICursor** rows) noexcept = 0;
};

// Marks where the edited rows begin: IVersion::GetEditedDatasets answers from Start until the tracker is destroyed,
// before and after the save alike. Other connections' edits never enter.
class EditTracker {
 public:
  explicit EditTracker(IWorkspace* version);
  EditTracker(const EditTracker&) = delete;
  EditTracker& operator=(const EditTracker&) = delete;
  ~EditTracker();

  HRESULT Start();

 private:
  ComPtr<IWorkspace> m_version;
  std::shared_ptr<EditLog> m_log;
};

// Code and text of one refused edit.
struct EditError {
  int32_t code = 0;
  String text;
};

// An unknown kind gives kind 0. Kind 27 is success: code 0.
EditError GetEditError(int32_t kind);

}  // namespace kelvo
