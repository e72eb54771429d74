#pragma once

#include <map>

#include "geodatabase/history/class_history.h"
#include "geodatabase/versions.h"

// Keeps parts with their wholes when versions are reconciled, posted and restored.
namespace kelvo {
struct HistoryState;
}

// Attachments, the rows of composite relationships, the pairs of a relationship table and a network's associations are
// parts: they cannot outlive their whole. A plain delete takes them along. Here they are kept together when a branch
// and DEFAULT have changed different rows of one family. What names a record of a fabric outlives it, so there it is
// the record that comes back. Functions throw, and run inside a unit of work.
namespace kelvo::history {

// By dataset id, then object id.
using RowConflicts = std::map<std::pair<int32_t, int64_t>, ConflictCategory>;

// Object ids by dataset id.
using RowsByDataset = std::map<int32_t, IdSet>;

// The rows that DEFAULT has added since then in the place of one that the version has, each with the version's: under
// its global id, since the row was deleted there and added again, or both sides have added it; or as the same feature's
// source of a subnetwork. The version's stays, as in any conflict.
std::map<int64_t, int64_t> TwinsInDefault(HistoryState& state, const ClassHistory& history, int64_t version,
                                          Moment since);

// Adds the asset maps that the version has changed of these rows.
void AddModels(HistoryState& state, int64_t version, RowsByDataset* rows);

// For a version that has just been put on the present DEFAULT, having stood on it as of `formerAncestor`. The parts of
// a whole that the version deleted go too; a whole that DEFAULT deleted under the version's parts comes back. What
// DEFAULT deleted along with a row that stays or comes back does too, if the version had it `before`. The models that
// the version has replaced, and those of the `kept` features, are again as they were then. Gives the rows that this
// changed.
RowConflicts ReuniteParts(HistoryState& state, int64_t version, Moment formerAncestor, const RowsByDataset& kept,
                          Moment before);

// The rows of DEFAULT's adjustment of a fabric, where the version has made one of its own: together they propose what
// fits no measurements.
RowsByDataset FindOtherProposals(HistoryState& state, int64_t version);

// Throws when DEFAULT, with the `posted` rows written, has a part without its whole. `isChoice`: somebody has chosen
// the rows.
void CheckPostedParts(HistoryState& state, int64_t version, const RowsByDataset& posted, bool isChoice);

// Takes back the version's own changes of these rows and of their models. A row that goes takes its parts along;
// one that comes back brings its whole and its attachments.
void RestoreWithParts(HistoryState& state, int64_t version, int32_t dataset, const IdSet& objectIds);

}  // namespace kelvo::history
