#pragma once

#include <string_view>

#include "base/time.h"
#include "com/date.h"
#include "com/unknown.h"

namespace kelvo {

struct IRow;
struct ITable;

// The names of the fields that tell who made a row and who changed it last; any of them may be empty. Inserts fill
// both pairs, updates the editor's only.
struct Tracking {
  bool enabled = false;
  String created, creator, edited, editor;
  String timeZone;  // of the time stamps, as is `reference`
  ComPtr<ITimeReference> reference;
  bool utc = true;  // else in the file's time zone
};

// What users may do with the rows of other creators.
struct OwnershipAccess {
  bool enabled = false;
  bool othersMayDelete = true, othersMayUpdate = true, othersMayQuery = true;
};

// Whether `user` made the row, case ignored. `allowed` starts false and stays so on a failure.
HRESULT MayAccess(IRow* row, std::string_view user, int creatorField, bool* allowed);

bool IsAnonymous(std::string_view user);

// Now, as the class keeps its time stamps.
HRESULT TrackingTime(ITable* table, Date* date);

}  // namespace kelvo
