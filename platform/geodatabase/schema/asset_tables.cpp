/*
 * Finds the two asset tables of a class of 3D objects by their names, and accepts them only as a
 * pair.
 */
#include "geodatabase/schema/asset_tables.h"

#include "base/text.h"

namespace kelvo::objects3d {

// Dots are replaced, so "main.trees" with "__assets" gives "main_trees__assets".
String NameBeside(const String& features, const char* suffix) { return Replace(features, ".", "_") + suffix; }

bool IsMultipatchClass(const TableInfo& info) {
  return info.shape >= 0 && info.fields[info.shape].geometryType == GeometryType::MultiPatch;
}

AssetTables FindAssetTables(const Catalogue& catalogue, const DatasetEntry& features) {
  if (!features.table || !IsMultipatchClass(*features.table) || features.table->fields.Find(kAngleColumn) < 0)
    return {};
  AssetTables tables{catalogue.Find(NameBeside(features.name, kAssetsSuffix)),
                     catalogue.Find(NameBeside(features.name, kMapsSuffix))};
  // An entry can exist without a table; half a pair counts as none.
  const auto isTable = [](const DatasetEntryPtr& entry) { return entry && entry->table; };
  return isTable(tables.assets) && isTable(tables.maps) ? tables : AssetTables();
}

}  // namespace kelvo::objects3d
