#include "layer/fields.h"

#include <algorithm>

#include "geodatabase/names.h"
#include "host/rest.h"
#include "map/client_filter.h"
#include "map/row_access.h"
#include "module/log.h"
#include "sql/expression.h"

namespace orvane {
namespace {

void NameSpecialFields(const TableInfo& info, LayerFields& fields, LayerGeometry& geometry) {
  const std::pair<int, String*> special[] = {{info.objectId, &fields.oidPropName},
                                             {info.globalId, &fields.globalIdPropName},
                                             {info.length, &fields.lengthFieldName},
                                             {info.area, &fields.areaFieldName},
                                             {info.shape, &geometry.geometryFieldName}};
  for (const auto& [position, name] : special) {
    if (position < 0) continue;
    *name = info.fields[position].name;
    fields.systemFields.insert(*name);
  }
  if (!info.subtypes.empty() && info.subtypeField >= 0) fields.subtypeFieldName = info.fields[info.subtypeField].name;
}

void DescribeShape(const TableInfo& info, LayerGeometry& geometry) {
  const Field& shape = info.fields[info.shape];
  geometry.shapeFieldIndex = info.shape;
  geometry.geometryType = shape.geometryType;
  geometry.hasZ = shape.hasZ;
  geometry.hasM = shape.hasM;
}

PropertyInfo DescribeField(const Field& field, const MapField* ofMap) {
  PropertyInfo property{field};
  if (ofMap && !ofMap->alias.empty()) property.alias = ofMap->alias;
  if (ofMap && !ofMap->editable) property.editable = false;
  if (property.alias.empty()) property.alias = field.name;
  return property;
}

// Some are published all the same, for clients cannot do without them.
void NoteHiddenField(GraphicFeatureLayer& layer, const String& name, bool isPublished) {
  if (!EqualNoCase(name, layer.types.typeIdPropName)) layer.fields.invisibleFields.insert(name);
  LogStep("GraphicFeatureLayer::ProcessInvisibleProps",
          "Field: %s in %s is marked as invisible in its properties in the Map, %s.", name,
          layer.DataSourceTypeAndName(),
          isPublished ? "but not being excluded from metadata as it is a required property"
                      : "hence being excluded from metadata");
}

void LogFields(const GraphicFeatureLayer& layer) {
  const char* method =
      layer.IsTable() ? "GraphicFeatureLayer::InitByTable" : "GraphicFeatureLayer::GenerateLayerSpecificInfos";
  LogStep(method, "DefinitionExpression: %s", layer.source.definitionExpression);
  if (layer.geometry.hasZ) LogStep(method, "Layer: %s has Z Values.", layer.name);
  if (layer.geometry.hasM) LogStep(method, "Layer: %s has M values.", layer.name);
  LogStep(method, "%s %s has %d Property(ies). ", layer.KindWord(), layer.name, layer.fields.propertyInfos.size());
  if (!layer.HasGlobalIDField()) LogStep(method, "%s does not have GlobalID field. ", layer.DataSourceTypeAndName());
}

int PositionOf(const GraphicFeatureLayer& layer, std::string_view name) {
  const PropertyInfos& infos = layer.fields.propertyInfos;
  const auto find = [&](const auto& matches) { return std::ranges::find_if(infos, matches, &PropertyInfo::name); };
  auto found = find([&](const String& own) { return own == name; });
  if (found == infos.end()) found = find([&](const String& own) { return EqualNoCase(own, name); });
  // A hidden "a.b" must not be taken for the published "b".
  if (found == infos.end() && !name.empty() && !layer.fields.invisibleFields.contains(name)) {
    const String column = SplitColumnName(name).column;
    found = find([&](const String& own) { return EqualNoCase(SplitColumnName(own).column, column); });
  }
  return found == infos.end() ? -1 : static_cast<int>(found - infos.begin());
}

}  // namespace

void InitializeFields(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  const Fields published = GetPublishedFields(layer.source.mapLayer, *info);
  const MapFields* ofMap = layer.source.mapLayer->GetFields();
  NameSpecialFields(*info, layer.fields, layer.geometry);
  if (info->shape >= 0 && !layer.IsTable()) {
    DescribeShape(*info, layer.geometry);
    const MapField* shape = ofMap->FindAny(info->fields[info->shape].name);
    if (shape && !shape->editable) layer.settings.allowGeometryUpdates = false;
  }

  PropertyInfos& infos = layer.fields.propertyInfos;
  for (const Field& field : info->fields) {
    if (field.type == FieldType::Geometry) continue;
    const MapField* shown = ofMap->FindAny(field.name);
    const bool isPublished = std::ranges::count(published, field.name, &Field::name) > 0;
    if (!shown || !shown->visible) NoteHiddenField(layer, field.name, isPublished);
    if (isPublished) infos.push_back(DescribeField(field, shown));
  }
  if (layer.settings.followMapFieldOrder) {
    // As an unsigned number, the -1 of a hidden field sorts last.
    const auto place = [&](const PropertyInfo& field) { return static_cast<uint32_t>(ofMap->Find(field.name)); };
    std::ranges::stable_sort(infos, {}, place);
  }
  PublishFields(layer);
  LogFields(layer);
}

void PublishFields(GraphicFeatureLayer& layer) {
  const LayerGeometry& geometry = layer.geometry;
  layer.fields.published = ToFields(layer.fields.propertyInfos);
  if (layer.IsTable() || geometry.geometryFieldName.empty()) return;
  layer.fields.published.Add({.name = geometry.geometryFieldName,
                              .alias = geometry.geometryFieldName,
                              .type = FieldType::Geometry,
                              .geometryType = geometry.geometryType,
                              .hasZ = geometry.hasZ,
                              .hasM = geometry.hasM});
}

const PropertyInfo* FindPropertyInfo(const GraphicFeatureLayer& layer, std::string_view name) {
  const int position = PositionOf(layer, name);
  return position < 0 ? nullptr : &layer.fields.propertyInfos[position];
}

String GetSubFieldsList(const GraphicFeatureLayer& layer, std::string_view outFields, bool includeGeometry) {
  const String& shape = layer.geometry.geometryFieldName;
  const bool hasShape = layer.geometry.shapeFieldIndex >= 0;
  std::vector<String> names;
  outFields = Trim(outFields);
  if (outFields.empty()) {
    if (const PropertyInfo* display = FindPropertyInfo(layer, layer.description.displayPropName)) {
      names.push_back(display->name);
    }
  } else if (outFields == "*") {
    for (const PropertyInfo& field : layer.fields.propertyInfos) names.push_back(field.name);
  } else {
    for (const String& name : SplitFieldList(outFields)) {
      const PropertyInfo* field = FindPropertyInfo(layer, name);
      // It may be asked for by its name as well as by the flag.
      const bool isShape = hasShape && EqualNoCase(name, shape);
      if (!field && !isShape)
        Fail(RefuseRequest(E_FAIL, Format("%s has no field %s.", layer.DataSourceTypeAndName(), name)));
      names.push_back(isShape ? shape : field->name);
    }
  }
  // To a filter no names at all mean every column, the hidden ones too.
  if (names.empty() && !layer.fields.propertyInfos.empty()) names.push_back(layer.fields.propertyInfos.front().name);
  if (includeGeometry && hasShape && std::ranges::count(names, shape) == 0) names.push_back(shape);
  for (String& name : names) {
    if (name.find(',') != name.npos || name.starts_with('"') || Trim(name) != name) name = QuoteName(name);
  }
  return Join(names, ",");
}

void SetPropertyEditable(GraphicFeatureLayer& layer, std::string_view name, bool editable) {
  const int position = PositionOf(layer, name);
  if (position < 0) return;
  layer.fields.propertyInfos[position].editable = layer.fields.published[position].editable = editable;
}

void PutTrustedFields(GraphicFeatureLayer& layer, std::span<const String> names) {
  constexpr char kPutTrustedFields[] = "GraphicFeatureLayer::put_TrustedFields";
  const String subject = Format("%s (id: %d)", layer.DataSourceTypeAndName(), layer.id);
  LayerProtection& protection = layer.protection;
  PropertyInfos& infos = layer.fields.propertyInfos;
  protection.allFieldsTrusted = names.size() == 1 && names[0] == "*";
  if (protection.allFieldsTrusted) LogStep(kPutTrustedFields, "All fields of %s are trusted.", subject);
  protection.trustedFields.clear();
  for (PropertyInfo& field : infos) field.trusted = protection.allFieldsTrusted && field.type == FieldType::String;
  for (const String& name : names) {
    protection.trustedFields.insert(ToUpper(name));
    const int position = PositionOf(layer, name);
    if (position < 0 || infos[position].type != FieldType::String) continue;
    infos[position].trusted = true;
    LogStep(kPutTrustedFields, "Field: %s of %s is marked as trusted.", name, subject);
  }
}

}  // namespace orvane
