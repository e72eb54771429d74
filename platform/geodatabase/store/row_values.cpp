/*
 * Moves rows out of SQLite statements into cells that line up with a RowLayout's columns. A
 * CellReader refills one array of cells for each row, pointing into the statement where it can;
 * RowValues and Detach copy the bytes for rows that must outlast it.
 */
#include "geodatabase/store/row_values.h"

#include <numeric>

#include "base/log.h"

namespace kelvo {
namespace {

// Copying a cell copies only the pointer of a text or blob, so the bytes go into memory and the
// cell is turned to them.
void KeepBytes(Cell* cell, String* memory) {
  if (cell->kind == Cell::Text || cell->kind == Cell::Blob) cell->bytes = memory->assign(cell->View()).data();
}

}  // namespace

std::shared_ptr<RowLayout> RowLayout::Of(DatasetEntryPtr entry) {
  auto layout = std::make_shared<RowLayout>();
  layout->classFields.resize(entry->table->fields.Count());
  std::iota(layout->classFields.begin(), layout->classFields.end(), 0);
  layout->shape = entry->table->shape;
  layout->entry = std::move(entry);
  return layout;
}

void RowLayout::Add(Field field, int classField) {
  // The first own column replaces the class's list in GetFields, so Add belongs on a layout that
  // starts empty, not on one from Of.
  if (!ownFields) ownFields.emplace();
  // Count() does not include the new column yet and so is its position.
  if (field.type == FieldType::Geometry && shape < 0) shape = Count();
  ownFields->Add(std::move(field));
  classFields.push_back(classField);
}

void RowValues::Put(int column, const Cell& cell) {
  m_cells[column] = cell;
  KeepBytes(&m_cells[column], &m_memory[column]);
}

void RowValues::PutAll(const Cell* cells) {
  for (size_t column = 0; column < m_cells.size(); ++column) Put(static_cast<int>(column), cells[column]);
}

CellReader::CellReader(RowLayoutPtr layout, DateZonePtr dates)
    : m_layout(std::move(layout)), m_dates(std::move(dates)), m_cells(m_layout->Count()) {
  m_forms.assign(m_layout->GetFields().begin(), m_layout->GetFields().end());
}

const Cell* CellReader::Read(SqliteStatement& statement) noexcept {
  const int misfit = ReadCells(statement.Handle(), m_forms, m_cells.data(), m_dates.get());
  if (misfit >= 0 && !m_logged) LogMisfit(misfit);
  return m_cells.data();
}

void CellReader::Detach() {
  m_memory.resize(m_cells.size());
  for (size_t column = 0; column < m_cells.size(); ++column) KeepBytes(&m_cells[column], &m_memory[column]);
}

void CellReader::LogMisfit(int column) noexcept {
  m_logged = true;
  Ignore(Guarded([&] {
    return FormattingLogger(kLogDegraded, "Search", 0)
        .Log(S_OK, "A value of %s in %s does not fit the field's type and is read as null.",
             m_layout->GetFields()[column].name, m_layout->entry->name);
  }));
}

}  // namespace kelvo
