/*
 * Runs a folder of CSV files as a workspace and checks reading, type detection, failures, writing
 * and the naming of new tables. Open rewrites one file and opens it as a table, Read goes through
 * a cursor, and Content returns the raw bytes of a file. Each Open therefore judges the columns
 * afresh, and a test can change the file behind a table that is already open.
 */
#include "geodatabase/text_files.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "geodatabase/fit_names.h"
#include "geodatabase/work.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class TextFiles : public testing::Test {
 protected:
  TextFiles() { Must(OpenWorkspace(kTextFolderFactory, folder.Path().native(), workspace.Out())); }

  HRESULT Open(std::string_view content) {
    // The file name and the table name differ in case and extension, so each test also relies on
    // that lookup.
    Must(WriteWholeFile(folder.Path() / "Sites.CSV", content));
    return workspace->OpenTable("sites", table.Out());
  }
  std::vector<String> Read(std::string_view fields) {
    ComPtr<ICursor> cursor;
    Must(table->Search(nullptr, true, cursor.Out()));
    return Rows(cursor, fields);
  }
  String Content(const char* name) {
    String bytes;
    Must(ReadWholeFile(folder.Path() / name, &bytes));
    return bytes;
  }

  // Declared first so that it is destroyed last, after the table and the workspace that use the
  // folder.
  TempFolder folder;
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
};

TEST_F(TextFiles, ReadQuotesLineBreaksAndEveryLineEnd) {
  // Records end here with CRLF, LF, a lone CR and the end of the file. The blank line gives no
  // row, a quote inside an unquoted value is plain text, and an empty value is null unless it is
  // quoted.
  ASSERT_OK(Open("\xEF\xBB\xBF\"a\", b\r\n\"x,\"\"y\"\"\r\nz\",5\" pipe\n\n,\"\"\rü,last"));
  EXPECT_THAT(Read("a, b"), ElementsAre("x,\"y\"\r\nz|5\" pipe", "null|", "ü|last"));
}

TEST_F(TextFiles, ARecordMayLieAcrossBlocks) {
  String content = "n,t\r\n";
  std::vector<String> expected;
  for (int i = 0; i < 30'000; ++i) {
    // Row 77 is 200,000 quotes, doubled to 400,000 in the file. The other texts vary in length
    // from 2 to 8 characters, which shifts where quote pairs and line ends fall within a block.
    const String text = i == 77 ? String(200'000, '"') : "\"\n" + String(i % 7, 'x');
    content += Format("%d,\"%s\"\r\n", i, Replace(text, "\"", "\"\""));
    expected.push_back(Format("%d|%s", i, text));
  }
  ASSERT_OK(Open(content));
  // A plain comparison keeps a failure from printing these long values.
  EXPECT_TRUE(Read("n, t") == expected);
}

TEST_F(TextFiles, AllValuesDecideTheTypeOfAColumn) {
  using enum FieldType;
  // A type is taken only if it keeps what was written. 007 would lose its zeros, and
  // 9007199254740993 is 2^53 + 1, which a double cannot hold, so next to 0.5 the column must be
  // text. A quoted empty value does not stop a column from being an integer, and a column without
  // values is text.
  const std::pair<const char*, FieldType> cases[] = {{"1\n-20\n\"\"\n0", BigInteger},
                                                     {"1\n0.5\n1e3", Double},
                                                     {"1\n2\nx", String},
                                                     {"1\n007", String},
                                                     {"1\nNaN", String},
                                                     {"123456789012345678901", String},
                                                     {"9007199254740993\n0.5", String},
                                                     {"", String}};
  for (const auto& [values, type] : cases) {
    ASSERT_OK(Open(Format("v\n%s", values)));
    EXPECT_EQ(table->Info()->fields[0].type, type) << values;
  }
}

TEST_F(TextFiles, AMalformedLineIsAFailureNotAnEnd) {
  const String kOnlyCommas(20'000, ',');
  const std::pair<const char*, const char*> cases[] = {{"", "no header"},
                                                       {"a,b\r\n\"1\n\",2\r\n3", "Line 4"},
                                                       {kOnlyCommas.c_str(), "too many values"},
                                                       {"a,b\n1,2,3\n", "3 values"},
                                                       {"a,b\n1,\"2\n", "not closed"},
                                                       {"a,b\n\"1\"x,2\n", "closing quote"},
                                                       {"a,b\n1,\xFC\n", "UTF-8"}};
  for (const auto& [content, words] : cases) EXPECT_THAT(Explain(Open(content)), HasSubstr(words));

  ASSERT_OK(Open("a\n1\n2\n"));
  // The column was judged an integer from 1 and 2, and the file now holds x in its place.
  Must(WriteWholeFile(folder.Path() / "Sites.CSV", "a\nx\n2\n"));
  ComPtr<ICursor> cursor;
  const Cell* cells = nullptr;
  ASSERT_OK(table->Search(nullptr, true, cursor.Out()));
  EXPECT_EQ(cursor->Step(&cells, nullptr), E_FAIL);
  // The failure stays: the second step must not go on to the valid 2 or report a normal end.
  EXPECT_EQ(cursor->Step(&cells, nullptr), E_FAIL);
}

TEST_F(TextFiles, RefuseWhatTheyCannotDo) {
  ASSERT_OK(Open("a\n1\n"));
  ComPtr<ICursor> cursor;
  ComPtr<ITable> other;
  ComPtr<IWorkspace> missing;
  EXPECT_EQ(table->Search(MakeFilter({.where = "a = 2"}), true, cursor.Out()), E_NOTIMPL);
  EXPECT_FALSE(query<IUnitOfWork>(workspace));
  EXPECT_EQ(workspace->OpenTable("nothing", other.Out()), E_NOT_FOUND);
  // The first name differs from the existing file only in case, and the second would lead out of
  // the folder. The content check below shows that the refusal left the file as it was.
  for (const char* name : {"SITES", "../out"}) {
    EXPECT_EQ(workspace->CreateClass({.name = name, .fields = {{.name = "b"}}}, nullptr, other.Out()), E_INVALIDARG);
  }
  EXPECT_EQ(Content("Sites.CSV"), "a\n1\n");
  EXPECT_EQ(OpenWorkspace(kTextFolderFactory, (folder.Path() / "no").native(), missing.Out()), E_DATABASE);
}

TEST_F(TextFiles, KeepFlushedRowsWithDatesAsTheSchemaFileSays) {
  // Only the section named after the file may apply; taking the format from the other section
  // would write just the day.
  Must(WriteWholeFile(folder.Path() / "schema.ini",
                      "[out.csv]\nDateTimeFormat=yyyy-MM-ddTHH:mm:ss\n[other.csv]\nDateTimeFormat=dd\n"));
  const Fields fields = {{.name = "a,b", .type = FieldType::String},
                         {.name = "n", .type = FieldType::Double},
                         {.name = "seen", .type = FieldType::Date}};
  ASSERT_OK(workspace->CreateClass({.name = "out.csv", .fields = fields}, nullptr, table.Out()));
  ComPtr<IInsertCursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->OpenInsert(true, cursor.Out()));
  ASSERT_OK(table->CreateRow(row.Out()));
  const auto insert = [&](std::vector<Variant> values) {
    // The row is reused, so all three columns are set each time and nothing is left over from the
    // insert before.
    for (int i = 0; i < 3; ++i) Must(row->PutValue(i, values[i]));
    Must(cursor->Insert(row, nullptr));
  };
  insert({"say \"hi\"\n", 1.5, "2020-05-01 03:04:05"});
  // Empty text is written as a pair of quotes and null as nothing, the same distinction that
  // reading makes.
  insert({"", nullptr, nullptr});
  ASSERT_OK(cursor->Flush());
  // This row is never flushed, so not even a part of its long text may appear in the file when the
  // cursor is released.
  insert({String(100'000, 'x'), 1, nullptr});
  cursor.Reset();

  EXPECT_EQ(Content("out.csv"), "\"a,b\",n,seen\r\n\"say \"\"hi\"\"\n\",1.5,2020-05-01T03:04:05\r\n\"\",,\r\n");
}

TEST_F(TextFiles, NamesAreMadeValidAndUnique) {
  ASSERT_OK(Open("a\n"));
  TestGeodatabase data;
  data.Create(Class("wells"));
  // Characters that do not fit become underscores one by one, so "../a b" turns into "___a_b". In
  // the geodatabase a leading digit or the gpkg_ prefix gets T_ in front, while the letter ü
  // stays. Names that differ only in case count as taken and get a number.
  const std::tuple<IWorkspace*, const char*, const char*> cases[] = {{workspace, "sites", "sites_1"},
                                                                     {workspace, "../a b", "___a_b"},
                                                                     {data.Get(), "Wells", "Wells_1"},
                                                                     {data.Get(), "gpkg_x", "T_gpkg_x"},
                                                                     {data.Get(), "1.ü", "T_1_ü"}};
  for (const auto& [target, name, expected] : cases) {
    String fit;
    ASSERT_OK(FitTableName(target, name, &fit));
    EXPECT_EQ(fit, expected);
  }
}

}  // namespace
}  // namespace kelvo::test
