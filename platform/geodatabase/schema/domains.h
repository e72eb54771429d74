#pragma once

#include "geodatabase/domains.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/schema/catalogue_sql.h"

// Domains in our catalogue, and as GeoPackage's constraints for other programs.
namespace kelvo::schema {

// Adds those that `domains` has not, with the codes and ends that other programs have given them since.
void ReadDomains(FileReader& file, Domains* domains);
// Replaces one of that name.
void WriteDomainRows(SqliteConnection& connection, const Domain& domain);
// Before a change and after it: of the domains that were used, those go that no field uses any more.
std::vector<String> UsedDomains(SqliteConnection& connection);
void DeleteDomainsGivenUp(SqliteConnection& connection, std::span<const String> usedBefore);

// One of GeoPackage's constraints as a domain for fields of that type. Null for one that is none: a pattern, or one
// without rows.
std::shared_ptr<Domain> ReadConstraint(FileReader& file, std::string_view name, FieldType type);
// The name under which gpkg_data_columns refers to it; empty for a domain that GeoPackage cannot express.
String ConstraintName(const Domain& domain);

// Changes with whatever GeoPackage's own tables say of columns and domains, which any program may write. SQLite's
// counter of the schema does not tell of it.
size_t HashColumnTables(FileReader& file);

}  // namespace kelvo::schema
