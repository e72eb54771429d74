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
  int64_t InsertCopy(bool keepId);
  // Writes the fields that were put into the stored row with that id.
  void StoreAs(int64_t id);

  int64_t Id() noexcept override { return m_id; }
  const Fields& GetFields() noexcept override { return m_layout->GetFields(); }
  ComPtr<ITable> GetTable() override { return m_table; }
  Variant GetValue(int field) override;
  void PutValue(int field, const Variant& value) override;
  void PutRaw(int field, const Variant& value) override;
  void CopyFrom(IRow* source) override;
  std::optional<Shape> GetShape() override;
  void PutShape(const Shape& shape) override;
  void ProjectShape(ISpatialReference* reference) override;
  void Reset(int32_t subtype) override;
  void Store() override;
  void Delete() override;
  std::vector<ComPtr<IRow>> Split(const Shape& cutter) override;

 private:
  const TableInfo& Info() const { return *m_layout->entry->table; }
  void CheckColumn(int column) const;
  void Put(int column, const Variant& value);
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
