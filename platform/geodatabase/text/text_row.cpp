/*
 * Carries values between a row of a text file and its callers. Load turns a cursor's cells into
 * variants, PutValue fits given values to the column types, and Store appends a new row through an
 * insert cursor of the table.
 */
#include "geodatabase/text/text_row.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "sql/conversions.h"

namespace kelvo {

HRESULT TextRow::Load(int64_t id, const Cell* cells) {
  m_id = id;
  for (int i = 0; Has(i); ++i) RETURN_IF_FAILED(CellToVariant(cells[i], m_info->fields[i].type, &m_values[i]));
  return S_OK;
}

HRESULT TextRow::GetValue(int field, Variant* value) noexcept {
  if (!value) return E_POINTER;
  if (!Has(field)) return E_NO_SUCH_FIELD;
  *value = m_values[field];
  return S_OK;
}

HRESULT TextRow::PutValue(int field, const Variant& value) noexcept {
  if (!Has(field)) return E_NO_SUCH_FIELD;
  return Guarded([&] {
    const Field& column = m_info->fields[field];
    if (Succeeded(FitValue(value.IsNothing() ? Variant::Null() : value, column.type, &m_values[field]))) return S_OK;
    return Refuse(E_FIELD_VALUE, Format("The value for the field '%s' does not fit its type.", column.name));
  });
}

// Matches fields by name; those that the source lacks keep their values. A failure leaves the
// fields before it already copied.
HRESULT TextRow::CopyFrom(IRow* source) noexcept {
  if (!source) return E_POINTER;
  for (int i = 0; Has(i); ++i) {
    const int from = source->GetFields().Find(m_info->fields[i].name);
    if (from < 0) continue;
    Variant value;
    RETURN_IF_FAILED(source->GetValue(from, &value));
    RETURN_IF_FAILED(PutValue(i, value));
  }
  return S_OK;
}

HRESULT TextRow::Reset(int32_t) noexcept {
  std::fill(m_values.begin(), m_values.end(), nullptr);
  return S_OK;
}

HRESULT TextRow::Store() noexcept {
  // The id is -1 until Load sets it or Insert fills it in, so a row that was read is refused here.
  if (m_id >= 0) return Refuse(E_NOTIMPL, "The rows of a text file cannot be changed.");
  ComPtr<IInsertCursor> cursor;
  RETURN_IF_FAILED(m_table->OpenInsert(false, cursor.Out()));
  return cursor->Insert(this, &m_id);
}

}  // namespace kelvo
