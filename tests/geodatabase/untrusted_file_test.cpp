/*
 * Opens GeoPackage files altered by hostile or odd SQL and checks that reading them writes
 * nothing, runs none of their views and comes to an end. Send builds a fresh file and applies the
 * SQL through its own connection, which is closed before Open reads the result. Open turns
 * exceptions into a result code and leaves the workspace and the table in the fixture.
 */
#include "geodatabase/untrusted_file.h"

#include <gmock/gmock.h>

#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/table.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The recursion has no limit, so a test that ran this query would hang and not just fail.
constexpr char kEndless[] = "WITH RECURSIVE n(fid) AS (SELECT 1 UNION ALL SELECT fid + 1 FROM n) SELECT fid FROM n";

// SQLite needs 2^40 steps only to learn its columns.
String Unfoldable() {
  String sql = "WITH t0(fid) AS (SELECT 1)";
  // Each table names the one before it twice, so the references to t0 double with every step: 2,
  // 4, 8 and so on.
  for (int i = 1; i <= 40; ++i) sql += Format(", t%d AS (SELECT a.fid FROM t%d a, t%d b)", i, i - 1, i - 1);
  return sql + " SELECT * FROM t40";
}

class UntrustedFile : public testing::Test {
 protected:
  // A GeoPackage with the table "plain" and its one row, changed by this SQL.
  void Send(const String& sql) {
    const auto data =
        TestGeodatabase::Foreign(ForeignTable("plain", "note TEXT") + ";INSERT INTO plain VALUES(1, 'a')");
    data->Seal();
    CopyFileTo(data.Path(), file);
    SqliteConnection connection;
    connection.Open(file.native(), SqliteOpen::readWrite);
    connection.Execute(sql);
  }
  String Bytes() const { return ReadWholeFile(file); }
  HRESULT Open(const char* name) {
    return Guarded([&] {
      workspace = OpenUntrustedWorkspace(file.native());
      table = workspace->OpenTable(name);
    });
  }

  const TempFolder folder;
  // Built from the folder, so it must be declared after it.
  const path file = folder.Path() / "sent.gpkg";
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
};

TEST_F(UntrustedFile, IsReadWithoutAnythingBeingWritten) {
  // SQLite usually puts -wal and -shm files beside a database in wal mode, even for a reader.
  for (const char* mode : {"delete", "wal"}) {
    Send(Format("PRAGMA journal_mode = %s", mode));
    const String before = Bytes();
    ASSERT_OK(Open("plain"));
    EXPECT_THAT(Rows(table, "note"), ElementsAre("a"));
    EXPECT_ANY_THROW(Delete(table, 1));
    // The workspace is still open here, so side files that would vanish on closing would be seen.
    const std::vector<path> files = ListFolder(folder.Path());
    EXPECT_THAT(files, ElementsAre(file));
    EXPECT_TRUE(Bytes() == before);
  }
  // Such a file can hold changes that the main file lacks, so opening is refused. Each is removed
  // again so that the two are tested apart.
  for (const char* log : {"-journal", "-wal"}) {
    WriteWholeFile(file.native() + log, "rows");
    EXPECT_THAT(Explain(Open("plain")), HasSubstr("in use"));
    RemoveTree(file.native() + log);
  }
}

TEST_F(UntrustedFile, NoneOfItsSqlRuns) {
  const String listed = "INSERT INTO gpkg_contents(table_name, data_type) VALUES('trap', 'attributes');";
  // Adds a second schema entry that calls trap a table, beside the view of the same name. Finding
  // an entry of type table is thus not enough to show that the name is no view.
  const String disguised =
      ";PRAGMA writable_schema = ON;"
      "INSERT INTO sqlite_master VALUES('table', 'trap', 'trap', 2, 'CREATE TABLE IF NOT EXISTS trap(fid)')";
  const std::pair<String, const char*> cases[] = {
      {listed + "CREATE VIEW trap AS " + kEndless, "E_NOT_FOUND"},
      {listed + "CREATE VIEW trap AS " + Unfoldable() + disguised, "E_NOT_FOUND"},
      {listed + "CREATE VIRTUAL TABLE trap USING fts5(fid, content=other)", "no such module"},
      {"DROP TABLE gpkg_contents; CREATE VIEW GPKG_contents AS " + Unfoldable(), "has a view"},
  };
  for (const auto& [sql, words] : cases) {
    Send(sql);
    const HRESULT opened = Open("trap");
    // A missing table is told by its code, the other refusals by their message.
    EXPECT_THAT(opened == E_NOT_FOUND ? "E_NOT_FOUND" : Explain(opened), HasSubstr(words));
  }
}

TEST_F(UntrustedFile, PagesThatShareTheirChildrenMakeNoEndlessTable) {
  constexpr int kLevels = 8, kChildren = 100, kPageSize = 4096;
  Send("");
  String bytes = Bytes();
  int root = 0;
  {
    SqliteConnection connection;
    connection.Open(file.native(), SqliteOpen::readOnly);
    root = static_cast<int>(QueryNumber(connection, "SELECT rootpage FROM sqlite_master WHERE name = 'plain'"));
  }
  // Numbers in an SQLite file are big-endian, so the last byte is filled first.
  const auto put = [](String& into, size_t at, int size, size_t value) {
    for (int i = size; i-- > 0; value >>= 8) into[at + i] = static_cast<char>(value);
  };
  // Each new inner page names the one made before it a hundred times; the first names the leaf.
  String page = bytes.substr((root - 1) * kPageSize, kPageSize);
  for (int level = 0; level < kLevels; ++level) {
    bytes += page;
    // Pages count from 1, so after the append the page count is the number of the page just added.
    const size_t child = bytes.size() / kPageSize, cell = kPageSize - 5;
    page.assign(kPageSize, '\0');
    // Type 5 is an inner page of a table tree. All 100 cell pointers lead to one cell at the end
    // of the page, and the right-most pointer at offset 8 names the same child, so eight levels
    // turn a single row into 101^8, about 10^16.
    page[0] = 5;
    put(page, 3, 2, kChildren);
    put(page, 5, 2, cell);
    put(page, 8, 4, child);
    put(page, cell, 4, child);
    for (int i = 0; i < kChildren; ++i) put(page, 12 + 2 * i, 2, cell);
  }
  // The last inner page takes the place of the old root, so the schema still points to the right
  // page.
  bytes.replace((root - 1) * kPageSize, kPageSize, page);
  // Offset 28 of the file header holds the size in pages, which must cover the appended ones.
  put(bytes, 28, 4, bytes.size() / kPageSize);
  WriteWholeFile(file, bytes);

  ASSERT_OK(Open("plain"));
  const ComPtr<ICursor> cursor = table->Search();
  const HRESULT read = Guarded([&] {
    // The cap ends the test even if the reader never gives up; the result is then not E_ABORT and
    // the check fails.
    for (int i = 0; i < 5'000'000 && cursor->Next(); ++i) continue;
  });
  EXPECT_EQ(read, E_ABORT) << Explain(read);
}

}  // namespace
}  // namespace kelvo::test
