#include "geodatabase/schema/domains.h"

#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo::schema {
namespace {

void ReadCodes(FileReader& file, Domain* domain) {
  for (CachedStatement row =
           file.Query("SELECT code, name FROM kelvo_domain_code WHERE domain = ? ORDER BY position", domain->name);
       row->Next();) {
    domain->codes.push_back({ValueAt(*row, 0, domain->fieldType), String(row->Text(1))});
  }
}

void WriteCodes(SqliteConnection& connection, const Domain& domain) {
  connection.Execute("DELETE FROM kelvo_domain_code WHERE domain = ?", domain.name);
  SqliteStatement insert(connection, "INSERT INTO kelvo_domain_code(domain, position, name, code) VALUES(?, ?, ?, ?)");
  for (size_t i = 0; i < domain.codes.size(); ++i) {
    insert.Bind(domain.name, i, domain.codes[i].name);
    BindValue(insert, 4, domain.codes[i].code, domain.fieldType);
    insert.Run();
  }
}

// From the rows just written. GeoPackage knows no open end; 9e999 is SQLite's infinity.
void WriteConstraint(SqliteConnection& connection, const Domain& domain) {
  connection.Execute("DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?", ToLower(domain.name));
  const String name = ConstraintName(domain);
  if (name.empty()) return;
  connection.Execute(
      domain.type == DomainType::Range
          ? SpellRangeEnds(
                connection,
                "INSERT INTO gpkg_data_column_constraints(constraint_name, constraint_type, min, min_is_inclusive, "
                "max, max_is_inclusive, description) SELECT ?, 'range', coalesce(low, -9e999), 1, "
                "coalesce(high, 9e999), 1, description FROM kelvo_domain WHERE name = ?")
          : "INSERT INTO gpkg_data_column_constraints(constraint_name, constraint_type, value, description) "
            "SELECT ?, 'enum', code, name FROM kelvo_domain_code WHERE domain = ? ORDER BY position",
      name, domain.name);
}

}  // namespace

void ReadDomains(FileReader& file, std::map<String, DomainPtr, NoCaseLess>* domains) {
  for (CachedStatement row = file.Query(
           "SELECT name, type, field_type, description, split_policy, merge_policy, low, high FROM kelvo_domain");
       row->Next();) {
    if (domains->contains(row->Text(0))) continue;
    auto domain = std::make_shared<Domain>();
    domain->name = row->Text(0);
    domain->type = static_cast<DomainType>(row->Integer(1));
    domain->fieldType = static_cast<FieldType>(row->Integer(2));
    domain->description = row->Text(3);
    domain->split = static_cast<SplitPolicy>(row->Integer(4));
    domain->merge = static_cast<MergePolicy>(row->Integer(5));
    domain->low = ValueAt(*row, 6, domain->fieldType);
    domain->high = ValueAt(*row, 7, domain->fieldType);
    domains->emplace(domain->name, domain);
    ReadCodes(file, domain.get());
  }
}

void WriteDomainRows(SqliteConnection& connection, const Domain& domain) {
  SqliteStatement insert(
      connection,
      "INSERT OR REPLACE INTO kelvo_domain(name, type, field_type, description, split_policy, merge_policy, low, high) "
      "VALUES(?, ?, ?, ?, ?, ?, ?, ?)",
      domain.name, domain.type, domain.fieldType, domain.description, domain.split, domain.merge);
  BindValue(insert, 7, domain.low, domain.fieldType);
  BindValue(insert, 8, domain.high, domain.fieldType);
  insert.Run();
  WriteCodes(connection, domain);
  WriteConstraint(connection, domain);
}

std::vector<String> UsedDomains(SqliteConnection& connection) {
  std::vector<String> names;
  for (SqliteStatement row(connection,
                           "SELECT name FROM kelvo_domain WHERE name IN "
                           "(SELECT domain FROM kelvo_field UNION SELECT domain FROM kelvo_subtype_field)");
       row.Next();) {
    names.emplace_back(row.Text(0));
  }
  return names;
}

void DeleteDomainsGivenUp(SqliteConnection& connection, std::span<const String> usedBefore) {
  std::vector<String> used;
  if (!usedBefore.empty()) used = UsedDomains(connection);
  for (const String& name : usedBefore) {
    if (std::ranges::count(used, name) > 0) continue;
    connection.Execute("DELETE FROM kelvo_domain WHERE name = ?", name);
    connection.Execute("DELETE FROM kelvo_domain_code WHERE domain = ?", name);
    connection.Execute(
        "DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?1 "
        "AND NOT EXISTS (SELECT 1 FROM gpkg_data_columns WHERE constraint_name = ?1)",
        ToLower(name));
  }
}

String ConstraintName(const Domain& domain) {
  const Cell::Kind kind = CellKindOf(domain.fieldType);
  const bool isNumber = kind == Cell::Int || kind == Cell::Real;
  return (domain.type == DomainType::Range ? isNumber : !domain.codes.empty()) ? ToLower(domain.name) : String();
}

}  // namespace kelvo::schema
