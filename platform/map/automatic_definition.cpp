/*
 * Makes the JSON text of a map out of what a database contains, without any definition written by
 * hand. The datasets are listed once; ShownTables picks and orders the tables, then
 * ControllerEntries moves those that belong under a controller into its entry. Only what is left
 * becomes plain layers and tables, so these steps must keep their order.
 */
#include "map/automatic_definition.h"

#include <algorithm>

#include "geodatabase/objects3d.h"
#include "geodatabase/table.h"
#include "geodatabase/templates.h"
#include "geodatabase/tool_tables.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "map/controller_types.h"
#include "map/databases.h"
#include "map/renderer.h"
#include "map/row_access.h"
#include "networks/controller.h"

namespace kelvo {
namespace {

// Small things are drawn on top of large ones.
int DrawingRank(const ComPtr<ITable>& table) {
  // Tables without a shape share the last rank with polygons, which does no harm because they end
  // up in a list of their own.
  const auto features = query<IFeatureClass>(table);
  switch (features ? features->ShapeType() : GeometryType::None) {
    case GeometryType::Point:
    case GeometryType::Multipoint:
      return 0;
    case GeometryType::Polyline:
      return 1;
    default:
      return 2;
  }
}

std::vector<ComPtr<ITable>> ShownTables(const std::vector<ComPtr<IDataset>>& datasets) {
  std::vector<ComPtr<ITable>> shown;
  for (const ComPtr<IDataset>& dataset : datasets) {
    // Datasets that are no tables answer null here and are passed over; controllers are picked up
    // later from the same list.
    ComPtr<ITable> table = query<ITable>(dataset);
    if (!table || IsAttachmentTable(table) || IsTemplateTable(table) || IsAssetTable(table)) continue;
    if (IsToolTable(table->Name())) continue;
    if (SystemServiceId(MembershipOf(table).role) == 0) shown.push_back(std::move(table));
  }
  // A stable sort keeps the order of the database among tables of one rank.
  std::ranges::stable_sort(shown, {}, DrawingRank);
  return shown;
}

ComPtr<IJSONObject> SubtypeRenderer(const TableInfo& info) {
  // subtypeField is used as an index, so the caller must have made sure that it is not negative.
  Renderer renderer{Renderer::Kind::UniqueValues, {info.fields[info.subtypeField].name}};
  for (const Subtype& subtype : info.subtypes) {
    renderer.classes.push_back({.value = std::to_string(subtype.code),
                                .label = subtype.name,
                                .symbol = DefaultSymbol(renderer.classes.size())});
  }
  // The classes have used the symbols 0 to n - 1, so the one for all other values gets the next:
  // with three subtypes, number 3.
  renderer.symbol = DefaultSymbol(renderer.classes.size());
  ComPtr<IJSONObject> json = MakeJSONObject();
  renderer.WriteJSON(json);
  return json;
}

ComPtr<IJSONObject> EntryOf(ITable* table) {
  const TableInfoPtr info = table->Info();
  ComPtr<IJSONObject> entry = MakeJSONObject();
  // Dataset ids are lowered by one for the service, so id 1 becomes layer 0. Controllers are
  // shifted in the same way.
  entry->Put(c_id, table->Id() - 1);
  entry->Put(c_name, info->alias.empty() ? table->Name() : info->alias);
  entry->Put("source", table->Name());
  if (info->featureType == FeatureType::Annotation) entry->Put(c_type, c_AnnotationLayer);
  if (info->featureType == FeatureType::Dimension) entry->Put(c_type, c_DimensionLayer);
  // Needs both a shape to draw and a subtype field to tell the classes apart.
  if (info->shape >= 0 && info->subtypeField >= 0) entry->Put("renderer", SubtypeRenderer(*info));
  return entry;
}

bool IsSublayer(ClassRole role) {
  return IsErrorRole(role) || role == ClassRole::DirtyAreas || role == ClassRole::SystemJunctions ||
         role == ClassRole::Records;
}

// Takes its sublayers out of `tables`.
ComPtr<IJSONObject> EntryOf(IControllerDataset* controller, std::vector<ComPtr<ITable>>* tables) {
  const ComPtr<IJSONArray> sublayers = MakeJSONArray();
  // The predicate also writes the entry, because the table is gone from the list once it answers
  // true. What stays in `tables` is written later as plain layers.
  std::erase_if(*tables, [&](const ComPtr<ITable>& table) {
    const bool isOwn = IsSublayer(controller->RoleOf(table->Id()));
    if (isOwn) sublayers->Put(EntryOf(table));
    return isOwn;
  });
  ComPtr<IJSONObject> entry = MakeJSONObject();
  entry->Put(c_id, controller->Id() - 1);
  entry->Put(c_type, LayerTypeFor(controller->Type()));
  entry->Put("source", controller->Name());
  entry->Put(c_layers, sublayers);
  return entry;
}

// A service has room for one network with system layers and for one fabric. The classes of others are plain layers.
std::vector<ComPtr<IJSONObject>> ControllerEntries(const std::vector<ComPtr<IDataset>>& datasets,
                                                   std::vector<ComPtr<ITable>>* tables) {
  std::vector<ComPtr<IJSONObject>> entries;
  bool hasNetwork = false, hasFabric = false;
  for (const ComPtr<IDataset>& dataset : datasets) {
    const auto controller = query<IControllerDataset>(dataset);
    // exchange answers the old value and sets the flag, so the first controller with system layers
    // passes and later ones are skipped, their classes staying in `tables`. It runs only when
    // HasSystemLayers holds, so other controllers do not take the place.
    if (!controller || (HasSystemLayers(dataset->Type()) && std::exchange(hasNetwork, true))) continue;
    // The same for fabrics: the first gets an entry, and the classes of a second remain plain
    // layers.
    if (dataset->Type() == DatasetType::ParcelFabric && std::exchange(hasFabric, true)) continue;
    entries.push_back(EntryOf(controller, tables));
  }
  return entries;
}

}  // namespace

String MakeAutomaticDefinition(const std::filesystem::path& database) {
  const ComPtr<IWorkspace> workspace = Databases().Open(database.native());
  const std::vector<ComPtr<IDataset>> datasets = ListAllDatasets(workspace);

  const ComPtr<IJSONArray> layers = MakeJSONArray(), tables = MakeJSONArray();
  std::vector<ComPtr<ITable>> shown = ShownTables(datasets);
  // Must run before the loop below, or the sublayers would be written a second time as layers of
  // their own.
  const std::vector<ComPtr<IJSONObject>> controllers = ControllerEntries(datasets, &shown);
  // A table that is a feature class becomes a layer, any other goes to the tables.
  for (const ComPtr<ITable>& table : shown) (query<IFeatureClass>(table) ? layers : tables)->Put(EntryOf(table));
  for (const ComPtr<IJSONObject>& controller : controllers) layers->Put(controller);
  const ComPtr<IJSONObject> document = MakeJSONObject();
  document->Put("kelvoMap", 1);
  document->Put(c_name, database.stem().native());
  document->Put("database", database.native());
  document->Put(c_layers, layers);
  document->Put("tables", tables);
  return document->ToText();
}

}  // namespace kelvo
