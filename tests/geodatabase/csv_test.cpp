#include "geodatabase/csv.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "com/date.h"
#include "geodatabase/fit_names.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Each row with bars between its values, then the failure, if there is one.
std::vector<String> RowsOfText(std::string_view content) {
  const TempFolder folder;
  const path file = folder.Path() / "sites.csv";
  WriteWholeFile(file, content);
  std::vector<String> rows;
  try {
    CsvReader reader(file);
    while (const Cell* cells = reader.Next()) {
      std::vector<String> values;
      for (int i = 0; i < reader.GetFields().Count(); ++i) {
        values.push_back(cells[i].IsNull() ? "null" : String(reader.Spelling(i)));
      }
      rows.push_back(Join(values, "|"));
    }
  } catch (const HResultError& error) {
    rows.push_back(error.text);
  }
  return rows;
}

TEST(Csv, ReadsQuotesLineBreaksAndEveryLineEnd) {
  EXPECT_THAT(RowsOfText("\xEF\xBB\xBF\"a\", b\r\n\"x,\"\"y\"\"\r\nz\",5\" pipe\n\n,\"\"\rü,last"),
              ElementsAre("x,\"y\"\r\nz|5\" pipe", "null|", "ü|last"));
}

TEST(Csv, ARecordMayLieAcrossBlocks) {
  String content = "n,t\r\n";
  std::vector<String> expected;
  for (int i = 0; i < 30'000; ++i) {
    const String text = i == 77 ? String(200'000, '"') : "\"\n" + String(i % 7, 'x');
    content += Format("%d,\"%s\"\r\n", i, Replace(text, "\"", "\"\""));
    expected.push_back(Format("%d|%s", i, text));
  }
  EXPECT_TRUE(RowsOfText(content) == expected);
}

TEST(Csv, AllValuesDecideTheTypeOfAColumn) {
  using enum FieldType;
  const std::pair<const char*, FieldType> cases[] = {{"1\n-20\n\"\"\n0", BigInteger},
                                                     {"1\n0.5\n1e3", Double},
                                                     {"1\n2\nx", String},
                                                     {"1\n007", String},
                                                     {"1\nNaN", String},
                                                     {"123456789012345678901", String},
                                                     {"9007199254740993\n0.5", String},
                                                     {"", String}};
  const TempFolder folder;
  for (const auto& [values, type] : cases) {
    WriteWholeFile(folder.Path() / "v.csv", Format("v\n%s", values));
    const CsvReader reader(folder.Path() / "v.csv");
    EXPECT_EQ(reader.GetFields()[0].type, type) << values;
  }
}

TEST(Csv, AMalformedLineIsAFailureNotAnEnd) {
  const String kOnlyCommas(20'000, ',');
  const std::pair<const char*, const char*> cases[] = {{"", "no header"},
                                                       {"a,b\r\n\"1\n\",2\r\n3", "Line 4"},
                                                       {kOnlyCommas.c_str(), "too many values"},
                                                       {"a,b\n1,2,3\n", "3 values"},
                                                       {"a,b\n1,\"2\n", "not closed"},
                                                       {"a,b\n\"1\"x,2\n", "closing quote"},
                                                       {"a,b\n1,\xFC\n", "UTF-8"}};
  for (const auto& [content, words] : cases) EXPECT_THAT(RowsOfText(content), ElementsAre(HasSubstr(words)));

  const TempFolder folder;
  const path file = folder.Path() / "a.csv";
  WriteWholeFile(file, "a\n1\n2\n");
  CsvReader reader(file);
  WriteWholeFile(file, "a\nx\n2\n");
  reader.Rewind();
  EXPECT_EQ(Guarded([&] { reader.Next(); }), E_FAIL);
  WriteWholeFile(file, "a,b\n1,2\n");
  EXPECT_EQ(Guarded([&] { reader.Rewind(); }), E_FAIL);
}

TEST(Csv, WritesWhatItReads) {
  const Fields fields = {{.name = "a,b", .type = FieldType::String},
                         {.name = "n", .type = FieldType::Double},
                         {.name = "seen", .type = FieldType::Date}};
  const Cell seen = Cell::OfDate(1'588'302'245'250);
  const Cell rows[][3] = {{Cell::OfText("say \"hi\"\n"), Cell::OfReal(1.5), seen}, {Cell::OfText(""), Cell(), Cell()}};
  const std::pair<CsvDates, const char*> cases[] = {{CsvDates::Full, "2020-05-01 03:04:05.250"},
                                                    {CsvDates::Seconds, "2020-05-01T03:04:05"}};
  const TempFolder folder;
  const path file = folder.Path() / "out.csv";
  for (const auto& [dates, expected] : cases) {
    CsvWriter writer(file, fields, dates);
    for (const auto& row : rows) writer.Write(row);
    writer.Close();
    const String content = ReadWholeFile(file);
    EXPECT_EQ(content, Format("\"a,b\",n,seen\r\n\"say \"\"hi\"\"\n\",1.5,%s\r\n\"\",,\r\n", expected));
  }
}

TEST(Csv, NamesOfFilesAreWords) {
  const std::pair<const char*, const char*> cases[] = {
      {"sites", "sites"}, {"../a b", "___a_b"}, {"1.ü", "T_1_ü"}, {"", "T_"}};
  for (const auto& [name, expected] : cases) EXPECT_EQ(FitFileName(name), expected);
}

}  // namespace
}  // namespace kelvo::test
