// The limits of the writers that no request reaches in a moment.

#include <sys/resource.h>

#include <csignal>

#include "base/office.h"
#include "exports.h"
#include "geodatabase/shapefile.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// No file of the process grows beyond that size while it lives.
class FullDisk {
 public:
  // Lowers the soft limit only. The hard one stays, since a process without privileges could not
  // raise it again.
  explicit FullDisk(rlim_t bytes) {
    getrlimit(RLIMIT_FSIZE, &m_before);
    const rlimit limit{bytes, m_before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  // The limit goes first: once the old handler is back, a write beyond the limit could end the
  // process.
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &m_before);
    std::signal(SIGXFSZ, m_handler);
  }

 private:
  rlimit m_before{};
  // Set before the body of the constructor lowers the limit. With the signal ignored, a write that
  // goes too far fails with an error instead of killing the test.
  const sighandler_t m_handler = std::signal(SIGXFSZ, SIG_IGN);
};

TEST(Workbook, MakesTheNamesOfSheetsValidAndUnique) {
  const TempFolder folder;
  Workbook book;
  book.Create(folder.Path() / "a.xlsx");
  // Signs that Excel forbids become "_", and names that differ only in case count as equal, "Ö"
  // included. Names end at 31 characters, so the second row of x is cut to 29 to make room for
  // "_1".
  for (const String& name : {String("'Öl/Gas'"), String("_öl?gas_"), String(40, 'x'), String(41, 'x')}) {
    Workbook::Sheet& sheet = book.AddSheet(name);
    ASSERT_TRUE(sheet.SetNumber(0, 0, 1, CellStyle::whole));
    // Rows count from 0, so this is the first one beyond the sheet. The refusal must leave the
    // sheet usable: each is read back with its one row.
    EXPECT_EQ(Guarded([&] { sheet.SetNumber(Workbook::kMostRows, 0, 1, CellStyle::whole); }), E_FAIL);
  }
  book.Save();
  EXPECT_THAT(ReadWorkbook(folder.Path() / "a.xlsx"),
              ElementsAre("# _Öl_Gas_", "1", "# _öl_gas__1", "1", "# " + String(31, 'x'), "1",
                          "# " + String(29, 'x') + "_1", "1"));
}

TEST(Workbook, IsAbsentWhenTheDiskIsFull) {
  const TempFolder folder;
  {
    const FullDisk disk(20'000);
    // Declared after `disk` and so destroyed before it: the book has to clean up while the limit
    // still holds.
    Workbook book;
    book.Create(folder.Path() / "a.xlsx");
    Workbook::Sheet& sheet = book.AddSheet("a");
    for (uint32_t row = 0; row < 1000; ++row) sheet.SetNumber(row, 0, 1, CellStyle::whole);
    EXPECT_THROW(book.Save(), HResultError);
  }
  const std::vector<path> files = ListFolder(folder.Path());
  EXPECT_THAT(files, IsEmpty());
}

TEST(Workbook, IsWholeOrRefusedWhereTheDiskFillsUpInItsLastStep) {
  const TempFolder folder;
  const path file = folder.Path() / "a.xlsx";
  constexpr uint32_t kRows = 1000;
  const auto make = [&](rlim_t bytes) {
    const FullDisk disk(bytes);
    Workbook book;
    book.Create(file);
    Workbook::Sheet& sheet = book.AddSheet("a");
    for (uint32_t row = 0; row < kRows; ++row) sheet.SetNumber(row, 0, 1, CellStyle::whole);
    book.Save();
  };
  // The sheet is a little larger than its rows, so one of these has room for them alone.
  constexpr rlim_t kStep = 200;
  // Room grows until `Save` reports success for the first time, and that first success must be a
  // whole file. If none comes, there is no file to read and the last check fails.
  rlim_t bytes = 20'000;
  while (bytes < 200'000 && Failed(Guarded([&] { make(bytes); }))) bytes += kStep;
  EXPECT_EQ(ReadWorkbook(file).size(), 1 + kRows) << bytes;
}

TEST(ShapefileWriter, RefusesTooManyColumnsAndSeesAFullDiskWhenItCloses) {
  const TempFolder folder;
  Fields fields;
  for (int i = 0; i < 256; ++i) fields.Add({.name = Format("f%d", i)});
  EXPECT_THAT(Explain(Guarded([&] { ShapefileWriter(folder.Path() / "a.shp", fields, nullptr); })),
              HasSubstr("at most 255 columns"));

  ShapefileWriter writer(folder.Path() / "a.shp", {{.name = "note", .type = FieldType::String}}, nullptr);
  const Cell note = Cell::OfText("a");
  EXPECT_TRUE(writer.Write(&note));
  // The temporary `FullDisk` lives to the end of the full expression, so its limit covers `Close`
  // and nothing else. The row was written without a limit, which leaves `Close` as the only call
  // that can report the loss.
  const HRESULT closed = Guarded([&] { FullDisk(100), writer.Close(); });
  EXPECT_TRUE(Failed(closed));
}

}  // namespace
}  // namespace kelvo::test
