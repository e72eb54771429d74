#include "geodatabase/csv/csv_records.h"

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

constexpr uint32_t kReadSize = 64 << 10;
// One quote too many makes the rest of a file one record.
constexpr size_t kLongestRecord = 64 << 20;
// A column costs some hundred bytes of memory, and one byte of the file.
constexpr size_t kMostColumns = 10'000;
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Halves the doubled quotes in place. `*next` goes from the opening quote to behind the closing one.
std::string_view Unquote(char** next, const char* end) {
  char* const text = *next + 1;
  char *from = text, *to = text;
  for (; *from != '"' || (++from != end && *from == '"'); ++from) *to++ = *from;
  *next = from;
  return {text, to};
}

}  // namespace

CsvRecords::CsvRecords(const path& file, std::string_view separators)
    : m_fileName(file.filename()), m_stream(OpenFile(file.native())) {
  ReadMore();
  if (m_buffer.starts_with(kByteOrderMark)) m_start = kByteOrderMark.size();
  m_separator = FindSeparator(separators);
}

char CsvRecords::FindSeparator(std::string_view separators) const {
  char found = 0;
  bool inQuotes = false;
  for (const char letter : std::string_view(m_buffer).substr(m_start)) {
    if (letter == '\n' || letter == '\r') break;
    inQuotes ^= letter == '"';
    if (inQuotes || separators.find(letter) == separators.npos) continue;
    if (found != 0 && letter != found) return ',';
    found = letter;
  }
  return found != 0 ? found : ',';
}

bool CsvRecords::Next() {
  size_t begin = 0, end = 0;
  while (begin == end) {
    m_line = m_nextLine;
    const std::optional<size_t> found = FindRecord();
    if (!found) return false;
    end = *found;
    begin = m_start;
    m_start = std::min(end + 1, m_buffer.size());
  }
  if (!IsUtf8(std::string_view(m_buffer).substr(begin, end - begin)))
    RefuseRecord("it is not UTF-8, as spreadsheets save it under 'CSV UTF-8'");
  SplitRecord(m_buffer.data() + begin, m_buffer.data() + end);
  if (m_columnCount == 0) m_columnCount = m_values.size();
  if (m_values.size() != m_columnCount) {
    RefuseRecord(Format("it has %d values, the header %d", m_values.size(), m_columnCount));
  }
  return true;
}

void CsvRecords::RefuseRecord(std::string_view reason) const {
  Fail(E_FAIL, Format("Line %d of '%s' cannot be read: %s.", m_line, m_fileName, reason));
}

// Drops what is read. False when the file has no more.
bool CsvRecords::ReadMore() {
  m_buffer.erase(0, std::exchange(m_start, 0));
  const size_t kept = m_buffer.size();
  if (kept > kLongestRecord) RefuseRecord("it is too long, or a quote is not closed");
  m_buffer.resize(kept + kReadSize);
  uint32_t read = 0;
  ThrowIfFailed(m_stream->Read(m_buffer.data() + kept, kReadSize, &read));
  m_buffer.resize(kept + read);
  return read > 0;
}

// Brings the record at `m_start` whole into the buffer, and tells where it ends there. A quote counts only where a
// value begins: 5" is a size.
std::optional<size_t> CsvRecords::FindRecord() {
  bool inQuotes = false, quoteOpens = true;
  for (size_t length = 0;;) {
    const char* const record = m_buffer.data() + m_start;
    for (const size_t available = m_buffer.size() - m_start; length < available; ++length) {
      const char letter = record[length];
      m_nextLine += letter == '\n';
      if (inQuotes) {
        inQuotes = letter != '"';
      } else if (letter == '\n' || letter == '\r') {
        return m_start + length;
      } else if (letter == '"' && quoteOpens) {
        inQuotes = true;
      } else {
        quoteOpens = letter == m_separator;
      }
    }
    if (ReadMore()) continue;
    if (inQuotes) RefuseRecord("a quote is not closed");
    return length > 0 ? std::optional(length) : std::nullopt;
  }
}

// FindRecord has seen to it that every quoted value is closed.
void CsvRecords::SplitRecord(char* next, char* end) {
  m_values.clear();
  for (;; ++next) {
    if (next != end && *next == '"') {
      m_values.push_back({Unquote(&next, end), true});
    } else {
      char* const text = std::exchange(next, std::find(next, end, m_separator));
      m_values.push_back({{text, next}});
    }
    if (next == end) return;
    if (m_values.size() == kMostColumns) RefuseRecord("it has too many values");
    if (*next != m_separator) RefuseRecord("a value goes on behind its closing quote");
  }
}

}  // namespace kelvo
