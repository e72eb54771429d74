/*
 * Keeps parts and wholes together when a version takes in what DEFAULT has changed, when rows of a
 * version are restored, and when a version is posted. For the first two, a Families object reads
 * the links once and works off lists: a delete queues the keys of wholes that may be gone, a
 * restore queues the wholes and parts that have to follow, until the lists are empty. What a
 * reunion changes gathers in m_changed and is returned as conflicts. For a post, PostedLink writes
 * nothing: it compares DEFAULT, already written, with the version's own rows and fails at the
 * first row that would lose its whole or bind wrong units. TwinsInDefault and FindOtherProposals
 * only search for rows of DEFAULT that give way to rows of the version.
 */
#include "geodatabase/history/parts.h"

#include "base/text.h"
#include "geodatabase/controllers.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/part_links.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo::history {
namespace {

IdSet IdsOf(const KeyedRows& rows) {
  IdSet ids;
  for (const KeyedRow& row : rows) ids.Add(row.objectId);
  return ids;
}

// Those that the version has written or deleted of these features, which it may have deleted too.
IdSet ChangedMaps(const PartLink& link, int64_t version, const IdSet& features) {
  // A map is tied to its feature by key, not by object id. Features that the version still has
  // give their keys here; those that it deleted are no longer present, so the loop below takes
  // their keys from the images of the deletes.
  Keys keys = KeysOf(link.whole.Present(version, features));
  for (const KeyedRow& gone : link.whole.Own(version, true)) {
    if (features.Contains(gone.objectId)) keys.insert(gone.key);
  }
  IdSet maps;
  // Two passes, first over the maps that the version has written and then over those that it has
  // deleted, so that a model is taken as a whole.
  for (const bool deleted : {false, true}) {
    for (const KeyedRow& map : link.part.Own(version, deleted)) {
      if (keys.contains(map.key)) maps.Add(map.objectId);
    }
  }
  return maps;
}

// The item leaves the list before anybody works on it, since that work may append to the same list
// and move its elements. The list must not be empty.
template <class T>
T TakeLast(std::vector<T>* list) {
  T last = std::move(list->back());
  list->pop_back();
  return last;
}

// Deletes and brings back rows of one version, past rules and editor tracking: nobody has edited their values.
class Families {
 public:
  // The links are read once and thinned out here. After that m_links must keep its size, because
  // the lists of work hold pointers into it.
  Families(HistoryState& state, int64_t version) : m_state(state), m_version(version), m_links(ReadPartLinks(state)) {
    // What a class without versions has is the same for all: a branch cannot mend it.
    std::erase_if(m_links, [](const PartLink& link) { return !link.whole.HasVersions() || !link.part.HasVersions(); });
  }

  // The order matters: twins, units, models and records are settled first, then deletes and
  // returns alternate until nothing moves, and mentions come last, when it is known which features
  // stay gone. The result is moved out at the end, so an object serves for one call.
  RowConflicts Reunite(Moment formerAncestor, const RowsByDataset& kept, Moment before) {
    // Suppose that DEFAULT has added row 17 and the version row 42 for the same thing. What names
    // 17 is turned to 42 first, and then 17 is deleted. The other way round, those rows would
    // count as parts of a whole that is gone and be deleted with it.
    for (const ClassHistoryPtr& history : m_state.VersionedClasses()) {
      const std::map<int64_t, int64_t> twins = TwinsInDefault(m_state, *history, m_version, formerAncestor);
      IdSet theirs;
      for (const auto& [twin, own] : twins) theirs.Add(twin);
      if (!twins.empty()) TakeOverRelated(*history, twins);
      Delete(*history, theirs);
    }
    LetMentionsFollow(before);
    for (const PartLink& link : m_links) {
      // A class without kept features still gets its call, with an empty set, because maps that
      // the version has written itself have to be looked at too.
      if (const auto features = kept.find(link.whole.Class().id); link.isModel)
        KeepModels(link, features == kept.end() ? IdSet() : features->second, before);
      if (link.isRecord) KeepRecords(link, before);
    }
    // These rows go without an entry among the conflicts.
    for (const auto& [dataset, ids] : FindOtherProposals(m_state, m_version)) {
      Delete(*m_state.HistoryOf(dataset), ids, false);
    }
    // Deletes first, so that no whole comes back for a part that goes anyway.
    do {
      // Every round offers the deleted wholes of all links again, since a row that the last round
      // brought back may hang on one of them. The second search for rows to bring back runs only
      // when the first finds nothing, and whatever either of them finds starts another round. Rows
      // already in m_changed are not brought back again, so the rounds come to an end.
      for (const PartLink& link : m_links) m_goneWholes.emplace_back(&link, KeysOf(link.whole.Own(m_version, true)));
      DeletePartsOfGoneWholes();
    } while (BringBackWhatDefaultDeleted(formerAncestor) || BringBackWhatWentAlong(formerAncestor, before));
    for (const PartLink& link : m_links) {
      if (!link.isMention) continue;
      KeyedRows mentions = link.part.Own(m_version, false);
      // Only a whole that the version lacks and that DEFAULT deleted after the former ancestor
      // takes its mentions along. This has to follow the loop, which may have brought that whole
      // back for the sake of another link.
      const Keys gone = KeysOf(link.whole.Deleted(0, formerAncestor, link.whole.Missing(m_version, KeysOf(mentions))));
      std::erase_if(mentions, [&](const KeyedRow& row) { return !gone.contains(row.key); });
      Delete(link.part.Class(), IdsOf(mentions), false);
    }
    // A part that the version itself has added to a whole that it had deleted is no matter of DEFAULT's.
    std::erase_if(m_changed, [&](const auto& changed) { return !WasInDefault(changed.first); });
    // Moving leaves the member without its contents, which is harmless as nothing reads it
    // afterwards.
    return std::move(m_changed);
  }

  // Rows to restore go before needed wholes, so that a whole which the version deleted and has not
  // posted returns by taking back that delete. Only what is missing after that is inserted anew.
  // Parts are deleted when both lists are empty, since a whole that is missing halfway may still
  // come back.
  void Restore(int32_t dataset, const IdSet& objectIds) {
    m_toRestore.emplace_back(dataset, objectIds);
    while (!m_toRestore.empty() || !m_neededWholes.empty()) {
      if (!m_toRestore.empty()) {
        const auto [next, ids] = TakeLast(&m_toRestore);
        RestoreInClass(next, ids);
      } else {
        auto [end, wholes] = TakeLast(&m_neededWholes);
        BringBackMissing(*end, std::move(wholes));
      }
    }
    DeletePartsOfGoneWholes();
    // What a restore brings together may have been divided meanwhile.
    for (const auto& [restored, ids] : m_restored) {
      RefuseTwins(restored, ids);
      const ComPtr<ITable> table = m_state.store.At({.branch = m_version})->OpenTable(restored);
      if (!table->Entry()->controllers.empty()) ShowAgain(*table, ids);
    }
  }

 private:
  bool WasInDefault(const std::pair<int32_t, int64_t>& row) {
    const ClassHistoryPtr history = m_state.HistoryOf(row.first);
    // An image with h_version 0 belongs to DEFAULT, so a row that DEFAULT had and has deleted
    // still counts. A row that only the version has ever had matches neither condition.
    return QueryNumber(Connection(), history->Sql(R"(SELECT EXISTS (SELECT 1 FROM $T WHERE $key = ?1)
        OR EXISTS (SELECT 1 FROM $H WHERE fid = ?1 AND h_version = 0))"),
                       row.second) != 0;
  }

  // What one side says of a row it says of the units that the row has there, though the other has divided the row or
  // combined it with another.
  void LetMentionsFollow(Moment before) {
    // Grouped by the table of the mentions, since several links may lead to the same table, one
    // for each end of an association. Both sides are collected for all links before the first
    // write, because writing would change what the searches find.
    std::map<int32_t, std::pair<IdSet, IdSet>> mentions;
    for (const PartLink& link : m_links) {
      if (!link.hasUnits) continue;
      auto& [mine, theirs] = mentions[link.part.Class().id];
      mine.AddAll(PartsOfChanged(link, m_version, link.part.Own(m_version, false), kPresent, before));
      // The wholes that the version has written or deleted are those whose units may differ from
      // what DEFAULT's mentions assume.
      Keys changed = KeysOf(link.whole.Own(m_version, false));
      changed.merge(KeysOf(link.whole.Own(m_version, true)));
      theirs.AddAll(link.part.Changed(m_version, changed, kPresent, before));
    }
    const auto at = [&](const RowState& state, int32_t dataset) { return m_state.store.At(state)->OpenTable(dataset); };
    for (auto& [dataset, sides] : mentions) {
      const ComPtr<ITable> table = at({.branch = m_version}, dataset), earlier = at({m_version, before}, dataset);
      IdSet added;
      // A mention that the version already had at that earlier moment is no addition of DEFAULT's
      // and is left out.
      for (const int64_t id : sides.second) {
        if (earlier->Count({.ids = IdSet{id}}) == 0) added.Add(id);
      }
      // Each side is read against the state in which its rows were made: the version at the
      // earlier moment for its own, DEFAULT for the added ones.
      Receive(*table, sides.first, {}, earlier);
      Receive(*table, added, {}, at({}, dataset));
    }
  }

  // What is related to a twin by its object id goes over to the row that stays. Whether there was any.
  bool TakeOverRelated(const ClassHistory& history, const std::map<int64_t, int64_t>& twins) {
    // Keys travel as JSON, and an object id in JSON is its plain decimal text, so std::to_string
    // gives the same form as the keys that Present returns. With twin 17 and own row 42, stays
    // maps "17" to 42, and a related row with key "17" gets 42 in its field.
    bool any = false;
    std::map<String, int64_t> stays;
    Keys keys;
    for (const auto& [twin, own] : twins) {
      stays[std::to_string(twin)] = own;
      keys.insert(std::to_string(twin));
    }
    for (const auto& [dataset, field] : ColumnsOfObjectIds(m_state, history)) {
      const LinkEnd end(m_state, dataset, field);
      // A class without versions has one set of rows for all branches, so it is passed over
      // instead of being changed for everybody.
      const KeyedRows related = end.HasVersions() ? end.Present(m_version, keys) : KeyedRows();
      if (related.empty()) continue;
      SqliteStatement write(Connection(),
                            end.Class().Sql("UPDATE $view SET $field = ? WHERE $key = ?",
                                            {{"view", ViewToWrite(end.Class())}, {"field", QuoteName(field)}}));
      for (const KeyedRow& row : related) {
        if (const auto own = stays.find(row.key); own != stays.end()) write.Run(own->second, row.objectId);
      }
      any = true;
    }
    return any;
  }

  // As in any conflict the version wins, and the files of two models would be none. A feature that stays as the version
  // has it stays with the model that its box is of.
  void KeepModels(const PartLink& link, const IdSet& features, Moment before) {
    // The keys cover the features whose maps the version has written and those that stay as the
    // version has them. If the version had maps 1 and 2 before, and now has 2 with other values
    // and a new 3, then 2 and 3 are deleted, and 1 and 2 are inserted with their former values.
    Keys keys = KeysOf(link.part.Own(m_version, false));
    keys.merge(KeysOf(link.whole.Present(m_version, features)));
    const ClassHistory& maps = link.part.Class();
    // This has to be found before the delete below, which changes the present state that it
    // compares with.
    const IdSet lost = link.part.Changed(m_version, keys, before, kPresent);
    Delete(maps, link.part.Changed(m_version, keys, kPresent, before));
    if (lost.IsEmpty()) return;
    SqliteStatement bringBack(
        Connection(), maps.Sql("INSERT INTO $view($key $columns) SELECT $key $columns FROM ($rows) WHERE $key = ?",
                               {{"view", ViewToWrite(maps)},
                                {"columns", maps.Each(", $column")},
                                {"rows", maps.Rows(std::to_string(m_version), std::to_string(before))}}));
    for (const int64_t id : lost) bringBack.Run(id);
  }

  // Those that the version has deleted, and that DEFAULT has used since.
  void KeepRecords(const PartLink& link, Moment before) {
    const ClassHistory& records = link.whole.Class();
    KeyedRows gone = link.whole.Own(m_version, true);
    // A deleted record whose key another row of the version has by now is not missing, and needs
    // no return.
    const Keys missing = link.whole.Missing(m_version, KeysOf(gone));
    // Only rows that have changed since the earlier moment count as a use. If the version deleted
    // record R, and DEFAULT has since let a row name R, then R comes back; a row that named R
    // before and is unchanged does not bring it.
    const Keys used = KeysOf(link.part.Present(m_version, link.part.Changed(m_version, missing, kPresent, before)));
    std::erase_if(gone, [&](const KeyedRow& record) { return !used.contains(record.key); });
    if (gone.empty()) return;
    // Taking back the version's delete lets the row of DEFAULT show through again, so no values
    // have to be copied. This does not pass through ViewToWrite, which is why the change is noted
    // separately.
    TakeBackOwnChanges(m_state, records, m_version, IdsOf(gone));
    m_state.store.Edits().NoteChange(records.id, 0, {});
    for (const KeyedRow& record : gone) m_changed[{records.id, record.objectId}] = ConflictCategory::DeleteUpdate;
  }

  void DeletePartsOfGoneWholes() {
    while (!m_goneWholes.empty()) {
      // The queued keys are mere candidates. Whether their wholes are gone is asked now, so one
      // that has come back in the meantime, or whose key another row has, keeps its parts. Delete
      // queues the keys of what it removes, and so the loop goes down through parts of parts.
      auto [link, keys] = TakeLast(&m_goneWholes);
      if (link->isRecord) continue;
      const IdSet parts = IdsOf(link->part.Present(m_version, link->whole.Missing(m_version, std::move(keys))));
      if (link->owned) {
        const auto& [pairs, rows] = *link->owned;
        // The owned rows are found through their pairs, so they have to be deleted while the pairs
        // are still there.
        Delete(rows.Class(), IdsOf(rows.Present(m_version, KeysOf(pairs.Present(m_version, parts)))));
      }
      Delete(link->part.Class(), parts, !link->isMention);
    }
  }

  // Those of these parts whose whole the version does not have.
  IdSet LeftBehind(const PartLink& link, KeyedRows parts) {
    const Keys missing = link.whole.Missing(m_version, KeysOf(parts));
    std::erase_if(parts, [&](const KeyedRow& part) { return !missing.contains(part.key); });
    return IdsOf(parts);
  }

  // One level of wholes; whether there were any. A whole that was gone before the version began stays so.
  bool BringBackWhatDefaultDeleted(Moment since) {
    // If the version has edited a part with key K and DEFAULT has deleted the whole with K after
    // `since`, the whole returns. Missing leaves out wholes that the version has, and Deleted
    // leaves out those that DEFAULT deleted earlier.
    bool any = false;
    const auto bringBack = [&](const LinkEnd& wholes, Keys keys) {
      for (const KeyedRow& row : wholes.Deleted(0, since, wholes.Missing(m_version, std::move(keys)))) {
        // A row that this run has deleted or brought back itself is settled; without the test the
        // rounds could undo each other's work.
        if (!m_changed.contains({wholes.Class().id, row.objectId})) any |= BringBackWhole(wholes.Class(), row);
      }
    };
    for (const PartLink& link : m_links) {
      if (link.isMention) continue;
      bringBack(link.whole, KeysOf(link.part.Own(m_version, false)));
      if (!link.owned) continue;
      // A row that DEFAULT deleted with its whole finds it only through its pair.
      const auto& [pairs, rows] = *link.owned;
      // DEFAULT is asked here and not the version: the version has these rows, being its own, so
      // for it none would be missing. What counts is that DEFAULT has lost the row, and the pair
      // with it.
      bringBack(pairs, rows.Missing(0, KeysOf(rows.Own(m_version, false))));
    }
    return any;
  }

  // What DEFAULT deleted along with the rows that stay or are back. One level; whether there was any.
  bool BringBackWhatWentAlong(Moment since, Moment before) {
    bool any = false;
    for (const PartLink& link : m_links) {
      if (!link.isOwner) continue;
      // Wholes that the version has of its own and DEFAULT lacks were either deleted there or
      // added by the version. The next line keeps the former, as DEFAULT has no delete of a row
      // that it never had.
      const Keys kept = link.whole.Missing(0, KeysOf(link.whole.Own(m_version, false)));
      const Keys deleted = KeysOf(link.whole.Deleted(0, since, kept));
      for (const KeyedRow& part : link.part.DeletedWith(link.whole, deleted, m_version, before)) {
        if (m_changed.contains({link.part.Class().id, part.objectId})) continue;
        BringBack(link.part.Class(), part);
        any = true;
      }
    }
    return any;
  }

  // The caller may name rows that the version has not changed; their families stay as they are.
  void RestoreInClass(int32_t dataset, const IdSet& objectIds) {
    // Keys have to be read before the changes are taken back. A row that the version added
    // disappears with that, and one whose key was edited gets its old key; in both cases the parts
    // are found only by the key from before.
    std::vector<std::pair<const PartLink*, Keys>> keysBefore;
    for (const PartLink& link : m_links) {
      if (link.whole.Class().id != dataset) continue;
      keysBefore.emplace_back(&link, KeysOf(link.whole.Present(m_version, objectIds)));
      // The maps are looked up before the step below as well, since a deleted feature gives its
      // key only as long as the version's delete exists.
      if (link.isModel) m_toRestore.emplace_back(link.part.Class().id, ChangedMaps(link, m_version, objectIds));
    }
    const IdSet restored = TakeBackOwnChanges(m_state, *m_state.HistoryOf(dataset), m_version, objectIds);
    m_state.store.Edits().NoteChange(dataset, 0, {});
    m_restored[dataset].AddAll(restored);
    for (auto& [link, before] : keysBefore) {
      // The keys from before are needed here and then moved into the list, so these two steps
      // cannot change places.
      if (link->isAttachment || link->isMention) RestorePartsOf(*link, restored, before);
      m_goneWholes.emplace_back(link, std::move(before));
    }
    RestoreWholes(dataset, restored);
  }

  // A row that comes back may have been added anew meanwhile, under its global id.
  void RefuseTwins(int32_t dataset, const IdSet& restored) const {
    const ClassHistoryPtr history = m_state.HistoryOf(dataset);
    if (!history->FindColumn(history->globalIdName)) return;
    const LinkEnd rows(m_state, dataset, history->globalIdName);
    std::map<String, int64_t> known;
    // The inner search gives the global ids of the restored rows, the outer one every row of the
    // version that has one of them. A restored row thus finds itself, and a second row under the
    // same id is its twin: with rows 5 and 9 under one id, 5 enters the map and 9 is refused.
    for (const KeyedRow& row : rows.Present(m_version, KeysOf(rows.Present(m_version, restored)))) {
      const auto [twin, isOnly] = known.emplace(row.key, row.objectId);
      if (isOnly) continue;
      Fail(E_INVALIDARG, Format("The rows %d and %d of %s have the same global id: restore them together.",
                                twin->second, row.objectId, history->name));
    }
  }

  // Attachments are no layer, so nobody could ask for them himself. Of an association both features must be there.
  void RestorePartsOf(const PartLink& link, const IdSet& wholes, const Keys& keysBefore) {
    Keys cameBack = KeysOf(link.whole.Present(m_version, wholes));
    // A whole that was there already, and was only changed, does not bring back the parts that the
    // version deleted from it on purpose.
    std::erase_if(cameBack, [&](const String& key) { return keysBefore.contains(key); });
    if (cameBack.empty()) return;
    KeyedRows parts = link.part.Own(m_version, true);
    std::erase_if(parts, [&](const KeyedRow& part) { return !cameBack.contains(part.key); });
    IdSet ids = IdsOf(parts);
    // For a mention, each link of the same table is asked in turn, and the set shrinks with each
    // one, so an association returns only if none of its ends is missing. For attachments the
    // condition skips the loop.
    for (const PartLink& other : m_links) {
      if (ids.IsEmpty() || !link.isMention || other.part.Class().id != link.part.Class().id) continue;
      KeyedRows same = other.part.Own(m_version, true);
      std::erase_if(same, [&](const KeyedRow& part) { return !ids.Contains(part.objectId); });
      const IdSet lost = LeftBehind(other, std::move(same));
      IdSet kept;
      for (const int64_t id : ids) {
        if (!lost.Contains(id)) kept.Add(id);
      }
      ids = std::move(kept);
    }
    if (!ids.IsEmpty()) m_toRestore.emplace_back(link.part.Class().id, std::move(ids));
  }

  // First by taking back the version's own deletes.
  void RestoreWholes(int32_t dataset, const IdSet& parts) {
    for (const PartLink& link : m_links) {
      if (link.part.Class().id != dataset) continue;
      // A part can need a whole only if the version lacks it now. The moment 0 sets no lower
      // limit, so deletes count however old they are.
      const Keys missing = link.whole.Missing(m_version, KeysOf(link.part.Present(m_version, parts)));
      KeyedRows wholes = link.whole.Deleted(m_version, 0, missing);
      if (wholes.empty()) continue;
      // The same wholes go into both lists. The first takes back what can be taken back, and the
      // second is worked off later and finds what is missing even then.
      m_toRestore.emplace_back(link.whole.Class().id, IdsOf(wholes));
      m_neededWholes.emplace_back(&link.whole, std::move(wholes));
    }
  }

  // A delete that was posted cannot be taken back: such a whole becomes a new row of the version.
  void BringBackMissing(const LinkEnd& end, KeyedRows wholes) {
    const Keys missing = end.Missing(m_version, KeysOf(wholes));
    std::erase_if(wholes, [&](const KeyedRow& whole) { return !missing.contains(whole.key); });
    if (wholes.empty()) return;
    for (const KeyedRow& whole : wholes) BringBackWhole(end.Class(), whole);
    // The returned wholes may be parts themselves, so the search goes up one level further.
    RestoreWholes(end.Class().id, IdsOf(wholes));
  }

  // Removes the rows in the version but leaves their parts to DeletePartsOfGoneWholes, which the
  // caller has to reach afterwards. An empty set returns at once, so no change is noted for it.
  void Delete(const ClassHistory& history, const IdSet& objectIds, bool isConflict = true) {
    if (objectIds.IsEmpty()) return;
    for (const PartLink& link : m_links) {
      if (link.whole.Class().id == history.id) {
        // The keys are read before the rows go, since Present would not find them afterwards.
        m_goneWholes.emplace_back(&link, KeysOf(link.whole.Present(m_version, objectIds)));
      }
    }
    SqliteStatement remove(Connection(),
                           history.Sql("DELETE FROM $view WHERE $key = ?", {{"view", ViewToWrite(history)}}));
    for (const int64_t id : objectIds) {
      remove.Run(id);
      if (isConflict) m_changed[{history.id, id}] = ConflictCategory::DeleteUpdate;
    }
  }

  // Where the row has been added anew, its parts go over to that one. Whether anything has changed.
  bool BringBackWhole(const ClassHistory& history, const KeyedRow& row) {
    // If row 17 was deleted and the version has the same global id on row 42, then 17 stays gone
    // and what names 17 turns to 42. When nothing names 17 the answer is false, which keeps the
    // rounds of Reunite from going on for ever.
    if (const int64_t anew = FindAnew(history, row)) return TakeOverRelated(history, {{row.objectId, anew}});
    BringBack(history, row);
    return true;
  }

  // With the last values, which the image of its delete has.
  void BringBack(const ClassHistory& history, const KeyedRow& row) {
    // The row returns under its old object id, so whatever names it by that id fits again. The
    // image of the row has to come from the history of this same class.
    const String view = ViewToWrite(history);
    Connection().Execute(
        history.Sql("INSERT INTO $view($key $columns) SELECT fid $images FROM $H WHERE h_id = ?",
                    {{"view", view}, {"columns", history.Each(", $column")}, {"images", history.Each(", $image")}}),
        row.image);
    m_changed[{history.id, row.objectId}] = ConflictCategory::UpdateDelete;
  }

  // The row that the version has under the global id of a deleted one; 0 for none.
  int64_t FindAnew(const ClassHistory& history, const KeyedRow& deleted) {
    // A class without global ids has no way to recognise such a row, so there the deleted row
    // itself is brought back.
    const HistoryColumn* globalId = history.FindColumn(history.globalIdName);
    if (!globalId) return 0;
    return QueryNumber(Connection(),
                       history.Sql("SELECT $key FROM ($rows) WHERE $column = (SELECT $image FROM $H WHERE h_id = ?)",
                                   {{"rows", history.Rows(std::to_string(m_version), std::to_string(kPresent))},
                                    {"column", globalId->inTable},
                                    {"image", globalId->inImages}}),
                       deleted.image);
  }

  // The statements that write through a branch view get its name here, because three things must
  // precede them: the view has to exist, the shared state has to know the branch being written,
  // and the change has to be noted.
  const String& ViewToWrite(const ClassHistory& history) {
    m_state.NeedBranchView(history.id);
    m_state.branchBeingWritten = m_version;
    m_state.store.Edits().NoteChange(history.id, 0, {});
    return history.branchView;
  }

  SqliteConnection& Connection() { return m_state.store.Connection(); }

  HistoryState& m_state;
  int64_t m_version;
  // Fixed after the constructor; the lists below point to its elements.
  std::vector<PartLink> m_links;
  // Lists in place of recursion: a class may be composed of itself to any depth.
  std::vector<std::pair<const PartLink*, Keys>> m_goneWholes;  // keys whose wholes may be gone
  std::vector<std::pair<int32_t, IdSet>> m_toRestore;
  // Wholes that RestoreWholes has also put on m_toRestore, kept with their images in case taking
  // back does not suffice.
  std::vector<std::pair<const LinkEnd*, KeyedRows>> m_neededWholes;
  RowConflicts m_changed;
  RowsByDataset m_restored;
};

// Looks at one link after a post has written DEFAULT, while the posted images still count as the version's own.
class PostedLink {
 public:
  // The link and the posted rows are held by reference and have to outlive the object.
  PostedLink(const PartLink& link, int64_t version, Moment ancestor, const RowsByDataset& posted)
      : m_link(link), m_version(version), m_ancestor(ancestor), m_posted(posted) {}

  void CheckPostedParts() const {
    // Starts from the rows that this post has written and asks which of their wholes DEFAULT
    // lacks. A missing whole that neither the version holds back nor anybody has deleted since the
    // ancestor raises no objection if its class has versions: it was gone before.
    const KeyedRows parts = Own(m_link.part, false, true);
    const Keys missing = m_link.whole.Missing(0, KeysOf(parts));
    if (missing.empty()) return;
    const Keys keptBack = KeysOf(Own(m_link.whole, false, false));
    Keys deleted = KeysOf(m_link.whole.Deleted(0, m_ancestor, missing)),
         own = KeysOf(m_link.whole.Own(m_version, true));
    // Whoever deletes a record in use himself may do so.
    if (m_link.isRecord) {
      // For a record the version's own deletes are taken out of the set, while for other wholes
      // they are added to it.
      std::erase_if(deleted, [&](const String& key) { return own.contains(key); });
    } else {
      deleted.merge(own);
    }
    for (const KeyedRow& part : parts) {
      if (!missing.contains(part.key)) continue;
      // A whole that waits in the version is asked for first, since posting it along helps,
      // whereas reconciling would not.
      if (keptBack.contains(part.key)) Refuse(E_INVALIDARG, part, "Post the two together.");
      if (!m_link.whole.HasVersions()) Refuse(E_INVALIDARG, part, "Delete it in the version.");
      if (deleted.contains(part.key)) Refuse(E_NOT_RECONCILED, part, "Reconcile first.");
    }
  }

  // A row may have been divided without the associations that bind its units, or the other way round. One that names
  // none binds those that its row had where it was made.
  void CheckPostedUnits(SqliteConnection& connection, bool isChoice) const {
    if (!m_link.hasUnits || m_link.firstUnit.empty()) return;
    const ClassHistory &whole = m_link.whole.Class(), &part = m_link.part.Class();
    const String version = std::to_string(m_version), present = std::to_string(kPresent);
    // Looks in DEFAULT for pairs that do not fit. With units named, they must lie within the row:
    // 2 to 4 does not fit a row of 1 to 3. With none named, the row's units must equal those that
    // it has in the version, if the version has the association, or else those at the ancestor. IS
    // NOT also compares nulls, where <> would give null and let a difference pass.
    const String pairs = Fill(R"(SELECT p.$partKey FROM $wholes w, $parts p WHERE w.$id = p.$field AND $holds AND CASE
          WHEN p.$from IS NOT NULL THEN p.$from < w.$first OR p.$to > w.$last
          WHEN EXISTS (SELECT 1 FROM ($partsOfVersion) WHERE $partKey = p.$partKey)
          THEN (w.$first, w.$last) IS NOT (SELECT $first, $last FROM ($wholesOfVersion) WHERE $wholeKey = w.$wholeKey)
          ELSE (w.$first, w.$last) IS NOT (SELECT $first, $last FROM ($wholesBefore) WHERE $wholeKey = w.$wholeKey)
          END)",
                              {{"partKey", QuoteName(part.keyName)},
                               {"wholeKey", QuoteName(whole.keyName)},
                               {"wholesOfVersion", whole.Rows(version, present)},
                               {"partsOfVersion", part.Rows(version, present)},
                               {"wholesBefore", whole.Rows("", std::to_string(m_ancestor))},
                               {"wholes", QuoteName(whole.tableName)},
                               {"parts", QuoteName(part.tableName)},
                               {"id", QuoteName(m_link.whole.Field())},
                               {"field", QuoteName(m_link.part.Field())},
                               {"holds", m_link.part.Holds("p")},
                               {"from", m_link.firstUnit},
                               {"to", m_link.lastUnit},
                               {"first", kFirstUnitField},
                               {"last", kLastUnitField}});
    // Asked once for posted rows of the whole and once for posted associations, since either may
    // have come without the other. A mismatch that this post has not touched does not stop it.
    for (const auto& [row, end] : {std::pair("w", &whole), {"p", &part}}) {
      const auto posted = m_posted.find(end->id);
      if (posted == m_posted.end()) continue;
      std::vector<String> ids;
      for (const int64_t id : posted->second) ids.push_back(std::to_string(id));
      // The ids travel as one JSON array, such as [3,8], so one parameter serves for any number of
      // them. The added condition joins the AND chain that the CASE ends.
      const int64_t id = QueryNumber(
          connection, Format("%s AND %s.%s IN (SELECT value FROM json_each(?))", pairs, row, QuoteName(end->keyName)),
          "[" + Join(ids, ",") + "]");
      if (id == 0) continue;
      Fail(isChoice ? E_INVALIDARG : E_NOT_RECONCILED,
           Format("Row %d of %s would bind units that its row of %s does not have. %s", id, part.name, whole.name,
                  isChoice ? "Post the two together." : "Reconcile first."));
    }
  }

  void CheckPostedDeletes() const {
    // The opposite direction: wholes that this post deleted, and rows that still have their keys
    // in DEFAULT. If another row of DEFAULT has the key, nothing is left behind.
    KeyedRows left = m_link.part.Present(0, m_link.whole.Missing(0, KeysOf(Own(m_link.whole, true, true))));
    if (m_link.isRecord && !left.empty()) {
      std::map<int64_t, String> known;
      // Where the version too still names the deleted record, the row may stay. Only rows that the
      // version lacks or has under another key remain to be refused.
      for (KeyedRow& part : m_link.part.Present(m_version, IdsOf(left))) known[part.objectId] = std::move(part.key);
      std::erase_if(left, [&](const KeyedRow& part) { return known[part.objectId] == part.key; });
    }
    if (left.empty()) return;
    const KeyedRow& part = left.front();
    if (!m_link.part.HasVersions()) Refuse(E_INVALIDARG, part, "Its class has no versions: delete it first.");
    const KeyedRows inVersion = m_link.part.Present(m_version, IdSet{part.objectId});
    // The version has dealt with the part, by deleting it or by giving it to another whole, but
    // DEFAULT does not have that yet, so posting both helps. Otherwise the part is as DEFAULT has
    // it, and only reconciling lets the version deal with it.
    const bool isKeptBack = IdsOf(m_link.part.Own(m_version, true)).Contains(part.objectId) ||
                            (!inVersion.empty() && inVersion.front().key != part.key &&
                             IdsOf(m_link.part.Own(m_version, false)).Contains(part.objectId));
    if (isKeptBack) Refuse(E_INVALIDARG, part, "Post the two together.");
    Refuse(E_NOT_RECONCILED, part, "Reconcile first.");
  }

 private:
  // The version's own rows that this post takes, or those that it leaves.
  KeyedRows Own(const LinkEnd& end, bool deleted, bool isPosted) const {
    // A class that is absent from the posted rows gives nothing when posted rows are wanted, and
    // everything when those left behind are.
    const auto chosen = m_posted.find(end.Class().id);
    if (isPosted && chosen == m_posted.end()) return {};
    KeyedRows rows = end.Own(m_version, deleted);
    std::erase_if(rows, [&](const KeyedRow& row) {
      // Drops a row when being posted and being wanted as posted disagree.
      return isPosted != (chosen != m_posted.end() && chosen->second.Contains(row.objectId));
    });
    return rows;
  }

  [[noreturn]] void Refuse(HRESULT code, const KeyedRow& part, std::string_view advice) const {
    Fail(code, Format("Row %d of %s would be left without the row of %s that it belongs to. %s", part.objectId,
                      m_link.part.Class().name, m_link.whole.Class().name, advice));
  }

  const PartLink& m_link;
  int64_t m_version;
  Moment m_ancestor;
  const RowsByDataset& m_posted;
};

// One dataset may belong to several controllers; it is enough that one of them uses it for
// subnetworks.
bool HoldsSubnetworkSources(const Catalogue& catalogue, int32_t dataset) {
  return std::ranges::any_of(catalogue.Find(dataset)->controllers, [&](int32_t controller) {
    return catalogue.Find(controller)->control->FindClass(dataset)->role == ClassRole::Subnetworks;
  });
}

}  // namespace

// Maps the object id in DEFAULT to that of the version's own row. If DEFAULT added row 17 after
// `since` and the version has row 42 with the same global id, the result has 17 -> 42. A row of
// DEFAULT that the version has an image of is no twin, as the version has already decided on it.
std::map<int64_t, int64_t> TwinsInDefault(HistoryState& state, const ClassHistory& history, int64_t version,
                                          Moment since) {
  std::map<int64_t, int64_t> twins;
  const auto add = [&](std::string_view name, const String& more) {
    const HistoryColumn* column = history.FindColumn(name);
    if (!column) return;
    // In SQLite, CROSS JOIN fixes the order of the loops: the version's images outside, the table
    // inside. So the cost follows what the version has edited and not the size of the class.
    SqliteStatement rows(state.store.Connection(),
                         history.Sql(R"(
        SELECT t.$key, x.fid FROM $H x CROSS JOIN $T t ON t.$column = x.$image $more
        WHERE x.h_version = ?1 AND x.h_to = $LIVE AND x.h_own AND NOT x.h_deleted AND t.$key <> x.fid
          AND EXISTS (SELECT 1 FROM $H d WHERE d.fid = t.$key AND d.h_version = 0 AND d.h_to = $LIVE AND d.h_from > ?2)
          AND NOT EXISTS (SELECT 1 FROM $H o WHERE o.fid = t.$key AND o.h_version = ?1 AND o.h_to = $LIVE))",
                                     {{"column", column->inTable}, {"image", column->inImages}, {"more", more}}),
                         version, since);
    while (rows.Next()) twins.emplace(rows.Integer(0), rows.Integer(1));
  };
  add(history.globalIdName, "");
  if (HoldsSubnetworkSources(*state.store.GetCatalogue(), history.id)) {
    // A terminal may be null on both sides, and null = null is not true in SQL; coalesce makes two
    // such rows equal. The feature alone would not do, as one feature may have several sources or
    // terminals.
    add(kSubnetworkFeature.feature,
        Fill("AND t.$source = x.c_$source AND coalesce(t.$terminal, -1) = coalesce(x.c_$terminal, -1)",
             {{"source", kSubnetworkFeature.source}, {"terminal", kSubnetworkTerminal}}));
  }
  return twins;
}

// Whoever takes a feature has to take the maps of its model too, written and deleted ones alike.
// Classes that are not in the rows add nothing.
void AddModels(HistoryState& state, int64_t version, RowsByDataset* rows) {
  for (const PartLink& link : ReadPartLinks(state)) {
    if (const auto features = rows->find(link.whole.Class().id); link.isModel && features != rows->end())
      (*rows)[link.part.Class().id].AddAll(ChangedMaps(link, version, features->second));
  }
}

RowConflicts ReuniteParts(HistoryState& state, int64_t version, Moment formerAncestor, const RowsByDataset& kept,
                          Moment before) {
  return Families(state, version).Reunite(formerAncestor, kept, before);
}

RowsByDataset FindOtherProposals(HistoryState& state, int64_t version) {
  RowsByDataset found;
  // The catalogue is held in a variable of the loop so that it stays alive while its datasets are
  // walked through.
  for (const CataloguePtr catalogue = state.store.GetCatalogue(); const DatasetEntryPtr& entry : catalogue->datasets) {
    std::vector<ClassHistoryPtr> classes;
    bool hasOwn = false;
    for (const ClassRole role :
         {ClassRole::AdjustmentPoints, ClassRole::AdjustmentLines, ClassRole::AdjustmentVectors}) {
      const ControllerClass* member = entry->control ? entry->control->Find(role) : nullptr;
      const ClassHistoryPtr history = member ? state.HistoryOf(member->classId) : nullptr;
      if (!history || !IsVersioned(history->registration)) continue;
      classes.push_back(history);
      const String own =
          history->Sql("SELECT 1 FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own AND NOT h_deleted");
      // One live row of the version in any of the three classes is enough for the whole group. If
      // it has only points of its own, DEFAULT's lines and vectors are found as well.
      hasOwn = hasOwn || QueryNumber(state.store.Connection(), own, version) != 0;
    }
    for (const ClassHistoryPtr& history : classes) {
      if (!hasOwn) break;
      // Takes what DEFAULT has and the version has no image of. A row that the version deleted has
      // such an image, and is not found.
      SqliteStatement others(state.store.Connection(), history->Sql(R"(SELECT $key FROM $T t WHERE NOT EXISTS (
            SELECT 1 FROM $H o WHERE o.fid = t.$key AND o.h_version = ? AND o.h_to = $LIVE))"),
                             version);
      while (others.Next()) found[history->id].Add(others.Integer(0));
    }
  }
  return found;
}

void CheckPostedParts(HistoryState& state, int64_t version, const RowsByDataset& posted, bool isChoice) {
  const Moment ancestor = AncestorOf(state.store.Connection(), version);
  for (const PartLink& link : ReadPartLinks(state)) {
    // A link with versions at one end only is still checked, unlike in Families, since a post can
    // break it from that end.
    if (!link.whole.HasVersions() && !link.part.HasVersions()) continue;
    const PostedLink checked(link, version, ancestor, posted);
    checked.CheckPostedParts();
    checked.CheckPostedDeletes();
    checked.CheckPostedUnits(state.store.Connection(), isChoice);
  }
}

// The list of changed rows is dropped here; a restore reports no conflicts.
void RestoreWithParts(HistoryState& state, int64_t version, int32_t dataset, const IdSet& objectIds) {
  Families(state, version).Restore(dataset, objectIds);
}

}  // namespace kelvo::history
