/*
 * Keeps what a store's history needs between statements: its clock, the SQL functions that read
 * this state, and caches of class histories, table sources and branch views. HistoryOf and
 * NeedBranchView first call FollowCatalogue, which throws out what a new catalogue may have made
 * stale; SourceOf does so through HistoryOf. SQLite keeps a bare pointer to the state for its
 * functions, so the object must stay in place while the connection can call them.
 */
#include "geodatabase/history/history_state.h"

#include <sqlite3.h>

#include <algorithm>

#include "base/time.h"
#include "geodatabase/history/image_rows.h"

namespace kelvo {

using namespace history;

namespace {

const HistoryState& StateOf(sqlite3_context* context) {
  return *static_cast<const HistoryState*>(sqlite3_user_data(context));
}

void BranchFunction(sqlite3_context* context, int, sqlite3_value**) {
  sqlite3_result_int64(context, StateOf(context).branchBeingWritten);
}

void HeldFunction(sqlite3_context* context, int, sqlite3_value**) {
  const HistoryState& state = StateOf(context);
  // Without a result set the function returns NULL, which is the answer when nothing is held or
  // another branch is being written.
  if (state.held && state.held->branch == state.branchBeingWritten) sqlite3_result_int64(context, state.held->moment);
}

const ImageSet* SetAt(sqlite3_context* context, sqlite3_value* argument) {
  const auto& sets = StateOf(context).imageSets;
  // A negative place turns into a huge size_t and fails the bounds test, so it gives NULL like any
  // unknown set.
  const auto place = static_cast<size_t>(sqlite3_value_int64(argument));
  return place < sets.size() ? sets[place] : nullptr;
}

void ImageFunction(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (const ImageSet* set = SetAt(context, arguments[0])) {
    sqlite3_result_int64(context, set->ImageOf(sqlite3_value_int64(arguments[1])));
  }
}

void ImagesFunction(sqlite3_context* context, int, sqlite3_value** arguments) {
  // An exception must not unwind through SQLite's C code. SQLITE_TRANSIENT makes SQLite copy the
  // text before it goes away.
  try {
    if (const ImageSet* set = SetAt(context, arguments[0])) {
      sqlite3_result_text(context, set->ImagesAsJson().c_str(), -1, SQLITE_TRANSIENT);
    }
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  }
}

}  // namespace

Moment HistoryState::TakeMoment() {
  held.reset();
  // Moments rise strictly even if the system clock is set back: after 100, a clock at 90 gives 101
  // and one at 150 gives 150.
  store.Execute("UPDATE kelvo_geodatabase SET busy = 1, last_moment = max(last_moment + 1, ?)", NowMoment());
  return LastMoment();
}

Moment HistoryState::LastMoment() {
  return store.QueryInteger("SELECT last_moment FROM kelvo_geodatabase").value_or(0);
}

void HistoryState::FollowCatalogue() {
  if (catalogue == store.GetCatalogue()) return;
  const CataloguePtr before = std::exchange(catalogue, store.GetCatalogue());
  // What was not read anew has not changed.
  std::erase_if(classes, [&](const auto& known) {
    // Entries are compared by pointer. A null history, left behind when Read threw in HistoryOf,
    // goes as well.
    return !before || !known.second || before->Find(known.first) != catalogue->Find(known.first);
  });
  // Sources are built from the histories, so all of them go; NeedBranchView will make the views
  // again.
  lastSources.clear();
  branchViews.clear();
}

ClassHistoryPtr HistoryState::HistoryOf(int32_t dataset) {
  FollowCatalogue();
  ClassHistoryPtr& known = classes[dataset];
  if (!known) {
    const DatasetEntryPtr entry = catalogue->Find(dataset);
    known = std::make_shared<ClassHistory>(
        ClassHistory::Read(store.Connection(), dataset, entry ? &entry->ourTriggers : nullptr));
  }
  return known;
}

// Remembers one state per class. The reference holds until the class is asked for in another state
// or the catalogue changes, so copy what must last longer.
const TableSource& HistoryState::SourceOf(int32_t dataset, const RowState& state) {
  const ClassHistoryPtr history = HistoryOf(dataset);
  auto& [knownState, source] = lastSources[dataset];
  if (knownState == state) return source;
  const String version = state.branch == 0 ? "" : std::to_string(state.branch);
  const String moment = std::to_string(state.IsPast() ? std::min(state.moment, kPresent) : kPresent);
  // The past cannot be written: it gets no target view and is not writable.
  source = {.name = "(" + history->Rows(version, moment) + ")",
            .changed = history->ChangedIds(version, moment),
            .target = state.IsPast() ? "" : history->branchView,
            .writable = !state.IsPast(),
            .images = "(" + history->ImageRows(version, moment) + ")",
            .imageBoxes = history->ImageBoxes(version, moment)};
  // Set last, so that a throw above leaves the old state with its old source.
  knownState = state;
  return source;
}

std::vector<ClassHistoryPtr> HistoryState::VersionedClasses() {
  std::vector<ClassHistoryPtr> found;
  for (const DatasetEntryPtr& entry : store.GetCatalogue()->datasets) {
    if (entry->table && IsVersioned(entry->table->registration)) found.push_back(HistoryOf(entry->id));
  }
  std::sort(found.begin(), found.end(), [](auto& a, auto& b) { return CompareNoCase(a->name, b->name) < 0; });
  return found;
}

// Their values stay the same while a statement runs, which is all that SQLite takes "deterministic" to mean here.
void HistoryState::NeedFunctions() {
  static constexpr struct {
    const char* name;
    int arguments;
    void (*run)(sqlite3_context*, int, sqlite3_value**);
  } kFunctions[] = {{"kelvo_branch", 0, BranchFunction},
                    {"kelvo_held", 0, HeldFunction},
                    {"kelvo_image", 2, ImageFunction},
                    {"kelvo_images", 1, ImagesFunction}};
  if (hasFunctions) return;
  sqlite3* database = store.Connection().Handle();
  if (!database) Fail(E_DATABASE, "The geodatabase is closed.");
  for (const auto& function : kFunctions) {
    CheckSqlite(sqlite3_create_function(database, function.name, function.arguments, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                        this, function.run, nullptr, nullptr),
                database);
  }
  // Only when all are registered; after a failure the next call registers them all again, which
  // SQLite takes as a replacement.
  hasFunctions = true;
}

void HistoryState::NeedBranchView(int32_t dataset) {
  // First, as it may empty branchViews and so decide whether the view must be made.
  FollowCatalogue();
  if (branchViews.contains(dataset)) return;
  NeedFunctions();
  CreateBranchView(store.Connection(), *HistoryOf(dataset));
  branchViews.insert(dataset);
  // A view made within a unit vanishes if that is rolled back, so the unit has to be remembered.
  viewsMadeInUnit |= inUnit;
}

void HistoryState::BeginWriting(int64_t version) {
  // Checked first: if this throws, the branch is not noted as written.
  store.History().CheckWrite({.branch = version});
  written.insert(version);
}

}  // namespace kelvo
