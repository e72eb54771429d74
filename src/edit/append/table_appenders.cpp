#include <cmath>

#include "com/error_info.h"
#include "edit/append/appender.h"
#include "geodatabase/csv.h"
#include "geodatabase/table.h"
#include "geodatabase/time_transformer.h"
#include "geodatabase/untrusted_file.h"
#include "geometry/projection.h"
#include "layer/fields.h"
#include "map/databases.h"
#include "request/parameters.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

// What the sources share that have the same fields in every row.
class TableAppender : public Appender {
 public:
  TableAppender(const AppendContext& context, std::string_view name, const Fields& fields)
      : Appender(context), m_name(name), m_fields(fields), m_fieldMap(BuildFieldMap(context)) {
    for (const auto& [target, column] : m_fieldMap) {
      const int position = m_fields.Find(column);
      if (position >= 0) m_columns.push_back({FindPropertyInfo(Target(), target), position});
    }
  }

 protected:
  struct Column {
    const Field* target;
    int source;
  };

  // S_FALSE at the end.
  virtual HRESULT Step(const Cell** cells, int64_t* id) = 0;
  virtual HRESULT ReadValue(const Column& column, const Cell& cell, Variant* value) {
    return CellToVariant(cell, m_fields[column.source].type, value);
  }
  virtual HRESULT ReadGeometry(const Cell* cells, DataObject* row) = 0;

  const String m_name;
  const Fields m_fields;
  const FieldMap m_fieldMap;

 private:
  HRESULT ReadRow(DataObject* row) final {
    const Cell* cells = nullptr;
    int64_t id = 0;
    if (const HRESULT stepped = Step(&cells, &id); stepped != S_OK) return stepped;
    const HRESULT read = ReadCells(cells, row);
    return Failed(read) ? Refuse(read, Format("Row %d of '%s' cannot be read.", id, m_name)) : S_OK;
  }

  HRESULT ReadCells(const Cell* cells, DataObject* row) {
    Variant value;
    for (const Column& column : m_columns) {
      RETURN_IF_FAILED(ReadValue(column, cells[column.source], &value));
      RETURN_IF_FAILED(row->properties->SetProperty(column.target->name, value));
    }
    return row->IsFeature() ? ReadGeometry(cells, row) : S_OK;
  }

  std::vector<Column> m_columns;
};

class FileGDBAppender final : public TableAppender {
 public:
  FileGDBAppender(const AppendContext& context, ITable* source)
      : TableAppender(context, source->Name(), source->Info()->fields), m_source(source), m_info(source->Info()) {}

 private:
  HRESULT Start() override {
    RETURN_IF_FAILED(m_source->GetSpatialReference(m_reference.Out()));
    if (!IsUsable(m_reference)) m_reference.Reset();
    RETURN_IF_FAILED(FindZoneOfSource());
    return m_source->Search(MakeFilter({.dates = m_dates}), true, m_cursor.Out());
  }

  // A copy or an export names the zone of its dates.
  HRESULT FindZoneOfSource() {
    ComPtr<IWorkspace> workspace;
    ComPtr<ITimeReference> zone;
    RETURN_IF_FAILED(m_source->GetWorkspace(workspace.Out()));
    RETURN_IF_FAILED(CreateTimeReference(ZoneOfFile(workspace), zone.Out()));
    m_dates = DateZone::Of(zone, UtcFields(m_info->tracking));
    return S_OK;
  }

  HRESULT Step(const Cell** cells, int64_t* id) override {
    if (const HRESULT stepped = m_cursor->Step(cells, id); stepped != S_OK || !m_dates) return stepped;
    m_row.assign(*cells, *cells + m_fields.Count());
    for (int i = 0; i < m_fields.Count(); ++i) {
      if (m_row[i].kind == Cell::Date && !m_dates->IsUtcField(m_fields[i].name))
        m_row[i].i = m_dates->ToUtc(m_row[i].i);
    }
    *cells = m_row.data();
    return S_OK;
  }

  HRESULT ReadGeometry(const Cell* cells, DataObject* row) override {
    if (m_info->shape < 0) return S_OK;
    Variant shape;
    RETURN_IF_FAILED(CellToVariant(cells[m_info->shape], FieldType::Geometry, &shape, m_reference));
    row->geometry = query<IGeometry>(shape.Object());
    return S_OK;
  }

  const ComPtr<ITable> m_source;
  const TableInfoPtr m_info;
  ComPtr<ICursor> m_cursor;
  ComPtr<ISpatialReference> m_reference;
  DateZonePtr m_dates;
  std::vector<Cell> m_row;
};

class CSVAppender final : public TableAppender {
 public:
  CSVAppender(const AppendContext& context, const path& file, std::unique_ptr<CsvReader> rows)
      : TableAppender(context, file.filename().native(), rows->GetFields()), m_rows(std::move(rows)) {}

  HRESULT FindCoordinates() {
    IJSONObject* info = m_context.appendSourceInfo;
    const String type = Member<String>(info, "coordinateFieldType").value_or("");
    if (type.empty() || Target().IsTable()) return S_OK;
    if (type == "MGRS" || type == "USNG") {
      RETURN_IF_FAILED(FindCoordinate("coordinateFieldName", &m_grid));
    } else {
      RETURN_IF_FAILED(FindCoordinate("longitudeFieldName", &m_x));
      RETURN_IF_FAILED(FindCoordinate("latitudeFieldName", &m_y));
    }
    // Taken for degrees, metres would put the rows at the wrong end of the world.
    if (Take(info, "sourceSR", &m_reference) != S_OK && IsGiven(info, "sourceSR"))
      return RefuseParameter(E_PARAMETER_VALUE, "sourceSR");
    return m_reference ? S_OK : FindReference(kWgs84, 0, m_reference.Out());
  }

 private:
  // The name is that of a target field; where the target keeps no coordinates, that of the column.
  HRESULT FindCoordinate(std::string_view key, int* column) const {
    const String name = Member<String>(m_context.appendSourceInfo, key).value_or("");
    const auto mapped = m_fieldMap.find(name);
    *column = m_fields.Find(mapped == m_fieldMap.end() ? name : mapped->second);
    return *column >= 0 ? S_OK : Refuse(E_FAIL, Format("The file has no column '%s' for '%s'.", name, key));
  }

  HRESULT Start() override {
    m_row = 0;
    return m_rows->Rewind();
  }

  HRESULT Step(const Cell** cells, int64_t* id) override {
    *id = ++m_row;
    return m_rows->Next(cells);
  }

  // A text field gets "1.10" as it stands, also from a column that holds only numbers.
  HRESULT ReadValue(const Column& column, const Cell& cell, Variant* value) override {
    const std::string_view text = m_rows->Spelling(column.source);
    const bool wantsText = column.target->type == FieldType::String;
    if (!wantsText && !Trim(text).empty()) return TableAppender::ReadValue(column, cell, value);
    *value = wantsText && !cell.IsNull() ? Variant(text) : Variant::Null();
    return S_OK;
  }

  HRESULT ReadGeometry(const Cell*, DataObject* row) override {
    const std::optional<Vertex> place = m_grid >= 0 ? ReadGridSquare() : ReadCoordinates();
    return place ? MakeGeometry(PointShape(*place, m_reference), row->geometry.Out()) : S_OK;
  }

  std::optional<Vertex> ReadGridSquare() const {
    Vertex place;
    if (FromGridNotation(m_rows->Spelling(m_grid), m_reference, &place.x, &place.y) == S_OK) return place;
    ClearErrorInfo();
    return std::nullopt;
  }

  std::optional<Vertex> ReadCoordinates() const {
    if (m_x < 0) return std::nullopt;
    const std::optional<double> x = ParseNumber(m_rows->Spelling(m_x)), y = ParseNumber(m_rows->Spelling(m_y));
    if (!x || !y || std::isnan(*x) || std::isnan(*y)) return std::nullopt;
    return Vertex{*x, *y};
  }

  const std::unique_ptr<CsvReader> m_rows;
  int64_t m_row = 0;
  ComPtr<ISpatialReference> m_reference;
  // Each -1 where the file keeps no such coordinates.
  int m_x = -1, m_y = -1, m_grid = -1;
};

HRESULT OpenOnlyTable(IWorkspace* workspace, ITable** table) {
  std::vector<ComPtr<IDataset>> datasets;
  RETURN_IF_FAILED(ListAllDatasets(workspace, &datasets));
  std::erase_if(datasets, [](const ComPtr<IDataset>& dataset) {
    return dataset->Type() != DatasetType::Table && dataset->Type() != DatasetType::FeatureClass;
  });
  if (datasets.size() == 1) return query<ITable>(datasets[0]).CopyTo(table);
  return Refuse(E_FAIL, Format("The source has %d tables: 'sourceTableName' must name one.", datasets.size()));
}

}  // namespace

HRESULT OpenGeodatabaseAppender(const AppendContext& context, const path& geodatabase, AppenderPtr* appender) {
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
  RETURN_IF_FAILED(OpenUntrustedWorkspace(geodatabase.native(), workspace.Out()));
  const String& name = context.sourceTableName;
  RETURN_IF_FAILED(name.empty() ? OpenOnlyTable(workspace, table.Out()) : workspace->OpenTable(name, table.Out()));
  *appender = std::make_unique<FileGDBAppender>(context, table);
  return S_OK;
}

HRESULT OpenCsvAppender(const AppendContext& context, const path& file, AppenderPtr* appender) {
  auto rows = std::make_unique<CsvReader>();
  RETURN_IF_FAILED(rows->Open(file));
  auto opened = std::make_unique<CSVAppender>(context, file, std::move(rows));
  RETURN_IF_FAILED(opened->FindCoordinates());
  *appender = std::move(opened);
  return S_OK;
}

}  // namespace orvane
