#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/dataset.h"
#include "geodatabase/table_info.h"
#include "geometry/reference.h"

// All that a file says of its datasets, read once and kept until it changes.
namespace kelvo {

struct Control;

// One dataset as the file describes it. Names of tables are not quoted.
struct DatasetEntry {
  int32_t id = 0, parent = 0;
  Guid guid;  // null: unregistered
  String name;
  DatasetType type{};
  String definition;                    // JSON, of a dataset that controls others
  ComPtr<ISpatialReference> reference;  // with its tolerances; null for what has no place on earth

  // Of everything that has rows: tables, feature classes, relationship classes with a table of their own.
  TableInfoPtr table;
  String tableName;
  bool isView = false;
  std::vector<String> ourTriggers;     // the names of those on its table
  bool lacksGlobalIdTriggers = false;  // see schema/global_ids.h
  int32_t srsId = 0;                   // for the header of stored shapes
  String geometryType;                 // as gpkg_geometry_columns has it: a "POLYGON" column takes no multipolygon
  bool optionalZ = false, optionalM = false;  // each shape has them or not
  String spatialIndex;                        // the R-tree that follows the table, or empty
  String fullTextIndex;  // FTS5 with the columns of TableInfo::fullText and the object id as rowid, or empty
  std::map<int, String> computedDefaults;  // by field: the SQL of a default that is no plain value
  std::vector<int32_t> controllers;        // the datasets whose kind observes its rows

  std::optional<RelationshipInfo> relationship;
  std::shared_ptr<const Control> control;  // of a dataset that controls others
};

using Domains = std::map<String, DomainPtr, NoCaseLess>;

// What one file holds, as of one schema version. Never changes once it is read.
struct Catalogue {
  // Null when there is none. A name is tried whole, then without qualifiers; case is ignored.
  DatasetEntryPtr Find(std::string_view name) const;
  DatasetEntryPtr Find(int32_t id) const;
  DatasetEntryPtr Find(const Guid& catalogId) const;

  bool isOurs = false;             // false for a foreign GeoPackage: none of the kelvo_ tables exists
  int32_t format = 0;              // of our tables
  bool lacksTriggers = false;      // a former release has made it, and no other has written it since
  std::optional<int32_t> keptIds;  // see schema/catalogue_tables.h
  Guid guid;
  String timeZone = "UTC";
  // Of the file when this was read: SQLite's counter and ours.
  int64_t schemaCookie = 0, version = 0;
  std::optional<int64_t> lastListed;  // the newest row of gpkg_contents
  size_t columnTables = 0;            // see HashColumnTables
  // How many types had been named by cells; below 0 where there is nothing to name.
  int64_t namedTypes = -1;
  std::vector<DatasetEntryPtr> datasets;         // ascending by id
  std::map<String, int32_t, NoCaseLess> absent;  // our datasets whose table another program has taken away
  Domains domains;
};

using CataloguePtr = std::shared_ptr<const Catalogue>;

// In one read transaction, or in the one that is open. E_DATABASE for a file that is no GeoPackage. Domains that
// are as in `before` are the same objects.
CataloguePtr ReadCatalogue(SqliteConnection& connection, const CataloguePtr& before = nullptr);
// The same after a change that concerns nothing but these classes and relationships, and domains that are new. All
// other entries are those of `before`.
CataloguePtr RereadCatalogue(SqliteConnection& connection, const Catalogue& before, std::span<const int32_t> changed);

}  // namespace kelvo
