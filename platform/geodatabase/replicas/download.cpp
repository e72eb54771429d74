/*
 * Works out what a client is to be sent and writes it as a delta. For each participant
 * ChangeFinder compares the rows that belonged to the replica at the client's generation with
 * those that belong now and sorts them into inserts, updates and deletes; OwnRows adds deletes
 * where the map shows other rows than before. WriteChanges puts them into the delta, which is
 * begun when there is first something to tell and closed with the script. On the way the
 * participants' strays are brought up to date, so Download alters what it is given.
 */
#include <algorithm>
#include <map>

#include "geodatabase/each_row.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/replicas/bulk_rows.h"
#include "geodatabase/replicas/client_file.h"
#include "geodatabase/replicas/exchange.h"
#include "sql/expression.h"

namespace kelvo::replicas {
namespace {

using history::TouchedRow;

IdSet Those(const IdSet& ids, const auto& test) {
  IdSet those;
  for (int64_t id : ids) {
    if (test(id)) those.Add(id);
  }
  return those;
}

IdSet Without(const IdSet& ids, const IdSet& others) {
  return Those(ids, [&](int64_t id) { return !others.Contains(id); });
}

// The rows of a share that may have changed, come or gone since a generation.
struct Movement {
  // A binary search, so `touched` must be sorted by object id. Null means that nobody wrote the
  // row since the generation, though it may still have come or gone through a related row or the
  // clock.
  const TouchedRow* Touch(int64_t id) const {
    const auto found = std::ranges::lower_bound(touched, id, {}, &TouchedRow::objectId);
    return found != touched.end() && found->objectId == id ? &*found : nullptr;
  }

  std::vector<TouchedRow> touched;
  IdSet were, are;  // those that belonged to the replica then, and that do now
};

// What a client gets of one table.
struct Changes {
  bool IsEmpty() const { return inserts.IsEmpty() && updates.IsEmpty() && deletes.empty(); }

  IdSet inserts, updates;
  // Global ids and not object ids, because the rows may be gone and the client knows them by this
  // id.
  std::set<String> deletes;
};

// Asks for the global id alone, so that callers find it in cells[0].
QueryFilter Named(const Share& share, const std::set<String>& globalIds) {
  return {.subFields = QuoteName(share.GlobalIdName()),
          .keyField = share.GlobalIdName(),
          .keys = {globalIds.begin(), globalIds.end()}};
}

// Starts with all of them and strikes out each that a row still bears at the moment; what is left
// has no row then. The filter takes its own copy of the ids, so erasing while the rows go by does
// not disturb it.
std::set<String> MissingAt(Scope& scope, const Share& share, Moment moment, std::set<String> globalIds) {
  if (globalIds.empty()) return globalIds;
  scope.ForEach(share, moment, Named(share, globalIds),
                [&](const Cell* cells, int64_t, const Projector*) { globalIds.erase(String(cells[0].View())); });
  return globalIds;
}

// As the rows were last, whether or not they are still there.
void ForEachFormerId(ITable& table, ImagePairs images, const Work<void(String globalId)>& visit) {
  const TableInfoPtr info = table.Info();
  const QueryFilter form{.subFields = QuoteName(info->fields[info->globalId].name)};
  const ComPtr<ICursor> rows = history::OpenImages(table, std::move(images), &ImagePair::after, &form);
  ForEachRow(*rows, [&](const Cell* cells) { visit(String(cells[0].View())); });
}

// Posing as a delete with the last image in `after` lets one form serve for rows that are gone and
// rows that are still there.
ImagePair LastImageOf(const TouchedRow& row) {
  return {.objectId = row.objectId, .kind = Change::Delete, .after = row.lastImage};
}

// There may be very many, of which few are written at a time.
std::set<String> StraysAmong(Scope& scope, const Participant& participant, std::span<const TouchedRow> touched) {
  std::set<String> found;
  // Looks at the touched rows and not at the strays: a stray that nobody wrote can neither have
  // been deleted nor have changed. The last image still gives the global id of a deleted row.
  if (participant.strays.empty() || touched.empty()) return found;
  ImagePairs images;
  for (const TouchedRow& row : touched) images.push_back(LastImageOf(row));
  ForEachFormerId(*scope.Open(*participant.share, 0), std::move(images), [&](String globalId) {
    if (participant.strays.contains(globalId)) found.insert(std::move(globalId));
  });
  return found;
}

// One finder serves all participants of a download, since what it learns of one share is used for
// those linked to it. The moment is fixed, so every answer describes the same state of the data.
class ChangeFinder {
 public:
  ChangeFinder(Scope& scope, Moment moment, bool sendMovedOut)
      : m_scope(scope), m_moment(moment), m_sendMovedOut(sendMovedOut) {}

  Changes Find(Participant& participant) {
    Changes changes;
    if (participant.downloads) {
      const Movement& movement = MovementOf(*participant.share, participant.since);
      // Inserts have to be settled first: the later steps put a row among the updates only if it
      // is not among them, so that the client does not get it twice.
      FindRows(participant, movement, &changes);
      // Else the copy's own rows tell what leaves it.
      if (!participant.showsOthers) FindDeletes(participant, participant.since, movement, &changes);
      if (participant.hasMissedSome) FindRowsThatAreBack(participant, movement, &changes);
      // A program saved the table whole, so every row that the filter lets through now goes out,
      // touched or not.
      if (participant.isWhole) {
        const Share& share = *participant.share;
        changes.updates.AddAll(Without(m_scope.Ids(share, m_moment, m_scope.Filter(share, m_moment)), changes.inserts));
      }
      // In between it may have been given rows that have left again.
      if (const Moment named = participant.generation; participant.hasMissedSome && named > participant.since)
        FindDeletes(participant, named, MovementOf(*participant.share, named), &changes);
    }
    // Apart from the download itself: a client that only uploads this time still learns what
    // became of its dropped edits.
    if (participant.hearsBack) FindCorrections(participant, &changes);
    return changes;
  }

 private:
  const Movement& MovementOf(const Share& share, Moment generation) {
    // Kept by share and generation, as links and the second look for deletes ask again. The call
    // below for a linked share adds entries to the same map, which leaves this reference valid.
    const auto [known, isNew] = m_movements.try_emplace({&share, generation});
    Movement& movement = known->second;
    if (!isNew) return movement;
    movement.touched = TouchedRows(m_scope, share, generation, m_moment);
    IdSet candidates;
    for (const TouchedRow& row : movement.touched) candidates.Add(row.objectId);
    // With such a filter a row can come or go without being written. Of {1, 2, 3} before and {2,
    // 3, 4} now, 1 and 4 become candidates.
    if (ReadsClock(share.filter.where.Text())) {
      const IdSet before = m_scope.Ids(share, generation, share.filter),
                  now = m_scope.Ids(share, m_moment, share.filter);
      candidates.AddAll(Without(before, now));
      candidates.AddAll(Without(now, before));
    }
    // Rows follow those that they hang on. Take a linked share with 5 and 6 before and 6 and 7
    // now: with a fixed key, what hung on 5 then and what hangs on 7 now are candidates; with a
    // key that can change, what hung on 5 or 6 then and what hangs on 6 or 7 now.
    for (const Share::Link& link : share.links) {
      const Movement& other = MovementOf(*link.other, generation);
      // A row that stays keeps its related rows, unless its key can change.
      const bool isFixed = link.others == link.other->Info().globalId;
      candidates.AddAll(
          m_scope.Related(share, link, generation, isFixed ? Without(other.were, other.are) : other.were));
      candidates.AddAll(m_scope.Related(share, link, m_moment, isFixed ? Without(other.are, other.were) : other.are));
    }
    // Candidates may be too many but not too few: membership is judged afresh for both moments,
    // and a row left out here goes unnoticed by all that follows.
    movement.were = m_scope.Members(share, generation, candidates);
    movement.are = m_scope.Members(share, m_moment, candidates);
    return movement;
  }

  // The client needs no echo of a row that nobody else has touched and that was stored as it was sent.
  static void FindRows(const Participant& participant, const Movement& movement, Changes* changes) {
    for (int64_t id : movement.are) {
      const TouchedRow* touch = movement.Touch(id);
      const bool was = movement.were.Contains(id);
      const bool isKnown = was || participant.added.Contains(id);
      // An untouched row is skipped if it belonged before, a touched one if its single write was
      // this upload's and stored as sent. A second write, or a value that the server changed,
      // sends it back.
      if (touch ? touch->times == 1 && isKnown && participant.asSent.Contains(id) : was) continue;
      (was || participant.uploaded.Contains(id) ? changes->updates : changes->inserts).Add(id);
    }
  }

  void ForEachGlobalId(const Share& share, Moment moment, QueryFilter filter,
                       const Work<void(String globalId)>& visit) const {
    // Overrides whatever the caller asked for, so that cells[0] is the global id.
    filter.subFields = QuoteName(share.GlobalIdName());
    m_scope.ForEach(share, moment, std::move(filter),
                    [&](const Cell* cells, int64_t, const Projector*) { visit(String(cells[0].View())); });
  }

  // By global id, since a row may have been deleted and added again.
  void FindDeletes(Participant& participant, Moment since, const Movement& movement, Changes* changes) const {
    const Share& share = *participant.share;
    const auto add = [&](String globalId) { changes->deletes.insert(std::move(globalId)); };
    // Rows that left the replica but still exist. They go as deletes only with `sendMovedOut`;
    // else they are left with the client and noted as strays below.
    const IdSet movedOut = m_scope.Ids(share, m_moment, {.ids = Without(movement.were, movement.are)});
    // Collects the ids of rows that stay as well; the last step strikes them out. If object 4 with
    // global id A was deleted and A added again as object 9, A is collected from 4 and struck out
    // for 9.
    ForEachGlobalId(share, since, {.ids = m_sendMovedOut ? movement.were : Without(movement.were, movedOut)}, add);
    FindPassersBy(participant, since, movement, add);
    FindLostStrays(participant, movement, add);
    if (!m_sendMovedOut) NoteStrays(m_scope, participant, movedOut, m_moment);
    // The client deleted these itself and needs no word of it.
    for (const String& globalId : participant.deleted) changes->deletes.erase(globalId);
    if (changes->deletes.empty()) return;
    ForEachGlobalId(share, m_moment, {.ids = movement.are},
                    [&](const String& globalId) { changes->deletes.erase(globalId); });
  }

  // Those that are gone, and those that lie outside where such rows are to go.
  void FindLostStrays(const Participant& participant, const Movement& movement,
                      const Work<void(String globalId)>& visit) const {
    const Share& share = *participant.share;
    std::set<String> written = StraysAmong(m_scope, participant, movement.touched);
    for (const String& globalId : MissingAt(m_scope, share, m_moment, std::move(written))) visit(globalId);
    // `strayedAt` is when a stray was last noted. If that is no later than the start of this
    // download, there is none to add, and reading them all is spared.
    if (!m_sendMovedOut || participant.strayedAt <= participant.since) return;
    const IdSet present = m_scope.Ids(share, m_moment, Named(share, participant.strays));
    ForEachGlobalId(share, m_moment, {.ids = Without(present, m_scope.Members(share, m_moment, present))}, visit);
  }

  // What the client has lost while the map showed others: strays, which nobody need have touched, and all that hangs on
  // them or on a row that was written meanwhile.
  void FindRowsThatAreBack(const Participant& participant, const Movement& movement, Changes* changes) {
    const Share& share = *participant.share;
    IdSet present = m_scope.Ids(share, m_moment, Named(share, participant.strays));
    for (const TouchedRow& row : movement.touched) present.Add(row.objectId);
    // What hangs on a row that is back is back too. This reads the linked share's entry in m_back,
    // which is empty until that share has had its turn, so participants have to come after those
    // that they hang on.
    for (const Share::Link& link : share.links)
      present.AddAll(m_scope.Related(share, link, m_moment, m_back[link.other]));
    m_back[&share] = m_scope.Members(share, m_moment, present);
    changes->updates.AddAll(Without(m_back[&share], changes->inserts));
  }

  // Rows that came and went: an upload may have brought them from the client, this one surely has.
  void FindPassersBy(const Participant& participant, Moment generation, const Movement& movement,
                     const Work<void(String globalId)>& visit) const {
    const Share& share = *participant.share;
    IdSet ids;
    for (const TouchedRow& row : movement.touched) {
      if (!movement.were.Contains(row.objectId) && !movement.are.Contains(row.objectId)) ids.Add(row.objectId);
    }
    // Takes out what exists in the table at either end, whether or not it belongs to the replica.
    // Between 10 and 20, a row added at 12 and deleted at 15 remains.
    for (Moment moment : {generation, m_moment}) ids = Without(ids, m_scope.Ids(share, moment, {.ids = ids}));
    if (ids.IsEmpty()) return;
    ImagePairs images, sent;
    // Rows from the client itself are reported whatever their values. Others are reported only if
    // their last image matches the share's filter.
    for (int64_t id : ids)
      (participant.uploaded.Contains(id) ? sent : images).push_back(LastImageOf(*movement.Touch(id)));
    const ComPtr<ITable> table = m_scope.Open(share, 0);
    history::KeepMatching(*table, share.filter, &images);
    ForEachFormerId(*table, std::move(images), visit);
    ForEachFormerId(*table, std::move(sent), visit);
  }

  // Rows whose edits were dropped come as the server has them; those that the client may not see, as deletes.
  void FindCorrections(Participant& participant, Changes* changes) const {
    if (participant.toCorrect.empty()) return;
    const Share& share = *participant.share;
    const QueryFilter named{.keyField = share.GlobalIdName(),
                            .keys = {participant.toCorrect.begin(), participant.toCorrect.end()}};
    const IdSet present = m_scope.Ids(share, m_moment, named), members = m_scope.Members(share, m_moment, present);
    if (participant.showsOthers) NoteStrays(m_scope, participant, present, m_moment);
    // All are taken for deletes at first, and those that belong to the replica are then struck out
    // and sent as updates. Of A, which belongs, and B, which is gone or outside, A goes as an
    // update and B as a delete.
    changes->deletes.insert(participant.toCorrect.begin(), participant.toCorrect.end());
    ForEachGlobalId(share, m_moment, {.ids = members},
                    [&](const String& globalId) { changes->deletes.erase(globalId); });
    changes->updates.AddAll(Without(members, changes->inserts));
  }

  Scope& m_scope;
  const Moment m_moment;
  const bool m_sendMovedOut;
  // The generation is part of the key because Find may ask for one share from `since` and again
  // from the generation that the client names.
  std::map<std::pair<const Share*, Moment>, Movement> m_movements;
  // By share, the rows that FindRowsThatAreBack found, for the shares that hang on them.
  std::map<const Share*, IdSet> m_back;
};

// The rows of a copy as it was made. While the map shows others, only what leaves these leaves the copy: today's map
// does not tell of rows that another had given it in between, and hides some that still belong to it.
class OwnRows {
 public:
  OwnRows(Scope& shown, const ReplicaDescription& description, Moment moment, bool sendMovedOut)
      : m_scope(shown.Version(), description), m_finder(m_scope, moment, sendMovedOut) {
    // The two scopes are matched by position, so both must list their shares in the same order.
    // Filters that read the clock get the dates of the shown scope, or the two would judge the
    // same row at different times.
    for (size_t i = 0; i < m_scope.Shares().size(); ++i) {
      Share& share = m_scope.Shares()[i];
      share.dates = shown.Shares()[i].dates;
      share.filter.where.SetDates(share.dates);
      m_shares[&shown.Shares()[i]] = &share;
    }
  }

  void AddDeletes(Participant& participant, Changes* changes) {
    // Works on a copy with these flags cleared, so that Find looks for deletes as if the map had
    // not changed and does not repeat the corrections. Inserts and updates found this way are
    // dropped, as today's map decides on those.
    Participant own = participant;
    own.share = m_shares.at(participant.share);
    own.showsOthers = own.hasMissedSome = own.hearsBack = false;
    changes->deletes.merge(m_finder.Find(own).deletes);
    // The search may have noted new strays on the copy; without this they would be lost.
    participant.strays = std::move(own.strays);
    participant.strayedAt = own.strayedAt;
  }

 private:
  // Declared ahead of the finder, which keeps a reference to it and is built from it.
  Scope m_scope;
  ChangeFinder m_finder;
  std::map<const Share*, const Share*> m_shares;  // by those of today's map
};

// Gives the kinds that there are rows of.
std::vector<Change> WriteChanges(Scope& scope, const Share& share, const DeltaTable& record, const Changes& changes,
                                 Moment moment, ISpatialReference* reference, DeltaWriter& delta, NamedRows& named) {
  std::vector<Change> kinds;
  const bool holdsErrors = named.HoldsErrors(share);
  for (const Change kind : {Change::Insert, Change::Update}) {
    QueryFilter filter{.subFields = ColumnList(share.fields),
                       .ids = kind == Change::Insert ? changes.inserts : changes.updates};
    if (filter.ids->IsEmpty()) continue;
    if (share.Info().shape >= 0) filter.outputReference = reference;
    // Without a reference of the replica's own, shapes stay in that of their table.
    DeltaRows& rows = delta.AddRows(record, kind, &share.fields, reference ? reference : share.entry->reference.Get());
    scope.ForEach(share, moment, std::move(filter), [&](const Cell* cells, int64_t, const Projector* projector) {
      rows.Add(cells, projector);
      if (holdsErrors) named.Note(share, cells);
    });
    kinds.push_back(kind);
  }
  if (changes.deletes.empty()) return kinds;
  DeltaRows& rows = delta.AddRows(record, Change::Delete, nullptr, nullptr);
  for (const String& globalId : changes.deletes) {
    // In the order of FieldsOfDeletes: the OID, left empty, and the global id.
    const Cell cells[] = {Cell(), Cell::OfText(globalId)};
    rows.Add(cells);
  }
  kinds.push_back(Change::Delete);
  return kinds;
}

}  // namespace

std::vector<TouchedRow> TouchedRows(Scope& scope, const Share& share, Moment from, Moment to) {
  if (share.Info().registration == Registration::NotVersioned) return {};
  Store& store = scope.Version().GetStore();
  return history::ReadTouched(store.Connection(), *store.History().State().HistoryOf(share.entry->id),
                              VersionOfRows(share.Info(), scope.Version().State()), from, to);
}

void NoteStrays(Scope& scope, Participant& participant, const IdSet& ids, Moment moment) {
  const Share& share = *participant.share;
  // Of `ids`, whatever does not belong to the replica at the moment becomes a stray. Where nothing
  // is downloaded, rows that the upload added count as strays even if they belong, since no
  // download confirms them.
  IdSet members = scope.Members(share, moment, ids);
  if (!participant.downloads) members = Without(Without(members, participant.added), participant.resent);
  const QueryFilter strays{.subFields = QuoteName(share.GlobalIdName()), .ids = Without(ids, members)};
  const auto note = [&](String globalId) {
    if (participant.deleted.contains(globalId)) return;
    participant.strays.insert(std::move(globalId));
    participant.strayedAt = moment;
  };
  scope.ForEach(share, moment, strays,
                [&](const Cell* cells, int64_t, const Projector*) { note(String(cells[0].View())); });
  // An upload may take away again what it has brought, with the row on which that hangs.
  const IdSet gone = Without(ids, scope.Ids(share, moment, {.ids = ids}));
  if (gone.IsEmpty()) return;
  ImagePairs images;
  // From moment - 1 to moment covers just what was written at the moment itself: for 20, after 19
  // and up to 20.
  for (const TouchedRow& row : TouchedRows(scope, share, moment - 1, moment)) {
    if (gone.Contains(row.objectId)) images.push_back(LastImageOf(row));
  }
  ForEachFormerId(*scope.Open(share, 0), std::move(images), note);
}

void ForgetStrays(Scope& scope, Participant& participant, Moment known) {
  // Strays noted later than what the client has heard are in an answer that it does not confirm,
  // so all of them are kept.
  if (participant.strays.empty() || participant.strayedAt > participant.heard) return;
  const Share& share = *participant.share;
  const std::set<String> written = StraysAmong(scope, participant, TouchedRows(scope, share, known, participant.heard));
  // Without a row at that generation the client has had the delete. Only strays written since
  // `known` are looked at, which keeps a long list cheap.
  for (const String& globalId : MissingAt(scope, share, participant.heard, written)) participant.strays.erase(globalId);
  if (written.empty()) return;
  // Those that belong to the replica again came to the client as rows. A stray that still exists
  // outside stays on the list.
  const IdSet present = scope.Ids(share, participant.heard, Named(share, written));
  const QueryFilter members{.subFields = QuoteName(share.GlobalIdName()),
                            .ids = scope.Members(share, participant.heard, present)};
  scope.ForEach(share, participant.heard, members, [&](const Cell* cells, int64_t, const Projector*) {
    participant.strays.erase(String(cells[0].View()));
  });
}

bool Download(Scope& scope, std::span<Participant> participants, const Replica& replica, Moment moment,
              bool sendMovedOut, const path& file) {
  ChangeFinder finder(scope, moment, sendMovedOut);
  // Built at the first participant that needs it, since it calls for a second scope.
  std::optional<OwnRows> own;
  NamedRows named(scope);
  std::optional<DeltaWriter> delta;
  std::vector<ScriptTable> script;
  for (Participant& participant : participants) {
    Changes changes = finder.Find(participant);
    if (participant.showsOthers && participant.downloads) {
      if (!own) own.emplace(scope, replica.description, moment, sendMovedOut);
      // After Find, so that strays noted by the corrections are in the copy that it works on.
      own->AddDeletes(participant, &changes);
    }
    // Every participant gets its entry, even one without changes, so that the script can move its
    // generation on.
    ScriptTable& table = script.emplace_back(ScriptTable{.share = participant.share,
                                                         .lastChange = participant.lastChange,
                                                         .isWhole = participant.isWhole && participant.downloads,
                                                         .hidden = participant.hidden,
                                                         .hasMissedSome = participant.hasMissedSome});
    // A client that names generation 12 and downloads up to 20 gets 12 to 20; if it does not
    // download, 12 to 12.
    if (participant.namesGeneration) table.from = table.to = participant.generation;
    if (participant.downloads) table.to = moment;
    // Nothing to tell of this table, so it gets no record; if that holds for all of them, no file
    // is begun.
    if (changes.IsEmpty() && participant.results.empty() && participant.lastChange <= 0 && !table.isWhole) continue;

    if (!delta) {
      const DeltaHeader header = {replica.id, replica.serverGen, replica.siblingGen, SyncDirection::Download,
                                  replica.target};
      delta.emplace(file.native(), header);
    }
    DeltaTable record = RecordOf(*participant.share, replica);
    record.lastChange = participant.lastChange;
    // Ahead of results and rows, because the first mention of a table fixes its record,
    // `lastChange` included.
    delta->AddTable(record);
    for (const DeltaResult& result : participant.results) delta->AddResult(record, result);
    table.kinds =
        WriteChanges(scope, *participant.share, record, changes, moment, replica.description.reference, *delta, named);
  }
  // The script needs the entries of all participants and the rows noted in `named`, so it can be
  // made only after the loop.
  if (delta) delta->Close(DownloadScript(replica, script, named, moment));
  return delta.has_value();
}

}  // namespace kelvo::replicas
