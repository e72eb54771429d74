/*
 * Appends rows to a CSV file through an insert cursor. A row is formatted into a line, collected
 * in memory and written in blocks; Flush then makes the rows count in the table. Until that
 * happens they can be taken back: after a failed write, or when the cursor is destroyed without a
 * flush, the file is cut to its size at the last flush. Open has to succeed before rows are
 * inserted.
 */
#include "geodatabase/text/csv_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/log.h"
#include "base/text.h"
#include "com/stream.h"
#include "geodatabase/text/text_row.h"
#include "geodatabase/text_files.h"
#include "sql/cell_text.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

constexpr size_t kBlockSize = 64 << 10;
constexpr std::string_view kLineEnd = "\r\n";

void AppendText(std::string_view text, String* line) {
  const auto needsQuotes = [](char letter) {
    return letter == ',' || letter == '"' || letter == '\r' || letter == '\n';
  };
  // An empty text is written as "" to set it apart from a value that leaves no characters between
  // the commas. Quotes inside are doubled: a"b becomes "a""b".
  if (!text.empty() && std::ranges::none_of(text, needsQuotes)) {
    *line += text;
  } else {
    *line += '"' + Replace(text, "\"", "\"\"") + '"';
  }
}

// Empty where "schema.ini" says nothing. Of two sections for one file the later holds.
HRESULT ReadDateFormat(const path& file, String* format) {
  const path settings = file.parent_path() / "schema.ini";
  // A missing settings file is no error, and the format stays empty.
  if (std::error_code error; !std::filesystem::exists(settings, error)) return S_OK;
  String text;
  RETURN_IF_FAILED(ReadWholeFile(settings, &text));
  const String section = Format("[%s]", file.filename().native());
  bool isOurs = false;
  for (const String& line : Split(text, "\r\n")) {
    // Every section line decides anew whether the following lines are for this file. A later
    // section for it clears the format even if it sets none.
    if (line.starts_with('[') && (isOurs = EqualNoCase(line, section))) format->clear();
    const auto [key, value] = SplitOnce(line, '=');
    if (isOurs && EqualNoCase(Trim(key), "DateTimeFormat")) *format = Trim(value);
  }
  return S_OK;
}

String FormatDate(Date date, std::string_view format) {
  static constexpr std::pair<std::string_view, int32_t Calendar::*> kParts[] = {
      {"yyyy", &Calendar::year}, {"MM", &Calendar::month},  {"dd", &Calendar::day},
      {"HH", &Calendar::hour},   {"mm", &Calendar::minute}, {"ss", &Calendar::second}};
  Calendar calendar;
  // Without a format, or for a date that has no calendar form, the default text is used.
  if (format.empty() || !ToCalendar(date, &calendar)) {
    // All dates of a column in one form: readers look at the first ones to learn it.
    const String text = DateText(date);
    return text.find(':') == text.npos ? text + " 00:00:00" : text;
  }
  String text;
  while (!format.empty()) {
    // Letter case matters: MM is the month and mm the minute. What matches no part is copied one
    // character at a time.
    const auto* part = std::ranges::find_if(kParts, [&](const auto& row) { return format.starts_with(row.first); });
    const bool isPart = part != std::end(kParts);
    const size_t size = isPart ? part->first.size() : 1;
    // Behind the leading 1 stand the zeros that fill the number up.
    text += isPart ? std::to_string(10'000 + calendar.*part->second).substr(5 - size) : String(1, format[0]);
    format.remove_prefix(size);
  }
  return text;
}

class CsvWriter final : public Object<IInsertCursor, ITextInsert> {
 public:
  CsvWriter(TextTable& table, bool buffered) : m_table(&table), m_info(table.Info()), m_buffered(buffered) {}
  ~CsvWriter() {
    if (m_file < 0) return;
    // Blocks may already be in the file although nobody flushed them. They are removed, so rows
    // without a Flush are dropped as a whole.
    if (m_unflushedRows > 0) Undo();
    close(m_file);
  }

  HRESULT Open() {
    RETURN_IF_FAILED(ReadDateFormat(m_table->File(), &m_dateFormat));
    // With O_APPEND each write goes to the end of the file, also after Undo has shortened it.
    m_file = open(m_table->File().c_str(), O_RDWR | O_APPEND | O_CLOEXEC);
    char last = 0;
    if (m_file < 0 || (m_flushedSize = lseek(m_file, 0, SEEK_END)) < 0) return Failure();
    if (pread(m_file, &last, 1, m_flushedSize - 1) < 0) return Failure();
    // The last line may lack its line end, and the first new row would be joined to it. The
    // missing end is written together with the first block.
    if (last != '\n') m_pending = kLineEnd;
    return S_OK;
  }

  const Fields& GetFields() noexcept override { return m_info->fields; }
  HRESULT InsertWithId(IRow*) noexcept override { return E_NOTIMPL; }

  HRESULT Insert(IRow* row, int64_t* id) noexcept override {
    if (!row) return E_POINTER;
    return Guarded([&] {
      std::vector<Cell> cells(m_info->fields.Count());
      // Holds texts that the cells may point to. It lives here because the values read in
      // ReadCells are gone when that returns.
      std::vector<String> memory(cells.size());
      RETURN_IF_FAILED(ReadCells(row, memory.data(), cells.data()));
      RETURN_IF_FAILED(InsertCells(cells.data()));
      // Ids count from 1 in file order: with 10 rows in the table and 2 waiting, the row just
      // added is 12. Without buffering the row is already part of the table's count.
      if (id) *id = m_table->RowCount() + m_unflushedRows;
      return S_OK;
    });
  }

  HRESULT InsertCells(const Cell* row) noexcept override {
    if (!row) return E_POINTER;
    return Guarded([&] {
      // After a failed write every later insert and flush returns that same error, as the rows
      // before it are lost.
      RETURN_IF_FAILED(m_state);
      AppendRow(row);
      ++m_unflushedRows;
      if (!m_buffered) return Flush();
      // Writing a full block limits the memory but is no flush: the rows stay uncounted and can
      // still be undone.
      return m_pending.size() >= kBlockSize ? WritePending() : S_OK;
    });
  }

  HRESULT Flush() noexcept override {
    RETURN_IF_FAILED(m_state);
    RETURN_IF_FAILED(WritePending());
    // Moves the point to which Undo cuts, so it comes after the write has succeeded.
    m_flushedSize = lseek(m_file, 0, SEEK_END);
    m_table->CountWritten(std::exchange(m_unflushedRows, 0));
    return S_OK;
  }

 private:
  HRESULT Failure() const { return FileFailure(errno, m_table->File().native()); }

  HRESULT ReadCells(IRow* given, String* memory, Cell* cells) {
    ComPtr<IRow> row(given);
    // A row with the very same Fields object can be read by position. Any other is first copied
    // into a row of this table, which brings its values into the order of the columns.
    if (&given->GetFields() != &m_info->fields) {
      row = Make<TextRow>(m_table.Get());
      RETURN_IF_FAILED(row->CopyFrom(given));
    }
    for (int i = 0; i < m_info->fields.Count(); ++i) {
      Variant value;
      RETURN_IF_FAILED(row->GetValue(i, &value));
      RETURN_IF_FAILED(VariantToCell(value, m_info->fields[i].type, &memory[i], &cells[i]));
    }
    return S_OK;
  }

  void AppendRow(const Cell* row) {
    m_line.clear();
    for (int i = 0; i < m_info->fields.Count(); ++i) {
      if (i > 0) m_line += ',';
      AppendValue(row[i], m_info->fields[i].type);
    }
    // An empty line would be no row.
    m_pending.append(m_line.empty() ? std::string_view("\"\"") : m_line).append(kLineEnd);
  }

  void AppendValue(const Cell& cell, FieldType type) {
    if (cell.kind == Cell::Text) return AppendText(cell.View(), &m_line);
    if (cell.kind == Cell::Date) return AppendText(FormatDate(ToDate(cell.i), m_dateFormat), &m_line);
    AppendCellText(cell, type, &m_line);
  }

  HRESULT WritePending() {
    for (std::string_view rest = m_pending; !rest.empty();) {
      const ssize_t written = write(m_file, rest.data(), rest.size());
      // An interrupted call is tried again with the same rest, and a partial write goes on behind
      // what was written.
      if (written < 0 && errno != EINTR) {
        m_state = Failure();
        Undo();
        return m_state;
      }
      rest.remove_prefix(std::max<ssize_t>(written, 0));
    }
    m_pending.clear();
    return S_OK;
  }

  void Undo() {
    // Reset here so that the destructor does not undo a second time. If the file cannot be cut,
    // this is just logged, as the caller already gets the first error or is the destructor.
    m_unflushedRows = 0;
    if (ftruncate(m_file, m_flushedSize) != 0) Ignore(LogFailure(Failure(), "CsvWriter::Undo"));
  }

  ComPtr<TextTable> m_table;
  TableInfoPtr m_info;
  bool m_buffered;
  String m_dateFormat;
  int m_file = -1;
  // Size of the file up to the last flush; everything behind it belongs to rows that are not yet
  // counted.
  off_t m_flushedSize = 0;
  int64_t m_unflushedRows = 0;
  HRESULT m_state = S_OK;
  String m_pending, m_line;
};

}  // namespace

// Names are quoted by the same rule as values, so a comma in a name does not split it.
String CsvHeader(const Fields& fields) {
  String line;
  for (const Field& field : fields) {
    if (!line.empty()) line += ',';
    AppendText(field.name, &line);
  }
  return line.append(kLineEnd);
}

HRESULT OpenCsvWriter(TextTable& table, bool buffered, IInsertCursor** cursor) {
  const auto writer = Make<CsvWriter>(table, buffered);
  RETURN_IF_FAILED(writer->Open());
  return writer.CopyTo(cursor);
}

}  // namespace kelvo
