/*
 * Keeps runs of image numbers per class while a version is edited, and later turns them into lists
 * of inserted, updated and deleted rows. EditTracker::Start puts an EditLog into the history
 * state's editLogs; NoteWrite opens a stretch there, CloseUnit fixes its upper end, and UnitEnded
 * keeps or drops it. GetEditedDatasets and GetEditedRows find the log again by branch and let
 * ReadEdits join its stretches to the image table.
 */
#include "geodatabase/history/edit_log.h"

#include <algorithm>

#include "base/text.h"
#include "geodatabase/edits.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "json/vocabulary.h"

namespace kelvo {

using namespace history;

namespace {

constexpr int32_t kFirstEditError = static_cast<int32_t>(0x80044000);

int64_t LastImage(HistoryState& state, int32_t dataset) {
  return QueryNumber(state.store.Connection(), "SELECT max(h_id) FROM " + ImagesOf(dataset));
}

// Searches from the back, so of several trackers on one branch the one that started last answers.
// Null if the branch has none.
const EditLog* LogOf(IWorkspace& version) {
  const std::vector<EditLog*>& logs = version.GetStore().History().State().editLogs;
  const auto found = std::find_if(logs.rbegin(), logs.rend(),
                                  [&](const EditLog* log) { return log->version == version.State().branch; });
  return found == logs.rend() ? nullptr : *found;
}

// The original of a row is the image that its first edit ended; in a branch that had none, DEFAULT's. A first
// image is written along with an edit, and is none itself.
ImagePairs ReadEdits(ITable& table, const EditLog& log) {
  const TableInfoPtr info = table.Info();
  String stretches;
  // Stretches become rows of VALUES: one saved with after 10 and last 14 gives (10, 14). An open
  // one has no last yet, so kLive bounds it.
  for (const EditLog::Stretch& stretch : log.stretches) {
    if (stretch.dataset != info->id || !stretch.hasImages) continue;
    stretches +=
        Format("%s(%d, %d)", stretches.empty() ? "" : ", ", stretch.after, stretch.isSaved ? stretch.last : kLive);
  }
  // VALUES without a row would be a syntax error.
  if (stretches.empty()) return {};
  Store& store = table.GetStore();
  const ClassHistoryPtr history = store.History().State().HistoryOf(info->id);
  // A row written as images 11, 12 and 13 gives first 11 and later 13; its earlier image is the
  // one that ended when 11 began. CROSS JOIN keeps the stretches as the outer loop, and h_from > 0
  // leaves out first images.
  const String pairs = history->Sql(R"(
      SELECT k.fid, k.later, coalesce(
          (SELECT max(+h_id) FROM $H WHERE fid = k.fid AND h_version = $v AND h_to = f.h_from AND +h_id < f.h_id),
          $base) AS earlier
      FROM (SELECT fid, min(h_id) AS first, max(h_id) AS later
        FROM (VALUES $stretches) s CROSS JOIN $H NOT INDEXED ON h_id > s.column1 AND h_id <= s.column2
        WHERE h_version = $v AND h_from > 0 GROUP BY fid) k JOIN $H f ON f.h_id = k.first)",
                                    {{"stretches", stretches},
                                     {"base", history->ImageAt("k.fid", "0", "f.h_base")},
                                     {"v", std::to_string(VersionOfRows(*info, table.Owner().State()))}});
  // Not by value: an update that wrote the same values still counts as an edit.
  return ReadPairs(store.Connection(), *history, pairs, false);
}

}  // namespace

// Must run before the write, because `after` is the highest number that does not belong to the
// stretch. Later writes of the same unit find the open stretch and leave it alone.
void EditLog::NoteWrite(HistoryState& state, const TableInfo& info) {
  for (auto stretch = stretches.rbegin(); stretch != stretches.rend() && !stretch->isSaved; ++stretch) {
    if (stretch->dataset == info.id) return;
  }
  const bool hasImages = info.registration != Registration::NotVersioned;
  stretches.push_back({.dataset = info.id,
                       .hasImages = hasImages,
                       .begun = state.LastMoment(),
                       .after = hasImages ? LastImage(state, info.id) : 0});
}

void EditLog::ForgetAfter(Moment moment) {
  std::erase_if(stretches, [&](const Stretch& stretch) { return stretch.begun > moment; });
}

// Must come before UnitEnded, which marks stretches as saved; these are passed over here and would
// keep a last of 0, an empty range.
void EditLog::CloseUnit(HistoryState& state) {
  for (Stretch& stretch : stretches) {
    if (!stretch.isSaved && stretch.hasImages && state.store.GetCatalogue()->Find(stretch.dataset)) {
      stretch.last = LastImage(state, stretch.dataset);
    }
  }
}

void EditLog::UnitEnded(bool saved) noexcept {
  if (!saved) std::erase_if(stretches, [](const Stretch& stretch) { return !stretch.isSaved; });
  for (Stretch& stretch : stretches) stretch.isSaved = true;
}

std::vector<ComPtr<IDataset>> GetEditedDatasets(IWorkspace& version) {
  std::vector<ComPtr<IDataset>> edited;
  const EditLog* log = LogOf(version);
  if (!log) return edited;
  // Keyed by name, which merges several stretches of a class and sorts the result. Classes that
  // have left the catalogue drop out.
  std::map<String, int32_t, NoCaseLess> written;
  for (const EditLog::Stretch& stretch : log->stretches) {
    if (const auto entry = version.GetStore().GetCatalogue()->Find(stretch.dataset)) written[entry->name] = entry->id;
  }
  for (const auto& [name, id] : written) {
    const ComPtr<ITable> table = version.OpenTable(id);
    const bool hasHistory = table->Info()->registration != Registration::NotVersioned;
    // Without images there is nothing to compare, so the noted write alone counts.
    if (!hasHistory || !ReadEdits(*table, *log).empty()) edited.push_back(table);
  }
  return edited;
}

EditedRows GetEditedRows(ITable& table, Change kind) {
  const EditLog* log = LogOf(table.Owner());
  ImagePairs pairs = log ? ReadEdits(table, *log) : ImagePairs();
  std::erase_if(pairs, [&](const ImagePair& pair) { return pair.kind != kind; });
  EditedRows rows;
  if (pairs.empty()) return rows;
  if (kind != Change::Insert) rows.original = OpenImages(table, pairs, &ImagePair::before);
  // Moves the pairs, so it has to follow the line that still copies them.
  if (kind != Change::Delete) rows.current = OpenImages(table, std::move(pairs), &ImagePair::after);
  return rows;
}

EditTracker::EditTracker(IWorkspace* version) : m_version(version) {}

EditTracker::~EditTracker() {
  // editLogs holds bare pointers, so the log must leave it before it is freed.
  if (m_log) std::erase(m_version->GetStore().History().State().editLogs, m_log.get());
}

void EditTracker::Start() {
  // A file without versions has nobody who could be asked.
  if (!m_version || !m_version->HasCatalogue()) return;
  if (!m_log) {
    m_log = std::make_shared<EditLog>();
    m_log->version = m_version->State().branch;
    m_version->GetStore().History().State().editLogs.push_back(m_log.get());
  }
  m_log->stretches.clear();
}

EditError ErrorOf(EditErrorKind kind) {
  const auto number = static_cast<int32_t>(kind);
  return {kFirstEditError + number, String(TextOf(qvBaseClassErrors, number))};
}

}  // namespace kelvo
