#include "layer/feature_types.h"

#include <algorithm>

#include "layer/fields.h"
#include "map/row_access.h"
#include "module/log.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr char kDoRendererSpecificInit[] = "GraphicFeatureLayer::DoRendererSpecificInit";
constexpr char kOfValue[] = "GraphicFeatureLayer::InitTypeForUniqueValue";
constexpr char kOfSubtype[] = "GraphicFeatureLayer::GeneratePropDomainsForSubtypeBasedType";

// Among the renderer's fields: the subtype field, else the first.
size_t TypeFieldPosition(const GraphicFeatureLayer& layer, const Renderer& renderer) {
  const auto found = std::ranges::find_if(
      renderer.fields, [&](const String& name) { return EqualNoCase(name, layer.types.typeIdPropName); });
  return found == renderer.fields.end() ? 0 : found - renderer.fields.begin();
}

// `domain` is that of the field in the subtype, and may be null.
void LogDomain(const GraphicFeatureLayer& layer, const Subtype& subtype, const Field& field, const Domain* domain,
               bool inherits) {
  if (!WillLog(kLogStep) || (!domain && layer.IsTable())) return;
  const String subject = Format("%s; Type: %s; Property: %s", layer.DataSourceTypeAndName(), subtype.name, field.name);
  const char* method = layer.IsTable() ? "GraphicFeatureLayer::InitDataObjectType" : kOfSubtype;
  if (!domain) return LogStep(method, "%s; No Domain.", subject);
  LogStep(method, "%s; Type Domain Name = %s.", subject, domain->name);
  LogStep(method,
          inherits ? "%s inherits %s's Domain with Name = %s."
                   : "%s does not inherit %s's Domain, uses its own Domain with Name: %s.",
          subject, layer.KindWord(), domain->name);
}

void AddType(GraphicFeatureLayer& layer, DataObjectType type) {
  const size_t domains = type.domains.size();
  if (!layer.IsTable()) LogStep(kOfValue, "Type: %s in Layer: %s has %d Domain(s).", type.name, layer.name, domains);
  LogStep("DataObjectType::Init", "Type: %s has %d Domain(s).", type.name, domains);
  layer.types.types.push_back(std::move(type));
}

// Without a subtype, every field inherits its own domain.
std::vector<FieldDomain> DomainsOf(const GraphicFeatureLayer& layer, const TableInfo& info, const Subtype* subtype) {
  std::vector<FieldDomain> domains;
  for (const PropertyInfo& field : layer.fields.propertyInfos) {
    const DomainPtr domain = subtype ? info.DomainOf(info.fields.Find(field.name), subtype->code) : field.domain;
    const bool inherits = domain && field.domain && EqualNoCase(field.domain->name, domain->name);
    if (subtype) LogDomain(layer, *subtype, field, domain.get(), inherits);
    if (!domain) continue;
    domains.push_back({field.name, inherits ? DomainInfo{.inherited = true, .domainName = field.domain->name}
                                            : DomainInfo{.domain = domain}});
  }
  return domains;
}

const Subtype* SubtypeOf(const TableInfo& info, const Variant& typeId) {
  const std::optional<int64_t> code = typeId.AsInteger();
  return code && std::in_range<int32_t>(*code) ? info.FindSubtype(static_cast<int32_t>(*code)) : nullptr;
}

// Of several classes with one type id the first names the type.
void InitTypeForUniqueValue(GraphicFeatureLayer& layer, const TableInfo& info, const RendererClass& of) {
  const Renderer& renderer = *UniqueValueRenderer(layer);
  DataObjectType type{.typeId = GetTypeIdOfUniqueValue(layer, of.value)};
  if (FindType(layer, type.typeId)) return;

  if (!layer.types.typesFromSubtypeField) {
    type.name = of.label;
    type.domains = DomainsOf(layer, info, nullptr);
  } else if (type.typeId.IsNothing()) {
    Fail(E_FAIL, "A subtype cannot be null.");
  } else if (const Subtype* subtype = SubtypeOf(info, type.typeId)) {
    type.name = subtype->name;
    LogStep(kOfSubtype, "Subtype code: %d with SubtypeName: %s matches Type: %s with Unique Value: %s in Layer: %s.",
            subtype->code, subtype->name, type.name, of.value, layer.name);
    // A value over several fields is no subtype code as a whole, and such a type names no domains.
    if (renderer.fields.size() == 1) type.domains = DomainsOf(layer, info, subtype);
  } else {
    LogStep("GraphicFeatureLayer::FindMatchingSubtype",
            "Did not find a matching Subtype code for UniqueValue: %s in Layer: %s. Label: %s, Heading: %s", of.value,
            layer.name, of.label, of.heading);
    LogStep(kOfSubtype,
            "Did not find a matching Subtype for Type: %1 with Unique Value: %1 in Layer: %2.Skipping Property Domain "
            "generation.",
            of.value, layer.name);
  }
  if (type.name.empty()) type.name = SplitUniqueValue(renderer, of.value)[TypeFieldPosition(layer, renderer)];
  AddType(layer, std::move(type));
}

// Every class that has no type is told before the layer is refused.
void InitTypesOfRenderer(GraphicFeatureLayer& layer, const TableInfo& info, const Renderer& renderer) {
  HRESULT lastFailure = S_OK;
  for (const RendererClass& of : renderer.classes) {
    try {
      InitTypeForUniqueValue(layer, info, of);
    } catch (const HResultError& error) {
      LogMessage(kLogFailure, kDoRendererSpecificInit, LogCode::TypeNotInitialized, Msg::TypeNotInitialized, of.value,
                 of.label, layer.name);
      lastFailure = error.code;
    }
  }
  if (lastFailure != S_OK && !layer.settings.isUsedForPackaging) {
    Fail(LogAndRefuse(lastFailure, kDoRendererSpecificInit, "Error while initializing Types for layer: %s.",
                      layer.name));
  }
  LogStep(kDoRendererSpecificInit, "Layer: %s has %d Types.", layer.name, renderer.classes.size());
}

void InitTypesOfSubtypes(GraphicFeatureLayer& layer, const TableInfo& info) {
  for (const Subtype& subtype : info.subtypes) {
    DataObjectType type{.name = subtype.name, .domains = DomainsOf(layer, info, &subtype)};
    const std::optional<Variant> typeId = FitValue(subtype.code, info.fields[info.subtypeField].type);
    if (!typeId) Fail(E_FIELD_VALUE);
    type.typeId = *typeId;
    AddType(layer, std::move(type));
  }
}

void LogFeatureTypeAndRelevantMembers(const GraphicFeatureLayer& layer) {
  if (!WillLog(kLogEverything)) return;
  LogStep("GraphicFeatureLayer::LogFeatureTypeAndRelevantMembers",
          "Layer: %1, id: %2; Feature Type: %3. RendererNeeded: %4, TypesAndTemplatesNeededStr: %4.", layer.name,
          layer.id, TextOf(featureTypes, static_cast<int32_t>(layer.geometry.featureType)),
          BoolText(layer.types.typesAndTemplatesNeeded));
}

}  // namespace

void ChooseTypeField(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  const int subtypeField = info->subtypes.empty() ? -1 : info->subtypeField;
  LayerTypes& types = layer.types;
  if (layer.IsTable()) {
    if (subtypeField >= 0) types.typeIdPropName = info->fields[subtypeField].name;
    return;
  }

  types.typesAndTemplatesNeeded = HasTypes(layer.source.mapLayer->Info(), *info);
  LogFeatureTypeAndRelevantMembers(layer);
  if (!types.typesAndTemplatesNeeded) return;
  const auto drawn = query<IFeatureLayer>(layer.source.mapLayer);
  if (!drawn) Fail(E_POINTER);
  layer.description.layerDrawingDescription = drawn->GetDrawing();
  const Renderer& renderer = layer.description.layerDrawingDescription->Value();
  if (renderer.kind != Renderer::Kind::UniqueValues || renderer.fields.empty()) return;
  if (renderer.fields.size() > 1 && !layer.settings.allowMultiColumnRenderer) {
    Fail(LogAndRefuse(E_FAIL, kDoRendererSpecificInit,
                      "UniqueValueRenderer for Layer: %s uses %d fields; only one field-based renderer is supported.",
                      layer.name, renderer.fields.size()));
  }

  types.usesUniqueValueRenderer = true;
  const int typeField = FindTypeField(layer.source.mapLayer->Definition(), *info);
  if (typeField < 0) {
    Fail(E_FAIL, Format("Its renderer names the field %s, which the table lacks.", renderer.fields[0]));
  }
  types.typesFromSubtypeField = typeField == subtypeField;
  types.typeIdPropName = info->fields[typeField].name;
  LogStep(kDoRendererSpecificInit, "Layer: %s uses UniqueValueRenderer.", layer.name);
  LogStep(
      kDoRendererSpecificInit,
      types.typesFromSubtypeField
          ? "Layer: %s uses Subtype field: %s for Unique Values; Types are being created on its basis."
          : "Layer: %s does have a subtype or does not use subtype field for Unique Values, hence the Types are not "
            "based on Subtype field: %s.",
      layer.name, subtypeField >= 0 ? info->fields[subtypeField].name : "");
}

void InitializeTypes(GraphicFeatureLayer& layer) {
  if (layer.types.typeIdPropName.empty()) return;
  const TableInfoPtr info = layer.source.table->Info();
  const Renderer* renderer = UniqueValueRenderer(layer);
  renderer ? InitTypesOfRenderer(layer, *info, *renderer) : InitTypesOfSubtypes(layer, *info);
}

const Renderer* UniqueValueRenderer(const GraphicFeatureLayer& layer) {
  ILayerDrawing* drawing = layer.description.layerDrawingDescription;
  return layer.types.usesUniqueValueRenderer && drawing ? &drawing->Value() : nullptr;
}

std::vector<String> SplitUniqueValue(const Renderer& renderer, std::string_view value) {
  if (renderer.fields.size() == 1 || renderer.delimiter.empty()) return {String(value)};
  // Blanks do not count on either side, so ", " also parts "a,b".
  const std::string_view delimiter = Trim(renderer.delimiter).empty() ? renderer.delimiter : Trim(renderer.delimiter);
  std::vector<String> parts;
  for (size_t end; (end = value.find(delimiter)) != value.npos; value.remove_prefix(end + delimiter.size())) {
    parts.emplace_back(Trim(value.substr(0, end)));
  }
  parts.emplace_back(Trim(value));
  return parts;
}

Variant ParseUniqueValue(std::string_view text, FieldType type) {
  if (EqualNoCase(text, kNullClassValue)) return Variant::Null();
  if (std::optional<Variant> value = FitValue(String(text), type)) return *std::move(value);
  Fail(E_FAIL, Format("The renderer's value '%s' does not fit its field.", text));
}

Variant GetTypeIdOfUniqueValue(const GraphicFeatureLayer& layer, std::string_view value) {
  const Renderer* renderer = UniqueValueRenderer(layer);
  const PropertyInfo* field = FindPropertyInfo(layer, layer.types.typeIdPropName);
  if (!renderer || !field) Fail(E_POINTER);
  const std::vector<String> parts = SplitUniqueValue(*renderer, value);
  const size_t position = TypeFieldPosition(layer, *renderer);
  if (position >= parts.size()) Fail(E_FAIL, Format("The renderer's value '%s' has too few parts.", value));
  return ParseUniqueValue(parts[position], field->type);
}

DataObjectType* FindType(GraphicFeatureLayer& layer, const Variant& typeId) {
  const auto found = std::ranges::find(layer.types.types, typeId, &DataObjectType::typeId);
  return found == layer.types.types.end() ? nullptr : &*found;
}

}  // namespace orvane
