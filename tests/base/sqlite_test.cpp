#include "base/sqlite.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "base/files.h"
#include "base/text.h"
#include "com/error_info.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

using test::Must;

class Sqlite : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(m_database.Open(m_file, SqliteOpen::create), S_OK);
    ASSERT_EQ(m_database.Execute("PRAGMA synchronous = OFF; CREATE TABLE t (v UNIQUE)"), S_OK);
  }

  HRESULT Insert(int value) { return m_database.Execute("INSERT INTO t VALUES (?)", value); }

  String Values() {
    String values;
    test::Must(m_database.QueryValue("SELECT group_concat(v) FROM t", &values));
    return values;
  }

  const TempFolder m_folder;
  const String m_file = m_folder.Path() / "state.db";
  SqliteConnection m_database;
};

TEST_F(Sqlite, BoundValuesKeepTheirType) {
  SqliteStatement statement;
  ASSERT_EQ(m_database.Prepare("SELECT ?, ?, ?, ?, ?, ?, ?", &statement, INT64_MAX, 0.5, String("a\0b", 3),
                               SqliteBlob{"\xFF"}, std::optional<int>(), std::string_view(), SqliteBlob{}),
            S_OK);
  ASSERT_EQ(statement.Step(), S_OK);
  using enum SqliteType;
  for (int column = 0; const SqliteType type : {integer, number, text, blob, null, text, blob})
    EXPECT_EQ(statement.Type(column++), type);
  EXPECT_EQ(statement.Integer(0), INT64_MAX);
  EXPECT_EQ(statement.Number(1), 0.5);
  EXPECT_EQ(statement.Text(2), String("a\0b", 3));
  EXPECT_EQ(statement.Blob(3), "\xFF");
  EXPECT_EQ(statement.Step(), S_FALSE);
  EXPECT_EQ(sqlite3_memory_used(), 0) << "allocations are counted under a lock";
}

TEST_F(Sqlite, QuotesAnyName) {
  const String name = "odd \"name\"; 'ö'";
  String found;
  ASSERT_EQ(m_database.Execute("CREATE TABLE " + QuoteName(name) + " (v)"), S_OK);
  EXPECT_EQ(m_database.QueryValue("SELECT name FROM sqlite_master WHERE name = " + QuoteText(name), &found), S_OK);
  EXPECT_EQ(found, name);
  EXPECT_EQ(m_database.QueryValue("SELECT \"missing\" FROM t", &found), E_DATABASE);
}

TEST_F(Sqlite, FailuresHaveTheirCodeAndWords) {
  test::Must(Insert(1));
  EXPECT_EQ(Insert(1), E_FIELD_VALUE);
  EXPECT_EQ(TakeErrorInfo().value().description, "UNIQUE constraint failed: t.v");
  EXPECT_EQ(m_database.Execute("INSERT INTO t VALUES (?); DROP TABLE t", 2), E_DATABASE);

  SqliteConnection other;
  EXPECT_EQ(other.Open(m_file + "-missing", SqliteOpen::readWrite), E_DATABASE);
  ASSERT_EQ(other.Open(m_file, SqliteOpen::readWrite, 1), S_OK);
  SqliteTransaction first(m_database), second(other);
  ASSERT_EQ(first.Begin(), S_OK);
  EXPECT_EQ(second.Begin(), E_DATA_LOCKED);
}

TEST_F(Sqlite, ATransactionUndoesOnlyItsOwnPart) {
  SqliteTransaction outer(m_database);
  ASSERT_EQ(outer.Begin(), S_OK);
  test::Must(Insert(1));
  for (const int value : {2, 3}) {
    SqliteTransaction inner(m_database);
    ASSERT_EQ(inner.Begin(), S_OK);
    test::Must(Insert(value));
    if (value == 3) test::Must(inner.Commit());
  }
  EXPECT_EQ(outer.Commit(), S_OK);
  {
    SqliteTransaction abandoned(m_database);
    ASSERT_EQ(abandoned.Begin(), S_OK);
    test::Must(Insert(4));
  }
  EXPECT_FALSE(m_database.InTransaction());
  EXPECT_EQ(Values(), "1,3");
}

// The sizes put the journal of the inner savepoint into SQLite's memory, into the buffer, and across several buffers.
TEST_F(Sqlite, SavepointsRestoreTheirRowsWhateverTheSizeOfTheJournal) {
  ASSERT_EQ(m_database.Execute("CREATE TABLE wide (id INTEGER PRIMARY KEY, mark, filler);"
                               "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) "
                               "INSERT INTO wide SELECT i, 0, randomblob(3000) FROM n"),
            S_OK);
  const auto raise = [&](int rows) {
    return m_database.Execute("UPDATE wide SET mark = mark + 1 WHERE id <= ?", rows);
  };
  const auto marks = [&] {
    int64_t sum = -1;
    test::Must(m_database.QueryValue("SELECT sum(mark) FROM wide", &sum));
    return sum;
  };
  SqliteTransaction unit(m_database), outer(m_database);
  ASSERT_EQ(unit.Begin(), S_OK);
  ASSERT_EQ(raise(1000), S_OK);
  ASSERT_EQ(outer.Begin(), S_OK);
  int64_t kept = 1000;
  for (const int rows : {3, 100, 1000, 40, 700, 3}) {
    for (const bool keep : {true, false}) {
      SqliteTransaction inner(m_database);
      ASSERT_EQ(inner.Begin(), S_OK);
      ASSERT_EQ(raise(rows), S_OK);
      if (!keep) continue;
      ASSERT_EQ(inner.Commit(), S_OK);
      kept += rows;
    }
    ASSERT_EQ(marks(), kept) << rows;
  }
  outer.Rollback();
  EXPECT_EQ(marks(), 1000);
}

// A thousand notes on some 150 pages, and a reader that has none of them in its cache.
class SqliteMapping : public ::testing::Test {
 protected:
  SqliteMapping() {
    Must(writer.Open(file, SqliteOpen::create));
    Must(writer.Execute("CREATE TABLE notes(text)"));
    Add(1000);
    Must(reader.Open(file, SqliteOpen::readWrite));
    Must(reader.Execute("PRAGMA mmap_size = 100000000"));
  }

  void Add(int count) {
    Must(
        writer.Execute("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
                       "INSERT INTO notes SELECT printf('%.500c', 'x') FROM n",
                       count));
  }

  const TempFolder folder;
  const String file = folder.Path() / "notes.sqlite";
  SqliteConnection writer, reader;
};

TEST_F(SqliteMapping, AFileThatIsShortenedUnderAStatementFailsIt) {
  // The next row lies on a page that is mapped, or on one that is read.
  int64_t count = 0;
  Must(reader.QueryValue("SELECT count(text) FROM notes WHERE rowid < 200", &count));
  SqliteStatement near, far;
  Must(reader.Prepare("SELECT text FROM notes WHERE rowid > 150", &near));
  Must(reader.Prepare("SELECT text FROM notes WHERE rowid IN (1, 900)", &far));
  ASSERT_EQ(near.Step(), S_OK);
  ASSERT_EQ(far.Step(), S_OK);

  std::filesystem::resize_file(file, 256 << 10);
  EXPECT_EQ(far.Step(), E_DATABASE);
  EXPECT_EQ(TakeErrorInfo().value().description, "The file of the database was shortened while it was being read.");
  std::filesystem::resize_file(file, 4096);
  EXPECT_EQ(near.Step(), E_DATABASE);
  EXPECT_EQ(TakeErrorInfo().value().description, "The file of the database was shortened while it was being read.");
}

TEST_F(SqliteMapping, AConnectionThatClosesLeavesTheLocksOfTheOthers) {
  int64_t count = 0;
  Must(reader.QueryValue("SELECT count(*) FROM notes", &count));
  Must(writer.Execute("BEGIN IMMEDIATE"));
  reader.Close();
  EXPECT_NE(std::system(Format("sqlite3 %s 'BEGIN IMMEDIATE' 2>/dev/null", file).c_str()), 0);
  Must(writer.Execute("COMMIT"));
  EXPECT_EQ(std::system(Format("sqlite3 %s 'BEGIN IMMEDIATE'", file).c_str()), 0);
}

TEST_F(SqliteMapping, AReaderSeesWhatOthersChangeAddAndCutOff) {
  const auto letters = [&] {
    int64_t sum = 0;
    Must(writer.Execute("PRAGMA wal_checkpoint(TRUNCATE)"));
    Must(reader.QueryValue("SELECT sum(length(replace(text, 'y', ''))) FROM notes", &sum));
    return sum / 500;
  };
  Must(writer.Execute("PRAGMA journal_mode = WAL"));
  EXPECT_EQ(letters(), 1000);
  Must(writer.Execute("UPDATE notes SET text = replace(text, 'x', 'y') WHERE rowid % 2"));
  EXPECT_EQ(letters(), 500);
  Add(20);
  EXPECT_EQ(letters(), 520);
  Add(2000);
  EXPECT_EQ(letters(), 2520);
  Must(writer.Execute("DELETE FROM notes WHERE rowid > 100; VACUUM"));
  EXPECT_EQ(letters(), 50);
}

}  // namespace
}  // namespace kelvo
