#pragma once

#include "geodatabase/domains.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/schema/catalogue_sql.h"

// Domains in our catalogue, and as GeoPackage's constraints for other programs.
namespace kelvo::schema {

// Adds those that `domains` has not.
void ReadDomains(FileReader& file, std::map<String, DomainPtr, NoCaseLess>* domains);
// Replaces one of that name.
void WriteDomainRows(SqliteConnection& connection, const Domain& domain);
// Before a change and after it: of the domains that were used, those go that no field uses any more.
std::vector<String> UsedDomains(SqliteConnection& connection);
void DeleteDomainsGivenUp(SqliteConnection& connection, std::span<const String> usedBefore);

// The name under which gpkg_data_columns refers to it; empty for a domain that GeoPackage cannot express.
String ConstraintName(const Domain& domain);

}  // namespace kelvo::schema
