#include "converters/exported_rows.h"

#include <algorithm>

#include "base/quoting.h"
#include "geodatabase/each_row.h"
#include "layer/graphic_feature_layer.h"
#include "sql/moments.h"

namespace orvane {

ExportedRows::ExportedRows(const ExportedLayer& layer, const Options& options) {
  const TableInfoPtr table = layer.table->Info();
  QueryFilter filter = layer.filter->Value();
  m_reference = filter.outputReference ? filter.outputReference : layer.layer->geometry.spatialReference;
  for (const Field& field : table->fields) {
    const bool isBlob = field.type == FieldType::Blob || field.type == FieldType::Raster;
    if (layer.fields.contains(field.name) && (options.withBlobs || !isBlob)) m_fields.Add(field);
  }

  std::vector<String> names;
  for (const Field& field : m_fields) names.push_back(QuoteName(field.name));
  // It says which domain holds, also where it is not asked for. A hidden one must not show through the descriptions.
  if (options.describeCodes && table->subtypeField >= 0) {
    const String& subtype = table->fields[table->subtypeField].name;
    if (m_fields.Find(subtype) < 0 && layer.layer->fields.published.Find(subtype) >= 0) {
      names.push_back(QuoteName(subtype));
    }
  }
  if (names.empty()) Fail(E_INVALIDARG, "None of its fields can be exported.");
  filter.subFields = Join(names, ",");
  m_cursor = layer.table->Search(std::move(filter));

  if (options.describeCodes) m_codes.emplace(*table, m_cursor->GetFields());
  for (Field& field : m_fields) {
    m_positions.push_back(m_cursor->Find(field.name));
    if (field.type == FieldType::Geometry) field.geometryType = layer.layer->geometry.geometryType;
    if (m_codes && m_codes->Translates(m_positions.back())) field.type = FieldType::String;
  }
  const DateZonePtr& stored = layer.layer->time.dates;
  m_dates = FindDateWays(m_fields, stored, options.datesAreDays ? stored : nullptr);
}

void ExportedRows::ForEach(const Visit& visit) {
  std::vector<Cell> cells(m_positions.size());
  ForEachRow(*m_cursor, [&](const Cell* row) {
    for (size_t i = 0; i < cells.size(); ++i) {
      cells[i] = m_codes ? m_codes->TranslateValue(row, m_positions[i]) : row[m_positions[i]];
    }
    TellDates(m_dates, cells);
    // In UTC the last day of the calendar may end behind it.
    for (Cell& cell : cells) {
      if (cell.kind == Cell::Date) cell.i = std::clamp(cell.i, kFirstMoment, kLastMoment);
    }
    visit(cells.data());
  });
}

}  // namespace orvane
