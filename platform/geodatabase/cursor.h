#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "com/variant.h"
#include "sql/fields.h"

// Rows one by one: reading, changing and inserting them.
namespace kelvo {

class ITable;
class Projector;
enum class CellOrigin : uint8_t;
struct ISpatialReference;
struct RowEdit;
struct RowLayout;
struct Shape;
struct TableInfo;

using RowLayoutPtr = std::shared_ptr<const RowLayout>;

// The cells of one row with the memory of their bytes, which the next row uses again.
class RowValues {
 public:
  explicit RowValues(int count = 0) : m_cells(count), m_memory(count) {}
  RowValues(RowValues&&) = default;
  RowValues& operator=(RowValues&&) = default;

  const Cell* Cells() const { return m_cells.data(); }
  const Cell& operator[](int column) const { return m_cells[column]; }
  // Both copy the bytes.
  void Put(int column, const Cell& cell);
  void PutAll(const Cell* cells);

 private:
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
};

// One row, stored or new. Fields are counted as in GetFields, which for a row of a search are those asked for.
class IRow final : public ClassObject<IRow> {
 public:
  static constexpr Guid kIids[] = {
      "FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"_guid, "93684651-1A83-11D1-8802-0000F877762D"_guid,
      "D4803EE9-79F4-11D0-97FC-0080C7F79481"_guid, "956A4E53-2482-11D1-89D8-006097AFF44E"_guid,
      "A1EC2E2B-33D9-11D3-9F6A-00C04F6BDF0C"_guid, "D3F18540-BF77-11D2-AAF2-00C04FA37B82"_guid,
      "0AD74A92-B396-4819-AC73-BB6CCC5CA326"_guid, "12B82666-E347-468F-9442-E4CF271A3F2D"_guid};

  // New, and null in every field.
  IRow(ITable& table, RowLayoutPtr layout);
  ~IRow() override;

  // -1 for a new row and for rows of views without key.
  int64_t Id() const noexcept { return m_id; }
  const Fields& GetFields() const noexcept;
  ComPtr<ITable> GetTable();

  // Of exactly the field's type, or VT_NULL.
  Variant GetValue(int field);
  // As it is stored, also where that does not fit the field's type. Good until the row changes.
  const Cell& GetCell(int field) const;
  // Whether the value is what an answer shows of the field: null for what does not fit it, another program's text with
  // its broken characters replaced, a whole number as a browser rounds it.
  bool Shows(int field, const Variant& value) const;
  // E_FIELD_READ_ONLY for what only the geodatabase fills, E_FIELD_VALUE for a value that does not fit. VT_EMPTY and
  // VT_NULL clear the field. A new row takes a global id.
  void PutValue(int field, const Variant& value);
  // Writes read-only fields too; tracking fields set this way are kept when the row is stored.
  void PutRaw(int field, const Variant& value);
  // By field name; object id and shape measures stay out.
  void CopyFrom(IRow* source);

  std::optional<Shape> GetShape();
  // Projected into the class's reference; refused when a vertex has no place there.
  void PutShape(const Shape& shape);
  // Changes what the row gives out, not what is stored.
  void ProjectShape(ISpatialReference* reference);

  // Every field, shape included, to its default in that subtype.
  void Reset(int32_t subtype);
  // Inserts a new row; of a stored one it writes the fields that were put. Afterwards the row shows what is stored.
  void Store();
  void Delete();
  // Gives the new rows. This one keeps its id, its attachments and the largest share of the shape. E_NO_CUT changes
  // nothing.
  std::vector<ComPtr<IRow>> Split(const Shape& cutter);

  // For the store. Makes it the stored row with these values.
  void Fill(const Cell* cells, int64_t id);
  bool BelongsTo(ITable& table) const { return m_table.Get() == &table; }
  // Inserts a copy; the row stays what it was, but shows what the geodatabase filled in.
  int64_t InsertCopy(bool keepId);
  // Writes the fields that were put into the stored row with that id.
  void StoreAs(int64_t id);

 private:
  const TableInfo& Info() const;
  void CheckColumn(int column) const;
  void Put(int column, const Variant& value);
  void Give(int column, const Cell& cell);
  void ShowStored(const RowEdit& edit, bool onlyFilled);

  ComPtr<ITable> m_table;
  RowLayoutPtr m_layout;
  RowValues m_values;
  std::vector<CellOrigin> m_origins;
  std::shared_ptr<const Projector> m_projector;
  int64_t m_id = -1;
  bool m_isNew = true;
};

// Rows one after the other. A failure is never taken for the end: a cursor that failed goes on failing.
struct ICursor : IUnknown {
  static constexpr Guid kIids[] = {"D4803EE7-79F4-11D0-97FC-0080C7F79481"_guid,
                                   "D4803EF8-79F4-11D0-97FC-0080C7F79481"_guid};

  virtual const Fields& GetFields() noexcept = 0;
  int Find(std::string_view name) noexcept { return GetFields().Find(name); }

  // One cell for each field, good until the next step; null at the end. `id` may be null. Shapes are the stored bytes
  // in the class's reference.
  virtual const Cell* Next(int64_t* id = nullptr) = 0;
  // What brings stored shapes into the filter's output reference; null when nothing is to be done.
  virtual const std::shared_ptr<const Projector>& GetProjector() noexcept = 0;
  // Where a failure came of the last step's shape, because it is malformed, this throws one that names class and row.
  virtual void Blame(const HResultError&) {}
  // A step as an object, shape projected; null at the end. A recycling cursor refills one object.
  virtual ComPtr<IRow> NextRow() = 0;

  // Update cursors only, else E_NOTIMPL. Each row fails alone.
  virtual void Update(IRow* row) = 0;
  virtual void Delete() = 0;
};

struct IInsertCursor : IUnknown {
  static constexpr Guid kIids[] = {"1F024175-E497-11D3-A0B1-00C04F6BDF0E"_guid};

  // Gives the new object id. A global id that was put into the row is kept, else one is made; the row shows it
  // afterwards, and may be filled and inserted again.
  virtual int64_t Insert(IRow* row) = 0;
  // Keeps the row's object id; one in use, below 1 or above 2^52 fails.
  virtual void InsertWithId(IRow* row) = 0;
  // Buffered inserts outside a unit of work form one transaction that it commits; a cursor released before that undoes
  // them.
  virtual void Flush() = 0;
  virtual const Fields& GetFields() noexcept = 0;
};

}  // namespace kelvo
