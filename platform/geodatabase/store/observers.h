#pragma once

#include "com/work.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

// Shows changed rows to the datasets that control their classes. All of it runs inside a unit of work.
namespace kelvo {

void Observe(ITable& table, const RowChange& change);
// For a change of these rows that does not pass the row writer.
void ObserveAround(ITable& table, const IdSet& ids, const Work<void()>& change);
// Shows a version's rows again, as it has them and as the default version has them.
void ShowAgain(ITable& table, const IdSet& ids);
// For rows that a version or a copy has brought among others, which it did not know; some of them are new there. Gives
// the global ids of those that are taken away. `known` is the class in the state that the rows come from, if they may
// name rows that are otherwise there.
std::vector<Guid> Receive(ITable& table, const IdSet& ids, const IdSet& added, ITable* known = nullptr);

// The dirty areas and the errors of a controller, and the error tables: they are written down by checks.
bool HoldsFindings(const Catalogue& catalogue, const DatasetEntry& entry);
// The classes in which edits of this one leave their marks.
std::vector<ComPtr<ITable>> OpenDirtyAreas(ITable& table);

}  // namespace kelvo
