#include "geodatabase/store/row_duties.h"

#include "base/caller.h"
#include "geodatabase/schema/curve_columns.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/table_object.h"
#include "geometry/measure.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// The time is that of the operation, so one serves all its rows.
HRESULT StampRow(Table& table, const WritePlan& plan, int userField, int timeField, RowEdit* row) {
  if (userField >= 0 && !row->IsGiven(userField)) row->Fill(userField, Cell::OfText(CurrentCaller().user));
  if (timeField < 0 || row->IsGiven(timeField)) return S_OK;
  Moment moment = 0;
  RETURN_IF_FAILED(table.GetStore().History().GetMoment(&moment));
  const Tracking& tracking = plan.Info().tracking;
  if (!tracking.utc && tracking.reference) {
    Date local = 0;
    RETURN_IF_FAILED(tracking.reference->FromUtc(ToDate(moment), &local));
    moment = ToMoment(local);
  }
  row->Fill(timeField, Cell::OfDate(moment));
  return S_OK;
}

HRESULT RegisterExtension(Table& table, const WritePlan& plan, std::string_view stored) {
  StoredHeader header;
  RETURN_IF_FAILED(ReadStoredHeader(stored, &header));
  if (!header.needsExtension) return S_OK;
  return Guarded([&] {
    schema::RegisterShapeType(table.GetStore().Connection(), plan.entry->tableName,
                              plan.Info().fields[plan.Info().shape].name, header.typeName);
  });
}

HRESULT MeasureShape(Table& table, const WritePlan& plan, RowEdit* row) {
  const TableInfo& info = plan.Info();
  const Cell stored = row->cells[info.shape];
  Shape shape;
  if (!stored.IsNull()) {
    RETURN_IF_FAILED(RegisterExtension(table, plan, stored.View()));
    if (info.length >= 0 || info.area >= 0)
      RETURN_IF_FAILED(Guarded([&] { ReadStored(stored.View(), nullptr, &shape); }));
  }
  if (info.length >= 0) row->Fill(info.length, stored.IsNull() ? Cell() : Cell::OfReal(Length(shape)));
  if (info.area >= 0) row->Fill(info.area, stored.IsNull() ? Cell() : Cell::OfReal(Area(shape)));
  return S_OK;
}

// Empty unless the change has brought a shape.
HRESULT NewShapeBox(const TableInfo& info, const RowChange& change, Envelope* box) {
  if (info.shape < 0 || !change.after || change.after[info.shape].IsNull()) return S_OK;
  const std::string_view shape = change.after[info.shape].View();
  if (change.before && change.before[info.shape].View() == shape) return S_OK;
  return StoredEnvelope(shape, box);
}

}  // namespace

HRESULT CompleteRow(Table& table, const WritePlan& plan, RowEdit* row, const Cell* before) {
  if (!before) RETURN_IF_FAILED(StampRow(table, plan, plan.creator, plan.created, row));
  RETURN_IF_FAILED(StampRow(table, plan, plan.editor, plan.edited, row));
  const int shape = plan.Info().shape;
  if (shape >= 0 && (!before || row->IsGiven(shape))) RETURN_IF_FAILED(MeasureShape(table, plan, row));
  RETURN_IF_FAILED(RunRules(table, plan, before ? kOnUpdate : kOnInsert, row));
  return CheckValues(plan.Info(), *row, before);
}

HRESULT FollowChange(Table& table, const WritePlan& plan, const RowChange& change) {
  Envelope box;
  const bool inPlainTable = plan.source.changed.empty();
  // What a version draws is nobody else's business until it is posted.
  if (inPlainTable) RETURN_IF_FAILED(NewShapeBox(plan.Info(), change, &box));
  table.GetStore().Edits().NoteChange(plan.entry->id, inPlainTable ? !change.before - !change.after : 0, box);
  return plan.entry->controllers.empty() ? S_OK : Observe(table, change);
}

HRESULT MeasureAgain(Table& table, const WritePlan& plan, int64_t id, RowValues* row) {
  const TableInfo& info = plan.Info();
  if (info.shape < 0 || (info.length < 0 && info.area < 0)) return S_OK;
  RowEdit measured(plan.entry);
  measured.cells[info.shape] = (*row)[info.shape];
  RETURN_IF_FAILED(MeasureShape(table, plan, &measured));
  for (const int field : {info.length, info.area}) {
    if (field < 0) continue;
    const Cell &now = measured.cells[field], &stored = (*row)[field];
    if (now.kind == stored.kind && (now.IsNull() || now.r == stored.r)) continue;
    const String sql = Format("UPDATE %s SET %s = ? WHERE %s = ?", plan.source.target,
                              QuoteName(info.fields[field].name), plan.idColumn);
    CachedStatement statement;
    RETURN_IF_FAILED(table.GetStore().Prepare(sql, &statement));
    RETURN_IF_FAILED(BindCell(*statement, 1, now));
    RETURN_IF_FAILED(BindCell(*statement, 2, Cell::OfInt(id)));
    RETURN_IF_FAILED(statement->Run());
    row->Put(field, now);
  }
  return S_OK;
}

}  // namespace kelvo
