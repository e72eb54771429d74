/*
 * Turns the stored rows of one dataset into the rest of its TableInfo, on top of what is already
 * known of the real table. ReadClassRows runs the steps in order: the dataset's own row, the
 * fields, the subtypes, the rules and last the field groups. Stored rows name columns by text, and
 * the steps look those names up in `info->fields`, so fields, shape, object id and indexes must be
 * filled before. A name that no column bears any more costs that setting or row, and not the
 * class.
 */
#include <algorithm>

#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/contingent_values.h"
#include "geodatabase/schema/real_table.h"

namespace kelvo::schema {
namespace {

Guid GuidAt(const SqliteStatement& row, int column) { return GuidOf(row.Text(column)).value_or(kNullGuid); }

// Gives a number below zero both for an empty name and for one that no column bears, so callers
// have one test for the two.
int FieldAt(const SqliteStatement& row, int column, const TableInfo& info) {
  return row.Text(column).empty() ? -1 : info.fields.Find(row.Text(column));
}

DomainPtr DomainAt(const SqliteStatement& row, int column, const Catalogue& catalogue) {
  const auto found = catalogue.domains.find(row.Text(column));
  return found == catalogue.domains.end() ? nullptr : found->second;
}

// `column` is the first of five neighbours in the query: creator, created, editor, edited and the
// flag for UTC. It moves on before a name can be skipped, so that it stands on the flag after the
// loop.
void ReadTracking(const SqliteStatement& row, int column, const Catalogue& catalogue, TableInfo* info) {
  Tracking& tracking = info->tracking;
  for (String* name : {&tracking.creator, &tracking.created, &tracking.editor, &tracking.edited}) {
    // A creator that is no column is kept as plain text and still turns tracking on; any of the
    // other three is dropped then.
    const String known(row.Text(column));
    const int field = FieldAt(row, column++, *info);
    // Rows whose makers nobody knows any more do not become everybody's.
    if (known.empty() || (field < 0 && name != &tracking.creator)) continue;
    *name = field < 0 ? known : info->fields[field].name;
    tracking.enabled = true;
  }
  if (!tracking.enabled) return;
  tracking.utc = row.Integer(column) != 0;
  tracking.timeZone = tracking.utc ? "UTC" : catalogue.timeZone;
  ThrowIfFailed(CreateTimeReference(tracking.timeZone, tracking.reference.Out()));
}

// Other shapes may have been saved over those that were measured.
void ReadMeasures(const SqliteStatement& row, int column, TableInfo* info) {
  // The field rows are read later, so this is the shape type that the table itself tells. None
  // stands in where there is no shape, as -1 must not be used as a position.
  const GeometryType shapes = info->shape < 0 ? GeometryType::None : info->fields[info->shape].geometryType;
  if (HasLength(shapes)) info->length = FieldAt(row, column, *info);
  if (HasArea(shapes)) info->area = FieldAt(row, column + 1, *info);
}

// Without a row for this id the body does not run, and `info` stays as the real table gave it.
void ReadDatasetRow(FileReader& file, const Catalogue& catalogue, TableInfo* info) {
  for (CachedStatement row = file.Query(
           "SELECT alias, model_name, feature_type, class_id, extension_id, global_id_field, length_field, "
           "area_field, subtype_field, default_subtype, registration, history_since, cogo, editable, source, "
           "creator_field, created_field, editor_field, edited_field, tracking_utc "
           "FROM kelvo_dataset WHERE id = ?",
           info->id);
       row->Next();) {
    info->alias = row->Text(0);
    info->modelName = row->Text(1);
    info->featureType = static_cast<FeatureType>(row->Integer(2));
    info->classId = GuidAt(*row, 3);
    info->extensionId = GuidAt(*row, 4);
    info->globalId = FieldAt(*row, 5, *info);
    ReadMeasures(*row, 6, info);
    info->subtypeField = FieldAt(*row, 8, *info);
    info->defaultSubtype = row->Integer32(9);
    info->registration = static_cast<Registration>(row->Integer(10));
    info->historySince = row->Integer(11);
    info->cogo = row->Integer(12) != 0;
    // The stored flag can only narrow: what came in as not editable stays so.
    info->editable = info->editable && row->Integer(13) != 0;
    info->source = row->Text(14);
    ReadTracking(*row, 15, catalogue, info);
  }
}

void ReadFields(FileReader& file, std::string_view table, Catalogue* catalogue, TableInfo* info) {
  for (CachedStatement row =
           file.Query("SELECT name, type, alias, model_name, length, precision, scale, nullable, editable, required, "
                      "geometry_type, domain, default_value FROM kelvo_field WHERE dataset = ?",
                      info->id);
       row->Next();) {
    const int position = FieldAt(*row, 0, *info);
    // The row of a column that has gone is passed over.
    if (position < 0) continue;
    // The real key is the one object id, whatever column held it before another program wrote the table anew. So it is
    // with the shapes.
    const auto type = static_cast<FieldType>(row->Integer(1));
    if ((type == FieldType::OID) != (position == info->objectId)) continue;
    if ((type == FieldType::Geometry) != (position == info->shape)) continue;
    Field& field = info->fields[position];
    field.type = type;
    field.alias = row->Text(2);
    field.modelName = row->Text(3);
    field.length = row->Integer32(4);
    field.precision = row->Integer32(5);
    field.scale = row->Integer32(6);
    // NOT NULL in the table outweighs a stored yes, since SQLite would refuse the null.
    field.nullable = field.nullable && row->Integer(7) != 0;
    field.editable = row->Integer(8) != 0;
    field.required = row->Integer(9) != 0;
    // The others stand in the file itself.
    const bool isMultiPatch = static_cast<GeometryType>(row->Integer(10)) == GeometryType::MultiPatch;
    if (isMultiPatch && field.geometryType == GeometryType::Any) field.geometryType = GeometryType::MultiPatch;
    field.domain = DomainAt(*row, 11, *catalogue);
    // Read by the stored type, which has to be set before.
    field.defaultValue = ValueAt(*row, 12, field.type);
  }
  // Comes last, because it compares aliases and domains with those set above.
  ReadDataColumns(file, table, info, &catalogue->domains);
}

// The join gives a row for each field that a subtype sets, and one with a null field for a subtype
// that sets none. Subtype 1 with two fields and subtype 2 with none make three rows, but two
// entries.
void ReadSubtypes(FileReader& file, const Catalogue& catalogue, TableInfo* info) {
  if (info->subtypeField < 0) return;
  for (CachedStatement row =
           file.Query("SELECT code, name, field, domain, default_value FROM kelvo_subtype "
                      "LEFT JOIN kelvo_subtype_field USING(dataset, code) WHERE dataset = ? ORDER BY position",
                      info->id);
       row->Next();) {
    if (!info->FindSubtype(row->Integer32(0)))
      info->subtypes.push_back({row->Integer32(0), String(row->Text(1)), {}, {}});
    const int field = FieldAt(*row, 2, *info);
    if (field < 0) continue;
    // The last entry is the right one only while the rows of one code come together, which rests
    // on the order by position.
    Subtype& subtype = info->subtypes.back();
    if (DomainPtr domain = DomainAt(*row, 3, catalogue)) subtype.domains[field] = domain;
    if (!row->IsNull(4)) subtype.defaults[field] = ValueAt(*row, 4, info->fields[field].type);
  }
}

void ReadRules(FileReader& file, TableInfo* info) {
  for (CachedStatement row =
           file.Query("SELECT id, guid, name, kind, events, field, subtype, expression, message, severity, enabled "
                      "FROM kelvo_rule WHERE dataset = ? ORDER BY position",
                      info->id);
       row->Next();) {
    AttributeRule rule;
    rule.id = row->Integer32(0);
    rule.guid = GuidAt(*row, 1);
    rule.name = row->Text(2);
    rule.kind = static_cast<RuleKind>(row->Integer(3));
    rule.events = row->Integer32(4);
    rule.field = FieldAt(*row, 5, *info);
    rule.subtype = row->Integer32(6);
    rule.expression = row->Text(7);
    rule.message = row->Text(8);
    rule.severity = row->Integer32(9);
    rule.enabled = row->Integer(10) != 0;
    // A calculation without its target column has nowhere to write and is dropped; a rule of
    // another kind stays, with a field below zero.
    if (rule.kind != RuleKind::Calculation || rule.field >= 0) info->rules.push_back(std::move(rule));
  }
}

}  // namespace

// Subtypes need `subtypeField` from the first step and the field types from the second, so these
// steps cannot change places.
void ReadClassRows(FileReader& file, std::string_view table, Catalogue* catalogue, TableInfo* info) {
  ReadDatasetRow(file, *catalogue, info);
  ReadFields(file, table, catalogue, info);
  ReadSubtypes(file, *catalogue, info);
  ReadRules(file, info);
  // Only an index over the global id alone proves it unique: one over it and a second column lets
  // it repeat. Without a global id nothing matches, as ReadIndexes keeps no index with a position
  // of -1.
  info->globalIdUnique = std::any_of(info->indexes.begin(), info->indexes.end(), [&](const Index& index) {
    return index.unique && index.fields == std::vector{info->globalId};
  });
  ReadFieldGroups(file, info);
}

}  // namespace kelvo::schema
