#include "geodatabase/tracking.h"

#include "base/text.h"
#include "geodatabase/table.h"
#include "geodatabase/workspace.h"

namespace kelvo {

HRESULT MayAccess(IRow* row, std::string_view user, int creatorField, bool* allowed) {
  if (!allowed) return E_POINTER;
  *allowed = false;
  if (!row) return E_POINTER;
  Variant creator;
  RETURN_IF_FAILED(row->GetValue(creatorField, &creator));
  // As in the condition of OwnedBy, a row without creator is nobody's.
  *allowed = creator.IsText() && EqualNoCase(creator.Text(), user);
  return S_OK;
}

std::vector<String> UtcFields(const Tracking& tracking) {
  return tracking.utc ? std::vector<String>{tracking.created, tracking.edited} : std::vector<String>();
}

bool IsAnonymous(std::string_view user) { return user.empty() || EqualNoCase(user, "anonymous"); }

}  // namespace kelvo
