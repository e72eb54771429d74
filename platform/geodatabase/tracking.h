#pragma once

#include <string_view>
#include <tuple>
#include <vector>

#include "base/time.h"
#include "com/date.h"
#include "sql/date_zone.h"
#include "xml/value_object.h"

// Who made and changed a row, and what others may do with it.
namespace kelvo {

class IRow;

// The names of the fields that tell who made a row and who changed it last; any of them may be empty. Inserts fill
// both pairs, updates the editor's only.
struct Tracking {
  bool enabled = false;
  String created, creator, edited, editor;
  String timeZone;  // of the time stamps, as is `reference`
  ComPtr<ITimeReference> reference;
  bool utc = true;  // else in the file's time zone

  friend bool operator==(const Tracking& a, const Tracking& b) {
    const auto parts = [](const Tracking& t) {
      return std::tie(t.enabled, t.created, t.creator, t.edited, t.editor, t.timeZone, t.utc);
    };
    return parts(a) == parts(b);
  }
};

// What users may do with the rows of other creators.
struct OwnershipAccess {
  bool enabled = false;
  bool othersMayDelete = true, othersMayUpdate = true, othersMayQuery = true;
};

template <>
struct ValueTraits<Tracking> {
  static constexpr Guid kIids[] = {"35BCA9A4-D278-4D33-9486-C64DF1B8E480"_guid,
                                   "46F008B1-7E87-49B9-A049-64B8916E2E42"_guid};
  static const ValueType kType;
};
using IEditorTrackingInfo = IValueObject<Tracking>;

template <>
struct ValueTraits<OwnershipAccess> {
  static constexpr Guid kIids[] = {"406812AD-189B-439D-A186-323E2B6E3CF5"_guid,
                                   "048354C8-3277-4B86-999B-42E467C3F36D"_guid};
  static const ValueType kType;
};
using IOwnershipAccess = IValueObject<OwnershipAccess>;

inline constexpr Guid kTrackingClass = "9E41C7D2-6B08-4F3A-A5D9-27C80E6F1B54"_guid;
inline constexpr Guid kOwnershipAccessClass = "4FFA97B6-ED84-4B38-A6E7-D06C3DD6D0B5"_guid;

// Whether `user` made the row, case ignored.
bool MayAccess(IRow* row, std::string_view user, int creatorField);

// How a class stores its dates where those of the file are in `zone`: its time stamps may be in UTC all the same.
DateZonePtr DatesIn(const DateZonePtr& zone, const Tracking& tracking);

bool IsAnonymous(std::string_view user);

}  // namespace kelvo
