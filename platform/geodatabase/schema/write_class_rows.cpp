/*
 * Writes what the catalogue tables hold of one class, taken whole from its TableInfo.
 * WriteClassRows first deletes the rows of the class and then inserts them anew, so that fields,
 * subtypes and rules which are gone from the plan leave nothing behind. Only the row in
 * kelvo_dataset is updated in place, and so must exist beforehand. The order matters for rules
 * too: their ids are compared with those still in the table. GeoPackage's own column descriptions
 * come last and are merged, since other programs may have written there.
 */
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/contingent_values.h"
#include "geodatabase/schema/domains.h"

namespace kelvo::schema {
namespace {

using NullableText = std::optional<String>;

// An absent name is stored as null rather than as an empty text.
NullableText UnlessEmpty(String text) { return text.empty() ? NullableText() : NullableText(std::move(text)); }

// The special fields of a class are kept as indexes, of which a negative one means that there is
// none. The catalogue stores names instead.
NullableText NameOf(const TableInfo& info, int field) { return UnlessEmpty(field < 0 ? "" : info.fields[field].name); }

NullableText NameOf(const DomainPtr& domain) { return UnlessEmpty(domain ? domain->name : ""); }

void WriteDatasetRow(SqliteConnection& connection, const TableInfo& info) {
  const Tracking& tracking = info.tracking;
  // An update of no row is no error in SQL: without a row of this id, nothing would be stored
  // here.
  connection.Execute(
      "UPDATE kelvo_dataset SET (parent, alias, model_name, feature_type, class_id, extension_id, global_id_field, "
      "length_field, area_field, subtype_field, default_subtype, cogo, editable, source, creator_field, created_field, "
      "editor_field, edited_field, tracking_utc) = (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
      "WHERE id = ?",
      info.parent, info.alias, info.modelName, info.featureType, GuidText(info.classId), GuidText(info.extensionId),
      NameOf(info, info.globalId), NameOf(info, info.length), NameOf(info, info.area), NameOf(info, info.subtypeField),
      info.defaultSubtype, info.cogo, info.editable, UnlessEmpty(info.source), UnlessEmpty(tracking.creator),
      UnlessEmpty(tracking.created), UnlessEmpty(tracking.editor), UnlessEmpty(tracking.edited), tracking.utc, info.id);
}

void WriteFields(SqliteConnection& connection, const TableInfo& info) {
  SqliteStatement insert(
      connection,
      "INSERT INTO kelvo_field(dataset, name, position, type, alias, model_name, length, precision, scale, nullable, "
      "editable, required, geometry_type, domain, default_value) VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  for (int i = 0; i < info.fields.Count(); ++i) {
    const Field& field = info.fields[i];
    insert.Bind(info.id, field.name, i, field.type, field.alias, field.modelName, field.length, field.precision,
                field.scale, field.nullable, field.editable, field.required, field.geometryType, NameOf(field.domain));
    // Bind fills the first 14 parameters. The default value is the 15th and is bound by itself, as
    // its form depends on the type of the field.
    BindValue(insert, 15, field.defaultValue, field.type);
    insert.Run();
  }
}

void WriteSubtypeFields(SqliteConnection& connection, const TableInfo& info, const Subtype& subtype) {
  SqliteStatement insert(
      connection, "INSERT INTO kelvo_subtype_field(dataset, code, field, domain, default_value) VALUES(?, ?, ?, ?, ?)");
  // Domains and defaults of a subtype are keyed by the index of the field. A field with neither
  // gets no row; one with only a default gets a null domain.
  for (int i = 0; i < info.fields.Count(); ++i) {
    const bool hasDomain = subtype.domains.contains(i), hasDefault = subtype.defaults.contains(i);
    if (!hasDomain && !hasDefault) continue;
    insert.Bind(info.id, subtype.code, info.fields[i].name, NameOf(hasDomain ? subtype.domains.at(i) : nullptr));
    BindValue(insert, 5, hasDefault ? subtype.defaults.at(i) : Variant(), info.fields[i].type);
    insert.Run();
  }
}

void WriteSubtypes(SqliteConnection& connection, const TableInfo& info) {
  int position = 0;
  for (const Subtype& subtype : info.subtypes) {
    connection.Execute("INSERT INTO kelvo_subtype(dataset, position, code, name) VALUES(?, ?, ?, ?)", info.id,
                       position++, subtype.code, subtype.name);
    WriteSubtypeFields(connection, info, subtype);
  }
}

// A rule keeps its id unless another class of this file has it.
void WriteRules(SqliteConnection& connection, const TableInfo& info) {
  int position = 0;
  for (const AttributeRule& rule : info.rules) {
    // ?1 is the rule's id, used three times but bound once; the plain marks after it count on from
    // 2. When the id is not positive or is already taken, the inner SELECT yields no row and the
    // id is null. As DeleteClassRows has removed the former rows of this class, its own rules do
    // not stand in their own way. A rule without a GUID gets a new one in its row only: `info`
    // stays as it is.
    connection.Execute(
        "INSERT INTO kelvo_rule(id, dataset, position, guid, name, kind, events, field, subtype, expression, message, "
        "severity, enabled) VALUES((SELECT ?1 WHERE ?1 > 0 AND ?1 NOT IN (SELECT id FROM kelvo_rule)), "
        "?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        rule.id, info.id, position++, GuidText(rule.guid == kNullGuid ? NewGuid() : rule.guid), rule.name, rule.kind,
        rule.events, NameOf(info, rule.field), rule.subtype, rule.expression, rule.message, rule.severity,
        rule.enabled);
  }
}

// Rows that another program wrote keep their descriptions and patterns.
void WriteDataColumns(SqliteConnection& connection, std::string_view table, const TableInfo& info) {
  // Clears the names first, so that old ones cannot block new ones: if two fields swap their
  // aliases, the first would otherwise meet the name that the second still has. The subquery gives
  // null for a constraint that is no 'glob', which drops the domains of before.
  connection.Execute(
      "UPDATE gpkg_data_columns SET name = NULL, title = NULL, constraint_name = (SELECT constraint_name "
      "FROM gpkg_data_column_constraints c WHERE c.constraint_name = gpkg_data_columns.constraint_name "
      "AND constraint_type = 'glob') WHERE table_name = ?",
      table);
  for (const Field& field : info.fields) {
    const NullableText alias = UnlessEmpty(field.alias == field.name ? "" : field.alias);
    const NullableText constraint = UnlessEmpty(field.domain ? ConstraintName(*field.domain) : "");
    if (!alias && !constraint) continue;
    // Makes sure of a row without touching one that is there. The update below then works for
    // both.
    connection.Execute("INSERT OR IGNORE INTO gpkg_data_columns(table_name, column_name) VALUES(?, ?)", table,
                       field.name);
    // With no domain, coalesce keeps the pattern that the clearing above has spared.
    connection.Execute(
        "UPDATE gpkg_data_columns SET title = ?, constraint_name = coalesce(?, constraint_name) "
        "WHERE table_name = ? AND column_name = ?",
        alias, constraint, table, field.name);
    // Programs show `name`, which must be unique in its table, and by older versions of GeoPackage in the file.
    if (!alias) continue;
    // Apart from the title, so that an alias which is already taken costs the column its `name`
    // alone.
    connection.Execute("UPDATE OR IGNORE gpkg_data_columns SET name = ? WHERE table_name = ? AND column_name = ?",
                       alias, table, field.name);
  }
}

}  // namespace

void WriteClassRows(SqliteConnection& connection, std::string_view table, const TableInfo& info) {
  DeleteClassRows(connection, info.id);
  WriteDatasetRow(connection, info);
  WriteFields(connection, info);
  WriteSubtypes(connection, info);
  WriteRules(connection, info);
  WriteFieldGroups(connection, info);
  WriteDataColumns(connection, table, info);
}

// Leaves the row in kelvo_dataset and those in gpkg_data_columns alone.
void DeleteClassRows(SqliteConnection& connection, int32_t dataset) {
  // The name of a table cannot be a bound parameter, hence the formatting.
  for (const char* table : {"kelvo_field", "kelvo_subtype", "kelvo_subtype_field", "kelvo_rule"}) {
    connection.Execute(Format("DELETE FROM %s WHERE dataset = ?", table), dataset);
  }
  DeleteFieldGroups(connection, dataset);
}

}  // namespace kelvo::schema
