#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "geodatabase/history/class_history.h"
#include "geodatabase/store/store.h"

namespace kelvo {

struct EditLog;
class ImageSet;

// What one connection remembers of history. All that outlives a request is in the file. Methods throw.
struct HistoryState {
  explicit HistoryState(Store& store) : store(store) {}

  // Inside a unit of work: a new moment, which the rows written from now on carry.
  Moment TakeMoment();
  Moment LastMoment();

  // Forgets what was known of an older catalogue.
  void FollowCatalogue();
  history::ClassHistoryPtr HistoryOf(int32_t dataset);
  // In any state but the present of DEFAULT.
  const TableSource& SourceOf(int32_t dataset, const RowState& state);
  // Those of which each version has its own rows, by name.
  std::vector<history::ClassHistoryPtr> VersionedClasses();

  void NeedFunctions();
  void NeedBranchView(int32_t dataset);
  // Throws unless the caller may write the version; it then counts as modified by this unit of work.
  void BeginWriting(int64_t version);

  Store& store;

  // What is known as of one catalogue.
  CataloguePtr catalogue;
  std::map<int32_t, history::ClassHistoryPtr> classes;
  std::map<int32_t, std::pair<RowState, TableSource>> lastSources;  // an edit asks for the same one for each row
  std::set<int32_t> branchViews;
  bool viewsMadeInUnit = false;  // an undo may take them away

  bool hasFunctions = false;
  bool usesBranches = false;

  // For each class with shapes that was edited here: how many images may be missing in the index of its past.
  std::map<int32_t, int64_t> unindexed;

  // By dataset; see remade_tables.h. `made` says how, `dataVersion` when that began.
  struct CopyAhead {
    String made;
    int64_t dataVersion = 0;
  };
  std::map<int32_t, CopyAhead> copiesAhead;

  // Of the open unit of work.
  bool inUnit = false;
  Moment foreignMoment = 0;  // in a file without our clock
  Moment operationMoment = 0;
  std::set<int64_t> writable, written;
  std::set<int32_t> remade;    // see remade_tables.h
  std::vector<String> toTell;  // in the log, once it is saved
  std::vector<String> mended;  // classes that had lost the triggers of their ids
  int64_t branchBeingWritten = 0;
  // Rows of branches, by dataset and object id, that pass on their unique values and have not got their new ones yet.
  std::set<std::pair<int32_t, int64_t>> exchanging;
  // A continued operation: the branch, and the moment that its images carry.
  std::optional<RowState> held;

  // Of the request.
  std::map<int64_t, Guid> joinedSessions;
  // The one that this request names, in DEFAULT too: the ids that it has reserved are its own.
  Guid namedSession = kNullGuid;
  std::optional<int64_t> branchToContinue;
  std::vector<EditLog*> editLogs;
  std::vector<const ImageSet*> imageSets;  // null: a free place
};

// A class without versions has DEFAULT's rows in all of them.
inline int64_t VersionOfRows(const TableInfo& info, const RowState& state) {
  return IsVersioned(info.registration) ? state.branch : 0;
}

}  // namespace kelvo
