#include <cmath>

#include "com/date.h"
#include "edit/append/appender.h"
#include "geodatabase/csv.h"
#include "geodatabase/dates.h"
#include "geodatabase/table.h"
#include "geodatabase/untrusted_file.h"
#include "geometry/projection.h"
#include "layer/fields.h"
#include "request/parameters.h"
#include "sql/conversions.h"
#include "sql/date_ways.h"

namespace orvane {
namespace {

// GDAL makes texts of all columns of a CSV file, and others write 20240701.0 where a column has blanks.
String WholeDigits(const Cell& cell) {
  if (cell.kind == Cell::Text) return String(Trim(cell.View()));
  if (cell.kind == Cell::Real && std::abs(cell.r) < 0x1p63) return std::to_string(static_cast<int64_t>(cell.r));
  return cell.kind == Cell::Int ? std::to_string(cell.i) : String();
}

// What a number means in a date field, where it is not milliseconds since 1970: "20240701" is a day. Fewer digits are a
// year, a time without its colon, or a spreadsheet's count of days from one of two years: as a text that is no date,
// they are refused.
std::optional<String> ShortDate(const Cell& cell) {
  const String digits = WholeDigits(cell);
  if (digits.empty() || digits.size() > 8) return std::nullopt;
  if (digits.size() < 8) return digits;
  String day = Format("%s-%s-%s", digits.substr(0, 4), digits.substr(4, 2), digits.substr(6));
  return ParseDateParts(day) ? std::optional(std::move(day)) : std::nullopt;
}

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

  String ColumnNames() const final {
    std::vector<String> names;
    for (const Field& field : m_fields) names.push_back(field.name);
    return String(FirstChars(Join(names, ", "), 200));
  }

 protected:
  struct Column {
    const Field* target;
    int source;
  };

  // Null at the end.
  virtual const Cell* Step(int64_t* id) = 0;
  virtual void ReadValue(const Column& column, const Cell& cell, Variant* value) {
    // A column without any value may be one of texts, and one of short dates one of numbers.
    const FieldType type = column.target->type;
    const bool isBlank = cell.kind == Cell::Text && type != FieldType::String && Trim(cell.View()).empty();
    const std::optional<String> date = IsDateType(type) ? ShortDate(cell) : std::nullopt;
    *value = isBlank ? Variant::Null() : date ? Variant(*date) : CellToVariant(cell, m_fields[column.source]);
  }
  virtual void ReadGeometry(const Cell* cells, DataObject* row) = 0;

  const String m_name;
  const Fields m_fields;
  const FieldMap m_fieldMap;

 private:
  bool ReadRow(DataObject* row) final {
    int64_t id = 0;
    const Cell* cells = Step(&id);
    if (!cells) return false;
    const HRESULT read = Guarded([&] { ReadCells(cells, row); });
    if (Failed(read)) Fail(read, Format("Row %d of '%s' cannot be read.", id, m_name));
    return true;
  }

  void ReadCells(const Cell* cells, DataObject* row) {
    Variant value;
    for (const Column& column : m_columns) {
      ReadValue(column, cells[column.source], &value);
      ThrowIfFailed(row->properties->SetProperty(column.target->name, value));
    }
    if (row->IsFeature()) ReadGeometry(cells, row);
  }

  std::vector<Column> m_columns;
};

class FileGDBAppender final : public TableAppender {
 public:
  FileGDBAppender(const AppendContext& context, ITable* source)
      : TableAppender(context, source->Name(), source->Info()->fields), m_source(source), m_info(source->Info()) {}

 private:
  void Start() override {
    m_reference = m_source->GetSpatialReference();
    if (!IsUsable(m_reference)) m_reference.Reset();
    // A copy or an export names the zone of its dates.
    const DateZonePtr dates = DatesIn(DateZone::Named(ZoneOfFile(m_source->GetWorkspace())), m_info->tracking);
    m_ways = FindDateWays(m_info->fields, dates, nullptr);
    m_cursor = m_source->Search({.dates = dates});
  }

  const Cell* Step(int64_t* id) override {
    const Cell* cells = m_cursor->Next(id);
    if (!cells || m_ways.empty()) return cells;
    m_row.assign(cells, cells + m_fields.Count());
    TellDates(m_ways, m_row);
    return m_row.data();
  }

  void ReadGeometry(const Cell* cells, DataObject* row) override {
    if (m_info->shape < 0) return;
    row->geometry = query<IGeometry>(CellToVariant(cells[m_info->shape], FieldType::Geometry, m_reference).Object());
  }

  const ComPtr<ITable> m_source;
  const TableInfoPtr m_info;
  ComPtr<ICursor> m_cursor;
  ComPtr<ISpatialReference> m_reference;
  std::vector<DateWay> m_ways;
  std::vector<Cell> m_row;
};

class CSVAppender final : public TableAppender {
 public:
  CSVAppender(const AppendContext& context, const path& file, std::unique_ptr<CsvReader> rows)
      : TableAppender(context, file.filename().native(), rows->GetFields()), m_rows(std::move(rows)) {}

  void FindCoordinates() {
    IJSONObject* info = m_context.appendSourceInfo;
    const String type = Member<String>(info, "coordinateFieldType").value_or("");
    if (type.empty() || Target().IsTable()) return;
    if (type == "MGRS" || type == "USNG") {
      m_grid = FindCoordinate("coordinateFieldName");
    } else {
      m_x = FindCoordinate("longitudeFieldName");
      m_y = FindCoordinate("latitudeFieldName");
    }
    // Taken for degrees, metres would put the rows at the wrong end of the world.
    TakeOrRefuse(info, "sourceSR", &m_reference);
    if (!m_reference) m_reference = FindReference(kWgs84);
  }

 private:
  // The name is that of a target field; where the target keeps no coordinates, that of the column.
  int FindCoordinate(std::string_view key) const {
    const String name = Member<String>(m_context.appendSourceInfo, key).value_or("");
    const auto mapped = m_fieldMap.find(name);
    const int column = m_fields.Find(mapped == m_fieldMap.end() ? name : mapped->second);
    if (column < 0) Fail(E_FAIL, Format("The file has no column '%s' for '%s'. It has: %s", name, key, ColumnNames()));
    return column;
  }

  void Start() override {
    m_row = 0;
    m_rows->Rewind();
  }

  const Cell* Step(int64_t* id) override {
    *id = ++m_row;
    return m_rows->Next();
  }

  // A text field gets "1.10" as it stands, also from a column that holds only numbers.
  void ReadValue(const Column& column, const Cell& cell, Variant* value) override {
    if (column.target->type != FieldType::String) return TableAppender::ReadValue(column, cell, value);
    *value = cell.IsNull() ? Variant::Null() : Variant(m_rows->Spelling(column.source));
  }

  void ReadGeometry(const Cell*, DataObject* row) override {
    const std::optional<Vertex> place =
        m_grid >= 0 ? FromGridNotation(m_rows->Spelling(m_grid), m_reference) : ReadCoordinates();
    if (place) row->geometry = MakeGeometry(PointShape(*place, m_reference));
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

ComPtr<ITable> OpenOnlyTable(IWorkspace* workspace) {
  std::vector<ComPtr<IDataset>> datasets = ListAllDatasets(workspace);
  std::erase_if(datasets, [](const ComPtr<IDataset>& dataset) {
    return dataset->Type() != DatasetType::Table && dataset->Type() != DatasetType::FeatureClass;
  });
  if (datasets.size() == 1) return query<ITable>(datasets[0]);
  std::vector<String> names;
  for (const ComPtr<IDataset>& dataset : datasets) names.push_back(dataset->Name());
  Fail(E_FAIL,
       Format("The source has %d tables. 'sourceTableName' must name one: %s", names.size(), Join(names, ", ")));
}

}  // namespace

AppenderPtr OpenGeodatabaseAppender(const AppendContext& context, const path& geodatabase) {
  const ComPtr<IWorkspace> workspace = OpenUntrustedWorkspace(geodatabase.native());
  const String& name = context.sourceTableName;
  ComPtr<ITable> table;
  if (name.empty()) {
    table = OpenOnlyTable(workspace);
  } else {
    table = workspace->OpenTable(name);
  }
  return std::make_unique<FileGDBAppender>(context, table);
}

AppenderPtr OpenCsvAppender(const AppendContext& context, const path& file) {
  auto opened = std::make_unique<CSVAppender>(context, file, std::make_unique<CsvReader>(file));
  opened->FindCoordinates();
  return opened;
}

}  // namespace orvane
