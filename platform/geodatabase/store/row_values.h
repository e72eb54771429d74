#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/sqlite.h"
#include "geodatabase/schema/catalogue.h"
#include "sql/date_zone.h"
#include "sql/fields.h"

// The cells of one row, and how they are read from a statement.
namespace kelvo {

class Projector;

// The columns of a cursor and of its rows.
struct RowLayout {
  // All fields of the class.
  static std::shared_ptr<RowLayout> Of(DatasetEntryPtr entry);

  const Fields& GetFields() const { return ownFields ? *ownFields : entry->table->fields; }
  int Count() const { return static_cast<int>(classFields.size()); }
  // `classField` is -1 for a computed column.
  void Add(Field field, int classField);

  DatasetEntryPtr entry;
  std::optional<Fields> ownFields;
  std::vector<int> classFields;  // for each column its position in the class
  int shape = -1;
  std::shared_ptr<const Projector> projector;
};

using RowLayoutPtr = std::shared_ptr<const RowLayout>;

// The cells of one row with the memory of their bytes, which the next row uses again.
class RowValues {
 public:
  explicit RowValues(int count = 0) : m_cells(count), m_memory(count) {}
  RowValues(RowValues&&) = default;
  RowValues& operator=(RowValues&&) = default;

  const Cell* Cells() const { return m_cells.data(); }
  const Cell& operator[](int column) const { return m_cells[column]; }
  // Both copy the bytes.
  void Put(int column, const Cell& cell);
  void PutAll(const Cell* cells);

 private:
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
};

// Turns the rows of one statement into cells, in place.
class CellReader {
 public:
  explicit CellReader(RowLayoutPtr layout, DateZonePtr dates = nullptr);

  // Good until the statement moves on.
  const Cell* Read(SqliteStatement& statement) noexcept;
  // Makes the cells of the last row outlive the statement; they stay where they are.
  void Detach();

 private:
  void LogMisfit(int column) noexcept;

  RowLayoutPtr m_layout;
  DateZonePtr m_dates;
  std::vector<Cell::Kind> m_kinds;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
  bool m_logged = false;
};

}  // namespace kelvo
