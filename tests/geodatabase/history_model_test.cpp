// Random work in DEFAULT and two branches, against a model that knows nothing of images: it copies whole tables.

#include <array>
#include <map>
#include <random>
#include <set>

#include "base/text.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/row_histories.h"
#include "geodatabase/store/store.h"
#include "support/gdal.h"
#include "support/plans.h"
#include "support/seed.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using Record = std::array<int, 3>;  // a, b, and the x of the shape
using Content = std::map<int64_t, Record>;

// An empty result stands for a row that does not exist, so comparing two results also treats a row
// that is absent on both sides as equal.
std::optional<Record> Find(const Content& content, int64_t id) {
  return content.contains(id) ? std::optional(content.at(id)) : std::nullopt;
}

// Writes the record, or erases the row if there is none. The casts to void give both arms of the
// conditional the same type.
void Put(Content* content, int64_t id, const std::optional<Record>& record) {
  record ? void((*content)[id] = *record) : void(content->erase(id));
}

// The state of one version as whole tables. For a branch, known starts as a copy of DEFAULT, is
// replaced by a reconcile and is brought up to date row by row by a post.
struct ModelVersion {
  Content rows;
  // Branches only: DEFAULT as they know it, the rows they changed, the conflicts of the last reconcile.
  Content known;
  // Ids written in the branch, deletions included. A row that was changed back stays here until
  // ForgetUnchanged runs, so that has to happen before the set is taken as the list of changes.
  std::set<int64_t> own;
  std::map<int64_t, ConflictCategory> conflicts;

  // A row that was set back is no change.
  void ForgetUnchanged() {
    // A row that is absent from both tables stays in the set, because the first condition asks
    // that it exists. Code that reads the set has to allow for such a row, which was inserted and
    // deleted again in the branch.
    std::erase_if(own, [&](int64_t id) { return rows.contains(id) && Find(rows, id) == Find(known, id); });
  }
};

// Pairs a moment of the real file with a full copy of the model, so that a later question about
// that moment can be answered without any history.
struct Snapshot {
  Moment moment;
  ModelVersion state;
};

// Going from rows {1, 2} to rows {2, 3} gives the insert 3, the delete 1, and the update 2 if its
// record differs. The x of the shape counts as part of the record.
DifferenceIds Compare(const Content& from, const Content& to) {
  DifferenceIds ids;
  for (const auto& [id, record] : to) {
    if (!from.contains(id)) ids.inserts.Add(id);
    if (from.contains(id) && from.at(id) != record) ids.updates.Add(id);
  }
  for (const auto& [id, record] : from) {
    if (!to.contains(id)) ids.deletes.Add(id);
  }
  return ids;
}

// Leaves out the x of the shape, which ExpectRows checks through the spatial window instead.
String TextOf(int64_t id, const Record& record) { return Format("%d|%d|%d", id, record[0], record[1]); }

// When the history begins: before the first rows, after them, or after them and together with their global ids.
enum class Start { empty, withRows, withRowsAndIds };

// Runs the same random work on real tables and on their models. Each Side holds one version of
// both; the methods that act change the two together, and those named Expect compare them.
class HistoryModel : public ::testing::TestWithParam<std::tuple<Start, int>> {
 protected:
  struct Side {
    Branch branch;
    ComPtr<ITable> table;
    ModelVersion model;
    std::vector<Snapshot> past;
    // Index in past of the oldest snapshot that Undo can reach. Post sets it to the size of past,
    // which is the place that the next Remember fills with the state after the post.
    size_t firstUndoable = 0;
  };

  void SetUp() override {
    const Start start = std::get<Start>(GetParam());
    if (start == Start::withRowsAndIds) MakeForeignTable();
    const Registration registration =
        start == Start::empty ? Registration::BranchVersioned : Registration::NotVersioned;
    if (start != Start::withRowsAndIds) {
      m_file.Create(Class("things").Points().Integer("a").Indexed().Integer("b").History(registration));
    }
    // Add and Default hand out references into this vector, and with room for all three sides no
    // later Add can move them.
    m_sides.reserve(3);
    Add(Branch::Find(m_file.Get(), "DEFAULT"));
    for (int i = 0; i < (start == Start::empty ? 6 : 20); ++i) InsertRow(Default());
    // The rows inserted so far are older than the history unless the class was created with it.
    // The table from GDAL also has no global_id column of its own, and later SQL in EditRow reads
    // that column.
    Prepare(m_file, R"({"history": "branches"})");
    Default().table = m_file.Open("things");
    for (const char* name : {"left", "right"}) {
      Side& side = Add(Branch::Create(m_file.Get(), name));
      side.branch.StartEditing();
      // A new branch shows what DEFAULT has, so both tables start equal and the branch has no
      // changes of its own.
      side.model.rows = side.model.known = Default().model.rows;
    }
    // Gives every side a first snapshot, since Below would divide by zero for an empty past.
    for (Side& side : m_sides) Remember(side);
  }

  void MakeForeignTable() {
    GdalScript(m_file.Path(), R"py(
metres = osr.SpatialReference()
metres.ImportFromEPSG(3857)
things = data.CreateLayer("things", metres, ogr.wkbPoint, ["FID=object_id", "GEOMETRY_NAME=shape"])
for name in "ab":
    things.CreateField(ogr.FieldDefn(name, ogr.OFTInteger))
data.ExecuteSQL("CREATE INDEX by_a ON things(a)"))py");
    m_file->Refresh();
  }

  Side& Add(const Branch& branch) { return m_sides.emplace_back(Side{branch, branch.Open("things"), {}, {}}); }
  Side& Default() { return m_sides[0]; }
  bool IsDefault(const Side& side) { return &side == &Default(); }
  // The count must not be zero.
  int Below(size_t count) { return static_cast<int>(m_random() % count); }
  void Remember(Side& side) { side.past.push_back({m_file->GetMoment(), side.model}); }

  // Changes the model only; the caller has already edited the real table. DEFAULT keeps no list of
  // its own changes, as it has nothing to be compared with.
  void Write(Side& side, int64_t id, const std::optional<Record>& record) {
    Put(&side.model.rows, id, record);
    if (!IsDefault(side)) side.model.own.insert(id);
  }

  void InsertRow(Side& side) {
    // With three values per column, edits in different versions often meet in the same value or
    // return to the former one, which are the cases that Reconcile has to tell apart.
    const Record record{Below(3), Below(3), Below(3)};
    const int64_t id = Insert(side.table, {{"a", record[0]}, {"b", record[1]}, {"shape", Point(record[2], 0)}});
    ASSERT_GT(id, m_lastId) << "no id is given twice, in whatever version";
    m_lastId = id;
    Write(side, id, record);
  }

  // Inserts when fewer than five rows are left, otherwise in one case of eight, and else deletes
  // or changes a random row. Foreign edits are plain SQL on DEFAULT; EditInUnit rules them out, so
  // they do not mix with its open unit.
  void EditRow(Side& side, bool mayBeForeign) {
    if (side.model.rows.size() < 5 || Below(8) == 0) return InsertRow(side);
    auto [id, record] = std::pair<int64_t, Record>(*std::next(side.model.rows.begin(), Below(side.model.rows.size())));
    const bool isForeign = mayBeForeign && IsDefault(side) && Below(4) == 0;
    if (Below(6) == 0) {
      isForeign ? void(m_file.Sql(Format("DELETE FROM things WHERE object_id = %d", id))) : Delete(side.table, id);
      return Write(side, id, std::nullopt);
    }
    const int column = Below(3);
    // Adds 1 or 2 modulo 3, so the new value always differs from the old one: 2 becomes 0 or 1.
    const int value = record[column] = (record[column] + 1 + Below(2)) % 3;
    const char* name = column == 0 ? "a" : "b";
    if (column == 2) {
      Update(side.table, id, {{"shape", Point(value, 0)}});
    } else if (isForeign && Below(2) == 0) {
      // SQLite carries out REPLACE as a deletion and an insertion, but the row keeps its object_id
      // and global_id, so the model counts it as an update.
      m_file.Sql(
          Format("REPLACE INTO things(object_id, shape, global_id, a, b) "
                 "SELECT object_id, shape, global_id, %d, %d FROM things WHERE object_id = %d",
                 record[0], record[1], id));
    } else if (isForeign) {
      m_file.Sql(Format("UPDATE things SET %s = %d WHERE object_id = %d", name, value, id));
    } else {
      Update(side.table, id, {{name, value}});
    }
    Write(side, id, record);
  }

  // Several rows under one moment, some of them twice; one unit in four is dropped.
  void EditInUnit(Side& side) {
    const ModelVersion before = side.model;
    const int64_t lastId = m_lastId;
    EditGuard guard(side.branch.workspace);
    guard.Start();
    for (int i = 0; i < 4; ++i) EditRow(side, false);
    // Without the commit the guard drops the unit when it goes out of scope, and the model returns
    // to its copy. The last id goes back too, because the ids of dropped rows may be given again
    // and InsertRow would otherwise reject them.
    if (Below(4) > 0) return guard.Commit();
    side.model = before;
    m_lastId = lastId;
  }

  // What DEFAULT has set back it has not changed.
  bool Collides(Side& side, int64_t id) { return Find(side.model.known, id) != Find(Default().model.rows, id); }

  // Starts from the present DEFAULT and lays the branch's own rows over it. A row that changed on
  // both sides is a conflict, unless byColumn is set and no column was given two different new
  // values.
  void Reconcile(Side& side, bool byColumn) {
    const ModelVersion& theirs = Default().model;
    side.model.ForgetUnchanged();
    ModelVersion next{theirs.rows, theirs.rows, {}, {}};
    for (const int64_t id : side.model.own) {
      std::optional<Record> mine = Find(side.model.rows, id);
      const std::optional<Record> other = Find(theirs.rows, id), base = Find(side.model.known, id);
      // A side on which a row came and went again has not changed it.
      if (Collides(side, id) && (mine == other || (!mine && !base))) continue;
      if (Collides(side, id) && (other || base)) {
        bool clashes = !mine || !other || !base || !byColumn;
        for (size_t i = 0; mine && other && base && byColumn && i < mine->size(); ++i) {
          // With base {0, 1, 2}, mine {1, 1, 2} and other {0, 2, 2} the merged record is {1, 2, 2}
          // without a clash. With other {2, 1, 2} the first column was changed to 1 here and to 2
          // there, which clashes.
          if ((*mine)[i] == (*base)[i]) (*mine)[i] = (*other)[i];
          clashes |= (*other)[i] != (*base)[i] && (*other)[i] != (*mine)[i];
        }
        // After the merge nothing is left that DEFAULT lacks, so the row is no longer a change of
        // the branch.
        if (mine && mine == other) continue;
        using enum ConflictCategory;
        // The first word is what the branch did and the second what DEFAULT did. The branch's own
        // state of the row stays visible in either case.
        if (clashes) next.conflicts[id] = !mine ? DeleteUpdate : !other ? UpdateDelete : UpdateUpdate;
      }
      Put(&next.rows, id, mine);
      next.own.insert(id);
    }
    const bool abort = Below(4) == 0;
    bool conflicts = side.branch->Reconcile("DEFAULT", abort, byColumn);
    ASSERT_EQ(conflicts, !next.conflicts.empty());
    // A reconcile that is aborted because of conflicts leaves the branch as it was, together with
    // its earlier conflicts.
    if (!conflicts || !abort) side.model = next;
  }

  IdSet SomeIds() {
    IdSet ids;
    // May pick ids that are deleted or belong to another version, which Post and Restore have to
    // pass over.
    for (int64_t id = 1; id <= m_lastId; ++id) {
      if (Below(2)) ids.Add(id);
    }
    return ids;
  }

  void Post(Side& side, const std::optional<IdSet>& chosen) {
    side.model.ForgetUnchanged();
    Ids posted;
    for (const int64_t id : side.model.own) {
      if (!chosen || chosen->Contains(id)) posted.push_back(id);
    }
    // One colliding row refuses the whole post, and then neither version changes.
    const bool isRefused = std::any_of(posted.begin(), posted.end(), [&](int64_t id) { return Collides(side, id); });
    const HRESULT result =
        Guarded([&] { chosen ? side.branch->PostRows({{"things", *chosen}}) : side.branch->Post("DEFAULT"); });
    ASSERT_EQ(result, isRefused ? E_NOT_RECONCILED : S_OK) << Explain(result);
    if (isRefused) return;
    for (const int64_t id : posted) {
      const std::optional<Record> record = Find(side.model.rows, id);
      if (record || Default().model.rows.contains(id)) Write(Default(), id, record);
      // DEFAULT now holds this state as well, so the row no longer counts as changed and does not
      // collide at the next post.
      Put(&side.model.known, id, record);
      side.model.own.erase(id);
    }
    // The test remembers just the side that acted, but a post changes DEFAULT too.
    Remember(Default());
    side.firstUndoable = side.past.size();
  }

  void Restore(Side& side) {
    const IdSet ids = SomeIds();
    RestoreRows(side.table, ids);
    for (const int64_t id : ids) {
      // Ids without a change in the branch are ignored; the others return to the state of DEFAULT
      // that the branch knows, which removes a row it had inserted.
      if (side.model.own.erase(id)) Put(&side.model.rows, id, Find(side.model.known, id));
    }
  }

  // Also to moments before a post, where it must stop.
  void Undo(Side& side) {
    // Picks one of the last five snapshots, or of all if there are fewer. With 12 snapshots and a
    // draw of 3 the target is 8; if firstUndoable is 10, the undo ends at snapshot 10 and 11
    // snapshots remain.
    const size_t wanted = side.past.size() - 1 - Below(std::min<size_t>(side.past.size(), 5));
    side.branch.sessions->UndoTo(side.past[wanted].moment);
    side.past.resize(std::max(wanted, side.firstUndoable) + 1);
    side.model = side.past.back().state;
  }

  // As in a long history. What comes later is searched without the index.
  void IndexThePast() {
    SqliteConnection& connection = m_file->GetStore().Connection();
    EditGuard guard(m_file.Get());
    guard.Start();
    history::IndexPast(connection, history::ClassHistory::Read(connection, Default().table->Id()));
    guard.Commit();
  }

  void Act(Side& side) {
    // DEFAULT draws below 10 and so gets nothing but edits, since the other actions need a branch.
    // A draw of 13 reconciles by whole rows instead of columns, and 16 posts a random part of the
    // rows.
    const int choice = Below(IsDefault(side) ? 10 : 20);
    if (choice < 8) return EditRow(side, true);
    if (choice < 10) return EditInUnit(side);
    if (choice < 14) return Reconcile(side, choice < 13);
    if (choice < 17) return Post(side, choice < 16 ? std::nullopt : std::optional(SomeIds()));
    return choice < 18 ? Restore(side) : Undo(side);
  }

  // All rows, those that an index finds, and those that the spatial index finds.
  void ExpectRows(ITable* table, const Content& content) {
    std::vector<String> all, indexed, inWindow;
    for (const auto& [id, record] : content) {
      all.push_back(TextOf(id, record));
      if (record[0] == 1) indexed.push_back(all.back());
      if (record[2] == 1) inWindow.push_back(all.back());
    }
    EXPECT_EQ(Rows(table, "object_id, a, b"), all);
    EXPECT_EQ(Rows(table, "object_id, a, b", "a = 1"), indexed);
    // The box holds x = 1 and neither 0 nor 2. The order is given because the expected rows come
    // from a map sorted by id, while a spatial index promises no order.
    ComPtr<ICursor> cursor = table->Search({.orderBy = "object_id", .geometry = ShapeOf(Box(0.5, -1, 1.5, 1))});
    EXPECT_EQ(Rows(cursor, "object_id, a, b"), inWindow);
    EXPECT_EQ(table->Count(), std::ssize(all));
    EXPECT_EQ(table->Count({.where = "a = 1"}), std::ssize(indexed));
    EXPECT_EQ(table->Count({.geometry = ShapeOf(Box(0.5, -1, 1.5, 1))}), std::ssize(inWindow));
  }

  void ExpectDifferences(Side& side, Moment from, Moment to, const DifferenceIds& expected) {
    const DifferenceIds found = GetDifferenceIds(side.table, from, to);
    EXPECT_EQ(ListOf(found.inserts), ListOf(expected.inserts));
    EXPECT_EQ(ListOf(found.updates), ListOf(expected.updates));
    EXPECT_EQ(ListOf(found.deletes), ListOf(expected.deletes));
  }

  void ExpectUpdatedRows(Side& side, const Snapshot& from, const Snapshot& to) {
    const auto text = [](IRow* row) {
      const auto value = [&](const char* name) { return row->GetValue(row->GetFields().Find(name)).AsText(); };
      return Format("%d|%s|%s", row->Id(), value("a"), value("b"));
    };
    const ComPtr<IDifferenceCursor> cursor =
        OpenDifferences(side.table, Change::Update, from.moment, to.moment, nullptr);
    const DifferenceIds expected = Compare(from.state.rows, to.state.rows);
    // The cursor has to give the updated rows in the order of the id set, with both images, and
    // nothing after them.
    for (const int64_t id : expected.updates) {
      const auto difference = cursor->Next();
      ASSERT_TRUE(difference);
      EXPECT_EQ(text(difference->row), TextOf(id, to.state.rows.at(id)));
      EXPECT_EQ(text(difference->before), TextOf(id, from.state.rows.at(id)));
    }
    EXPECT_FALSE(cursor->Next());
  }

  void ExpectOwnChangesAndConflicts(Side& side) {
    DifferenceIds own;
    // Works on a copy, so that checking does not change the model of the side.
    ModelVersion model = side.model;
    model.ForgetUnchanged();
    for (const int64_t id : model.own) {
      const bool was = side.model.known.contains(id), is = side.model.rows.contains(id);
      // A row that is in neither table came and went within the branch and is no difference.
      if (was || is) (!was ? own.inserts : is ? own.updates : own.deletes).Add(id);
    }
    // From 0 to the present means, for a branch, the changes against the DEFAULT it knows and not
    // against the present one.
    ExpectDifferences(side, 0, -1, own);

    const std::vector<ConflictClass> classes = side.branch->GetConflicts();
    std::map<int64_t, ConflictCategory> found;
    for (const ConflictClass& conflicts : classes) {
      for (const int64_t id : conflicts.updateUpdate) found[id] = ConflictCategory::UpdateUpdate;
      for (const int64_t id : conflicts.updateDelete) found[id] = ConflictCategory::UpdateDelete;
      for (const int64_t id : conflicts.deleteUpdate) found[id] = ConflictCategory::DeleteUpdate;
    }
    EXPECT_EQ(found, side.model.conflicts);
  }

  // The search by place, against all that the rows have been.
  void ExpectRowsThatMet(Side& side) {
    IdSet all, met;
    for (int64_t id = 1; id <= m_lastId; ++id) all.Add(id);
    const int shape = side.table->Info()->shape;
    for (const PastState& state : ReadRowHistories(side.table, all)) {
      // The expected ids come from reading every past state of every row, without a search by
      // place, so the two ways check each other.
      if (ShapeOf(state.row->GetValue(shape)).VertexAt(0).x == 1) met.Add(state.objectId);
    }
    EXPECT_EQ(ListOf(GetRowsThatMet(side.table, {.geometry = ShapeOf(Box(0.5, -1, 1.5, 1))})), ListOf(met));
  }

  void ExpectAgreement(Side& side) {
    ExpectRows(side.table, side.model.rows);
    ExpectRowsThatMet(side);
    ExpectOwnChangesAndConflicts(side);
    const size_t second = Below(side.past.size());
    // The first index is never greater than the second, so the span never runs backwards, though
    // it may be empty.
    const Snapshot &from = side.past[Below(second + 1)], &to = side.past[second];
    ExpectRows(TableAt(side.table, "", to.moment), to.state.rows);
    ExpectDifferences(side, from.moment, to.moment, Compare(from.state.rows, to.state.rows));
    ExpectDifferences(side, to.moment, -1, Compare(to.state.rows, side.model.rows));
    ExpectUpdatedRows(side, from, to);
  }

  TestGeodatabase m_file;
  std::vector<Side> m_sides;
  std::mt19937 m_random{Seed(std::get<int>(GetParam()))};
  int64_t m_lastId = 0;
};

TEST_P(HistoryModel, AgreesInEveryStateAndDifference) {
  for (int step = 0; step < 200 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    Side& side = m_sides[Below(m_sides.size())];
    Act(side);
    // Has to follow every action: after a post, this snapshot is the one that firstUndoable
    // already points to.
    Remember(side);
    if (step % 30 == 29) IndexThePast();
    ExpectAgreement(side);
    // Looks at a side picked at random as well, since an action in one version must not disturb
    // what another shows.
    ExpectAgreement(m_sides[Below(m_sides.size())]);
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, HistoryModel,
                         ::testing::Values(std::tuple(Start::empty, 1), std::tuple(Start::empty, 12),
                                           std::tuple(Start::withRows, 2), std::tuple(Start::withRowsAndIds, 3)));

}  // namespace
}  // namespace kelvo::test
