/*
 * Fills one table through a single prepared INSERT that is bound anew for each row. Add binds the
 * cells by position and sends a shape through FitShape first, which rewrites it only where its
 * reference or type differs from the column's. The count and the extent grow with the rows.
 */
#include "geodatabase/replicas/bulk_rows.h"

#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/shape_columns.h"
#include "geodatabase/store/sql_text.h"
#include "geometry/stored.h"

namespace kelvo::replicas {

BulkRows::BulkRows(SqliteConnection& connection, std::string_view table, const Fields& fields, int32_t srsId)
    : m_connection(connection),
      m_table(table),
      m_columns(fields.Count()),
      m_shapeColumn(fields.FindType(FieldType::Geometry)),
      m_srsId(srsId) {
  if (m_shapeColumn >= 0) {
    m_shapeName = fields[m_shapeColumn].name;
    m_shapeType = schema::ColumnType(fields[m_shapeColumn]);
  }
  // One placeholder for each field, in the order of ColumnList; the cells given to Add must have
  // that order too.
  const std::vector<String> parameters(fields.Count(), "?");
  m_insert = SqliteStatement(connection, Format("INSERT INTO %s(%s) VALUES(%s)", QuoteName(table), ColumnList(fields),
                                                Join(parameters, ", ")));
}

void BulkRows::Add(const Cell* cells, const Projector* projector) {
  for (int column = 0; column < m_columns; ++column) {
    Cell cell = cells[column];
    if (column == m_shapeColumn && cell.kind == Cell::Blob) FitShape(projector, &cell);
    // SQLite counts parameters from 1.
    BindCell(m_insert, column + 1, cell);
  }
  ++m_count;
  m_insert.Run();
}

// Most shapes go as they are stored. One that has no place in the target's reference is left out, as in a query.
void BulkRows::FitShape(const Projector* projector, Cell* shape) {
  StoredHeader header = ReadStoredHeader(shape->View());
  const bool moves = projector && !projector->MovesNothing();
  const bool fitsColumn = m_shapeType == header.typeName || m_shapeType == "GEOMETRY";
  // A shape that only bears another reference number keeps its coordinates and is written with the
  // new one.
  if (moves || header.srsId != m_srsId || !fitsColumn) {
    ReadStored(shape->View(), nullptr, &m_shape);
    if (moves && !projector->Apply(&m_shape)) {
      *shape = Cell();
      return;
    }
    m_bytes.clear();
    RewriteStored(m_shape, m_srsId, &m_bytes);
    *shape = Cell::OfBlob(m_bytes);
    // The rewritten bytes may name another type than the first header.
    header = ReadStoredHeader(m_bytes);
  }
  schema::AdmitShape(m_connection, m_table, m_shapeName, m_shapeType, header);
  // Taken after the rewriting, so the extent is in the target's reference.
  m_extent.Union(StoredEnvelope(shape->View()));
}

String ColumnList(const Fields& fields, std::string_view prefix) {
  std::vector<String> names;
  for (const Field& field : fields) names.push_back(String(prefix) + QuoteName(field.name));
  return Join(names, ", ");
}

}  // namespace kelvo::replicas
