/*
 * Declares the row object that the cursors and CreateRow of a text table hand out. It keeps its
 * own variants beside a shared description of the fields, whose order they follow. Load fills it
 * from the file, while a new row starts with nulls and goes to the file through Store.
 */
#pragma once

#include <vector>

#include "geodatabase/table.h"

namespace kelvo {

// A row of a text file, which is only its values. A new one is stored at the end of its table.
class TextRow final : public Object<IRow> {
 public:
  // m_info is declared before m_values, as the number of values is taken from it.
  explicit TextRow(ITable* table) : m_table(table), m_info(table->Info()), m_values(m_info->fields.Count(), nullptr) {}

  HRESULT Load(int64_t id, const Cell* cells);

  int64_t Id() noexcept override { return m_id; }
  const Fields& GetFields() noexcept override { return m_info->fields; }
  HRESULT GetTable(ITable** table) noexcept override { return m_table.CopyTo(table); }

  HRESULT GetValue(int field, Variant* value) noexcept override;
  HRESULT PutValue(int field, const Variant& value) noexcept override;
  HRESULT PutRaw(int field, const Variant& value) noexcept override { return PutValue(field, value); }
  HRESULT CopyFrom(IRow* source) noexcept override;
  HRESULT Reset(int32_t subtype) noexcept override;
  HRESULT Store() noexcept override;

  HRESULT GetShape(Shape*) noexcept override { return S_FALSE; }
  HRESULT ProjectShape(ISpatialReference*) noexcept override { return S_FALSE; }
  HRESULT PutShape(const Shape&) noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }
  HRESULT Split(const Shape&, std::vector<ComPtr<IRow>>*) noexcept override { return E_NOTIMPL; }

 private:
  // Also ends the loops over all fields, which count up until it is false.
  bool Has(int field) const { return field >= 0 && field < m_info->fields.Count(); }

  ComPtr<ITable> m_table;
  TableInfoPtr m_info;
  std::vector<Variant> m_values;
  int64_t m_id = -1;
};

}  // namespace kelvo
