/*
 * Describes the classes that hold dirty areas and errors, and writes rows into the former. The
 * three ways of marking end in one: a changed row gives the union of its old and new envelopes, a
 * whole controller the union of its members' extents, and the box that results is stored as one
 * row. No state is kept between calls; the target class is looked up by its role each time.
 */
#include "networks/findings.h"

#include "geometry/stored.h"
#include "networks/controller_object.h"

namespace kelvo {
namespace {

Fields ErrorFields() {
  using namespace errorColumns;
  const auto column = [](std::string_view name, FieldType type) { return Field{.name = String(name), .type = type}; };
  return {column(kRuleId, FieldType::Integer),
          column(kRuleKind, FieldType::Integer),
          column(kOriginClassId, FieldType::Integer),
          column(kOriginId, FieldType::BigInteger),
          column(kDestinationClassId, FieldType::Integer),
          column(kDestinationId, FieldType::BigInteger),
          {.name = String(kIsException), .type = FieldType::Integer, .defaultValue = 0}};
}

// Cells of different kinds differ, even when their numbers agree; two nulls are equal. Text and
// blobs are compared by content.
bool SameCell(const Cell& a, const Cell& b) {
  if (a.kind != b.kind || a.IsNull()) return a.kind == b.kind;
  if (a.kind == Cell::Text || a.kind == Cell::Blob) return a.View() == b.View();
  return a.kind == Cell::Real ? a.r == b.r : a.i == b.i;
}

}  // namespace

SystemClass FindingsClass(ClassRole role) {
  switch (role) {
    case ClassRole::PointErrors:
      return {role, "_point_errors", GeometryType::Point, ErrorFields()};
    case ClassRole::LineErrors:
      return {role, "_line_errors", GeometryType::Polyline, ErrorFields()};
    case ClassRole::PolygonErrors:
      return {role, "_polygon_errors", GeometryType::Polygon, ErrorFields()};
    default:
      assert(role == ClassRole::DirtyAreas);
      return {role, "_dirty_areas", GeometryType::Polygon};
  }
}

void MarkDirty(IWorkspace* workspace, const Control& control, Envelope box) {
  const ComPtr<ITable> areas = OpenClassOf(workspace, control, ClassRole::DirtyAreas);
  if (!areas || box.IsEmpty()) return;
  box.reference = areas->GetSpatialReference();
  const double tolerance = box.reference->Tolerance().xy;
  box.Expand(tolerance, tolerance, false);
  const ComPtr<IRow> row = areas->CreateRow();
  row->PutShape(PolygonShape(box));
  row->Store();
}

void MarkDirty(IWorkspace* workspace, const Control& control, const RowChange& change) {
  // Negative for a table without shapes; `both` then stays empty and nothing is written.
  const int shape = change.table->Info()->shape;
  Envelope both;
  for (const Cell* cells : {change.before, change.after}) {
    if (!cells || shape < 0 || cells[shape].IsNull()) continue;
    // A malformed shape has no place, and must not keep its row from being mended or deleted.
    if (const auto box = TryStoredEnvelope(cells[shape].View())) both.Union(*box);
  }
  MarkDirty(workspace, control, both);
}

void MarkAllDirty(IWorkspace* workspace, const Control& control) {
  Envelope all;
  for (const ControllerClass& member : control.classes) {
    // Dirty areas themselves do not count. Two members at opposite corners give one box, which
    // also covers the ground between them.
    if (member.role != ClassRole::PlainMember && !IsErrorRole(member.role)) continue;
    all.Union(workspace->OpenTable(member.classId)->GetExtent());
  }
  MarkDirty(workspace, control, all);
}

// An insert has no `before` and a delete no `after`, so both count as changes even for field -1;
// an update with -1 does not.
bool Changes(const RowChange& change, int field) {
  return !change.before || !change.after || (field >= 0 && !SameCell(change.before[field], change.after[field]));
}

}  // namespace kelvo
