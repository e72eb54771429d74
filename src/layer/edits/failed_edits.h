#pragma once

#include <string_view>

#include "module/edit_result.h"

// The result of an edit that failed, by its kind.
namespace orvane {

// Why an edit failed: the kinds of GetEditError.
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

EditError ErrorOf(EditErrorKind kind);

// With `cause` as its extended code. What the database itself said is for the log alone.
EditResult FailedEdit(EditErrorKind kind, HRESULT cause, int64_t objectId = -1, String globalId = {});
// Right after a store that failed: where a rule, a domain or a key refused the row, its words are the description.
EditResult FailedStore(EditErrorKind kind, HRESULT cause, int64_t objectId, String globalId);
// For a text that should have been a global id.
EditResult InvalidGlobalId(std::string_view text);

// Every success becomes a failure of that kind; its ids stay.
void MarkUndone(EditResults* results, EditErrorKind kind = EditErrorKind::RolledBack);

}  // namespace orvane
