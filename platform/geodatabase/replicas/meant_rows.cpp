/*
 * Decides whether an uploaded row is the server's row with the same global id or another one, and
 * makes the id that such another row gets. The constructor prepares SQL over the table's history,
 * which stays empty for a table without versions. Prepare can fetch many held ids in one go before
 * the rows are judged. After that, MeansAnother takes the moment that FirstSeen found, and HasHad
 * looks in m_held before it asks for a single id.
 */
#include "geodatabase/replicas/meant_rows.h"

#include <algorithm>

#include "base/hash.h"
#include "geodatabase/history/history_state.h"

namespace kelvo::replicas {

MeantRows::MeantRows(Scope& scope, const Participant& participant, const DeltaReader& delta)
    : m_scope(scope),
      m_own(participant),
      m_delta(delta),
      m_share(*participant.share),
      m_info(m_share.Info()),
      m_store(scope.Version().GetStore()) {
  if (m_info.registration == Registration::NotVersioned) return;
  const history::ClassHistoryPtr images = m_store.History().State().HistoryOf(m_info.id);
  const history::HistoryColumn* globalId = images->FindColumn(images->globalIdName);
  const history::Placeholders columns = {{"image", globalId->inImages}, {"column", globalId->inTable}};
  // Each row's earliest image counts, and the latest of these wins: rows born at 40 and 70 give
  // 70. A birth at 0 becomes -1. Without images the inner SELECT gives NULL, so coalesce goes on
  // to the table itself, and a row there gives -1 too.
  m_findFirstImage = images->Sql(R"(SELECT coalesce(
      (SELECT iif(max(born) = 0, -1, max(born)) FROM (
        SELECT min(+h_from) AS born FROM $H WHERE $image = ?1 AND +h_version IN (0, ?2) GROUP BY +fid)),
      (SELECT -1 FROM $T WHERE $column = ?1)))",
                                 columns);
  m_findMended = images->Sql("SELECT r.$column FROM $H h JOIN $T r ON r.$key = h.fid WHERE h.$image = ?", columns);
}

// Most deletes are of rows that the client was given, and so are those of a whole table.
void MeantRows::Prepare(Change kind) {
  // Skipping this costs no correctness, since HasHad then asks for each id by itself.
  if ((kind != Change::Delete && !m_own.isWhole) || !KnowsWhatClientHad()) return;
  std::vector<String> globalIds;
  SentRows rows(m_delta, m_share, kind, nullptr);
  for (SentRow row; rows.Next(&row);) {
    if (!row.globalId.empty()) globalIds.push_back(row.globalId);
  }
  if (!globalIds.empty()) m_held = HeldAmong(std::move(globalIds));
}

// It may be that of a row that had the text until it was mended.
void MeantRows::Identify(SentRow* sent) const {
  // A former text found in an old image leads to the row's present id. Otherwise the id is
  // computed from the text.
  if (!m_findMended.empty()) {
    SqliteStatement mended(m_store.Connection(), m_findMended, sent->former);
    if (mended.Next()) sent->globalId = mended.Text(0);
  }
  if (sent->globalId.empty()) sent->globalId = NewIdFor(sent->former);
}

bool MeantRows::MeansAnother(const SentRow& sent, Moment first) const {
  // An id never seen (0) cannot be confused with a row here, and a row with a former text went
  // through Identify.
  if (!KnowsWhatClientHad() || first == 0 || !sent.former.empty()) return false;
  return FirstSeen(NewIdFor(sent.globalId)) != 0 || !HasHad(sent.globalId, first);
}

String MeantRows::NewIdFor(std::string_view former) const {
  Md5 digest;
  // The spaces keep the numbers apart: 1 and 12 must not hash like 11 and 2.
  digest.Update(Format("%s %d %d ", m_delta.Header().replica, m_own.generation, m_delta.Header().siblingGen));
  digest.Update(former);
  return GuidText(digest.AsGuid());
}

Moment MeantRows::FirstSeen(const String& globalId) const {
  if (m_findFirstImage.empty()) return -1;
  return m_store.QueryInteger(m_findFirstImage, globalId, VersionOfRows(m_info, m_scope.Version().State())).value_or(0);
}

bool MeantRows::KnowsWhatClientHad() const {
  // The rows of the moment `heard` can be asked for only if the history reaches back that far:
  // heard 50 with history since 80 gives false.
  return m_own.isKnownWhatItHad && m_info.registration != Registration::NotVersioned && m_own.heard > 0 &&
         m_own.heard >= m_info.historySince;
}

// Whether the client has had the row that bears this id here, or has sent it.
bool MeantRows::HasHad(const String& globalId, Moment first) const {
  if (m_own.strays.contains(globalId) || m_own.withdrawn.contains(globalId)) return true;
  // With heard 100, handedOut 120 and an answer at 150, a row first seen at 110 or 150 counts as
  // had, one at 130 does not.
  if (first > m_own.heard) return first <= m_own.handedOut || std::ranges::count(m_own.answers, first) > 0;
  return m_held.contains(globalId) || !HeldAmong({globalId}).empty();
}

// Those that belonged to the client's copy when it last heard.
std::set<String> MeantRows::HeldAmong(std::vector<String> globalIds) const {
  const IdSet then =
      m_scope.Ids(m_share, m_own.heard, {.keyField = m_share.GlobalIdName(), .keys = std::move(globalIds)});
  std::set<String> held;
  m_scope.ForEach(m_share, m_own.heard,
                  {.subFields = QuoteName(m_share.GlobalIdName()), .ids = m_scope.Members(m_share, m_own.heard, then)},
                  [&](const Cell* cells, int64_t, const Projector*) { held.emplace(cells[0].View()); });
  return held;
}

}  // namespace kelvo::replicas
