/*
 * Carries domains between the catalogue's own tables and the constraints that GeoPackage lets
 * other programs read and write. On reading, a domain is built from its catalogue rows, and then
 * what its constraint says is laid over it, so that edits made elsewhere win. On writing, the
 * catalogue rows come first, and the constraint is selected from them in SQL. Both ways meet in
 * the lowercase name that ConstraintName gives.
 */
#include "geodatabase/schema/domains.h"

#include <cmath>
#include <map>

#include "geodatabase/schema/catalogue_sql.h"
#include "sql/conversions.h"

namespace kelvo::schema {
namespace {

// By the texts that other programs see.
using StoredCodes = std::map<String, Variant, std::less<>>;

// Fills the codes by position, and gives back the typed codes under the text that SQLite makes of
// them, for comparison with a constraint's values. Of two codes with the same text the map keeps
// the first, the domain both.
StoredCodes ReadCodes(FileReader& file, Domain* domain) {
  StoredCodes stored;
  for (CachedStatement row =
           file.Query("SELECT code, name, CAST(code AS TEXT) FROM kelvo_domain_code WHERE domain = ? ORDER BY position",
                      domain->name);
       row->Next();) {
    domain->codes.push_back({ValueAt(*row, 0, domain->fieldType), String(row->Text(1))});
    stored.emplace(row->Text(2), domain->codes.back().code);
  }
  return stored;
}

// Our ranges include their ends.
Variant EndOfRange(const SqliteStatement& row, int column, FieldType type, int inwards) {
  // An end that is NULL or infinite comes back as an empty value, which WriteConstraint turns into
  // an infinity again.
  if (row.IsNull(column) || !std::isfinite(row.Number(column))) return {};
  const bool isIncluded = row.IsNull(column + 1) || row.Integer(column + 1) != 0;
  // No double holds all of them.
  if (isIncluded && row.Type(column) == SqliteType::integer)
    return FitValue(row.Integer(column), type).value_or(Variant());
  double end = row.Number(column);
  // An excluded end moves to the next double inwards, and for whole numbers on to an integer: a
  // low end of 5 becomes 5.000000000000001 and then 6, a high end of 10 becomes 9.999999999999998
  // and then 9. An included low end of 2.5 becomes 3.
  if (!isIncluded) end = std::nextafter(end, inwards * HUGE_VAL);
  if (CellKindOf(type) == Cell::Int) end = inwards > 0 ? std::ceil(end) : std::floor(end);
  return FitValue(end, type).value_or(Variant());
}

// A text may have fewer digits than the number that it was made from: codes of ours stay as `stored` has them.
std::shared_ptr<Domain> ReadConstraint(FileReader& file, std::string_view name, FieldType type,
                                       const StoredCodes* stored) {
  if (file.QueryOfConstraints().empty()) return nullptr;
  // Ours are spelled in one way, and found by the index.
  const String query = file.QueryOfConstraints() + (stored ? "" : " COLLATE NOCASE") + " ORDER BY rowid";
  auto domain = std::make_shared<Domain>();
  domain->name = name;
  domain->fieldType = type;
  const bool isNumber = CellKindOf(type) == Cell::Int || CellKindOf(type) == Cell::Real;
  for (CachedStatement row = file.Query(query, name); row->Next();) {
    if (row->Text(0) == "range" && isNumber) {
      domain->type = DomainType::Range;
      domain->description = row->Text(2);
      domain->low = EndOfRange(*row, 3, type, 1);
      domain->high = EndOfRange(*row, 5, type, -1);
    } else if (row->Text(0) == "enum" && !row->IsNull(1)) {
      // Where 0.30000000000000004 is spelled as 0.3, the map gives back the full number, and
      // parsing would change it.
      const bool isOurs = stored && stored->contains(row->Text(1));
      const std::optional<Variant> code = isOurs ? stored->find(row->Text(1))->second : FitValue(row->Text(1), type);
      if (code) domain->codes.push_back({*code, String(row->Text(row->IsNull(2) ? 1 : 2))});
    }
  }
  // Null, not an empty domain, when no row was of use, as with a range for a type without numbers
  // or codes that do not fit the type.
  return domain->type == DomainType::Range || !domain->codes.empty() ? domain : nullptr;
}

// What GeoPackage cannot tell stays as it is.
void TakeConstraint(FileReader& file, const StoredCodes& stored, Domain* domain) {
  const String name = ConstraintName(*domain);
  const std::shared_ptr<Domain> told = name.empty() ? nullptr : ReadConstraint(file, name, domain->fieldType, &stored);
  if (!told) return;
  domain->type = told->type;
  domain->codes = std::move(told->codes);
  domain->low = told->low;
  domain->high = told->high;
  // In an enum's rows this column names the codes, so ReadConstraint has no description for the
  // domain as a whole.
  if (told->type == DomainType::Range) domain->description = told->description;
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
  // Not by ConstraintName, which may be empty by now: a domain that has lost its last code would
  // leave its old rows behind.
  connection.Execute("DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?", ToLower(domain.name));
  const String name = ConstraintName(domain);
  if (name.empty()) return;
  // Codes go in by position because ReadConstraint takes them back by rowid.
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

void ReadDomains(FileReader& file, Domains* domains) {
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
    // The codes must be read before the constraint is sought, since ConstraintName is empty for a
    // coded domain that has none yet.
    TakeConstraint(file, ReadCodes(file, domain.get()), domain.get());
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
  // This row and the codes must be in place before WriteConstraint, which selects from both
  // tables.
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

// Compares the uses before a change with those after it, so a domain that was already unused
// before is not touched. With nothing used before, no query runs.
void DeleteDomainsGivenUp(SqliteConnection& connection, std::span<const String> usedBefore) {
  std::vector<String> used;
  if (!usedBefore.empty()) used = UsedDomains(connection);
  for (const String& name : usedBefore) {
    if (std::ranges::count(used, name) > 0) continue;
    connection.Execute("DELETE FROM kelvo_domain WHERE name = ?", name);
    connection.Execute("DELETE FROM kelvo_domain_code WHERE domain = ?", name);
    // A column may still refer to the constraint without any field in the catalogue, and then its
    // rows stay.
    connection.Execute(
        "DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?1 "
        "AND NOT EXISTS (SELECT 1 FROM gpkg_data_columns WHERE constraint_name = ?1)",
        ToLower(name));
  }
}

std::shared_ptr<Domain> ReadConstraint(FileReader& file, std::string_view name, FieldType type) {
  return ReadConstraint(file, name, type, nullptr);
}

String ConstraintName(const Domain& domain) {
  const Cell::Kind kind = CellKindOf(domain.fieldType);
  const bool isNumber = kind == Cell::Int || kind == Cell::Real;
  return (domain.type == DomainType::Range ? isNumber : !domain.codes.empty()) ? ToLower(domain.name) : String();
}

// The order of rows and columns counts, as each step multiplies what came before by 31. Without
// either table the result is 0. Since std::hash promises equal results only within one run of a
// program, compare no values across runs.
size_t HashColumnTables(FileReader& file) {
  size_t hash = 0;
  for (const char* table : {"gpkg_data_columns", "gpkg_data_column_constraints"}) {
    if (!file.HasTable(table)) continue;
    for (CachedStatement row = file.Query("SELECT * FROM " + String(table)); row->Next();) {
      for (int column = 0; column < row->ColumnCount(); ++column) {
        hash = hash * 31 + std::hash<std::string_view>()(row->Text(column));
      }
    }
  }
  return hash;
}

}  // namespace kelvo::schema
