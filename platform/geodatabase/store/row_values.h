#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/sqlite.h"
#include "geodatabase/cursor.h"
#include "geodatabase/schema/catalogue.h"
#include "sql/date_zone.h"
#include "sql/fields.h"
#include "sql/store_functions.h"

// The columns of a search, and how their cells are read from a statement.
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
  std::vector<CellForm> m_forms;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
  bool m_logged = false;
};

}  // namespace kelvo
