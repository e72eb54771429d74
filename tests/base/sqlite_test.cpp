/*
 * Exercises the SQLite wrapper on database files in a temporary folder: binding and reading
 * values, quoting, error codes and words, nested transactions, statement logging and memory-mapped
 * reading. Failures are checked twice, by the code that Guarded returns and by the error
 * information left behind, which TakeErrorInfo fetches. The second fixture opens two connections
 * to one file, so that one can change or lock what the other is reading.
 */
#include "base/sqlite.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "com/error_info.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

using ::testing::ElementsAre;

class Sqlite : public testing::Test {
 protected:
  void SetUp() override {
    m_database.Open(m_file, SqliteOpen::create);
    // Waiting for the disk is switched off for speed. The UNIQUE column gives the tests a
    // constraint to violate.
    m_database.Execute("PRAGMA synchronous = OFF; CREATE TABLE t (v UNIQUE)");
  }

  void Insert(int value) { m_database.Execute("INSERT INTO t VALUES (?)", value); }

  // The order matters: the path needs the folder, and the connection is closed before the folder
  // is destroyed.
  const TempFolder m_folder;
  const String m_file = m_folder.Path() / "state.db";
  SqliteConnection m_database;
};

TEST_F(Sqlite, BoundValuesKeepTheirType) {
  // Just the empty optional becomes NULL. An empty text and an empty blob keep their types, and a
  // text with a zero byte keeps all 3 bytes.
  SqliteStatement statement(m_database, "SELECT ?, ?, ?, ?, ?, ?, ?", INT64_MAX, 0.5, String("a\0b", 3),
                            SqliteBlob{"\xFF"}, std::optional<int>(), std::string_view(), SqliteBlob{});
  ASSERT_TRUE(statement.Next());
  using enum SqliteType;
  for (int column = 0; const SqliteType type : {integer, number, text, blob, null, text, blob})
    EXPECT_EQ(statement.Type(column++), type);
  EXPECT_EQ(statement.Integer(0), INT64_MAX);
  EXPECT_EQ(statement.Number(1), 0.5);
  EXPECT_EQ(statement.Text(2), String("a\0b", 3));
  EXPECT_EQ(statement.Blob(3), "\xFF");
  EXPECT_FALSE(statement.Next());
  // SQLite reports 0 here, although a connection is open, when its memory statistics are switched
  // off.
  EXPECT_EQ(sqlite3_memory_used(), 0) << "allocations are counted under a lock";
}

TEST_F(Sqlite, QuotesAnyName) {
  const String name = "odd \"name\"; 'ö'";
  m_database.Execute("CREATE TABLE " + QuoteName(name) + " (v)");
  EXPECT_EQ(m_database.QueryValue<String>("SELECT name FROM sqlite_master WHERE name = " + QuoteText(name)), name);
  EXPECT_EQ(m_database.QueryValue<String>("SELECT name FROM sqlite_master WHERE name = ''"), std::nullopt);
  // By default SQLite takes an unknown name in double quotes for a string. Here it has to be an
  // error, or a misspelt column would pass as a constant.
  EXPECT_EQ(Guarded([&] { m_database.QueryValue<String>("SELECT \"missing\" FROM t"); }), E_DATABASE);
}

TEST_F(Sqlite, FailuresHaveTheirCodeAndWords) {
  Insert(1);
  EXPECT_EQ(Guarded([&] { Insert(1); }), E_FIELD_VALUE);
  EXPECT_EQ(TakeErrorInfo().value().description, "UNIQUE constraint failed: t.v");
  // Without values several statements may stand in one text, as in SetUp. With a value to bind, a
  // second one makes the call fail.
  EXPECT_EQ(Guarded([&] { m_database.Execute("INSERT INTO t VALUES (?); DROP TABLE t", 2); }), E_DATABASE);

  SqliteConnection other;
  EXPECT_EQ(Guarded([&] { other.Open(m_file + "-missing", SqliteOpen::readWrite); }), E_DATABASE);
  EXPECT_EQ(TakeErrorInfo().value().description, "unable to open database file: No such file or directory");
  other.Open(m_file, SqliteOpen::readWrite, 1);
  // The write lock is taken at the start of a transaction, so the second one fails before it has
  // written anything.
  const SqliteTransaction first(m_database);
  EXPECT_EQ(Guarded([&] { SqliteTransaction second(other); }), E_DATA_LOCKED);
}

TEST_F(Sqlite, ATransactionUndoesOnlyItsOwnPart) {
  SqliteTransaction outer(m_database);
  Insert(1);
  // The inner transaction is a part of the outer one. For 2 it ends without a commit and is
  // undone, for 3 it is kept, and the 1 inserted before is untouched by either.
  for (const int value : {2, 3}) {
    SqliteTransaction inner(m_database);
    Insert(value);
    if (value == 3) inner.Commit();
  }
  outer.Commit();
  {
    const SqliteTransaction abandoned(m_database);
    Insert(4);
  }
  EXPECT_FALSE(m_database.InTransaction());
  EXPECT_EQ(m_database.QueryValue<String>("SELECT group_concat(v) FROM t"), "1,3");
}

// The sizes put the journal of the inner savepoint into SQLite's memory, into the buffer, and across several buffers.
TEST_F(Sqlite, SavepointsRestoreTheirRowsWhateverTheSizeOfTheJournal) {
  // A row of 3000 random bytes fills most of a page of 4096, so the number of rows updated is
  // about the number of pages the journal must hold.
  m_database.Execute(
      "CREATE TABLE wide (id INTEGER PRIMARY KEY, mark, filler);"
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) "
      "INSERT INTO wide SELECT i, 0, randomblob(3000) FROM n");
  const auto raise = [&](int rows) {
    return m_database.Execute("UPDATE wide SET mark = mark + 1 WHERE id <= ?", rows);
  };
  const auto marks = [&] { return QueryNumber(m_database, "SELECT sum(mark) FROM wide"); };
  // The outermost object is the real transaction, and those within it are savepoints. The first
  // 1000 marks are set before the savepoint outer, so its rollback must bring back exactly these.
  const SqliteTransaction unit(m_database);
  raise(1000);
  SqliteTransaction outer(m_database);
  int64_t kept = 1000;
  // Each size is run once kept and once undone, and small ones follow large ones. The kept sum
  // grows from 1000 to 2846.
  for (const int rows : {3, 100, 1000, 40, 700, 3}) {
    for (const bool keep : {true, false}) {
      SqliteTransaction inner(m_database);
      raise(rows);
      if (!keep) continue;
      inner.Commit();
      kept += rows;
    }
    ASSERT_EQ(marks(), kept) << rows;
  }
  outer.Rollback();
  EXPECT_EQ(marks(), 1000);
}

TEST_F(Sqlite, TheLogTellsStatementsWithoutTheirValues) {
  std::vector<String> lines;
  SetLogSink([&](std::string_view line) { lines.emplace_back(line); });
  const auto told = [&] {
    std::vector<String> texts;
    // The collected lines are taken out, so that each call tells just what is new.
    for (const String& line : std::exchange(lines, {}))
      texts.push_back(*Member<String>(ParseJSON(line), "level") + " " + *Member<String>(ParseJSON(line), "text"));
    return texts;
  };
  Insert(1);
  // The first statement succeeds and is not told at this level. The second fails, and the third is
  // not run, so the table is still there for the inserts below.
  EXPECT_EQ(Guarded([&] { m_database.Execute("DELETE FROM t; DELETE FROM missing; DROP TABLE t"); }), E_DATABASE);
  EXPECT_THAT(told(), ElementsAre("2 DELETE FROM missing; -- no such table: missing"));

  SetLogLevel(kLogEverything);
  m_database.Open(m_file, SqliteOpen::readWrite);
  // At this level each statement is told with its question mark in place of 4711. The failing one
  // gives a single line with the reason added.
  Insert(4711);
  EXPECT_EQ(Guarded([&] { Insert(4711); }), E_FIELD_VALUE);
  // Level and sink are global, and the sink refers to a local variable, so both are reset before
  // the test ends.
  SetLogLevel(kLogNotable);
  SetLogSink({});
  const String insert = "100 INSERT INTO t VALUES (?)";
  EXPECT_THAT(told(), ElementsAre(insert, insert, insert + " -- UNIQUE constraint failed: t.v"));
}

// A thousand notes on some 150 pages, and a reader that has none of them in its cache.
class SqliteMapping : public ::testing::Test {
 protected:
  SqliteMapping() {
    writer.Open(file, SqliteOpen::create);
    writer.Execute("CREATE TABLE notes(text)");
    Add(1000);
    reader.Open(file, SqliteOpen::readWrite);
    reader.Execute("PRAGMA mmap_size = 100000000");
  }

  void Add(int count) {
    writer.Execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
        "INSERT INTO notes SELECT printf('%.500c', 'x') FROM n",
        count);
  }

  const TempFolder folder;
  const String file = folder.Path() / "notes.sqlite";
  SqliteConnection writer, reader;
};

TEST_F(SqliteMapping, AFileThatIsShortenedUnderAStatementFailsIt) {
  // The next row lies on a page that is mapped, or on one that is read.
  QueryNumber(reader, "SELECT count(text) FROM notes WHERE rowid < 200");
  SqliteStatement near(reader, "SELECT text FROM notes WHERE rowid > 150");
  SqliteStatement far(reader, "SELECT text FROM notes WHERE rowid IN (1, 900)");
  ASSERT_TRUE(near.Next());
  ASSERT_TRUE(far.Next());

  // This leaves 64 pages of 4096 bytes. At about 7 notes to a page, row 900 lies near page 130 and
  // is cut off, while the rows after 150 remain until the next cut.
  std::filesystem::resize_file(file, 256 << 10);
  EXPECT_EQ(Guarded([&] { far.Next(); }), E_DATABASE);
  EXPECT_EQ(TakeErrorInfo().value().description, "The file of the database was shortened while it was being read.");
  // Touching a mapped page beyond the end of its file raises SIGBUS, which would end the process.
  // It has to come back as an ordinary error instead.
  std::filesystem::resize_file(file, 4096);
  EXPECT_EQ(Guarded([&] { near.Next(); }), E_DATABASE);
  EXPECT_EQ(TakeErrorInfo().value().description, "The file of the database was shortened while it was being read.");
}

TEST_F(SqliteMapping, AConnectionThatClosesLeavesTheLocksOfTheOthers) {
  // Makes the reader really use the file before it is closed.
  QueryNumber(reader, "SELECT count(*) FROM notes");
  writer.Execute("BEGIN IMMEDIATE");
  reader.Close();
  // POSIX locks belong to the process, and closing any descriptor of a file drops them all, also
  // those of another connection. A separate process is needed to see whether the writer's lock is
  // still there.
  EXPECT_NE(std::system(Format("sqlite3 %s 'BEGIN IMMEDIATE' 2>/dev/null", file).c_str()), 0);
  writer.Execute("COMMIT");
  EXPECT_EQ(std::system(Format("sqlite3 %s 'BEGIN IMMEDIATE'", file).c_str()), 0);
}

TEST_F(SqliteMapping, AReaderSeesWhatOthersChangeAddAndCutOff) {
  // Counts the notes still made of x: each has 500 letters, and those turned into y add nothing.
  // The checkpoint first moves the changes from the WAL into the database file, which is the one
  // the reader maps.
  const auto letters = [&] {
    writer.Execute("PRAGMA wal_checkpoint(TRUNCATE)");
    return QueryNumber(reader, "SELECT sum(length(replace(text, 'y', ''))) FROM notes") / 500;
  };
  writer.Execute("PRAGMA journal_mode = WAL");
  EXPECT_EQ(letters(), 1000);
  writer.Execute("UPDATE notes SET text = replace(text, 'x', 'y') WHERE rowid % 2");
  EXPECT_EQ(letters(), 500);
  Add(20);
  EXPECT_EQ(letters(), 520);
  Add(2000);
  EXPECT_EQ(letters(), 2520);
  // Of the 100 rows left, the 50 with even numbers are still x. VACUUM makes the file shorter than
  // what the reader had mapped.
  writer.Execute("DELETE FROM notes WHERE rowid > 100; VACUUM");
  EXPECT_EQ(letters(), 50);
}

}  // namespace
}  // namespace kelvo
