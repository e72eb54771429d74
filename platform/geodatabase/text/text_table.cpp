/*
 * Reads a CSV file as a table, from front to end. Search turns away a filter that asks for
 * anything but all rows and fields, then opens a cursor with a reader of its own. Step is the core
 * of that cursor: it reads a record into cells, and Next wraps these cells in a row object.
 * Inserting goes to the CSV writer, and counts come from the number that the table carries,
 * without reading the file.
 */
#include "geodatabase/text/text_table.h"

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/store/criteria.h"
#include "geodatabase/store/guarded_out.h"
#include "geodatabase/text/csv_reader.h"
#include "geodatabase/text/csv_writer.h"
#include "geodatabase/text/text_row.h"
#include "geodatabase/text_files.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

class TextCursor final : public Object<ICursor, ITextRecord> {
 public:
  TextCursor(TextTable& table, bool recycling)
      : m_table(&table),
        m_info(table.Info()),
        m_recycling(recycling),
        m_cells(m_info->fields.Count()),
        m_memory(m_cells.size()) {}

  // The reader's first record is the header, consumed here so that the first Step meets a data
  // row. Its width is compared with the fields known since the table was opened, as the file may
  // have changed.
  HRESULT Open() {
    RETURN_IF_FAILED(m_reader.Open(m_table->File()));
    RETURN_IF_FAILED(m_reader.Next());
    return m_reader.Values().size() == m_cells.size() ? S_OK : m_reader.RefuseRecord("the columns have changed");
  }

  const Fields& GetFields() noexcept override { return m_info->fields; }
  const std::shared_ptr<const Projector>& GetProjector() noexcept override { return m_noProjector; }

  HRESULT Step(const Cell** row, int64_t* id) noexcept override {
    if (!row) return E_POINTER;
    // The state sticks: after the end or a failure the reader is not called again, and each later
    // step gives the same result.
    if (m_state == S_OK) m_state = Guarded([&] { return ReadRecord(); });
    *row = m_state == S_OK ? m_cells.data() : nullptr;
    if (id) *id = m_id;
    return m_state;
  }

  HRESULT Next(IRow** row) noexcept override {
    return GuardedOut(row, [&] {
      const Cell* cells = nullptr;
      if (const HRESULT stepped = Step(&cells, nullptr); stepped != S_OK) return stepped;
      // Without recycling each step makes a new row, so rows handed out before keep their values.
      // With it the one object is filled again.
      if (!m_row || !m_recycling) m_row = Make<TextRow>(m_table.Get());
      RETURN_IF_FAILED(m_row->Load(m_id, cells));
      return m_row.CopyTo(row);
    });
  }

  HRESULT Update(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }

  std::string_view Spelling(int field) noexcept override {
    // Until the first step the reader still holds the header, which the test of m_id keeps from
    // being given out as values.
    const bool isThere = m_state == S_OK && m_id > 0 && field >= 0 && field < std::ssize(m_cells);
    return isThere ? m_reader.Values()[field].text : "";
  }

 private:
  HRESULT ReadRecord() {
    if (const HRESULT read = m_reader.Next(); read != S_OK) return read;
    ++m_id;
    for (int i = 0; i < std::ssize(m_cells); ++i) {
      if (!ReadCell(i)) return m_reader.RefuseRecord(Format("'%s' is of another type", m_info->fields[i].name));
    }
    return S_OK;
  }

  // Only quotes tell an empty text from null.
  bool ReadCell(int field) {
    const auto& [text, quoted] = m_reader.Values()[field];
    const FieldType type = m_info->fields[field].type;
    Cell& cell = m_cells[field];
    if (type == FieldType::String) {
      cell = text.empty() && !quoted ? Cell() : Cell::OfText(text);
      return true;
    }
    // In columns of the other types a blank field is passed on as an empty variant, whether it is
    // quoted or not.
    return Succeeded(VariantToCell(Trim(text).empty() ? Variant() : Variant(text), type, &m_memory[field], &cell));
  }

  ComPtr<TextTable> m_table;
  TableInfoPtr m_info;
  bool m_recycling;
  CsvReader m_reader;
  HRESULT m_state = S_OK;
  int64_t m_id = 0;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
  ComPtr<TextRow> m_row;
  std::shared_ptr<const Projector> m_noProjector;
};

// A count of 0 is a limit as well; only a negative one means all rows. Refusing keeps a caller
// from taking unfiltered rows for filtered ones.
HRESULT RequireAllRows(IQueryFilter* given) {
  if (!given) return S_OK;
  const QueryFilter& filter = given->Value();
  const bool hasAllFields = filter.subFields.empty() || filter.subFields == "*";
  const bool isArranged = !filter.orderBy.empty() || filter.distinct || filter.offset > 0 || filter.count >= 0;
  if (hasAllFields && !isArranged && !HasCriterion(filter)) return S_OK;
  return Refuse(E_NOTIMPL, "A text file is read without a filter.");
}

}  // namespace

TextTable::TextTable(IWorkspace* workspace, path file, Fields fields, int64_t rowCount)
    : m_workspace(workspace), m_file(std::move(file)), m_rowCount(rowCount) {
  auto info = std::make_shared<TableInfo>();
  info->name = info->alias = m_file.filename();
  info->classId = kTableClassId;
  info->fields = std::move(fields);
  m_info = std::move(info);
}

// Two objects opened on one file are the same table. The cast gives null for null or another kind
// of dataset, and so false.
bool TextTable::IsSame(IDataset* other) noexcept {
  const auto* table = dynamic_cast<TextTable*>(other);
  return table && table->m_file == m_file;
}

HRESULT TextTable::Search(IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] {
    RETURN_IF_FAILED(RequireAllRows(filter));
    const auto opened = Make<TextCursor>(*this, recycling);
    RETURN_IF_FAILED(opened->Open());
    return opened.CopyTo(cursor);
  });
}

HRESULT TextTable::OpenInsert(bool buffered, IInsertCursor** cursor) noexcept {
  return GuardedOut(cursor, [&] { return OpenCsvWriter(*this, buffered, cursor); });
}

HRESULT TextTable::Count(IQueryFilter* filter, int64_t* count) noexcept {
  if (!count) return E_POINTER;
  RETURN_IF_FAILED(RequireAllRows(filter));
  return Estimate(count, nullptr);
}

// The row exists in memory only, until its Store.
HRESULT TextTable::CreateRow(IRow** row) noexcept {
  return GuardedOut(row, [&] { return Make<TextRow>(this).CopyTo(row); });
}

HRESULT TextTable::Estimate(int64_t* rows, Envelope* extent) noexcept {
  if (rows) *rows = m_rowCount;
  if (extent) *extent = {};
  return S_OK;
}

HRESULT TextTable::Delete() noexcept {
  return Guarded([&] { return RemoveTree(m_file); });
}

}  // namespace kelvo
