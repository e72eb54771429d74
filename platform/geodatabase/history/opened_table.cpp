/*
 * Opens a table as another version has it, or as it was at a past moment. OpenTableAt turns the
 * name and the moment into a RowState, checks a past one against the history that the class keeps,
 * and takes the table from the store at that state.
 */
#include "base/text.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {

using namespace history;

// DEFAULT is branch 0, by its full name or by the part after the dot, in any case. It is
// recognised before the catalogue is asked, so it works in a file without versions too.
int64_t history::BranchNamed(Store& store, std::string_view version) {
  const bool isDefault =
      EqualNoCase(version, kDefaultVersionName) || EqualNoCase(version, SplitOnce(kDefaultVersionName, '.').second);
  if (isDefault) return 0;
  if (!store.GetCatalogue()->isOurs) Fail(E_NO_SUCH_VERSION, Format("There is no version %s.", version));
  return FindVersion(store.Connection(), version).id;
}

namespace {

void CheckHistoryReaches(const TableInfo& info, const RowState& state) {
  // With this registration only DEFAULT has a past, so a branch is refused even where historySince
  // is set.
  const bool onlyDefault = info.registration == Registration::VersionedWithArchiving;
  if (info.historySince < 0 || (onlyDefault && state.branch != 0)) {
    Fail(E_HISTORY_MISSING, Format("%s keeps no past moments.", info.name));
  }
  CheckReachesBack(info, state.moment);
}

}  // namespace

ComPtr<ITable> OpenTableAt(ITable* table, std::string_view version, Moment moment) {
  const RowState state{
      .branch = version.empty() ? table->Owner().State().branch : BranchNamed(table->GetStore(), version),
      .moment = moment > 0 ? moment : -1};
  if (state == table->Owner().State()) return table;
  if (state.IsPast()) CheckHistoryReaches(*table->Info(), state);
  return table->GetStore().At(state)->OpenTable(table->Id());
}

}  // namespace kelvo
