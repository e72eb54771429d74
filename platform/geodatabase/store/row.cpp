/*
 * Holds one row in memory between a table and its client. Each column has a value and an origin: a
 * put value becomes Given, and that mark decides what an update writes and what an insert may
 * still fill in. Fill loads a stored row and its id; a negative id means that the row has none,
 * and then Store inserts instead of updating. After a write, ShowStored brings the written values
 * back into the row. Failures are thrown.
 */
#include <algorithm>

#include "geodatabase/cursor.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/table.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

using Origin = RowEdit::Origin;

[[noreturn]] void FailValue(const Field& field) {
  FailRow(E_FIELD_VALUE, Format("The value does not fit the field '%s'.", field.name));
}

// A client that has projected a shape to and fro, or put it on its grid, has not changed it. Without a reference nobody
// knows how small the difference is.
bool KeepsShape(const DatasetEntry& entry, const Cell& stored, std::string_view given) {
  // Both shapes are read without a reference and compared within the resolutions of the class. If
  // either cannot be read, the answer is false and the given shape counts as a change.
  Shape before, after;
  if (stored.IsNull() || !IsUsable(entry.reference) || !TryReadStored(stored.View(), nullptr, &before) ||
      !TryReadStored(given, nullptr, &after))
    return false;
  const Tolerances& tolerance = TolerancesOf(entry.reference);
  return SameCoordinates(before, std::move(after), tolerance.xyResolution, tolerance.zResolution,
                         tolerance.mResolution);
}

// The client has it from there and saw it torn: saving that would ruin it.
void RefuseFromWhereItIsUnsound(const DatasetEntry& entry, const Cell& stored, ISpatialReference* from) {
  // A stored shape that is null, unreadable or empty has nothing to lose, so any replacement
  // passes.
  Shape before;
  if (!from || stored.IsNull() || !TryReadStored(stored.View(), entry.reference, &before) || before.IsEmpty()) return;
  if (IsSoundIn(before, from)) return;
  FailRow(E_INVALID_GEOMETRY,
          Format("The spatial reference '%s' cannot show the shape that %s has, so it cannot be edited from there.",
                 from->Name(), entry.name));
}

// A default that does not fit its field is none.
Cell DefaultCell(const TableInfo& info, int field, int32_t subtype, String* memory) {
  // The subtype field takes the code itself, not its own default. Both ids stay null, since a
  // default would give the same id to every new row. The cell may point into `memory`, which must
  // therefore outlive its use.
  if (field == info.subtypeField) return Cell::OfInt(subtype);
  if (field == info.objectId || field == info.globalId) return {};
  return VariantToCell(info.DefaultOf(field, subtype), info.fields[field].type, memory).value_or(Cell());
}

}  // namespace

IRow::IRow(ITable& table, RowLayoutPtr layout)
    : m_table(&table),
      m_layout(std::move(layout)),
      m_values(m_layout->Count()),
      m_origins(m_layout->Count(), Origin::None) {}

IRow::~IRow() = default;

const TableInfo& IRow::Info() const { return *m_layout->entry->table; }

const Fields& IRow::GetFields() const noexcept { return m_layout->GetFields(); }

ComPtr<ITable> IRow::GetTable() { return m_table; }

// Clears the origins, or edits of the row held before would be stored with this one. A projector
// set by ProjectShape gives way to that of the layout. A negative `id` is accepted here, but Store
// then refuses the row because m_isNew is false.
void IRow::Fill(const Cell* cells, int64_t id) {
  m_values.PutAll(cells);
  std::fill(m_origins.begin(), m_origins.end(), Origin::None);
  m_projector = m_layout->projector;
  m_id = id;
  m_isNew = false;
}

void IRow::CheckColumn(int column) const {
  if (column >= 0 && column < m_layout->Count()) return;
  Fail(E_INVALIDARG, Format("The row of %s has no field at position %d.", Info().name, column));
}

Variant IRow::GetValue(int field) {
  CheckColumn(field);
  if (field != m_layout->shape) {
    return CellToVariant(m_values[field], GetFields()[field], m_layout->entry->reference);
  }
  // A shape goes through GetShape, so that the projector is applied; GetCell hands out the stored
  // bytes as they are.
  std::optional<Shape> shape = GetShape();
  return shape ? Variant(MakeGeometry(*std::move(shape))) : Variant::Null();
}

const Cell& IRow::GetCell(int field) const {
  CheckColumn(field);
  return m_values[field];
}

void IRow::PutValue(int field, const Variant& value) {
  CheckColumn(field);
  const int own = m_layout->classFields[field];
  // The global id may be chosen as long as the row has no id, though it is closed to edits
  // afterwards. A column with no field in the class (`own` below 0) is read only.
  const bool namesNewRow = own >= 0 && own == Info().globalId && m_id < 0;
  if (!namesNewRow && (own < 0 || !Info().fields[own].editable || Info().IsMaintained(own))) {
    FailRow(E_FIELD_READ_ONLY, Format("The field '%s' is read only.", GetFields()[field].name));
  }
  Put(field, value);
}

void IRow::PutRaw(int field, const Variant& value) {
  CheckColumn(field);
  Put(field, value);
}

void IRow::Put(int column, const Variant& value) {
  const Field& field = GetFields()[column];
  // A value that is nothing skips this branch and becomes a plain cell below, which is how a shape
  // is cleared.
  if (column == m_layout->shape && !value.IsNothing()) {
    const auto geometry = query<IGeometry>(value.Object());
    if (!geometry) FailValue(field);
    return PutShape(geometry->Get());
  }
  String memory;
  const std::optional<Cell> cell = VariantToCell(value, field.type, &memory);
  if (!cell) FailValue(field);
  // Another program may have stored a longer text, which the row can keep.
  if (CompareCells(*cell, m_values[column]) != 0) CheckLength(field, *cell);
  Give(column, *cell);
}

void IRow::Give(int column, const Cell& cell) {
  m_values.Put(column, cell);
  m_origins[column] = Origin::Given;
}

// Columns are matched by name, but the shape by its type, because two classes may name their shape
// fields differently. The object id and the measures belong to the target row and are left out.
// Values go through Put and not PutValue, so fields that a client may not edit are copied too.
void IRow::CopyFrom(IRow* source) {
  const Fields& theirs = source->GetFields();
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    if (own < 0 || own == Info().objectId || own == Info().length || own == Info().area) continue;
    const int from =
        column == m_layout->shape ? theirs.FindType(FieldType::Geometry) : theirs.Find(GetFields()[column].name);
    if (from >= 0) Put(column, source->GetValue(from));
  }
}

// Nothing comes back for a row without a shape field, for a null shape and for one that the
// projector cannot place. Malformed bytes are a failure instead, so they are not mistaken for a
// missing shape.
std::optional<Shape> IRow::GetShape() {
  if (m_layout->shape < 0 || m_values[m_layout->shape].IsNull()) return std::nullopt;
  std::optional<Shape> shape(std::in_place);
  if (!TryReadStored(m_values[m_layout->shape].View(), m_layout->entry->reference, &*shape)) {
    FailStoredShape(Info().name, m_id);
  }
  // One without a place in the output reference is left out, as in a query.
  if (m_projector && !m_projector->Apply(&*shape)) return std::nullopt;
  return shape;
}

void IRow::PutShape(const Shape& shape) {
  if (m_layout->shape < 0) Fail(E_NO_SUCH_FIELD, Format("The row of %s has no shape field.", Info().name));
  const std::optional<String> bytes = EncodeShape(*m_layout->entry, shape);
  // Applies to a stored row that gets a real shape; clearing the shape skips both tests.
  // KeepsShape has to come first: a shape that comes back unchanged is accepted even from a
  // reference where it is torn, and the stored bytes stay as they were.
  if (bytes && m_id >= 0) {
    const Cell& stored = m_values[m_layout->shape];
    if (KeepsShape(*m_layout->entry, stored, *bytes)) {
      // It is an edit of the row all the same.
      m_origins[m_layout->shape] = Origin::Given;
      return;
    }
    RefuseFromWhereItIsUnsound(*m_layout->entry, stored, shape.reference);
  }
  Give(m_layout->shape, bytes ? Cell::OfBlob(*bytes) : Cell());
}

// Changes what GetShape returns, not the cell. Storing takes the cell, so the projected
// coordinates do not reach the table.
void IRow::ProjectShape(ISpatialReference* reference) {
  if (m_layout->shape < 0 || m_values[m_layout->shape].IsNull()) return;
  m_projector = Projector::Create(m_layout->entry->reference, reference);
}

void IRow::Reset(int32_t subtype) {
  const TableInfo& info = Info();
  // A negative code that is no subtype asks for the default one: Reset(-1) takes defaultSubtype.
  // An unknown code from 0 up, say 7, is kept and ends up in the subtype field.
  if (!info.FindSubtype(subtype) && subtype < 0) subtype = info.defaultSubtype;
  String memory;
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    // A stored row stays the row it is.
    if (m_id >= 0 && (own < 0 || info.IsMaintained(own))) continue;
    m_values.Put(column, own < 0 ? Cell() : DefaultCell(info, own, subtype, &memory));
    // In a stored row the defaults count as given, or StoreAs would leave them out. In a new row
    // they have no origin, so the insert may still replace them, as StampRow does with the editor.
    m_origins[column] = m_id >= 0 ? Origin::Given : Origin::None;
  }
  m_projector = nullptr;
}

int64_t IRow::InsertCopy(bool keepId) {
  const TableInfo& info = Info();
  RowEdit edit(m_layout->entry);
  // Defaults go in first and the columns of the row overwrite them below, so fields that the row
  // does not show still get a value. Each default has a string of its own in edit.memory, because
  // its cell may point there until InsertRow is done.
  for (int field = 0; m_layout->ownFields && field < info.fields.Count(); ++field) {
    edit.cells[field] = DefaultCell(info, field, info.defaultSubtype, &edit.memory.emplace_front());
  }
  if (m_id >= 0 && info.objectId >= 0) edit.cells[info.objectId] = Cell::OfInt(m_id);
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    // What the last insert filled in belongs to that row.
    if (own < 0 || m_origins[column] == Origin::Filled) continue;
    edit.cells[own] = m_values[column];
    // Decides what the insert may fill in anew. Copying row 12 with keepId makes every copied
    // column Given, so StampRow leaves its editor and dates alone. Without keepId just the global
    // id is forced to Given, and an untouched editor field is stamped again.
    const bool isPartOfCopy = m_id >= 0 && (keepId || own == info.globalId);
    edit.origins[own] = isPartOfCopy ? Origin::Given : m_origins[column];
  }
  const int64_t id = InsertRow(*m_table, &edit, keepId);
  // A row without an id takes over what the insert filled in, with the origin Filled, which the
  // loop above skips next time. A copy made from a stored row leaves that row as it is.
  if (m_id < 0) ShowStored(edit, true);
  return id;
}

void IRow::StoreAs(int64_t id) {
  RowEdit edit(m_layout->entry);
  for (int column = 0; column < m_layout->Count(); ++column) {
    const int own = m_layout->classFields[column];
    if (own < 0 || m_origins[column] != Origin::Given) continue;
    edit.cells[own] = m_values[column];
    edit.origins[own] = Origin::Given;
  }
  UpdateRow(*m_table, id, &edit);
  // A row without an id keeps its values and origins, so the same edit can be written to further
  // ids. A stored row instead shows the result and starts again with no edits.
  if (m_id < 0) return;
  ShowStored(edit, false);
  std::fill(m_origins.begin(), m_origins.end(), Origin::None);
}

void IRow::ShowStored(const RowEdit& edit, bool onlyFilled) {
  for (int column = 0; column < m_layout->Count(); ++column) {
    int own = m_layout->classFields[column];
    // If the edit ends up with another entry than the layout, its positions may differ: a field at
    // 4 here may be at 5 there. The name finds it again, and a field that is gone gives a negative
    // position and is skipped.
    if (own >= 0 && edit.entry != m_layout->entry) own = edit.entry->table->fields.Find(Info().fields[own].name);
    if (own < 0 || (onlyFilled && edit.origins[own] != Origin::Filled)) continue;
    m_values.Put(column, edit.cells[own]);
    m_origins[column] = edit.origins[own];
  }
}

void IRow::Store() {
  if (m_id >= 0) return StoreAs(m_id);
  if (!m_isNew) Fail(E_NO_SUCH_ROW, "A row that was found without its object id cannot be stored.");
  // If the insert throws, m_id stays negative and the row can be stored again. Once it succeeds,
  // the next Store is an update, and the cleared origins leave it nothing to write until a value
  // is put.
  m_id = InsertCopy(false);
  std::fill(m_origins.begin(), m_origins.end(), Origin::None);
}

void IRow::Delete() {
  if (m_id < 0) Fail(E_NO_SUCH_ROW, "The row is not stored.");
  if (!DeleteRow(*m_table, m_id)) FailMissingRow(Info(), m_id);
}

}  // namespace kelvo
