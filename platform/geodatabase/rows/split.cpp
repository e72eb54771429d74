/*
 * Splits a stored row in two or more along a cutter. CutIntoPieces orders the pieces by size,
 * FillRows shares out the values by the split policies of their domains, and IRow::Split stores it
 * all within one AtomicChange. Pieces and rows run in parallel: index 0 is the largest piece and
 * the original row, the others are new rows.
 */
#include <algorithm>
#include <cmath>

#include "geodatabase/cursor.h"
#include "geodatabase/store/store.h"
#include "geodatabase/store/write_plan.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"

namespace kelvo {
namespace {

struct Piece {
  Shape shape;
  // Holds the area or length at first, and after CutIntoPieces the fraction of the whole.
  double share = 0;
};

double SizeOf(const Shape& shape) { return shape.type == GeometryType::Polygon ? Area(shape) : Length(shape); }

// The largest comes first, with all that the cutter leaves whole.
std::vector<Piece> CutIntoPieces(IRow* row, const Shape& cutter) {
  const std::optional<Shape> shape = row->GetShape();
  if (!shape) Fail(E_NO_CUT, "The row has no shape to split.");
  Shape rest;
  auto cut = Cut(*shape, cutter, &rest);
  if (!cut) Fail(E_NO_CUT, "The cutter does not divide the geometry.");

  std::vector<Piece> pieces;
  for (std::vector<Shape>* side : {&cut->left, &cut->right}) {
    for (Shape& piece : *side) {
      // Measured before the shape is moved away.
      const double size = SizeOf(piece);
      pieces.push_back({std::move(piece), size});
    }
  }
  // Stable, so that pieces of equal size keep their order, left before right.
  std::stable_sort(pieces.begin(), pieces.end(), [](const Piece& a, const Piece& b) { return a.share > b.share; });
  pieces.front().shape.AddPart(rest);
  // What the cutter left whole counts towards the largest piece and the total, so the shares add
  // up to 1.
  pieces.front().share += SizeOf(rest);
  double total = 0;
  for (const Piece& piece : pieces) total += piece.share;
  for (Piece& piece : pieces) piece.share /= total;
  return pieces;
}

// The first row takes what the others leave, so that whole numbers keep their sum.
void ShareOut(int field, const Variant& value, std::span<const Piece> pieces, std::span<const ComPtr<IRow>> rows) {
  double left = value.Number();
  for (size_t i = 1; i < rows.size(); ++i) {
    double part = value.Number() * pieces[i].share;
    // A whole 10 with shares 0.45, 0.35 and 0.2 gives the others 3 and 2, and the first row keeps
    // 5. The nudge away from zero lets a product that falls just short of 3 still count as 3, for
    // negative values too.
    if (value.IsInteger()) part = std::trunc(part + std::copysign(1e-9, part));
    left -= part;
    rows[i]->PutRaw(field, part);
  }
  rows[0]->PutRaw(field, left);
}

// From the first row to the others. Without a domain a value is copied.
void Distribute(const TableInfo& info, int field, int32_t subtype, std::span<const Piece> pieces,
                std::span<const ComPtr<IRow>> rows) {
  Variant value = rows[0]->GetValue(field);
  const DomainPtr domain = field == info.subtypeField ? nullptr : info.DomainOf(field, subtype);
  const SplitPolicy policy = domain ? domain->split : SplitPolicy::Duplicate;
  // A null or a text has no ratio and is copied further down.
  if (policy == SplitPolicy::GeometryRatio && (value.IsInteger() || value.IsDouble())) {
    return ShareOut(field, value, pieces, rows);
  }
  if (policy == SplitPolicy::DefaultValue) {
    const Variant initial = info.DefaultOf(field, subtype);
    // A missing default is taken only where the field may be null; otherwise the old value is
    // copied. The first row keeps its value either way.
    if (!initial.IsNothing() || info.fields[field].nullable) value = initial;
  }
  for (const ComPtr<IRow>& row : rows.subspan(1)) row->PutRaw(field, value);
}

void FillRows(const TableInfo& info, std::span<const Piece> pieces, std::span<const ComPtr<IRow>> rows) {
  const Variant subtype = info.subtypeField >= 0 ? rows[0]->GetValue(info.subtypeField) : Variant();
  // The original row's subtype chooses the domains and defaults for all pieces. The subtype itself
  // is copied without a domain, so the new rows get the same one.
  const auto code = static_cast<int32_t>(subtype.AsInteger().value_or(info.defaultSubtype));
  for (int field = 0; field < info.fields.Count(); ++field) {
    // Shapes are put below, piece by piece, and maintained fields are not handed from row to row.
    if (field != info.shape && !info.IsMaintained(field)) Distribute(info, field, code, pieces, rows);
  }
  for (size_t i = 0; i < rows.size(); ++i) rows[i]->PutShape(pieces[i].shape);
}

// Nothing in the row counts as put afterwards, so storing it again writes no stale tracking values.
void Reload(ITable* table, IRow& row) {
  const ComPtr<ICursor> cursor = table->GetRows({row.Id()});
  const Cell* stored = cursor->Next();
  if (!stored) return;
  std::vector<Cell> cells;
  for (const Field& field : row.GetFields()) {
    const int column = cursor->Find(field.name);
    // A field that the search does not return becomes an empty cell, which keeps the cells in step
    // with the row's fields.
    cells.push_back(column < 0 ? Cell() : stored[column]);
  }
  row.Fill(cells.data(), row.Id());
}

}  // namespace

std::vector<ComPtr<IRow>> IRow::Split(const Shape& cutter) {
  AtomicChange change(m_table->GetStore());
  change.Start();

  // The caller's row may lack fields or be projected; the stored one is split.
  std::vector<ComPtr<IRow>> rows = {m_table->GetRow(m_id)};
  // Fails before any new row is created if there is no shape or the cutter misses it.
  const std::vector<Piece> pieces = CutIntoPieces(rows[0], cutter);
  while (rows.size() < pieces.size()) rows.push_back(m_table->CreateRow());
  FillRows(*m_table->Info(), pieces, rows);
  for (const ComPtr<IRow>& piece : rows) piece->Store();
  // Comes after the stores, so that the caller's row shows the smaller shape and the values left
  // to it.
  Reload(m_table, *this);
  change.Commit();
  // Only the new rows are returned; the caller already holds the first.
  rows.erase(rows.begin());
  return rows;
}

}  // namespace kelvo
