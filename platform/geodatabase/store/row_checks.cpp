/*
 * Judges a row on its way into a table and turns shapes into the bytes that a class stores.
 * Refusals go through FailRow, which labels them as faults of the edit, and IsFaultOfRow tells
 * them by their code from failures of the database. RunRules evaluates the rules one after another
 * on the same row, so a later rule sees what an earlier calculation put there. CheckValues
 * compares with the stored row, if there is one, to judge just what the edit changes.
 */
#include "geodatabase/store/row_checks.h"

#include <algorithm>

#include "base/caller.h"
#include "com/error_info.h"
#include "geodatabase/rule_zone.h"
#include "geodatabase/schema/contingent_values.h"
#include "geodatabase/schema/shape_columns.h"
#include "geodatabase/store/criteria.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

// A class without a subtype field, a null code and a code that is no integer all give the default
// subtype.
int32_t SubtypeOf(const TableInfo& info, const Cell* cells) {
  const bool hasCode = info.subtypeField >= 0 && cells[info.subtypeField].kind == Cell::Int;
  return hasCode ? static_cast<int32_t>(cells[info.subtypeField].i) : info.defaultSubtype;
}

// A value that the editor did not bring is not quoted: its field may be hidden.
void CheckDomain(const Field& field, const Domain& domain, const Cell& cell, bool isGiven) {
  const Variant value = CellToVariant(cell, field.type);
  if (Allows(domain, value)) return;
  const String quoted = isGiven ? Format("'%.80s' ", value.AsText()) : "";
  FailRow(E_FIELD_VALUE,
          Format("The value %sof the field '%s' lies outside the domain '%s'.", quoted, field.name, domain.name));
}

bool Changes(const RowEdit& row, int field, const Cell* before) {
  // In a new row every field counts as changed. In a stored one, 5 put over 5 is no change, 6 over
  // 5 is one, and a field without an origin is unchanged whatever its cell holds.
  return !before || (row.origins[field] != RowEdit::Origin::None && CompareCells(row.cells[field], before[field]) != 0);
}

// An update that changes nothing in the group passes, so rows with a retired combination stay editable.
void CheckGroup(const TableInfo& info, const FieldGroup& group, int32_t subtype, bool newSubtype, const RowEdit& row,
                const Cell* before) {
  const auto changes = [&](int field) { return Changes(row, field, before); };
  // A new subtype brings the group up for judgement even if none of its fields changed, because
  // the allowed combinations depend on the subtype.
  if (!group.restrictive || (!newSubtype && std::ranges::none_of(group.fields, changes))) return;
  std::vector<Variant> values(group.fields.size());
  for (size_t i = 0; i < values.size(); ++i) {
    values[i] = CellToVariant(row.cells[group.fields[i]], info.fields[group.fields[i]].type);
  }
  if (schema::AllowsCombination(info, group, subtype, values)) return;
  FailRow(E_FIELD_VALUE, Format("The values of the field group '%s' may not be combined.", group.name));
}

void Calculate(const WritePlan::Rule& rule, const Cell& result, RowEdit* row) {
  const Field& field = row->entry->table->fields[rule.rule->field];
  String memory;
  // Converts in two steps: the result is first read as the type of the expression, then fitted to
  // the type of the field. If either step fails, the row is refused and the field keeps its value.
  const std::optional<Variant> value = TryCellToVariant(result, rule.expression->Type());
  const std::optional<Cell> cell = value ? VariantToCell(*value, field.type, &memory) : std::nullopt;
  if (!cell) {
    FailRow(E_FIELD_VALUE,
            Format("The result of the rule '%s' does not fit the field '%s'.", rule.rule->name, field.name));
  }
  row->Fill(rule.rule->field, *cell);
}

// A point may go into a column of multipoints, a box into one of polygons.
bool FitType(GeometryType wanted, Shape* shape) {
  // The box has to become a polygon before the types are compared, or a polygon column would
  // refuse it. A point changes just for a multipoint column; where any type is wanted it stays a
  // point.
  if (shape->type == GeometryType::Envelope) *shape = PolygonShape(shape->Bounds());
  if (shape->type == GeometryType::Point && wanted == GeometryType::Multipoint) shape->type = wanted;
  return shape->type == wanted || wanted == GeometryType::Any;
}

}  // namespace

void FailRow(HRESULT code, std::string_view text) {
  ErrorInfo info;
  info.description = text;
  info.iid = kEditErrorId;
  // The text and label must be set before Fail, which gets nothing but the code.
  SetErrorInfo(std::move(info));
  Fail(code);
}

void FailTaken(std::string_view text) {
  // FailRow builds the labelled error, which is caught and thrown again as ValueIsTaken. A caller
  // can so catch a taken value apart, while one that catches HResultError still gets it.
  try {
    FailRow(E_FIELD_VALUE, text);
  } catch (HResultError& refusal) {
    throw ValueIsTaken(std::move(refusal));
  }
}

bool IsFaultOfRow(HRESULT failure) {
  // These codes concern the database or the run and not the row. A code that is not listed counts
  // against the row, so a new failure of this kind has to be added here.
  return failure != E_DATABASE && failure != E_DATA_LOCKED && failure != E_OUTOFMEMORY && failure != E_ABORT &&
         failure != E_LOCK_CONFLICT;
}

void FailStoredShape(std::string_view className, int64_t id) {
  Fail(E_INVALID_GEOMETRY, Format("The shape of row %d of %s is malformed.", id, className));
}

void CheckLength(const Field& field, const Cell& cell) {
  // A length of 0 or less sets no limit, and that is tested before `most` is used, as a negative
  // length would turn into a huge number. Bytes are compared before characters, since a text has
  // no more characters than bytes: 5 bytes pass a length of 5 without counting, and 7 bytes are
  // counted and pass if they make 5 characters.
  const auto most = static_cast<size_t>(field.length);
  if (field.type != FieldType::String || field.length <= 0 || cell.size <= most || CountChars(cell.View()) <= most) {
    return;
  }
  FailRow(E_TEXT_TOO_LONG, Format("The field '%s' takes at most %d characters.", field.name, field.length));
}

void CheckValues(const TableInfo& info, const RowEdit& row, const Cell* before) {
  const int32_t subtype = SubtypeOf(info, row.cells.data());
  // A new row counts as having a new subtype, so its code is looked up too. A stored row whose
  // subtype has been retired can still be edited while it keeps the code.
  const bool newSubtype = !before || subtype != SubtypeOf(info, before);
  if (newSubtype && !info.subtypes.empty() && !info.FindSubtype(subtype)) {
    FailRow(E_FIELD_VALUE,
            Format("The value '%d' of the field '%s' is no subtype.", subtype, info.fields[info.subtypeField].name));
  }
  for (int position = 0; position < info.fields.Count(); ++position) {
    const Field& field = info.fields[position];
    const Cell& cell = row.cells[position];
    const bool changes = Changes(row, position, before);
    if (cell.IsNull()) {
      // SQLite gives the id, and of a foreign table it may know a default that the catalogue does not.
      const bool comesLater = !before && (position == info.objectId || (!info.registered && !row.IsGiven(position)));
      // A null passes if the field allows it, if the stored row already had it, or if the database
      // supplies the value during the insert. In each case the checks below are skipped, so they
      // see no nulls.
      if (field.nullable || !changes || comesLater) continue;
      FailRow(E_FIELD_VALUE, Format("The field '%s' needs a value.", field.name));
    }
    if (changes) CheckLength(field, cell);
    const DomainPtr domain = info.DomainOf(position, subtype);
    // An unchanged value is judged again if the new subtype gives its field another domain. If a 3
    // stays while the subtype goes from 1 to 2, it is checked unless both share the domain. For a
    // new row `changes` is true, so the right side is not reached with a null `before`.
    if (domain && (changes || (newSubtype && domain != info.DomainOf(position, SubtypeOf(info, before))))) {
      CheckDomain(field, *domain, cell, row.IsGiven(position));
    }
  }
  for (const FieldGroup& group : info.fieldGroups) CheckGroup(info, group, subtype, newSubtype, row, before);
}

RuleEnvironment::RuleEnvironment(ITable& table) : m_table(table) {
  // User and moment are read once here, so all rules that use this environment see the same ones.
  user = CurrentCaller().user;
  // The class or its field may have been renamed since.
  readClass = [this](std::span<const Cell> arguments) {
    try {
      return ReadClass(arguments);
    } catch (const HResultError& failure) {
      // Failures of the database pass on unchanged, since they must end the whole edit. Others
      // become a refusal of the row with the name of the rule, for which Evaluate must have set
      // m_rule.
      if (!IsFaultOfRow(failure.code)) throw;
      FailRow(failure.code,
              Format("The rule '%s' cannot read '%s': %s", m_rule->name, arguments[0].View(), failure.text));
    }
  };
  m_utc = table.GetStore().History().GetMoment();
}

Cell RuleEnvironment::Evaluate(const WritePlan::Rule& rule, const Cell* row) {
  // Set before each rule, so that every one starts from the same moment whatever the last one left
  // in `now`.
  now = m_utc;
  m_rule = rule.rule;
  return RuleZoneScope::InZone(rule.expression, &m_table, rule.target)->Evaluate(row, *this);
}

// CLASS_VALUE(class, field, key field, key) and CLASS_COUNT(class, key field, key).
Cell RuleEnvironment::ReadClass(std::span<const Cell> arguments) {
  const ComPtr<ITable> table = m_table.Owner().OpenTable(arguments[0].View());
  // The key field and the key are the last two arguments of both functions, so counting from the
  // end serves both: positions 1 and 2 of three, positions 2 and 3 of four.
  QueryFilter filter = WithKey(arguments[arguments.size() - 2].View(), arguments.back());
  if (arguments.size() == 3) return Cell::OfInt(table->Count(filter));
  filter.subFields = QuoteName(arguments[1].View());
  // One column and one row are asked for, so the value is cell 0. Without a match the result is
  // null.
  filter.count = 1;
  m_cursor = table->Search(filter, false);
  const Cell* row = m_cursor->Next();
  return row ? row[0] : Cell();
}

bool AppliesTo(const AttributeRule& rule, const TableInfo& info, const Cell* row) {
  // A negative subtype in the rule stands for all rows.
  return rule.subtype < 0 || rule.subtype == SubtypeOf(info, row);
}

void RunRules(ITable& table, const WritePlan& plan, int32_t event, RowEdit* row) {
  // A failure kept in the plan is raised when a row is written, before any rule runs and even if
  // the list of rules is empty.
  if (plan.ruleFailure) std::rethrow_exception(plan.ruleFailure);
  if (plan.rules.empty()) return;
  RuleEnvironment environment(table);
  for (const WritePlan::Rule& step : plan.rules) {
    const AttributeRule& rule = *step.rule;
    // A row marked to recalculate runs its calculations whatever the event, but a constraint still
    // needs its own event. The subtype is tested on the row as it is now, after the calculations
    // before it.
    const bool isDue = (rule.events & event) || (row->recalculates && rule.kind == RuleKind::Calculation);
    if (!isDue || !AppliesTo(rule, plan.Info(), row->cells.data())) continue;
    const Cell result = environment.Evaluate(step, row->cells.data());
    if (rule.kind == RuleKind::Calculation) {
      Calculate(step, result, row);
    } else if (IsFalse(result)) {
      FailRow(E_FIELD_VALUE, rule.message.empty() ? Format("The rule '%s' refuses the row.", rule.name) : rule.message);
    }
  }
}

std::optional<String> EncodeShape(const DatasetEntry& entry, Shape shape) {
  const Field& field = entry.table->fields[entry.table->shape];
  // Nothing means that null is stored. An empty shape counts as null where the field allows that;
  // elsewhere it goes on and is written as an empty shape.
  if (shape.type == GeometryType::None || (shape.IsEmpty() && field.nullable)) return std::nullopt;
  if (!FitType(field.geometryType, &shape)) {
    FailRow(E_INVALID_GEOMETRY, Format("%s takes no shape of this type.", entry.name));
  }
  // Noted before projecting, to tell a shape that was empty from the start from one that lost its
  // place in the class's reference. Only the second is refused.
  const bool wasEmpty = shape.IsEmpty();
  Project(&shape, entry.reference);
  if (shape.IsEmpty() && !wasEmpty) {
    FailRow(E_INVALID_GEOMETRY, Format("The shape has no place in the spatial reference of %s.", entry.name));
  }
  // Other programs must be able to read it afterwards.
  shape.SetDimensions(entry.optionalZ ? shape.hasZ : field.hasZ, entry.optionalM ? shape.hasM : field.hasM, 0);
  // Where the class takes no curves, arcs become short straight lines, with half the xy tolerance
  // as the limit: 0.0005 for a tolerance of 0.001. This has to follow Project, because the
  // tolerance is that of the class's reference.
  if (shape.HasArcs() && !schema::TakesCurves(entry)) Densify(&shape, 0, TolerancesOf(entry.reference).xy / 2);
  // Holds for names such as MULTIPOLYGON and GEOMETRYCOLLECTION, in any case of letters. A single
  // point is then stored as a multipoint, and a multipoint is written in the multi form whatever
  // the class is called.
  const bool takesSeveral =
      StartsWithNoCase(entry.geometryType, "MULTI") || EndsWithNoCase(entry.geometryType, "COLLECTION");
  if (takesSeveral && shape.type == GeometryType::Point) shape.type = GeometryType::Multipoint;
  const bool several = takesSeveral || shape.type == GeometryType::Multipoint;
  String bytes;
  WriteStored(shape, entry.srsId, &bytes, several ? StoredForm::multi : StoredForm::single);
  return bytes;
}

}  // namespace kelvo
