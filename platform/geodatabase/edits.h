#pragma once

#include <memory>

#include "com/unknown.h"

// Which rows a request has edited, and why a row was refused.
namespace kelvo {

struct EditLog;
struct ICursor;
struct IWorkspace;

// The same rows in the same order.
struct EditedRows {
  ComPtr<ICursor> original, current;
};

// The rows of one dataset that a request edited, by ascending object id. Null when there are none; a row that was
// inserted and deleted in between is in none of them.
struct IEditedDataset : IUnknown {
  static constexpr Guid kIids[] = {"B4E0C1D7-6A52-4F38-9C41-7D2E85A3F016"_guid};

  virtual ComPtr<ICursor> GetInserted() = 0;
  virtual EditedRows GetUpdated() = 0;
  // As they were.
  virtual ComPtr<ICursor> GetDeleted() = 0;
};

// Marks where the edited rows begin: IVersion::GetEditedDatasets answers from Start until the tracker is destroyed,
// before and after the save alike. Other connections' edits never enter.
class EditTracker {
 public:
  explicit EditTracker(IWorkspace* version);
  EditTracker(const EditTracker&) = delete;
  EditTracker& operator=(const EditTracker&) = delete;
  ~EditTracker();

  void Start();

 private:
  ComPtr<IWorkspace> m_version;
  std::shared_ptr<EditLog> m_log;
};

// Why an edit failed. Clients see the number in the low bits of the code.
enum class EditErrorKind : int32_t {
  Unreadable = 0,
  RolledBack = 4,
  AttachmentParentNotAccessible = 8,
  AttachmentNotAdded = 9,
  AttachmentNotUpdated = 10,
  AttachmentNotDeleted = 11,
  NotFound = 12,
  NotFoundOrNotOwned = 13,
  NotAdded = 16,
  NotDeleted = 17,
  NotUpdated = 18,
  GlobalIdMissing = 19,
  GlobalIdEmpty = 20,
  ObjectIdMissing = 26,
  UploadNotAvailable = 28,
  ParentGlobalIdMissing = 29,
  NotWritten = 30,
  NoAttributes = 31,
  InvalidAssociationType = 32,
  AttributesUnreadable = 33,
  ConnectivityNotAdded = 34,
  ContainmentNotAdded = 35,
  AttachmentAssociationNotAdded = 36,
  SubnetworkSourceNotAdded = 37,
  AssociationNotDeleted = 38,
  SubnetworkSourceNotDeleted = 39,
  AssociationNotUpdated = 40,
  NoObjects3D = 48,
  Object3DNotStored = 49,
  AssetNameMissing = 50,
  AssetHashMissing = 51,
  AssetMissing = 52,
  NoMainAsset = 54,
  SecondMainAsset = 55,
  NotConverted = 57,
  AssetNotFetched = 58,
  AssetDataMissing = 59,
  AssetNoObject = 60,
  AssetTypeMissing = 61,
  AttachmentMissing = 62,
  AttachmentNotAccessible = 63,
  NotAccessible = 64,
};

// Code and text of one refused edit.
struct EditError {
  int32_t code = 0;
  String text;
};

EditError ErrorOf(EditErrorKind kind);

}  // namespace kelvo
