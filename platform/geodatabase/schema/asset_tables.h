#pragma once

#include "geodatabase/schema/catalogue.h"

// The tables beside a class of 3D objects: <class>__assets has its files, <class>__assetmaps says whose they are.
namespace kelvo::objects3d {

inline constexpr char kAssetsSuffix[] = "__assets", kMapsSuffix[] = "__assetmaps";
// Of the asset maps: the object.
inline constexpr char kParentGlobalId[] = "ParentGlobalId";
// Of the class itself.
inline constexpr char kAngleColumn[] = "kelvo3do_angle";

String NameBeside(const String& features, const char* suffix);
bool IsMultipatchClass(const TableInfo& info);

struct AssetTables {
  explicit operator bool() const { return assets != nullptr; }

  DatasetEntryPtr assets, maps;
};

// Both null for a dataset that is no class of 3D objects.
AssetTables FindAssetTables(const Catalogue& catalogue, const DatasetEntry& features);

}  // namespace kelvo::objects3d
