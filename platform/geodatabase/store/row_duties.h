#pragma once

#include "geodatabase/store/write_plan.h"

// What holds for every row, whoever writes it. Edits, merges, restores and uploads pass both functions; for the rows of
// other programs, which have written past them, FollowChange is called later. Both run inside a unit of work.
namespace kelvo {

class ITable;

// Before a row is written: fills what the geodatabase works out itself (editor, measures, calculations) and judges the
// whole by constraints, subtype, domains and field groups. `before` is the stored row whose place it takes, null for a
// new one; a value that stays as it was is not judged again. A merge hands in the one side's row as `before`, and as
// given what the other side has changed.
void CompleteRow(ITable& table, const WritePlan& plan, RowEdit* row, const Cell* before);

// Once the change stands in the table: count, extent and time of the class's last edit, dirty areas, associations. The
// rows that go with a deleted one are AddDependentRows' (dependent_rows.h).
void FollowChange(ITable& table, const WritePlan& plan, const RowChange& change);

// For a row that was written without CompleteRow: corrects the measures of its shape and the form of its GUIDs, by
// which it may be related, in the table and in `row`. What else the service fills comes back from `before` (may be
// null) where it is empty now: some programs empty all columns that their data lack.
void MendRow(ITable& table, const WritePlan& plan, int64_t id, const Cell* before, RowValues* row);

}  // namespace kelvo
