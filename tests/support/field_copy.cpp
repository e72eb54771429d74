/*
 * Acts as a replica in the field: a private copy of a file that is edited with SQL and exchanges
 * deltas. Each exchange runs a script stored in one of the files, with the delta attached to the
 * copy.
 */
#include "support/field_copy.h"

#include "base/text.h"

namespace kelvo::test {
namespace {

// Does not wait for the disk, which is enough for files that live as long as a test.
SqliteConnection Connect(const path& file) {
  SqliteConnection connection;
  connection.Open(file.native(), SqliteOpen::create);
  connection.Execute("PRAGMA synchronous = OFF");
  return connection;
}

}  // namespace

FieldCopy::FieldCopy(const path& file) { std::filesystem::copy_file(file, m_file); }

void FieldCopy::Run(std::string_view sql) const { RunInFile(m_file, sql); }

std::vector<String> FieldCopy::Rows(std::string_view sql) const { return RowsOfFile(m_file, sql); }

// The copy holds the script here, and ATTACH creates the new file. In Apply the download brings
// its own script.
path FieldCopy::MakeUpload() {
  const path upload = m_folder.Path() / Format("up%d.gpkg", ++m_uploads);
  RunScript(m_file, upload);
  return upload;
}

void FieldCopy::Apply(const path& download) const { RunScript(download, download); }

void FieldCopy::RunScript(const path& holder, const path& delta) const {
  Run(Format("ATTACH %s AS delta; PRAGMA delta.synchronous = OFF; %s", QuoteText(delta.native()),
             RowsOfFile(holder, "SELECT script FROM kelvo_delta").at(0)));
}

// A row with the name one and no depth reads "one|null".
std::vector<String> RowsOfFile(const path& file, std::string_view sql) {
  SqliteConnection connection = Connect(file);
  SqliteStatement statement(connection, sql);
  std::vector<String> rows;
  while (statement.Next()) {
    std::vector<String> columns;
    for (int i = 0; i < statement.ColumnCount(); ++i)
      columns.emplace_back(statement.IsNull(i) ? "null" : statement.Text(i));
    rows.push_back(Join(columns, "|"));
  }
  return rows;
}

void RunInFile(const path& file, std::string_view sql) { Connect(file).Execute(sql); }

// Id(1) ends in 000000000001, padded to twelve digits.
String Id(int number) { return Format("{AAAAAAAA-0000-4000-8000-%012d}", number); }

String Quoted(int number) { return QuoteText(Id(number)); }

}  // namespace kelvo::test
