#pragma once

#include "geodatabase/store/row_writer.h"
#include "geodatabase/store/table_object.h"

// One row as a counted object.
namespace kelvo {

class Row final : public Object<IRow> {
 public:
  // Null for null and for a row of another kind.
  static Row* From(IUnknown* row);

  // New, and null in every field.
  Row(Table& table, RowLayoutPtr layout);

  // Makes it the stored row with these values.
  void Fill(const Cell* cells, int64_t id);
  bool BelongsTo(Table& table) const { return m_table.Get() == &table; }
  // Inserts a copy; the row stays what it was, but shows what the geodatabase filled in.
  HRESULT InsertCopy(bool keepId, int64_t* id);
  // Writes the fields that were put into the stored row with that id.
  HRESULT StoreAs(int64_t id);

  int64_t Id() noexcept override { return m_id; }
  const Fields& GetFields() noexcept override { return m_layout->GetFields(); }
  HRESULT GetTable(ITable** table) noexcept override { return m_table.CopyTo(table); }
  HRESULT GetValue(int field, Variant* value) noexcept override;
  HRESULT PutValue(int field, const Variant& value) noexcept override;
  HRESULT PutRaw(int field, const Variant& value) noexcept override;
  HRESULT CopyFrom(IRow* source) noexcept override;
  HRESULT GetShape(Shape* shape) noexcept override;
  HRESULT PutShape(const Shape& shape) noexcept override;
  HRESULT ProjectShape(ISpatialReference* reference) noexcept override;
  HRESULT Reset(int32_t subtype) noexcept override;
  HRESULT Store() noexcept override;
  HRESULT Delete() noexcept override;
  HRESULT Split(const Shape& cutter, std::vector<ComPtr<IRow>>* made) noexcept override;

 private:
  const TableInfo& Info() const { return *m_layout->entry->table; }
  HRESULT CheckColumn(int column) const;
  HRESULT Put(int column, const Variant& value);
  void Give(int column, const Cell& cell);
  void ShowStored(const RowEdit& edit, bool onlyFilled);

  ComPtr<Table> m_table;
  RowLayoutPtr m_layout;
  RowValues m_values;
  std::vector<RowEdit::Origin> m_origins;
  std::shared_ptr<const Projector> m_projector;
  int64_t m_id = -1;
  bool m_isNew = true;
};

}  // namespace kelvo
