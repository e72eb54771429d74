#include "geodatabase/templates.h"
#include "plan/members.h"

namespace kelvo::plan {

void MakeSharedTemplates(Preparation& work, EntryReader& document) {
  constexpr char kKey[] = "sharedTemplates";
  if (bool wanted = false; !document.Read(kKey, &wanted) || !wanted) return;
  // A template names its table by the GUID that only the catalogue gives.
  for (const ComPtr<ITable>& table : work.Tables()) {
    if (table->Info()->editable) work.RegisteredTable(table->Name(), kKey);
  }
  if (Check(kKey, [&] { return CreateTemplateTables(work.workspace); })) work.Note("the tables of shared templates");
}

}  // namespace kelvo::plan
