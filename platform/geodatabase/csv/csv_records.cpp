#include "geodatabase/csv/csv_records.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"

namespace kelvo {
namespace {

constexpr uint32_t kBlockSize = 64 << 10;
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

HRESULT CsvRecords::Open(const path& file) {
  m_fileName = file.filename();
  RETURN_IF_FAILED(OpenFile(file.native(), m_stream.Out()));
  RETURN_IF_FAILED(ReadMore());
  if (m_buffer.starts_with(kByteOrderMark)) m_start = kByteOrderMark.size();
  return S_OK;
}

HRESULT CsvRecords::Next() {
  size_t begin = 0, end = 0;
  while (begin == end) {
    m_line = m_nextLine;
    if (const HRESULT found = FindRecord(&end); found != S_OK) return found;
    begin = m_start;
    m_start = std::min(end + 1, m_buffer.size());
  }
  if (!IsUtf8(std::string_view(m_buffer).substr(begin, end - begin))) return RefuseRecord("it is not UTF-8");
  RETURN_IF_FAILED(SplitRecord(m_buffer.data() + begin, m_buffer.data() + end));
  if (m_columnCount == 0) m_columnCount = m_values.size();
  if (m_values.size() == m_columnCount) return S_OK;
  return RefuseRecord(Format("it has %d values, the header %d", m_values.size(), m_columnCount));
}

HRESULT CsvRecords::RefuseRecord(std::string_view reason) const {
  return Refuse(E_FAIL, Format("Line %d of '%s' cannot be read: %s.", m_line, m_fileName, reason));
}

// Drops what is read. S_FALSE when the file has no more.
HRESULT CsvRecords::ReadMore() {
  m_buffer.erase(0, std::exchange(m_start, 0));
  const size_t kept = m_buffer.size();
  if (kept > kLongestRecord) return RefuseRecord("it is too long, or a quote is not closed");
  m_buffer.resize(kept + kBlockSize);
  uint32_t read = 0;
  RETURN_IF_FAILED(m_stream->Read(m_buffer.data() + kept, kBlockSize, &read));
  m_buffer.resize(kept + read);
  return read > 0 ? S_OK : S_FALSE;
}

// Brings the record at `m_start` whole into the buffer. A quote counts only where a value begins: 5" is a size.
HRESULT CsvRecords::FindRecord(size_t* end) {
  bool inQuotes = false, quoteOpens = true;
  for (size_t length = 0;;) {
    const char* const record = m_buffer.data() + m_start;
    for (const size_t available = m_buffer.size() - m_start; length < available; ++length) {
      const char letter = record[length];
      m_nextLine += letter == '\n';
      if (inQuotes) {
        inQuotes = letter != '"';
      } else if (letter == '\n' || letter == '\r') {
        *end = m_start + length;
        return S_OK;
      } else if (letter == '"' && quoteOpens) {
        inQuotes = true;
      } else {
        quoteOpens = letter == ',';
      }
    }
    const HRESULT read = ReadMore();
    RETURN_IF_FAILED(read);
    if (read == S_OK) continue;
    if (inQuotes) return RefuseRecord("a quote is not closed");
    *end = length;
    return length > 0 ? S_OK : S_FALSE;
  }
}

// FindRecord has seen to it that every quoted value is closed.
HRESULT CsvRecords::SplitRecord(char* next, char* end) {
  m_values.clear();
  for (;; ++next) {
    if (next != end && *next == '"') {
      m_values.push_back({Unquote(&next, end), true});
    } else {
      char* const text = std::exchange(next, std::find(next, end, ','));
      m_values.push_back({{text, next}});
    }
    if (next == end) return S_OK;
    if (m_values.size() == kMostColumns) return RefuseRecord("it has too many values");
    if (*next != ',') return RefuseRecord("a value goes on behind its closing quote");
  }
}

}  // namespace kelvo
