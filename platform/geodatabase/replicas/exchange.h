#pragma once

#include <map>
#include <set>

#include "geodatabase/delta.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/replicas/scope.h"
#include "geodatabase/sync.h"

// One synchronisation, as its two halves see it. What it comes to for a row, since the client last heard:
//
//   the row is                             the client has                     so there goes to it
//   -------------------------------------  ---------------------------------  ---------------------------------------
//   edited                                 another state than is stored       an update
//   edited by this upload alone            what is stored                     nothing
//   come into the replica                  nothing, or the row as it left     an insert
//   gone out of it, but still there        the row as it was: now a stray     nothing; with `sendMovedOut` a delete
//   deleted, even if it was new            the row, perhaps from itself       a delete
//   deleted by this upload                 nothing                            nothing
//   not edited, since that was dropped     an edit that came to nothing       an update; a delete if it may not see it
//   not edited, since that was refused     an edit that it can mend           the reason
//   in a table that a program saved whole  whatever that has left             an update
namespace kelvo::replicas {

// A share that takes part, and what its upload has left to tell the client.
struct Participant {
  const Share* share = nullptr;
  const SyncLayer* layer = nullptr;
  const SyncLayer* owner = nullptr;  // the same, but of attachments that of their class
  bool uploads = false, downloads = false;
  bool hearsBack = false;  // its replica downloads at all, if not this time
  Moment generation = -1;  // as the client names it, else as the registry knows it
  bool namesGeneration = false;
  Moment heard = -1;           // up to where it has the table: after a time without it earlier than the generation
  Moment since = -1;           // where its download begins
  bool hasMissedSome = false;  // at its generation the map left out the table or some fields
  std::vector<String> hidden;  // fields that the client has and the layer does not show now
  bool showsOthers = false;    // the layer, or one that its rows follow, shows other rows than when the copy was made

  // Rows that have changed on the server since, where it matters who wins.
  IdSet contested;
  // The registry's withdrawn rows, which the upload keeps up to date.
  std::map<String, Moment> withdrawn;
  // Whether the server can tell which rows the client has had, and what its replica was answered with: its uploads bear
  // these moments. Of uploads up to `handedOut` it has kept none.
  bool isKnownWhatItHad = false;
  std::vector<Moment> answers;
  Moment handedOut = 0;

  std::vector<DeltaResult> results;
  int64_t lastChange = 0;
  bool isWhole = false;  // see DeltaTable
  IdSet uploaded;        // the client has these
  IdSet added;           // those of them that are new
  IdSet resent;          // those that it adds again, since it has not heard that they arrived
  IdSet asSent;          // those of them that were stored as the client has them
  std::set<String> deleted;
  std::set<String> toCorrect;  // their edits came to nothing, and the client does not know
  // See ReplicaDataset, whose list is brought up to date.
  std::set<String> strays;
  Moment strayedAt = 0;
};

struct UploadOutcome {
  UploadSummary summary;
  bool hasRefusals = false, hasConflicts = false;
  bool refusesWholeRows = false;  // that the server has, from a table that a program saved whole
  std::set<String> refusedAdds;
  std::set<String> waitingAdds;     // until other rows are written
  std::map<String, String> newIds;  // of rows that came under the id of somebody else's
  // Of attachments whose new row waits or was refused, those that they hang on: deleted, these would take them along.
  std::map<String, String> held;
};

// Inside the unit of work. With `serverWins` edits of contested rows are dropped. `reference` is that of shapes whose
// table names none.
UploadOutcome Upload(Scope& scope, std::span<Participant> participants, const DeltaReader& delta,
                     ISpatialReference* reference, const SyncOptions& options, bool serverWins);

// Strays are rows that the client has though no download tells what becomes of them: those that lie outside of what the
// replica takes, and those that an upload alone has added.
void NoteStrays(Scope& scope, Participant& participant, const IdSet& ids, Moment moment);
// Those that it has been told of since `known`, up to the generation that it names: as deleted, or as rows of the
// replica.
void ForgetStrays(Scope& scope, Participant& participant, Moment known);

// Writes what the participants have to tell and the changes up to `moment`; false, and no file, when there is nothing.
// `replica` has the generations that the client gets.
bool Download(Scope& scope, std::span<Participant> participants, const Replica& replica, Moment moment,
              bool sendMovedOut, const path& file);

// The rows that were written after `from` and up to `to`, with how often; none without history.
std::vector<history::TouchedRow> TouchedRows(Scope& scope, const Share& share, Moment from, Moment to);

}  // namespace kelvo::replicas
