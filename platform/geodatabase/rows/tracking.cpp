#include "geodatabase/tracking.h"

#include "base/text.h"
#include "geodatabase/table.h"

namespace kelvo {

bool MayAccess(IRow* row, std::string_view user, int creatorField) {
  const Variant creator = row->GetValue(creatorField);
  // As in the condition of OwnedBy, a row without creator is nobody's.
  return creator.IsText() && EqualNoCase(creator.Text(), user);
}

DateZonePtr DatesIn(const DateZonePtr& zone, const Tracking& tracking) {
  std::vector<String> utcFields = {tracking.created, tracking.edited};
  std::erase(utcFields, "");
  return tracking.utc ? DateZone::But(zone, std::move(utcFields)) : zone;
}

bool IsAnonymous(std::string_view user) { return user.empty() || EqualNoCase(user, "anonymous"); }

}  // namespace kelvo
