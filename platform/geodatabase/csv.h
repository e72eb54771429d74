#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "sql/fields.h"

// CSV files: UTF-8, commas, a header line.
namespace kelvo {

class CsvRecords;
struct IStream;

// The rows of a file. Each function ends with the first malformed line: E_FAIL, which names it.
class CsvReader {
 public:
  // Reads all of it once, to find out whether a column is BigInteger, Double or text.
  explicit CsvReader(const path& file);
  ~CsvReader();

  const Fields& GetFields() const { return m_fields; }

  // Before the first row.
  void Rewind();
  // One cell for each field, good until the next call. Null at the end.
  const Cell* Next();
  // A value of the present row as the file spells it: "1.10", where its cell holds 1.1.
  std::string_view Spelling(int field) const;

 private:
  void SurveyColumns();
  bool ReadCell(int field);

  const path m_file;
  Fields m_fields;
  std::unique_ptr<CsvRecords> m_records;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
};

// What GDAL must be told of a file that may also have semicolons with decimal commas, or tabs.
struct CsvColumns {
  // The words of a .csvt file, one for each column: "String", "Real", "CoordX", "WKT".
  std::vector<String> types;
  // One column has them as WKT. The type is empty where no single one takes them all.
  bool hasShapes = false;
  std::string_view shapeType;
  // For the one that GDAL adds: a free name.
  String shapeColumn;
  // The columns with the places or shapes have degrees.
  bool areDegrees = false;
};
// Reads all of it. E_FAIL as CsvReader.
CsvColumns DescribeCsvColumns(const path& file);

enum class CsvDates {
  // "2020-05-01 13:45:10.250"
  Full,
  // "2020-05-01T13:45:10"
  Seconds,
};

class CsvWriter {
 public:
  CsvWriter(const path& file, const Fields& fields, CsvDates dates);

  // One cell for each field.
  void Write(const Cell* row);
  // Without it there is no file.
  void Close();

 private:
  void AppendValue(const Cell& cell);

  ComPtr<IStream> m_stream;
  const Fields m_fields;
  const CsvDates m_dates;
  // Lines that are not yet in the file.
  String m_lines;
};

}  // namespace kelvo
