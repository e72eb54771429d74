#pragma once

#include "base/sqlite.h"
#include "geodatabase/delta.h"
#include "sql/fields.h"

namespace kelvo::replicas {

// Writes rows into a table of a new file as they are: with their object ids, global ids and tracking values, past all
// rules and checks. Only shapes are brought into the form that the table's column asks for.
class BulkRows final : public DeltaRows {
 public:
  // `srsId` counts for a table with shapes.
  BulkRows(SqliteConnection& connection, std::string_view table, const Fields& fields, int32_t srsId);

  void Add(const Cell* cells, const Projector* projector = nullptr) override;

  int64_t Count() const { return m_count; }
  const Envelope& Extent() const { return m_extent; }

 private:
  void FitShape(const Projector* projector, Cell* shape);

  SqliteConnection& m_connection;
  SqliteStatement m_insert;
  String m_table, m_shapeName, m_shapeType;
  int m_columns, m_shapeColumn;
  int32_t m_srsId;
  int64_t m_count = 0;
  Envelope m_extent;
  Shape m_shape;
  String m_bytes;
};

// The quoted names, each behind the prefix, with commas between them.
String ColumnList(const Fields& fields, std::string_view prefix = "");

}  // namespace kelvo::replicas
