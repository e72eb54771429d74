/*
 * Makes the tables behind a class of 3D objects and finds them again. Make3DObjectClass adds the
 * placement columns to the class, creates a table of assets and one of asset maps beside it, and
 * relates the maps to the features. Is3DObjectClass, IsAssetTable and Objects3D::Init all rely on
 * FindAssetTables to recognise such a class from the catalogue. Init must have returned S_OK
 * before the other methods of Objects3D are used, as it opens the two tables they work on.
 */
#include "geodatabase/objects3d/layout.h"

#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {

using namespace objects3d;

namespace {

constexpr char kRelationshipSuffix[] = "__has_assetmaps";

TableInfo WithPlacement(TableInfo info) {
  Placement any;
  ForEachPlacementColumn(any, [&](const String& name, double&) {
    // A column that is there already is kept as it is, so none is added twice.
    if (info.fields.Find(name) < 0) info.fields.Add({.name = name, .type = FieldType::Double});
  });
  return info;
}

// The bytes come last, so that a search without them does not touch their pages.
TableInfo AssetsClass(const TableInfo& features) {
  TableInfo info{.name = NameBeside(features.name, kAssetsSuffix),
                 .fields = {{.name = "ObjectId", .type = FieldType::OID},
                            {.name = kGlobalId, .type = FieldType::GlobalID},
                            {.name = kAssetHash, .type = FieldType::String, .nullable = false},
                            {.name = kAssetType, .type = FieldType::String},
                            {.name = kStored, .type = FieldType::Date},
                            {.name = kAssetData, .type = FieldType::Blob}}};
  // This index is what keeps a file from being stored twice, and the lookups by hash go over the
  // same column.
  info.indexes = {{.fields = {info.fields.Find(kAssetHash)}, .unique = true}};
  return info;
}

// The asset maps take over the registration of the class, so that they are versioned when it is.
// The table of assets does not, and NamedHashes looks at the registration of the maps.
TableInfo MapsClass(const TableInfo& features) {
  TableInfo info{.name = NameBeside(features.name, kMapsSuffix),
                 .fields = {{.name = "ObjectId", .type = FieldType::OID}},
                 .registration = features.registration};
  const AssetMapping any;
  ForEachMapColumn(
      any, [&](const char* name, FieldType type, const auto&) { info.fields.Add({.name = name, .type = type}); });
  return info;
}

void MakeTables(IWorkspace* workspace, ITable* features) {
  workspace->ChangeClass(features, WithPlacement(*features->Info()));
  // Read only after ChangeClass, so that the new tables are derived from the class as it is now.
  const TableInfoPtr info = features->Info();
  workspace->CreateClass(AssetsClass(*info), nullptr);
  const ComPtr<ITable> maps = workspace->CreateClass(MapsClass(*info), nullptr);
  // Joins the parent's global id in the maps to the global id of the feature, the same column by
  // which GetAssetMaps and TakeOverRows search.
  workspace->CreateRelationshipClass(NameBeside(info->name, kRelationshipSuffix), {.origin = info->id,
                                                                                   .destination = maps->Id(),
                                                                                   .originForeignKey = kParentGlobalId,
                                                                                   .composite = true,
                                                                                   .byGlobalId = true});
}

}  // namespace

// The one place that pairs the columns with the members of a placement. Values are passed by
// reference, so the same walk can list the names, read or write.
void objects3d::ForEachPlacementColumn(Placement& placement,
                                       const Work<void(const String& name, double& value)>& visit) {
  const std::pair<char, Vector3D*> vectors[] = {
      {'o', &placement.origin}, {'t', &placement.translation}, {'s', &placement.scale}, {'a', &placement.axis}};
  for (const auto& [letter, vector] : vectors) {
    for (size_t axis = 0; axis < vector->size(); ++axis) {
      // The letter of the vector and then the axis: the origin begins with kelvo3do_ox, and the
      // scale ends with kelvo3do_sz. With the angle that makes 13 columns.
      visit(Format("kelvo3do_%c%c", letter, "xyz"[axis]), (*vector)[axis]);
    }
  }
  visit(kAngleColumn, placement.angle);
}

bool Make3DObjectClass(ITable* features) {
  if (Is3DObjectClass(features)) return false;
  if (!IsMultipatchClass(*features->Info())) {
    Fail(E_INVALIDARG, Format("'%s' cannot hold 3D objects: it is no MultiPatch table.", features->Name()));
  }
  const ComPtr<IWorkspace> workspace = features->GetWorkspace();
  // Together or not at all, or a failure halfway would leave a class with the columns but without
  // its tables.
  AllOrNothing(workspace, [&] { MakeTables(workspace, features); });
  return true;
}

bool Is3DObjectClass(ITable* table) {
  return table && FindAssetTables(*table->GetStore().GetCatalogue(), *table->Entry());
}

bool IsAssetTable(ITable* table) {
  // The suffix is a cheap first test that spares most tables the walk through the catalogue. It
  // proves nothing by itself, so a class that has this very table must be found too.
  if (!table || !(EndsWithNoCase(table->Name(), kAssetsSuffix) || EndsWithNoCase(table->Name(), kMapsSuffix)))
    return false;
  const Catalogue& catalogue = *table->GetStore().GetCatalogue();
  return std::ranges::any_of(catalogue.datasets, [&](const DatasetEntryPtr& entry) {
    const AssetTables tables = FindAssetTables(catalogue, *entry);
    return tables && (tables.assets->id == table->Id() || tables.maps->id == table->Id());
  });
}

HRESULT Objects3D::Init(ITable* features) {
  const AssetTables tables =
      features ? FindAssetTables(*features->GetStore().GetCatalogue(), *features->Entry()) : AssetTables();
  if (!tables) return S_FALSE;
  return Guarded([&] {
    // The assets are opened in the state At({}) and the maps through the owner of the class, so
    // that only the maps follow the state in which the class was opened.
    m_assets = features->GetStore().At({})->OpenTable(tables.assets->name);
    m_maps = features->Owner().OpenTable(tables.maps->name);
  });
}

}  // namespace kelvo
