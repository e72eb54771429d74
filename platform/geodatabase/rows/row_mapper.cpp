#include "geodatabase/row_mapper.h"

#include <algorithm>

#include "base/property_set.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/edits.h"
#include "geodatabase/rows/client_shape.h"
#include "geodatabase/table.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

// Finds fields by name. The rows of a call name the same fields in the same order, so what stood at a place last time
// is tried first.
class NameCache {
 public:
  int Find(const Fields& fields, size_t place, const String& name) {
    if (place >= m_last.size()) m_last.resize(place + 1, {String(), -1});
    auto& [lastName, field] = m_last[place];
    if (lastName != name) {
      lastName = name;
      field = fields.Find(name);
    }
    return field;
  }

 private:
  std::vector<std::pair<String, int>> m_last;
};

}  // namespace

class RowMapper::Mapping {
 public:
  Mapping(ITable* table, ComPtr<ISpatialReference> reference, const RowMapping& how)
      : m_info(table->Info()),
        m_fields(m_info->fields),
        m_shapeColumn(ShapeColumn::Of(table)),
        m_how(how),
        m_columns(m_fields.Count()) {
    m_given.resize(m_fields.Count());
    m_moved.resize(m_fields.Count());
    if (!m_how.reference) m_how.reference = std::move(reference);
    for (const Field& shown : how.published.Count() > 0 ? how.published : m_fields) Publish(shown);
    for (const DateWay& way : m_how.dates) m_columns[way.column].dates = &way;
  }

  void Check(IPropertySet* attributes, IGeometry* shape, IRow* stored) {
    Match(attributes, stored);
    for (int field = 0; field < m_fields.Count(); ++field) {
      if (m_given[field] && !VariantToCell(*m_given[field], m_fields[field].type, &m_memory)) {
        Fail(E_FIELD_VALUE, MisfitText(m_fields[field], *m_given[field]));
      }
    }
    if (shape && TakesShapes()) CheckClientShape(shape->Get(), m_shapeColumn, m_how, stored);
  }

  void Write(IPropertySet* attributes, IGeometry* shape, IRow* row) {
    Match(attributes, m_how.insert ? nullptr : row);
    if (m_how.insert) row->Reset(FindSubtype());
    const Fields& rowFields = row->GetFields();
    for (int field = 0; field < m_fields.Count(); ++field) {
      if (m_given[field]) row->PutValue(PositionIn(rowFields, field), *m_given[field]);
    }
    if (!shape || !TakesShapes()) return;
    m_shape = shape->Get();
    FitClientShape(m_shapeColumn, m_how, m_how.insert ? nullptr : row, &m_shape);
    row->PutShape(m_shape);
  }

  // Runs a step on one row, and tells its failure as that row's result.
  template <class Step>
  HRESULT Reported(EditError* error, Step&& step) const {
    ClearErrorInfo();
    const HRESULT result = Guarded(step);
    if (Succeeded(result) || !error) return result;
    *error = ErrorOf(m_how.insert ? EditErrorKind::NotAdded : EditErrorKind::NotUpdated);
    if (std::optional<ErrorInfo> info = TakeErrorInfo()) {
      error->text = ErrorInfoText(*info);
      info->iid = kEditErrorId;
      SetErrorInfo(std::move(*info));
    }
    return result;
  }

 private:
  struct Column {
    bool isWritable = false;
    const DateWay* dates = nullptr;
  };

  void Publish(const Field& shown) {
    const int field = m_fields.Find(shown.name);
    if (field < 0) return;
    const bool takesValues = m_fields[field].editable || (m_how.insert && field == m_info->globalId);
    m_columns[field].isWritable = shown.editable && takesValues && field != m_info->shape;
  }

  bool TakesShapes() const { return m_info->shape >= 0 && !m_how.skipShape; }

  // The row of a search may have other fields than the class.
  int PositionIn(const Fields& rowFields, int field) const {
    if (&rowFields == &m_fields) return field;
    const String& name = m_fields[field].name;
    const int position = field < rowFields.Count() && rowFields[field].name == name ? field : rowFields.Find(name);
    if (position < 0) Fail(E_NO_SUCH_FIELD, Format("The row was read without the field '%s'.", name));
    return position;
  }

  // Fills m_given, which is good while the attributes stay as they are. Other programs heed neither types nor lengths
  // nor domains: a client that sends back what it was shown has changed nothing, whatever the cell holds.
  void Match(IPropertySet* attributes, IRow* stored) {
    std::fill(m_given.begin(), m_given.end(), nullptr);
    if (!attributes) return;
    size_t place = 0;
    for (const auto& [name, value] : attributes->Items()) {
      const int field = m_attributeNames.Find(m_fields, place++, name);
      if (field < 0 || !m_columns[field].isWritable || value.Type() == VT_EMPTY) continue;
      const Variant& own = AsStored(field, value);
      if (!stored || !stored->Shows(PositionIn(stored->GetFields(), field), own)) m_given[field] = &own;
    }
  }

  // The client's moment as the clocks of the stored dates show it.
  const Variant& AsStored(int field, const Variant& value) {
    const DateWay* const dates = m_columns[field].dates;
    if (!dates) return value;
    return m_moved[field] = dates->Store(value);
  }

  // Of a new row. The store refuses a code that is none.
  int32_t FindSubtype() const {
    const int field = m_info->subtypeField;
    if (field < 0) return m_info->defaultSubtype;
    const Variant value = m_given[field] ? *m_given[field] : m_info->DefaultOf(field, m_info->defaultSubtype);
    const std::optional<Variant> code = value.IsNothing() ? std::nullopt : FitValue(value, FieldType::Integer);
    return code ? static_cast<int32_t>(code->Integer()) : m_info->defaultSubtype;
  }

  const TableInfoPtr m_info;
  const Fields& m_fields;
  const ShapeColumn m_shapeColumn;
  RowMapping m_how;
  std::vector<Column> m_columns;
  NameCache m_attributeNames;

  // Of the row at hand; kept so that the next one allocates nothing.
  std::vector<const Variant*> m_given;
  std::vector<Variant> m_moved;
  String m_memory;
  Shape m_shape;
};

String MisfitText(const Field& field, const Variant& value) {
  const String text = value.AsText();
  const bool isShown = (value.IsText() || value.IsInteger() || value.IsDouble()) && IsUtf8(text);
  const String shown = isShown ? Format("'%.80s' ", text) : "";
  return Format("The value %sfor the field '%s' does not fit its type.", shown, field.name);
}

RowMapper::RowMapper() = default;
RowMapper::~RowMapper() = default;

HRESULT RowMapper::Init(ITable* table, const RowMapping& how) {
  if (!table) return E_POINTER;
  return Guarded([&] { m_mapping = std::make_unique<Mapping>(table, table->GetSpatialReference(), how); });
}

HRESULT RowMapper::Check(IPropertySet* attributes, IGeometry* shape, IRow* stored, EditError* error) {
  if (!m_mapping) return E_UNEXPECTED;
  return m_mapping->Reported(error, [&] { m_mapping->Check(attributes, shape, stored); });
}

HRESULT RowMapper::Write(IPropertySet* attributes, IGeometry* shape, IRow* row, EditError* error) {
  if (!row) return E_POINTER;
  if (!m_mapping) return E_UNEXPECTED;
  return m_mapping->Reported(error, [&] { m_mapping->Write(attributes, shape, row); });
}

}  // namespace kelvo
