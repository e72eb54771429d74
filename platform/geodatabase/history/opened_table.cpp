#include "geodatabase/history/opened_table.h"

#include "base/text.h"
#include "geodatabase/history/version_table.h"

namespace kelvo {

Table& history::OwnTable(ITable* table) {
  Table* own = Table::From(table);
  if (!own) Fail(table ? E_NOINTERFACE : E_POINTER, "A table of a geodatabase is needed.");
  return *own;
}

using namespace history;

int64_t history::BranchNamed(Store& store, std::string_view version) {
  const bool isDefault =
      EqualNoCase(version, kDefaultVersionName) || EqualNoCase(version, SplitOnce(kDefaultVersionName, '.').second);
  if (isDefault) return 0;
  if (!store.GetCatalogue()->isOurs) Fail(E_NO_SUCH_VERSION, Format("There is no version %s.", version));
  return FindVersion(store.Connection(), version).id;
}

namespace {

void CheckHistoryReaches(const TableInfo& info, const RowState& state) {
  const bool onlyDefault = info.registration == Registration::VersionedWithArchiving;
  if (info.historySince < 0 || (onlyDefault && state.branch != 0)) {
    Fail(E_HISTORY_MISSING, Format("%s keeps no past moments.", info.name));
  }
  if (state.moment < info.historySince) {
    Fail(E_HISTORY_MISSING, Format("The history of %s does not reach back to that moment.", info.name));
  }
}

}  // namespace

ComPtr<ITable> OpenTableAt(ITable* table, std::string_view version, Moment moment) {
  Table& own = OwnTable(table);
  const RowState state{.branch = version.empty() ? own.Owner().State().branch : BranchNamed(own.GetStore(), version),
                       .moment = moment > 0 ? moment : -1};
  if (state == own.Owner().State()) return table;
  if (state.IsPast()) CheckHistoryReaches(*own.Info(), state);
  return own.GetStore().At(state)->OpenTable(own.Id());
}

}  // namespace kelvo
