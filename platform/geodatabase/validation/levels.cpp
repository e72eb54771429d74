// In a building an error lies on a floor.

#include <algorithm>
#include <set>

#include "geodatabase/validation/error_tables.h"
#include "geodatabase/validation/operations.h"
#include "geometry/measure.h"
#include "sql/conversions.h"

namespace kelvo::errorTables {
namespace {

// Levels are collected as text, so floor fields of different types can be compared with each other
// and with the error's own level. Null floors are passed over, and the set merges equal ones.
void AddLevels(const FloorLayer& layer, QueryFilter filter, std::set<String>* levels) {
  const FieldType type = layer.table->Info()->fields[layer.floorField].type;
  ForEachRow(layer.table, std::move(filter), [&](const Cell* row) {
    const Variant level = CellToVariant(row[layer.floorField], type);
    if (!level.IsNothing()) levels->insert(level.AsText());
  });
}

// All that the error may lie on.
std::set<String> LevelsOf(IRow* error, std::span<const FloorLayer> layers) {
  std::set<String> levels;
  const int64_t classId = error->GetValue(kFeatureClassId).Integer();
  const Variant objectId = error->GetValue(kFeatureObjectId);
  const auto own = std::ranges::find(layers, classId, [](const FloorLayer& layer) { return layer.table->Id(); });
  // The floor of the row that the error is about comes first; it needs a layer of that class and
  // an object id.
  if (own != layers.end() && !objectId.IsNothing()) AddLevels(*own, {.ids = IdSet{objectId.Integer()}}, &levels);
  // A level already on the error is kept when its row names none: the empty set makes CopyLevels
  // leave it alone.
  if (!levels.empty() || !error->GetValue(kLevelId).IsNothing()) return levels;

  Shape place = error->GetShape().value_or(Shape());
  if (place.IsEmpty()) return levels;
  // Not the rooms next door.
  if (place.type == GeometryType::Polygon) place = PointShape(InteriorPoint(place), place.reference);
  for (const FloorLayer& layer : layers) {
    const auto features = query<IFeatureClass>(layer.table);
    // Only polygon layers are searched by place.
    if (features && features->ShapeType() == GeometryType::Polygon) AddLevels(layer, {.geometry = place}, &levels);
  }
  return levels;
}

}  // namespace

void CopyLevels(ITable* errors, std::span<const FloorLayer> layers) {
  ForEachRow(errors, {}, [&](IRow* error) {
    const std::set<String> levels = LevelsOf(error, layers);
    // Only a single level is certain: a place on floors 1 and 2 gives two and changes nothing. An
    // error that already has that level is not stored again.
    if (levels.size() != 1 || error->GetValue(kLevelId).Text() == *levels.begin()) return;
    error->PutValue(kLevelId, *levels.begin());
    error->Store();
  });
}

}  // namespace kelvo::errorTables
