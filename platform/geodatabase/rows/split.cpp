#include <algorithm>
#include <cmath>

#include "com/error_info.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/row_object.h"
#include "geodatabase/store/write_plan.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"

namespace kelvo::schema {
namespace {

struct Piece {
  Shape shape;
  double share = 0;
};

double SizeOf(const Shape& shape) { return shape.type == GeometryType::Polygon ? Area(shape) : Length(shape); }

// The largest comes first, with all that the cutter leaves whole.
HRESULT CutIntoPieces(IRow* row, const Shape& cutter, std::vector<Piece>* pieces) {
  Shape shape;
  const HRESULT hasShape = row->GetShape(&shape);
  RETURN_IF_FAILED(hasShape);
  if (hasShape == S_FALSE) return Refuse(E_NO_CUT, "The row has no shape to split.");
  std::vector<Shape> left, right;
  Shape rest;
  RETURN_IF_FAILED(Cut(shape, cutter, &left, &right, &rest));

  left.insert(left.end(), right.begin(), right.end());
  for (Shape& piece : left) {
    const double size = SizeOf(piece);
    pieces->push_back({std::move(piece), size});
  }
  std::stable_sort(pieces->begin(), pieces->end(), [](const Piece& a, const Piece& b) { return a.share > b.share; });
  pieces->front().shape.AddPart(rest);
  pieces->front().share += SizeOf(rest);
  double total = 0;
  for (const Piece& piece : *pieces) total += piece.share;
  for (Piece& piece : *pieces) piece.share /= total;
  return S_OK;
}

// The first row takes what the others leave, so that whole numbers keep their sum.
HRESULT ShareOut(int field, const Variant& value, std::span<const Piece> pieces, std::span<const ComPtr<IRow>> rows) {
  double left = value.Number();
  for (size_t i = 1; i < rows.size(); ++i) {
    double part = value.Number() * pieces[i].share;
    if (value.IsInteger()) part = std::trunc(part + std::copysign(1e-9, part));
    left -= part;
    RETURN_IF_FAILED(rows[i]->PutRaw(field, part));
  }
  return rows[0]->PutRaw(field, left);
}

// From the first row to the others. Without a domain a value is copied.
HRESULT Distribute(const TableInfo& info, int field, int32_t subtype, std::span<const Piece> pieces,
                   std::span<const ComPtr<IRow>> rows) {
  Variant value;
  RETURN_IF_FAILED(rows[0]->GetValue(field, &value));
  const DomainPtr domain = field == info.subtypeField ? nullptr : info.DomainOf(field, subtype);
  const SplitPolicy policy = domain ? domain->split : SplitPolicy::Duplicate;
  if (policy == SplitPolicy::GeometryRatio && (value.IsInteger() || value.IsDouble())) {
    return ShareOut(field, value, pieces, rows);
  }
  if (policy == SplitPolicy::DefaultValue) {
    const Variant initial = info.DefaultOf(field, subtype);
    if (!initial.IsNothing() || info.fields[field].nullable) value = initial;
  }
  for (const ComPtr<IRow>& row : rows.subspan(1)) RETURN_IF_FAILED(row->PutRaw(field, value));
  return S_OK;
}

HRESULT FillRows(const TableInfo& info, std::span<const Piece> pieces, std::span<const ComPtr<IRow>> rows) {
  Variant subtype;
  if (info.subtypeField >= 0) RETURN_IF_FAILED(rows[0]->GetValue(info.subtypeField, &subtype));
  const auto code = static_cast<int32_t>(subtype.AsInteger().value_or(info.defaultSubtype));
  for (int field = 0; field < info.fields.Count(); ++field) {
    if (field != info.shape && !IsMaintained(info, field))
      RETURN_IF_FAILED(Distribute(info, field, code, pieces, rows));
  }
  for (size_t i = 0; i < rows.size(); ++i) RETURN_IF_FAILED(rows[i]->PutShape(pieces[i].shape));
  return S_OK;
}

// Nothing in the row counts as put afterwards, so storing it again writes no stale tracking values.
HRESULT Reload(ITable* table, Row& row) {
  ComPtr<ICursor> cursor;
  const Cell* stored = nullptr;
  RETURN_IF_FAILED(table->GetRows({row.Id()}, cursor.Out()));
  if (const HRESULT found = cursor->Step(&stored, nullptr); found != S_OK) return found;
  std::vector<Cell> cells;
  for (const Field& field : row.GetFields()) {
    const int column = cursor->Find(field.name);
    cells.push_back(column < 0 ? Cell() : stored[column]);
  }
  row.Fill(cells.data(), row.Id());
  return S_OK;
}

}  // namespace

HRESULT SplitRow(IRow* row, const Shape& cutter, std::vector<ComPtr<IRow>>* made) {
  if (!made) return E_POINTER;
  made->clear();
  ComPtr<ITable> table;
  RETURN_IF_FAILED(row->GetTable(table.Out()));
  AtomicChange change(Table::From(table)->GetStore());
  RETURN_IF_FAILED(change.Start());

  // The caller's row may lack fields or be projected; the stored one is split.
  std::vector<ComPtr<IRow>> rows(1);
  RETURN_IF_FAILED(table->GetRow(row->Id(), rows[0].Out()));
  std::vector<Piece> pieces;
  RETURN_IF_FAILED(CutIntoPieces(rows[0], cutter, &pieces));
  while (rows.size() < pieces.size()) RETURN_IF_FAILED(table->CreateRow(rows.emplace_back().Out()));
  RETURN_IF_FAILED(FillRows(*table->Info(), pieces, rows));
  for (const ComPtr<IRow>& piece : rows) RETURN_IF_FAILED(piece->Store());
  RETURN_IF_FAILED(Reload(table, *Row::From(row)));
  RETURN_IF_FAILED(change.Commit());
  made->assign(rows.begin() + 1, rows.end());
  return S_OK;
}

}  // namespace kelvo::schema
