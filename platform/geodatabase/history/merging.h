#pragma once

#include <vector>

#include "geodatabase/history/class_history.h"
#include "geodatabase/history/parts.h"
#include "geodatabase/versions.h"

// Bringing a branch and DEFAULT together: reconcile and post.
namespace kelvo {
struct HistoryState;
}

// Between a branch and DEFAULT. Functions throw; those that change something run inside a unit of work.
namespace kelvo::history {

// For FROM: the live own images `x` of the version ?1 whose rows DEFAULT has otherwise than at their base, with
// DEFAULT's present image `d` and its image `o` at that base.
String ChangedOnBothSides(HistoryState& state, const ClassHistory& history);

// The moment of DEFAULT on which the version stands now.
Moment AncestorOf(SqliteConnection& connection, int64_t version);

// For the images `x` of a version, at that moment: whether it has left the row as it is in `o`, DEFAULT's image at
// h_base. What the geodatabase fills in itself does not count, and a feature has its model too.
String LeavesRowAsItWas(HistoryState& state, const ClassHistory& history, Moment at = kPresent);
// What was saved as it was, or set back, is no change of the version any more.
void ForgetUnchanged(HistoryState& state, const ClassHistory& history, int64_t version);

// Dirty areas and errors are never contested: what checks have written on both sides is merged.
void MergeFindings(HistoryState& state, const ClassHistoryPtr& history, int64_t version, Moment moment);

// Ends the version's own changes of these rows, whatever becomes of their families. Gives the rows that had one.
IdSet TakeBackOwnChanges(HistoryState& state, const ClassHistory& history, int64_t version, const IdSet& objectIds);

// Two edits that are each sound may break a rule together. So where DEFAULT has changed classes of a controller since
// `ancestor`, these rows of the version have to be shown to it again.
RowsByDataset RowsToShowAgain(HistoryState& state, int64_t version, Moment ancestor);

// The version's own rows that DEFAULT has never had.
IdSet RowsNewToDefault(HistoryState& state, int32_t dataset, int64_t version);

// Whether there were conflicts.
bool Reconcile(HistoryState& state, int64_t version, bool byColumn);
// Null for all rows.
void Post(HistoryState& state, int64_t version, const std::vector<RowSet>* rows);

// Of the last reconcile.
std::vector<ConflictClass> ReadConflicts(HistoryState& state, int64_t version);
bool HasConflicts(SqliteConnection& connection, int64_t version, bool onlyUninspected);

}  // namespace kelvo::history
