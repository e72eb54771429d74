// In a building an error lies on a floor.

#include <algorithm>
#include <set>

#include "geodatabase/validation/error_tables.h"
#include "geodatabase/validation/operations.h"
#include "geometry/measure.h"
#include "sql/conversions.h"

namespace kelvo::errorTables {
namespace {

void AddLevels(const FloorLayer& layer, QueryFilter filter, std::set<String>* levels) {
  const FieldType type = layer.table->Info()->fields[layer.floorField].type;
  ForEachStep(layer.table, std::move(filter), [&](const Cell* row, int64_t) {
    Variant level;
    ThrowIfFailed(CellToVariant(row[layer.floorField], type, &level));
    if (!level.IsNothing()) levels->insert(level.AsText());
  });
}

Variant ValueOf(IRow* error, Column column) {
  Variant value;
  ThrowIfFailed(error->GetValue(column, &value));
  return value;
}

// All that the error may lie on.
std::set<String> LevelsOf(IRow* error, std::span<const FloorLayer> layers) {
  std::set<String> levels;
  const int64_t classId = ValueOf(error, kFeatureClassId).Integer();
  const Variant objectId = ValueOf(error, kFeatureObjectId);
  const auto own = std::ranges::find(layers, classId, [](const FloorLayer& layer) { return layer.table->Id(); });
  if (own != layers.end() && !objectId.IsNothing()) AddLevels(*own, {.ids = IdSet{objectId.Integer()}}, &levels);
  if (!levels.empty() || !ValueOf(error, kLevelId).IsNothing()) return levels;

  Shape place;
  ThrowIfFailed(error->GetShape(&place));
  if (place.IsEmpty()) return levels;
  // Not the rooms next door.
  if (place.type == GeometryType::Polygon) place = PointShape(InteriorPoint(place), place.reference);
  for (const FloorLayer& layer : layers) {
    const auto features = query<IFeatureClass>(layer.table);
    if (features && features->ShapeType() == GeometryType::Polygon) AddLevels(layer, {.geometry = place}, &levels);
  }
  return levels;
}

}  // namespace

void CopyLevels(ITable* errors, std::span<const FloorLayer> layers) {
  ComPtr<ICursor> cursor;
  ThrowIfFailed(errors->Search(nullptr, false, cursor.Out()));
  ComPtr<IRow> error;
  HRESULT next = S_OK;
  while ((next = cursor->Next(error.Out())) == S_OK) {
    const std::set<String> levels = LevelsOf(error, layers);
    if (levels.size() != 1 || ValueOf(error, kLevelId).Text() == *levels.begin()) continue;
    ThrowIfFailed(error->PutValue(kLevelId, *levels.begin()));
    ThrowIfFailed(error->Store());
  }
  ThrowIfFailed(next);
}

}  // namespace kelvo::errorTables
