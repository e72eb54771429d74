#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "com/stream.h"

namespace kelvo {

// The records of a file with separated values, the header first, with only one of them in memory.
class CsvRecords {
 public:
  struct Value {
    std::string_view text;
    bool quoted = false;
  };

  // Values are separated by the one of these letters that stands in the first line, else by a comma.
  explicit CsvRecords(const path& file, std::string_view separators = ",");
  // False at the end; empty lines are passed over. E_FAIL, with the line in words, for a record that is cut off, is no
  // UTF-8, or has another number of values than the header.
  bool Next();
  // Good until the next call.
  const std::vector<Value>& Values() const { return m_values; }
  char Separator() const { return m_separator; }

  [[noreturn]] void RefuseRecord(std::string_view reason) const;

 private:
  bool ReadMore();
  char FindSeparator(std::string_view separators) const;
  std::optional<size_t> FindRecord();
  void SplitRecord(char* next, char* end);

  const String m_fileName;
  const ComPtr<IStream> m_stream;
  String m_buffer;
  size_t m_start = 0;  // of what is not yet read in the buffer
  int64_t m_line = 0, m_nextLine = 1;
  size_t m_columnCount = 0;
  char m_separator = ',';
  std::vector<Value> m_values;
};

}  // namespace kelvo
