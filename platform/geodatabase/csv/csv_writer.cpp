/*
 * Turns rows of cells into CSV lines, which gather in m_lines and go to the stream once they reach
 * 64 KB. The constructor puts the header there first, Write adds one line for each row, and Close
 * sends what is left and commits the stream, so it has to come last.
 */
#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "com/stream.h"
#include "geodatabase/csv.h"
#include "sql/cell_text.h"

namespace kelvo {
namespace {

constexpr size_t kWriteSize = 64 << 10;
constexpr std::string_view kLineEnd = "\r\n";

void AppendText(std::string_view text, String* line) {
  const auto needsQuotes = [](char letter) {
    return letter == ',' || letter == '"' || letter == '\r' || letter == '\n';
  };
  // Empty text gets quotes too, since CsvReader takes a bare nothing as null. Quotes inside are
  // doubled: 5" wide becomes "5"" wide".
  if (!text.empty() && std::ranges::none_of(text, needsQuotes)) {
    *line += text;
  } else {
    *line += '"' + Replace(text, "\"", "\"\"") + '"';
  }
}

// All dates of a column in one form: readers look at the first ones to learn it.
String TextOf(Date date, CsvDates form) {
  static constexpr size_t kUpToSeconds = std::string_view("2020-05-01T13:45:10").size();
  if (form == CsvDates::Seconds) {
    const String text = IsoText(date, IsoParts::dateTime);
    // Cut after 19 characters, which drops whatever follows the seconds. An empty text falls
    // through to the other form.
    if (!text.empty()) return text.substr(0, kUpToSeconds);
  }
  const String text = DateText(date);
  // A text without a colon has no time of day, so midnight is added.
  return text.find(':') == text.npos ? text + " 00:00:00" : text;
}

}  // namespace

CsvWriter::CsvWriter(const path& file, const Fields& fields, CsvDates dates) : m_fields(fields), m_dates(dates) {
  for (const Field& field : m_fields) {
    if (!m_lines.empty()) m_lines += ',';
    AppendText(field.name, &m_lines);
  }
  m_lines += kLineEnd;
  m_stream = CreateFile(file.native());
}

void CsvWriter::Write(const Cell* row) {
  const size_t start = m_lines.size();
  for (int i = 0; i < m_fields.Count(); ++i) {
    if (i > 0) m_lines += ',';
    AppendValue(row[i]);
  }
  // An empty line would be no row.
  if (m_lines.size() == start) m_lines += "\"\"";
  m_lines += kLineEnd;
  if (m_lines.size() < kWriteSize) return;
  ThrowIfFailed(WriteBytes(m_stream, m_lines));
  m_lines.clear();
}

void CsvWriter::AppendValue(const Cell& cell) {
  if (cell.kind == Cell::Text) return AppendText(cell.View(), &m_lines);
  if (cell.kind == Cell::Date) return AppendText(TextOf(ToDate(cell.i), m_dates), &m_lines);
  AppendCellText(cell, &m_lines);
}

void CsvWriter::Close() {
  ThrowIfFailed(WriteBytes(m_stream, m_lines));
  ThrowIfFailed(m_stream->Commit());
}

}  // namespace kelvo
