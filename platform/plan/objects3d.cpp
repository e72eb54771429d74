#include "geodatabase/objects3d.h"

#include "plan/members.h"

namespace kelvo::plan {

void MakeObjects3D(Preparation& work, ITable* table, std::string_view place) {
  const HRESULT made = Make3DObjectClass(table);
  Check(place, made);
  if (made == S_OK) work.Note(Format("%s: 3D objects", table->Name()));
}

}  // namespace kelvo::plan
