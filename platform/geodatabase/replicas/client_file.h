#pragma once

#include "geodatabase/delta.h"
#include "geodatabase/replicas/named_rows.h"

// What makes a replica file its own client: triggers that log its edits in kelvo_change, a script that turns the log
// into an upload, and the script of a download. All of it is plain SQL; the scripts run with the delta attached as
// `delta`. In the log the field '*' is an insert and '' a delete.
namespace kelvo::replicas {

// For a file that holds the copy of the scope.
void MakeClient(IWorkspace& file, Scope& scope, const Replica& replica);

// How a share is listed in a delta. Attachments bear the layer of the rows that they go with.
DeltaTable RecordOf(const Share& share, const Replica& replica);

// What the script of a download does to one table.
struct ScriptTable {
  const Share* share = nullptr;
  Moment from = -1, to = -1;        // the same when nothing is downloaded
  int64_t lastChange = 0;           // of the upload that was taken
  bool isWhole = false;             // it went up whole, and comes whole
  std::vector<Change> kinds;        // those that the delta has rows of
  std::vector<String> hidden = {};  // fields whose edits wait until the server takes them again
  bool hasMissedSome = false;       // new rows may have arrived without such fields
};

// `named` are the rows that the delta's errors name.
String DownloadScript(const Replica& replica, std::span<const ScriptTable> tables, const NamedRows& named,
                      Moment moment);

}  // namespace kelvo::replicas
