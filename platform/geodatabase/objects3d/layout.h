#pragma once

#include "com/work.h"
#include "geodatabase/objects3d.h"
#include "geodatabase/schema/asset_tables.h"

// The tables and columns of a class of 3D objects.
namespace kelvo::objects3d {

// Of <class>__assets.
inline constexpr char kAssetHash[] = "AssetHash", kAssetType[] = "AssetType", kStored[] = "Stored",
                      kAssetData[] = "AssetData";
// Of <class>__assetmaps; all of them stand in ForEachMapColumn.
inline constexpr char kGlobalId[] = "GlobalId";

void ForEachMapColumn(auto& mapping, auto&& visit) {
  visit(kGlobalId, FieldType::GlobalID, mapping.globalId);
  visit(kParentGlobalId, FieldType::GUID, mapping.parentGlobalId);
  visit("AssetName", FieldType::String, mapping.assetName);
  visit(kAssetType, FieldType::String, mapping.assetType);
  visit("Flags", FieldType::Integer, mapping.flags);
  visit("ConversionStatus", FieldType::String, mapping.conversionStatus);
  visit("Size", FieldType::Integer, mapping.size);
  visit("Complexity", FieldType::Integer, mapping.complexity);
  visit("SourceHash", FieldType::String, mapping.sourceHash);
  visit(kAssetHash, FieldType::String, mapping.assetHash);
  visit("SeqNo", FieldType::Integer, mapping.seqNo);
}

// Of the class itself.
void ForEachPlacementColumn(Placement& placement, const Work<void(const String& name, double& value)>& visit);

}  // namespace kelvo::objects3d
