/*
 * Makes a table a 3D object class, and notes it only when something was made.
 */
#include "geodatabase/objects3d.h"

#include "plan/members.h"

namespace kelvo::plan {

void MakeObjects3D(Preparation& work, ITable* table, std::string_view place) {
  if (Check(place, [&] { return Make3DObjectClass(table); })) work.Note(Format("%s: 3D objects", table->Name()));
}

}  // namespace kelvo::plan
