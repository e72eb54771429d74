/*
 * Does what has to accompany the writing of a row. CompleteRow runs before the write and fills
 * stamps, measures and calculated values into the edit, then checks it. FollowChange runs
 * afterwards and reports the count and the extents to the class's edits and, where the class has
 * controllers, the change to the observers. MendRow repairs a row that is already in the table
 * with updates of its own, using the same measuring as CompleteRow.
 */
#include "geodatabase/store/row_duties.h"

#include "base/caller.h"
#include "geodatabase/schema/shape_columns.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/measure.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// The time is that of the operation, so one serves all its rows.
void StampRow(ITable& table, const WritePlan& plan, int userField, int timeField, RowEdit* row) {
  // A given user or time is kept, so a copy or merge can carry its old stamps along. A negative
  // position means that the class does not track this.
  if (userField >= 0 && !row->IsGiven(userField)) row->Fill(userField, Cell::OfText(CurrentCaller().user));
  if (timeField < 0 || row->IsGiven(timeField)) return;
  Moment moment = table.GetStore().History().GetMoment();
  const Tracking& tracking = plan.Info().tracking;
  // The moment is in UTC and is turned into local time only if the class does not keep UTC and
  // names a time reference.
  if (!tracking.utc && tracking.reference) {
    Date local = 0;
    ThrowIfFailed(tracking.reference->FromUtc(ToDate(moment), &local));
    moment = ToMoment(local);
  }
  row->Fill(timeField, Cell::OfDate(moment));
}

void MeasureShape(ITable& table, const WritePlan& plan, RowEdit* row) {
  const TableInfo& info = plan.Info();
  const Cell stored = row->cells[info.shape];
  Shape shape;
  if (!stored.IsNull()) {
    // Just the header is needed to admit the shape to its column. The coordinates are read
    // afterwards, and only if the class has a measure to fill.
    schema::AdmitShape(table.GetStore().Connection(), plan.entry->tableName, info.fields[info.shape].name,
                       plan.entry->geometryType, ReadStoredHeader(stored.View()));
    if (info.length >= 0 || info.area >= 0) ReadStored(stored.View(), nullptr, &shape);
  }
  if (info.length >= 0) row->Fill(info.length, stored.IsNull() ? Cell() : Cell::OfReal(Length(shape)));
  if (info.area >= 0) row->Fill(info.area, stored.IsNull() ? Cell() : Cell::OfReal(Area(shape)));
}

// The shape that `cells` have and `others` have not; may be empty.
std::string_view ShapeOnlyOf(const Cell* cells, const Cell* others, const TableInfo& info) {
  if (info.shape < 0 || !cells || cells[info.shape].IsNull()) return {};
  const std::string_view shape = cells[info.shape].View();
  // An insert yields the new shape, a delete the old one, and an edit of other fields none, since
  // equal bytes count as no change.
  return others && others[info.shape].View() == shape ? std::string_view() : shape;
}

}  // namespace

void CompleteRow(ITable& table, const WritePlan& plan, RowEdit* row, const Cell* before) {
  // The order matters: measures come before the rules, which may use them, and the checks come
  // last, so that they also judge what the rules have calculated.
  if (!before) StampRow(table, plan, plan.creator, plan.created, row);
  StampRow(table, plan, plan.editor, plan.edited, row);
  const int shape = plan.Info().shape;
  if (shape >= 0 && (!before || row->IsGiven(shape))) MeasureShape(table, plan, row);
  RunRules(table, plan, before ? kOnUpdate : kOnInsert, row);
  CheckValues(plan.Info(), *row, before);
}

void FollowChange(ITable& table, const WritePlan& plan, const RowChange& change) {
  ClassEdits& edits = table.GetStore().Edits();
  if (plan.source.changed.empty()) {
    const std::string_view drawn = ShapeOnlyOf(change.after, change.before, plan.Info());
    const std::string_view gone = ShapeOnlyOf(change.before, change.after, plan.Info());
    // The difference is 1 for an insert (1 - 0), -1 for a delete (0 - 1) and 0 for an update. The
    // old shape is read by the function that may fail quietly, so malformed bytes give an empty
    // extent and do not stop the row from being replaced or deleted.
    edits.NoteChange(plan.entry->id, !change.before - !change.after, drawn.empty() ? Envelope() : StoredEnvelope(drawn),
                     TryStoredEnvelope(gone).value_or(Envelope()));
  } else {
    // What a version draws is nobody else's business until it is posted.
    edits.NoteChange(plan.entry->id, 0, {});
  }
  if (!plan.entry->controllers.empty()) Observe(table, change);
}

void MendRow(ITable& table, const WritePlan& plan, int64_t id, const Cell* before, RowValues* row) {
  const TableInfo& info = plan.Info();
  // Writes one field to the table and to `row`, so that both stay alike. A field that is in order
  // costs no statement.
  const auto put = [&](int field, const Cell& now) {
    const String sql = Format("UPDATE %s SET %s = ? WHERE %s = ?", plan.source.target,
                              QuoteName(info.fields[field].name), plan.idColumn);
    CachedStatement statement = table.GetStore().Prepare(sql);
    BindCell(*statement, 1, now);
    BindCell(*statement, 2, Cell::OfInt(id));
    statement->Run();
    row->Put(field, now);
  };
  for (int field = 0; field < info.fields.Count(); ++field) {
    const Cell& stored = (*row)[field];
    const bool isMeasure = field == info.length || field == info.area;
    // Measures are not brought back from `before`, because they belong to the old shape and are
    // worked out again below.
    if (before && stored.IsNull() && !before[field].IsNull() && !isMeasure && info.IsFilled(field))
      put(field, before[field]);
    if (info.fields[field].type != FieldType::GUID || stored.kind != Cell::Text) continue;
    // Spaces around the key are dropped and it is rewritten in the form of GuidText, so that equal
    // keys are equal texts. A text that is no GUID stays as it is.
    const std::optional<Guid> key = GuidOf(Trim(stored.View()));
    const String text = key ? GuidText(*key) : "";
    if (key && text != stored.View()) put(field, Cell::OfText(text));
  }
  if (info.shape < 0 || (info.length < 0 && info.area < 0)) return;
  // A scratch edit that holds nothing but the shape lets MeasureShape do the work without touching
  // other fields.
  RowEdit measured(plan.entry);
  measured.cells[info.shape] = (*row)[info.shape];
  MeasureShape(table, plan, &measured);
  for (const int field : {info.length, info.area}) {
    if (field < 0) continue;
    const Cell &now = measured.cells[field], &stored = (*row)[field];
    // The kinds are compared first, so an integer 12 is replaced by the real 12.0. Two nulls are
    // of one kind and cause no write.
    if (now.kind != stored.kind || (!now.IsNull() && now.r != stored.r)) put(field, now);
  }
}

}  // namespace kelvo
