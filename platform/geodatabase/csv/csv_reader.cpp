/*
 * Reads the rows of a CSV file as typed cells, in two passes. The constructor goes through every
 * record once to name the fields and choose their types, then Rewind opens the file anew and skips
 * the header, so that Next can hand out row after row. Each step fills the same cells again.
 */
#include "base/text.h"
#include "geodatabase/csv.h"
#include "geodatabase/csv/csv_records.h"
#include "geodatabase/csv/number_survey.h"
#include "sql/conversions.h"

namespace kelvo {

CsvReader::CsvReader(const path& file) : m_file(file) {
  SurveyColumns();
  m_cells.resize(m_fields.Count());
  m_memory.resize(m_fields.Count());
  Rewind();
}

CsvReader::~CsvReader() = default;

void CsvReader::SurveyColumns() {
  CsvRecords records(m_file);
  if (!records.Next()) Fail(E_FAIL, Format("'%s' has no header line.", m_file.filename().native()));
  for (const CsvRecords::Value& name : records.Values()) {
    const std::string_view trimmed = Trim(name.text);
    // Count is taken before the field is added, so a blank third name becomes Field3.
    m_fields.Add({.name = trimmed.empty() ? Format("Field%d", m_fields.Count() + 1) : String(trimmed)});
  }

  std::vector<NumberSurvey> columns(m_fields.Count());
  while (records.Next()) {
    for (size_t i = 0; i < columns.size(); ++i) columns[i].Add(records.Values()[i].text);
  }
  for (int i = 0; i < m_fields.Count(); ++i) m_fields[i].type = columns[i].Type();
}

void CsvReader::Rewind() {
  m_records = std::make_unique<CsvRecords>(m_file);
  // The result can be ignored: a file that is empty by now leaves no values, which the size check
  // refuses.
  m_records->Next();
  if (m_records->Values().size() != m_cells.size()) m_records->RefuseRecord("the columns have changed");
}

const Cell* CsvReader::Next() {
  if (!m_records->Next()) return nullptr;
  for (int i = 0; i < m_fields.Count(); ++i) {
    if (!ReadCell(i)) m_records->RefuseRecord(Format("'%s' is of another type", m_fields[i].name));
  }
  return m_cells.data();
}

// Only quotes tell an empty text from null.
bool CsvReader::ReadCell(int field) {
  const auto& [text, quoted] = m_records->Values()[field];
  const FieldType type = m_fields[field].type;
  Cell& cell = m_cells[field];
  if (type == FieldType::String) {
    cell = text.empty() && !quoted ? Cell() : Cell::OfText(text);
    return true;
  }
  // Blanks alone are null in a column of numbers, even in quotes.
  const auto read = VariantToCell(Trim(text).empty() ? Variant() : Variant(text), type, &m_memory[field]);
  // On failure the cell keeps its former value, and Next refuses the record.
  cell = read.value_or(cell);
  return read.has_value();
}

std::string_view CsvReader::Spelling(int field) const { return m_records->Values()[field].text; }

}  // namespace kelvo
