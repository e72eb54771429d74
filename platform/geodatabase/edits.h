#pragma once

#include <memory>

#include "geodatabase/history.h"

// Which rows a request has edited, and why a row was refused.
namespace kelvo {

struct EditLog;
struct ICursor;

// The same rows in the same order.
struct EditedRows {
  ComPtr<ICursor> original, current;
};

// The rows of a table that a request edited in that way, by ascending object id: an insert has no original, a delete no
// current ones. Both are null when there are none, or the table has no history; a row that was inserted and deleted in
// between is in none of them.
EditedRows GetEditedRows(ITable& table, Change kind);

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
