/*
 * Keeps the values of one row and answers with result codes where the work may fail. Most public
 * methods run inside Guarded, because they are noexcept and the calls below them may throw. Put
 * and PutShape change the row in memory and mark the column as Given; Store then sends it to the
 * table, as an insert while m_id is negative and as an update afterwards. S_FALSE stands for a
 * shape that is not there, so callers have to tell it from S_OK.
 */
#include "geodatabase/store/row_object.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/row_checks.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

using Origin = RowEdit::Origin;

HRESULT RefuseValue(const Field& field) {
  return RefuseRow(E_FIELD_VALUE, Format("The value does not fit the field '%s'.", field.name));
}

// A default that does not fit its field is none.
Cell DefaultCell(const TableInfo& info, int field, int32_t subtype, String* memory) {
  Cell cell;
  if (field == info.subtypeField) return Cell::OfInt(subtype);
  if (field == info.objectId || field == info.globalId) return cell;
  // A failed conversion gives an empty cell and no error, so a bad default in the catalogue does
  // not keep rows from being made.
  return Succeeded(VariantToCell(info.DefaultOf(field, subtype), info.fields[field].type, memory, &cell)) ? cell
                                                                                                          : Cell();
}

}  // namespace

// Gives null for a null pointer and for a row object of another implementation.
Row* Row::From(IUnknown* row) { return dynamic_cast<Row*>(row); }

Row::Row(Table& table, RowLayoutPtr layout)
    : m_table(&table),
      m_layout(std::move(layout)),
      m_values(m_layout->Count()),
      m_origins(m_layout->Count(), Origin::None) {}

void Row::Fill(const Cell* cells, int64_t id) {
  m_values.PutAll(cells);
  std::fill(m_origins.begin(), m_origins.end(), Origin::None);
  // The buffer may be filled again and again, so a projector left by ProjectShape for the last row
  // must not carry over.
  m_projector = m_layout->projector;
  m_id = id;
  m_isNew = false;
}

HRESULT Row::CheckColumn(int column) const {
  // Callers test the column with this before they index the layout, whose lists have one entry per
  // column.
  if (column >= 0 && column < m_layout->Count()) return S_OK;
  return Refuse(E_INVALIDARG, Format("The row of %s has no field at position %d.", Info().name, column));
}

HRESULT Row::GetValue(int field, Variant* value) noexcept {
  // Tested before the work starts, as the result is written through this pointer.
  if (!value) return E_POINTER;
  return Guarded([&] {
    RETURN_IF_FAILED(CheckColumn(field));
    if (field != m_layout->shape) {
      return CellToVariant(m_values[field], GetFields()[field].type, value, m_layout->entry->reference);
    }
    Shape shape;
    ComPtr<IGeometry> geometry;
    const HRESULT read = GetShape(&shape);
    // S_FALSE is no failure and so does not return here. `geometry` stays empty, and the caller
    // gets a null value with S_OK.
    RETURN_IF_FAILED(read == S_OK ? MakeGeometry(std::move(shape), geometry.Out()) : read);
    *value = geometry ? Variant(geometry) : Variant::Null();
    return S_OK;
  });
}

HRESULT Row::PutValue(int field, const Variant& value) noexcept {
  return Guarded([&] {
    RETURN_IF_FAILED(CheckColumn(field));
    const int own = m_layout->classFields[field];
    const bool namesNewRow = own >= 0 && own == Info().globalId && m_id < 0;
    // A row without an id may still be given its global id. Otherwise the column must belong to an
    // editable field of the class that is not maintained for the client; PutRaw skips this test
    // but not that of the position.
    if (!namesNewRow && (own < 0 || !Info().fields[own].editable || IsMaintained(Info(), own))) {
      return RefuseRow(E_FIELD_READ_ONLY, Format("The field '%s' is read only.", GetFields()[field].name));
    }
    return Put(field, value);
  });
}

HRESULT Row::PutRaw(int field, const Variant& value) noexcept {
  return Guarded([&] {
    RETURN_IF_FAILED(CheckColumn(field));
    return Put(field, value);
  });
}

HRESULT Row::Put(int column, const Variant& value) {
  const Field& field = GetFields()[column];
  if (column == m_layout->shape && !value.IsNothing()) {
    const auto geometry = query<IGeometry>(value.Object());
    return geometry ? PutShape(geometry->Get()) : RefuseValue(field);
  }
  String memory;
  Cell cell;
  if (Failed(VariantToCell(value, field.type, &memory, &cell))) return RefuseValue(field);
  // The length is checked before Give, so a refused text leaves both the old value and its origin
  // in place.
  RETURN_IF_FAILED(CheckLength(field, cell));
  Give(column, cell);
  return S_OK;
}

void Row::Give(int column, const Cell& cell) {
  m_values.Put(column, cell);
  // The mark matters as much as the value: StoreAs passes over a column that is not Given, and the
  // edit would be lost without an error.
  m_origins[column] = Origin::Given;
}

HRESULT Row::CopyFrom(IRow* source) noexcept {
  if (!source) return E_POINTER;
  return Guarded([&] {
    const Fields& theirs = source->GetFields();
    for (int column = 0; column < m_layout->Count(); ++column) {
      const int own = m_layout->classFields[column];
      // The id and the measures describe the row itself, so they are not taken from another one.
      // Fields missing in the source keep what they have here.
      if (own < 0 || own == Info().objectId || own == Info().length || own == Info().area) continue;
      const int from =
          column == m_layout->shape ? theirs.FindType(FieldType::Geometry) : theirs.Find(GetFields()[column].name);
      if (from < 0) continue;
      Variant value;
      // The first refusal ends the copy, and columns copied before it keep their new values. A
      // caller that wants all or nothing has to drop the row then.
      RETURN_IF_FAILED(source->GetValue(from, &value));
      RETURN_IF_FAILED(Put(column, value));
    }
    return S_OK;
  });
}

HRESULT Row::GetShape(Shape* shape) noexcept {
  if (!shape) return E_POINTER;
  if (m_layout->shape < 0 || m_values[m_layout->shape].IsNull()) return S_FALSE;
  return Guarded([&] {
    // Reads straight into the caller's shape, which may therefore hold coordinates even when the
    // projector fails and the answer is S_FALSE. It may be used after S_OK only.
    const bool isSound = TryReadStored(m_values[m_layout->shape].View(), m_layout->entry->reference, shape);
    if (!isSound) return RefuseStoredShape(Info().name, m_id);
    return !m_projector || m_projector->Apply(shape) ? S_OK : S_FALSE;
  });
}

HRESULT Row::PutShape(const Shape& shape) noexcept {
  return Guarded([&] {
    if (m_layout->shape < 0) return Refuse(E_NO_SUCH_FIELD, Format("The row of %s has no shape field.", Info().name));
    String bytes;
    const HRESULT encoded = EncodeShape(*m_layout->entry, shape, &bytes);
    RETURN_IF_FAILED(encoded);
    // A success other than S_OK means that the class stores null for this shape, so `bytes` is not
    // used and the cell becomes empty.
    Give(m_layout->shape, encoded == S_OK ? Cell::OfBlob(bytes) : Cell());
    return S_OK;
  });
}

HRESULT Row::ProjectShape(ISpatialReference* reference) noexcept {
  // Without a shape there is nothing to project, and the projector stays as it was. Otherwise it
  // affects what GetShape returns, while the cell keeps the coordinates of the class.
  if (m_layout->shape < 0 || m_values[m_layout->shape].IsNull()) return S_FALSE;
  return Guarded([&] { return Projector::Create(m_layout->entry->reference, reference, &m_projector); });
}

HRESULT Row::Reset(int32_t subtype) noexcept {
  return Guarded([&] {
    const TableInfo& info = Info();
    // Only a negative code falls back to the default subtype, and only if no subtype has that
    // code. With a default of 2, Reset(-1) gives 2, while Reset(9) writes 9 even if the class does
    // not know it.
    if (!info.FindSubtype(subtype) && subtype < 0) subtype = info.defaultSubtype;
    String memory;
    for (int column = 0; column < m_layout->Count(); ++column) {
      const int own = m_layout->classFields[column];
      // A stored row stays the row it is.
      if (m_id >= 0 && (own < 0 || IsMaintained(info, own))) continue;
      m_values.Put(column, own < 0 ? Cell() : DefaultCell(info, own, subtype, &memory));
      // Defaults in a stored row must be Given to reach the table with the next Store. Those in a
      // new row stay open, so that the insert can put its own values there.
      m_origins[column] = m_id >= 0 ? Origin::Given : Origin::None;
    }
    m_projector = nullptr;
    return S_OK;
  });
}

HRESULT Row::InsertCopy(bool keepId, int64_t* id) {
  const TableInfo& info = Info();
  RowEdit edit(m_layout->entry);
  // Lays the defaults under the values of the row, for fields that have no column here. The
  // strings are kept one by one in the edit, as a shared one would be overwritten by the next
  // default while earlier cells may still point to it.
  for (int field = 0; m_layout->ownFields && field < info.fields.Count(); ++field) {
    edit.cells[field] = DefaultCell(info, field, info.defaultSubtype, &edit.memory.emplace_front());
  }
  // The id of the source goes along even if no column shows it; `keepId` is handed on to
  // InsertRow.
  if (m_id >= 0 && info.objectId >= 0) edit.cells[info.objectId] = Cell::OfInt(m_id);
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    // What the last insert filled in belongs to that row.
    if (own < 0 || m_origins[column] == Origin::Filled) continue;
    edit.cells[own] = m_values[column];
    // What is Given is not filled in again. A copy that keeps its id so takes all columns over as
    // they are, while another copy forces just the global id and leaves the rest to their own
    // origins.
    const bool isPartOfCopy = m_id >= 0 && (keepId || own == info.globalId);
    edit.origins[own] = isPartOfCopy ? Origin::Given : m_origins[column];
  }
  RETURN_IF_FAILED(InsertRow(*m_table, &edit, keepId, id));
  // Not reached if the insert failed, so the row then shows its old values. A stored source is
  // left alone, as the new values belong to the copy.
  if (m_id < 0) ShowStored(edit, true);
  return S_OK;
}

HRESULT Row::StoreAs(int64_t id) {
  RowEdit edit(m_layout->entry);
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    // Sends what was given since the last write, so an update does not overwrite other fields with
    // values that may be out of date.
    if (own < 0 || m_origins[column] != Origin::Given) continue;
    edit.cells[own] = m_values[column];
    edit.origins[own] = Origin::Given;
  }
  RETURN_IF_FAILED(UpdateRow(*m_table, id, &edit));
  // Without an id of its own the row serves as a pattern for other rows and keeps its edits for
  // the next one.
  if (m_id < 0) return S_OK;
  ShowStored(edit, false);
  std::fill(m_origins.begin(), m_origins.end(), Origin::None);
  return S_OK;
}

void Row::ShowStored(const RowEdit& edit, bool onlyFilled) {
  for (int column = 0; column < m_layout->Count(); ++column) {
    int own = m_layout->classFields[column];
    // The write may leave the edit with a different entry, in which positions have shifted.
    // Looking up the name keeps a value from landing in the wrong column; a field that was dropped
    // is passed over.
    if (own >= 0 && edit.entry != m_layout->entry) own = edit.entry->table->fields.Find(Info().fields[own].name);
    if (own < 0 || (onlyFilled && edit.origins[own] != Origin::Filled)) continue;
    m_values.Put(column, edit.cells[own]);
    m_origins[column] = edit.origins[own];
  }
}

HRESULT Row::Store() noexcept {
  return Guarded([&] {
    if (m_id >= 0) return StoreAs(m_id);
    if (!m_isNew) return Refuse(E_NO_SUCH_ROW, "A row that was found without its object id cannot be stored.");
    // Goes into m_id after the insert has succeeded, so a failed Store leaves the row new and the
    // call can be repeated.
    int64_t id = -1;
    RETURN_IF_FAILED(InsertCopy(false, &id));
    m_id = id;
    std::fill(m_origins.begin(), m_origins.end(), Origin::None);
    return S_OK;
  });
}

HRESULT Row::Delete() noexcept {
  // A row that has no id cannot be found in the table. After a successful delete the object keeps
  // its id and values.
  if (m_id < 0) return Refuse(E_NO_SUCH_ROW, "The row is not stored.");
  return Guarded([&] { return DeleteRow(*m_table, m_id); });
}

HRESULT Row::Split(const Shape& cutter, std::vector<ComPtr<IRow>>* made) noexcept {
  // Emptied first, so that after a failure the caller does not take rows of an earlier call for
  // new ones.
  if (made) made->clear();
  return GuardedOut(made, [&] { return schema::SplitRow(this, cutter); });
}

}  // namespace kelvo
