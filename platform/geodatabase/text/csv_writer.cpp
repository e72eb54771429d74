#include "geodatabase/text/csv_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/log.h"
#include "base/text.h"
#include "com/stream.h"
#include "geodatabase/text/text_row.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

constexpr size_t kBlockSize = 64 << 10;
constexpr std::string_view kLineEnd = "\r\n";

void AppendText(std::string_view text, String* line) {
  if (!text.empty() && text.find_first_of(",\"\r\n") == text.npos) {
    *line += text;
  } else {
    *line += '"' + Replace(text, "\"", "\"\"") + '"';
  }
}

// Empty where "schema.ini" says nothing. Of two sections for one file the later holds.
HRESULT ReadDateFormat(const path& file, String* format) {
  const path settings = file.parent_path() / "schema.ini";
  if (std::error_code error; !std::filesystem::exists(settings, error)) return S_OK;
  String text;
  RETURN_IF_FAILED(ReadWholeFile(settings, &text));
  const String section = Format("[%s]", file.filename().native());
  bool isOurs = false;
  for (const String& line : Split(text, "\r\n")) {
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
  if (format.empty() || !ToCalendar(date, &calendar)) return DateText(date);
  String text(format);
  for (const auto& [letters, part] : kParts) {
    text = Replace(text, letters, Format(letters.size() == 4 ? "%04d" : "%02d", calendar.*part));
  }
  return text;
}

class CsvWriter final : public Object<IInsertCursor> {
 public:
  CsvWriter(TextTable& table, bool buffered) : m_table(&table), m_info(table.Info()), m_buffered(buffered) {}
  ~CsvWriter() {
    if (m_file < 0) return;
    if (m_unflushedRows > 0) Undo();
    close(m_file);
  }

  HRESULT Open() {
    RETURN_IF_FAILED(ReadDateFormat(m_table->File(), &m_dateFormat));
    m_file = open(m_table->File().c_str(), O_RDWR | O_APPEND | O_CLOEXEC);
    char last = 0;
    if (m_file < 0 || (m_flushedSize = lseek(m_file, 0, SEEK_END)) < 0) return Failure();
    if (pread(m_file, &last, 1, m_flushedSize - 1) < 0) return Failure();
    if (last != '\n') m_pending = kLineEnd;
    return S_OK;
  }

  const Fields& GetFields() noexcept override { return m_info->fields; }
  HRESULT InsertWithId(IRow*) noexcept override { return E_NOTIMPL; }

  HRESULT Insert(IRow* row, int64_t* id) noexcept override {
    if (!row) return E_POINTER;
    return Guarded([&] {
      RETURN_IF_FAILED(m_state);
      RETURN_IF_FAILED(AppendRow(row));
      ++m_unflushedRows;
      if (id) *id = m_table->RowCount() + m_unflushedRows;
      if (!m_buffered) return Flush();
      return m_pending.size() >= kBlockSize ? WritePending() : S_OK;
    });
  }

  HRESULT Flush() noexcept override {
    RETURN_IF_FAILED(m_state);
    RETURN_IF_FAILED(WritePending());
    m_flushedSize = lseek(m_file, 0, SEEK_END);
    m_table->CountWritten(std::exchange(m_unflushedRows, 0));
    return S_OK;
  }

 private:
  HRESULT Failure() const { return FileFailure(errno, m_table->File().native()); }

  HRESULT AppendRow(IRow* given) {
    ComPtr<IRow> row(given);
    if (&given->GetFields() != &m_info->fields) {
      row = Make<TextRow>(m_table.Get());
      RETURN_IF_FAILED(row->CopyFrom(given));
    }
    m_line.clear();
    for (int i = 0; i < m_info->fields.Count(); ++i) {
      Variant value;
      RETURN_IF_FAILED(row->GetValue(i, &value));
      if (i > 0) m_line += ',';
      RETURN_IF_FAILED(AppendValue(value, m_info->fields[i].type));
    }
    // An empty line would be no row.
    m_pending.append(m_line.empty() ? "\"\"" : m_line).append(kLineEnd);
    return S_OK;
  }

  HRESULT AppendValue(const Variant& value, FieldType type) {
    Cell cell;
    RETURN_IF_FAILED(VariantToCell(value, type, &m_memory, &cell));
    if (cell.kind == Cell::Int) m_line += std::to_string(cell.i);
    if (cell.kind == Cell::Real) m_line += NumberText(cell.r);
    if (cell.kind == Cell::Text) AppendText(cell.View(), &m_line);
    if (cell.kind == Cell::Date) AppendText(FormatDate(ToDate(cell.i), m_dateFormat), &m_line);
    return S_OK;
  }

  HRESULT WritePending() {
    for (std::string_view rest = m_pending; !rest.empty();) {
      const ssize_t written = write(m_file, rest.data(), rest.size());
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
    m_unflushedRows = 0;
    if (ftruncate(m_file, m_flushedSize) != 0) Ignore(LogFailure(Failure(), "CsvWriter::Undo"));
  }

  ComPtr<TextTable> m_table;
  TableInfoPtr m_info;
  bool m_buffered;
  String m_dateFormat;
  int m_file = -1;
  off_t m_flushedSize = 0;
  int64_t m_unflushedRows = 0;
  HRESULT m_state = S_OK;
  String m_pending, m_line, m_memory;
};

}  // namespace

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
