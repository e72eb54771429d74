#pragma once

#include <unordered_set>

#include "networks/network/columns.h"
#include "networks/windows.h"

// The tables of one network in one version, and their rows by global id. All functions of this folder may throw.
namespace kelvo::network {

using Row = ComPtr<IRow>;
using GuidSet = std::unordered_set<Guid>;

struct Tables {
  // E_NOTIMPL for a network that has no such table.
  ComPtr<ITable> Open(ClassRole role) const;
  // Null for an id that is no source's.
  const ControllerClass* FindSource(int32_t sourceId) const;
  // E_INVALIDARG for such an id.
  ComPtr<ITable> OpenSource(int32_t sourceId) const;
  // Throws E_INVALIDARG for a terminal that the source does not have; -1 is none.
  void CheckTerminal(int32_t sourceId, int32_t terminalId) const;

  IWorkspace* workspace;
  ControlPtr control;
};

// Throws with words for the client, which a result of an edit shows.
[[noreturn]] void Reject(HRESULT code, std::string_view text);

// By ascending object id; they may be stored and deleted.
std::vector<Row> RowsWith(ITable* table, Column column, std::span<const Guid> ids);
// Those whose two columns name this feature. A global id is unique only within its source.
std::vector<Row> RowsNaming(ITable* table, Column source, Column feature, int32_t sourceId, const Guid& id);
// Null when there is none.
Row FindRow(ITable* table, const Guid& globalId);
// Those that are the global id of a row.
GuidSet FindExisting(ITable* table, std::span<const Guid> globalIds);

// Null is -1 or the null GUID, and so is a number that the row has no column for; -1 is stored as null.
int32_t NumberOf(IRow* row, Column column);
Guid GuidIn(IRow* row, Column column);
void PutNumber(IRow* row, Column column, int32_t number);

// A new row with the values of this one, but for ids, measures and editor tracking. Not yet stored.
Row CopyOf(IRow* row);
Guid GlobalIdOf(IRow* row);

}  // namespace kelvo::network
