#include "layer/templates.h"

#include <algorithm>

#include "geodatabase/names.h"
#include "layer/feature_types.h"
#include "layer/fields.h"
#include "module/log.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr std::pair<GeometryType, DrawingTool> kToolsByGeometry[] = {{GeometryType::Point, DrawingTool::Point},
                                                                     {GeometryType::Multipoint, DrawingTool::Point},
                                                                     {GeometryType::Polyline, DrawingTool::Line},
                                                                     {GeometryType::Polygon, DrawingTool::Polygon},
                                                                     {GeometryType::Envelope, DrawingTool::Rectangle}};

// By the tool's id where it is a known one, else by what is to be drawn.
DrawingTool TranslateTemplateTool(std::string_view toolId, GeometryType geometryType) {
  if (Guid id; Succeeded(ParseGuid(toolId, &id))) {
    if (const auto code = CodeOfNoCase(editTemplateTools, GuidText(id))) return static_cast<DrawingTool>(*code);
  }
  for (const auto& [type, tool] : kToolsByGeometry) {
    if (type == geometryType) return tool;
  }
  return DrawingTool::None;
}

// A map has these as milliseconds or as texts.
Variant ConvertPrototypeDateValue(const Field& field, const Variant& value) {
  if (value.IsInteger() && field.type == FieldType::DateOnly) return Variant::FromDate(ToDate(value.Integer()));
  if (value.IsInteger() && field.type == FieldType::TimeOnly) {
    const int64_t ofDay = (value.Integer() % kMillisecondsPerDay + kMillisecondsPerDay) % kMillisecondsPerDay;
    return Variant::FromDate(ToDate(kDateOrigin + ofDay));
  }
  Variant timestamp;
  const bool isTimestamp = value.IsText() && field.type == FieldType::TimestampOffset;
  return isTimestamp && Succeeded(FitValue(value, field.type, &timestamp)) ? timestamp : value;
}

// A qualified name counts too, unless it is the whole name of another field.
const Variant* FindValue(const LayerFields& fields, IPropertySet* values, std::string_view field) {
  if (!values) return nullptr;
  if (const Variant* value = values->Find(field)) return value;
  for (const NamedValue& item : values->Items()) {
    const auto isNamed = [&](const PropertyInfo& own) { return EqualNoCase(own.name, item.name); };
    if (std::ranges::any_of(fields.propertyInfos, isNamed) || fields.invisibleFields.contains(item.name)) continue;
    if (EqualNoCase(SplitColumnName(item.name).column, field)) return &item.value;
  }
  return nullptr;
}

// The values that a client may be shown, under the names and in the order of the layer's fields.
HRESULT FixPrototypeProps(const LayerFields& fields, IPropertySet* values, IPropertySet** fixed) {
  ComPtr<IPropertySet> shown;
  RETURN_IF_FAILED(CreatePropertySet(shown.Out()));
  for (const PropertyInfo& field : fields.propertyInfos) {
    if (fields.systemFields.contains(field.name) || fields.invisibleFields.contains(field.name)) continue;
    if (const Variant* value = FindValue(fields, values, field.name)) {
      RETURN_IF_FAILED(shown->SetProperty(field.name, ConvertPrototypeDateValue(field, *value)));
    }
  }
  return shown.CopyTo(fixed);
}

bool IsBasicDefault(const Field& field, const Variant& value) {
  Variant fitted;
  return !value.IsNothing() && Succeeded(FitValue(value, field.type, &fitted)) && fitted == BasicDefault(field.type);
}

class TemplateMaker {
 public:
  explicit TemplateMaker(GraphicFeatureLayer& layer) : m_layer(layer), m_info(layer.source.table->Info()) {}

  HRESULT AddLayerExtensionTemplates() {
    std::vector<EditTemplate> templates;
    RETURN_IF_FAILED(m_layer.source.mapLayer->GetTemplates(&templates));
    for (const EditTemplate& ofMap : templates) RETURN_IF_FAILED(AddExistingTemplate(ofMap));
    return S_OK;
  }

  HRESULT EnsureATemplateInEachType() {
    if (const Renderer* renderer = UniqueValueRenderer(m_layer)) {
      for (const RendererClass& of : renderer->classes) RETURN_IF_FAILED(EnsureTemplateOfClass(*renderer, of.value));
      return S_OK;
    }
    for (DataObjectType& type : m_layer.types.types) {
      if (!type.templates.empty()) continue;
      const NamedValue code{m_layer.types.typeIdPropName, type.typeId};
      const String name = type.name.empty() ? type.typeId.AsText() : type.name;
      RETURN_IF_FAILED(AddDefaultTemplate(name, {&code, 1}, nullptr, &type.templates));
    }
    if (!KeepsLayerTemplates() || !m_layer.types.templates.empty()) return S_OK;
    return AddDefaultTemplate(m_layer.name, {}, nullptr, &m_layer.types.templates);
  }

 private:
  bool KeepsLayerTemplates() const { return m_layer.types.typeIdPropName.empty(); }

  const Subtype* SubtypeOf(const Variant* code) const {
    const std::optional<int64_t> number = code && !code->IsNothing() ? code->AsInteger() : m_info->defaultSubtype;
    return number && std::in_range<int32_t>(*number) ? m_info->FindSubtype(static_cast<int32_t>(*number)) : nullptr;
  }

  Variant DefaultOf(const PropertyInfo& field, const Subtype* subtype) const {
    if (subtype && field.name == m_layer.fields.subtypeFieldName) return subtype->code;
    const Variant value =
        subtype ? m_info->DefaultOf(m_info->fields.Find(field.name), subtype->code) : field.defaultValue;
    if (!value.IsNothing()) return value;
    const bool staysNull = field.nullable || m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates;
    return staysNull ? Variant::Null() : BasicDefault(field.type);
  }

  // `given` and, for the other fields, the defaults of the subtype or without one their own.
  HRESULT MakePrototype(std::span<const NamedValue> given, const Subtype* subtype, IPropertySet** prototype) const {
    ComPtr<IPropertySet> values;
    RETURN_IF_FAILED(CreatePropertySet(values.Out()));
    for (const NamedValue& item : given) RETURN_IF_FAILED(values->SetProperty(item.name, item.value));
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      if (FindValue(m_layer.fields, values, field.name)) continue;
      RETURN_IF_FAILED(values->SetProperty(field.name, DefaultOf(field, subtype)));
    }
    return FixPrototypeProps(m_layer.fields, values, prototype);
  }

  HRESULT AddTemplate(const EditTemplate& from, TemplateInfos* place) const {
    TemplateInfo made{.name = from.name,
                      .description = from.description,
                      .defaultTool = TranslateTemplateTool(from.tool, m_layer.geometry.geometryType),
                      .thumbnail = from.thumbnail};
    RETURN_IF_FAILED(SetPrototype(made, {ObjectState::Feature, from.values}, m_layer.fields.propertyInfos));
    place->push_back(std::move(made));
    return S_OK;
  }

  HRESULT AddDefaultTemplate(const String& name, std::span<const NamedValue> given, const Subtype* subtype,
                             TemplateInfos* place) const {
    EditTemplate made{.name = name};
    RETURN_IF_FAILED(MakePrototype(given, subtype, made.values.Out()));
    return AddTemplate(made, place);
  }

  // Null when its values name no type.
  TemplateInfos* PlaceOf(IPropertySet* prototype) {
    if (KeepsLayerTemplates()) return &m_layer.types.templates;
    const PropertyInfo* field = FindPropertyInfo(m_layer, m_layer.types.typeIdPropName);
    const Variant* value = field ? prototype->Find(field->name) : nullptr;
    Variant typeId;
    if (!value || Failed(FitValue(*value, field->type, &typeId))) return nullptr;
    DataObjectType* type = FindType(m_layer, typeId);
    return type ? &type->templates : nullptr;
  }

  HRESULT ClearBasicDefaults(IPropertySet* prototype) const {
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      const Variant* value = prototype->Find(field.name);
      if (field.nullable || !value || field.name == m_layer.types.typeIdPropName) continue;
      if (IsBasicDefault(field, *value)) RETURN_IF_FAILED(prototype->SetProperty(field.name, Variant::Null()));
    }
    return S_OK;
  }

  HRESULT AddExistingTemplate(EditTemplate ofMap) {
    const ComPtr<IPropertySet> given = ofMap.values;
    const Subtype* subtype = SubtypeOf(FindValue(m_layer.fields, given, m_layer.fields.subtypeFieldName));
    RETURN_IF_FAILED(
        MakePrototype(given ? given->Items() : std::span<const NamedValue>(), subtype, ofMap.values.Out()));
    TemplateInfos* place = PlaceOf(ofMap.values);
    if (!place) {
      LogStep("GraphicFeatureLayer::AddLayerExtensionTemplates",
              "Template: %s of Layer: %s did not match with any Type, hence being ignored.", ofMap.name, m_layer.name);
      return S_OK;
    }
    if (m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates)
      RETURN_IF_FAILED(ClearBasicDefaults(ofMap.values));
    return AddTemplate(ofMap, place);
  }

  // What a class of the renderer says of the published fields.
  HRESULT ValuesOfClass(const Renderer& renderer, const String& uniqueValue, std::vector<NamedValue>* values) const {
    const std::vector<String> parts = SplitUniqueValue(renderer, uniqueValue);
    if (parts.size() != renderer.fields.size()) {
      return Refuse(E_FAIL, Format("The renderer's value '%s' has not one part for each field.", uniqueValue));
    }
    for (size_t i = 0; i < parts.size(); ++i) {
      const PropertyInfo* field = FindPropertyInfo(m_layer, renderer.fields[i]);
      if (!field) continue;
      RETURN_IF_FAILED(ParseUniqueValue(parts[i], field->type, &values->emplace_back(NamedValue{field->name}).value));
    }
    return S_OK;
  }

  // A field that prototypes do not show contradicts nothing.
  bool Reproduces(const TemplateInfo& candidate, std::span<const NamedValue> values) const {
    return std::ranges::all_of(values, [&](const NamedValue& wanted) {
      const Variant* own = candidate.prototype->properties->Find(wanted.name);
      Variant fitted;
      if (!own) return true;
      if (Failed(FitValue(*own, FindPropertyInfo(m_layer, wanted.name)->type, &fitted))) return false;
      return fitted.IsText() && wanted.value.IsText() ? EqualNoCase(fitted.Text(), wanted.value.Text())
                                                      : fitted == wanted.value;
    });
  }

  HRESULT EnsureTemplateOfClass(const Renderer& renderer, const String& uniqueValue) {
    Variant typeId;
    // Such a class was told of when the types were made.
    if (Failed(GetTypeIdOfUniqueValue(m_layer, uniqueValue, &typeId))) return S_OK;
    DataObjectType* type = FindType(m_layer, typeId);
    if (!type) return S_OK;
    std::vector<NamedValue> values;
    RETURN_IF_FAILED(ValuesOfClass(renderer, uniqueValue, &values));
    if (std::ranges::any_of(type->templates, [&](const TemplateInfo& own) { return Reproduces(own, values); })) {
      return S_OK;
    }
    const bool bySubtype = m_layer.types.typesFromSubtypeField;
    return AddDefaultTemplate(bySubtype && renderer.fields.size() == 1 ? type->name : uniqueValue, values,
                              bySubtype ? SubtypeOf(&typeId) : nullptr, &type->templates);
  }

  GraphicFeatureLayer& m_layer;
  TableInfoPtr m_info;
};

HRESULT SynthesizeFeatureLayer(const GraphicFeatureLayer& layer, IMapLayer** featureLayer) {
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneOrShare(layer.source.mapLayer, copy.Out()));
  const auto drawn = query<IFeatureLayer>(copy);
  if (!drawn) return E_POINTER;
  std::vector<EditTemplate> templates;
  RETURN_IF_FAILED(layer.source.mapLayer->GetTemplates(&templates));
  std::erase_if(templates, [](const EditTemplate& of) { return !of.values; });
  for (EditTemplate& of : templates) {
    const ComPtr<IPropertySet> given = of.values;
    RETURN_IF_FAILED(FixPrototypeProps(layer.fields, given, of.values.Out()));
  }
  RETURN_IF_FAILED(drawn->PutTemplates(std::move(templates)));
  return query<IMapLayer>(copy).CopyTo(featureLayer);
}

}  // namespace

HRESULT AddLayerTableTemplate(GraphicFeatureLayer& layer) {
  if (!layer.types.typesAndTemplatesNeeded) return S_OK;
  TemplateMaker maker(layer);
  for (const auto step : {&TemplateMaker::AddLayerExtensionTemplates, &TemplateMaker::EnsureATemplateInEachType}) {
    const HRESULT result = (maker.*step)();
    if (Failed(result) && !layer.settings.isUsedForPackaging) return result;
  }
  return S_OK;
}

HRESULT GetFeatureLayer(GraphicFeatureLayer& layer, IMapLayer** featureLayer) {
  if (!layer.source.featureLayer) RETURN_IF_FAILED(SynthesizeFeatureLayer(layer, layer.source.featureLayer.Out()));
  return layer.source.featureLayer.CopyTo(featureLayer);
}

}  // namespace orvane
