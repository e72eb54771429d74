/*
 * Lays down the columns of the four error tables and turns findings into their rows. A finding is
 * first described from a row of the class in error, which also brings its shape into a form the
 * tables can hold. The type of that shape then decides which table is written, on insertion and on
 * renewal alike. Columns are addressed by position, so the order here, in the enum and in the
 * stored tables must agree.
 */
#include "geodatabase/validation/error_tables.h"

#include "base/enum_values.h"
#include "base/text.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/names.h"
#include "geodatabase/workspace.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "json/vocabulary.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

using namespace errorTables;

// By ErrorType.
constexpr struct {
  // Indexed by the number of the ErrorType, so an entry may not change places.
  std::string_view name, alias;
  GeometryType shapes;
} kTables[] = {
    {"GDB_ValidationObjectErrors", "Object errors", GeometryType::None},
    {"GDB_ValidationPointErrors", "Point errors", GeometryType::Point},
    {"GDB_ValidationLineErrors", "Line errors", GeometryType::Polyline},
    {"GDB_ValidationPolygonErrors", "Polygon errors", GeometryType::Polygon},
};
// This catches a missing entry, but not two that are swapped.
static_assert(std::size(kTables) == ValueCount<ErrorType>() && std::size(kErrorTypes) == ValueCount<ErrorType>());

// By Column.
constexpr struct {
  // The position of an entry is the field index with which rows are read and written. The shape
  // has to stay last, because the object table is made by leaving it off.
  std::string_view name;
  FieldType type;
} kColumns[] = {
    {"object_id", FieldType::OID},
    {"GlobalID", FieldType::GlobalID},
    {c_fnValidationErrorsErrorStatus, FieldType::Integer},
    {"FeatureClassID", FieldType::Integer},
    {kErrorMentions[2].objectId, FieldType::BigInteger},
    {kErrorFeature, FieldType::GUID},
    {"RuleID", FieldType::Integer},
    {"RuleType", FieldType::Integer},
    {c_fnValidationErrorsIsException, FieldType::Integer},
    {"Severity", FieldType::Integer},
    {"ErrorMessage", FieldType::String},
    {"LEVEL_ID", FieldType::String},
    {"shape", FieldType::Geometry},
};
static_assert(std::size(kColumns) == ValueCount<Column>());

// It has no place in Column, since its index is 12 in the object table, 13 in the others, and some
// files lack it. It is therefore looked up by name.
constexpr char kCreatorColumn[] = "FeatureCreator";
// Of a row that has no creator, and that only administrators see where rows are private.
constexpr char kNobody[] = "(nobody)";

// The object table has the 12 columns before kShape, the others 13.
int ColumnCount(ErrorType type) { return type == ErrorType::Object ? kShape : kShape + 1; }

// Whether it differed.
bool PutIfOther(IRow* row, Column column, const Variant& value) {
  // Compared as text, so the two variants need not be of one type.
  const Variant present = row->GetValue(column);
  if (present.AsText() == value.AsText()) return false;
  row->PutValue(column, value);
  return true;
}

// Where the table lacks the column, nothing is written and nothing counts as changed. Otherwise
// the old value has to be read before the write, as the answer compares the two. Null and empty
// text count as different, because null makes an error visible to everybody.
bool PutCreator(IRow* row, const Variant& creator) {
  const int field = row->GetFields().Find(kCreatorColumn);
  if (field < 0) return false;
  const Variant present = row->GetValue(field);
  // Null too, or a new row would be the caller's.
  row->PutRaw(field, creator);
  return present.IsNothing() != creator.IsNothing() || present.AsText() != creator.AsText();
}

// Those values that may change while an error stays the same.
bool PutWording(IRow* row, const Finding& finding) {
  // The calls are joined with |= and not with ||, which would skip the later ones once something
  // had changed.
  bool changed = PutIfOther(row, kSeverity, finding.severity);
  changed |= PutIfOther(row, kErrorMessage, finding.message);
  changed |= PutIfOther(row, kFeatureGlobalId, finding.globalId.empty() ? Variant::Null() : finding.globalId);
  changed |= PutCreator(row, finding.creator);
  // Such a finding belongs to the object table, which has no shape column to compare or fill.
  if (finding.shape.type == GeometryType::None) return changed;
  if (SameCoordinates(row->GetShape().value_or(Shape()), finding.shape)) return changed;
  row->PutShape(finding.shape);
  return true;
}

}  // namespace

std::string_view ErrorTableName(ErrorType type) { return kTables[static_cast<size_t>(type)].name; }

std::optional<ErrorType> ErrorTypeOfTable(std::string_view name) {
  // Only the table's own part of a qualified name counts, so that names with something before them
  // are known too.
  const String table = SplitTableName(name).table;
  for (const ErrorType type : kErrorTypes) {
    if (EqualNoCase(table, ErrorTableName(type))) return type;
  }
  return std::nullopt;
}

TableInfo ErrorTableDefinition(ErrorType type) {
  const auto& table = kTables[static_cast<size_t>(type)];
  TableInfo info{.name = String(table.name), .alias = String(table.alias)};
  for (const auto& column : std::span(kColumns).first(ColumnCount(type)))
    info.fields.Add({.name = String(column.name), .type = column.type});
  // The object table has no field at kShape yet; the creator will take that index.
  if (type != ErrorType::Object) info.fields[kShape].geometryType = table.shapes;
  info.fields.Add({.name = kCreatorColumn, .type = FieldType::String});
  info.tracking = {.enabled = true, .creator = kCreatorColumn};
  info.indexes.push_back({.fields = {kFeatureObjectId}});
  return info;
}

// An error without a creator is open to all, but one that holds "(nobody)" is not null and so
// stays hidden from ordinary users. Tables other than the error tables get only the plain
// ownership condition, so their rows without a creator do not become public.
String RowsOfUser(const TableInfo& table, std::string_view user) {
  const String own = OwnedBy(table.tracking.creator, user, true);
  return table.tracking.creator == kCreatorColumn && ErrorTypeOfTable(table.name)
             ? Format("(%s OR %s IS NULL)", own, kCreatorColumn)
             : own;
}

namespace errorTables {

std::string_view NameOf(Column column) { return kColumns[column].name; }

// Each column must be at its exact index, not merely present, since the rest of the code reads by
// index. Further fields behind them do no harm, and the creator is not asked for.
bool HasColumns(const TableInfo& info, ErrorType type) {
  for (int column = 0; column < ColumnCount(type); ++column) {
    if (info.fields.Find(kColumns[column].name) != column) return false;
  }
  return true;
}

// Whatever is not named here, envelopes included, falls to the object table. Fit therefore turns
// an envelope into a polygon before it asks.
ErrorType ErrorTypeOf(GeometryType shapes) {
  if (shapes == GeometryType::Point || shapes == GeometryType::Multipoint) return ErrorType::Point;
  if (shapes == GeometryType::Polygon || shapes == GeometryType::MultiPatch) return ErrorType::Polygon;
  return shapes == GeometryType::Polyline ? ErrorType::Line : ErrorType::Object;
}

ErrorTables::ErrorTables(IWorkspace* workspace) {
  for (const ErrorType type : kErrorTypes)
    m_tables[static_cast<size_t>(type)] = workspace->OpenTable(ErrorTableName(type));
  // One reference serves all four tables, so a shape can be fitted before its table is chosen.
  m_reference = (*this)[ErrorType::Point]->GetSpatialReference();
}

// Reduces the kind first, then drops the extra dimensions and projects last. A multipoint keeps
// only its first point. Projection can leave nothing, so emptiness is tested again at the end; the
// error then goes to the object table instead of being lost.
Shape ErrorTables::Fit(Shape shape) const {
  if (shape.IsEmpty()) return {};
  if (shape.type == GeometryType::Envelope) shape = PolygonShape(shape.Bounds());
  if (shape.type == GeometryType::Multipoint) shape = PointShape(shape.VertexAt(0), shape.reference);
  if (shape.type == GeometryType::MultiPatch) shape = Footprint(shape);
  shape.SetDimensions(false, false);
  Project(&shape, m_reference);
  return shape.IsEmpty() || ErrorTypeOf(shape.type) == ErrorType::Object ? Shape() : shape;
}

// The cells must be in the order of the class's fields, as the indexes of `info` are used on them.
// Rule, severity and message are left for the caller to set.
void ErrorTables::Describe(const TableInfo& info, const PublishedClass& published, ISpatialReference* reference,
                           const Cell* row, Finding* finding) const {
  finding->classId = info.id;
  finding->objectId = row[info.objectId].i;
  // An empty text stands for a hidden or absent id and is stored as null.
  finding->globalId = info.globalId >= 0 && published.showsGlobalId ? row[info.globalId].View() : "";
  // There are three outcomes: the name, kNobody for a row whose creator is null, and the finding's
  // own null where the class tracks no creator or does not show it.
  if (const int creator = info.fields.Find(info.tracking.creator); creator >= 0 && published.showsCreator)
    finding->creator = row[creator].IsNull() ? String(kNobody) : String(row[creator].View());
  Shape shape;
  const bool hasShape = info.shape >= 0 && published.showsShape && !row[info.shape].IsNull();
  // A malformed shape has no place, and must not hide what else is wrong with its row.
  if (hasShape && !TryReadStored(row[info.shape].View(), reference, &shape)) shape = {};
  finding->shape = Fit(std::move(shape));
}

// Status, class, row, rule and the exception mark are written here only. What may change later
// goes through PutWording, which Renew shares.
ComPtr<IRow> ErrorTables::Insert(const Finding& finding) const {
  ComPtr<IRow> row = (*this)[ErrorTypeOf(finding.shape.type)]->CreateRow();
  const std::pair<Column, Variant> values[] = {
      {kErrorStatus, ValidationErrorStatus::Open},
      {kFeatureClassId, finding.classId},
      {kFeatureObjectId, finding.objectId ? Variant(*finding.objectId) : Variant::Null()},
      {kRuleId, finding.ruleId},
      {kRuleType, static_cast<int32_t>(finding.ruleKind)},
      {kIsException, 0}};
  for (const auto& [column, value] : values) row->PutValue(column, value);
  PutWording(row, finding);
  row->Store();
  return row;
}

// The id counts only within the table that the finding's shape leads to. An error whose row now
// has another kind of shape cannot be renewed under its old id. Status and exception mark are not
// touched.
void ErrorTables::Renew(int64_t errorId, const Finding& finding) const {
  const ComPtr<IRow> row = (*this)[ErrorTypeOf(finding.shape.type)]->GetRow(errorId);
  if (PutWording(row, finding)) row->Store();
}

}  // namespace errorTables
}  // namespace kelvo
